/**
 * Four rows (red, green, blue, alpha out) of five columns (red, green, blue, alpha in, offset). Channels and offsets run
 * from 0 to 1.
 */
export type ColorMatrix = readonly number[]

// prettier-ignore
export const colorMatrixIdentity: ColorMatrix = Object.freeze([
  1, 0, 0, 0, 0,
  0, 1, 0, 0, 0,
  0, 0, 1, 0, 0,
  0, 0, 0, 1, 0,
])

/** The matrix that applies `b` first and then `a`. */
export function multiplyColorMatrices(a: ColorMatrix, b: ColorMatrix): ColorMatrix {
  return colorMatrixIdentity.map((_, index) => {
    const row = Math.floor(index / 5) * 5
    const column = index % 5
    // The rows leave out a fifth one of 0, 0, 0, 0, 1, so the offset of `a` is added here by hand,
    // while the offsets of `b` pass through the factors of `a`. A lift of 0.1 followed by contrast
    // 2 gives 2 * 0.1 - 0.5 = -0.3.
    let sum = column === 4 ? a[row + 4]! : 0
    for (let k = 0; k < 4; k++) sum += a[row + k]! * b[k * 5 + column]!
    return sum
  })
}

/**
 * The three weights add up to 1, so each colour row does too and greys stay as they are at any
 * amount. 0 leaves only grey, 1 changes nothing, and above 1 the other channels count negatively.
 */
export function saturationMatrix(amount: number): ColorMatrix {
  const grey = [0.2126, 0.7152, 0.0722].map((weight) => weight * (1 - amount))
  const row = (own: number) => [...grey.map((weight, index) => weight + (index === own ? amount : 0)), 0, 0]
  return [...row(0), ...row(1), ...row(2), 0, 0, 0, 1, 0]
}

/**
 * The offset holds middle grey in place: at 1.2 it is -0.1, and 0.5 * 1.2 - 0.1 is 0.5 again.
 */
export const contrastMatrix = (amount: number): ColorMatrix => scaleAndOffset([amount, amount, amount], Array(3).fill((1 - amount) / 2))

export const brightnessOffsetMatrix = (red: number, green: number, blue: number): ColorMatrix =>
  scaleAndOffset([1, 1, 1], [red, green, blue])

export const channelScaleMatrix = (red: number, green: number, blue: number): ColorMatrix =>
  scaleAndOffset([red, green, blue], [0, 0, 0])

// prettier-ignore
export const sepiaMatrix: ColorMatrix = Object.freeze([
  0.393, 0.769, 0.189, 0, 0,
  0.349, 0.686, 0.168, 0, 0,
  0.272, 0.534, 0.131, 0, 0,
  0, 0, 0, 1, 0,
])

/**
 * A share of 0 gives `a`, 1 gives `b`.
 */
export const blendColorMatrices = (a: ColorMatrix, b: ColorMatrix, share: number): ColorMatrix =>
  a.map((value, index) => value * (1 - share) + b[index]! * share)

function scaleAndOffset([r, g, b]: number[], [dr, dg, db]: number[]): ColorMatrix {
  return [r!, 0, 0, 0, dr!, 0, g!, 0, 0, dg!, 0, 0, b!, 0, db!, 0, 0, 0, 1, 0]
}
