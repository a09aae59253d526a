import type { CameraTransform } from '../render/scene/camera-transform'
import type { Rect, Size } from '../render/scene/layout'
import type { Planes } from './video-resampler'

/** The video's shadow as the camera at rest sees it, moved and enlarged with the camera. */
export class MovedShadow {
  private readonly size: Size
  private readonly alpha: Uint8Array
  private readonly column: Int32Array
  private readonly share: Int32Array

  /** @param rgba the shadow alone, on a transparent canvas of this size */
  constructor(size: Size, rgba: Uint8Array) {
    this.size = size
    this.alpha = Uint8Array.from({ length: size.width * size.height }, (_, index) => rgba[index * 4 + 3]!)
    this.column = new Int32Array(size.width)
    this.share = new Int32Array(size.width)
  }

  /** Darkens the planes, except where the video lies over them anyway. */
  cast({ bytes, stride, size }: Planes, camera: CameraTransform, covered: Rect): void {
    const luma = stride * size.height
    this.castPlane(bytes, 0, stride, 1, 16, camera, covered)
    this.castPlane(bytes, luma, stride / 2, 2, 128, camera, covered)
    this.castPlane(bytes, luma * 1.25, stride / 2, 2, 128, camera, covered)
  }

  private castPlane(bytes: Uint8Array, start: number, stride: number, unit: 1 | 2, black: number, camera: CameraTransform, covered: Rect): void {
    const width = this.size.width / unit
    const height = this.size.height / unit
    const column = this.column
    const share = this.share
    for (let x = 0; x < width; x += 1) {
      const place = placeOf((x + 0.5) * unit, camera.x, camera.scale, this.size.width)
      column[x] = place >> 8
      share[x] = place & 255
    }
    const left = Math.max(0, Math.ceil(covered.x / unit))
    const right = Math.min(width, Math.floor((covered.x + covered.width) / unit))
    for (let y = 0; y < height; y += 1) {
      const place = placeOf((y + 0.5) * unit, camera.y, camera.scale, this.size.height)
      const row = (place >> 8) * this.size.width
      const isBehind = right > left && y * unit >= covered.y && (y + 1) * unit <= covered.y + covered.height
      const out = start + y * stride
      this.castRow(bytes, out, 0, isBehind ? left : width, row, place & 255, black)
      if (isBehind) this.castRow(bytes, out, right, width, row, place & 255, black)
    }
  }

  private castRow(bytes: Uint8Array, out: number, from: number, to: number, row: number, down: number, black: number): void {
    const alpha = this.alpha
    const stride = this.size.width
    for (let x = from; x < to; x += 1) {
      const at = row + this.column[x]!
      const across = this.share[x]!
      const above = alpha[at]! * (256 - across) + alpha[at + 1]! * across
      const below = alpha[at + stride]! * (256 - across) + alpha[at + stride + 1]! * across
      const dark = above * (256 - down) + below * down
      if (dark === 0) continue
      const before = bytes[out + x]!
      bytes[out + x] = before + Math.round(((black - before) * dark) / (255 * 65_536))
    }
  }
}

/** Where a place on the screen lies on the shadow's canvas, in 256ths of a pixel; the next pixel is always there too. */
const placeOf = (screen: number, moved: number, scale: number, length: number) =>
  Math.round(256 * Math.min(length - 1.01, Math.max(0, (screen - moved) / scale - 0.5)))
