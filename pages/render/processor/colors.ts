import { rgbToYuvMatrix, yuvToRgbMatrix } from '../paint/video-color'
import type { ColorMatrix } from '../scene/color-matrix'
import { colorMatrixIdentity, multiplyColorMatrices } from '../scene/color-matrix'
import type { PictureKernels, Place } from './kernels'
import type { PlanePicture } from './plane-picture'

const videoMatrices = new Set<string | null>(['bt709', 'smpte170m', 'bt470bg'])

/** Whether the kernels can read a frame's planes: others are turned into pixels first. */
export const hasVideoColors = ({ matrix }: VideoColorSpace): boolean => !matrix || videoMatrices.has(matrix)

/**
 * The colours in which a recording's frames are best painted: its own. It may leave them open, and players then go by its
 * height; one that comes in pixels or in more colours than most screens have becomes BT.709.
 */
export function completeColorSpace({ colorSpace, displayHeight }: Pick<VideoFrame, 'colorSpace' | 'displayHeight'>): VideoColorSpaceInit {
  if (!hasVideoColors(colorSpace)) return { primaries: 'bt709', transfer: 'bt709', matrix: 'bt709', fullRange: false }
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
  private readonly matrix: ColorMatrix
  /** Rows as the kernels want them, in fractions for pixels and in whole numbers for planes. */
  private readonly fromPixels: Place
  private readonly fromColor: Place
  private readonly toColor: Place

  constructor(kernels: PictureKernels, space: VideoColorSpaceInit) {
    this.kernels = kernels
    this.space = space
    this.matrix = rgbToYuvMatrix(space, 0)
    this.fromPixels = kernels.allocate(48)
    this.fromColor = kernels.allocate(24)
    this.toColor = kernels.allocate(24)
    new Float32Array(kernels.memory.buffer, this.fromPixels, 12).set(rowsOf(this.matrix).flatMap(({ shares, offset }) => [...shares, offset * 255]))
    this.write(this.fromColor, this.matrix)
  }

  /** What red, green and blue, each 0 to 1, are in the three planes. */
  planesOf(...color: readonly [red: number, green: number, blue: number]): number[] {
    return rowsOf(this.matrix).map(({ shares, offset }) => 255 * shares.reduce((sum, share, channel) => sum + share * color[channel]!, offset))
  }

  /** Fills a picture with pixels as `getImageData` has them. */
  convert(pixels: Place, { width, height, luma, u, v, alpha, halfAlpha }: PlanePicture): void {
    this.kernels.convertPixels(pixels, width, height, luma.stride, luma.place, u.place, v.place, alpha?.place ?? 0, halfAlpha?.place ?? 0, this.fromPixels)
  }

  /** Takes a film's picture over from its own colours, and grades it on the way. */
  adopt({ luma, u, v, width, height }: PlanePicture, space: VideoColorSpaceInit, grading: ColorMatrix | null): void {
    const isOurs = space.fullRange === this.space.fullRange && lumaName(space.matrix) === lumaName(this.space.matrix)
    if (isOurs && !grading) return
    this.write(this.toColor, multiplyColorMatrices(grading ?? colorMatrixIdentity, yuvToRgbMatrix(space, height)), 128 / 255)
    this.kernels.recolor(luma.place, u.place, v.place, luma.stride, width, height, this.toColor, this.fromColor)
  }

  /** @param middle the value from which the second and third number are counted */
  private write(place: Place, matrix: ColorMatrix, middle = 0): void {
    const whole = (value: number) => Math.min(32767, Math.max(-32768, Math.round(value)))
    const rows = rowsOf(matrix).flatMap(({ shares, offset }) => [
      ...shares.map((share) => whole(share * 4096)), whole((offset + (shares[1]! + shares[2]!) * middle) * 255 * 16),
    ])
    new Int16Array(this.kernels.memory.buffer, place, rows.length).set(rows)
  }
}

const rowsOf = (matrix: ColorMatrix) => [0, 5, 10].map((at) => ({ shares: matrix.slice(at, at + 3), offset: matrix[at + 4]! }))

/** Two names for the same colours. */
const lumaName = (matrix?: string | null) => (matrix === 'bt470bg' ? 'smpte170m' : matrix)
