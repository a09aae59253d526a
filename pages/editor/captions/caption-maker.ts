import { toast } from 'sonner'
import { createStore } from 'zustand/vanilla'
import type { WhisperModelProgress } from '../../../bridge/caption-records'
import { errorText } from '../../../bridge/error-text'
import { normalizeCaptionCues } from '../../model/captions'
import { edit } from '../../model/editor-document'
import type { EditorState } from '../../model/editor-state'
import { loadEditorPreferences, saveEditorPreferencesSoon } from '../../shell/editor-preferences'
import { pageObjects } from '../../shell/page-objects'
import type { EditorSession } from '../session/editor-session'
import { announceRecording } from '../session/open-content'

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
      host?.onAutoCaptionsProgress((heardPercent) => this.store.setState({ heardPercent })),
    ]
    void host?.getWhisperSmallModelStatus().then(({ success, exists, path, isLoading }) => {
      // A window that has closed since has asked for it.
      if (isLoading && !this.state.modelPath) return this.downloadModel()
      if (success) this.takeDownload(exists ? { status: 'downloaded', progress: 100, path } : { status: 'idle', progress: 0, path: null })
    }).catch(() => {})
    return () => stops.forEach((stop) => stop?.())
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
      if (answer.canceled) return
      if (!answer.success || !answer.cues) return void toast.error(answer.message ?? 'Failed to generate captions', { description: answer.error })
      // What another recording says is no use to the one that is open now.
      if (this.session.state.work?.sourcePath !== work.sourcePath) return
      const { autoCaptionSettings } = this.session.state.document
      this.replace({ autoCaptions: normalizeCaptionCues(answer.cues), autoCaptionSettings: { ...autoCaptionSettings, enabled: true } })
      toast.success(answer.message ?? `Generated ${answer.cues.length} captions`)
    } catch (error) {
      toast.error(errorText(error))
    } finally {
      this.store.setState({ isGenerating: false, heardPercent: null })
    }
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
