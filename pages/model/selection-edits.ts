import { deleteAnnotation } from './annotation-edits'
import { deleteAudio } from './audio-edits'
import { deleteClip } from './clip-edits'
import type { Edit, EditorDocument } from './editor-document'
import { edit } from './editor-document'
import type { Region, RegionKind } from './region'
import { selectedId, selectionOf, type Selection } from './selection'
import type { TimelineMs } from './time'
import { deleteZooms } from './zoom-edits'

export interface SelectModifiers {
  readonly shift?: boolean
  readonly meta?: boolean
}

/** Region ids in order of start, then end. */
const orderIdsByStart = (regions: readonly Region[]) =>
  regions.toSorted((a, b) => a.startMs - b.startMs || a.endMs - b.endMs).map(({ id }) => id)

export const selectRegion = (document: EditorDocument, kind: RegionKind, id: string) => edit(document, { selection: selectionOf(kind, id) })

export const clearSelection = (document: EditorDocument) => edit(document, { selection: null })

/** The zooms selected after a press: one, with shift all from the anchor on, with meta one more or one less. */
function pressZoom(selection: Selection | null, id: string, orderedIds: readonly string[], { shift, meta }: SelectModifiers): Selection | null {
  const pressed = orderedIds.indexOf(id)
  if (pressed < 0) return selection
  const current = selection?.kind === 'zoom' ? selection : null
  const anchor = current ? orderedIds.indexOf(current.anchorId) : -1
  if (shift && current && anchor >= 0) {
    return { ...current, id, ids: orderedIds.slice(Math.min(anchor, pressed), Math.max(anchor, pressed) + 1) }
  }
  if (!meta || !current) return selectionOf('zoom', id)
  if (!current.ids.includes(id)) return { ...selectionOf('zoom', id), ids: orderedIds.filter((other) => other === id || current.ids.includes(other)) }
  const ids = current.ids.filter((other) => other !== id)
  const last = ids.at(-1)
  return last === undefined ? null : { ...selectionOf('zoom', last), ids }
}

export const selectZoom = (document: EditorDocument, id: string, modifiers: SelectModifiers = {}) =>
  edit(document, { selection: pressZoom(document.selection, id, orderIdsByStart(document.zoomRegions), modifiers) })

export function selectAllZooms(document: EditorDocument): EditorDocument {
  const ids = orderIdsByStart(document.zoomRegions)
  return ids.length === 0 ? document : edit(document, { selection: { ...selectionOf('zoom', ids[0]), ids } })
}

/** Goes through the annotations that show at a time, from the lowest to the one on top and round again. */
export function selectNextAnnotation(document: EditorDocument, atMs: TimelineMs, isBackwards: boolean): EditorDocument {
  const shown = document.annotationRegions.filter(({ startMs, endMs }) => startMs <= atMs && atMs <= endMs).toSorted((a, b) => a.zIndex - b.zIndex)
  const current = shown.findIndex(({ id }) => id === selectedId(document, 'annotation'))
  const next = shown.at(current < 0 ? 0 : (current + (isBackwards ? -1 : 1)) % shown.length)
  return next ? selectRegion(document, 'annotation', next.id) : document
}

/** Whatever is selected goes, all of it. A clip is cut out and the rest moves up. */
export function deleteSelected(document: EditorDocument): Edit {
  const { selection } = document
  switch (selection?.kind) {
    case 'zoom':
      return deleteZooms(document, selection.ids)
    case 'clip':
      return deleteClip(document, selection.id)
    case 'annotation':
      return deleteAnnotation(document, selection.id)
    case 'audio':
      return deleteAudio(document, selection.id)
    default:
      return { document }
  }
}
