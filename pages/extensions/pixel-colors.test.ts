/*
 * Checks the colour helpers against computed pictures, handing them a reader of pixels in place of
 * a canvas, so that every expected average and share can be worked out by hand.
 */
import { expect, test } from 'vitest'
import { pixelHelpers, type ReadPixels } from './pixel-colors'

/** A picture of which every pixel's colour is known; see-through around it. */
const pictureOf = (width: number, height: number, colorAt: (x: number, y: number) => number[]): ReadPixels => (area) => {
  // Starts as all zeros, so pixels outside the picture stay see-through.
  const data = new Uint8ClampedArray(area.width * area.height * 4)
  for (let row = 0; row < area.height; row += 1) {
    for (let column = 0; column < area.width; column += 1) {
      const [x, y] = [area.x + column, area.y + row]
      if (x >= 0 && y >= 0 && x < width && y < height) data.set(colorAt(x, y), (row * area.width + column) * 4)
    }
  }
  return { data, width: area.width, height: area.height }
}

const red = [200, 10, 20, 255]
const blue = [10, 20, 201, 255]

test('one colour is the average, the border and all there is', () => {
  const helpers = pixelHelpers(pictureOf(320, 180, () => red), { x: 0, y: 0, width: 320, height: 180 })
  const color = { r: 200, g: 10, b: 20, a: 255 }
  expect([helpers.getPixelColor(3.4, 7.6), helpers.getAverageSceneColor(), helpers.getEdgeAverageColor()]).toEqual([color, color, color])
  expect(helpers.getDominantColors()).toEqual([{ r: 200, g: 10, b: 20, frequency: 1 }])
})

test('only the video counts, most frequent colours first, and the border only as far as it goes', () => {
  // The video's right quarter is blue, around it is nothing.
  const picture = pictureOf(100, 100, (x, y) => (x < 20 || y < 20 ? [0, 0, 0, 0] : x >= 80 ? blue : red))
  const scene = { x: 20, y: 20, width: 80, height: 80 }
  const { getDominantColors, getEdgeAverageColor, getPixelColor } = pixelHelpers(picture, scene)
  expect(getDominantColors(1)).toMatchObject([{ r: 200 }])
  // Red fills 60 of the video's 80 columns and blue 20, so red's 20 comes before blue's 201.
  expect(getDominantColors().map(({ b }) => b)).toEqual([20, 201])
  expect(getDominantColors().reduce((sum, { frequency }) => sum + frequency, 0)).toBeCloseTo(1)
  // Counted from the picture's corner, not the video's, where the same numbers would hit red.
  expect(getPixelColor(5, 5)).toEqual({ r: 0, g: 0, b: 0, a: 0 })
  // Above half the height, nothing is left between the upper and the lower strip.
  expect(getEdgeAverageColor(60).r).toBe(Math.round((60 * 200 + 20 * 10) / 80))
})
