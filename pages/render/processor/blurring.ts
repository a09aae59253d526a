import type { Point } from '../../model/rounded-rect'
import type { Blur } from '../paint/frame-blurs'
import type { CameraTransform } from '../scene/camera-transform'
import { mostBlurCopies } from '../scene/cursor-motion'
import type { Rect, Size } from '../scene/layout'
import type { PictureKernels, Place } from './kernels'
import { around, layOver, layWhole, onPairs, type Target } from './laying'
import { PlanePicture, type Plane } from './plane-picture'

/** Between samples a copy is shared out among four. */
const MOST_TAPS = 4 * mostBlurCopies
/** A longer move is blurred in a smaller picture, and in two goes. */
const MOST_MOVES = 32
/** Of what a zoom blur is made. Its colours lie half as far apart as its brightness, and are seen half as well. */
const ZOOM_COPIES = 32
/** The deviation that the scene library's soft blur has for a strength of one pixel. */
export const SOFT_DEVIATION = 1.29
/** How far a soft blur of that strength reaches, also when it is made of a smaller picture. */
const SOFT_REACH = 5.25

/** A moved copy of a plane, in its own samples. */
interface Tap {
  x: number
  y: number
  share: number
}

/** How far to either side and up and down a blur mixes in what lies around a box. */
function reachAround(box: Rect, blur: Blur): Point {
  if (blur.kind === 'move') {
    // Its copies lie on both sides.
    const reach = (velocity: number) => Math.abs(velocity) / 2 + Math.abs(blur.offset) + 2
    return { x: reach(blur.velocity.x), y: reach(blur.velocity.y) }
  }
  const reach = blur.kind === 'soft' ? blur.strength * SOFT_REACH + 2 : (farthestFrom(blur.center, box) * blur.strength) / 2 + 2
  return { x: reach, y: reach }
}

/** What of a picture has to be painted for a box of it that is blurred. */
export function areaOfBlurs(box: Rect, blurs: readonly Blur[]): Rect {
  const reaches = blurs.map((blur) => reachAround(box, blur))
  const [x, y] = [reaches.reduce((sum, reach) => sum + reach.x, 0), reaches.reduce((sum, reach) => sum + reach.y, 0)]
  return { x: box.x - x, y: box.y - y, width: box.width + 2 * x, height: box.height + 2 * y }
}

/**
 * A zoom blur takes everything towards its centre. That is done by painting it there, to a fraction of a pixel: the copies
 * then lie evenly on both sides and need no more than whole ones.
 */
export const beforeBlurs = (camera: CameraTransform, blurs: readonly Blur[]): CameraTransform =>
  blurs.reduce((seen, blur) => {
    if (blur.kind !== 'zoom') return seen
    const larger = 1 / (1 - blur.strength / 2)
    const { x, y } = blur.center
    return { scale: seen.scale * larger, x: x + (seen.x - x) * larger, y: y + (seen.y - y) * larger }
  }, camera)

/** What of a box, in which nothing shines through, is left so by a blur. */
export function solidAfter(solid: Rect | null, blur: Blur): Rect | null {
  if (!solid) return null
  const reach = reachAround(solid, blur)
  const { x, y, width, height } = solid
  const smaller = { x: x + reach.x, y: y + reach.y, width: width - 2 * reach.x, height: height - 2 * reach.y }
  return smaller.width > 0 && smaller.height > 0 ? smaller : null
}

/** Something that is painted by itself, blurred and then laid over the picture. */
export class BlurredLayer {
  readonly size: Size
  private readonly kernels: PictureKernels
  private readonly taps: Place
  private readonly first: PlanePicture
  private readonly second: PlanePicture
  /** The newest picture, and one of its size to write the next one into. */
  private front: PlanePicture
  private back: PlanePicture
  /** Where the layer's corner lies on the canvas. */
  private corner: Point = { x: 0, y: 0 }
  /** Where nothing shines through, on the canvas: there the layer's alpha needs no work. */
  private solid: Rect | null = null

  constructor(kernels: PictureKernels, size: Size) {
    this.kernels = kernels
    this.size = size
    this.taps = kernels.allocate(MOST_TAPS * 12)
    this.front = this.first = new PlanePicture(kernels, size, { hasAlpha: true })
    this.back = this.second = new PlanePicture(kernels, size, { hasAlpha: true })
  }

  /**
   * What is to be blurred goes here.
   * @param corner between pairs of pixels
   * @param solid where it will cover whatever is behind it
   */
  begin(corner: Point, solid: Rect | null): Target {
    this.corner = corner
    this.solid = solid
    this.front = this.first
    this.back = this.second
    for (const plane of this.front.planes) this.fill(plane, this.rim(plane), 0)
    this.front.touch()
    return { picture: this.front, x: -corner.x, y: -corner.y }
  }

  layOver(on: Target, blurs: readonly Blur[]): void {
    for (const blur of blurs) {
      this.solid = solidAfter(this.solid, blur)
      if (blur.kind === 'soft') this.soften(blur.strength)
      else if (blur.kind === 'move') this.move(blur)
      else this.shrink(blur)
    }
    const { kernels, front, corner, solid } = this
    const inner = solid && onPairs(solid)
    const box = { ...corner, ...this.size }
    for (const part of around(box, inner)) layOver(kernels, on, front, box, 1, part)
    if (inner) layWhole(kernels, on, front, box, inner)
  }

  destroy(): void {
    this.first.destroy()
    this.second.destroy()
    this.kernels.release(this.taps)
  }

  /** A strong blur leaves nothing that a smaller picture could not show. */
  private soften(strength: number): void {
    const deviation = strength * SOFT_DEVIATION
    let side = 1
    for (; deviation / side >= 3; side *= 2) {
      this.front = this.front.half()
      this.back = this.back.halfRoom()
    }
    // Making it smaller and larger again blurs a little by itself.
    const own = side === 1 ? 0 : (side * side - 1) / 12 + (side * side) / 6
    const within = (unit: number) => Math.sqrt(Math.max(0, (deviation / unit) ** 2 - own)) / side
    this.mixMoved((unit) => softLine(within(unit)).map(({ at, share }) => ({ x: at, y: 0, share })))
    this.mixMoved((unit) => softLine(within(unit)).map(({ at, share }) => ({ x: 0, y: at, share })))
  }

  private move({ velocity, kernelSize, offset }: Extract<Blur, { kind: 'move' }>): void {
    const start = -offset / Math.hypot(velocity.x, velocity.y) - 0.5
    const steps = kernelSize - 1
    const copyTo = (places: readonly number[]) => {
      const { scale } = this
      this.mixMoved((unit) => places.map((at) => ({ x: (velocity.x * at * scale) / unit, y: (velocity.y * at * scale) / unit, share: 1 })))
    }
    if (steps <= MOST_MOVES) return copyTo([0, ...evenly(steps).map((at) => at + start)])
    // So long a blur leaves no detail that a smaller picture could not show.
    for (let left = steps; left > MOST_MOVES; left /= 2) {
      this.front = this.front.half()
      this.back = this.back.halfRoom()
    }
    // Copies of a few close copies lie as close as all of them would, for a fraction of the work.
    const groups = Math.ceil(Math.sqrt(steps))
    copyTo(evenly(groups).map((at) => at / groups))
    copyTo(evenly(groups).map((at) => at + start))
  }

  private shrink({ strength, center }: Extract<Blur, { kind: 'zoom' }>): void {
    const about = { x: center.x - this.corner.x, y: center.y - this.corner.y }
    const farthest = farthestFrom(about, { x: 0, y: 0, ...this.size }) * strength
    // Copies that lie far apart would be seen one by one: what is between them is filled first.
    const isFilled = farthest > ZOOM_COPIES
    if (isFilled) this.mixShrunk(strength / ZOOM_COPIES, (part) => part - 0.5, about)
    this.mixShrunk(strength / (1 - strength / 2), zoomPlace, about)
  }

  /** How many of the newest picture's pixels make one of the canvas. */
  private get scale(): number {
    return this.front.width / this.size.width
  }

  private mixMoved(tapsFor: (unit: number) => readonly Tap[]): void {
    const { kernels } = this
    this.mix((from, to, mixPart) => {
      const taps = onWholeSamples(tapsFor(from.unit))
      const shares = wholeShares(taps.map(({ share }) => share))
      new Int32Array(kernels.memory.buffer, this.taps, taps.length * 3).set(taps.flatMap(({ x, y }, tap) => [x, y, shares[tap]!]))
      mixPart((...part) => kernels.mixMoved(from.place, to.place, from.stride, from.height, this.taps, taps.length, ...part))
    })
  }

  /** @param placeOf gives copies that are counted from 0 to 1 their share of the way */
  private mixShrunk(strength: number, placeOf: (part: number) => number, about: Point): void {
    const { kernels, scale } = this
    this.mix((from, to, mixPart) => {
      const count = ZOOM_COPIES / from.unit
      const copies = Array.from({ length: count }, (_, copy) => [placeOf((copy + 0.5) / count) * strength, partOfSample(copy, count)])
      new Float32Array(kernels.memory.buffer, this.taps, count * 2).set(copies.flat())
      const place = (value: number) => (value * scale) / from.unit - 0.5
      mixPart((...part) => kernels.mixShrunk(
        from.place, to.place, from.stride, from.height, place(about.x), place(about.y), this.taps, count, ...part,
      ))
    })
  }

  /** Writes every plane anew, and of the alpha only what is not solid. */
  private mix(mixPlane: (from: Plane, to: Plane, mixPart: (mix: (...part: Part) => void) => void) => void): void {
    const { front, back } = this
    for (const [index, from] of front.planes.entries()) {
      const to = back.planes[index]!
      const parts: Part[] = from.isAlpha ? this.rim(from) : [[0, from.stride, 0, from.height]]
      if (parts.length > 0) mixPlane(from, to, (mix) => parts.forEach((part) => mix(...part)))
      const core = from.isAlpha ? this.core(from) : null
      if (core) this.fill(to, [core], 255)
    }
    this.front = back
    this.back = front
    this.front.touch()
  }

  private fill(plane: Plane, parts: readonly Part[], value: number): void {
    for (const part of parts) this.kernels.fill(plane.place, plane.stride, ...part, value)
  }

  /** The whole blocks of a plane in which nothing shines through. */
  private core({ unit, stride, height: rows }: Plane): Part | null {
    if (!this.solid) return null
    const samples = this.scale / unit
    const { width, height } = this.solid
    const [x, y] = [this.solid.x - this.corner.x, this.solid.y - this.corner.y]
    // The last block of a row may reach beyond the picture.
    const endX = x + width >= this.size.width ? stride : Math.floor(((x + width) * samples) / 16) * 16
    const part: Part = [
      Math.ceil(Math.max(0, x * samples) / 16) * 16, Math.min(stride, endX),
      Math.ceil(Math.max(0, y * samples)), Math.min(rows, Math.floor((y + height) * samples)),
    ]
    return part[1] > part[0] && part[3] > part[2] ? part : null
  }

  /** Everything around that. */
  private rim(plane: Plane): Part[] {
    const { stride, height } = plane
    const core = this.core(plane)
    if (!core) return [[0, stride, 0, height]]
    const [fromX, endX, fromY, endY] = core
    const parts: Part[] = [[0, stride, 0, fromY], [0, stride, endY, height], [0, fromX, fromY, endY], [endX, stride, fromY, endY]]
    return parts.filter(([left, right, top, bottom]) => right > left && bottom > top)
  }
}

type Part = [fromX: number, toX: number, fromY: number, toY: number]

const farthestFrom = (point: Point, { x, y, width, height }: Rect) =>
  Math.hypot(Math.max(point.x - x, x + width - point.x), Math.max(point.y - y, y + height - point.y))

/** So many places from 0 on, all before 1. */
const evenly = (count: number) => Array.from({ length: count }, (_, index) => index / count)

/** The line of samples that makes a soft blur: what several passes of five come to, each half as wide as the one before. */
function softLine(deviation: number): { at: number; share: number }[] {
  let line = [{ at: 0, share: 1 }]
  const passes = [1, 1 / 2, 1 / 4]
  const widest = deviation / SOFT_DEVIATION / Math.hypot(...passes)
  for (const pass of passes) {
    line = line.flatMap(({ at, share }) => passShares.map((part, index) => ({ at: at + (index - 2) * widest * pass, share: share * part })))
  }
  return line
}

const passShares = [0.153388, 0.221461, 0.250301, 0.221461, 0.153388]

/** Where the copies of a zoom blur lie on their way, from -0.5 to 0.5: closest in the middle, as x * (1 - x) says. */
const zoomPlace = (part: number) => -Math.sin(Math.asin(1 - 2 * part) / 3)

/**
 * Is added before a copy's places are rounded, so that they don't all jump at once. For its counterpart it is the opposite,
 * and in all it takes the copies neither apart nor together.
 */
function partOfSample(copy: number, count: number): number {
  const half = count / 2
  if (copy >= half) return -partOfSample(count - 1 - copy, count)
  return ((((copy + 1) * 5) % (half + 1)) - 0.5) / half - 0.5
}

/** Shares what lies between samples out among them, so that moved copies are right to a fraction of a pixel. */
function onWholeSamples(taps: readonly Tap[]): Tap[] {
  const shares = new Map<string, Tap>()
  const add = (x: number, y: number, share: number) => {
    if (share < 1e-6) return
    const known = shares.get(`${x} ${y}`)
    if (known) known.share += share
    else shares.set(`${x} ${y}`, { x, y, share })
  }
  const total = taps.reduce((sum, { share }) => sum + share, 0)
  for (const { x, y, share } of taps) {
    const [left, top] = [Math.floor(x), Math.floor(y)]
    const [right, down] = [x - left, y - top]
    const part = share / total
    add(left, top, part * (1 - right) * (1 - down))
    add(left + 1, top, part * right * (1 - down))
    add(left, top + 1, part * (1 - right) * down)
    add(left + 1, top + 1, part * right * down)
  }
  // A share has one byte.
  return [...shares.values()].flatMap((tap) => (tap.share > 0.5 ? [{ ...tap, share: tap.share / 2 }, { ...tap, share: tap.share / 2 }] : [tap]))
}

/** Shares of 256 that add up. */
function wholeShares(shares: readonly number[]): number[] {
  const unit = 256 / shares.reduce((sum, share) => sum + share, 0)
  let exact = 0
  let given = 0
  return shares.map((share) => {
    exact += share * unit
    const whole = Math.round(exact) - given
    given += whole
    return whole
  })
}
