import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ArrivingPart, RecordingSession } from '../../../bridge/records'
import type { SourceAudioTrackId } from '../../model/audio'
import type { AvatarClip, AvatarOverlay, AvatarPlacing } from '../../model/bubble'
import type { CursorTelemetrySample } from '../../model/cursor'
import { fitToRecording, trackingOf, type ClipTracking } from '../../model/clip-tracks'
import { edit, openDocument, type Edit, type EditorDocument, type Operation } from '../../model/editor-document'
import type { EditorState } from '../../model/editor-state'
import type { CropRegion } from '../../model/framing'
import { emptyEditHistory, extendEdit, recordEdit, redoEdit, rewriteHistory, undoEdit, type EditHistory } from '../../model/edit-history'
import type { Voices } from '../../model/heard-sounds'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { playedTimeline, type PlayedTimeline } from '../../model/played-timeline'
import { listSourceAudioTracks } from '../../model/source-audio-edits'
import { stripZoomMotionBlurTuning, type StoredEditorState } from '../../model/project-file'
import { patched } from '../../model/values'
import { deepEqual } from '../../model/deep-equal'
import { clearSelection, selectRegion } from '../../model/selection-edits'
import { keepZoomPlaces } from '../../model/zoom-edits'
import type { TextToWrite } from '../../panels/annotation-settings'
import { sectionForSelection, type PanelSection } from '../../panels/settings-section'
import { recordEditorAction } from '../../shell/action-log'
import { loadEditorPreferences, saveEditorPreferencesSoon, type EditorPreferences } from '../../shell/editor-preferences'
import { cardLengthsOf } from './card-lengths'
import { keepMutedTracks, readMutedTracks, type MutedTracks } from './muted-tracks'

/**
 * One opened recording or project. Saves keep hold of it, so that each writes its own document to its own file, also
 * when another one has been opened since; what one save learns (path, id) holds for the next.
 */
export interface OpenedWork {
  /** The recording's file. */
  readonly sourcePath: string
  projectPath: string | null
  projectId: string | null
  /** What its file held when it was last read or written; null when there was none. */
  revision?: string | null
  /** Some file holds it. A new recording is written soon after it opens, changed or not. */
  isStored: boolean
  /** The user has changed something, now or in an earlier session. */
  isEdited?: boolean
  /** Its recording's own camera, where the project was opened without it. */
  readonly leftOutCamera?: string | null
}

/** One of the recording's own tracks, and the file that holds it. */
export interface SourceAudioFile {
  readonly id: SourceAudioTrackId
  readonly path: string
  /** How long after the recording the file begins, where that was noted. */
  readonly startDelayMs?: number
}

/** The avatar of a recording as it is kept beside it. */
export interface KeptAvatar extends Pick<EditorDocument, 'avatar' | 'avatarRegions'>, Pick<SessionState, 'avatarClips'> {}

interface OpenedContent {
  work: OpenedWork
  videoUrl: string
  state: EditorState
  avatar?: KeptAvatar
  awaitsAutoZooms?: boolean
  arriving?: readonly ArrivingPart[]
}

export interface VideoSize {
  readonly width: number
  readonly height: number
}

export interface SessionState {
  document: EditorDocument
  /** The state as it was opened, to which the settings can be reset. */
  opened: EditorState
  history: EditHistory
  tracking: ClipTracking
  work: OpenedWork | null
  /** Counts what has been opened: the same recording may come twice, and starts anew each time. */
  openings: number
  /** Mirrors `work.projectPath` for the views. */
  projectPath: string | null
  /** The address that the preview plays. */
  videoUrl: string | null
  /** The state as it was opened or last written: what differs from it could be lost. */
  saved: StoredEditorState | null
  /** Until the window's first content has come, or has not. */
  loading: boolean
  loadError: string | null
  /** Another recording or project is on its way. The one that goes can't be edited any more. */
  isSwitching: boolean
  /** As the preview reports them; 0 and null while unknown. */
  durationSec: number
  videoSize: VideoSize | null
  isPreviewReady: boolean
  isNarrationMuted: boolean
  /** The clips that were made for this recording, the newest last. The film shows one at most. */
  avatarClips: readonly AvatarClip[]
  /** The recording's own sound is off while a narration is tried beside it. */
  narrationPreviewMuted: boolean
  /** How long the films are that stand for a card, by their paths, as far as that is known. */
  cardClipLengthsMs: Readonly<Record<string, number>>
  /** What of the recording is still being stored. */
  arriving: readonly ArrivingPart[]
  /** The recording's own tracks; none until they are known. */
  sourceAudioTracks: readonly SourceAudioFile[]
  /** The zooms stay in the project, but neither preview nor film has them. */
  areZoomsMuted: boolean
  cursorTelemetry: readonly CursorTelemetrySample[]
  /** The video whose samples have been read, also when there were none. */
  cursorTelemetrySourcePath: string | null
  /** A new recording that still waits for its automatic zooms. */
  awaitsAutoZooms: boolean
  /** The recording's picture holds the pointer itself, so drawing another is off. */
  showCursorOverride: false | null
  /** The recorder could not tell where the pointer was. */
  nativeCaptureUnavailable: boolean
  isNativeCaptureNoticeOpen: boolean
  /** The selected text that gets the keyboard as soon as its field is there, and what has been typed until then. */
  textToWrite: TextToWrite | null
  /** The settings that stand beside the preview. */
  activeSection: PanelSection
  autoApplyFreshRecordingAutoZooms: boolean
}

export const playedTimelineOf = ({ document, durationSec }: Pick<SessionState, 'document' | 'durationSec'>) =>
  playedTimeline(document.clipRegions, durationSec * 1000)

export const voicesOf = ({ isNarrationMuted, document: { avatar } }: Pick<SessionState, 'isNarrationMuted' | 'document'>): Voices => ({ isNarrationMuted, avatar })

/** Of a recording that has just been opened little is known yet. */
const justOpened = () => ({
  loadError: null, durationSec: 0, videoSize: null, isPreviewReady: false, isNarrationMuted: false, narrationPreviewMuted: false, avatarClips: [],
  cardClipLengthsMs: {}, arriving: [], sourceAudioTracks: [], areZoomsMuted: false, cursorTelemetry: [], cursorTelemetrySourcePath: null,
  awaitsAutoZooms: false,
} satisfies Partial<SessionState>)

const isEdit = (result: Edit | EditorDocument): result is Edit => 'document' in result

const sectionAfter = (shown: PanelSection, before: EditorDocument, after: EditorDocument) =>
  after.selection === before.selection ? shown : sectionForSelection(after.selection, shown)

/** The editor's one store. Views subscribe to single values; every user action is one commit. */
export class EditorSession {
  readonly store: StoreApi<SessionState>
  /** Automated runs leave the user's preferences alone. */
  readonly keepsPreferences: boolean
  /** What the user is doing now, with the history as it has left it. */
  private action: { history: EditHistory | null } | null = null
  /** The states that are being written, each with what the application has completed in it since. */
  private readonly beingWritten = new Map<StoredEditorState, StoredEditorState>()

  constructor(options: { keepsPreferences?: boolean } = {}) {
    this.keepsPreferences = options.keepsPreferences ?? true
    const preferences = loadEditorPreferences()
    const document = openDocument(normalizeEditorState(preferences))
    this.store = createStore<SessionState>(() => ({
      ...justOpened(),
      document,
      opened: document,
      history: emptyEditHistory,
      tracking: trackingOf([]),
      work: null,
      openings: 0,
      projectPath: null,
      videoUrl: null,
      saved: null,
      loading: true,
      isSwitching: false,
      showCursorOverride: null,
      nativeCaptureUnavailable: false,
      isNativeCaptureNoticeOpen: false,
      textToWrite: null,
      activeSection: 'wrenlow',
      autoApplyFreshRecordingAutoZooms: preferences.autoApplyFreshRecordingAutoZooms,
    }))
  }

  get state(): SessionState {
    return this.store.getState()
  }

  /** What plays of the opened recording, in the preview as in the film. */
  get played(): PlayedTimeline {
    return playedTimelineOf(this.state)
  }

  private fit(document: EditorDocument, tracking = this.state.tracking, durationSec = this.state.durationSec) {
    return fitToRecording(document, tracking, durationSec * 1000, cardLengthsOf(this.state).outroMs)
  }

  /** The user presses a key or the pointer. However often a drag changes the document, it is one step to take back. */
  startAction(): void {
    this.action = { history: null }
  }

  /** Asks for something that takes its time, such as a file. Once another recording is open, the answer is dropped. */
  async ifStillOpen<Answer, Result>(ask: () => Promise<Answer>, then: (answer: Answer) => Result): Promise<Awaited<Result> | undefined> {
    const { openings } = this.state
    const answer = await ask()
    return this.state.openings === openings ? await then(answer) : undefined
  }

  /** Runs one user action: the operation, the repairs it makes necessary, one step of the history. */
  commit(operation: Operation): void {
    const { document, history, isSwitching, awaitsAutoZooms, activeSection } = this.state
    if (isSwitching) return
    const result = operation(document)
    const changed = isEdit(result) ? result.document : result
    if (changed === document) return
    const fitted = this.fit(changed)
    const goesOn = this.action?.history === history
    const recorded = (goesOn ? extendEdit : recordEdit)(history, document, fitted.document)
    if (this.action && recorded !== history) this.action.history = recorded
    this.store.setState({
      ...fitted,
      history: recorded,
      // The first zoom ends the wait, whoever placed it.
      awaitsAutoZooms: awaitsAutoZooms && fitted.document.zoomRegions.length === 0,
      activeSection: sectionAfter(activeSection, document, fitted.document),
    })
    if (isEdit(result) && result.logged && !goesOn) recordEditorAction(result.logged.action, result.logged.details)
  }

  /** Runs a press on something: its settings come back also when it has been selected all along. */
  select(operation: Operation): void {
    this.commit(operation)
    this.store.setState(({ document, activeSection }) => ({ activeSection: sectionForSelection(document.selection, activeSection) }))
  }

  /** Opens settings. What was selected has its own, and lets go; a clip stays, as "Effects" sets its look. */
  show(section: PanelSection): void {
    if (this.state.document.selection?.kind !== 'clip') this.commit(clearSelection)
    this.store.setState({ activeSection: section })
  }

  /** Selects an annotation; a text gets the keyboard, with its words selected, and one that was only clicked with its first letter. */
  write(id: string, isOnlyClicked = false): void {
    this.select((document) => selectRegion(document, 'annotation', id))
    const isText = this.state.document.annotationRegions.some((annotation) => annotation.id === id && annotation.type === 'text')
    this.store.setState({ textToWrite: isText ? { id, typed: '', isOnlyClicked } : null })
  }

  /**
   * Completes what was opened, as the application does by itself. Undo leaves it alone, and nobody is asked whether to save
   * it. Answers what the operation has said of the document.
   */
  complete<Result extends Edit>(operation: (document: EditorDocument) => Result): Result {
    const { document, work, awaitsAutoZooms } = this.state
    const result = operation(document)
    if (result.document === document) return result
    if (work) work.isStored = false
    this.store.setState({
      ...this.completed(result.document, (before) => operation(before).document),
      awaitsAutoZooms: awaitsAutoZooms && result.document.zoomRegions.length === 0,
    })
    return result
  }

  /** A change that is not the user's doing is part of every step of the history, and of what counts as saved. */
  private completed(changed: EditorDocument, change: (document: EditorDocument) => EditorDocument): Pick<SessionState, 'document' | 'history' | 'saved'> {
    const { document, history, saved } = this.state
    const completed = rewriteHistory(history, document, change)
    if (this.action?.history === history) this.action.history = completed
    const shown = storedStateOf(document)
    const complete = (state: StoredEditorState) => storedStateOf(isSameState(state, shown) ? changed : change({ ...document, ...state }))
    if (changed !== document) for (const [written, state] of this.beingWritten) this.beingWritten.set(written, complete(state))
    return { document: changed, history: completed, saved: saved && complete(saved) }
  }

  /** Changes settings, which undo does not cover; the lasting ones become the user's preferences. */
  change(settings: Partial<EditorState>): void {
    if (this.state.isSwitching) return
    const { document, history } = this.cropped(settings.cropRegion)
    this.store.setState({ history, document: edit(document, settings) })
    if (this.keepsPreferences) saveEditorPreferencesSoon(settings as Partial<EditorPreferences>)
  }

  /** A crop is no step of the history, so the zooms of all its steps keep their places. */
  private cropped(cropRegion?: CropRegion): Pick<SessionState, 'document' | 'history'> {
    const { document, history } = this.state
    if (!cropRegion || deepEqual(cropRegion, document.cropRegion)) return { document, history }
    const change = (before: EditorDocument) => keepZoomPlaces(before, document.cropRegion, cropRegion)
    const changed = rewriteHistory(history, document, change)
    if (this.action?.history === history) this.action.history = changed
    return { document: change(document), history: changed }
  }

  /** A recording that could not follow the pointer has none to draw: then the user is told why. */
  setShowCursor(showCursor: boolean): void {
    if (showCursor && this.state.nativeCaptureUnavailable) return this.store.setState({ isNativeCaptureNoticeOpen: true })
    this.store.setState({ showCursorOverride: null })
    this.change({ showCursor })
  }

  toggleZooms(): void {
    this.mute({ areZoomsMuted: !this.state.areZoomsMuted })
  }

  toggleNarration(): void {
    this.mute({ isNarrationMuted: !this.state.isNarrationMuted })
  }

  private mute(change: Partial<MutedTracks>): void {
    this.store.setState(change)
    const { work } = this.state
    if (work) keepMutedTracks(work.sourcePath, this.state)
  }

  setAutoApplyFreshRecordingAutoZooms(apply: boolean): void {
    this.store.setState((state) => ({ autoApplyFreshRecordingAutoZooms: apply, awaitsAutoZooms: apply && state.awaitsAutoZooms }))
    if (this.keepsPreferences) saveEditorPreferencesSoon({ autoApplyFreshRecordingAutoZooms: apply })
  }

  undo(): void {
    this.step(undoEdit)
  }

  redo(): void {
    this.step(redoEdit)
  }

  private step(move: typeof undoEdit): void {
    const { history, document, isSwitching, activeSection } = this.state
    if (isSwitching) return
    const moved = move(history, document)
    if (moved.history === history) return
    // The trims follow the clips; nothing of this is a step of its own.
    const fitted = this.fit(moved.document)
    this.store.setState({ history: moved.history, ...fitted, activeSection: sectionAfter(activeSection, document, fitted.document) })
  }

  /** Shows another recording or project, as a whole and with an empty history. */
  open(content: OpenedContent): void {
    const { work, videoUrl, state, avatar, awaitsAutoZooms = false, arriving = [] } = content
    const document = openDocument(state, avatar)
    this.store.setState({
      ...justOpened(),
      ...readMutedTracks(work.sourcePath),
      document,
      opened: document,
      activeSection: sectionForSelection(null, this.state.activeSection),
      history: emptyEditHistory,
      tracking: trackingOf(state.clipRegions),
      work,
      openings: this.state.openings + 1,
      projectPath: work.projectPath,
      videoUrl,
      saved: storedStateOf(document),
      arriving,
      awaitsAutoZooms,
      avatarClips: avatar?.avatarClips ?? [],
    })
    // The next recording starts with the look of this project.
    if (this.keepsPreferences && work.isStored) saveEditorPreferencesSoon(state as Partial<EditorPreferences>)
  }

  /** The preview may report the length more than once, growing; the first clips come from it. Some files name none at first. */
  setDuration(durationSec: number): void {
    if (!(durationSec > 0 && durationSec < Infinity) || durationSec === this.state.durationSec) return
    const { document, tracking } = this.state
    const fit = (before: EditorDocument) => this.fit(before, tracking, durationSec)
    const fitted = fit(document)
    this.store.setState({ durationSec, tracking: fitted.tracking, ...this.completed(fitted.document, (before) => fit(before).document) })
  }

  /** The recording turned out to have these tracks of its own. */
  setSourceAudioTracks(sourceAudioTracks: readonly SourceAudioFile[]): void {
    const list = (before: EditorDocument) => listSourceAudioTracks(before, sourceAudioTracks.map(({ id }) => id))
    this.store.setState({ sourceAudioTracks, ...this.completed(list(this.state.document), list) })
  }

  /** Changes how the avatar stands and sounds, which undo does not cover. */
  placeAvatar(placing: Partial<AvatarPlacing>): void {
    this.store.setState(({ document }) => ({ document: edit(document, { avatar: patched<AvatarOverlay>(document.avatar, placing) }) }))
  }

  setNarrationMuted(isNarrationMuted: boolean): void {
    this.mute({ isNarrationMuted })
  }

  /** The size of the picture is known as soon as there is one. */
  setPreviewReady(isPreviewReady: boolean, video?: { videoWidth: number; videoHeight: number } | null): void {
    const size = video && video.videoWidth > 0 ? { videoSize: { width: video.videoWidth, height: video.videoHeight } } : {}
    this.store.setState({ isPreviewReady, ...size })
  }

  applySessionFlags(flags: Pick<RecordingSession, 'hideOverlayCursorByDefault' | 'nativeCaptureUnavailable'> | null | undefined): void {
    const nativeCaptureUnavailable = flags?.nativeCaptureUnavailable === true
    this.store.setState({
      showCursorOverride: flags?.hideOverlayCursorByDefault === true ? false : null,
      nativeCaptureUnavailable,
      isNativeCaptureNoticeOpen: nativeCaptureUnavailable,
    })
  }

  /** Runs a save of the given state. What completes the document meanwhile is not the user's doing in that state either. */
  async whileWriting<Result>(written: StoredEditorState, save: () => Promise<Result>): Promise<Result> {
    this.beingWritten.set(written, written)
    return save().finally(() => this.beingWritten.delete(written))
  }

  /** What a save of the given state has written counts as saved while its recording is still open. */
  markSaved(work: OpenedWork, written: StoredEditorState): void {
    const saved = this.beingWritten.get(written) ?? written
    work.isStored = saved === written
    if (this.state.work === work) this.store.setState({ saved, projectPath: work.projectPath })
  }

  hasUnsavedChanges(): boolean {
    const { document, saved } = this.state
    return saved !== null && !isSameState(saved, storedStateOf(document))
  }
}

/** The document's part that goes into a file: without the selection, the recording's avatar and what is tuned only in memory. */
export function storedStateOf(document: EditorDocument): StoredEditorState {
  const { selection: _, avatar: _avatar, avatarRegions: _regions, ...state } = document
  return stripZoomMotionBlurTuning(state)
}

/** Documents share what an edit leaves alone, so nearly every comparison ends at the reference. */
const isSameState = (a: StoredEditorState, b: StoredEditorState) =>
  (Object.keys(b) as (keyof StoredEditorState)[]).every((key) => a[key] === b[key] || deepEqual(a[key], b[key]))
