import type { Size } from '../scene/layout'
import type { PictureKernels, Place } from './kernels'

/** One plane of a picture. Colour has half as many samples in each direction: `unit` is the number of pixels for one. */
export interface Plane {
  place: Place
  stride: number
  unit: 1 | 2
  isAlpha: boolean
  width: number
  height: number
  /** The picture's size in samples; the last ones may reach beyond it. */
  span: Size
}

/**
 * A picture in the kernels' memory, in planes of brightness and colour. One that can be seen through also has its alpha in
 * both sizes, and its colours are premultiplied.
 */
export class PlanePicture implements Size {
  readonly width: number
  readonly height: number
  readonly luma: Plane
  readonly u: Plane
  readonly v: Plane
  readonly alpha: Plane | null
  readonly halfAlpha: Plane | null
  readonly bytes: number
  private readonly kernels: PictureKernels
  private readonly place: Place
  private halved: PlanePicture | null = null
  private isHalvedNow = false

  constructor(kernels: PictureKernels, { width, height }: Size, { hasAlpha = false } = {}) {
    this.kernels = kernels
    this.width = width
    this.height = height
    const stride = Math.ceil(width / 32) * 32
    const rows = { 1: Math.ceil(height), 2: Math.ceil(height / 2) }
    const full = stride * rows[1]
    const half = (stride / 2) * rows[2]
    this.bytes = hasAlpha ? 2 * full + 3 * half : full + 2 * half
    this.place = kernels.allocate(this.bytes)
    let next = this.place
    const plane = (unit: 1 | 2, isAlpha = false): Plane => {
      const place = next
      next += unit === 1 ? full : half
      return { place, unit, isAlpha, stride: stride / unit, width: Math.ceil(width / unit), height: rows[unit], span: { width: width / unit, height: height / unit } }
    }
    this.luma = plane(1)
    this.u = plane(2)
    this.v = plane(2)
    this.alpha = hasAlpha ? plane(1, true) : null
    this.halfAlpha = hasAlpha ? plane(2, true) : null
  }

  get planes(): Plane[] {
    return [this.luma, this.u, this.v, this.alpha, this.halfAlpha].filter((plane) => plane !== null)
  }

  /** The memory may move whenever something is allocated. */
  get view(): Uint8Array<ArrayBuffer> {
    return new Uint8Array(this.kernels.memory.buffer as ArrayBuffer, this.place, this.bytes)
  }

  /** Where the planes lie in `view`, as video frames want to know it. */
  get layout(): PlaneLayout[] {
    return [this.luma, this.u, this.v, this.alpha].filter((plane) => plane !== null).map(({ place, stride }) => ({ offset: place - this.place, stride }))
  }

  equals(other: PlanePicture): boolean {
    const { planes } = other
    return this.planes.length === planes.length && this.planes.every((plane, index) => {
      const { place, stride, width, height } = planes[index]!
      return plane.width === width && plane.height === height && this.kernels.isSame(plane.place, place, stride, width, height) === 1
    })
  }

  /** The picture has new content. */
  touch(): void {
    this.isHalvedNow = false
  }

  /** The same picture, so small that it is shown at no less than `1 / step` of its size. */
  reduced(shownWidth: number, step: number): PlanePicture {
    return this.width / shownWidth <= step || this.width < 2 || this.height < 2 ? this : this.half().reduced(shownWidth, step)
  }

  /** The same picture at half its size. */
  half(): PlanePicture {
    const half = this.halfRoom()
    if (this.isHalvedNow) return half
    half.planes.forEach((to, index) => {
      const from = this.planes[index]!
      this.kernels.halve(from.place, from.stride, from.width, from.height, to.place, to.stride)
    })
    half.touch()
    this.isHalvedNow = true
    return half
  }

  /** A picture of half the size, whatever is in it. */
  halfRoom(): PlanePicture {
    return (this.halved ??= new PlanePicture(this.kernels, { width: this.width / 2, height: this.height / 2 }, { hasAlpha: this.alpha !== null }))
  }

  destroy(): void {
    this.halved?.destroy()
    this.kernels.release(this.place)
  }
}
