import type { ColorMatrix } from '../scene/color-matrix'
import { colorMatrixIdentity, multiplyColorMatrices } from '../scene/color-matrix'

/** Shares of red and blue in the brightness, by the name that video frames give their matrix. */
const lumaShares: Record<string, [red: number, blue: number]> = {
  bt709: [0.2126, 0.0722],
  bt470bg: [0.299, 0.114],
  smpte170m: [0.299, 0.114],
  'bt2020-ncl': [0.2627, 0.0593],
}

const lumaSharesOf = ({ matrix }: { matrix?: string | null }, height: number) =>
  lumaShares[matrix ?? ''] ?? lumaShares[height >= 720 ? 'bt709' : 'smpte170m']!

/** Turns brightness and the two colour differences, each 0 to 1, into red, green and blue. */
export function yuvToRgbMatrix(colorSpace: { matrix?: string | null; fullRange?: boolean | null }, height: number): ColorMatrix {
  const [red, blue] = lumaSharesOf(colorSpace, height)
  const green = 1 - red - blue
  const full = colorSpace.fullRange ?? false
  const luma = full ? 1 : 255 / 219
  const chroma = full ? 1 : 255 / 224
  const black = full ? 0 : 16 / 255
  const fromV = 2 * (1 - red) * chroma
  const fromU = 2 * (1 - blue) * chroma
  const rows = [
    [0, fromV],
    [(-fromU * blue) / green, (-fromV * red) / green],
    [fromU, 0],
  ] as const
  const middle = 128 / 255
  return [...rows.flatMap(([u, v]) => [luma, u, v, 0, -luma * black - (u + v) * middle]), 0, 0, 0, 1, 0]
}

/** The way back: red, green and blue, each 0 to 1, as brightness and the two colour differences. */
export function rgbToYuvMatrix(colorSpace: { matrix?: string | null; fullRange?: boolean | null }, height: number): ColorMatrix {
  const [red, blue] = lumaSharesOf(colorSpace, height)
  const luma = [red, 1 - red - blue, blue]
  const full = colorSpace.fullRange ?? false
  const difference = (own: number, share: number) =>
    luma.map((weight, index) => (((index === own ? 1 : 0) - weight) / (2 * (1 - share))) * (full ? 1 : 224 / 255))
  const middle = 128 / 255
  return [
    ...luma.map((weight) => weight * (full ? 1 : 219 / 255)), 0, full ? 0 : 16 / 255,
    ...difference(2, blue), 0, middle,
    ...difference(0, red), 0, middle,
    0, 0, 0, 1, 0,
  ]
}

/** One matrix for both steps, as the rows and the offset that the shader takes. */
export function shaderColors(toRgb: ColorMatrix | null, grading: ColorMatrix | null) {
  const matrix = multiplyColorMatrices(grading ?? colorMatrixIdentity, toRgb ?? colorMatrixIdentity)
  const row = (index: number) => new Float32Array(matrix.slice(index * 5, index * 5 + 3))
  return { red: row(0), green: row(1), blue: row(2), offset: new Float32Array([matrix[4]!, matrix[9]!, matrix[14]!]) }
}
