// Draws the recording's picture into the planes that an encoder takes, without a graphics card and without leaving them:
// the same samples that the shader takes, worked out once for each place of the camera and then only added up.

import type { CameraTransform } from '../render/scene/camera-transform'
import type { Size } from '../render/scene/layout'
import { cornerExponent, type RoundedRect } from '../render/scene/rounded-rect'
import type { PlacedPicture } from '../render/scene/layers'

/** Brightness first, then the two planes of half the size; each row has `stride` bytes. */
export interface Planes {
  bytes: Uint8Array<ArrayBuffer>
  stride: number
  size: Size
}

export interface VideoPlace {
  camera: CameraTransform
  layer: PlacedPicture
}

/** For each pixel of a row or column: the first source pixel that it takes, and the shares of that and the next ones. */
interface Axis {
  from: number
  taps: 2 | 4
  at: Int32Array
  /** `taps` for each pixel, adding up to 256. */
  shares: Int32Array
}

interface PlanePlan {
  columns: Axis
  rows: Axis
  /** How much of each pixel the outline covers, 0 to 255, and where a row is covered whole. */
  coverage: Uint8Array
  inner: Int32Array
}

const ONE = 256

interface AxisInput {
  from: number
  to: number
  /** Screen pixels for one pixel of the plane. */
  unit: number
  /** Places around the pixel's middle that are sampled, in screen pixels. */
  offsets: readonly number[]
  sourceAt: (screen: number) => number
  sourceLength: number
}

/** Null when a pixel would need more of the source than four of its pixels. */
function planAxis({ from, to, unit, offsets, sourceAt, sourceLength }: AxisInput): Axis | null {
  const length = Math.max(0, to - from)
  const placeOf = (index: number, offset: number) => Math.min(sourceLength - 1, Math.max(0, sourceAt((from + index + 0.5) * unit + offset) * sourceLength - 0.5))
  const [least, most] = [offsets[0]!, offsets.at(-1)!]
  let reach = 2
  for (let index = 0; index < length; index += 1) reach = Math.max(reach, Math.floor(placeOf(index, most)) + 2 - Math.floor(placeOf(index, least)))
  if (reach > 4 || sourceLength < 4) return null
  const taps = reach > 2 ? 4 : 2
  const at = new Int32Array(length)
  const shares = new Int32Array(length * taps)
  const exact = new Float64Array(taps + 1)
  for (let index = 0; index < length; index += 1) {
    const first = Math.min(Math.floor(placeOf(index, least)), sourceLength - taps)
    exact.fill(0)
    for (const offset of offsets) {
      const place = placeOf(index, offset)
      const whole = Math.floor(place)
      exact[whole - first]! += (1 - place + whole) / offsets.length
      exact[whole - first + 1]! += (place - whole) / offsets.length
    }
    at[index] = first
    // Rounded so that they still add up: a flat area keeps its colour.
    let given = 0
    let sum = 0
    for (let tap = 0; tap < taps; tap += 1) {
      sum += exact[tap]!
      const upTo = Math.round(sum * ONE)
      shares[index * taps + tap] = upTo - given
      given = upTo
    }
  }
  return { from, taps, at, shares }
}

/** How much of a pixel lies inside the outline, as the shader has it. */
function coverageOf({ x, y, width, height, radius }: RoundedRect, detail: number): (pointX: number, pointY: number) => number {
  const reachX = width / 2
  const reachY = height / 2
  return (pointX, pointY) => {
    const cornerX = Math.abs(pointX - x - reachX) - (reachX - radius)
    const cornerY = Math.abs(pointY - y - reachY) - (reachY - radius)
    let outside = Math.max(cornerX, cornerY) - radius
    if (cornerX > 0 && cornerY > 0 && radius > 0) {
      const shareX = cornerX / radius
      const shareY = cornerY / radius
      const slopeX = shareX ** 3.5
      const slopeY = shareY ** 3.5
      outside = (radius * (slopeX * shareX + slopeY * shareY - 1)) / (cornerExponent * Math.hypot(slopeX, slopeY))
    }
    return Math.min(1, Math.max(0, 0.5 - outside * detail))
  }
}

/** The drawing of the video at one place, ready to be repeated for each picture. */
export class VideoResampler {
  private readonly source: Size
  private readonly plans: readonly PlanePlan[]
  private readonly row: Int32Array

  /** Null for a picture that is shown too small to be sampled this way. */
  static plan(place: VideoPlace, source: Size, canvas: Size): VideoResampler | null {
    const luma = planPlane(place, source, canvas, 1)
    const chroma = luma && planPlane(place, source, canvas, 2)
    return chroma && new VideoResampler(source, [luma, chroma])
  }

  private constructor(source: Size, plans: readonly PlanePlan[]) {
    this.source = source
    this.plans = plans
    this.row = new Int32Array(source.width)
  }

  /** Draws over what the planes hold. The source's rows follow each other without room between them. */
  draw(source: Uint8Array, target: Planes): void {
    const { width, height } = this.source
    const [luma, chroma] = this.plans
    const half = { width: Math.ceil(width / 2), height: Math.ceil(height / 2) }
    const sourceLuma = width * height
    const targetLuma = target.stride * target.size.height
    resample(luma!, source, 0, width, target.bytes, 0, target.stride, this.row)
    for (const plane of [0, 1]) {
      const from = sourceLuma + plane * half.width * half.height
      resample(chroma!, source, from, half.width, target.bytes, targetLuma + (plane * targetLuma) / 4, target.stride / 2, this.row)
    }
  }
}

function planPlane({ camera, layer }: VideoPlace, source: Size, canvas: Size, unit: 1 | 2): PlanePlan | null {
  const { picture, shown } = layer
  const { outline: { width: boxWidth, height: boxHeight, radius } } = layer
  const outline = { ...layer.outline, radius: Math.min(radius, boxWidth / 2, boxHeight / 2) }
  const { scale } = camera
  // A picture shown much smaller takes two samples each way, as in the shader.
  const shrinks = source.width / Math.max(1, picture.width * scale)
  const offsets = unit === 2 ? [-0.5, 0.5] : shrinks > 1.25 ? [-0.25, 0.25] : [0]
  const axis = (start: number, length: number, moved: number, shownFrom: number, shownLength: number, full: number, most: number, pictureStart: number, pictureLength: number) => {
    const inset = 0.5 / full
    return planAxis({
      from: Math.max(0, Math.floor((start * scale + moved - 1) / unit)),
      to: Math.min(Math.ceil(most / unit), Math.ceil(((start + length) * scale + moved + 1) / unit)),
      unit,
      offsets,
      sourceAt: (screen) => Math.min(shownFrom + shownLength - inset, Math.max(shownFrom + inset, ((screen - moved) / scale - pictureStart) / pictureLength)),
      sourceLength: Math.ceil(full / unit),
    })
  }
  const columns = axis(outline.x, outline.width, camera.x, shown.x, shown.width, source.width, canvas.width, picture.x, picture.width)
  const rows = axis(outline.y, outline.height, camera.y, shown.y, shown.height, source.height, canvas.height, picture.y, picture.height)
  if (!columns || !rows) return null

  const covers = coverageOf(outline, scale)
  const width = columns.at.length
  const coverage = new Uint8Array(width * rows.at.length)
  const inner = new Int32Array(rows.at.length * 2)
  const centres = unit === 1 ? [0.5] : [0.5, 1.5]
  rows.at.forEach((_, row) => {
    const at = (column: number) => {
      let sum = 0
      for (const dy of centres) {
        for (const dx of centres) {
          const screenX = (columns.from + column) * unit + dx
          const screenY = (rows.from + row) * unit + dy
          sum += covers((screenX - camera.x) / scale, (screenY - camera.y) / scale)
        }
      }
      return Math.round((255 * sum) / centres.length ** 2)
    }
    // From both ends inwards: between the two, nothing is left to soften.
    let left = 0
    let right = width
    for (; left < width; left += 1) if ((coverage[row * width + left] = at(left)) === 255) break
    for (; right > left; right -= 1) if ((coverage[row * width + right - 1] = at(right - 1)) === 255) break
    inner[row * 2] = left
    inner[row * 2 + 1] = right
  })
  return { columns, rows, coverage, inner }
}

function resample(
  { columns, rows, coverage, inner }: PlanePlan,
  source: Uint8Array, sourceStart: number, sourceStride: number,
  target: Uint8Array, targetStart: number, targetStride: number,
  row: Int32Array,
): void {
  const width = columns.at.length
  if (width === 0) return
  const { at, shares, taps } = columns
  const first = at[0]!
  const last = at[width - 1]! + taps
  for (let y = 0; y < rows.at.length; y += 1) {
    blendRows(rows, y, source, sourceStart, sourceStride, first, last, row)
    const out = targetStart + (rows.from + y) * targetStride + columns.from
    const left = inner[y * 2]!
    const right = inner[y * 2 + 1]!
    if (taps === 2) {
      for (let x = left; x < right; x += 1) {
        const from = at[x]!
        target[out + x] = (row[from]! * shares[2 * x]! + row[from + 1]! * shares[2 * x + 1]! + 32_768) >> 16
      }
    } else {
      for (let x = left; x < right; x += 1) {
        const from = at[x]!
        const share = 4 * x
        target[out + x] = (row[from]! * shares[share]! + row[from + 1]! * shares[share + 1]! + row[from + 2]! * shares[share + 2]! + row[from + 3]! * shares[share + 3]! + 32_768) >> 16
      }
    }
    for (const [from, to] of [[0, left], [right, width]] as const) {
      for (let x = from; x < to; x += 1) {
        let value = 32_768
        for (let tap = 0; tap < taps; tap += 1) value += row[at[x]! + tap]! * shares[taps * x + tap]!
        const below = target[out + x]!
        target[out + x] = below + Math.round((((value >> 16) - below) * coverage[y * width + x]!) / 255)
      }
    }
  }
}

/** One row of the source as this row of the picture sees it, 256 times as large. */
function blendRows({ at, shares, taps }: Axis, y: number, source: Uint8Array, start: number, stride: number, first: number, last: number, row: Int32Array): void {
  const a = start + at[y]! * stride
  const b = a + stride
  if (taps === 2) {
    const shareA = shares[2 * y]!
    const shareB = shares[2 * y + 1]!
    for (let x = first; x < last; x += 1) row[x] = source[a + x]! * shareA + source[b + x]! * shareB
    return
  }
  const c = b + stride
  const d = c + stride
  const [shareA, shareB, shareC, shareD] = [shares[4 * y]!, shares[4 * y + 1]!, shares[4 * y + 2]!, shares[4 * y + 3]!]
  for (let x = first; x < last; x += 1) row[x] = source[a + x]! * shareA + source[b + x]! * shareB + source[c + x]! * shareC + source[d + x]! * shareD
}
