import type { Rect } from '../scene/layout'
import type { RoundedRect } from '../../model/rounded-rect'
import { traceRoundedRectOnCanvas } from '../../model/rounded-rect'
import type { ShadowLayer } from '../../model/shadow'

export interface CastShadow {
  outline: RoundedRect
  shadows: readonly ShadowLayer[]
}

/** Draws a shadow by itself, for painters that then only move and stretch it. */
export function drawShadow({ outline, shadows }: CastShadow): { canvas: OffscreenCanvas; place: Rect } {
  const room = Math.ceil(Math.max(...shadows.map(({ blur, offsetY }) => 2 * blur + offsetY)))
  // Soft as it is, the shadow needs no more detail than this.
  const detail = Math.min(1, 960 / outline.width)
  const canvas = new OffscreenCanvas(Math.ceil((outline.width + 2 * room) * detail), Math.ceil((outline.height + 2 * room) * detail))
  const context = canvas.getContext('2d')!
  context.scale(detail, detail)
  for (const shadow of shadows) paintShadow(context, { ...outline, x: room, y: room }, shadow, detail)
  return { canvas, place: { x: outline.x - room, y: outline.y - room, width: canvas.width / detail, height: canvas.height / detail } }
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
