import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ExportProgress } from '../../export/export-progress'
import type { ExportMetrics } from '../../export/export-metrics'
import type { VideoExporter } from '../../export/video-exporter'
import { recordEditorAction } from '../../shell/action-log'
import { createMp4Export, type ExportChoice, type ExportContent } from './export-job'

/** A finished file that the user has not put anywhere yet. */
interface PendingSave {
  tempPath: string
  fileName: string
  missingMedia: readonly string[]
}

export type ExportStage =
  | { kind: 'settings' }
  | { kind: 'running' }
  /** `canSaveAgain`: the video is finished, only saving it failed or was put off. */
  | { kind: 'failed'; error: string; canSaveAgain: boolean }
  | { kind: 'saved'; path: string; missingMedia: readonly string[] }

export interface ExportRunState {
  stage: ExportStage
  /** The last report of the run, also after its end. */
  progress: ExportProgress | null
  isOpen: boolean
}

export interface ExportNotices {
  info(text: string): void
  /** Long texts: the first line is the title. */
  error(text: string): void
  saved(path: string, missingMedia: readonly string[]): void
}

export interface ExportOutcome {
  phase: 'export' | 'save' | 'saved' | 'exception'
  error?: string
  outputPath?: string
  metrics?: ExportMetrics
  elapsedMs: number
}

const saveCanceledText = 'Save dialog canceled. Click Save Again to save without re-rendering.'

const idle: ExportRunState = { stage: { kind: 'settings' }, progress: null, isOpen: false }

const discardTemp = (tempPath: string) => void window.appApi?.discardExportedTemp(tempPath).catch(() => {})

/** One export at a time: runs it, saves it, and keeps what could not be saved. */
export class ExportRun {
  readonly store: StoreApi<ExportRunState> = createStore(() => idle)
  readonly #notices: ExportNotices
  #pending: PendingSave | null = null
  #isSaving = false
  #exporter: VideoExporter | null = null
  /** The end of a cancelled run must not touch the one that was started after it. */
  #current: symbol | null = null

  constructor(notices: ExportNotices) {
    this.#notices = notices
  }

  /** A failure that was seen once is over; a video that waits to be saved still waits. */
  open(): void {
    const { stage } = this.store.getState()
    const isOver = stage.kind === 'failed' && !stage.canSaveAgain
    this.store.setState({ ...(isOver ? idle : {}), isOpen: true })
  }

  close(): void {
    this.store.setState({ isOpen: false })
  }

  /** Renders and saves. With `outputPath` the host doesn't ask where. */
  async start(
    content: ExportContent,
    choice: ExportChoice,
    options: { outputPath?: string | null; onProgress?: (progress: ExportProgress) => void } = {},
  ): Promise<ExportOutcome | null> {
    if (this.#current) return null
    const run = Symbol('export')
    this.#current = run
    const isCurrent = () => this.#current === run
    const startedMs = performance.now()
    const elapsed = () => Math.round(performance.now() - startedMs)
    recordEditorAction('export-start')
    this.#discardPending()
    this.store.setState({ stage: { kind: 'running' }, progress: null })
    try {
      const exporter = await createMp4Export(content, choice, (progress) => {
        if (!isCurrent()) return
        options.onProgress?.(progress)
        this.store.setState({ progress })
      })
      if (!isCurrent()) return null
      this.#exporter = exporter
      const { success, tempFilePath, error = 'Export failed', missingMedia = [], metrics } = await exporter.export()
      const elapsedMs = elapsed()
      if (!isCurrent()) {
        // Finished in the very moment of the cancel: nobody waits for the file any more.
        if (tempFilePath) discardTemp(tempFilePath)
        return null
      }
      if (!success || !tempFilePath) {
        this.#fail(error)
        return { phase: 'export', error, metrics, elapsedMs }
      }
      this.#pending = { tempPath: tempFilePath, fileName: `export-${Date.now()}.mp4`, missingMedia }
      const { progress } = this.store.getState()
      if (progress) this.store.setState({ progress: { ...progress, phase: 'saving', currentFrame: progress.totalFrames, percentage: 100, estimatedTimeRemaining: 0 } })
      const saved = await this.#savePending(options.outputPath ?? null)
      if (!isCurrent()) return null
      return saved.path ? { phase: 'saved', outputPath: saved.path, metrics, elapsedMs } : { phase: 'save', error: saved.error, metrics, elapsedMs }
    } catch (error) {
      const message = error instanceof Error ? error.message : 'Unknown error'
      if (isCurrent()) this.#fail(`Export failed: ${message}`)
      return { phase: 'exception', error: message, elapsedMs: elapsed() }
    } finally {
      if (isCurrent()) {
        this.#current = null
        this.#exporter = null
      }
    }
  }

  cancel(): void {
    if (!this.#current) return
    this.end()
    this.store.setState(idle)
    this.#notices.info('Export canceled')
  }

  /** Saves the finished video without rendering it again. */
  async saveAgain(): Promise<void> {
    if (!this.#pending || this.#isSaving) return
    const { path } = await this.#savePending(null)
    if (path) this.store.setState({ isOpen: true })
  }

  /** Closes the result; a video that was never saved goes. */
  dismiss(): void {
    this.#discardPending()
    this.store.setState(idle)
  }

  /** Ends a run and lets go of what waits to be saved, as when the window closes. */
  end(): void {
    this.#current = null
    this.#exporter?.cancel()
    this.#exporter = null
    this.#discardPending()
  }

  async #savePending(outputPath: string | null): Promise<{ path?: string; error?: string }> {
    const pending = this.#pending!
    const { tempPath, fileName, missingMedia } = pending
    this.#isSaving = true
    const answer = await window.appApi!.finalizeExportedVideo({ tempPath, fileName, outputPath }).catch((error) => ({ success: false, error: String(error) }) as const)
    this.#isSaving = false
    // Cancelled or put away while the dialog was open.
    if (this.#pending !== pending) return {}
    if ('canceled' in answer && answer.canceled) {
      this.#waitForSave(saveCanceledText)
      this.#notices.info('Save canceled. You can save again without re-exporting.')
      return { error: 'Save canceled' }
    }
    if (!answer.success || !('path' in answer) || !answer.path) {
      const error = ('message' in answer && answer.message) || answer.error || 'Failed to save video'
      this.#waitForSave(error)
      this.#notices.error(error)
      return { error }
    }
    this.#pending = null
    recordEditorAction('export-done')
    this.store.setState({ stage: { kind: 'saved', path: answer.path, missingMedia }, isOpen: false })
    this.#notices.saved(answer.path, missingMedia)
    return { path: answer.path }
  }

  #waitForSave(error: string): void {
    recordEditorAction('export-failed', { error })
    this.store.setState({ stage: { kind: 'failed', error, canSaveAgain: true }, isOpen: true })
  }

  #fail(error: string): void {
    recordEditorAction('export-failed', { error })
    this.store.setState({ stage: { kind: 'failed', error, canSaveAgain: false }, isOpen: true })
    this.#notices.error(error)
  }

  #discardPending(): void {
    if (this.#pending) discardTemp(this.#pending.tempPath)
    this.#pending = null
  }
}
