/*
 * Runs `blurArea` on synthetic pictures and reads single pixels back, to check how strongly it
 * blurs, that its slope follows the normal distribution, and that pixels outside the shape keep
 * their values.
 */
import { expect, test } from 'vitest'
import { boxShape } from '../scene/convex-shape'
import { blurArea, type Channel } from './area-blur'

const width = 960
const height = 540

/**
 * With a step of 4 the channel is the last byte of each pixel, at offset 3, and the other three
 * stay 0. A write to a wrong byte shows up that way.
 */
function channelOf(value: (x: number, y: number) => number, step = 1): Channel {
  const channel = { bytes: new Uint8Array(width * height * step), offset: step - 1, step, stride: width * step, width, height }
  for (let y = 0; y < height; y += 1) for (let x = 0; x < width; x += 1) channel.bytes[channel.offset + y * channel.stride + x * step] = value(x, y)
  return channel
}

const at = ({ bytes, offset, step, stride }: Channel, x: number, y: number) => bytes[offset + y * stride + x * step]!

test.each([
  [4, { x: 0, y: 0 }],
  [20, { x: width - 300, y: height - 200 }],
  [100, { x: 0, y: height - 200 }],
])('strength %i leaves nothing of stripes half as wide, up to the border of the picture', (blurPx, corner) => {
  // A strength of 20 gives a chequerboard of 10 px squares, whose mean is 127.5.
  const stripe = blurPx / 2
  const picture = channelOf((x, y) => ((Math.floor(x / stripe) + Math.floor(y / stripe)) % 2 ? 255 : 0), 4)
  // A copy, because the blur works in place.
  const untouched = picture.bytes.slice()
  const box = { ...corner, width: 300, height: 200, radius: 0 }
  blurArea(picture, boxShape(box), blurPx)
  let [darkest, brightest] = [255, 0]
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      const isInside = x >= box.x && x < box.x + box.width && y >= box.y && y < box.y + box.height
      const value = at(picture, x, y)
      if (isInside) [darkest, brightest] = [Math.min(darkest, value), Math.max(brightest, value)]
      else if (value !== untouched[picture.offset + y * picture.stride + x * picture.step]) throw new Error(`${x}, ${y} is outside and has changed`)
    }
  }
  expect(darkest).toBeGreaterThan(127 - 25)
  expect(brightest).toBeLessThan(128 + 25)
  // Other channels are none of its business.
  expect(picture.bytes.every((value, index) => index % 4 === picture.offset || value === 0)).toBe(true)
})

test('a border between dark and bright turns into the slope that the page draws for the same strength', () => {
  /** Of the normal distribution, from one deviation to the next half. */
  const slope = [[-1.5, 0.0668], [-1, 0.1587], [-0.5, 0.3085], [0, 0.5], [0.5, 0.6915], [1, 0.8413], [1.5, 0.9332]] as const
  // Even numbers only: half a deviation must be whole pixels, or `x` would point between two
  // values.
  for (const blurPx of [2, 10, 36]) {
    const picture = channelOf((x) => (x < 480 ? 0 : 255))
    blurArea(picture, boxShape({ x: 300, y: 100, width: 400, height: 100, radius: 0 }), blurPx)
    for (const [deviations, share] of slope) {
      const x = 480 + deviations * blurPx
      // The border lies between pixels 479 and 480, so the value at a border is the mean of the
      // pixels on both sides of it.
      const value = (at(picture, x - 1, 150) + at(picture, x, 150)) / 2
      expect(Math.abs(value - 255 * share), `${deviations} deviations of ${blurPx} px`).toBeLessThan(4)
    }
  }
})

test('round corners keep what lies outside them', () => {
  const picture = channelOf((x, y) => ((x + y) % 2 ? 255 : 0))
  blurArea(picture, boxShape({ x: 100, y: 100, width: 200, height: 100, radius: 20 }), 10)
  // These pixels lie in the box but outside its round corners. They keep the pattern: 100 + 100 is
  // even and gives 0, 101 + 100 is odd and gives 255.
  expect([at(picture, 100, 100), at(picture, 101, 100), at(picture, 299, 199)]).toEqual([0, 255, 0])
  // Pixels just within the outline, where the blur must already have its full effect.
  for (const [x, y] of [[120, 100], [100, 120], [107, 107], [200, 199]] as const) expect(Math.abs(at(picture, x, y) - 127.5), `${x}, ${y}`).toBeLessThan(25)
})
