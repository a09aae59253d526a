import type { ArrowDirection } from '../../model/annotation'
import type { ArrowContent } from '../scene/layers'
import type { StillPainter } from './still-content-painter'

/** The side of the square in which arrows are described. */
export const arrowBoxSide = 100

/** The shaft, then the two strokes of the head. */
export const arrowFigurePaths: Readonly<Record<ArrowDirection, readonly [shaft: string, head: string, head: string]>> = {
  up: ['M 50 20 L 50 80', 'M 50 20 L 35 35', 'M 50 20 L 65 35'],
  down: ['M 50 20 L 50 80', 'M 50 80 L 35 65', 'M 50 80 L 65 65'],
  left: ['M 80 50 L 20 50', 'M 20 50 L 35 35', 'M 20 50 L 35 65'],
  right: ['M 20 50 L 80 50', 'M 80 50 L 65 35', 'M 80 50 L 65 65'],
  'up-right': ['M 25 75 L 75 25', 'M 75 25 L 60 30', 'M 75 25 L 70 40'],
  'up-left': ['M 75 75 L 25 25', 'M 25 25 L 40 30', 'M 25 25 L 30 40'],
  'down-right': ['M 25 25 L 75 75', 'M 75 75 L 70 60', 'M 75 75 L 60 70'],
  'down-left': ['M 75 25 L 25 75', 'M 25 75 L 30 60', 'M 25 75 L 40 70'],
}

/** Fits the square into the box, in its middle: a direction stays one, however wide the box is. */
export const arrowPainter: StillPainter<ArrowContent> = {
  paint(context, { size, content: { figure } }) {
    const strokes = Object.hasOwn(arrowFigurePaths, figure.arrowDirection) ? arrowFigurePaths[figure.arrowDirection] : []
    const scale = Math.min(size.width, size.height) / arrowBoxSide
    const path = new Path2D()
    const placed = new DOMMatrix([scale, 0, 0, scale, (size.width - arrowBoxSide * scale) / 2, (size.height - arrowBoxSide * scale) / 2])
    for (const stroke of strokes) path.addPath(new Path2D(stroke), placed)
    context.strokeStyle = figure.color
    context.lineWidth = figure.strokeWidth || 4
    context.lineCap = context.lineJoin = 'round'
    context.stroke(path)
  },
}
