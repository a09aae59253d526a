import { createStore, type StoreApi } from 'zustand/vanilla'
import type { CursorTelemetrySample } from '../../model/cursor'
import { fitToRecording, trackingOf, type ClipTracking } from '../../model/clip-tracks'
import { edit, openDocument, type Edit, type EditorDocument } from '../../model/editor-document'
import type { EditorState } from '../../model/editor-state'
import { emptyEditHistory, recordEdit, redoEdit, undoEdit, type EditHistory } from '../../model/edit-history'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { stripZoomMotionBlurTuning, type StoredEditorState } from '../../model/project-file'
import { deepEqual } from '../../model/deep-equal'
import { recordEditorAction } from '../../shell/action-log'
import { loadEditorPreferences, saveEditorPreferencesSoon, type EditorPreferences } from '../../shell/editor-preferences'

/**
 * One opened recording or project. Saves keep hold of it, so that each writes its own document to its own file, also
 * when another one has been opened since; what one save learns (path, id) holds for the next.
 */
export interface OpenedWork {
  /** The recording's file. */
  readonly sourcePath: string
  projectPath: string | null
  projectId: string | null
}

export interface SessionState {
  document: EditorDocument
  history: EditHistory
  tracking: ClipTracking
  work: OpenedWork | null
  /** Mirrors `work.projectPath` for the views. */
  projectPath: string | null
  /** The address that the preview plays. */
  videoUrl: string | null
  /** The state as it lies in the file; null until there is one to compare with. */
  saved: StoredEditorState | null
  loading: boolean
  loadError: string | null
  /** As the preview reports it; 0 while unknown. */
  durationSec: number
  isPreviewReady: boolean
  cursorTelemetry: readonly CursorTelemetrySample[]
  /** A new recording that still waits for its automatic zooms. */
  awaitsAutoZooms: boolean
  /** The recording's picture holds the pointer itself, so drawing another is off. */
  showCursorOverride: false | null
  nativeCaptureUnavailable: boolean
  autoApplyFreshRecordingAutoZooms: boolean
}

/** A change of the document: what an operation of the model gives back. */
export type Operation = (document: EditorDocument) => Edit | EditorDocument

const isEdit = (result: Edit | EditorDocument): result is Edit => 'document' in result

/** The editor's one store. Views subscribe to single values; every user action is one commit. */
export class EditorSession {
  readonly store: StoreApi<SessionState>
  /** Automated runs leave the user's preferences alone. */
  readonly #keepsPreferences: boolean

  constructor(options: { keepsPreferences?: boolean } = {}) {
    this.#keepsPreferences = options.keepsPreferences ?? true
    const preferences = loadEditorPreferences()
    const document = openDocument(normalizeEditorState(preferences))
    this.store = createStore<SessionState>(() => ({
      document,
      history: emptyEditHistory,
      tracking: trackingOf([]),
      work: null,
      projectPath: null,
      videoUrl: null,
      saved: null,
      loading: true,
      loadError: null,
      durationSec: 0,
      isPreviewReady: false,
      cursorTelemetry: [],
      awaitsAutoZooms: false,
      showCursorOverride: null,
      nativeCaptureUnavailable: false,
      autoApplyFreshRecordingAutoZooms: preferences.autoApplyFreshRecordingAutoZooms,
    }))
  }

  get state(): SessionState {
    return this.store.getState()
  }

  /** Runs one user action: the operation, the repairs it makes necessary, one step of the history. */
  commit(operation: Operation): void {
    const { document, history, tracking, durationSec } = this.state
    const result = operation(document)
    const changed = isEdit(result) ? result.document : result
    if (changed === document) return
    const fitted = fitToRecording(changed, tracking, durationSec * 1000)
    this.store.setState({ ...fitted, history: recordEdit(history, document, fitted.document) })
    if (isEdit(result) && result.logged) recordEditorAction(result.logged.action, result.logged.details)
  }

  /** Changes settings, which undo does not cover; the lasting ones become the user's preferences. */
  change(settings: Partial<EditorState>): void {
    this.store.setState(({ document }) => ({ document: edit(document, settings) }))
    if (this.#keepsPreferences) saveEditorPreferencesSoon(settings as Partial<EditorPreferences>)
  }

  setAutoApplyFreshRecordingAutoZooms(apply: boolean): void {
    this.store.setState((state) => ({ autoApplyFreshRecordingAutoZooms: apply, awaitsAutoZooms: apply && state.awaitsAutoZooms }))
    if (this.#keepsPreferences) saveEditorPreferencesSoon({ autoApplyFreshRecordingAutoZooms: apply })
  }

  undo(): void {
    this.#step(undoEdit)
  }

  redo(): void {
    this.#step(redoEdit)
  }

  #step(move: typeof undoEdit): void {
    const { history, document, tracking, durationSec } = this.state
    const moved = move(history, document)
    if (moved.history === history) return
    // The trims follow the clips; nothing of this is a step of its own.
    this.store.setState({ history: moved.history, ...fitToRecording(moved.document, tracking, durationSec * 1000) })
  }

  /** Shows another recording or project, as a whole and with an empty history. */
  open(content: {
    work: OpenedWork
    videoUrl: string
    state: EditorState
    saved: StoredEditorState | null
    awaitsAutoZooms?: boolean
  }): void {
    const { work, videoUrl, state, saved, awaitsAutoZooms = false } = content
    this.store.setState({
      document: openDocument(state),
      history: emptyEditHistory,
      tracking: trackingOf(state.clipRegions),
      work,
      projectPath: work.projectPath,
      videoUrl,
      saved,
      loadError: null,
      durationSec: 0,
      isPreviewReady: false,
      cursorTelemetry: [],
      awaitsAutoZooms,
    })
  }

  /** The preview may report the length more than once, growing; the first clips come from it. */
  setDuration(durationSec: number): void {
    if (!(durationSec > 0) || durationSec === this.state.durationSec) return
    const { document, tracking, saved } = this.state
    const fitted = fitToRecording(document, tracking, durationSec * 1000)
    const isUnchanged = saved !== null && isSameState(saved, storedStateOf(document))
    // What follows from the length alone is not the user's change.
    this.store.setState({ durationSec, ...fitted, ...(isUnchanged ? { saved: storedStateOf(fitted.document) } : {}) })
  }

  applySessionFlags(flags: { hideOverlayCursorByDefault?: boolean; nativeCaptureUnavailable?: boolean } | null | undefined): void {
    this.store.setState({
      showCursorOverride: flags?.hideOverlayCursorByDefault === true ? false : null,
      nativeCaptureUnavailable: flags?.nativeCaptureUnavailable === true,
    })
  }

  /** What a save of the given state has written counts as saved while its recording is still open. */
  markSaved(work: OpenedWork, saved: StoredEditorState): void {
    if (this.state.work === work) this.store.setState({ saved, projectPath: work.projectPath })
  }

  hasUnsavedChanges(): boolean {
    const { document, saved } = this.state
    return saved !== null && !isSameState(saved, storedStateOf(document))
  }
}

/** The document's part that goes into a file: without the selection and what is tuned only in memory. */
export function storedStateOf(document: EditorDocument): StoredEditorState {
  const { selectedZoomId: _1, selectedClipId: _2, selectedAnnotationId: _3, selectedAudioId: _4, zoomSelection: _5, ...state } = document
  return stripZoomMotionBlurTuning(state)
}

/** Documents share what an edit leaves alone, so nearly every comparison ends at the reference. */
const isSameState = (a: StoredEditorState, b: StoredEditorState) =>
  (Object.keys(b) as (keyof StoredEditorState)[]).every((key) => a[key] === b[key] || deepEqual(a[key], b[key]))
