/*
 * Makes the changes a user can make to annotations: each function takes a document and returns an
 * Edit with the next one, leaving the old lists untouched. Changes to an existing annotation run
 * through changeAnnotation, which asks a callback for the fields to change; an id that isn't found
 * changes no annotation. Switching the type and moving also take the place where the recording is
 * seen, because a blurred area can be stored in percent of the recording, and the rest is in
 * percent of the frame.
 */
import type { AnnotationRegion, AnnotationStyle, AnnotationType, FigureData } from './annotation'
import { blurIntensityRange, defaultAnnotationPosition, defaultAnnotationSize, defaultAnnotationStyle, defaultBlurIntensity, defaultFigureData } from './annotation'
import { inPercent, placeOnFrame, placeOnRecording, seenBox, type SeenRecording } from './annotation-place'
import { newAnnotationId } from './cut-blurs'
import type { Box } from './dragged-box'
import type { Edit, EditorDocument } from './editor-document'
import { edit } from './editor-document'
import type { Span } from './region'
import { normalizeTrackIndex, placedSpan } from './region'
import { selectionOf } from './selection'
import { clampFinite, isFiniteNumber, patched, present } from './values'

const placeholderText = 'Enter text...'
/** To be read on anything. A solid one, as the backgrounds of two lines overlap. */
const newTextBackground = '#000000'

export function addAnnotation(document: EditorDocument, span: Span, trackIndex = 0): Edit {
  const others = document.annotationRegions
  // The new one goes on top: above zIndex 1 and 4 it gets 5, and in an empty list it gets 1.
  // textContent stays unset until the text is edited.
  const annotation: AnnotationRegion = {
    id: newAnnotationId(document),
    ...placedSpan(span),
    type: 'text',
    content: placeholderText,
    position: { ...defaultAnnotationPosition },
    size: { ...defaultAnnotationSize },
    style: { ...defaultAnnotationStyle, backgroundColor: newTextBackground },
    zIndex: others.reduce((next, { zIndex }) => Math.max(next, zIndex + 1), 1),
    blurIntensity: defaultBlurIntensity,
    trackIndex: normalizeTrackIndex(trackIndex),
  }
  return {
    document: edit(document, { annotationRegions: [...others, annotation], selection: selectionOf('annotation', annotation.id) }),
  }
}

function changeAnnotation(document: EditorDocument, id: string, change: (annotation: AnnotationRegion) => Partial<AnnotationRegion>): Edit {
  const annotationRegions = document.annotationRegions.map((annotation) => {
    const changed = annotation.id === id ? patched(annotation, change(annotation)) : annotation
    // The cast is needed because a change may carry a field set to undefined, as placeOnFrame does
    // with onRecording.
    return changed === annotation ? annotation : (present(changed) as AnnotationRegion)
  })
  return { document: edit(document, { annotationRegions }) }
}

/**
 * Without a finite trackIndex the annotation stays in its row.
 */
export const setAnnotationSpan = (document: EditorDocument, id: string, span: Span, trackIndex?: number) =>
  changeAnnotation(document, id, () => ({
    ...placedSpan(span),
    ...(isFiniteNumber(trackIndex) && { trackIndex: normalizeTrackIndex(trackIndex) }),
  }))

/**
 * Texts and pictures are also written to a field of their own, from which setAnnotationType brings
 * them back after content has been overwritten.
 */
export const setAnnotationContent = (document: EditorDocument, id: string, content: string) =>
  changeAnnotation(document, id, ({ type }) => ({
    content,
    ...(type === 'text' && { textContent: content }),
    ...(type === 'image' && { imageContent: content }),
  }))

/** Only blurred areas lie on the recording. What becomes one, or something else again, stays where it is seen. */
function placeAs(type: AnnotationType, annotation: AnnotationRegion, seen: SeenRecording | null): Partial<AnnotationRegion> {
  // With the recording's picture at x 0.25 and 0.5 wide, a position of 50 and a width of 20 are
  // seen at 0.5 and 0.1, so they become 50 and 10 percent of the frame.
  if (type !== 'blur') return annotation.onRecording ? placeOnFrame(seenBox(annotation, seen)) : {}
  // An area that is blurred already keeps its numbers. Without a seen recording nothing is
  // converted, and the new blur stays on the frame.
  return annotation.type !== 'blur' && seen ? placeOnRecording(seenBox(annotation, seen), seen) : {}
}

/** Switches the type; a text or picture that the annotation had before comes back. */
export const setAnnotationType = (document: EditorDocument, id: string, type: AnnotationType, seen: SeenRecording | null = null) =>
  changeAnnotation(document, id, (annotation) => {
    const { textContent, imageContent, figureData } = annotation
    const place = placeAs(type, annotation, seen)
    // An empty text comes back as the placeholder too, whereas a picture falls back only when none
    // was ever kept.
    if (type === 'text') return { type, ...place, content: textContent || placeholderText }
    if (type === 'image') return { type, ...place, content: imageContent ?? '' }
    return { type, ...place, content: '', ...(type === 'figure' && !figureData && { figureData: { ...defaultFigureData } }) }
  })

/**
 * The style is patched by itself, as a partial style put straight into the annotation would
 * replace the whole one.
 */
export const setAnnotationStyle = (document: EditorDocument, id: string, style: Partial<AnnotationStyle>) =>
  changeAnnotation(document, id, (annotation) => ({ style: patched(annotation.style, style) }))

export const setAnnotationFigure = (document: EditorDocument, id: string, figureData: FigureData) =>
  changeAnnotation(document, id, () => ({ figureData }))

export const setAnnotationBlur = (document: EditorDocument, id: string, blur: { readonly intensity?: number; readonly color?: string }) =>
  changeAnnotation(document, id, () => ({
    ...(blur.intensity !== undefined && { blurIntensity: clampFinite(blur.intensity, blurIntensityRange.min, blurIntensityRange.max) }),
    ...(blur.color !== undefined && { blurColor: blur.color }),
  }))

/**
 * Puts an annotation where the user sees it.
 * @param box in fractions of the frame
 */
export const setAnnotationBox = (document: EditorDocument, id: string, box: Box, seen: SeenRecording | null) =>
  changeAnnotation(document, id, ({ type, position, size, onRecording, blurIntensity }) => {
    // placeOnRecording brings a box that is out of sight back into the shown part and crops it to
    // the picture; inPercent takes the box as it is, even beyond the frame.
    const place = type === 'blur' && seen ? placeOnRecording(box, seen) : inPercent(box)
    // The blur is converted once, since the place sets onRecording. With blurOnFrame 1.5, an
    // intensity of 20 becomes 30, and 80 stops at 100.
    return {
      ...place,
      position: patched(position, place.position),
      size: patched(size, place.size),
      // One of an earlier version, which has lain on the frame so far, is to hide as much as before.
      ...(type === 'blur' && seen && !onRecording && { blurIntensity: Math.min(blurIntensityRange.max, Math.ceil(blurIntensity * seen.blurOnFrame)) }),
    }
  })

/**
 * Blurred areas can also be kept in cutBlurs, so the id is taken out of both lists.
 */
export const deleteAnnotation = (document: EditorDocument, id: string): Edit => ({
  document: edit(document, {
    annotationRegions: document.annotationRegions.filter((annotation) => annotation.id !== id),
    cutBlurs: document.cutBlurs.filter((area) => area.id !== id),
  }),
})
