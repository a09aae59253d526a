/*
 * Draws pictures in which only the opacity counts, and checks that opaquePart returns the
 * rectangle of the window drawn in them, or null where the middle is empty.
 */
import { expect, test } from 'vitest'
import type { Rectangle } from '../../desktop/desktop'
import { BYTES_PER_PIXEL, opaquePart } from './opaque-part'

/**
 * Below the 64 that counts as a hole, so it is trimmed even around a window of 128.
 */
const SHADOW = 60
const size = { width: 160, height: 120 }

/** Shapes of one opacity each, the later ones over the earlier. */
function draw(...shapes: [Rectangle, opacity: number][]): Buffer {
  const data = Buffer.alloc(size.width * size.height * BYTES_PER_PIXEL)
  for (const [{ x: left, y: top, width, height }, opacity] of shapes) {
    for (let y = top; y < top + height; y++) {
      // Only the fourth byte is written, and a later shape replaces it without blending.
      for (let x = left; x < left + width; x++) data[(y * size.width + x) * BYTES_PER_PIXEL + 3] = opacity
    }
  }
  return data
}

const margin = { x: 2, y: 0, width: 60, height: 40 }
const window = { x: 8, y: 4, width: 48, height: 30 }
/** Across both middle lines. */
const colouredText = { x: 20, y: 15, width: 20, height: 8 }
const scaled = (area: Rectangle, by: number): Rectangle => ({ x: area.x * by, y: area.y * by, width: area.width * by, height: area.height * by })

test.each<[string, Buffer, Rectangle | null]>([
  ['opaque', draw([margin, SHADOW], [window, 255]), window],
  ['as see-through as terminals are', draw([margin, SHADOW], [window, 217], [colouredText, 255]), window],
  ['half see-through', draw([margin, SHADOW], [window, 128], [colouredText, 255]), window],
  ['drawn at twice the told size', draw([scaled(margin, 2), SHADOW], [scaled(window, 2), 255]), scaled(window, 2)],
  ['see-through, and drawn at 1.5 times the told size', draw([scaled(margin, 1.5), SHADOW], [scaled(window, 1.5), 128], [scaled(colouredText, 1.5), 255]), scaled(window, 1.5)],
  ['that has yet to fill its picture', draw([{ x: 2, y: 0, width: 20, height: 10 }, 255]), null],
])('the part to film of a window that is %s', (_what, data, expected) => {
  // The told margin stays unscaled: at twice the size the search starts from a right edge of 62
  // and must reach 124 by itself.
  const part = opaquePart({ data, stride: size.width * BYTES_PER_PIXEL, ...size }, margin)
  expect(part).toEqual(expected && { ...expected, opacity: expect.any(Number), isUneven: false })
})

test('a window that reaches beyond its picture is known by its margin', () => {
  // The margin lies ten pixels right of the told one, so shadow is trimmed at the left and top
  // only: right stays at 62, bottom at 40.
  const data = draw([{ ...margin, x: 12 }, SHADOW], [{ x: 18, y: 10, width: 44, height: 30 }, 255])
  expect(opaquePart({ data, stride: size.width * BYTES_PER_PIXEL, ...size }, margin)?.isUneven).toBe(true)
})
