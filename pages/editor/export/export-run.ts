import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ExportProgress } from '../../export/export-progress'
import type { ExportMetrics, VideoExporter } from '../../export/video-exporter'
import { recordEditorAction } from '../../shell/action-log'
import { createMp4Export, type ExportChoice, type ExportContent } from './export-job'

/** A finished file that the user has not put anywhere yet. */
interface PendingSave {
  tempPath: string
  fileName: string
}

export type ExportStage =
  | { kind: 'settings' }
  | { kind: 'running'; progress: ExportProgress | null }
  /** `canSaveAgain`: the video is finished, only saving it failed or was put off. */
  | { kind: 'failed'; error: string; canSaveAgain: boolean }
  | { kind: 'saved'; path: string; missingMedia: readonly string[] }

export interface ExportRunState {
  stage: ExportStage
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

export const saveCanceledText = 'Save dialog canceled. Click Save Again to save without re-rendering.'

/** One export at a time: runs it, saves it, and keeps what could not be saved. */
export class ExportRun {
  readonly store: StoreApi<ExportRunState> = createStore<ExportRunState>(() => ({ stage: { kind: 'settings' }, isOpen: false }))
  readonly #notices: ExportNotices
  #pending: PendingSave | null = null
  #missingMedia: readonly string[] = []
  #exporter: VideoExporter | null = null
  /** The end of a cancelled run must not touch the one that was started after it. */
  #current: symbol | null = null

  constructor(notices: ExportNotices) {
    this.#notices = notices
  }

  get isRunning(): boolean {
    return this.#current !== null
  }

  open(): void {
    this.store.setState({ isOpen: true })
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
    this.#show({ kind: 'running', progress: null })
    try {
      const exporter = await createMp4Export(content, choice, (progress) => {
        if (!isCurrent()) return
        options.onProgress?.(progress)
        this.#show({ kind: 'running', progress })
      })
      if (!isCurrent()) return null
      this.#exporter = exporter
      const result = await exporter.export()
      const elapsedMs = elapsed()
      if (!isCurrent()) {
        // Finished in the very moment of the cancel: nobody waits for the file any more.
        if (result.tempFilePath) void window.appApi?.discardExportedTemp(result.tempFilePath)
        return null
      }
      const { metrics } = result
      if (!result.success || !result.tempFilePath) {
        const error = result.error ?? 'Export failed'
        this.#fail(error)
        return { phase: 'export', error, metrics, elapsedMs }
      }
      this.#missingMedia = result.missingMedia ?? []
      this.#pending = { tempPath: result.tempFilePath, fileName: `export-${Date.now()}.mp4` }
      const { stage } = this.store.getState()
      if (stage.kind === 'running' && stage.progress) {
        const frames = stage.progress.totalFrames
        this.#show({ kind: 'running', progress: { ...stage.progress, phase: 'saving', currentFrame: frames, percentage: 100, estimatedTimeRemaining: 0 } })
      }
      const saved = await this.#savePending(options.outputPath ?? null)
      return saved.path
        ? { phase: 'saved', outputPath: saved.path, metrics, elapsedMs }
        : { phase: 'save', error: saved.error, metrics, elapsedMs }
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
    this.#current = null
    this.#exporter?.cancel()
    this.#exporter = null
    this.#discardPending()
    this.store.setState({ stage: { kind: 'settings' }, isOpen: false })
    this.#notices.info('Export canceled')
  }

  /** Saves the finished video without rendering it again. */
  async saveAgain(): Promise<void> {
    if (this.#pending) await this.#savePending(null)
  }

  /** Closes the result; a video that was never saved goes. */
  dismiss(): void {
    this.#discardPending()
    this.store.setState({ stage: { kind: 'settings' }, isOpen: false })
  }

  /** The window closes. */
  end(): void {
    this.#current = null
    this.#exporter?.cancel()
    this.#discardPending()
  }

  async #savePending(outputPath: string | null): Promise<{ path?: string; error?: string }> {
    const pending = this.#pending!
    const answer = await window.appApi!.finalizeExportedVideo({ ...pending, outputPath }).catch((error) => ({ success: false, error: String(error) }) as const)
    if ('canceled' in answer && answer.canceled) {
      this.#show({ kind: 'failed', error: saveCanceledText, canSaveAgain: true })
      this.#notices.info('Save canceled. You can save again without re-exporting.')
      return { error: 'Save canceled' }
    }
    if (!answer.success || !('path' in answer) || !answer.path) {
      const error = ('message' in answer && answer.message) || answer.error || 'Failed to save video'
      this.#fail(error, true)
      return { error }
    }
    this.#pending = null
    recordEditorAction('export-done')
    this.#show({ kind: 'saved', path: answer.path, missingMedia: this.#missingMedia })
    this.#notices.saved(answer.path, this.#missingMedia)
    return { path: answer.path }
  }

  #fail(error: string, canSaveAgain = false): void {
    recordEditorAction('export-failed', { error })
    this.store.setState({ stage: { kind: 'failed', error, canSaveAgain }, isOpen: true })
    this.#notices.error(error)
  }

  #show(stage: ExportStage): void {
    this.store.setState({ stage })
  }

  #discardPending(): void {
    if (this.#pending) void window.appApi?.discardExportedTemp(this.#pending.tempPath).catch(() => {})
    this.#pending = null
  }
}
