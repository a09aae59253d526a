import type { AnnotationRegion } from '../../model/annotation'
import { defaultFigureData } from '../../model/annotation'
import type { SourceMs } from '../../model/time'
import type { BlurLayer, OverlayLayer, StillContent, StillLayer } from './layers'
import type { Rect, Size } from './layout'
import { spanIndex } from './span-index'

type Annotation = AnnotationRegion<SourceMs>

/** A picture further from its moment than this stands still there, rather than being the nearest of many. */
const longestFrameMs = 100

/**
 * The annotations of a moment, both ends included, from back to front: equal ones lie as in the list. What a picture shows
 * stays blurred also where that very picture stands in for a moment just outside the span.
 * @param heldId one that is worked on, and shown also outside its time
 */
export function annotationsAt(annotations: readonly Annotation[], timeMs: number, takenMs = timeMs, heldId: string | null = null): Annotation[] {
  if (annotations.length === 0) return []
  const shown: Annotation[] = []
  const index = spanIndex(annotations)
  const atMs = Math.round(timeMs)
  const pictureMs = Math.abs(takenMs - timeMs) < longestFrameMs ? Math.round(takenMs) : atMs
  index.around(Math.min(atMs, pictureMs), Math.max(atMs, pictureMs), (annotation) => {
    if (annotation.type === 'blur' || (annotation.startMs <= atMs && atMs <= annotation.endMs)) shown.push(annotation)
  })
  const held = heldId !== null && annotations.find(({ id }) => id === heldId)
  if (held && !shown.includes(held)) shown.push(held)
  return shown.sort((a, b) => a.zIndex - b.zIndex || index.placeInList(a) - index.placeInList(b))
}

/** Annotations are never written to, and every frame shows the same ones. */
const known = new WeakMap<Annotation, { canvas: Size; lettersScale: number; layers: readonly OverlayLayer[] }>()

/**
 * @param lettersScale how much larger than other lengths letters are
 * @param zoomScale how much larger than usual the picture beneath is shown
 */
export function annotationLayers(annotation: Annotation, canvas: Size, factor: number, lettersScale = 1, zoomScale = 1): readonly OverlayLayer[] {
  let shown = known.get(annotation)
  if (shown?.canvas.width !== canvas.width || shown.canvas.height !== canvas.height || shown.lettersScale !== lettersScale) {
    shown = { canvas: { ...canvas }, lettersScale, layers: factor > 0 ? finish(annotation, canvas, factor, lettersScale) : [] }
    known.set(annotation, shown)
  }
  if (annotation.type !== 'blur' || !(zoomScale > 1)) return shown.layers
  // What a blur has just made unreadable would be readable again at twice the size.
  return shown.layers.map((layer) => (layer.kind === 'blur' ? { ...layer, blurPx: layer.blurPx * zoomScale } : layer))
}

function finish(annotation: Annotation, canvas: Size, factor: number, lettersScale: number): OverlayLayer[] {
  const { id, type, content, style, position, size, figureData } = annotation
  if (type === 'blur') return blurred(annotation, canvas, factor)
  const place = {
    // On whole pixels letters stay sharp.
    x: Math.round((position.x / 100) * canvas.width),
    y: Math.round((position.y / 100) * canvas.height),
    width: (size.width / 100) * canvas.width,
    height: (size.height / 100) * canvas.height,
  }
  const layer = (shown: StillContent) => [still(id, place, factor, shown)]
  if (type === 'figure') return figureData ? layer({ type: 'arrow', figure: { ...defaultFigureData, ...figureData } }) : []
  if (type === 'image') return content.startsWith('data:image') ? layer({ type, source: content }) : []
  return content === '' ? [] : layer({ type, text: content, style, largerBy: lettersScale })
}

function blurred({ id, position, size, style, blurIntensity, blurColor }: Annotation, canvas: Size, factor: number): OverlayLayer[] {
  const radius = Math.max(0, Number(style.borderRadius) || 0) * factor
  const [left, right] = coveredPixels(position.x, size.width, canvas.width, radius)
  const [top, bottom] = coveredPixels(position.y, size.height, canvas.height, radius)
  const place = { x: left, y: top, width: right - left, height: bottom - top }
  const blur: BlurLayer = { kind: 'blur', id: `blur ${id}`, outline: { ...place, radius }, blurPx: blurIntensity * factor }
  if (!blurColor || blurColor === 'transparent') return [blur]
  return [blur, still(id, place, factor, { type: 'cover', color: blurColor, radius: radius / factor })]
}

/** Every pixel that a box touches. At the frame's border it goes on beyond it, as a round corner there would leave a gap. */
function coveredPixels(startPercent: number, lengthPercent: number, length: number, radius: number): [start: number, end: number] {
  const hair = 1e-6
  const start = Math.floor((startPercent / 100) * length + hair)
  const end = Math.ceil(((startPercent + lengthPercent) / 100) * length - hair)
  const room = Math.ceil(radius)
  return [start <= 0 ? -room : start, end >= length ? Math.ceil(length) + room : end]
}

function still(id: string, place: Rect, factor: number, content: StillContent): StillLayer {
  const size = { width: place.width / factor, height: place.height / factor }
  const look = content.type === 'image' ? { ...content, source: pictureNumber(content.source) } : content
  return { kind: 'still', id: `annotation ${id}`, place, size, content, key: JSON.stringify({ size, look }) }
}

/** A picture's text is megabytes long: keys, which every frame compares, name it by a number. */
function pictureNumber(source: string): number {
  let number = pictureNumbers.get(source)
  if (number === undefined) {
    // Pictures of other projects need not stay in memory.
    if (pictureNumbers.size >= 32) pictureNumbers.clear()
    pictureNumbers.set(source, (number = ++lastPicture))
  }
  return number
}

const pictureNumbers = new Map<string, number>()
let lastPicture = 0
