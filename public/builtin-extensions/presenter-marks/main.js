// Draws over the picture: a ring and a name at each click, and a label in a corner. Both are off until switched on.

const clickNames = { 'double-click': 'Double click', 'right-click': 'Right click' }
const clickMs = 900

export function activate(api) {
  api.registerSettingsPanel({
    id: 'clicks',
    label: 'Named clicks',
    parentSection: 'cursor',
    fields: [
      { id: 'showClicks', type: 'toggle', label: 'Mark clicks and name them', defaultValue: false },
      { id: 'clickColor', type: 'color', label: 'Color', defaultValue: '#F97316' },
    ],
  })
  api.registerSettingsPanel({
    id: 'label',
    label: 'Corner label',
    parentSection: 'scene',
    fields: [
      { id: 'showLabel', type: 'toggle', label: 'Show a label', defaultValue: false },
      { id: 'labelText', type: 'text', label: 'Text', defaultValue: 'Draft' },
      {
        id: 'labelCorner',
        type: 'select',
        label: 'Corner',
        defaultValue: 'top-right',
        options: [
          { value: 'top-left', label: 'Top left' },
          { value: 'top-right', label: 'Top right' },
          { value: 'bottom-left', label: 'Bottom left' },
          { value: 'bottom-right', label: 'Bottom right' },
        ],
      },
    ],
  })

  // Whatever is registered costs time on every frame, so it is only while it has something to draw.
  registerWhile(api, 'showClicks', () => api.registerCursorEffect((click) => drawClick(click, api.getSetting('clickColor') ?? '#F97316')))
  registerWhile(api, 'showLabel', () =>
    api.registerRenderHook('final', (frame) => drawLabel(frame, api.getSetting('labelText') ?? 'Draft', api.getSetting('labelCorner') ?? 'top-right')),
  )
}

/** Registers something while a setting is on. What is still registered when the extension stops is taken back by itself. */
function registerWhile(api, setting, register) {
  let unregister = null
  const follow = () => {
    const isOn = Boolean(api.getSetting(setting))
    if (isOn) unregister ??= register()
    else {
      unregister?.()
      unregister = null
    }
  }
  follow()
  api.onSettingChange((key) => key === setting && follow())
}

/** Called for each frame, until it answers that there is nothing more to draw. `cx` and `cy` are fractions of the picture. */
function drawClick({ ctx, cx, cy, width, height, elapsedMs, interactionType }, color) {
  if (interactionType === 'mouseup' || elapsedMs > clickMs) return false
  // The preview is smaller than the film: lengths go by the picture's width.
  const unit = width / 1920
  const progress = elapsedMs / clickMs
  const x = cx * width
  const y = cy * height
  ctx.globalAlpha = 1 - progress ** 3
  ctx.strokeStyle = color
  ctx.lineWidth = 6 * unit
  ctx.beginPath()
  ctx.arc(x, y, (18 + 46 * (1 - (1 - progress) ** 3)) * unit, 0, 2 * Math.PI)
  ctx.stroke()

  const name = clickNames[interactionType]
  if (name) drawTag(ctx, { text: name, size: 26 * unit, color, middleX: x, middleY: y + 100 * unit })
  return true
}

/** Called for each frame. */
function drawLabel({ ctx, width, height }, text, corner) {
  if (!text.trim()) return
  const size = (30 * width) / 1920
  const [side, edge] = [corner.endsWith('left') ? 1 : -1, corner.startsWith('top') ? 1 : -1]
  const middleX = (side > 0 ? 0 : width) + side * (tagWidth(ctx, text, size) / 2 + size)
  const middleY = (edge > 0 ? 0 : height) + edge * 2 * size
  drawTag(ctx, { text, size, color: 'rgba(15, 23, 42, 0.82)', middleX, middleY })
}

/** White text on a rounded ground. */
function drawTag(ctx, { text, size, color, middleX, middleY }) {
  const width = tagWidth(ctx, text, size)
  const height = 1.8 * size
  ctx.fillStyle = color
  ctx.beginPath()
  ctx.roundRect(middleX - width / 2, middleY - height / 2, width, height, height / 2)
  ctx.fill()
  ctx.fillStyle = '#fff'
  ctx.textAlign = 'center'
  ctx.textBaseline = 'middle'
  ctx.fillText(text, middleX, middleY + size * 0.05)
}

function tagWidth(ctx, text, size) {
  ctx.font = `600 ${size}px "Inter Variable", system-ui, sans-serif`
  return ctx.measureText(text).width + 1.6 * size
}
