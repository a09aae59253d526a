import { dropOrphanTransitions } from './clip-transition'
import { dropBrokenRetimeGroups, layOutClips } from './clip-list'
import type { EditorState } from './editor-state'
import { patched, sameOrNew } from './values'

/** Several zooms selected together. A range grows from the anchor. */
export interface ZoomSelection {
  readonly ids: readonly string[]
  readonly anchorId: string | null
}

export interface Selection {
  readonly selectedZoomId: string | null
  readonly selectedClipId: string | null
  readonly selectedAnnotationId: string | null
  readonly selectedAudioId: string | null
  readonly zoomSelection: ZoomSelection
}

/** What the user edits: the state of the project with what is selected in it. */
export interface EditorDocument extends EditorState, Selection {}

/** What an operation gives back. The document is the very one it was given when nothing changed. */
export interface Edit {
  readonly document: EditorDocument
  /** The entry for the action log, where the operation has one. */
  readonly logged?: LoggedAction
}

export interface LoggedAction {
  readonly action: string
  readonly details: Readonly<Record<string, unknown>>
}

export const emptyZoomSelection: ZoomSelection = Object.freeze({ ids: Object.freeze([]), anchorId: null })

export const nothingSelected: Selection = Object.freeze({
  selectedZoomId: null,
  selectedClipId: null,
  selectedAnnotationId: null,
  selectedAudioId: null,
  zoomSelection: emptyZoomSelection,
})


const keepExisting = (id: string | null, regions: readonly { readonly id: string }[]) =>
  id !== null && regions.some((region) => region.id === id) ? id : null

function repairZoomSelection(selection: ZoomSelection, zooms: readonly { readonly id: string }[]): ZoomSelection {
  const ids = selection.ids.filter((id) => zooms.some((zoom) => zoom.id === id))
  const anchorId = keepExisting(selection.anchorId, zooms) ?? ids.at(-1) ?? null
  return ids.length === selection.ids.length && anchorId === selection.anchorId ? selection : { ids, anchorId }
}

/**
 * Makes the change, and mends what it leaves dangling: selections and transitions of regions that are gone, and retime
 * groups that have come apart. Every operation ends here, so that one user action is one step of the history.
 * Lists and documents that a change leaves as they were are handed back themselves.
 */
export function edit(document: EditorDocument, change: Partial<EditorDocument>): EditorDocument {
  const changed = { ...document, ...change }
  const clipRegions = sameOrNew(document.clipRegions, dropBrokenRetimeGroups(changed.clipRegions))
  const zoomRegions = sameOrNew(document.zoomRegions, changed.zoomRegions)
  const annotationRegions = sameOrNew(document.annotationRegions, changed.annotationRegions)
  const audioRegions = sameOrNew(document.audioRegions, changed.audioRegions)
  return patched(document, {
    ...change,
    clipRegions,
    zoomRegions,
    annotationRegions,
    audioRegions,
    speedRegions: sameOrNew(document.speedRegions, changed.speedRegions),
    clipTransitions: sameOrNew(document.clipTransitions, dropOrphanTransitions(changed.clipTransitions, clipRegions)),
    selectedZoomId: keepExisting(changed.selectedZoomId, zoomRegions),
    selectedClipId: keepExisting(changed.selectedClipId, clipRegions),
    selectedAnnotationId: keepExisting(changed.selectedAnnotationId, annotationRegions),
    selectedAudioId: keepExisting(changed.selectedAudioId, audioRegions),
    zoomSelection: repairZoomSelection(changed.zoomSelection, zoomRegions),
  })
}

/** A project's state as it is edited. The operations count on clips that are apart. */
export const openDocument = (state: EditorState): EditorDocument =>
  edit({ ...state, ...nothingSelected }, { clipRegions: layOutClips(state.clipRegions) })
