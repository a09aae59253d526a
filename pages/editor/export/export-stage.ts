// What becomes of an export in the editor, and what each event makes of it. An event that a stage does not name changes
// nothing: a second press on Save Again, a cancel when the file has just been saved.

export type ExportStage =
  | 'settings'
  | 'rendering'
  /** The film is finished, and the user is asked where it goes. */
  | 'saving'
  /** Finished, but saving failed or was put off. */
  | 'unsaved'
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
  rendering: { done: 'saving', failed: 'failed', cancel: 'settings' },
  saving: { done: 'saved', failed: 'unsaved', cancel: 'settings' },
  unsaved: { save: 'saving-again', close: 'settings' },
  'saving-again': { done: 'saved', failed: 'unsaved', close: 'settings' },
  // Of a project that has changed since, no film was made.
  saved: { 'open-changed': 'settings', close: 'settings' },
  // A failure that was seen once is over.
  failed: { open: 'settings', 'open-changed': 'settings', close: 'settings' },
}

export const nextStage = (stage: ExportStage, event: ExportEvent): ExportStage | undefined => moves[stage][event]

export const isRunning = (stage: ExportStage): boolean => 'cancel' in moves[stage]
