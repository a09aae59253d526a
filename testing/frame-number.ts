// Reads the number that a frame of the numbered test video carries. Runs in pages and in Node alike.

export const NUMBER_BITS = 16

/** `pixels` are RGBA; the number's squares may cover only a part of the picture. */
export function readFrameNumber(pixels: ArrayLike<number>, width: number, height: number, area = { x: 0, y: 0, width, height }): number {
  const bit = area.width / NUMBER_BITS
  const y = Math.round(area.y + area.height / 2)
  let number = 0
  for (let index = 0; index < NUMBER_BITS; index += 1) {
    const x = Math.round(area.x + (index + 0.5) * bit)
    if (pixels[(y * width + x) * 4 + 1]! > 127) number += 2 ** index
  }
  return number
}
