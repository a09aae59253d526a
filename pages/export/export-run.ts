/*
 * Runs an export in a fixed order and turns its outcome into one result. The pipeline may first
 * offer the film to the host; if that yields no file, the page opens a road, reads the recording,
 * plans the sound, draws the pictures into the road and finishes it. Each part is stored in a
 * field as soon as it exists, because progress, metrics and failure texts read those fields and
 * cancel() has to reach work that is still under way.
 */
import type { ExportEncodingMode } from '../model/export-settings'
import { extensionHost } from '../extensions/extension-host'
import type { ExportAudio } from './export-audio'
import { completeMetrics, type ExportMetrics } from './export-metrics'
import { ProgressReporter, type ExportProgress, type RoadTaken } from './export-progress'
import type { ExportRoad, FinishedFile } from './export-road'
import { nothingDrawn, type FilmPictures } from './film-pictures'
import { missingEndOf, UNNOTICED_SEC } from './missing-media'
import { outputFrameCount, type SpeedRange, type TimeRange } from './output-grid'
import { resolveBackpressureProfile, type BackpressureProfile } from './pacing'
import { RunSteps } from './run-steps'
import type { StaticLayoutFilm } from './static-layout/static-layout-film'
import { StreamingVideoDecoder } from './streaming-video-decoder'

/** What every film is made from. */
export interface FilmConfig {
  /** The recording, as an address or a local path. */
  videoUrl: string
  width: number
  height: number
  frameRate: number
  encodingMode?: ExportEncodingMode
  /**
   * Where these limits are unset, the backpressure profile chosen for the road supplies them.
   */
  maxDecodeQueue?: number
  maxPendingFrames?: number
  /** Both in source time. */
  trimRegions?: readonly TimeRange[]
  speedRegions?: readonly SpeedRange[]
  /**
   * Factories rather than objects: they are called only once the page makes the film itself, so a
   * film made by the host creates neither.
   */
  createPictures: () => FilmPictures
  createAudio: () => ExportAudio
  onProgress?: (progress: ExportProgress) => void
}

/** In what the pipelines differ: where their films go, and how they tell of a failure. */
export interface Pipeline {
  /** A film that the host is to make alone, before the page does it. */
  offerToHost?(steps: RunSteps, progress: ProgressReporter): StaticLayoutFilm | null
  openRoad(steps: RunSteps, progress: ProgressReporter): Promise<ExportRoad>
  /** Told after each picture that has gone to the encoder. */
  onPicture?(done: number, total: number): void
  failureText(error: unknown, taken: RoadTaken): string
  /** Sound that goes on after the last picture is cut off. */
  endsWithPicture?: boolean
}

export interface ExportResult extends FinishedFile {
  success: boolean
  error?: string
  cancelled?: boolean
  /** Pictures, videos and sounds of the project that could not be loaded. */
  missingMedia?: readonly string[]
  /**
   * Present after a failure or a cancellation too, with the figures reached by then.
   */
  metrics: ExportMetrics
}

/** One film from its recording to its file: frames are decoded, drawn and handed on, whatever becomes of them. */
export class ExportRun {
  private readonly config: FilmConfig
  private readonly pipeline: Pipeline
  private readonly fromBytes: boolean
  private readonly progress: ProgressReporter
  private readonly steps: RunSteps
  private readonly startedMs = performance.now()
  private decoder: StreamingVideoDecoder | null = null
  private pictures: FilmPictures | null = null
  private audio: ExportAudio | null = null
  private road: ExportRoad | null = null
  private hostFilm: StaticLayoutFilm | null = null
  private missingOfRecording: readonly string[] = []
  private profile: BackpressureProfile | null = null

  constructor(config: FilmConfig, pipeline: Pipeline, { fromBytes }: { fromBytes: boolean }) {
    this.config = config
    this.pipeline = pipeline
    this.fromBytes = fromBytes
    // The road is asked for at each report, since host film, pictures and road become known one
    // after another.
    this.progress = new ProgressReporter(config.onProgress, () => this.roadTaken())
    this.steps = new RunSteps(this.progress)
  }

  /** Never throws: every failure becomes an answer. */
  async execute(): Promise<ExportResult> {
    try {
      const file = await this.produce()
      const missingMedia = [...this.missingOfRecording, ...(this.hostFilm?.missingMedia ?? []), ...(this.pictures?.missingMedia ?? []), ...(this.audio?.missingMedia ?? [])]
      return { success: true, ...file, ...(missingMedia.length > 0 ? { missingMedia } : {}), metrics: this.metrics() }
    } catch (error) {
      const metrics = this.metrics()
      // Asked before the error is looked at: cancelling tears down parts that are still in use,
      // and whatever error follows from that should not be told as the reason.
      if (this.steps.isCancelled) return { success: false, cancelled: true, error: 'Export cancelled', metrics }
      return { success: false, error: this.pipeline.failureText(error, this.roadTaken()), metrics }
    } finally {
      // Runs after a success as well, so cancelling a road that has finished must leave its file
      // alone.
      this.release()
    }
  }

  cancel(): void {
    this.steps.cancel()
    // Releasing at once ends work that is still being awaited. execute() releases again at its
    // end, so the parts that keep their fields must bear a second call.
    this.release()
  }

  /** Ends everything that this run has started. */
  private release(): void {
    this.hostFilm?.cancel()
    this.audio?.cancel()
    this.decoder?.destroy()
    this.pictures?.destroy()
    this.road?.cancel()
    // Hosted film, pictures and road keep their fields, because metrics() and roadTaken() still
    // read them after a cancellation.
    this.audio = this.decoder = null
  }

  private async produce(): Promise<FinishedFile> {
    const config = this.config
    const steps = this.steps
    this.progress.report(0, 0, 'preparing')
    // Right after the editor has opened, extensions may still be starting.
    await this.steps.step(extensionHost.readyForFilm())
    // Stored before make() is awaited, so that cancel() can reach the host's work and progress can
    // name its road.
    this.hostFilm = this.pipeline.offerToHost?.(steps, this.progress) ?? null
    const hostFile = await this.hostFilm?.make({ forceReadableFileSource: this.fromBytes })
    if (hostFile) return hostFile
    const road = await this.pipeline.openRoad(steps, this.progress)
    this.road = road
    // A road that names no encode backend is paced like WebCodecs.
    const profile = resolveBackpressureProfile({ ...config, encodeBackend: road.encodeBackend ?? 'webcodecs' })
    this.profile = profile

    // Uses ?? so that a configured 0 counts as a value and does not fall back to the profile.
    const limits = { maxDecodeQueue: config.maxDecodeQueue ?? profile.maxDecodeQueue, maxPendingFrames: config.maxPendingFrames ?? profile.maxPendingFrames }
    const decoder = new StreamingVideoDecoder(limits)
    this.decoder = decoder
    const source = await steps.timed('metadataLoadMs', decoder.loadMetadata(config.videoUrl, { forceReadableFileSource: this.fromBytes }))

    const audio = config.createAudio()
    this.audio = audio
    const plan = await steps.step(audio.plan(source))
    const pieces = decoder.piecesOf(config.trimRegions, config.speedRegions)
    // The picture's length is a whole number of frames: 301 frames at 30 per second last 10.033 s.
    // The sound's tail is measured from there, not from the unrounded length.
    const videoSec = outputFrameCount(pieces, config.frameRate) / config.frameRate
    const durationSec = videoSec + (this.pipeline.endsWithPicture ? 0 : audio.tailPastVideoSec(videoSec))
    steps.durationSec = durationSec

    // Reports a recording that breaks off only if the film needs the lost part. If it breaks off
    // at 50 s and the last kept piece ends at 40 s, nothing is missing. With no pieces the end
    // counts as 0.
    if (source.breaksOffAtSec !== undefined && (pieces.at(-1)?.endSec ?? 0) > source.breaksOffAtSec + UNNOTICED_SEC) this.missingOfRecording = [missingEndOf(config.videoUrl)]
    const pictures = config.createPictures()
    this.pictures = pictures
    const { frameRate, trimRegions, speedRegions } = config
    // A tail of sound is covered by whole pictures: 10.05 s at 30 per second is 301.5, hence 302.
    // The small subtraction keeps a rounding error such as 301.0000000001 from adding a picture.
    const totalFrames = Math.ceil(durationSec * frameRate - 1e-6)
    await steps.timed('rendererInitMs', pictures.prepare({ recording: decoder, source, frameRate, trimRegions, speedRegions, totalFrames, limits }))

    // The road must have begun before draw() hands it the first picture.
    await road.start({ audio, plan, durationSec })
    // Leaves the preparation out of the measured speed, which would otherwise make the estimated
    // time too long.
    this.progress.restart()
    await steps.timed('decodeLoopMs', pictures.draw(road, (frames) => {
      this.progress.report(frames, totalFrames)
      this.pipeline.onPicture?.(frames, totalFrames)
    }))
    return steps.timed('finalizationMs', this.finish(pictures, road))
  }

  private async finish(pictures: FilmPictures, road: ExportRoad): Promise<FinishedFile> {
    // The first such call also marks the pictures as drawn, from which point reports on the sound
    // show through.
    this.progress.reportFinalizing(96)
    this.progress.reportFinalizing(97)
    // The encoder may still hold pictures. They have to reach the road before finish() treats the
    // film as complete.
    await this.steps.finish({ name: 'encoderFlushMs', stage: 'encoder flush', work: pictures.flush() })
    this.progress.reportFinalizing(98)
    return road.finish()
  }

  /**
   * Later entries win: once the page has pictures and a road of its own, they replace what the
   * host's film had reported.
   */
  private roadTaken(): RoadTaken {
    return {
      ...this.hostFilm?.roadTaken,
      ...(this.pictures?.backend ? { renderBackend: this.pictures.backend } : {}),
      ...(this.road ? { encodeBackend: this.road.encodeBackend, encoderName: this.road.encoderName } : {}),
    }
  }

  /**
   * Can be called at any stage, so each part that may not exist yet has a substitute or is left
   * out. Figures come from the page's pictures if there are some, otherwise from the host's film.
   */
  private metrics(): ExportMetrics {
    const { times, finishingTimes, durationSec } = this.steps
    return completeMetrics({
      totalElapsedMs: performance.now() - this.startedMs,
      ...times,
      ...(this.pictures?.figures ?? this.hostFilm?.figures ?? nothingDrawn),
      peakNativeWriteInFlight: this.road?.peakWritesInFlight ?? 0,
      nativeCaptureMs: 0,
      nativeWriteMs: 0,
      ...this.roadTaken(),
      ...(this.profile ? { backpressureProfile: this.profile.name } : {}),
      ...(durationSec > 0 ? { effectiveDurationSec: durationSec } : {}),
      ...(Object.keys(finishingTimes).length > 0 ? { finalizationStageMs: finishingTimes } : {}),
    })
  }
}
