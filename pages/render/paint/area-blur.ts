import { extentOf, spanAt, type ConvexShape } from '../scene/convex-shape'

/** One channel of a picture in memory: the brightness of a video frame, or the red of pixels with four bytes each. */
export interface Channel {
  bytes: Uint8Array | Uint8ClampedArray
  /** Where the first value stands, and how far it is to the next one and to the next row. */
  offset: number
  step: number
  stride: number
  width: number
  height: number
}

/** Beyond this many deviations a pixel counts for nothing. */
const REACH = 3

/** How far outside a blurred area its surroundings still count. */
export const blurReach = (blurPx: number) => Math.ceil(REACH * blurPx) + 1

/** What a cover is in one channel: from 0 to 255, and its opacity. */
export interface ChannelCover {
  value: number
  opacity: number
}

/** Hides a part of a picture: blurs it, and lays a cover over that. */
export function hideArea(channel: Channel, shape: ConvexShape, blurPx: number, cover: ChannelCover | null): void {
  if (!cover || cover.opacity < 1) blurArea(channel, shape, blurPx)
  if (!cover) return
  const line = new Float32Array(channel.width).fill(cover.value)
  paintRows(channel, shape, () => line, cover.opacity)
}

/**
 * Blurs a part of a picture in place, as `blur()` on the page does. At the picture's border it goes on mirrored, so that
 * nothing fades out there. Works on the means of small squares: a strong blur costs no more than a weak one.
 */
export function blurArea(channel: Channel, shape: ConvexShape, blurPx: number): void {
  const { across, down } = partOf(channel, shape)
  if (across.length <= 0 || down.length <= 0 || !(blurPx > 0)) return

  const side = blurPx < 2 ? 1 : 2 ** Math.max(1, Math.floor(Math.log2(blurPx / 2)))
  // The squares and the slopes between them blur a little by themselves.
  const ownVariance = side === 1 ? 0 : (side * side - 1) / 12 + (side * side) / 6
  const kernel = gaussian(Math.sqrt(blurPx * blurPx - ownVariance) / side)
  const columns = cellsFor(across, side)
  const rows = cellsFor(down, side)
  const blurred = blurCells(meansOf(channel, columns, rows, side, (kernel.length - 1) / 2), columns.count, rows.count, kernel)

  const line = new Float32Array(columns.count)
  const values = new Float32Array(across.length)
  paintRows(channel, shape, (row) => {
    const from = rows.cell[row]! * columns.count
    const below = rows.share[row]!
    for (let cell = 0; cell < columns.count; cell += 1) {
      const above = blurred[from + cell]!
      line[cell] = below === 0 ? above : above + (blurred[from + columns.count + cell]! - above) * below
    }
    for (let column = 0; column < across.length; column += 1) {
      const cell = columns.cell[column]!
      const left = line[cell]!
      const share = columns.share[column]!
      values[column] = share === 0 ? left : left + (line[cell + 1]! - left) * share
    }
    return values
  })
}

/** The whole pixels of a picture that a shape touches. */
function partOf({ width, height }: Channel, shape: ConvexShape) {
  const extent = extentOf(shape)
  return { across: span(extent.x, extent.width, width), down: span(extent.y, extent.height, height) }
}

/** @param valuesOf gives what a row is to show, from the first pixel that the shape touches anywhere */
function paintRows(channel: Channel, shape: ConvexShape, valuesOf: (row: number) => Float32Array, opacity = 1): void {
  const { bytes, offset, step, stride } = channel
  const { across, down } = partOf(channel, shape)
  const { y: top, height } = extentOf(shape)
  for (let row = 0; row < down.length; row += 1) {
    const y = down.start + row
    const [from, to] = [Math.max(y, top), Math.min(y + 1, top + height)]
    const reach = spanAt(shape, (from + to) / 2)
    if (!reach) continue
    const [left, right] = reach
    const share = (to - from) * opacity
    const values = valuesOf(row)
    const end = Math.min(across.start + across.length, Math.ceil(right))
    for (let x = Math.max(across.start, Math.floor(left)); x < end; x += 1) {
      const at = offset + y * stride + x * step
      const value = values[x - across.start]!
      const covered = x >= left && x + 1 <= right ? share : share * (Math.min(x + 1, right) - Math.max(x, left))
      bytes[at] = Math.round(covered === 1 ? value : bytes[at]! + (value - bytes[at]!) * covered)
    }
  }
}

/** The whole pixels of a side that lie in the picture. */
function span(start: number, length: number, limit: number) {
  const from = Math.max(0, Math.floor(start))
  return { start: from, length: Math.min(limit, Math.ceil(start + length)) - from }
}

function gaussian(deviation: number): Float32Array {
  const reach = Math.ceil(REACH * deviation)
  const weights = Float32Array.from({ length: 2 * reach + 1 }, (_, index) => Math.exp(-((index - reach) ** 2) / (2 * deviation * deviation)))
  const sum = weights.reduce((total, weight) => total + weight, 0)
  return weights.map((weight) => weight / sum)
}

/** For each pixel of a side the square before it, and how far it is on the way to the next one's middle. */
function cellsFor({ start, length }: { start: number; length: number }, side: number) {
  const place = (pixel: number) => (side === 1 ? pixel : (pixel + 0.5) / side - 0.5)
  const first = Math.floor(place(start))
  const cell = new Int32Array(length)
  const share = new Float32Array(length)
  for (let index = 0; index < length; index += 1) {
    const at = place(start + index)
    cell[index] = Math.floor(at) - first
    share[index] = at - Math.floor(at)
  }
  return { first, count: cell[length - 1]! + 2, cell, share }
}

interface Cells {
  first: number
  count: number
}

/** The mean of every square, and of as many around them as the blur reaches for. */
function meansOf({ bytes, offset, step, stride, width, height }: Channel, columns: Cells, rows: Cells, side: number, reach: number): Float32Array {
  const across = columns.count + 2 * reach
  const means = new Float32Array(across * (rows.count + 2 * reach))
  const places = Int32Array.from({ length: across * side }, (_, index) => mirrored((columns.first - reach) * side + index, width) * step)
  const share = 1 / (side * side)
  for (let row = 0; row < (rows.count + 2 * reach) * side; row += 1) {
    const from = offset + mirrored((rows.first - reach) * side + row, height) * stride
    const into = Math.floor(row / side) * across
    for (let cell = 0, place = 0; cell < across; cell += 1) {
      let sum = 0
      for (let index = 0; index < side; index += 1, place += 1) sum += bytes[from + places[place]!]!
      means[into + cell]! += sum * share
    }
  }
  return means
}

function mirrored(at: number, length: number): number {
  const place = ((at % (2 * length)) + 2 * length) % (2 * length)
  return place < length ? place : 2 * length - 1 - place
}

/** First along the rows, then along the columns. What only the blur has reached for goes. */
function blurCells(means: Float32Array, columns: number, rows: number, kernel: Float32Array): Float32Array {
  const across = columns + kernel.length - 1
  const down = rows + kernel.length - 1
  const half = new Float32Array(columns * down)
  for (let row = 0; row < down; row += 1) {
    for (let column = 0; column < columns; column += 1) {
      let sum = 0
      for (let index = 0, at = row * across + column; index < kernel.length; index += 1, at += 1) sum += means[at]! * kernel[index]!
      half[row * columns + column] = sum
    }
  }
  const blurred = new Float32Array(columns * rows)
  kernel.forEach((weight, index) => {
    for (let at = 0, from = index * columns; at < blurred.length; at += 1, from += 1) blurred[at]! += half[from]! * weight
  })
  return blurred
}
