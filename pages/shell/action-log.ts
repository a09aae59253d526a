import { pageObjects } from './page-objects'

export interface EditorActionEntry {
  readonly action: string
  readonly details?: unknown
  /** ISO 8601 in UTC. */
  readonly at: string
}

const longestLog = 50
const entries: EditorActionEntry[] = []

/** What the user did last in this window, oldest first. A bug report takes it along. */
export const EditorActionLog: readonly EditorActionEntry[] = entries

/** Keeps the action for bug reports, and has the host write it into its log. Never fails. */
export function recordEditorAction(action: string, details?: unknown): void {
  entries.push({ action, ...(details !== undefined && { details }), at: new Date().toISOString() })
  if (entries.length > longestLog) entries.splice(0, entries.length - longestLog)
  try {
    pageObjects.wrenlow?.logEditorAction?.(action, details)
  } catch {
    // The entry is kept here at least.
  }
}
