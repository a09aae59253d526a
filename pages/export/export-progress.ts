import { latchFinalizationProgress, type FinalizationProgressState, type FinalizationWatchdog } from './pacing'

export type ExportPhase = 'preparing' | 'extracting' | 'finalizing' | 'saving'

export type EncodeBackend = 'ffmpeg' | 'webcodecs'

/** What draws and encodes a film, as far as it is known. */
export interface RoadTaken {
  renderBackend?: string
  encodeBackend?: EncodeBackend
  encoderName?: string
  /** Why the host does not make the film alone, where it was to. */
  nativeStaticLayoutSkipReason?: string
  nativeStaticLayoutSkipReasons?: readonly string[]
}

export interface ExportProgress extends RoadTaken {
  currentFrame: number
  totalFrames: number
  percentage: number
  /** Seconds until the file is finished. */
  estimatedTimeRemaining: number
  renderFps: number
  phase: ExportPhase
  /** 0 to 100, while finalizing. */
  renderProgress?: number
  /** 0 to 1, once sound is being worked on. */
  audioProgress?: number
}

/** Speed is measured over windows of about a second and then smoothed, so that the figure can be read. */
const SAMPLE_MS = 500
const WINDOW_MS = 1000

/** Turns what one run has done into what the user is told. */
export class ProgressReporter {
  watchdog: FinalizationWatchdog | null = null
  /** How long the file is likely to take once pictures and sound are there. */
  writingSec = 0
  private readonly onProgress: ((progress: ExportProgress) => void) | undefined
  private readonly road: () => RoadTaken
  private startedMs = performance.now()
  private sampleMs = this.startedMs
  private sampleFrame = 0
  private shownFps = 0
  private frames = 0
  /** The first report on the sound and the last one. */
  private soundMarks: { fraction: number; atMs: number }[] = []
  private drawnMs: number | null = null
  private latched: FinalizationProgressState = { lastRenderProgress: -1, lastAudioProgress: -1 }

  constructor(onProgress: ((progress: ExportProgress) => void) | undefined, road: () => RoadTaken) {
    this.onProgress = onProgress
    this.road = road
  }

  /** The frame loop begins: speed counts from here. */
  restart(): void {
    this.startedMs = this.sampleMs = performance.now()
    this.sampleFrame = 0
    this.shownFps = 0
  }

  report(currentFrame: number, totalFrames: number, phase: ExportPhase = 'extracting', values: { renderProgress?: number; audioProgress?: number; renderFps?: number } = {}): void {
    this.frames = currentFrame
    const now = performance.now()
    const average = currentFrame / Math.max((now - this.startedMs) / 1000, 0.001)
    const intervalMs = Math.max(now - this.sampleMs, 1)
    const intervalFps = (1000 * Math.max(currentFrame - this.sampleFrame, 0)) / intervalMs
    const complete = currentFrame === totalFrames
    if (intervalMs >= SAMPLE_MS || complete) {
      this.shownFps = this.shownFps === 0 ? intervalFps : 0.35 * this.shownFps + 0.65 * intervalFps
    } else if (this.shownFps === 0) {
      this.shownFps = average
    }
    if (intervalMs >= WINDOW_MS || complete) {
      this.sampleMs = now
      this.sampleFrame = currentFrame
    }
    const renderProgress = Math.min(100, Math.max(0, values.renderProgress ?? 100))
    const drawn = totalFrames > 0 ? (currentFrame / totalFrames) * 100 : 100
    this.onProgress?.({
      currentFrame,
      totalFrames,
      percentage: phase === 'preparing' ? 0 : phase === 'finalizing' ? renderProgress : drawn,
      estimatedTimeRemaining: average > 0 ? this.secondsLeft(now, Math.max(totalFrames - currentFrame, 0) / average) : 0,
      renderFps: values.renderFps ?? (this.shownFps || intervalFps),
      phase,
      ...(phase === 'finalizing' ? { renderProgress } : {}),
      ...(values.audioProgress === undefined ? {} : { audioProgress: values.audioProgress }),
      ...this.road(),
    })
  }

  /** Sound is made beside the pictures; the file is written when both are there. */
  private secondsLeft(now: number, picturesSec: number): number {
    const [first, last] = this.soundMarks
    const soundSec = first && last ? ((1 - last.fraction) * (last.atMs - first.atMs)) / (last.fraction - first.fraction) / 1000 - (now - last.atMs) / 1000 : 0
    const latest = last ?? first
    const mixedMs = !latest ? 0 : latest.fraction < 1 ? now : latest.atMs
    const writtenSec = this.drawnMs === null ? 0 : (now - Math.max(this.drawnMs, mixedMs)) / 1000
    return Math.max(picturesSec, soundSec) + Math.max(0, this.writingSec - writtenSec)
  }

  /** It shows once all pictures are drawn. */
  reportSound(fraction: number): void {
    const mark = { fraction, atMs: performance.now() }
    const [first] = this.soundMarks
    // Before the first report the sound's files were opened; its speed counts from there.
    if (!first) this.soundMarks = [mark]
    else if (fraction > first.fraction) this.soundMarks = [first, mark]
    if (this.latched.lastRenderProgress >= 0) this.reportFinalizing(0, fraction)
  }

  /** Finishing steps report out of order; what the user sees only rises. */
  reportFinalizing(renderProgress: number, audioProgress?: number): void {
    this.drawnMs ??= performance.now()
    const { progressed, ...latched } = latchFinalizationProgress({ renderProgress, audioProgress, state: this.latched })
    this.latched = latched
    if (progressed) this.watchdog?.refreshProgress()
    const hasAudio = audioProgress !== undefined && Number.isFinite(audioProgress)
    this.report(this.frames, this.frames, 'finalizing', {
      renderProgress: latched.lastRenderProgress,
      ...(hasAudio ? { audioProgress: latched.lastAudioProgress } : {}),
    })
  }
}
