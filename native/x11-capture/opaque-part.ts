import type { Rectangle } from '../../desktop/desktop'

export const BYTES_PER_PIXEL = 4

/** Without the margin in which a window throws its shadow. Its middle lines show how wide that is. */
export function opaquePart(whole: Buffer, stride: number, area: Rectangle): Rectangle | null {
  const isOpaque = (x: number, y: number) => whole[y * stride + x * BYTES_PER_PIXEL + 3] > 160
  const [middleX, middleY] = [area.x + (area.width >> 1), area.y + (area.height >> 1)]
  let [left, top, right, bottom] = [area.x, area.y, area.x + area.width, area.y + area.height]
  while (left < middleX && !isOpaque(left, middleY)) left++
  while (right > middleX && !isOpaque(right - 1, middleY)) right--
  while (top < middleY && !isOpaque(middleX, top)) top++
  while (bottom > middleY && !isOpaque(middleX, bottom - 1)) bottom--
  // A window that is transparent itself.
  return left >= middleX || top >= middleY || right <= middleX || bottom <= middleY ? null : { x: left, y: top, width: right - left, height: bottom - top }
}
