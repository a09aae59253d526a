import type { Blur } from '../paint/frame-blurs'
import type { Size } from '../scene/layout'
import type { PictureKernels, Place } from './kernels'
import { layOver, type Target } from './laying'
import { PlanePicture } from './plane-picture'

const MOST_TAPS = 16
/** The deviation that the scene library's soft blur has for a strength of one pixel. */
export const SOFT_DEVIATION = 1.29

/** A moved copy of a plane, in its own samples. */
interface Tap {
  x: number
  y: number
  share: number
}

/** Something that is painted by itself, blurred and then laid over the picture. */
export class BlurredLayer {
  private readonly kernels: PictureKernels
  readonly size: Size
  /** Where the layer's corner lies on the canvas. */
  private corner = { x: 0, y: 0 }
  private readonly taps: Place
  private readonly first: PlanePicture
  private readonly second: PlanePicture
  /** The newest picture, and one of its size to write the next one into. */
  private front: PlanePicture
  private back: PlanePicture

  constructor(kernels: PictureKernels, size: Size) {
    this.kernels = kernels
    this.size = size
    this.taps = kernels.allocate(MOST_TAPS * 12)
    this.front = this.first = new PlanePicture(kernels, size, { hasAlpha: true })
    this.back = this.second = new PlanePicture(kernels, size, { hasAlpha: true })
  }

  /** What is to be blurred goes here. The corner lies between pairs of pixels. */
  begin(corner: { x: number; y: number }): Target {
    this.corner = corner
    this.front = this.first
    this.back = this.second
    this.front.view.fill(0)
    this.front.touch()
    return { picture: this.front, x: -corner.x, y: -corner.y }
  }

  layOver(on: Target, blurs: readonly Blur[]): void {
    for (const blur of blurs) {
      if (blur.kind === 'soft') this.soften(blur.strength * SOFT_DEVIATION)
      else if (blur.kind === 'move') this.move(blur)
      else this.shrink(blur)
    }
    layOver(this.kernels, on, this.front, { ...this.corner, ...this.size })
  }

  /** A strong blur leaves nothing that a smaller picture could not show. */
  private soften(deviation: number): void {
    let side = 1
    for (; deviation / side >= 2; side *= 2) {
      this.front = this.front.half()
      this.back = this.back.halfRoom()
    }
    // Making it smaller and larger again blurs a little by itself.
    const own = side === 1 ? 0 : (side * side - 1) / 12 + (side * side) / 6
    const within = Math.sqrt(deviation * deviation - own) / side
    this.mix((unit) => bell(within / unit).map(({ at, share }) => ({ x: at, y: 0, share })))
    this.mix((unit) => bell(within / unit).map(({ at, share }) => ({ x: 0, y: at, share })))
  }

  private move({ velocity, kernelSize, offset }: Extract<Blur, { kind: 'move' }>): void {
    const steps = kernelSize - 1
    const start = -offset / Math.hypot(velocity.x, velocity.y) - 0.5
    const along = Array.from({ length: steps }, (_, step) => step / steps + start)
    const { scale } = this
    this.mix((unit) => [0, ...along].map((at) => ({ x: (velocity.x * at * scale) / unit, y: (velocity.y * at * scale) / unit, share: 1 })))
  }

  private get scale(): number {
    return this.front.width / this.size.width
  }

  private mix(tapsFor: (unit: number) => readonly Tap[]): void {
    const { kernels, front, back } = this
    front.planes.forEach((from, index) => {
      const taps = tapsFor(from.unit)
      const shares = wholeShares(taps.map(({ share }) => share))
      const places = taps.flatMap(({ x, y }, tap) => [Math.round(x), Math.round(y), shares[tap]!])
      new Int32Array(kernels.memory.buffer, this.taps, places.length).set(places)
      kernels.mixMoved(from.place, back.planes[index]!.place, from.stride, from.width, from.height, this.taps, taps.length)
    })
    this.swap()
  }

  private shrink({ strength, center }: Extract<Blur, { kind: 'zoom' }>): void {
    const { kernels, front, back, scale } = this
    const progress = Array.from({ length: 13 }, (_, tap) => (tap + 0.5) / 13)
    const shares = wholeShares(progress.map((at) => at - at * at))
    front.planes.forEach((from, index) => {
      const numbers = new DataView(kernels.memory.buffer, this.taps, progress.length * 8)
      progress.forEach((at, tap) => {
        numbers.setFloat32(tap * 8, at * strength, true)
        numbers.setInt32(tap * 8 + 4, shares[tap]!, true)
      })
      const middle = (value: number) => (value * scale) / from.unit - 0.5
      kernels.mixShrunk(
        from.place, back.planes[index]!.place, from.stride, from.width, from.height,
        middle(center.x - this.corner.x), middle(center.y - this.corner.y), this.taps, progress.length,
      )
    })
    this.swap()
  }

  destroy(): void {
    this.first.destroy()
    this.second.destroy()
    this.kernels.release(this.taps)
  }

  private swap(): void {
    const { front, back } = this
    this.front = back
    this.back = front
    this.front.touch()
  }
}

function bell(deviation: number): { at: number; share: number }[] {
  const reach = Math.min(MOST_TAPS / 2 - 1, Math.ceil(3 * deviation))
  return Array.from({ length: 2 * reach + 1 }, (_, index) => ({ at: index - reach, share: Math.exp(-((index - reach) ** 2) / (2 * deviation * deviation)) }))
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
