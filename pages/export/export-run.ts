import type { ExportBackendPreference } from '../model/export-settings'
import type { EncoderPath } from './encoder-path'
import type { ExportAudio } from './export-audio'
import { buildModernExportError, getPlatformLabel } from './export-errors'
import { completeMetrics, type ExportMetrics } from './export-metrics'
import { ProgressReporter, type ExportProgress, type RoadTaken } from './export-progress'
import type { ExportRenderer } from './export-renderer'
import { PictureEncoder } from './picture-encoder'
import type { ExportRoad, FinishedFile } from './export-road'
import { outputFrameCount, type SpeedRange, type TimeRange } from './output-grid'
import { resolveBackpressureProfile, type BackpressureProfile, type EncodingMode } from './pacing'
import { openRoad } from './road-choice'
import { RunSteps } from './run-steps'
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

export interface ExportResult extends FinishedFile {
  success: boolean
  error?: string
  cancelled?: boolean
  /** Pictures, videos and sounds of the project that could not be loaded. */
  missingMedia?: readonly string[]
  metrics: ExportMetrics
}

/** One film from its recording to its file: frames are decoded, drawn and handed on, whatever becomes of them. */
export class ExportRun {
  private readonly config: VideoExportConfig
  private readonly fromBytes: boolean
  private readonly progress: ProgressReporter
  private readonly steps: RunSteps
  private readonly startedMs = performance.now()
  private decoder: StreamingVideoDecoder | null = null
  private renderer: ExportRenderer | null = null
  private audio: ExportAudio | null = null
  private encoder: PictureEncoder | null = null
  private road: ExportRoad | null = null
  private hostClosed: string | undefined
  private profile: BackpressureProfile | null = null
  private frameCount = 0
  private frameCallbackMs = 0
  private renderFrameMs = 0

  constructor(config: VideoExportConfig, { fromBytes }: { fromBytes: boolean }) {
    this.config = config
    this.fromBytes = fromBytes
    this.progress = new ProgressReporter(config.onProgress, () => this.roadTaken())
    this.steps = new RunSteps(this.progress)
  }

  /** Never throws: every failure becomes an answer. */
  async execute(): Promise<ExportResult> {
    try {
      const file = await this.produce()
      const missingMedia = [...(this.renderer?.missingMedia ?? []), ...(this.audio?.missingMedia ?? [])]
      return { success: true, ...file, ...(missingMedia.length > 0 ? { missingMedia } : {}), metrics: this.metrics() }
    } catch (error) {
      const metrics = this.metrics()
      if (this.steps.isCancelled) return { success: false, cancelled: true, error: 'Export cancelled', metrics }
      const { width, height, frameRate, backendPreference = 'auto' } = this.config
      const text = buildModernExportError(error, {
        platform: getPlatformLabel(), backendPreference, width, height, frameRate, ...this.roadTaken(), lastNativeExportError: this.hostClosed,
      })
      return { success: false, error: text, metrics }
    } finally {
      this.release()
    }
  }

  cancel(): void {
    this.steps.cancel()
    this.release()
  }

  /** Ends everything that this run has started. */
  private release(): void {
    this.audio?.cancel()
    this.decoder?.destroy()
    this.encoder?.close()
    this.road?.cancel()
    this.renderer?.destroy()
    this.audio = this.decoder = this.renderer = null
  }

  private async produce(): Promise<FinishedFile> {
    const config = this.config
    const steps = this.steps
    this.progress.report(0, 0, 'preparing')
    const road = await openRoad(config, steps, this.progress, (reason) => (this.hostClosed = reason))
    this.road = road
    const profile = resolveBackpressureProfile({ ...config, encodeBackend: road.encodeBackend })
    this.profile = profile

    const decoder = new StreamingVideoDecoder({
      maxDecodeQueue: config.maxDecodeQueue ?? profile.maxDecodeQueue,
      maxPendingFrames: config.maxPendingFrames ?? profile.maxPendingFrames,
    })
    this.decoder = decoder
    const source = await steps.timed('metadataLoadMs', decoder.loadMetadata(config.videoUrl, { forceReadableFileSource: this.fromBytes }))

    const audio = config.createAudio()
    this.audio = audio
    const plan = await steps.step(audio.plan(source))
    const pieces = decoder.piecesOf(config.trimRegions, config.speedRegions)
    const videoSec = outputFrameCount(pieces, config.frameRate) / config.frameRate
    const durationSec = videoSec + audio.tailPastVideoSec(videoSec)
    steps.durationSec = durationSec

    const renderer = config.createRenderer()
    this.renderer = renderer
    await steps.timed('rendererInitMs', renderer.initialize({ width: source.width, height: source.height }))

    await road.start({ audio, plan, durationSec })
    const encoder = new PictureEncoder(road)
    this.encoder = encoder
    await steps.timed('decodeLoopMs', this.drawFrames(decoder, renderer, encoder, Math.ceil(durationSec * config.frameRate - 1e-6)))
    return steps.timed('finalizationMs', this.finish(encoder, road))
  }

  private async drawFrames(decoder: StreamingVideoDecoder, renderer: ExportRenderer, encoder: PictureEncoder, totalFrames: number): Promise<void> {
    const { frameRate, trimRegions, speedRegions } = this.config
    const frameUs = 1e6 / frameRate
    const handOn = async () => {
      const timestampUs = Math.round(this.frameCount * frameUs)
      const picture = await renderer.capture(timestampUs, Math.round((this.frameCount + 1) * frameUs) - timestampUs)
      await encoder.encode(picture, this.frameCount)
      this.frameCount += 1
      this.progress.report(this.frameCount, totalFrames)
    }
    this.progress.restart()
    await decoder.decodeAll(frameRate, trimRegions, speedRegions, async (frame, outputTimestampUs, sourceMs) => {
      const startedMs = performance.now()
      await renderer.renderFrame(frame, { sourceMs, outputMs: outputTimestampUs / 1000 })
      this.renderFrameMs += performance.now() - startedMs
      if (this.steps.isCancelled) return
      await handOn()
      this.frameCallbackMs += performance.now() - startedMs
    })
    // The picture holds still while the sound ends.
    while (this.frameCount < totalFrames && !this.steps.isCancelled) await handOn()
  }

  private async finish(encoder: PictureEncoder, road: ExportRoad): Promise<FinishedFile> {
    this.progress.reportFinalizing(96)
    this.progress.reportFinalizing(97)
    await this.steps.finish({ name: 'encoderFlushMs', stage: 'encoder flush', work: encoder.flush() })
    this.progress.reportFinalizing(98)
    return road.finish()
  }

  private roadTaken(): RoadTaken {
    return {
      ...(this.renderer?.backend ? { renderBackend: this.renderer.backend } : {}),
      ...(this.road ? { encodeBackend: this.road.encodeBackend, encoderName: this.road.encoderName } : {}),
    }
  }

  private metrics(): ExportMetrics {
    const { times, finishingTimes, durationSec } = this.steps
    return completeMetrics({
      totalElapsedMs: performance.now() - this.startedMs,
      ...times,
      frameCallbackMs: this.frameCallbackMs,
      renderFrameMs: this.renderFrameMs,
      encodeWaitMs: this.encoder?.waitMs ?? 0,
      encodeWaitEvents: this.encoder?.waitEvents ?? 0,
      peakEncodeQueueSize: this.encoder?.peakInside ?? 0,
      peakNativeWriteInFlight: this.road?.peakWritesInFlight ?? 0,
      nativeCaptureMs: 0,
      nativeWriteMs: 0,
      frameCount: this.frameCount,
      ...this.roadTaken(),
      ...(this.profile ? { backpressureProfile: this.profile.name } : {}),
      ...(durationSec > 0 ? { effectiveDurationSec: durationSec } : {}),
      ...(Object.keys(finishingTimes).length > 0 ? { finalizationStageMs: finishingTimes } : {}),
    })
  }
}
