import type { CropRegion } from '../../model/framing'
import type { Rect } from './layout'

export interface CursorPoint {
  cx: number
  cy: number
}

/** A telemetry point as fractions of the shown part of the video. */
export function projectCursorIntoCrop(point: CursorPoint, crop?: CropRegion | null): CursorPoint & { visible: boolean } {
  if (!crop) return { cx: point.cx, cy: point.cy, visible: true }
  if (!(crop.width > 0) || !(crop.height > 0)) return { cx: point.cx, cy: point.cy, visible: false }
  const cx = (point.cx - crop.x) / crop.width
  const cy = (point.cy - crop.y) / crop.height
  return { cx, cy, visible: within(cx) && within(cy) }
}

// A point on the very edge may miss it by a rounding error.
const within = (value: number) => value >= -1e-6 && value <= 1 + 1e-6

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
  if (!hasArea) return { ...point, cx, cy }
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

const fraction = (value: number) => (Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 0.5)
