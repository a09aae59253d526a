import { deepEqual } from './deep-equal'
import type { EditorDocument } from './editor-document'
import { edit } from './editor-document'

const historyKeys = [
  'zoomRegions', 'clipRegions', 'clipTransitions', 'speedRegions', 'annotationRegions', 'audioRegions', 'autoCaptions',
  'selection',
] as const

/** What undo brings back: the regions and the selection. Documents are never written to, so an entry needs no copy. */
export type EditHistoryEntry = Pick<EditorDocument, (typeof historyKeys)[number]>

export interface EditHistory {
  /** Oldest first. */
  readonly past: readonly EditHistoryEntry[]
  /** The next one to redo last. */
  readonly future: readonly EditHistoryEntry[]
}

export const emptyEditHistory: EditHistory = Object.freeze({ past: [], future: [] })

const longestPast = 100

export const historyEntryOf = (document: EditorDocument) =>
  Object.fromEntries(historyKeys.map((key) => [key, document[key]])) as unknown as EditHistoryEntry

/** The history after a user action; the same one when the action changed nothing that can be undone. */
export function recordEdit(history: EditHistory, before: EditorDocument, after: EditorDocument): EditHistory {
  if (historyKeys.every((key) => before[key] === after[key])) return history
  const entry = historyEntryOf(before)
  if (deepEqual(entry, historyEntryOf(after))) return history
  return { past: [...history.past, entry].slice(-longestPast), future: [] }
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
    document: edit(document, entry),
  }
}

export function redoEdit(history: EditHistory, document: EditorDocument): HistoryStep {
  const entry = history.future.at(-1)
  if (!entry) return { history, document }
  return {
    history: { past: [...history.past, historyEntryOf(document)].slice(-longestPast), future: history.future.slice(0, -1) },
    document: edit(document, entry),
  }
}
