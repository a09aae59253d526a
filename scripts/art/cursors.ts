/**
 * Draws the cursor sets that ship, as vector files in public/cursors: `npx tsx scripts/art/cursors.ts`.
 *
 * Each shape is drawn twice on a grid of 64: first in the colour of the rim, widened all round, then in its own colour.
 * The application draws every shape of a set equally high, so the shapes fill the same height.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

interface Shape {
  /** Filled outlines. */
  fills?: string[]
  /** Lines with round ends, and their width. */
  lines?: [path: string, width: number][]
  /** Lower than the others, and meant to look so. */
  low?: boolean
}

interface Style {
  ink: string
  rim: string
  rimWidth: number
  /** How much the filled outlines are rounded. */
  softness: number
}

const shaft = (from: string, to: string, width: number): [string, number] => [`M${from}L${to}`, width]

const pointerHand: Shape = {
  fills: ['M21 37 L53 37 L53 44 Q51 50 49 57 L28 57 Q26 52 21 46 Z'],
  lines: [
    shaft('24.5 9', '24.5 40', 7.5),
    shaft('34 26', '34 40', 7.5),
    shaft('43 28', '43 40', 7),
    shaft('51.3 31.5', '51.3 42', 6.5),
    ['M13.5 35.5 Q17 37.5 23.5 47', 7.5],
  ],
}

const openHand: Shape = {
  fills: ['M20 34 L50 34 Q52 42 46 57 L27 57 Q23 51 18 45 Z'],
  lines: [
    shaft('19 15.5', '23.5 36', 7),
    shaft('29.6 9.5', '31 36', 7),
    shaft('41 11', '39.5 36', 7),
    shaft('52 19', '47.5 38', 6.5),
    ['M9.5 33 Q14 35 22 48', 7],
  ],
}

const closedHand: Shape = {
  low: true,
  fills: ['M18 27 L50 27 Q53 40 47 53 L26 53 Q22 47 17 41 Z'],
  lines: [
    shaft('20 21.5', '21 31', 7.5),
    shaft('29.5 18', '29.8 30', 7.5),
    shaft('39 18.5', '38.7 30', 7.5),
    shaft('48 22.5', '47.3 32', 7),
    ['M13.5 33.5 Q14 39 22 44', 7.5],
  ],
}

const resize = (turn: boolean): Shape => {
  const at = (x: number, y: number) => (turn ? `${y} ${x}` : `${x} ${y}`)
  return {
    fills: [
      `M${at(8, 32)} L${at(18, 22)} L${at(18, 42)} Z`,
      `M${at(56, 32)} L${at(46, 22)} L${at(46, 42)} Z`,
    ],
    lines: [shaft(at(15, 32), at(24, 32), 5), shaft(at(40, 32), at(49, 32), 5), shaft(at(32, 8), at(32, 56), 5)],
  }
}

const common: Record<string, Shape> = {
  text: {
    lines: [
      ['M32 11 L32 53', 4.2],
      ['M22 6.5 Q32 6.5 32 13 Q32 6.5 42 6.5', 4.2],
      ['M22 57.5 Q32 57.5 32 51 Q32 57.5 42 57.5', 4.2],
    ],
  },
  pointer: pointerHand,
  crosshair: { lines: [shaft('32 6', '32 26', 4), shaft('32 38', '32 58', 4), shaft('6 32', '26 32', 4), shaft('38 32', '58 32', 4), shaft('32 32', '32 32', 4)] },
  'open-hand': openHand,
  'closed-hand': closedHand,
  'resize-ew': resize(false),
  'resize-ns': resize(true),
  'not-allowed': { lines: [['M32 10 A22 22 0 1 1 31.99 10 Z', 6], shaft('17.2 17.2', '46.8 46.8', 6)] },
}

const sets: Record<string, { style: Style; shapes: Record<string, Shape> }> = {
  tahoe: {
    style: { ink: '#0b0b0f', rim: '#ffffff', rimWidth: 3, softness: 4 },
    shapes: { arrow: { fills: ['M13 8 L13 51 L24.6 40.2 L41.5 39.4 Z'] }, ...common },
  },
  macos: {
    style: { ink: '#000000', rim: '#ffffff', rimWidth: 2.4, softness: 0.6 },
    shapes: { arrow: { fills: ['M14 6 L14 50 L23.8 40.6 L30.6 56.4 L37.4 53.5 L30.7 38 L44 38 Z'] }, ...common },
  },
}

function draw({ fills = [], lines = [], low }: Shape, { ink, rim, rimWidth, softness }: Style): string {
  const layer = (color: string, grow: number) => [
    ...fills.map((path) => `<path d="${path}" fill="${color}" stroke="${color}" stroke-width="${softness + grow}"/>`),
    ...lines.map(([path, width]) => `<path d="${path}" fill="none" stroke="${color}" stroke-width="${width + grow}"/>`),
  ]
  return [
    '<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="0 0 64 64">',
    '<g stroke-linejoin="round" stroke-linecap="round">',
    ...layer(rim, 2 * rimWidth),
    ...layer(ink, 0),
    // Borders are trimmed away where nothing is drawn; an unseen line keeps the height.
    ...(low ? ['<path d="M32 4 L32 60" stroke="#000" stroke-width="1" stroke-opacity="0.006"/>'] : []),
    '</g></svg>',
    '',
  ].join('\n')
}

const folder = join(import.meta.dirname, '../../public/cursors')
for (const [name, { style, shapes }] of Object.entries(sets)) {
  mkdirSync(join(folder, name), { recursive: true })
  for (const [shape, drawing] of Object.entries(shapes)) writeFileSync(join(folder, name, `${shape}.svg`), draw(drawing, style))
}

// The coloured pointer of shared canvases. Its tip lies at pixel (40, 22), where the application expects it.
const tip = { x: 40, y: 22 }
writeFileSync(
  join(folder, 'figma.svg'),
  [
    '<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="0 0 256 256">',
    `<path d="M${tip.x + 10} ${tip.y + 10} L${tip.x + 66} ${tip.y + 184} L${tip.x + 98} ${tip.y + 104} L${tip.x + 180} ${tip.y + 74} Z"`,
    ' fill="#ffffff" stroke="#ffffff" stroke-width="26" stroke-linejoin="round"/>',
    `<path d="M${tip.x + 10} ${tip.y + 10} L${tip.x + 66} ${tip.y + 184} L${tip.x + 98} ${tip.y + 104} L${tip.x + 180} ${tip.y + 74} Z"`,
    ' fill="#2563EB" stroke="#2563EB" stroke-width="8" stroke-linejoin="round"/></svg>',
    '',
  ].join('\n'),
)
