import { deleteAnnotation } from './annotation-edits'
import { deleteAudio } from './audio-edits'
import { deleteClip } from './clip-edits'
import type { Edit, EditorDocument } from './editor-document'
import { edit } from './editor-document'
import type { Region, RegionKind } from './region'
import { selectionOf, type Selection } from './selection'
import { deleteZooms } from './zoom-edits'

export interface SelectModifiers {
  readonly shift?: boolean
  readonly meta?: boolean
}

/** Region ids in order of start, then end. */
export const orderIdsByStart = (regions: readonly Region[]) =>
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
