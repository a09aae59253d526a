/*
 * Offers a whole film to the host and gives back the finished file, or null so that the page can
 * make it instead. An attempt reads the recording's metadata, checks the skip reasons, describes
 * the scene, paints the background, prepares the sound and then sends one request. Progress
 * messages and the final answer update the same road and frame count, which the getters expose. A
 * cancel passes through as an error, while other failures end in null with a reason where one is
 * known.
 */
import { errorText } from '../../../bridge/error-text'
import type { StaticLayoutExportProgress, StaticLayoutExportRequest, StaticLayoutExportResult } from '../../../bridge/static-layout-records'
import { toLocalMediaPath } from '../../media/media-address'
import type { ExportEncodingMode } from '../../model/export-settings'
import { clampRange } from '../../model/values'
import type { SceneProject } from '../../render/scene/scene'
import { pageObjects } from '../../shell/page-objects'
import type { ExportAudio } from '../export-audio'
import { getRuntimePlatform } from '../export-errors'
import type { ProgressReporter, RoadTaken } from '../export-progress'
import { discardFile, type FinishedFile } from '../export-road'
import { nothingDrawn, type PictureFigures } from '../film-pictures'
import { outputFrameCount, type SpeedRange, type TimeRange } from '../output-grid'
import { encodingModeOrDefault } from '../pacing'
import { ExportCancelled, type RunSteps } from '../run-steps'
import { StreamingVideoDecoder } from '../streaming-video-decoder'
import { resolveNativeStaticLayoutBackground, type StaticLayoutBackground } from './background-file'
import { describeLayout, type LayoutDescription } from './layout-description'
import { getNativeStaticLayoutSkipReasons, hasSoftness } from './skip-reasons'

/** What the host is offered before the page makes a film itself. */
export interface StaticLayoutChoice {
  project: SceneProject
  /** The host may use the compositors of Windows. */
  experimentalNativeExport: boolean
  /** And the one for NVIDIA cards. */
  experimentalNvidiaCudaExport: boolean
}

export interface StaticLayoutConfig extends StaticLayoutChoice {
  videoUrl: string
  width: number
  height: number
  frameRate: number
  bitrate: number
  encodingMode?: ExportEncodingMode
  trimRegions?: readonly TimeRange[]
  speedRegions?: readonly SpeedRange[]
  createAudio: () => ExportAudio
}

/** The page makes the film after all. */
class LayoutDeclined extends Error {
  /**
   * The first is reported as the main one. An empty list is allowed: the film is declined, but no
   * reason is recorded.
   */
  readonly reasons: readonly string[]
  constructor(reasons: readonly string[], message = reasons.join(', ')) {
    super(message)
    this.reasons = reasons
  }
}

const CHUNK_SEC = 120
/** Until the host is finished, the bar leaves room for what comes after the last frame. */
const LARGEST_SHARE_SHOWN = 0.95

const discardBackground = ({ backgroundImagePath }: StaticLayoutBackground) => void discardFile({ tempFilePath: backgroundImagePath ?? undefined })
/**
 * A timer and not a resolved promise, which would go on before the page could handle input or
 * draw.
 */
const nextTask = () => new Promise<void>((resolve) => setTimeout(resolve))

/** A film that the host makes alone, from one description of its whole look. */
export class StaticLayoutFilm {
  private readonly config: StaticLayoutConfig
  private readonly steps: RunSteps
  private readonly progress: ProgressReporter
  /**
   * Ties progress messages and the cancel call to this film, as the host's messages may belong to
   * others.
   */
  private readonly sessionId = `tavrix-static-layout-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
  private recording: StreamingVideoDecoder | null = null
  private audio: ExportAudio | null = null
  private road: RoadTaken = {}
  /**
   * True from just before the request until its answer or a cancel; only then is there something
   * for the host to stop.
   */
  private isWithHost = false
  private totalFrames = 0
  /**
   * Capped below the total while the host works; `note` sets it to the full count once the film is
   * there.
   */
  private framesDone = 0

  constructor(config: StaticLayoutConfig, steps: RunSteps, progress: ProgressReporter) {
    this.config = config
    this.steps = steps
    this.progress = progress
  }

  /** What makes the film or, once it was declined, why the host does not. */
  get roadTaken(): RoadTaken {
    return this.road
  }

  get missingMedia(): readonly string[] {
    return this.audio?.missingMedia ?? []
  }

  get figures(): PictureFigures {
    return { ...nothingDrawn, frameCount: this.framesDone }
  }

  /** Null when the host does not make it; nothing is left of the attempt then. */
  async make(options: { forceReadableFileSource: boolean }): Promise<FinishedFile | null> {
    try {
      // The `await` matters: without it a rejection would pass by the catch below.
      return await this.offer(options)
    } catch (error) {
      // Returning null here would let the page start on a film that the user has cancelled.
      if (error instanceof ExportCancelled) throw error
      console.warn('[export] The host does not make this film alone:', error)
      const reasons = error instanceof LayoutDeclined ? error.reasons : ['native-static-runtime-failed']
      this.road = reasons.length > 0 ? { nativeStaticLayoutSkipReason: reasons[0], nativeStaticLayoutSkipReasons: reasons } : {}
      // The page counts from the start, so frames that the host had reached must not remain in the
      // figures.
      this.framesDone = 0
      this.letGo()
      return null
    }
  }

  /**
   * The flag is read before it is cleared. The host's answer to the cancel is not awaited and a
   * failure of it is ignored, so this returns at once.
   */
  cancel(): void {
    if (this.isWithHost) void pageObjects.appApi!.nativeStaticLayoutExportCancel(this.sessionId).catch(() => {})
    this.isWithHost = false
    this.letGo()
  }

  /**
   * Can be called again without harm, since both fields are empty after the first time.
   */
  private letGo(): void {
    this.recording?.destroy()
    this.audio?.cancel()
    this.recording = this.audio = null
  }

  private async offer(options: { forceReadableFileSource: boolean }): Promise<FinishedFile> {
    const { steps, config } = this
    const { project, videoUrl, width, height, frameRate, trimRegions, speedRegions } = config
    const recording = new StreamingVideoDecoder()
    // Kept in a field at once, so that a cancel can destroy it while the metadata is still
    // loading.
    this.recording = recording
    const video = await steps.timed('metadataLoadMs', recording.loadMetadata(videoUrl, options))
    const pieces = recording.piecesOf(trimRegions, speedRegions)
    // Only the metadata was needed. The field still holds it, so `letGo` may destroy it a second
    // time.
    recording.destroy()
    this.totalFrames = outputFrameCount(pieces, frameRate)
    // Taken from whole frames and not from the regions, so picture and sound are given the same
    // length: 180 frames at 30 a second make 6 seconds.
    const durationSec = this.totalFrames / frameRate
    steps.durationSec = durationSec

    const audio = config.createAudio()
    this.audio = audio
    const plan = await steps.step(audio.plan(video))
    // How far the last piece goes beyond the video stream: an end at 10 with a stream of 9.5 gives
    // 0.5, and any tail above 0 is a skip reason. An unknown stream length gives minus infinity,
    // which leaves the decision to the sound.
    const stillSec = (pieces.at(-1)?.endSec ?? 0) - (video.streamDuration ?? Infinity)
    const tailSec = Math.max(stillSec, audio.tailPastVideoSec(durationSec))
    const reasons = getNativeStaticLayoutSkipReasons({ ...config, pieces, tailSec, firstStampSec: video.mediaStartTime })
    if (reasons.length > 0) throw new LayoutDeclined(reasons)

    // Each pause is a step of its own, so a cancel can take hold in the middle of a long walk
    // through the frames.
    const description = await steps.step(describeLayout({ project, width, height, video, pieces, frameRate }, () => steps.step(nextTask())))
    if (typeof description === 'string') throw new LayoutDeclined([description])
    // Gives a failed painting its own reason, which would otherwise be reported as a general
    // runtime failure.
    const painting = resolveNativeStaticLayoutBackground(project, { width, height }).catch((error) => {
      throw new LayoutDeclined(['unsupported-background'], errorText(error))
    })
    // The second argument takes a background that is finished only after a cancel, so that its
    // file does not stay behind.
    const background = await steps.step(painting, discardBackground)
    // Already resolved, so that the background is discarded straight away if the sound fails
    // before the host is asked.
    let answered: Promise<unknown> = Promise.resolve()
    try {
      const report = (audioProgress: number) => this.progress.report(0, this.totalFrames, 'preparing', { audioProgress })
      const audioOptions = await steps.step(audio.hostOptions(plan, durationSec, report))
      const asked = this.ask({ ...description, ...background, durationSec, audioOptions })
      // Swallows the failure for the clean-up only; the line below still sees it through `asked`.
      answered = asked.catch(() => {})
      return await steps.step(asked, (late) => void discardFile(late))
    } finally {
      // The host reads it until it has answered, also after a cancel.
      void answered.then(() => discardBackground(background))
    }
  }

  private async ask(film: LayoutDescription & StaticLayoutBackground & Pick<StaticLayoutExportRequest, 'durationSec' | 'audioOptions'>): Promise<FinishedFile> {
    const { videoUrl, bitrate, encodingMode, experimentalNativeExport, experimentalNvidiaCudaExport } = this.config
    const host = pageObjects.appApi!
    const usesWindows = experimentalNativeExport && getRuntimePlatform() === 'win32'
    // A first guess from the settings. Progress messages and the answer replace the name when they
    // bring one.
    this.road = { encodeBackend: 'ffmpeg', encoderName: usesWindows ? 'windows-native-compositor' : 'static-layout-h264-nvenc' }
    this.progress.restart()
    this.progress.report(0, this.totalFrames, 'preparing')
    // Listens before asking, or the first messages could be missed.
    const stopListening = host.onNativeStaticLayoutExportProgress((progress) => this.follow(progress))
    this.isWithHost = true
    const startedMs = performance.now()
    try {
      const answer = await host.nativeStaticLayoutExport({
        ...film,
        sessionId: this.sessionId,
        inputPath: toLocalMediaPath(videoUrl)!,
        bitrate,
        encodingMode: encodingModeOrDefault(encodingMode),
        chunkDurationSec: CHUNK_SEC,
        experimentalWindowsGpuCompositor: experimentalNativeExport,
        experimentalNvidiaCudaExport,
      })
      // Success without a path counts as a refusal too, as there would be no file to hand on.
      if (!answer.success || !answer.tempPath) throw new LayoutDeclined([], answer.error)
      // After a cancel the late answer must not move the bar or the figures any more.
      if (!this.steps.isCancelled) this.note(answer, performance.now() - startedMs)
      return { tempFilePath: answer.tempPath, ...(hasSoftness(this.config.project) && { isWithoutSoftness: true }) }
    } finally {
      this.isWithHost = false
      stopListening()
    }
  }

  private note({ encoderName, metrics }: StaticLayoutExportResult, elapsedMs: number): void {
    const { times, finishingTimes } = this.steps
    this.road = { encodeBackend: 'ffmpeg', encoderName: encoderName ?? this.road.encoderName }
    this.framesDone = this.totalFrames
    // With 10,000 ms in all and 8,000 in chunks, 2,000 are left for finalizing. Without metrics
    // the whole time counts as decoding and finalizing gets 0.
    times.decodeLoopMs = metrics?.chunkExecMs ?? elapsedMs
    times.finalizationMs = Math.max(0, elapsedMs - times.decodeLoopMs)
    finishingTimes.nativeExportFinalizeMs = elapsedMs
    if (metrics) finishingTimes.ffmpegAudioMuxBreakdown = metrics
    this.reportFinalizing(99)
  }

  private reportFinalizing(renderProgress: number): void {
    this.progress.report(this.totalFrames, this.totalFrames, 'finalizing', { renderProgress })
  }

  /** The host counts on its own: what is shown never goes back, unless another program begins anew. */
  private follow({ sessionId, backend, stage, currentFrame, totalFrames, percentage, instantFps, averageFps }: StaticLayoutExportProgress): void {
    if (sessionId !== this.sessionId || this.steps.isCancelled) return
    if (backend) this.road = { ...this.road, encoderName: backend }
    // Sets the count back to 0, which is what lets another program start anew; every other message
    // can only keep or raise it.
    if (stage === 'preparing' || (stage !== 'finalizing' && currentFrame === 0 && percentage <= 3)) {
      this.framesDone = 0
      this.progress.report(0, this.totalFrames, 'preparing')
      return
    }
    // The host may be ahead in either figure, so the larger one counts: frame 0 at 50 percent of
    // 180 is taken as 90.
    const reached = Math.max(currentFrame, Math.floor((totalFrames * percentage) / 100))
    // Of 180 frames at most 171 are shown. A film of one frame gives 0, and so does an empty one.
    const mostShown = Math.max(0, Math.min(this.totalFrames - 1, Math.floor(LARGEST_SHARE_SHOWN * this.totalFrames)))
    this.framesDone = Math.min(mostShown, Math.max(this.framesDone, reached))
    // Held between 96 and 99, above the share shown for frames and no higher than the 99 that
    // `note` reports: 98.5 stays, 90 becomes 96.
    if (stage === 'finalizing') this.reportFinalizing(clampRange(percentage, 96, 99))
    else if (reached >= totalFrames) this.reportFinalizing(96)
    else this.progress.report(this.framesDone, this.totalFrames, 'extracting', { renderFps: instantFps || averageFps })
  }
}
