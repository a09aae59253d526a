import type { Rectangle } from '../../desktop/desktop'

export const BYTES_PER_PIXEL = 4

/** Row after row of `stride` bytes. The fourth byte of each pixel tells how opaque it is. */
export interface PictureOfWindow { data: Buffer; stride: number; width: number; height: number }

export interface WindowPart extends Rectangle {
  /** What is as opaque as this belongs to the window. */
  opacity: number
  /** The margin is there on some sides only: the picture ends within the window, or the window is tiled. */
  isUneven: boolean
}

/** A window's shadow is always clearer than this, and nearly every window more opaque. */
export const SOLID = 160
/** What is clearer than this in the middle is a hole in the window, or a window that has yet to fill its picture. */
const HOLE = 64

/**
 * The part of a picture that its window fills, without the margin for the window's shadow. Null where the middle of the picture
 * is empty. `told` is the desktop's own word for the part with the margin.
 */
export function opaquePart(picture: PictureOfWindow, told: Rectangle): WindowPart | null {
  const opacityAt = (x: number, y: number) => x < picture.width && y < picture.height ? picture.data[y * picture.stride + x * BYTES_PER_PIXEL + 3] : 0
  let [left, top, right, bottom] = [told.x, told.y, told.x + told.width, told.y + told.height]
  // On a screen with a scale GNOME may count in the window's own pixels and draw larger ones. Then the window goes on beyond
  // its told corner, where nothing is drawn otherwise.
  const [cornerX, cornerY] = [right, bottom]
  while (opacityAt(right, cornerY) > 0) right++
  while (opacityAt(cornerX, bottom) > 0) bottom++

  const [endX, endY] = [right, bottom]
  const [middleX, middleY] = [(left + right) >> 1, (top + bottom) >> 1]
  // A see-through window is known by its own ground, not by the text on it.
  let ground = 255
  for (let x = (left + middleX) >> 1; x < (middleX + right) >> 1; x++) ground = Math.min(ground, opacityAt(x, middleY))
  for (let y = (top + middleY) >> 1; y < (middleY + bottom) >> 1; y++) ground = Math.min(ground, opacityAt(middleX, y))
  const opacity = ground < HOLE ? SOLID : Math.min(ground, SOLID)
  // The middle lines show how wide the margin is.
  while (left < middleX && opacityAt(left, middleY) < opacity) left++
  while (right > middleX && opacityAt(right - 1, middleY) < opacity) right--
  while (top < middleY && opacityAt(middleX, top) < opacity) top++
  while (bottom > middleY && opacityAt(middleX, bottom - 1) < opacity) bottom--
  if (left >= middleX || top >= middleY || right <= middleX || bottom <= middleY) return null
  const sidesWithMargin = [left > told.x, top > told.y, right < endX, bottom < endY]
  return { x: left, y: top, width: right - left, height: bottom - top, opacity, isUneven: new Set(sidesWithMargin).size > 1 }
}
