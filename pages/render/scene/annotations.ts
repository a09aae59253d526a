import type { AnnotationRegion } from '../../model/annotation'
import type { SourceMs } from '../../model/time'
import type { StillLayer } from './layers'
import type { Size } from './layout'
import { spanIndex } from './span-index'

type Annotation = AnnotationRegion<SourceMs>

/** The annotations of a moment, both ends included, from back to front: equal ones lie as in the list. */
export function annotationsAt(annotations: readonly Annotation[], timeMs: number): Annotation[] {
  if (annotations.length === 0) return []
  const shown: Annotation[] = []
  const index = spanIndex(annotations)
  const atMs = Math.round(timeMs)
  index.around(atMs, atMs, (annotation) => shown.push(annotation))
  return shown.sort((a, b) => a.zIndex - b.zIndex || index.placeInList(a) - index.placeInList(b))
}

/** Annotations are never written to, and every frame shows the same ones. */
const known = new WeakMap<Annotation, { canvas: Size; layer: StillLayer | null }>()

export function annotationLayer(annotation: Annotation, canvas: Size, factor: number): StillLayer | null {
  const before = known.get(annotation)
  if (before && before.canvas.width === canvas.width && before.canvas.height === canvas.height) return before.layer
  const layer = finish(annotation, canvas, factor)
  known.set(annotation, { canvas: { ...canvas }, layer })
  return layer
}

function finish({ id, type, content: text, style, position, size }: Annotation, canvas: Size, factor: number): StillLayer | null {
  if (type !== 'text' || text === '') return null
  const place = {
    // On whole pixels letters stay sharp.
    x: Math.round((position.x / 100) * canvas.width),
    y: Math.round((position.y / 100) * canvas.height),
    width: (size.width / 100) * canvas.width,
    height: (size.height / 100) * canvas.height,
  }
  const own = { size: { width: place.width / factor, height: place.height / factor }, content: { type, text, style } } as const
  return { kind: 'still', id: `annotation ${id}`, place, ...own, key: JSON.stringify(own) }
}
