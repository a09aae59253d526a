// What is drawn on a screenshot. Places and widths are in the picture's own pixels, however small it is shown.

export interface Point { x: number; y: number }

export type AnnotationStroke = { color: string; width: number } & (
  | { type: 'freehand'; points: readonly Point[] }
  | { type: 'circle'; cx: number; cy: number; r: number }
)

/**
 * Sets the stroke style on the given context and leaves it set, so later drawing on that context
 * inherits it.
 */
export function drawAnnotationStroke(context: CanvasRenderingContext2D, stroke: AnnotationStroke): void {
  context.strokeStyle = stroke.color
  context.lineWidth = stroke.width
  context.lineCap = 'round'
  context.lineJoin = 'round'
  context.beginPath()
  // The first lineTo on an empty path only sets its start, so no moveTo is needed. A freehand
  // stroke of one point adds nothing to the path.
  if (stroke.type === 'circle') context.arc(stroke.cx, stroke.cy, stroke.r, 0, 2 * Math.PI)
  else if (stroke.points.length > 1) for (const { x, y } of stroke.points) context.lineTo(x, y)
  context.stroke()
}

export interface Drawing {
  strokes: readonly AnnotationStroke[]
  /** Still under the pointer. */
  current: AnnotationStroke | null
}

export type DrawingStep =
  | { do: 'begin'; stroke: AnnotationStroke }
  | { do: 'lead'; to: readonly Point[] }
  | { do: 'end' | 'undo' | 'clear' }

/**
 * Never changes the drawing it is given. A 'lead' or 'end' without a current stroke answers the
 * very same object. 'undo' takes back the last finished stroke and leaves the current one alone.
 */
export function stepDrawing(drawing: Drawing, step: DrawingStep): Drawing {
  const { strokes, current } = drawing
  switch (step.do) {
    case 'begin': return { strokes, current: step.stroke }
    case 'lead': return current ? { strokes, current: lead(current, step.to) } : drawing
    case 'end': return current ? { strokes: [...strokes, current], current: null } : drawing
    case 'undo': return { strokes: strokes.slice(0, -1), current }
    case 'clear': return { strokes: [], current }
  }
}

/**
 * A freehand stroke gains all the new points. A circle keeps its centre and reaches to the last
 * one, so it needs at least one: from (10, 10) to (13, 14) the radius is 5.
 */
function lead(stroke: AnnotationStroke, to: readonly Point[]): AnnotationStroke {
  if (stroke.type === 'freehand') return { ...stroke, points: [...stroke.points, ...to] }
  const { x, y } = to[to.length - 1]
  return { ...stroke, r: Math.hypot(x - stroke.cx, y - stroke.cy) }
}
