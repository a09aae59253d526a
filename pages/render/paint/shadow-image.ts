import type { Rect, Size } from '../scene/layout'
import type { RoundedRect } from '../../model/rounded-rect'
import { traceRoundedRectOnCanvas } from '../../model/rounded-rect'
import type { ShadowLayer } from '../../model/shadow'

export interface CastShadow {
  outline: RoundedRect
  shadows: readonly ShadowLayer[]
}

/** While a bubble only follows the zoom, its shadow is stretched along, by as much as this, instead of drawn anew. */
export const STRETCHED_SHADOW = 1.25

interface ShadowCorners {
  key: string
  image: ImageData
}

let lastCorners: ShadowCorners | null = null

/**
 * Draws a shadow by itself, for painters that then only move and stretch it. Its corners are all that has to be blurred:
 * between them it is the same all along. They are kept, so that a dragged slider costs no canvas for each width.
 */
export function drawShadow({ outline, shadows }: CastShadow): { image: ImageData; place: Rect } {
  // Soft as it is, a large shadow needs no more detail than this.
  const detail = outline.width > 1920 ? 0.5 : 1
  const room = Math.ceil(detail * Math.max(...shadows.map(({ blur, offsetY }) => 2 * blur + offsetY)))
  const size = { width: Math.max(1, Math.round(outline.width * detail)), height: Math.max(1, Math.round(outline.height * detail)) }
  // How far a corner is felt along the edges, and a line between two of them.
  const corner = Math.ceil(detail * (outline.radius + Math.max(...shadows.map(({ blur, offsetY }) => 3 * blur + offsetY)))) + 1
  const box = { width: Math.min(size.width, 2 * corner + 1), height: Math.min(size.height, 2 * corner + 1), radius: outline.radius * detail }
  const key = JSON.stringify([box, shadows, detail])
  if (lastCorners?.key !== key) lastCorners = { key, image: drawCorners(box, shadows, detail, room) }

  const image = stretched(lastCorners.image, size.width + 2 * room, size.height + 2 * room)
  const [across, down] = [outline.width / size.width, outline.height / size.height]
  return { image, place: { x: outline.x - room * across, y: outline.y - room * down, width: image.width * across, height: image.height * down } }
}

function drawCorners(box: Size & { radius: number }, shadows: readonly ShadowLayer[], detail: number, room: number): ImageData {
  const [width, height] = [box.width + 2 * room, box.height + 2 * room]
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  for (const { offsetY, blur, alpha } of shadows) paintShadow(context, { ...box, x: room, y: room }, { offsetY: offsetY * detail, blur: blur * detail, alpha })
  return context.getImageData(0, 0, width, height)
}

/** Repeats the line and the column in the middle. */
function stretched(small: ImageData, width: number, height: number): ImageData {
  if (small.width === width && small.height === height) return small
  const from = new Uint32Array(small.data.buffer)
  const pixels = new Uint32Array(width * height)
  const [middleX, middleY] = [Math.floor(small.width / 2), Math.floor(small.height / 2)]
  for (let y = 0; y < height; y += 1) {
    const isRepeated = y > middleY && y <= middleY + height - small.height
    const start = y * width
    if (isRepeated) {
      pixels.copyWithin(start, start - width, start)
      continue
    }
    const line = (y <= middleY ? y : y - height + small.height) * small.width
    pixels.set(from.subarray(line, line + middleX), start)
    pixels.fill(from[line + middleX]!, start + middleX, start + middleX + width - small.width + 1)
    pixels.set(from.subarray(line + middleX + 1, line + small.width), start + middleX + width - small.width + 1)
  }
  return new ImageData(new Uint8ClampedArray(pixels.buffer), width, height)
}

function paintShadow(context: OffscreenCanvasRenderingContext2D, outline: RoundedRect, { offsetY, blur, alpha }: ShadowLayer): void {
  context.save()
  context.filter = blur > 0 ? `blur(${blur}px)` : 'none'
  context.fillStyle = `rgba(0, 0, 0, ${alpha})`
  traceRoundedRectOnCanvas(context, { ...outline, y: outline.y + offsetY })
  context.fill()
  context.restore()
}
