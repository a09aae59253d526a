import { expect, test } from 'vitest'
import { BYTES_PER_PIXEL, opaquePart } from './opaque-part'

test('a window is filmed without the margin for its shadow; one that is transparent as a whole has no part of its own', () => {
  const [width, height] = [20, 12]
  const picture = Buffer.alloc(width * height * BYTES_PER_PIXEL)
  const whole = { x: 2, y: 0, width: 18, height: 12 }
  expect(opaquePart(picture, width * BYTES_PER_PIXEL, whole)).toBeNull()
  const window = { x: 5, y: 1, width: 12, height: 8 }
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const isInside = x >= window.x && x < window.x + window.width && y >= window.y && y < window.y + window.height
      picture[(y * width + x) * BYTES_PER_PIXEL + 3] = isInside ? 255 : 90
    }
  }
  // Its corners are round.
  picture[(window.y * width + window.x) * BYTES_PER_PIXEL + 3] = 90
  expect(opaquePart(picture, width * BYTES_PER_PIXEL, whole)).toEqual(window)
})
