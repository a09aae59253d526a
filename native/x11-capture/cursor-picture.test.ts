import { expect, test } from 'vitest'
import { looksLikeTextCursor } from './cursor-picture'

/** Cursors of a browser, half as large as they are. */
const pictures = {
  text: ['..###..', '...#...', '...#...', '...#...', '...#...', '...#...', '...#...', '..###..'],
  arrow: ['#......', '##.....', '###....', '####...', '#####..', '######.', '###....', '#..#...'],
  'up and down': ['...#...', '..###..', '.#####.', '...#...', '...#...', '.#####.', '..###..', '...#...'],
  'an hourglass': ['.#####.', '.#####.', '..###..', '...#...', '...#...', '..###..', '.#####.', '.#####.'],
  'a crosshair': ['...#...', '...#...', '...#...', '...#...', '#######', '...#...', '...#...', '...#...'],
  nothing: ['.......', '.......', '.......', '.......', '.......', '.......', '.......', '.......'],
}

test('among cursors without a name the text cursor is known by its picture', () => {
  const known = Object.entries(pictures).filter(([, rows]) =>
    looksLikeTextCursor({ width: 7, height: 8, yhot: 4, cursorImage: Uint8Array.from([...rows.join('')].flatMap((pixel) => [0, 0, 0, pixel === '#' ? 255 : 0])) }))
  expect(known.map(([name]) => name)).toEqual(['text'])
})
