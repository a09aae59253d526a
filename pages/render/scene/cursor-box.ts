import type { CursorLayer } from './cursor-motion'
import type { Rect } from './layout'

/** A cursor's picture: its shape, and its hotspot as fractions. */
export interface CursorPicture {
  aspectRatio: number
  anchorX: number
  anchorY: number
}

export const cursorShadowAlpha = 0.35
/** Room for the shadow's soft edge, as a share of the cursor's height. */
export const cursorShadowReach = 0.2

/** Where a cursor's picture lies before it is turned about its hotspot. */
export function cursorBox({ x, y, height }: CursorLayer, { aspectRatio, anchorX, anchorY }: CursorPicture): Rect {
  const width = height * aspectRatio
  return { x: x - anchorX * width, y: y - anchorY * height, width, height }
}

/** As `cursorBox`, for the picture of its shadow. */
export function cursorShadowBox(layer: CursorLayer, picture: CursorPicture): Rect {
  const { x, y, width, height } = cursorBox(layer, picture)
  const room = cursorShadowReach * layer.height
  return { x: x - room, y: y - room + layer.shadowOffset, width: width + 2 * room, height: height + 2 * room }
}
