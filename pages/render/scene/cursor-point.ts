/*
 * Converts cursor places from fractions of the video to fractions of the canvas, for a single
 * point or a smoothed cursor with its trail. Both go through the same mapping, so the trail stays
 * in line with the cursor.
 */
import type { CursorPoint } from '../../model/cursor-path'
import type { Rect } from './layout'

export interface CanvasMapping {
  maskRect?: Rect | null
  canvasWidth: number
  canvasHeight: number
}

/** A point on the video as fractions of the whole canvas, which is how extensions see it. */
export function mapMaskPointToCanvas<P extends CursorPoint>(point: P | null, mapping: CanvasMapping): P | null {
  if (!point) return null
  const cx = fraction(point.cx)
  const cy = fraction(point.cy)
  const { maskRect, canvasWidth, canvasHeight } = mapping
  const hasArea = maskRect && maskRect.width > 0 && maskRect.height > 0 && canvasWidth > 0 && canvasHeight > 0
  // Without a usable area the point stays a fraction of the video, merely clamped.
  if (!hasArea) return { ...point, cx, cy }
  // With the video at x 100, 400 wide, on a canvas of 1000, cx 0.5 becomes (100 + 200) / 1000 =
  // 0.3.
  return {
    ...point,
    cx: fraction((maskRect.x + cx * maskRect.width) / canvasWidth),
    cy: fraction((maskRect.y + cy * maskRect.height) / canvasHeight),
  }
}

export interface CursorSnapshot extends CursorPoint {
  /** Earlier positions, newest first. */
  trail: CursorPoint[]
}

export function mapSmoothedCursorToCanvas(snapshot: CursorSnapshot | null, mapping: CanvasMapping): CursorSnapshot | null {
  const point = mapMaskPointToCanvas(snapshot, mapping)
  if (!snapshot || !point) return null
  const trail = snapshot.trail.map((earlier) => mapMaskPointToCanvas(earlier, mapping)).filter((earlier) => earlier !== null)
  return { cx: point.cx, cy: point.cy, trail }
}

/**
 * NaN and infinities become the middle.
 */
const fraction = (value: number) => (Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 0.5)
