// Where a point of the desktop lies in the recorded picture.

import type { Point, Rectangle } from '../../desktop/desktop'
import { placeWindow, type PictureSize } from '../../native/x11-capture/window-fit'

const share = (value: number) => Math.min(1, Math.max(0, value))

/**
 * As shares of the picture's width and height, held inside it. `picture` is the size at which a window was first
 * filmed; one that has been resized since lies in the picture as the capture program puts it there.
 */
export function placeInPicture(point: Point, area: Rectangle, picture?: PictureSize | null): { cx: number; cy: number } {
  const [x, y] = [point.x - area.x, point.y - area.y]
  if (!picture) return { cx: share(x / Math.max(1, area.width)), cy: share(y / Math.max(1, area.height)) }
  const placed = placeWindow(area, picture)
  return {
    cx: share((placed.x + (x * placed.width) / Math.max(1, area.width)) / picture.width),
    cy: share((placed.y + (y * placed.height) / Math.max(1, area.height)) / picture.height),
  }
}
