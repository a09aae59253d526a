import type { AnnotationPosition, AnnotationRegion, AnnotationSize, AnnotationStyle, AnnotationType, FigureData } from './annotation'
import { blurIntensityRange, defaultAnnotationPosition, defaultAnnotationSize, defaultAnnotationStyle, defaultBlurIntensity, defaultFigureData } from './annotation'
import type { Edit, EditorDocument } from './editor-document'
import { edit } from './editor-document'
import type { Span } from './region'
import { nextRegionIdNumber, normalizeTrackIndex, placedSpan } from './region'
import { selectionOf } from './selection'
import { clampFinite, isFiniteNumber, patched } from './values'

const placeholderText = 'Enter text...'
/** To be read on anything. A solid one, as the backgrounds of two lines overlap. */
const newTextBackground = '#000000'

export function addAnnotation(document: EditorDocument, span: Span, trackIndex = 0): Edit {
  const others = document.annotationRegions
  const annotation: AnnotationRegion = {
    id: `annotation-${nextRegionIdNumber('annotation', others.map(({ id }) => id))}`,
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
  const annotationRegions = document.annotationRegions.map((annotation) =>
    annotation.id === id ? patched(annotation, change(annotation)) : annotation,
  )
  return { document: edit(document, { annotationRegions }) }
}

export const setAnnotationSpan = (document: EditorDocument, id: string, span: Span, trackIndex?: number) =>
  changeAnnotation(document, id, () => ({
    ...placedSpan(span),
    ...(isFiniteNumber(trackIndex) && { trackIndex: normalizeTrackIndex(trackIndex) }),
  }))

export const setAnnotationContent = (document: EditorDocument, id: string, content: string) =>
  changeAnnotation(document, id, ({ type }) => ({
    content,
    ...(type === 'text' && { textContent: content }),
    ...(type === 'image' && { imageContent: content }),
  }))

/** Switches the type; a text or picture that the annotation had before comes back. */
export const setAnnotationType = (document: EditorDocument, id: string, type: AnnotationType) =>
  changeAnnotation(document, id, ({ textContent, imageContent, figureData }) => {
    if (type === 'text') return { type, content: textContent || placeholderText }
    if (type === 'image') return { type, content: imageContent ?? '' }
    return { type, content: '', ...(type === 'figure' && !figureData && { figureData: { ...defaultFigureData } }) }
  })

export const setAnnotationStyle = (document: EditorDocument, id: string, style: Partial<AnnotationStyle>) =>
  changeAnnotation(document, id, (annotation) => ({ style: patched(annotation.style, style) }))

export const setAnnotationFigure = (document: EditorDocument, id: string, figureData: FigureData) =>
  changeAnnotation(document, id, () => ({ figureData }))

export const setAnnotationBlur = (document: EditorDocument, id: string, blur: { readonly intensity?: number; readonly color?: string }) =>
  changeAnnotation(document, id, () => ({
    ...(blur.intensity !== undefined && { blurIntensity: clampFinite(blur.intensity, blurIntensityRange.min, blurIntensityRange.max) }),
    ...(blur.color !== undefined && { blurColor: blur.color }),
  }))

export const setAnnotationBox = (document: EditorDocument, id: string, box: { readonly position?: AnnotationPosition; readonly size?: AnnotationSize }) =>
  changeAnnotation(document, id, ({ position, size }) => ({ position: patched(position, box.position ?? {}), size: patched(size, box.size ?? {}) }))

export const deleteAnnotation = (document: EditorDocument, id: string): Edit => ({
  document: edit(document, { annotationRegions: document.annotationRegions.filter((annotation) => annotation.id !== id) }),
})
