import type { StillContent, StillLayer } from '../scene/layers'
import type { Size } from '../scene/layout'
import { arrowPainter } from './annotation-arrow'
import { imagePainter } from './annotation-image'
import { textPainter } from './annotation-text'
import { captionPainter } from './caption-box'
import type { StillContext, StillPainter } from './still-content-painter'

const painters: { readonly [Type in StillContent['type']]: StillPainter<Extract<StillContent, { type: Type }>> } = {
  text: textPainter,
  image: imagePainter,
  arrow: arrowPainter,
  caption: captionPainter,
}

/** The canvas of one still layer: painted when its look or the size of its pixels has changed, and kept otherwise. */
export class StillCanvas<Canvas extends HTMLCanvasElement | OffscreenCanvas> {
  private readonly context: StillContext
  private paintedFor = ''

  constructor(readonly canvas: Canvas) {
    const context = canvas.getContext('2d') as StillContext | null
    if (!context) throw new Error('No canvas could be made for what lies over the picture')
    this.context = context
  }

  /** @param detail canvas pixels for one pixel of the reference canvas. True when something new was painted. */
  async show(layer: StillLayer, detail: number): Promise<boolean> {
    const wanted = `${detail} ${layer.key}`
    if (this.paintedFor === wanted) return false
    this.paintedFor = wanted
    const painter = painters[layer.content.type] as StillPainter
    const prepared = await painter.prepare?.(layer.content)
    if (this.paintedFor !== wanted) return false

    const { canvas } = this
    const context = this.context
    // A new size also clears the canvas and its transform.
    canvas.width = wholePixels(layer.size.width * detail)
    canvas.height = wholePixels(layer.size.height * detail)
    context.scale(detail, detail)
    painter.paint(context, layer, prepared)
    return true
  }
}

const wholePixels = (length: number) => Math.max(1, Math.ceil(length - 1e-6))

/** How large the canvas is shown: the pixel begun at its end is neither cut off nor does it blur the others. */
export function shownSize({ place, size }: StillLayer, detail: number): Size {
  const width = (wholePixels(size.width * detail) / detail) * (place.width / size.width)
  const height = (wholePixels(size.height * detail) / detail) * (place.height / size.height)
  return { width, height }
}
