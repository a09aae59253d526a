/*
 * Paints a caption's rounded black box and then its words, at positions that the content already
 * holds: nothing is measured or wrapped here.
 */
import type { CaptionContent, StillLayer } from '../scene/layers'
import { traceRoundedRectOnCanvas } from '../../model/rounded-rect'
import type { StillContext, StillPainter } from './still-content-painter'

function paint(context: StillContext, { content: { scale, font, background, words } }: StillLayer<CaptionContent>): void {
  context.scale(scale, scale)
  context.fillStyle = `rgb(0 0 0 / ${background.opacity})`
  traceRoundedRectOnCanvas(context, { x: 0, y: 0, ...background })
  context.fill()
  context.font = font
  context.textBaseline = 'middle'
  for (const { text, x, y, color, opacity } of words) {
    context.fillStyle = color
    // Set only after the box is filled, whose opacity is part of its own colour.
    context.globalAlpha = opacity
    context.fillText(text, x, y)
  }
}

export const captionPainter: StillPainter<CaptionContent> = { paint }
