/*
 * Checks fillRoundCorners on a small white window with slanted corners, read back pixel by pixel.
 */
import { expect, test } from 'vitest'
import { BYTES_PER_PIXEL } from './opaque-part'
import { fillRoundCorners } from './round-corners'

test("a window's round corners get its own colour, and nothing else of it changes", () => {
  const [width, height] = [30, 20]
  const [white, soft, shadow] = [0xffffffff, 0xc8c0c0c0, 0x3c000000]
  const picture = Buffer.alloc(width * height * BYTES_PER_PIXEL)
  const isInCorner = (x: number, y: number) => Math.min(x, width - 1 - x) + Math.min(y, height - 1 - y)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const steps = isInCorner(x, y)
      // In row 0, pixels 0 to 3 are shadow, 4 is soft and 5 is the first white one, whose colour
      // replaces those five.
      picture.writeUInt32LE(steps < 4 ? shadow : steps === 4 ? soft : white, (y * width + x) * BYTES_PER_PIXEL)
    }
  }
  const text = 0xff0000ff
  // Row 10 is within reach too, but its edge is already opaque, so nothing is filled there.
  picture.writeUInt32LE(text, (10 * width) * BYTES_PER_PIXEL)
  fillRoundCorners(picture, { width, height }, 160)
  const colours = Array.from({ length: width * height }, (_, pixel) => picture.readUInt32LE(pixel * BYTES_PER_PIXEL))
  expect(colours.filter((colour) => colour !== white)).toEqual([text])
  expect(colours[10 * width]).toBe(text)
})
