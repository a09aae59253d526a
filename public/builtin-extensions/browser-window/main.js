// Brings a device frame, a wallpaper and a setting. They show in the editor's panels, and change nothing until picked.

const looks = {
  light: { bar: '#E7E9EE', field: '#FFFFFF', text: '#475569' },
  dark: { bar: '#262A33', field: '#3A404D', text: '#CBD5E1' },
}

/** The part of the frame's height that the bar takes up. */
const barShare = 0.06

export function activate(api) {
  api.registerWallpaper({ id: 'dunes', label: 'Dunes', file: 'dunes.svg' })

  api.registerFrame({
    id: 'window',
    label: 'Browser window',
    category: 'Windows',
    thumbnail: 'window.svg',
    // Drawn anew whenever a setting changes.
    draw: (ctx, width, height) => drawWindow(ctx, width, height, api.getSetting('address') ?? 'example.com', looks[api.getSetting('look')] ?? looks.light),
    // The recording lies below the bar.
    screenInsets: { top: barShare, right: 0, bottom: 0, left: 0 },
  })

  api.registerSettingsPanel({
    id: 'window',
    label: 'Browser window',
    parentSection: 'scene',
    fields: [
      { id: 'address', type: 'text', label: 'Address', defaultValue: 'example.com' },
      {
        id: 'look',
        type: 'select',
        label: 'Look',
        defaultValue: 'light',
        options: [
          { value: 'light', label: 'Light' },
          { value: 'dark', label: 'Dark' },
        ],
      },
    ],
  })
}

/** What is left see-through lets the recording be seen. */
function drawWindow(ctx, width, height, address, { bar, field, text }) {
  const barHeight = barShare * height
  const middle = barHeight / 2
  ctx.fillStyle = bar
  ctx.beginPath()
  ctx.roundRect(0, 0, width, barHeight, [barHeight / 4, barHeight / 4, 0, 0])
  ctx.fill()

  for (const [index, color] of ['#FF5F57', '#FEBC2E', '#28C840'].entries()) {
    ctx.fillStyle = color
    ctx.beginPath()
    ctx.arc(barHeight * (0.6 + 0.42 * index), middle, barHeight * 0.12, 0, 2 * Math.PI)
    ctx.fill()
  }

  const fieldWidth = width * 0.4
  ctx.fillStyle = field
  ctx.beginPath()
  ctx.roundRect((width - fieldWidth) / 2, barHeight * 0.2, fieldWidth, barHeight * 0.6, barHeight * 0.3)
  ctx.fill()
  ctx.fillStyle = text
  ctx.font = `${barHeight * 0.32}px "Inter Variable", system-ui, sans-serif`
  ctx.textAlign = 'center'
  ctx.textBaseline = 'middle'
  ctx.fillText(address, width / 2, middle, fieldWidth * 0.9)
}
