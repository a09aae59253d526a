import { rgbToYuvMatrix, yuvToRgbMatrix } from '../paint/video-color'
import type { ColorMatrix } from '../scene/color-matrix'
import { colorMatrixIdentity, multiplyColorMatrices } from '../scene/color-matrix'
import type { PictureKernels, Place } from './kernels'
import type { PlanePicture } from './plane-picture'

/** A recording may leave open how its colours are meant; players then go by its height. */
export function completeColorSpace({ colorSpace, displayHeight }: Pick<VideoFrame, 'colorSpace' | 'displayHeight'>): VideoColorSpaceInit {
  const usual = displayHeight >= 720 ? 'bt709' : 'smpte170m'
  return {
    primaries: colorSpace.primaries ?? usual,
    transfer: colorSpace.transfer ?? usual,
    matrix: colorSpace.matrix ?? usual,
    fullRange: colorSpace.fullRange ?? false,
  }
}

/** Knows what colours are in the painter's planes. */
export class PlaneColors {
  readonly space: VideoColorSpaceInit
  private readonly kernels: PictureKernels
  private readonly toPlanes: Place
  private readonly toColor: Place
  private readonly matrix: ColorMatrix

  constructor(kernels: PictureKernels, space: VideoColorSpaceInit) {
    this.kernels = kernels
    this.space = space
    this.matrix = rgbToYuvMatrix(space, 0)
    this.toPlanes = kernels.allocate(48)
    this.toColor = kernels.allocate(48)
    this.write(this.toPlanes, this.matrix)
  }

  /** What red, green and blue, each 0 to 1, are in the three planes. */
  planesOf(red: number, green: number, blue: number): [luma: number, u: number, v: number] {
    const value = (row: number) => 255 * (this.matrix[row]! * red + this.matrix[row + 1]! * green + this.matrix[row + 2]! * blue + this.matrix[row + 4]!)
    return [value(0), value(5), value(10)]
  }

  /** Fills a picture with pixels as `getImageData` has them. */
  convert(pixels: Place, { width, height, luma, u, v, alpha, halfAlpha }: PlanePicture): void {
    this.kernels.convertPixels(pixels, width, height, luma.stride, luma.place, u.place, v.place, alpha?.place ?? 0, halfAlpha?.place ?? 0, this.toPlanes)
  }

  /** Takes a film's picture over from its own colours, and grades it on the way. */
  adopt({ luma, u, v, width, height }: PlanePicture, space: VideoColorSpaceInit, grading: ColorMatrix | null): void {
    const isOurs = space.fullRange === this.space.fullRange && lumaName(space.matrix) === lumaName(this.space.matrix)
    if (isOurs && !grading) return
    this.write(this.toColor, multiplyColorMatrices(grading ?? colorMatrixIdentity, yuvToRgbMatrix(space, height)))
    this.kernels.recolor(luma.place, u.place, v.place, luma.stride, width, height, this.toColor, this.toPlanes)
  }

  private write(place: Place, matrix: ColorMatrix): void {
    const rows = new Float32Array(this.kernels.memory.buffer, place, 12)
    for (let row = 0; row < 3; row += 1) {
      for (let column = 0; column < 3; column += 1) rows[row * 4 + column] = matrix[row * 5 + column]!
      rows[row * 4 + 3] = matrix[row * 5 + 4]! * 255
    }
  }
}

/** Two names for the same colours. */
const lumaName = (matrix?: string | null) => (matrix === 'bt470bg' ? 'smpte170m' : matrix)
