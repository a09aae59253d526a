import type { EditorDocument, ZoomSelection } from './editor-document'
import { edit, emptyZoomSelection, nothingSelected } from './editor-document'
import type { Region } from './region'

export interface SelectModifiers {
  readonly shift?: boolean
  readonly meta?: boolean
}

/** Region ids in order of start, then end. */
export const orderIdsByStart = (regions: readonly Region[]) =>
  regions.toSorted((a, b) => a.startMs - b.startMs || a.endMs - b.endMs).map(({ id }) => id)

/** The zooms selected after a click: one, with shift all from the anchor on, with meta one more or one less. */
function clickZoom(selection: ZoomSelection, id: string, orderedIds: readonly string[], { shift, meta }: SelectModifiers): ZoomSelection {
  const clicked = orderedIds.indexOf(id)
  if (clicked < 0) return selection
  const anchor = selection.anchorId === null ? -1 : orderedIds.indexOf(selection.anchorId)
  if (shift && anchor >= 0) {
    return { ids: orderedIds.slice(Math.min(anchor, clicked), Math.max(anchor, clicked) + 1), anchorId: selection.anchorId }
  }
  if (!meta) return { ids: [id], anchorId: id }
  const isAdded = !selection.ids.includes(id)
  const ids = orderedIds.filter((other) => (other === id ? isAdded : selection.ids.includes(other)))
  return { ids, anchorId: isAdded ? id : (ids.at(-1) ?? null) }
}

export function selectZoom(document: EditorDocument, id: string | null, modifiers: SelectModifiers = {}): EditorDocument {
  if (id === null) return edit(document, { selectedZoomId: null, zoomSelection: emptyZoomSelection })
  return edit(document, {
    selectedZoomId: id,
    zoomSelection: clickZoom(document.zoomSelection, id, orderIdsByStart(document.zoomRegions), modifiers),
    selectedAnnotationId: null,
    selectedAudioId: null,
  })
}

export function selectAllZooms(document: EditorDocument): EditorDocument {
  const ids = orderIdsByStart(document.zoomRegions)
  if (ids.length === 0) return document
  return edit(document, { selectedZoomId: ids[0], zoomSelection: { ids, anchorId: ids[0] }, selectedAnnotationId: null, selectedAudioId: null })
}

export const selectClip = (document: EditorDocument, id: string | null): EditorDocument =>
  edit(document, id === null ? { selectedClipId: null } : { ...nothingSelected, selectedClipId: id })

const noZoomSelected = { selectedZoomId: null, zoomSelection: emptyZoomSelection }

export const selectAnnotation = (document: EditorDocument, id: string | null): EditorDocument =>
  edit(document, id === null ? { selectedAnnotationId: null } : { ...noZoomSelected, selectedAnnotationId: id, selectedAudioId: null })

export const selectAudio = (document: EditorDocument, id: string | null): EditorDocument =>
  edit(document, id === null ? { selectedAudioId: null } : { ...noZoomSelected, selectedAudioId: id, selectedAnnotationId: null })
