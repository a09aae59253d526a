import type { Rect } from '../scene/layout'
import type { RoundedRect } from '../../model/rounded-rect'
import { traceRoundedRectOnCanvas } from '../../model/rounded-rect'
import type { ShadowLayer } from '../../model/shadow'

export interface CastShadow {
  outline: RoundedRect
  shadows: readonly ShadowLayer[]
}

/** It is read back, and each canvas of the drawing process takes longer to come than the shadow to draw. */
const onProcessor = { willReadFrequently: true }

/**
 * Draws a shadow by itself, for painters that then only move and stretch it. Its corners are all that has to be blurred:
 * between them it is the same all along, so that it is soon drawn anew for each width that a dragged slider gives.
 */
export function drawShadow({ outline, shadows }: CastShadow): { canvas: OffscreenCanvas; place: Rect } {
  const room = Math.ceil(Math.max(...shadows.map(({ blur, offsetY }) => 2 * blur + offsetY)))
  // Soft as it is, the shadow needs no more detail than this.
  const detail = Math.min(1, 960 / outline.width)
  const canvas = new OffscreenCanvas(Math.ceil((outline.width + 2 * room) * detail), Math.ceil((outline.height + 2 * room) * detail))
  const context = canvas.getContext('2d', onProcessor)!
  const place = { x: outline.x - room, y: outline.y - room, width: canvas.width / detail, height: canvas.height / detail }

  // How far a corner is felt along the edges.
  const corner = Math.ceil((room + outline.radius + Math.max(...shadows.map(({ blur, offsetY }) => 3 * blur + offsetY))) * detail) + 1
  const length = (whole: number) => Math.min(whole, 2 * corner + 1)
  const small = new OffscreenCanvas(length(canvas.width), length(canvas.height))
  const missing = { width: canvas.width - small.width, height: canvas.height - small.height }
  const brush = small.getContext('2d', onProcessor)!
  brush.scale(detail, detail)
  const box = { x: room, y: room, width: outline.width - missing.width / detail, height: outline.height - missing.height / detail, radius: outline.radius }
  for (const shadow of shadows) paintShadow(brush, box, shadow, detail)
  context.imageSmoothingEnabled = false
  for (const [fromX, width, x, acrossX] of parts(small.width, canvas.width, corner)) {
    for (const [fromY, height, y, acrossY] of parts(small.height, canvas.height, corner)) context.drawImage(small, fromX, fromY, width, height, x, y, acrossX, acrossY)
  }
  return { canvas, place }
}

/** Begin, middle and end of a small length, each with where it lies in the whole one: the middle is stretched. */
function parts(small: number, whole: number, corner: number): [from: number, length: number, to: number, stretched: number][] {
  if (small === whole) return [[0, whole, 0, whole]]
  return [[0, corner, 0, corner], [corner, 1, corner, whole - 2 * corner], [corner + 1, corner, whole - corner, corner]]
}

/** Draws one soft shadow. A canvas blurs in its own pixels, whatever it is scaled by: `detail` says how many make one of ours. */
function paintShadow(context: OffscreenCanvasRenderingContext2D, outline: RoundedRect, { offsetY, blur, alpha }: ShadowLayer, detail: number): void {
  context.save()
  context.filter = blur > 0 ? `blur(${blur * detail}px)` : 'none'
  context.fillStyle = `rgba(0, 0, 0, ${alpha})`
  traceRoundedRectOnCanvas(context, { ...outline, y: outline.y + offsetY })
  context.fill()
  context.restore()
}
