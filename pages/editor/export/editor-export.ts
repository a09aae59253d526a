// The export behind the editor's button: rendered, saved, and kept when it could not be saved. What may follow on what
// stands in export-stage.ts.

import { createStore } from 'zustand/vanilla'
import { errorText, failureText } from '../../../bridge/error-text'
import type { FinalizeExportRequest } from '../../../bridge/export-records'
import { stageCardFrames, type FilmFormat, type StagedCards } from '../../cards/card-clips'
import type { ExportMetrics } from '../../export/export-metrics'
import type { ExportProgress } from '../../export/export-progress'
import { withoutTheirEnd } from '../../export/missing-media'
import { extensionHost } from '../../extensions/extension-host'
import { cardsInFilm, type IntroOutroConfig } from '../../model/cards'
import { hasClipLooks } from '../../model/clip-tracks'
import { deepEqual } from '../../model/deep-equal'
import type { EditorDocument } from '../../model/editor-document'
import type { StoredEditorState } from '../../model/project-file'
import type { SceneProject } from '../../render/scene/scene'
import { recordEditorAction } from '../../shell/action-log'
import { isAgentActing } from '../../shell/agent-acting'
import { pageObjects } from '../../shell/page-objects'
import { nameForFile, nameInHeader } from '../projects/project-name'
import { storedStateOf, type EditorSession, type OpenedWork, type SessionState } from '../session/editor-session'
import type { Transport } from '../transport/transport'
import { takeExportContent } from './export-content'
import { createExport, isEarlierExport, type ExportChoice, type ExportContent, type ExportJob } from './export-job'
import type { ExportNotices } from './export-notices'
import { isRunning, nextStage, type ExportEvent, type ExportStage } from './export-stage'
import type { FilmLacks } from './film-lacks'

/** A finished film in a temporary folder of the host. */
interface FinishedFilm {
  tempPath: string
  missingMedia: readonly string[]
  withoutAvatar: FilmLacks['withoutAvatar']
  isWithoutSoftness: boolean
  /** A GIF has none. */
  introOutro: IntroOutroConfig | null
  format: FilmFormat
}

/** What stood in the editor when the film was asked for. */
interface FilmedContent {
  /** Its name may change until the film is saved. */
  work: OpenedWork | null
  /** With what is kept beside it. */
  project: StoredEditorState & Pick<EditorDocument, 'avatar' | 'avatarRegions'> & Pick<SessionState, 'isNarrationMuted' | 'areZoomsMuted' | 'showCursorOverride'>
}

export interface EditorExportState extends FilmLacks {
  stage: ExportStage
  /** What was asked for. */
  choice: ExportChoice | null
  /** By its number among the session's openings. */
  filmedOpening: number | null
  /** The last report of the run, also after its end. */
  progress: ExportProgress | null
  isOpen: boolean
  /** Why the last step failed or was put off. */
  error: string
  savedPath: string
  /** Whose film still waits to be saved, where another project is open now. */
  earlierProject: string
  /** The film that is being saved is on its way to where the user wants it. */
  isPlaced: boolean
  /** It has some. */
  hasCards: boolean
  /** How much of them is drawn, from 0 to 1. */
  drawnCards: number
}

export interface ExportOptions {
  outputPath?: string | null
  onProgress?: (progress: ExportProgress) => void
}

export interface ExportOutcome {
  phase: 'export' | 'save' | 'saved' | 'exception'
  error?: string
  outputPath?: string
  metrics?: ExportMetrics
  elapsedMs: number
}

const saveCanceledText = 'Save dialog canceled. Click Save Again to save without re-rendering.'

const nothingYet = {
  choice: null, filmedOpening: null, progress: null, isOpen: false, error: '', savedPath: '', earlierProject: '', isPlaced: false, hasCards: false, drawnCards: 0,
  missingMedia: [], leftOutCards: [], withoutAvatar: null, isWithoutSoftness: false,
}

function whyWithoutAvatar({ avatar }: Pick<SceneProject, 'avatar'>, isEarlier: boolean): FilmLacks['withoutAvatar'] {
  if (!avatar?.enabled) return null
  if (isEarlier) return 'format'
  return avatar.sourcePath === null ? 'clip' : null
}

const discardTemp = (tempPath: string) => void pageObjects.appApi?.discardExportedTemp(tempPath).catch(() => {})

/** What stands still while frames are drawn for the file. */
type Playing = Pick<Transport, 'plays' | 'play' | 'pause'>

export class EditorExport {
  readonly store = createStore<EditorExportState>(() => ({ stage: 'settings', ...nothingYet }))
  private readonly session: EditorSession
  private readonly transport: Playing
  private readonly notices: ExportNotices
  private filmed: FilmedContent | null = null
  private exporter: ExportJob['exporter'] | null = null
  private film: FinishedFilm | null = null
  /** The film for which the host asks where it goes, or that is on its way there. */
  private withHost: FinishedFilm | null = null
  private drawing: AbortController | null = null
  /** What a run still delivers after its end means nothing to the next one. */
  private run = 0

  /** A part of the recording may still be on its way. */
  private stopWaiting = () => {}

  constructor(session: EditorSession, transport: Playing, notices: ExportNotices) {
    this.session = session
    this.transport = transport
    this.notices = notices
  }

  /** Nothing of an export outlives its window. Answers how to end it before. */
  follow(): () => void {
    const end = () => this.end()
    window.addEventListener('pagehide', end)
    return () => {
      window.removeEventListener('pagehide', end)
      end()
    }
  }

  private get current(): FilmedContent {
    const { work, document, isNarrationMuted, areZoomsMuted, showCursorOverride } = this.session.state
    const { avatar, avatarRegions } = document
    return { work, project: { ...storedStateOf(document), avatar, avatarRegions, isNarrationMuted, areZoomsMuted, showCursorOverride } }
  }

  /** Whether the event meant anything; only then the values belong to the new stage. */
  private send(event: ExportEvent, values: Partial<EditorExportState> = {}): boolean {
    const before = this.store.getState().stage
    const stage = nextStage(before, event)
    if (!stage) return false
    this.store.setState(stage === 'settings' ? { stage, ...nothingYet, ...values } : { stage, ...values })
    if (isRunning(stage) !== isRunning(before)) extensionHost.emitEvent({ type: isRunning(stage) ? 'export:start' : 'export:complete' })
    return true
  }

  /** Tells what became of the last film, as long as the project is as it was filmed. */
  open(): void {
    const { work, project } = this.current
    const { filmed, film } = this
    // Cards are joined to a film as it is saved, which this one still has to be.
    const isSame = work === filmed?.work && deepEqual(project, film ? { ...filmed.project, introOutro: project.introOutro } : filmed.project)
    const name = nameInHeader(filmed?.work ?? null)
    this.send(isSame ? 'open' : 'open-changed')
    this.store.setState({ isOpen: true, earlierProject: name === nameInHeader(work) ? '' : name })
  }

  close(): void {
    this.store.setState({ isOpen: false })
  }

  /** Renders and saves the open project. With `outputPath`, and for an agent, the host doesn't ask where. */
  async start(choice: ExportChoice, options: ExportOptions = {}): Promise<ExportOutcome | null> {
    const content = takeExportContent(this.session)
    if (!content) {
      this.notices.notReady()
      return null
    }
    const { openings } = this.session.state
    const { plays } = this.transport
    this.transport.pause()
    const outcome = await this.make(content, choice, options)
    if (plays && this.session.state.openings === openings) this.transport.play()
    return outcome
  }

  private async make(content: Promise<ExportContent>, choice: ExportChoice, options: ExportOptions): Promise<ExportOutcome | null> {
    if (!this.send('start', { choice, filmedOpening: this.session.state.openings })) return null
    this.notices.begun()
    this.discardFilm()
    this.filmed = this.current
    const run = ++this.run
    const isCurrent = () => this.run === run
    const toDownloads = isAgentActing()
    const startedMs = performance.now()
    const elapsed = () => Math.round(performance.now() - startedMs)
    recordEditorAction('export-start')
    try {
      const gathered = await Promise.race([content, new Promise<null>((resolve) => { this.stopWaiting = () => resolve(null) })])
      if (!gathered || !isCurrent()) return null
      const { document, scene } = gathered
      const isEarlier = isEarlierExport(choice)
      if (isEarlier && hasClipLooks(document.clipRegions, document.clipTransitions)) this.notices.withoutClipLooks()
      const { exporter, size } = await createExport(gathered, choice, (progress) => {
        if (!isCurrent()) return
        options.onProgress?.(progress)
        this.store.setState({ progress })
      })
      if (!isCurrent()) return null
      this.exporter = exporter
      const { success, tempFilePath, error = 'Export failed', missingMedia = [], isWithoutSoftness = false, metrics } = await exporter.export()
      const elapsedMs = elapsed()
      if (!isCurrent()) {
        // Finished in the very moment of the cancel: nobody waits for the file any more.
        if (tempFilePath) discardTemp(tempFilePath)
        return null
      }
      this.exporter = null
      if (!success || !tempFilePath) {
        this.fail(error, error)
        return { phase: 'export', error, metrics, elapsedMs }
      }
      this.film = {
        tempPath: tempFilePath,
        missingMedia,
        withoutAvatar: whyWithoutAvatar(scene, isEarlier),
        isWithoutSoftness,
        introOutro: choice.format === 'gif' ? null : document.introOutro,
        format: { ...size, frameRate: choice.frameRate },
      }
      const { progress } = this.store.getState()
      this.send('done', {
        progress: progress && { ...progress, phase: 'saving', currentFrame: progress.totalFrames, percentage: 100, estimatedTimeRemaining: 0 },
      })
      const { savedPath, error: saveError } = await this.save({ outputPath: options.outputPath, toDownloads })
      if (!isCurrent()) return null
      return savedPath ? { phase: 'saved', outputPath: savedPath, metrics, elapsedMs } : { phase: 'save', error: saveError, metrics, elapsedMs }
    } catch (error) {
      const message = errorText(error) || 'Unknown error'
      if (isCurrent()) this.fail(message, `Export failed: ${message}`)
      return { phase: 'exception', error: message, elapsedMs: elapsed() }
    }
  }

  cancel(): void {
    if (!this.send('cancel')) return
    this.discardFilm()
    this.end()
    this.notices.info('Export canceled')
  }

  /** Saves the finished film without rendering it again. */
  async saveAgain(): Promise<void> {
    if (!this.send('save')) return
    const { work, document: { introOutro } } = this.session.state
    // Whoever has forgotten a card adds it now.
    if (this.film?.introOutro && this.filmed?.work === work) {
      this.film.introOutro = introOutro
      this.filmed = { work, project: { ...this.filmed.project, introOutro } }
    }
    const { savedPath } = await this.save({ toDownloads: isAgentActing() })
    if (savedPath) this.store.setState({ isOpen: true })
  }

  /** Closes the result; a film that was never saved goes. */
  dismiss(): void {
    if (this.send('close')) this.discardFilm()
  }

  /** Ends a run and lets go of a film that waits to be saved, as when the window closes. One that has a place arrives there. */
  end(): void {
    this.run += 1
    this.stopWaiting()
    this.exporter?.cancel()
    this.exporter = null
    if (this.withHost === this.film) this.film = null
    this.discardFilm()
  }

  private async save(place: Pick<FinalizeExportRequest, 'outputPath' | 'toDownloads'>): Promise<{ savedPath?: string; error?: string }> {
    const film = this.film!
    const { tempPath, missingMedia, withoutAvatar, isWithoutSoftness, introOutro, format } = film
    const inFilm = cardsInFilm(introOutro).map((band) => introOutro![band])
    const hasCards = inFilm.length > 0
    this.store.setState({ isPlaced: false, hasCards, drawnCards: 0 })
    const cards = hasCards ? await this.drawCards(introOutro!, format) : null
    const missingEnds = await withoutTheirEnd(inFilm.filter(({ mode }) => mode === 'video').map(({ videoPath }) => videoPath))
    if (this.film !== film) {
      for (const dir of Object.values(cards?.dirs ?? {})) void pageObjects.appApi!.discardIntroOutroFrames(dir).catch(() => {})
      return {}
    }
    this.send('done')
    this.withHost = film
    const fileName = `${nameForFile(this.filmed!.work)}.${this.store.getState().choice!.format}`
    const stopListening = pageObjects.appApi!.onExportPlaced(() => this.store.setState({ isPlaced: this.film === film }))
    const answer = await pageObjects.appApi!.finalizeExportedVideo({ tempPath, fileName, ...place, ...(cards && { introOutro, introOutroFrameDirs: cards.dirs }) })
      .catch((error) => ({ success: false as const, canceled: false, message: undefined, error: errorText(error) }))
    stopListening()
    if (this.withHost === film) this.withHost = null
    // Cancelled or put away while the dialog was open.
    if (this.film !== film) return {}
    if (answer.canceled) {
      this.fail(saveCanceledText)
      this.notices.info('Save canceled. You can save again without re-exporting.')
      return { error: 'Save canceled' }
    }
    if (!answer.success || !answer.path) {
      const error = failureText(answer, `Failed to save ${introOutro ? 'video' : 'GIF'}`)
      this.fail(error, error)
      return { error }
    }
    this.film = null
    recordEditorAction('export-done')
    // Why a card could not be drawn is known here, why it could not be joined the host knows.
    const leftOutCards = (answer.leftOutCards ?? []).map((left) => cards?.leftOut.find(({ card }) => card === left.card) ?? left)
    const lacks = { missingMedia: [...missingMedia, ...missingEnds], leftOutCards, withoutAvatar, isWithoutSoftness }
    this.send('done', { savedPath: answer.path, ...lacks, isOpen: false })
    this.notices.saved(answer.path, lacks)
    return { savedPath: answer.path }
  }

  /** Null when the film was put away meanwhile. */
  private async drawCards(introOutro: IntroOutroConfig, format: FilmFormat): Promise<StagedCards | null> {
    this.drawing = new AbortController()
    const { signal } = this.drawing
    const onProgress = (drawnCards: number) => {
      if (!signal.aborted) this.store.setState({ drawnCards })
    }
    return stageCardFrames(introOutro, format, { signal, onProgress }).catch(() => null)
  }

  private fail(error: string, notice?: string): void {
    recordEditorAction('export-failed', { error })
    this.send('failed', { error, isOpen: true })
    if (notice) this.notices.error(notice)
  }

  private discardFilm(): void {
    this.drawing?.abort()
    if (this.film) discardTemp(this.film.tempPath)
    this.film = null
  }
}
