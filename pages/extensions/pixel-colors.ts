// The colours of a picture, as extensions ask for them.

import type { DominantColor, PixelColor, RenderHookContext } from './render-hook'

interface Area {
  x: number
  y: number
  width: number
  height: number
}

/** RGBA of an area in whole pixels. What lies outside the picture is see-through. */
export type ReadPixels = (area: Area) => Pick<ImageData, 'data' | 'width' | 'height'>

type PixelHelpers = Pick<RenderHookContext, 'getPixelColor' | 'getAverageSceneColor' | 'getEdgeAverageColor' | 'getDominantColors'>

/** @param scene where the video lies */
export function pixelHelpers(read: ReadPixels, scene: Area): PixelHelpers {
  /** Some pixels are enough, counted in steps of a share of the shorter side. */
  const stepOf = (parts: number) => Math.max(1, Math.round(Math.min(scene.width, scene.height) / parts))

  // Places are rounded and sizes kept to at least one pixel, because a canvas throws when asked
  // for image data of no width or height. An area 0.3 wide is thus read as 1 wide.
  const pixelsOf = ({ x, y, width, height }: Area) =>
    read({ x: Math.round(x), y: Math.round(y), width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) })

  function averageOf(area: Area, step: number): PixelColor {
    const sums = [0, 0, 0, 0]
    // `at` is the offset of a pixel's red byte, so channels 0 to 3 land in the sums for red,
    // green, blue and alpha.
    const count = visit(pixelsOf(area), step, (data, at) => sums.forEach((sum, channel) => (sums[channel] = sum + data[at + channel]!)))
    return colorOf(sums, count)
  }

  return {
    getPixelColor: (x, y) => averageOf({ x, y, width: 1, height: 1 }, 1),

    // In a scene of 1920 × 1080 the step is 1080 / 32, rounded to 34, so 57 × 32 = 1824 pixels are
    // visited instead of two million.
    getAverageSceneColor: () => averageOf(scene, stepOf(32)),

    getEdgeAverageColor(band = 4) {
      const { x, y, width, height } = scene
      const thick = Math.max(1, band)
      const step = stepOf(64)
      // The side strips leave out the corners, which the top and bottom strips already cover, so
      // that corners don't count twice.
      const between = { y: y + thick, width: thick, height: height - 2 * thick }
      const strips = [
        { x, y, width, height: thick }, { x, y: y + height - thick, width, height: thick },
        { x, ...between }, { x: x + width - thick, ...between },
      ]
      const sums = [0, 0, 0, 0]
      let total = 0
      // A scene no higher than two bands leaves the sides without height. They must go here, since
      // `pixelsOf` would stretch them to one pixel and count them.
      for (const strip of strips.filter((each) => each.width > 0 && each.height > 0)) {
        // The weight is the number of pixels that `visit` takes from a strip of whole pixels. With
        // a step of 17, a strip of 1920 × 4 weighs 113 × 1, so long strips count for more than
        // short ones.
        const weight = Math.ceil(strip.width / step) * Math.ceil(strip.height / step)
        const { r, g, b, a } = averageOf(strip, step)
        for (const [channel, value] of [r, g, b, a].entries()) sums[channel]! += value * weight
        total += weight
      }
      return colorOf(sums, total)
    },

    getDominantColors(count = 5) {
      const buckets = new Map<number, { sums: number[]; count: number }>()
      const total = visit(pixelsOf(scene), stepOf(24), (data, at) => {
        const color = [data[at]!, data[at + 1]!, data[at + 2]!]
        // Keeps the upper five bits of each channel, so that colours within the same eight levels
        // share a bucket. 255, 128, 0 becomes 31, 16, 0 and the key 32256.
        const key = color.reduce((bits, value) => (bits << 5) | (value >> 3), 0)
        const bucket = buckets.get(key) ?? { sums: [0, 0, 0], count: 0 }
        buckets.set(key, bucket)
        color.forEach((value, channel) => (bucket.sums[channel]! += value))
        bucket.count += 1
      })
      const byCount = [...buckets.values()].sort((one, other) => other.count - one.count)
      return byCount.slice(0, count).map(({ sums, count: inBucket }): DominantColor => {
        const { r, g, b } = colorOf(sums, inBucket)
        // The share is of all visited pixels, including those in buckets that were cut off, so the
        // shares may add up to less than 1.
        return { r, g, b, frequency: inBucket / total }
      })
    },
  }
}

/** Visits the pixels that lie a step apart in both directions, and answers how many there were. */
function visit({ data, width, height }: ReturnType<ReadPixels>, step: number, each: (data: Uint8ClampedArray, at: number) => void): number {
  let count = 0
  for (let y = 0; y < height; y += step) {
    for (let x = 0; x < width; x += step) {
      each(data, (y * width + x) * 4)
      count += 1
    }
  }
  return count
}

function colorOf(sums: readonly number[], count: number): PixelColor {
  // Without pixels every channel is 0. The dominant colours bring three sums, so alpha falls back
  // to 0 here and their caller drops it.
  const [r = 0, g = 0, b = 0, a = 0] = sums.map((sum) => (count > 0 ? Math.round(sum / count) : 0))
  return { r, g, b, a }
}
