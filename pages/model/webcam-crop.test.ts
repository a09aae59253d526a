/*
 * Checks that webcam crops come out square in pixels and inside the picture, first with worked
 * numbers for squaring, mirroring and resizing, then with random input. Crops are fractions of the
 * picture, so a square has a height of its width times the aspect. Expected values go through
 * `close`, as the arithmetic leaves small rounding errors.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import type { BoxHandle } from './dragged-box'
import type { CropRegion } from './framing'
import { mirrorWebcamCrop, resizeWebcamCrop, squareWebcamCrop } from './webcam-crop'

const whole = { x: 0, y: 0, width: 1, height: 1 }
const middle = { x: 0.25, y: 0.25, width: 0.5, height: 0.5 }
const close = (crop: CropRegion) => Object.fromEntries(Object.entries(crop).map(([key, value]) => [key, expect.closeTo(value, 9)]))

test('any part becomes the square about its middle', () => {
  // The full height allows a width of 1 / (16 / 9) = 0.5625, and centring it leaves 0.5 - 0.28125
  // = 0.21875 on the left.
  expect(squareWebcamCrop(whole, 16 / 9)).toEqual(close({ x: 0.21875, y: 0, width: 0.5625, height: 1 }))
  expect(squareWebcamCrop(whole, 9 / 16)).toEqual(close({ x: 0, y: 0.21875, width: 1, height: 0.5625 }))
  expect(mirrorWebcamCrop({ x: 0.1, y: 0, width: 0.3, height: 0.3 }, 1)).toEqual(close({ x: 0.6, y: 0, width: 0.3, height: 0.3 }))
})

test.each<[string, BoxHandle, { x: number; y: number }, CropRegion]>([
  ['the larger movement outwards counts', ['bottom', 'right'], { x: 0.1, y: 0.02 }, { x: 0.25, y: 0.25, width: 0.6, height: 0.6 }],
  ['the opposite corner stays', ['top', 'left'], { x: -0.1, y: 0 }, { x: 0.15, y: 0.15, width: 0.6, height: 0.6 }],
  ['it shrinks when both point inwards', ['top', 'left'], { x: 0.1, y: 0.05 }, { x: 0.3, y: 0.3, width: 0.45, height: 0.45 }],
  ['it stops at the border', ['top', 'right'], { x: 9, y: 0 }, { x: 0.25, y: 0, width: 0.75, height: 0.75 }],
  ['the whole square moves, up to the border', [], { x: 9, y: -0.1 }, { x: 0.5, y: 0.15, width: 0.5, height: 0.5 }],
])('%s', (_, handle, by, expected) => {
  // With an aspect of 1 the numbers can be followed by hand. In the shrinking case the movements
  // outwards are -0.1 and -0.05; the larger is -0.05, so the side becomes 0.45 and the left edge
  // 0.75 - 0.45 = 0.3.
  expect(resizeWebcamCrop(middle, handle, by, 1)).toEqual(close(expected))
})

test('whatever is pulled, it stays a square inside the picture', () => {
  const fraction = fc.double({ min: 0, max: 1, noNaN: true })
  // Reaches past the picture in both directions, so that the limits at the border and at the least
  // width come into play.
  const movement = fc.double({ min: -2, max: 2, noNaN: true })
  const handles: BoxHandle[] = [[], ['top', 'left'], ['top', 'right'], ['bottom', 'left'], ['bottom', 'right']]
  fc.assert(
    fc.property(fc.record({ x: fraction, y: fraction, width: fraction, height: fraction }), fc.constantFrom(...handles), movement, movement, fc.double({ min: 0.2, max: 5, noNaN: true }), (crop, handle, x, y, aspect) => {
      const { x: left, y: top, width, height } = resizeWebcamCrop(crop, handle, { x, y }, aspect)
      expect(height).toBeCloseTo(width * aspect, 9)
      expect(Math.min(left, top)).toBeGreaterThanOrEqual(0)
      // Position and size are added after rounding, so the sum may pass 1 by a hair.
      expect(Math.max(left + width, top + height)).toBeLessThan(1 + 1e-9)
    }),
  )
})
