import { isSamePerson } from './bubble'
import { deepEqual } from './deep-equal'
import type { EditorDocument } from './editor-document'
import { edit } from './editor-document'

const contentKeys = [
  'zoomRegions', 'clipRegions', 'clipTransitions', 'speedRegions', 'annotationRegions', 'cutBlurs', 'audioRegions', 'autoCaptions', 'avatarRegions', 'avatar',
  'sourceAudioTrackSettingsByClip', 'defaultSourceAudioTrackSettings',
] as const
const historyKeys = [...contentKeys, 'selection'] as const

/** What undo brings back: the regions, how loud the recording's own sound is, who speaks in the film, and the selection. Documents are never written to, so an entry needs no copy. */
export type EditHistoryEntry = Pick<EditorDocument, (typeof historyKeys)[number]>

export interface EditHistory {
  /** Oldest first. */
  readonly past: readonly EditHistoryEntry[]
  /** The next one to redo last. */
  readonly future: readonly EditHistoryEntry[]
}

export const emptyEditHistory: EditHistory = Object.freeze({ past: [], future: [] })

const longestPast = 100

const historyEntryOf = (document: EditorDocument) =>
  Object.fromEntries(historyKeys.map((key) => [key, document[key]])) as unknown as EditHistoryEntry

const hasSame = (keys: readonly (typeof historyKeys)[number][], before: EditorDocument, after: EditorDocument) =>
  keys.every((key) => before[key] === after[key] || (key === 'avatar' ? isSamePerson(before.avatar, after.avatar) : deepEqual(before[key], after[key])))

/**
 * The history after a user action; the same one when the action changed nothing that can be undone. Whoever only selects
 * something else can still redo.
 */
export function recordEdit(history: EditHistory, before: EditorDocument, after: EditorDocument): EditHistory {
  if (hasSame(historyKeys, before, after)) return history
  return {
    past: [...history.past, historyEntryOf(before)].slice(-longestPast),
    future: hasSame(contentKeys, before, after) ? history.future : [],
  }
}

/** The history after a change that still belongs to the last step. */
export const extendEdit = (history: EditHistory, before: EditorDocument, after: EditorDocument): EditHistory =>
  history.future.length === 0 || hasSame(contentKeys, before, after) ? history : { ...history, future: [] }

/** Makes a change part of every step, as if it had been there from the beginning: undo leaves it alone. */
export function rewriteHistory(history: EditHistory, document: EditorDocument, change: (document: EditorDocument) => EditorDocument): EditHistory {
  const rewrite = (entry: EditHistoryEntry) => historyEntryOf(change({ ...document, ...entry }))
  return { past: history.past.map(rewrite), future: history.future.map(rewrite) }
}

/**
 * Whoever clears the captions switches them off as well: those that come back are to be seen. An avatar that returns stands
 * where it stood; one that is there all the time stays where it is now.
 */
function takeUp(document: EditorDocument, entry: EditHistoryEntry): EditorDocument {
  const captionsReturn = document.autoCaptions.length === 0 && entry.autoCaptions.length > 0
  return edit(document, {
    ...entry,
    avatar: isSamePerson(document.avatar, entry.avatar) ? document.avatar : entry.avatar,
    ...(captionsReturn && { autoCaptionSettings: { ...document.autoCaptionSettings, enabled: true } }),
  })
}

interface HistoryStep {
  readonly history: EditHistory
  readonly document: EditorDocument
}

export function undoEdit(history: EditHistory, document: EditorDocument): HistoryStep {
  const entry = history.past.at(-1)
  if (!entry) return { history, document }
  return {
    history: { past: history.past.slice(0, -1), future: [...history.future, historyEntryOf(document)] },
    document: takeUp(document, entry),
  }
}

export function redoEdit(history: EditHistory, document: EditorDocument): HistoryStep {
  const entry = history.future.at(-1)
  if (!entry) return { history, document }
  return {
    history: { past: [...history.past, historyEntryOf(document)].slice(-longestPast), future: history.future.slice(0, -1) },
    document: takeUp(document, entry),
  }
}
