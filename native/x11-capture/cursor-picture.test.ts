/*
 * Turns small drawn cursors into pixel buffers and checks which of them looksLikeTextCursor
 * accepts. A # becomes a fully covering pixel, a dot an empty one, and the middle row is the one
 * that points.
 */
import { expect, test } from 'vitest'
import { looksLikeTextCursor } from './cursor-picture'

/** Cursors of a browser, half as large as they are, and one of the X server's own. */
const pictures = {
  text: ['..###..', '...#...', '...#...', '...#...', '...#...', '...#...', '...#...', '..###..'],
  "xterm's": [
    '####.####', '#########', '#########', '..#####..', ...Array<string>(8).fill('...###...'), '..#####..', '#########', '#########', '####.####',
  ],
  arrow: ['#......', '##.....', '###....', '####...', '#####..', '######.', '###....', '#..#...'],
  'up and down': ['...#...', '..###..', '.#####.', '...#...', '...#...', '.#####.', '..###..', '...#...'],
  'an hourglass': ['.#####.', '.#####.', '..###..', '...#...', '...#...', '..###..', '.#####.', '.#####.'],
  'a crosshair': ['...#...', '...#...', '...#...', '...#...', '#######', '...#...', '...#...', '...#...'],
  nothing: ['.......', '.......', '.......', '.......', '.......', '.......', '.......', '.......'],
}

test('among cursors without a name the text cursor is known by its picture', () => {
  const known = Object.entries(pictures).filter(([, rows]) =>
    looksLikeTextCursor({ width: rows[0].length, height: rows.length, yhot: rows.length / 2, cursorImage: Uint8Array.from([...rows.join('')].flatMap((pixel) => [0, 0, 0, pixel === '#' ? 255 : 0])) }))
  // The bar from xterm passes narrowly: 9 wide against 16 × 0.6 = 9.6. The hourglass has the same
  // waist but is 5 wide against 8 × 0.6 = 4.8.
  expect(known.map(([name]) => name)).toEqual(['text', "xterm's"])
})
