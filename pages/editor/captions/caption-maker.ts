import { toast } from 'sonner'
import { createStore } from 'zustand/vanilla'
import type { CaptionsResult, WhisperModelProgress } from '../../../bridge/caption-records'
import { errorText } from '../../../bridge/error-text'
import { normalizeCaptionCues } from '../../model/captions'
import { edit } from '../../model/editor-document'
import type { EditorState } from '../../model/editor-state'
import { isRecord } from '../../model/values'
import { loadEditorPreferences, saveEditorPreferencesSoon } from '../../shell/editor-preferences'
import { pageObjects } from '../../shell/page-objects'
import { readRecordingNote, writeRecordingNote } from '../../shell/recording-notes'
import type { EditorSession } from '../session/editor-session'
import { announceRecording } from '../session/open-content'

const NARRATION_IS_NOT_HEARD = "Nobody speaks in the recording itself. Captions are made from its own sound: the narration that was added to it is not listened to."

export interface CaptionMakerState {
  /** The model in use: one that the application has loaded, or the user's own. */
  modelPath: string | null
  downloadedPath: string | null
  download: WhisperModelProgress['status']
  downloadPercent: number
  isGenerating: boolean
  /** How much of the speech has been heard; null until the speech program says. */
  heardPercent: number | null
}

/** Has the opened recording's speech made into captions, and keeps the model that this needs. */
export class CaptionMaker {
  readonly store = createStore<CaptionMakerState>(() => {
    const { whisperModelPath } = loadEditorPreferences()
    return {
      modelPath: whisperModelPath, downloadedPath: null, download: whisperModelPath ? 'downloaded' : 'idle', downloadPercent: 0,
      isGenerating: false, heardPercent: null,
    }
  })
  private readonly session: EditorSession

  constructor(session: EditorSession) {
    this.session = session
  }

  private get state(): CaptionMakerState {
    return this.store.getState()
  }

  start(): () => void {
    const host = pageObjects.appApi
    const stops = [
      host?.onWhisperSmallModelDownloadProgress((progress) => this.takeDownload(progress)),
      // A window that has closed since may have asked for them.
      host?.onAutoCaptionsProgress((heardPercent) => this.store.setState({ heardPercent, isGenerating: true })),
      // A recording that a script opens stays as it is.
      this.session.keepsPreferences ? this.followRecordings() : null,
    ]
    void host?.getWhisperSmallModelStatus().then(({ success, exists, path, isLoading }) => {
      // A window that has closed since has asked for it.
      if (isLoading && !this.state.modelPath) return this.downloadModel()
      if (success) this.takeDownload(exists ? { status: 'downloaded', progress: 100, path } : { status: 'idle', progress: 0, path: null })
    }).catch(() => {})
    return () => stops.forEach((stop) => stop?.())
  }

  private followRecordings(): () => void {
    void this.resume()
    return this.session.store.subscribe(({ openings, isSwitching }, before) => {
      if (openings !== before.openings || (before.isSwitching && !isSwitching)) void this.resume()
    })
  }

  /** Takes the captions that were asked for when the opened recording was open before. */
  private async resume(): Promise<void> {
    const path = this.session.state.work?.sourcePath
    if (!path || this.state.isGenerating) return
    const kept = readRecordingNote(path, 'newCaptions')
    if (isRecord(kept)) {
      writeRecordingNote(path, 'newCaptions', null)
      return this.take(path, kept as CaptionsResult)
    }
    const answer = await pageObjects.appApi?.resumeAutoCaptions?.(path).catch(() => null)
    if (!answer) return
    this.store.setState({ isGenerating: false, heardPercent: null })
    this.take(path, answer)
  }

  private takeDownload({ status, progress, path }: WhisperModelProgress): void {
    this.store.setState({ download: status, downloadPercent: progress })
    if (status === 'downloaded') {
      this.store.setState({ downloadedPath: path })
      if (!this.state.modelPath) this.useModel(path)
    }
    if (status !== 'idle') return
    // The model that was loaded is gone, whoever took it away.
    const { modelPath, downloadedPath } = this.state
    this.store.setState({ downloadedPath: null })
    if (modelPath && modelPath === downloadedPath) this.useModel(null)
  }

  private useModel(modelPath: string | null): void {
    this.store.setState({ modelPath })
    saveEditorPreferencesSoon({ whisperModelPath: modelPath })
  }

  async pickModel(): Promise<void> {
    const picked = await pageObjects.appApi?.openWhisperModelPicker()
    if (!picked?.success || !picked.path) return
    this.useModel(picked.path)
    toast.success('Whisper model selected')
  }

  async downloadModel(): Promise<void> {
    if (this.state.download === 'downloading') return
    this.store.setState({ download: 'downloading', downloadPercent: 0 })
    const answer = await pageObjects.appApi?.downloadWhisperSmallModel()
    if (answer?.success && answer.path) return this.useModel(answer.path)
    this.store.setState({ download: 'error' })
    toast.error('Failed to download Whisper small model', { description: answer?.error })
  }

  async deleteModel(): Promise<void> {
    const { downloadedPath, modelPath } = this.state
    const answer = await pageObjects.appApi?.deleteWhisperSmallModel()
    this.store.setState({ download: 'idle', downloadPercent: 0 })
    if (!answer?.success) return void toast.error('Failed to delete Whisper small model', { description: answer?.error })
    this.store.setState({ downloadedPath: null })
    if (modelPath === downloadedPath) this.useModel(null)
    toast.success('Whisper small model deleted')
  }

  /** Lets go of the user's own file, which stays where it is. */
  clearModel(): void {
    this.useModel(this.state.downloadedPath)
  }

  async generate(): Promise<void> {
    const { work, document } = this.session.state
    const { modelPath, isGenerating } = this.state
    if (isGenerating) return
    if (!work) return void toast.error('No source video is loaded')
    if (!modelPath) return void toast.error('Select a Whisper model or download the small model first')
    this.store.setState({ isGenerating: true, heardPercent: null })
    try {
      // The host may know of other footage, or work on another recording by now.
      await announceRecording(work.sourcePath, document.webcam, work.projectPath)
      const answer = await pageObjects.appApi!.generateAutoCaptions({
        videoPath: work.sourcePath,
        whisperExecutablePath: loadEditorPreferences().whisperExecutablePath ?? undefined,
        whisperModelPath: modelPath,
        language: document.autoCaptionSettings.language,
      })
      this.take(work.sourcePath, answer)
    } catch (error) {
      toast.error(errorText(error))
    } finally {
      this.store.setState({ isGenerating: false, heardPercent: null })
    }
  }

  /** Captions wait for the recording that says them, where another one is open by now. */
  private take(recordingPath: string, answer: CaptionsResult): void {
    if (answer.canceled) return
    const { work, isSwitching, document: { autoCaptionSettings, audioRegions } } = this.session.state
    const isOpen = work?.sourcePath === recordingPath
    if (!answer.success || !answer.cues) {
      const isNarrated = isOpen && audioRegions.some(({ isNarration }) => isNarration)
      const description = answer.hasNoSpeech && isNarrated ? NARRATION_IS_NOT_HEARD : answer.error
      return void toast.error(answer.message ?? 'Failed to generate captions', { description })
    }
    if (!isOpen || isSwitching) return writeRecordingNote(recordingPath, 'newCaptions', answer)
    this.replace({ autoCaptions: normalizeCaptionCues(answer.cues), autoCaptionSettings: { ...autoCaptionSettings, enabled: true } })
    toast.success(answer.message ?? `Generated ${answer.cues.length} captions`)
  }

  async cancel(): Promise<void> {
    await pageObjects.appApi?.cancelAutoCaptions()
  }

  clear(): void {
    const { autoCaptionSettings } = this.session.state.document
    this.replace({ autoCaptions: [], autoCaptionSettings: { ...autoCaptionSettings, enabled: false } })
  }

  /** A step of its own, however the hand is just dragging: undoing what came before must not take the captions along. */
  private replace(captions: Pick<EditorState, 'autoCaptions' | 'autoCaptionSettings'>): void {
    this.session.startAction()
    this.session.commit((document) => edit(document, captions))
    this.session.startAction()
  }
}
