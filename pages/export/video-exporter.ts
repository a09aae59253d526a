import { errorText } from '../../bridge/error-text'
import type { ExportBackendPreference } from '../model/export-settings'
import type { EncoderPath } from './encoder-path'
import type { ExportAudio, ExportAudioPlan } from './export-audio'
import { createEncoderStats, type EncoderStats, type ExportEncoder } from './export-encoder'
import { buildModernExportError, getPlatformLabel, getRuntimePlatform } from './export-errors'
import { ExportMuxer } from './export-muxer'
import { ProgressReporter, type ExportProgress, type ExportRoad } from './export-progress'
import type { ExportRenderer } from './export-renderer'
import { HostEncoder } from './host-encoder'
import { outputFrameCount, type SpeedRange, type TimeRange } from './output-grid'
import { raceFinalizationTimeout, resolveBackpressureProfile, type BackpressureProfile, type EncodingMode, type Workload } from './pacing'
import { PageEncoder } from './page-encoder'
import { StreamingVideoDecoder } from './streaming-video-decoder'

export interface VideoExportConfig {
  /** The recording, as an address or a local path. */
  videoUrl: string
  width: number
  height: number
  frameRate: number
  bitrate: number
  codec?: string
  encodingMode?: EncodingMode
  /** Found by the search for the largest size that can be encoded. */
  preferredEncoderPath?: EncoderPath | null
  backendPreference?: ExportBackendPreference
  maxEncodeQueue?: number
  maxDecodeQueue?: number
  maxPendingFrames?: number
  maxInFlightNativeWrites?: number
  /** Both in source time. */
  trimRegions?: readonly TimeRange[]
  speedRegions?: readonly SpeedRange[]
  createRenderer: () => ExportRenderer
  createAudio: () => ExportAudio
  onProgress?: (progress: ExportProgress) => void
}

export interface ExportMetrics extends ExportRoad {
  totalElapsedMs: number
  metadataLoadMs: number
  rendererInitMs: number
  nativeSessionStartMs: number
  decodeLoopMs: number
  /** Sum over frames of drawing and handing over to the encoder. */
  frameCallbackMs: number
  renderFrameMs: number
  encodeWaitMs: number
  encodeWaitEvents: number
  peakEncodeQueueSize: number
  peakNativeWriteInFlight: number
  finalizationMs: number
  frameCount: number
  backpressureProfile?: string
  effectiveDurationSec?: number
  finalizationStageMs?: Record<string, unknown>
  averageFrameCallbackMs?: number
  averageRenderFrameMs?: number
  averageEncodeWaitMs?: number
}

export interface ExportResult {
  success: boolean
  /** The finished file, in a temporary folder of the host. */
  tempFilePath?: string
  /** The finished file in memory, where there is no host. */
  blob?: Blob
  error?: string
  cancelled?: boolean
  /** Pictures and videos of the project that could not be loaded. */
  missingMedia?: readonly string[]
  metrics: ExportMetrics
}

class ExportCancelled extends Error {
  constructor() {
    super('Export cancelled')
  }
}

interface RunTimes {
  metadataLoadMs: number
  rendererInitMs: number
  nativeSessionStartMs: number
  decodeLoopMs: number
  frameCallbackMs: number
  renderFrameMs: number
  finalizationMs: number
}

const discardTemp = async (tempPath: string | undefined) => {
  if (tempPath) await window.appApi?.discardExportedTemp(tempPath).catch(() => {})
}

type FinishedFile = Pick<ExportResult, 'tempFilePath' | 'blob'>

/** Failures of reading by address after which the whole file is read into memory once. */
const readingFailures = ['readavpacket', 'get_media_info', 'avfoundation', 'failed after 3 attempts', 'pipeline failed', 'networkerror', 'failed to fetch']

/** The modern MP4 export. One run at a time; a new run starts from nothing. */
export class VideoExporter {
  readonly #config: VideoExportConfig
  #run: ExportRun | null = null
  #cancelled = false

  constructor(config: VideoExportConfig) {
    this.#config = config
  }

  /** Never throws: every failure becomes an answer. */
  async export(): Promise<ExportResult> {
    this.#cancelled = false
    const first = await this.#attempt(false)
    if (first.success || this.#cancelled || !this.shouldRetryWithReadableFileSource(first.error ?? '')) return first
    return this.#attempt(true)
  }

  async #attempt(fromBytes: boolean): Promise<ExportResult> {
    const run = new ExportRun(this.#config, fromBytes)
    this.#run = run
    try {
      return await run.execute()
    } finally {
      if (this.#run === run) this.#run = null
    }
  }

  shouldRetryWithReadableFileSource(failure: string): boolean {
    const text = failure.toLowerCase()
    return readingFailures.some((sign) => text.includes(sign))
  }

  cancel(): void {
    this.#cancelled = true
    this.#run?.cancel()
  }
}

/** One attempt with everything it starts. */
class ExportRun {
  readonly #config: VideoExportConfig
  readonly #fromBytes: boolean
  readonly #abort = new AbortController()
  readonly #progress: ProgressReporter
  readonly #startedMs = performance.now()
  readonly #stages: Record<string, unknown> = {}
  readonly #times: RunTimes = {
    metadataLoadMs: 0, rendererInitMs: 0, nativeSessionStartMs: 0, decodeLoopMs: 0, frameCallbackMs: 0, renderFrameMs: 0, finalizationMs: 0,
  }
  #decoder: StreamingVideoDecoder | null = null
  #renderer: ExportRenderer | null = null
  #encoder: ExportEncoder | null = null
  #muxer: ExportMuxer | null = null
  #audio: ExportAudio | null = null
  /** Sound on its way into the page's own file. */
  #sound: Promise<void> | null = null
  #isFinishing = false
  #profile: BackpressureProfile | null = null
  #lastNativeExportError: string | undefined
  #frameCount = 0
  #durationSec = 0

  constructor(config: VideoExportConfig, fromBytes: boolean) {
    this.#config = config
    this.#fromBytes = fromBytes
    this.#progress = new ProgressReporter(config.onProgress, () => this.#road())
  }

  async execute(): Promise<ExportResult> {
    try {
      const file = await this.#produce()
      const missingMedia = this.#renderer?.missingMedia ?? []
      return { success: true, ...file, ...(missingMedia.length > 0 ? { missingMedia } : {}), metrics: this.#metrics() }
    } catch (error) {
      const metrics = this.#metrics()
      if (this.#abort.signal.aborted) return { success: false, cancelled: true, error: 'Export cancelled', metrics }
      const { width, height, frameRate, backendPreference = 'auto' } = this.#config
      const text = buildModernExportError(error, {
        platform: getPlatformLabel(), backendPreference, width, height, frameRate, ...this.#road(), lastNativeExportError: this.#lastNativeExportError,
      })
      return { success: false, error: text, metrics }
    } finally {
      this.#release()
    }
  }

  cancel(): void {
    this.#abort.abort()
    this.#release()
  }

  /** Ends everything that this run has started. */
  #release(): void {
    this.#audio?.cancel()
    this.#decoder?.destroy()
    this.#encoder?.close()
    if (this.#encoder instanceof HostEncoder) void this.#encoder.cancelSession()
    this.#muxer?.destroy()
    this.#renderer?.destroy()
    this.#audio = this.#decoder = this.#muxer = this.#renderer = null
  }

  /** A step that a cancel ends at once, whatever it still waits for. */
  async #step<Result>(work: Promise<Result>): Promise<Result> {
    const { signal } = this.#abort
    let stop = () => {}
    const aborted = new Promise<never>((_, reject) => {
      stop = () => reject(new ExportCancelled())
      if (signal.aborted) stop()
      else signal.addEventListener('abort', stop, { once: true })
    })
    try {
      return await Promise.race([work, aborted])
    } finally {
      signal.removeEventListener('abort', stop)
    }
  }

  /** Lets go of what a step still delivers after the run has been cancelled. */
  #whenLate<Result>(work: Promise<Result>, letGo: (result: Result) => void): void {
    work.then((result) => this.#abort.signal.aborted && letGo(result), () => {})
  }

  async #produce(): Promise<FinishedFile> {
    const config = this.#config
    this.#progress.report(0, 0, 'preparing')
    const encoder = await this.#startEncoder()
    const profile = resolveBackpressureProfile({ ...config, encodeBackend: encoder.encodeBackend })
    this.#profile = profile
    if (encoder instanceof HostEncoder) {
      encoder.maxWritesInFlight = Math.max(1, Math.floor(config.maxInFlightNativeWrites ?? profile.maxInFlightNativeWrites))
    }

    const decoder = new StreamingVideoDecoder({
      maxDecodeQueue: config.maxDecodeQueue ?? profile.maxDecodeQueue,
      maxPendingFrames: config.maxPendingFrames ?? profile.maxPendingFrames,
    })
    this.#decoder = decoder
    const source = await this.#timed('metadataLoadMs', decoder.loadMetadata(config.videoUrl, { forceReadableFileSource: this.#fromBytes }))

    const audio = config.createAudio()
    this.#audio = audio
    const plan = audio.plan(source)
    const pieces = decoder.piecesOf(config.trimRegions, config.speedRegions)
    const videoFrames = outputFrameCount(pieces, config.frameRate)
    const videoSec = videoFrames / config.frameRate
    this.#durationSec = videoSec + audio.tailPastVideoSec(videoSec)
    const totalFrames = Math.ceil(this.#durationSec * config.frameRate - 1e-6)

    const renderer = config.createRenderer()
    this.#renderer = renderer
    await this.#timed('rendererInitMs', renderer.initialize({ width: source.width, height: source.height }))

    // An edit that FFmpeg can do from the file alone is quicker there than in the page.
    const hostMixes = encoder instanceof HostEncoder || plan.strategy === 'filtergraph-fast-path'
    if (encoder instanceof PageEncoder) {
      const muxer = new ExportMuxer(config, hostMixes ? 'none' : plan.muxing)
      this.#muxer = muxer
      const opening = muxer.initialize()
      this.#whenLate(opening, () => muxer.destroy())
      await this.#step(opening)
      encoder.writeTo(muxer)
      if (plan.audioMode !== 'none' && !hostMixes) this.#sound = this.#writeSound(audio, plan, muxer)
    }

    await this.#timed('decodeLoopMs', this.#drawFrames(decoder, renderer, encoder, totalFrames))

    const finishing = this.#finish(encoder, audio, plan, hostMixes)
    return this.#timed('finalizationMs', finishing)
  }

  /** Goes on while the pictures are drawn. A failure reaches whoever writes them. */
  async #writeSound(audio: ExportAudio, plan: ExportAudioPlan, muxer: ExportMuxer): Promise<void> {
    try {
      await audio.writeInto(muxer, plan, this.#durationSec, (fraction) => {
        if (this.#isFinishing) this.#progress.reportFinalizing(this.#frameCount, 99, fraction)
      })
      muxer.endSound()
    } catch (error) {
      muxer.fail(error)
    }
  }

  async #drawFrames(decoder: StreamingVideoDecoder, renderer: ExportRenderer, encoder: ExportEncoder, totalFrames: number): Promise<void> {
    const { frameRate, trimRegions, speedRegions } = this.#config
    const frameUs = 1e6 / frameRate
    const encodePicture = async () => {
      const timestampUs = Math.round(this.#frameCount * frameUs)
      const picture = await renderer.capture(timestampUs, Math.round((this.#frameCount + 1) * frameUs) - timestampUs)
      await encoder.encode(picture, this.#frameCount)
      this.#frameCount += 1
      this.#progress.report(this.#frameCount, totalFrames)
    }
    this.#progress.restart()
    await decoder.decodeAll(frameRate, trimRegions, speedRegions, async (frame, outputTimestampUs, sourceMs) => {
      const startedMs = performance.now()
      await renderer.renderFrame(frame, { sourceMs, outputMs: outputTimestampUs / 1000 })
      this.#times.renderFrameMs += performance.now() - startedMs
      if (this.#abort.signal.aborted) return
      await encodePicture()
      this.#times.frameCallbackMs += performance.now() - startedMs
    })
    // The picture holds still while the sound ends.
    while (this.#frameCount < totalFrames && !this.#abort.signal.aborted) await encodePicture()
  }

  async #finish(encoder: ExportEncoder, audio: ExportAudio, plan: ExportAudioPlan, hostMixes: boolean): Promise<FinishedFile> {
    const frames = this.#frameCount
    this.#isFinishing = true
    const report = (renderProgress: number, audioProgress?: number) => this.#progress.reportFinalizing(frames, renderProgress, audioProgress)
    const onSound = (fraction: number) => report(99, fraction)
    report(96)
    report(97)
    await this.#stage('encoderFlushMs', 'encoder flush', encoder.flush())
    report(98)

    const hostSound = async () =>
      this.#stage('editedAudioRenderMs', 'edited audio rendering', audio.hostOptions(plan, this.#durationSec, onSound), 'audio', true)
    const soundWork: Workload = plan.audioMode === 'none' ? 'default' : 'audio'

    if (encoder instanceof HostEncoder) {
      const options = await hostSound()
      report(99)
      const finishing = window.appApi!.nativeVideoExportFinish(encoder.sessionId, options)
      this.#whenLate(finishing, ({ tempPath }) => void discardTemp(tempPath))
      const answer = await this.#stage('nativeExportFinalizeMs', 'Devido export finalization', finishing, soundWork)
      if (typeof answer.encoderName === 'string') encoder.encoderName = answer.encoderName
      return this.#fileOf(answer, 'Failed to finalize Devido export')
    }

    const muxer = this.#muxer!
    muxer.endPicture()
    if (this.#sound) await this.#stage('audioProcessingMs', 'audio processing', this.#sound, 'audio', true)
    report(99)
    const finalizing = muxer.finalize()
    this.#whenLate(finalizing, (late) => void (late.mode === 'stream' && discardTemp(late.tempFilePath)))
    const muxed = await this.#stage('muxerFinalizeMs', 'muxer finalization', finalizing, soundWork)
    if (!hostMixes || plan.audioMode === 'none') {
      return muxed.mode === 'stream' ? { tempFilePath: muxed.tempFilePath } : { blob: muxed.blob }
    }
    if (muxed.mode === 'buffer') throw new Error('FFmpeg audio fallback is unavailable in this environment.')
    try {
      const options = await hostSound()
      const muxing = window.appApi!.muxExportedVideoAudioFromPath(muxed.tempFilePath, options)
      this.#whenLate(muxing, ({ tempPath }) => void discardTemp(tempPath))
      const answer = await this.#stage('ffmpegAudioMuxMs', 'FFmpeg audio muxing', muxing, 'audio')
      return this.#fileOf(answer, 'Failed to mux exported audio with FFmpeg')
    } catch (error) {
      // Discarding the file also ends the mux that reads it.
      void discardTemp(muxed.tempFilePath)
      throw error
    }
  }

  #fileOf(answer: { success: boolean; error?: string; tempPath?: unknown; metrics?: unknown }, failure: string): FinishedFile {
    if (answer.metrics) this.#stages.ffmpegAudioMuxBreakdown = answer.metrics
    if (!answer.success) throw new Error(answer.error ?? failure)
    if (typeof answer.tempPath !== 'string') throw new Error('Devido export did not return a temp path')
    return { tempFilePath: answer.tempPath }
  }

  /**
   * The page's own encoder comes first where it uses hardware or where the user asks for it; the host's FFmpeg where the
   * platform's encoders are better reached from there.
   */
  async #startEncoder(): Promise<ExportEncoder> {
    const { backendPreference = 'auto' } = this.#config
    const platform = getRuntimePlatform()
    const hostFirst = backendPreference === 'devido' || (backendPreference === 'auto' && (platform === 'darwin' || platform === 'win32'))
    if (hostFirst) return (await this.#tryHost()) ?? this.#startPage()
    if (backendPreference === 'webcodecs') return this.#startPage()

    let page: PageEncoder
    try {
      page = await this.#startPage()
    } catch (error) {
      if (error instanceof ExportCancelled) throw error
      const host = await this.#tryHost()
      if (host) return host
      throw error
    }
    if (page.path.hardwareAcceleration === 'prefer-hardware') return page
    const host = await this.#tryHost()
    if (!host) {
      this.#encoder = page
      return page
    }
    page.close()
    return host
  }

  async #startPage(): Promise<PageEncoder> {
    const starting = PageEncoder.start(this.#config)
    this.#whenLate(starting, (late) => late.close())
    const encoder = await this.#step(starting)
    this.#encoder = encoder
    return encoder
  }

  async #tryHost(): Promise<HostEncoder | null> {
    const software = this.#config.preferredEncoderPath?.hardwareAcceleration === 'prefer-software'
    try {
      const starting = HostEncoder.start({ ...this.#config, software })
      // A session that starts after the cancel would otherwise go on without an owner.
      this.#whenLate(starting, (late) => {
        late.close()
        void late.cancelSession()
      })
      const encoder = await this.#timed('nativeSessionStartMs', starting)
      this.#encoder = encoder
      return encoder
    } catch (error) {
      if (error instanceof ExportCancelled) throw error
      this.#lastNativeExportError = errorText(error)
      return null
    }
  }

  async #timed<Result>(name: keyof RunTimes, work: Promise<Result>): Promise<Result> {
    const startedMs = performance.now()
    try {
      return await this.#step(work)
    } finally {
      this.#times[name] += performance.now() - startedMs
    }
  }

  /** A finishing step: measured, given up when it hangs, and ended by a cancel. */
  async #stage<Result>(name: string, stage: string, work: Promise<Result>, workload: Workload = 'default', progressAware = false): Promise<Result> {
    const startedMs = performance.now()
    try {
      return await this.#step(
        raceFinalizationTimeout({
          promise: work, stage, workload, progressAware, effectiveDurationSec: this.#durationSec,
          onWatchdogChanged: (watchdog) => (this.#progress.watchdog = watchdog),
        }),
      )
    } finally {
      this.#stages[name] = performance.now() - startedMs
    }
  }

  #road(): ExportRoad {
    return {
      ...(this.#renderer?.backend ? { renderBackend: this.#renderer.backend } : {}),
      ...(this.#encoder ? { encodeBackend: this.#encoder.encodeBackend, encoderName: this.#encoder.encoderName } : {}),
    }
  }

  #metrics(): ExportMetrics {
    const stats: EncoderStats = this.#encoder?.stats ?? createEncoderStats()
    const frames = this.#frameCount
    return {
      totalElapsedMs: performance.now() - this.#startedMs,
      ...this.#times,
      encodeWaitMs: stats.waitMs,
      encodeWaitEvents: stats.waitEvents,
      peakEncodeQueueSize: stats.peakQueue,
      peakNativeWriteInFlight: stats.peakWritesInFlight,
      frameCount: frames,
      ...this.#road(),
      ...(this.#profile ? { backpressureProfile: this.#profile.name } : {}),
      ...(this.#durationSec > 0 ? { effectiveDurationSec: this.#durationSec } : {}),
      ...(Object.keys(this.#stages).length > 0 ? { finalizationStageMs: this.#stages } : {}),
      ...(frames > 0
        ? {
            averageFrameCallbackMs: this.#times.frameCallbackMs / frames,
            averageRenderFrameMs: this.#times.renderFrameMs / frames,
            averageEncodeWaitMs: stats.waitMs / frames,
          }
        : {}),
    }
  }
}
