import type { ZoomFocus } from '../../model/zoom'
import type { Rect, Size } from './layout'

/** The scene is scaled about the canvas origin and then moved by x and y canvas pixels. */
export interface CameraTransform {
  scale: number
  x: number
  y: number
}

/** Where a camera shows a box. */
export const seenBy = <Box extends Rect>({ scale, x, y }: CameraTransform, box: Box): Box => ({
  ...box, x: box.x * scale + x, y: box.y * scale + y, width: box.width * scale, height: box.height * scale,
})

const restingCamera: Readonly<CameraTransform> = Object.freeze({ scale: 1, x: 0, y: 0 })
export const defaultZoomFocus: ZoomFocus = Object.freeze({ cx: 0.5, cy: 0.5 })

export interface ZoomView {
  stageSize: Size
  baseMask: Rect
  zoomScale: number
  zoomProgress?: number
  focusX: number
  focusY: number
}

const hasArea = (size: Size) => size.width > 0 && size.height > 0

/** At full progress the focus lies at the canvas centre; below, every component lies in between. */
export function computeZoomTransform(view: ZoomView): CameraTransform {
  const { stageSize, baseMask, zoomScale, focusX, focusY } = view
  if (!hasArea(stageSize) || !hasArea(baseMask)) return { ...restingCamera }
  const progress = Math.min(1, Math.max(0, view.zoomProgress ?? 1))
  const x = baseMask.x + focusX * baseMask.width
  const y = baseMask.y + focusY * baseMask.height
  return {
    scale: 1 + (zoomScale - 1) * progress,
    x: (stageSize.width / 2 - x * zoomScale) * progress,
    y: (stageSize.height / 2 - y * zoomScale) * progress,
  }
}

/** The focus that gives a transform at full progress. */
export function focusFromZoomTransform(view: Omit<ZoomView, 'zoomProgress' | 'focusX' | 'focusY'> & { x: number; y: number }): ZoomFocus {
  const { stageSize, baseMask, zoomScale, x, y } = view
  if (!hasArea(stageSize) || !hasArea(baseMask) || !(zoomScale > 0)) return { cx: 0.5, cy: 0.5 }
  return {
    cx: ((stageSize.width / 2 - x) / zoomScale - baseMask.x) / baseMask.width,
    cy: ((stageSize.height / 2 - y) / zoomScale - baseMask.y) / baseMask.height,
  }
}

/** Lets 2D drawing in scene coordinates land where the camera shows it. */
export function applyCameraToContext(
  context: Pick<CanvasRenderingContext2D, 'translate' | 'scale'>,
  transform?: CameraTransform | null,
): void {
  if (!transform) return
  context.translate(transform.x, transform.y)
  context.scale(transform.scale, transform.scale)
}
