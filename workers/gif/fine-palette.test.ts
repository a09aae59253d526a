/*
 * Checks that `finePalette` keeps a single red pixel exact among 256 frequent greys, each of which
 * may be off by one.
 */
import { expect, test } from 'vitest'
import { finePalette } from './fine-palette'

test('a smooth background keeps its steps, and a rare colour is not lost to them', () => {
  const greys = Array.from({ length: 256 }, (_, value) => 0xff000000 + value * 0x010101)
  const red = 0xff0000ff
  // These are 257 colours for 255 places, so some greys have to share one.
  const { palette, places } = finePalette(new Map([...greys.map((grey) => [grey, 1000] as const), [red, 1]]), 255)
  const shown = (pixel: number) => [...palette.subarray(3 * places.get(pixel)! - 3, 3 * places.get(pixel)!)]
  expect(shown(red)).toEqual([255, 0, 0])
  greys.forEach((grey, value) => expect(Math.abs(shown(grey)[0]! - value)).toBeLessThanOrEqual(1))
})
