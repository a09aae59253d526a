/** Small tools for pictures that are computed pixel by pixel. */
import { spawnSync } from 'node:child_process'

/** Linear light, 0 to 1 for each channel. */
export type Color = readonly [red: number, green: number, blue: number]

/**
 * The sRGB curve and, below, its inverse. Colours are mixed as linear light and only develop goes
 * back: a display value of 0.5 is about 0.214 of the light.
 */
const toLinear = (value: number) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4)
const toDisplay = (value: number) => (value <= 0.0031308 ? value * 12.92 : 1.055 * value ** (1 / 2.4) - 0.055)

/**
 * Needs the long form '#rrggbb': the pairs are read at 1, 3 and 5, so '#fff' would leave blue as
 * NaN.
 */
export const hex = (text: string): Color =>
  [1, 3, 5].map((at) => toLinear(parseInt(text.slice(at, at + 2), 16) / 255)) as unknown as Color

export const mix = (a: Color, b: Color, share: number): Color => [
  a[0] + (b[0] - a[0]) * share,
  a[1] + (b[1] - a[1]) * share,
  a[2] + (b[2] - a[2]) * share,
]

export const scale = (color: Color, by: number): Color => [color[0] * by, color[1] * by, color[2] * by]
export const add = (a: Color, b: Color): Color => [a[0] + b[0], a[1] + b[1], a[2] + b[2]]

export const clamp01 = (value: number) => (value < 0 ? 0 : value > 1 ? 1 : value)

/**
 * Eases from 0 to 1 between the bounds and stays flat outside them: smooth(0, 10, 2.5) is about
 * 0.156. With from above to it falls instead; equal bounds would divide by zero.
 */
export function smooth(from: number, to: number, value: number): number {
  const share = clamp01((value - from) / (to - from))
  return share * share * (3 - 2 * share)
}

/** A colour along a list of equally spaced ones, with soft turns. */
export function ramp(colors: readonly Color[], at: number): Color {
  const place = clamp01(at) * (colors.length - 1)
  // Needs two colours or more. The cap keeps index + 1 inside the list at the end: with three
  // colours, at = 1 gives place 2, index 1 and a full share of the last.
  const index = Math.min(colors.length - 2, Math.floor(place))
  return mix(colors[index]!, colors[index + 1]!, smooth(0, 1, place - index))
}

/** Repeatable random numbers of 0 to 1. */
export function dice(seed: number): () => number {
  let state = seed >>> 0
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    // Made unsigned before dividing, so the result stays below 1 and an index computed from it
    // cannot overrun its list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/** Smooth noise of about -1 to 1. */
export function noise(seed: number): (x: number, y: number) => number {
  const random = dice(seed)
  const order = Uint8Array.from({ length: 256 }, (_, index) => index)
  for (let index = 255; index > 0; index--) {
    const other = Math.floor(random() * (index + 1))
    ;[order[index], order[other]] = [order[other]!, order[index]!]
  }
  const slopeX = Float32Array.from({ length: 256 }, (_, index) => Math.cos((index / 256) * 2 * Math.PI))
  const slopeY = Float32Array.from({ length: 256 }, (_, index) => Math.sin((index / 256) * 2 * Math.PI))
  const corner = (ix: number, iy: number, dx: number, dy: number) => {
    // Masking with 255 also wraps negative cells (-1 becomes 255), so the pattern repeats every
    // 256 units.
    const pick = order[(order[ix & 255]! + iy) & 255]!
    return slopeX[pick]! * dx + slopeY[pick]! * dy
  }
  const ease = (t: number) => t * t * t * (t * (t * 6 - 15) + 10)
  return (x, y) => {
    const ix = Math.floor(x)
    const iy = Math.floor(y)
    const dx = x - ix
    const dy = y - iy
    const u = ease(dx)
    const top = corner(ix, iy, dx, dy) * (1 - u) + corner(ix + 1, iy, dx - 1, dy) * u
    const bottom = corner(ix, iy + 1, dx, dy - 1) * (1 - u) + corner(ix + 1, iy + 1, dx - 1, dy - 1) * u
    // With slopes of length 1 the sum reaches about 0.71 at most, in the middle of a cell; 1.5
    // stretches that to about 1.06.
    return (top + (bottom - top) * ease(dy)) * 1.5
  }
}

/** Noise upon finer noise. */
export function clouds(seed: number, octaves: number, fineness = 2.02, fading = 0.5): (x: number, y: number) => number {
  // Noise is 0 at whole coordinates; a fineness of exactly 2 would let those zeros coincide in
  // every layer.
  const layers = Array.from({ length: octaves }, (_, index) => noise(seed * 31 + index))
  return (x, y) => {
    let sum = 0
    let weight = 1
    let total = 0
    let size = 1
    for (const layer of layers) {
      sum += weight * layer(x * size, y * size)
      total += weight
      weight *= fading
      size *= fineness
    }
    // Dividing by the summed weights keeps the range of a single layer: three octaves at the
    // default fading weigh 1 + 0.5 + 0.25 = 1.75.
    return sum / total
  }
}

/** One picture: a colour for each place, x from 0 to the aspect ratio, y from 0 to 1. */
export type Painting = (x: number, y: number) => Color

/** RGB bytes. Fine grain keeps wide gradients from showing bands. */
export function develop(painting: Painting, width: number, height: number, { grain = 1.6, seed = 1 } = {}): Buffer {
  const pixels = Buffer.allocUnsafe(width * height * 3)
  const random = dice(seed)
  let at = 0
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      const color = painting((column + 0.5) / height, (row + 0.5) / height)
      // One speck shared by the three channels keeps the grain grey; the further draw for each
      // channel below dithers the rounding.
      const speck = (random() + random() - 1) * grain
      for (let channel = 0; channel < 3; channel++) {
        const value = toDisplay(clamp01(color[channel]!)) * 255 + speck + random() - 0.5
        pixels[at++] = value < 0 ? 0 : value > 255 ? 255 : Math.round(value)
      }
    }
  }
  return pixels
}

export function run(program: string, args: string[], input?: Buffer): void {
  const { status, stderr, error } = spawnSync(program, args, { input, maxBuffer: 1 << 28 })
  // Set when the program could not be started. One ended by a signal has a null status, which the
  // next check catches.
  if (error) throw error
  if (status !== 0) throw new Error(`${program} failed: ${stderr}`)
}

/** Writes a JPEG whose size stays below the given number of kilobytes. */
export function writeJpeg(file: string, pixels: Buffer, width: number, height: number, kilobytes: number): void {
  // Raw bytes carry no header, so size and depth must stand before the input and match what
  // develop wrote.
  const raw = ['-size', `${width}x${height}`, '-depth', '8', 'rgb:-']
  run('convert', [...raw, '-sampling-factor', '4:2:0', '-interlace', 'JPEG', '-define', `jpeg:extent=${kilobytes}kb`, file], pixels)
}
