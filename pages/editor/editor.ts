import { createContext, use } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { createStore } from 'zustand/vanilla'
import { extensionHost } from '../extensions/extension-host'
import { timelineEndMs } from '../model/clip-map'
import { lateSoundsEndMs } from '../model/sound-places'
import { pageObjects } from '../shell/page-objects'
import { followOrderedAvatars } from '../narration/avatar/generate-avatar'
import { Narration } from '../narration/narration'
import { reportNarration } from '../narration/report-narration'
import { followReadyScripts } from '../narration/script/ready-scripts'
import { CaptionMaker } from './captions/caption-maker'
import { EditorExport } from './export/editor-export'
import { exportNotices, silentExport } from './export/export-notices'
import { narrationEditor } from './narration/narration-editor'
import { PresetShelf } from './presets/preset-shelf'
import { reportEditor } from './report/editor-report'
import { followArrivingParts } from './session/arriving-parts'
import { followCardClips } from './session/card-clips'
import { cardLengthsOf } from './session/card-lengths'
import { followAvatar, takeReadyAvatar } from './session/avatar-memory'
import { BackgroundShelf } from './session/background-shelf'
import { CursorTracking } from './session/cursor-tracking'
import { EditorSession, type SessionState } from './session/editor-session'
import { loadInitialEditorContent, takeRecordingSession, type OpeningRequest } from './session/open-content'
import { ProjectLibrary } from './session/saved-projects'
import { ProjectSaver } from './session/project-saver'
import { takeProjectPicture } from './scene/picture-under-playhead'
import { tellExtensionsOfZooms } from './session/zoom-events'
import { PreviewSound } from './sound/preview-sound'
import { shownKeyframes, TimelineView } from '../timeline/timeline-view'
import { rangeBesideCards, wholeRange } from '../timeline/visible-range'
import { forgetFailedWaveforms } from '../timeline/waveform/use-waveform-peaks'
import { isTextField } from './text-field'
import { defaultIntroOutroConfig, type CardBand } from '../model/cards'
import type { EditorDocument } from '../model/editor-document'
import { Transport, type TransportState } from './transport/transport'

/** Everything that lives as long as the editor's window. */
export class Editor {
  readonly session: EditorSession
  readonly saver: ProjectSaver
  readonly library: ProjectLibrary
  readonly tracking: CursorTracking
  readonly transport: Transport
  readonly timeline = new TimelineView()
  readonly sound: PreviewSound
  readonly presets: PresetShelf
  readonly backgrounds: BackgroundShelf
  readonly captions: CaptionMaker
  readonly filmExport: EditorExport
  readonly narration: Narration
  /** Where the cards are designed: at which tab it is open, and for which opened recording. */
  readonly cardStudio = createStore<{ tab: CardBand; openings: number | null }>(() => ({ tab: 'intro', openings: null }))
  private readonly request: OpeningRequest
  private isLoaded = false

  constructor(request: OpeningRequest) {
    this.request = request
    this.session = new EditorSession({ keepsPreferences: !this.isUnattended })
    this.presets = new PresetShelf(this.session)
    this.backgrounds = new BackgroundShelf(this.session)
    this.captions = new CaptionMaker(this.session)
    this.transport = new Transport(this.session)
    this.transport.marks = () => this.keyframes.map(({ time }) => time)
    this.filmExport = new EditorExport(this.session, this.transport, request.automated ? silentExport : exportNotices)
    this.sound = new PreviewSound(this.session, this.transport)
    this.narration = new Narration(narrationEditor(this.session, this.transport))
    this.saver = new ProjectSaver(this.session, () => takeProjectPicture(this.session, this.transport))
    this.library = new ProjectLibrary(this.session, this.saver)
    // Written at once: a window closed a moment later would leave a recording that never gets its zooms.
    this.tracking = new CursorTracking(this.session, () => void this.saver.flush())
  }

  /** Opened by a script or a developer's setting: nothing of the user's is written by itself. */
  get isUnattended(): boolean {
    return this.request.automated || this.request.videoPath !== null
  }

  /** Where the timeline has marks now. */
  private get keyframes() {
    return shownKeyframes(this.timeline.state.keyframes, this.session.state.document.clipRegions)
  }

  openCardStudio(tab: CardBand): void {
    this.transport.pause()
    this.cardStudio.setState({ tab, openings: this.session.state.openings })
  }

  /** Loads the window's content the first time. Answers how to end everything that it has started. */
  start(): () => void {
    const host = pageObjects.appApi
    const ends = [
      this.followActions(),
      this.guideTimeline(),
      this.tracking.start(),
      this.sound.start(),
      this.captions.start(),
      this.backgrounds.start(),
      this.filmExport.follow(),
      this.isUnattended ? () => {} : this.saver.start(),
      followArrivingParts(this.session),
      followAvatar(this.session),
      this.followNarration(),
      followCardClips(this.session),
      tellExtensionsOfZooms(this.session),
      this.transport.start(),
      reportEditor(this),
      host?.onRecordingSessionChanged((recording) => takeRecordingSession(this.session, recording)),
    ]
    void this.library.refresh()
    void extensionHost.autoActivateBuiltins()
    if (!this.isLoaded) void loadInitialEditorContent(this.session, this.request)
    this.isLoaded = true
    return () => ends.forEach((end) => end?.())
  }

  /** Each recording has its own narration. Agents that work on it have the user see what they do. */
  private followNarration(): () => void {
    const follow = ({ work }: SessionState) => this.narration.open(work?.sourcePath ?? null)
    follow(this.session.state)
    this.narration.onAvatarReady = (avatar) => takeReadyAvatar(this.session, avatar)
    const stops = [
      this.session.store.subscribe(follow),
      followReadyScripts(this.narration),
      followOrderedAvatars(this.narration),
      reportNarration(this.narration),
      pageObjects.wrenlow?.onOpenWrenlowPanel(() => {
        // What an agent does there is an action of its own.
        this.session.startAction()
        this.session.show('wrenlow')
      }),
    ]
    return () => stops.forEach((stop) => stop?.())
  }

  /**
   * Each recording begins with the whole of its timeline in view. Some name their length little by little. And what is
   * selected last is what goes when Delete is pressed.
   */
  private guideTimeline(): () => void {
    const lengthsOf = (state: SessionState) => {
      const { introMs, outroMs } = cardLengthsOf(state)
      const { clipRegions, audioRegions } = state.document
      const endMs = timelineEndMs(clipRegions, state.durationSec * 1000)
      return { leadInMs: introMs, totalMs: introMs + Math.max(endMs + outroMs, lateSoundsEndMs(audioRegions, endMs)) }
    }
    return this.session.store.subscribe((state, before) => {
      if (state.document.selection && state.document.selection !== before.document.selection) this.timeline.selectKeyframe(null)
      // A mark whose picture has been cut out is not there to be deleted.
      if (this.keyframes.every(({ id }) => id !== this.timeline.state.selectedKeyframeId)) this.timeline.selectKeyframe(null)
      if (state.openings !== before.openings) {
        this.timeline.reset()
        forgetFailedWaveforms()
      }
      if (state.durationSec !== before.durationSec) {
        const { totalMs } = lengthsOf(state)
        this.timeline.setLength(totalMs, wholeRange(totalMs))
      } else if (state.document.introOutro !== before.document.introOutro || state.cardClipLengthsMs !== before.cardClipLengthsMs) {
        const lengths = lengthsOf(state)
        this.timeline.setLength(lengths.totalMs, rangeBesideCards(this.timeline.state.range, lengthsOf(before), lengths))
      } else if (state.document.clipRegions !== before.document.clipRegions || state.document.audioRegions !== before.document.audioRegions) {
        this.timeline.setLength(lengthsOf(state).totalMs)
      }
    })
  }

  private followActions(): () => void {
    const heard = new AbortController()
    let typedInto: EventTarget | null = null
    const follow = (event: Event) => {
      // A held key is one action, as a drag is.
      if (event instanceof KeyboardEvent && event.repeat) return
      const { type, target } = event
      const field = type === 'keydown' && target instanceof Element && isTextField(target) ? target : null
      // What is typed in one go is one step: letter by letter it would push everything before it out of the history.
      if (!field || field !== typedInto) this.session.startAction()
      typedInto = field
    }
    for (const event of ['pointerdown', 'click', 'keydown']) window.addEventListener(event, follow, { capture: true, signal: heard.signal })
    return () => heard.abort()
  }
}

export const EditorContext = createContext<Editor | null>(null)

export function useEditor(): Editor {
  const editor = use(EditorContext)
  if (!editor) throw new Error('useEditor must be used within the editor window')
  return editor
}

export const useSession = <Value>(select: (state: SessionState) => Value): Value => useStore(useEditor().session.store, select)

const documentBesideCards = ({ document }: SessionState) => ({ ...document, introOutro: defaultIntroOutroConfig })

/** What the views beside the cards' own show. Whoever designs a card has none of them drawn anew. */
export const useDocumentBesideCards = (): EditorDocument => useSession(useShallow(documentBesideCards))

export const useTransport = <Value>(select: (state: TransportState) => Value): Value => useStore(useEditor().transport.store, select)
