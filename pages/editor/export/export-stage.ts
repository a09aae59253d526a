// What becomes of an export in the editor, and what each event makes of it. An event that a stage does not name changes
// nothing: a second press on Save Again, a cancel when the file has just been saved.

export type ExportStage =
  | 'settings'
  | 'rendering'
  /** The film is finished; its cards are drawn anew for each attempt to save it. */
  | 'drawing'
  /** The user is asked where the film goes, and the host joins its cards to it on the way. */
  | 'saving'
  /** Finished, but saving failed or was put off. */
  | 'unsaved'
  /** The same, but the project has changed since, or another one is open: the user may want a new film. */
  | 'outdated'
  | 'drawing-again'
  | 'saving-again'
  | 'saved'
  | 'failed'

export type ExportEvent =
  // From the user.
  | 'start' | 'cancel' | 'save' | 'open' | 'open-changed' | 'close'
  // What came of a stage's own work.
  | 'done' | 'failed'

const moves: Record<ExportStage, Partial<Record<ExportEvent, ExportStage>>> = {
  settings: { start: 'rendering' },
  rendering: { done: 'drawing', failed: 'failed', cancel: 'settings' },
  drawing: { done: 'saving', cancel: 'settings' },
  saving: { done: 'saved', failed: 'unsaved', cancel: 'settings' },
  unsaved: { save: 'drawing-again', 'open-changed': 'outdated', close: 'settings' },
  outdated: { open: 'unsaved', start: 'rendering', save: 'drawing-again' },
  'drawing-again': { done: 'saving-again', close: 'settings' },
  'saving-again': { done: 'saved', failed: 'unsaved', close: 'settings' },
  // Of a project that has changed since, no film was made.
  saved: { 'open-changed': 'settings', close: 'settings' },
  // A failure that was seen once is over.
  failed: { open: 'settings', 'open-changed': 'settings', close: 'settings' },
}

export const nextStage = (stage: ExportStage, event: ExportEvent): ExportStage | undefined => moves[stage][event]

export const isRunning = (stage: ExportStage): boolean => 'cancel' in moves[stage]
