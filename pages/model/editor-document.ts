import { defaultAvatarOverlay, type AvatarOverlay, type AvatarSpotlightRegion } from './bubble'
import { dropOrphanTransitions } from './clip-transition'
import { dropBrokenRetimeGroups, layOutClips } from './clip-list'
import { deepEqual } from './deep-equal'
import type { EditorState } from './editor-state'
import { frozen } from './frozen'
import { keepExisting, type Selection } from './selection'
import { patched, sameOrNew } from './values'

/** What the user edits: the state of the project, what is selected in it, and the recording's avatar, which no project holds. */
export interface EditorDocument extends EditorState {
  readonly selection: Selection | null
  readonly avatar: AvatarOverlay
  /** Where the avatar fills the frame. */
  readonly avatarRegions: readonly AvatarSpotlightRegion[]
}

/** What an operation gives back. The document is the very one it was given when nothing changed. */
export interface Edit {
  readonly document: EditorDocument
  /** The entry for the action log, where the operation has one. */
  readonly logged?: LoggedAction
}

/** Makes a change. One that has nothing to log may give back the document alone. */
export type Operation = (document: EditorDocument) => Edit | EditorDocument

export interface LoggedAction {
  readonly action: string
  readonly details: Readonly<Record<string, unknown>>
}

/**
 * Makes the change, and mends what it leaves dangling: the selection and transitions of regions that are gone, and retime
 * groups that have come apart. Every operation ends here, so that one user action is one step of the history.
 * Lists and documents that a change leaves as they were are handed back themselves.
 */
export function edit(document: EditorDocument, change: Partial<EditorDocument>): EditorDocument {
  const changed = { ...document, ...change }
  const clipRegions = sameOrNew(document.clipRegions, dropBrokenRetimeGroups(changed.clipRegions))
  const zoomRegions = sameOrNew(document.zoomRegions, changed.zoomRegions)
  const annotationRegions = sameOrNew(document.annotationRegions, changed.annotationRegions)
  const avatarRegions = sameOrNew(document.avatarRegions, changed.avatarRegions)
  const audioRegions = sameOrNew(document.audioRegions, changed.audioRegions)
  const kept = {
    ...change,
    clipRegions,
    zoomRegions,
    annotationRegions,
    avatarRegions,
    audioRegions,
    cutBlurs: sameOrNew(document.cutBlurs, changed.cutBlurs),
    speedRegions: sameOrNew(document.speedRegions, changed.speedRegions),
    clipTransitions: sameOrNew(document.clipTransitions, dropOrphanTransitions(changed.clipTransitions, clipRegions)),
  }
  const selection = keepExisting(changed.selection, { zoom: zoomRegions, clip: clipRegions, annotation: annotationRegions, audio: audioRegions })
  return patched(document, { ...kept, selection: deepEqual(selection, document.selection) ? document.selection : selection })
}

const noAvatar = frozen({ avatar: defaultAvatarOverlay, avatarRegions: [] })

/** A project's state as it is edited, with the avatar of its recording. The operations count on clips that are apart. */
export const openDocument = (state: EditorState, { avatar, avatarRegions }: Pick<EditorDocument, 'avatar' | 'avatarRegions'> = noAvatar): EditorDocument =>
  edit({ ...state, avatar, avatarRegions, selection: null }, { clipRegions: layOutClips(state.clipRegions) })
