import type { AnnotationRegion } from '../../model/annotation'
import { defaultFigureData } from '../../model/annotation'
import type { SourceMs } from '../../model/time'
import { boxShape, commonPart, type ConvexShape } from './convex-shape'
import type { BlurLayer, OverlayLayer, StillContent, StillLayer } from './layers'
import { referenceFrame, textScale, type Rect, type Size } from './layout'
import { partOfRecording, reachOf, reachOfRecording, recordingFactor, type RecordingView } from './seen-recording'
import { spanIndex } from './span-index'

type Annotation = AnnotationRegion<SourceMs>

/** A picture that was taken longer ago than this stands still there, rather than being the nearest of many. */
const longestFrameMs = 100
/** Cuts in fast and slow clips lie on whole milliseconds, which moves what is hidden by less than this. */
const roundingMs = 1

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
  // A picture may also be shown before it was taken, in a fast film of a still screen by a second.
  const pictureMs = timeMs - takenMs < longestFrameMs ? Math.round(takenMs) : atMs
  index.around(Math.min(atMs, pictureMs) - roundingMs, Math.max(atMs, pictureMs) + roundingMs, (annotation) => {
    const [moments, roomMs] = annotation.type === 'blur' ? [[atMs, pictureMs], roundingMs] : [[atMs], 0]
    if (moments.some((ms) => annotation.startMs - roomMs <= ms && ms <= annotation.endMs + roomMs)) shown.push(annotation)
  })
  const held = heldId !== null && annotations.find(({ id }) => id === heldId)
  if (held && !shown.includes(held)) shown.push(held)
  return shown.sort((a, b) => a.zIndex - b.zIndex || index.placeInList(a) - index.placeInList(b))
}

/** Annotations are never written to, and every frame shows the same ones. */
const known = new WeakMap<Annotation, { canvas: Size; shape: number; layers: readonly OverlayLayer[] }>()

/**
 * @param shape the film's width by its height, of which the canvas may miss a pixel
 * @param view how the picture beneath is shown; absent where nothing moves it
 */
export function annotationLayers(annotation: Annotation, canvas: Size, factor: number, shape: number, view: RecordingView | null = null): readonly OverlayLayer[] {
  if (view && annotation.onRecording) return hiddenOnRecording(annotation, view)
  let shown = known.get(annotation)
  if (shown?.canvas.width !== canvas.width || shown.canvas.height !== canvas.height || shown.shape !== shape) {
    shown = { canvas: { ...canvas }, shape, layers: factor > 0 ? finish(annotation, canvas, factor, shape) : [] }
    known.set(annotation, shown)
  }
  const zoomScale = view ? view.camera.scale * view.transition.scale : 1
  if (annotation.type !== 'blur' || !(zoomScale > 1)) return shown.layers
  // What a blur has just made unreadable would be readable again at twice the size.
  return shown.layers.map((layer) => (layer.kind === 'blur' ? { ...layer, blurPx: layer.blurPx * zoomScale } : layer))
}

function finish(annotation: Annotation, canvas: Size, factor: number, shape: number): OverlayLayer[] {
  const { id, type, content, style, position, size, figureData } = annotation
  if (type === 'blur') return hiddenOnFrame(annotation, canvas, factor)
  const place = {
    // On whole pixels letters stay sharp.
    x: Math.round((position.x / 100) * canvas.width),
    y: Math.round((position.y / 100) * canvas.height),
    width: (size.width / 100) * canvas.width,
    height: (size.height / 100) * canvas.height,
  }
  const frame = referenceFrame(shape)
  const laidOut = { width: (size.width / 100) * frame.width, height: (size.height / 100) * frame.height }
  const layer = (shown: StillContent) => [still(id, place, laidOut, shown)]
  if (type === 'figure') return figureData ? layer({ type: 'arrow', figure: { ...defaultFigureData, ...figureData } }) : []
  if (type === 'image') return content.startsWith('data:image') ? layer({ type, source: content }) : []
  return content === '' ? [] : layer({ type, text: content, style, largerBy: textScale(shape) })
}

/** @param factor canvas pixels for each that the annotation's lengths have */
function hidden({ id, style, blurIntensity, blurColor }: Annotation, canvas: Size, factor: number, place: (radius: number) => Rect, within?: ConvexShape): BlurLayer[] {
  const radius = Math.max(0, Number(style.borderRadius) || 0) * factor
  const onCanvas = commonPart(boxShape({ ...place(radius), radius }), boxShape({ x: 0, y: 0, ...canvas, radius: 0 }))
  const shape = within ? commonPart(onCanvas, within) : onCanvas
  const color = !blurColor || blurColor === 'transparent' ? null : blurColor
  return shape.length > 0 ? [{ kind: 'blur', id: `blur ${id}`, shape, blurPx: blurIntensity * factor, color }] : []
}

/** Boxes of earlier versions stay in their place on the frame, whatever moves beneath them. */
const hiddenOnFrame = (annotation: Annotation, canvas: Size, factor: number) =>
  hidden(annotation, canvas, factor, (radius) => {
    const { position, size } = annotation
    const [left, right] = coveredPixels(position.x, size.width, canvas.width, radius)
    const [top, bottom] = coveredPixels(position.y, size.height, canvas.height, radius)
    return { x: left, y: top, width: right - left, height: bottom - top }
  })

/** Goes wherever the recording's picture goes, grows with it and ends where it does. */
function hiddenOnRecording(annotation: Annotation, view: RecordingView): BlurLayer[] {
  const { position, size } = annotation
  const part = partOfRecording(view, { x: position.x / 100, y: position.y / 100, width: size.width / 100, height: size.height / 100 })
  return hidden(annotation, view.canvas, recordingFactor(view), (radius) => {
    const { x, y, width, height } = reachOf(view, part)
    // Edges on whole pixels would jerk while the picture glides: one more takes in those that are begun. And the round corners lie around the box.
    const rim = 1 + radius * (1 - Math.SQRT1_2)
    return { x: x - rim, y: y - rim, width: width + 2 * rim, height: height + 2 * rim }
  }, reachOfRecording(view))
}

/** Every pixel that a box touches. At the frame's border it goes on beyond it, as a round corner there would leave a gap. */
function coveredPixels(startPercent: number, lengthPercent: number, length: number, radius: number): [start: number, end: number] {
  const hair = 1e-6
  const start = Math.floor((startPercent / 100) * length + hair)
  const end = Math.ceil(((startPercent + lengthPercent) / 100) * length - hair)
  const room = Math.ceil(radius)
  return [start <= 0 ? -room : start, end >= length ? Math.ceil(length) + room : end]
}

function still(id: string, place: Rect, size: Size, content: StillContent): StillLayer {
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
