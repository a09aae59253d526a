import type { CoverContent } from '../scene/layers'
import type { StillPainter } from './still-content-painter'

export const coverPainter: StillPainter<CoverContent> = {
  paint(context, { size, content: { color, radius } }) {
    // A text that is no colour leaves the black that a new context has: what is to be hidden stays hidden.
    context.fillStyle = color
    context.beginPath()
    context.roundRect(0, 0, size.width, size.height, radius)
    context.fill()
  },
}
