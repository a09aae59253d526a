import type { ColorMatrix } from '../scene/color-matrix'
import { colorMatrixIdentity, multiplyColorMatrices } from '../scene/color-matrix'

/** Shares of red and blue in the brightness, by the name that video frames give their matrix. */
const lumaShares: Record<string, [red: number, blue: number]> = {
  bt709: [0.2126, 0.0722],
  bt470bg: [0.299, 0.114],
  smpte170m: [0.299, 0.114],
  'bt2020-ncl': [0.2627, 0.0593],
}

/** Turns brightness and the two colour differences, each 0 to 1, into red, green and blue. */
export function yuvToRgbMatrix(colorSpace: { matrix?: string | null; fullRange?: boolean | null }, height: number): ColorMatrix {
  const [red, blue] = lumaShares[colorSpace.matrix ?? ''] ?? lumaShares[height >= 720 ? 'bt709' : 'smpte170m']!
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

/** One matrix for both steps, as the rows and the offset that the shader takes. */
export function shaderColors(toRgb: ColorMatrix | null, grading: ColorMatrix | null) {
  const matrix = multiplyColorMatrices(grading ?? colorMatrixIdentity, toRgb ?? colorMatrixIdentity)
  const row = (index: number) => new Float32Array(matrix.slice(index * 5, index * 5 + 3))
  return { red: row(0), green: row(1), blue: row(2), offset: new Float32Array([matrix[4]!, matrix[9]!, matrix[14]!]) }
}
