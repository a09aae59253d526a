import type { Painting } from './canvas'
import { add, clamp01, clouds, dice, hex, mix, ramp, scale, smooth } from './canvas'

/**
 * Wide ribbons that lie over one another like sheets of silk, each lit along its upper edge and sinking into shadow
 * under the next.
 */
function ribbons(options: {
  seed: number
  sky: string[]
  /** One colour ramp for each ribbon, from its lit edge into its depth. */
  sheets: string[][]
  /** Height of the first edge and the distance between edges, as shares of the picture. */
  from?: number
  spacing?: number
  slope?: number
  wave?: number
  shadow?: number
  /** What the shade between two sheets sinks towards. */
  shade?: string
  glow?: string
}): Painting {
  const { seed, from = 0.28, spacing = 0.15, slope = -0.16, wave = 0.13, shadow = 0.45 } = options
  const random = dice(seed)
  const sky = options.sky.map(hex)
  const glow = options.glow ? hex(options.glow) : null
  const shade = hex(options.shade ?? '#0c1c3c')
  const drift = clouds(seed, 2)
  const sheets = options.sheets.map((colors, index) => {
    const waves = [1, 2.3].map((pace, layer) => ({
      pace: pace * (0.75 + random() * 0.5) * 1.9,
      phase: random() * 2 * Math.PI,
      height: (wave * (0.7 + random() * 0.6)) / (1 + layer * 2.4),
    }))
    return {
      colors: colors.map(hex),
      edge: (x: number) =>
        from + index * spacing + slope * (x - 0.89) + waves.reduce((sum, { pace, phase, height }) => sum + height * Math.sin(x * pace + phase), 0),
    }
  })

  return (x, y) => {
    let color = ramp(sky, y * 0.9 + 0.1 * x + 0.1 * drift(x * 0.8, y * 0.8))
    for (const { colors, edge } of sheets) {
      const at = edge(x)
      const steep = (edge(x + 0.002) - at) / 0.002
      // Distance from the edge, positive inside the ribbon.
      const inside = (y - at) / Math.sqrt(1 + steep * steep)
      if (inside < 0) color = mix(color, shade, shadow * Math.exp(inside / 0.05) * smooth(-0.25, 0, inside))
      else {
        const sheen = drift(x * 1.1 + at, inside * 2.2) * 0.12
        const own = ramp(colors, inside * 1.9 + sheen + 0.1 * x - 0.05)
        const rim = Math.exp(-inside / 0.012) * 0.35
        const lit = add(own, scale(colors[0]!, rim))
        color = mix(color, lit, smooth(0, 0.0016, inside))
      }
    }
    return glow ? add(color, scale(glow, 0.16 * clamp01(1 - Math.hypot(x - 1.35, y - 0.1) / 1.1) ** 2)) : color
  }
}

export const paintings: Record<string, Painting> = {
  'tahoe-light': ribbons({
    seed: 12,
    sky: ['#dff1fb', '#b9def3', '#8cc6ea'],
    sheets: [
      ['#f4fbff', '#a9d9f2', '#62b0e2', '#3c8fd0'],
      ['#d9f3f5', '#7fcbe0', '#3f9fd0', '#2a74b8'],
      ['#c4f0ea', '#5fbfd0', '#2c86bf', '#1f5ca4'],
      ['#a5e4e4', '#3f9ec6', '#1f62a8', '#173f86'],
    ],
    glow: '#fff3dc',
    shade: '#2f7fc0',
  }),
}
