/*
 * Takes encoded H.264 chunks, sends them in batches to an FFmpeg session of the host and lets that
 * finish the MP4. Opening checks the configuration and starts the session; start sets the sound
 * going while pictures already arrive through take. Finishing needs a strict order: all writes,
 * then the sound's options, then the host's own finish. Failed writes, failed sound and cancelling
 * meet in one FirstFailure, which keeps the first reason and wakes whoever waits.
 */
import type { ExportAudioMuxOptions } from '../../bridge/export-records'
import type { ChunkData } from '../../workers/codec-protocol'
import { WorkerVideoEncoder } from '../media/worker-video-encoder'
import type { ExportEncodingMode } from '../model/export-settings'
import { pageObjects } from '../shell/page-objects'
import type { EncoderPath } from './encoder-path'
import type { ProgressReporter } from './export-progress'
import { discardFile, finishedFileOf, type ExportRoad, type PlannedSound, type FinishedFile, type PictureEncoding } from './export-road'
import { FirstFailure } from './first-failure'
import { encodingModeOrDefault, resolveBackpressureProfile } from './pacing'
import { keyFrameIntervalOf } from './page-mp4'
import type { RunSteps } from './run-steps'

export interface HostMp4Config {
  width: number
  height: number
  frameRate: number
  bitrate: number
  encodingMode?: ExportEncodingMode
  preferredEncoderPath?: EncoderPath | null
}

/**
 * How many pictures may wait inside the encoder; passed on as maxInside, since the encoder itself
 * is run elsewhere.
 */
const NATIVE_ENCODER_QUEUE_LIMIT = 64
/**
 * A batch goes out at 12 chunks or 2 MiB, whichever comes first: small chunks share a call to the
 * host, and large ones do not pile up.
 */
const NATIVE_WRITE_BATCH_MAX_CHUNKS = 12
const NATIVE_WRITE_BATCH_MAX_BYTES = 2 * 1024 * 1024
const KEY_FRAME_INTERVAL = 300
/** FFmpeg only copies picture and sound by then, hundreds of times as fast as they play. */
const WRITING_SPEED = 300

/** The page sends bare H.264, and the host's FFmpeg writes the MP4 with its sound. */
export class HostMp4 implements ExportRoad {
  readonly encodeBackend = 'ffmpeg'
  encoderName = 'h264-stream-copy'
  peakWritesInFlight = 0
  readonly encoding: PictureEncoding
  private readonly sessionId: string
  private readonly maxWritesInFlight: number
  private readonly steps: RunSteps
  private readonly progress: ProgressReporter
  private readonly failure = new FirstFailure()
  private batch: Uint8Array[] = []
  private batchBytes = 0
  private writesInFlight = 0
  /** What FFmpeg is told about the sound, once that is ready. */
  private sound: Promise<ExportAudioMuxOptions> = Promise.resolve({ audioMode: 'none' })
  private hasSound = false

  /** Throws with the reason when this road is closed here. */
  static async open(config: HostMp4Config, steps: RunSteps, progress: ProgressReporter): Promise<HostMp4> {
    const { width, height, frameRate, bitrate } = config
    const host = pageObjects.appApi
    if (!host) throw new Error('Devido export is not available in this build.')
    // Colour in 4:2:0 is stored for blocks of two by two pixels, so an odd width or height has no
    // fitting plane.
    if (width % 2 !== 0 || height % 2 !== 0) throw new Error(`Devido export requires even output dimensions (${width}x${height}).`)
    const encoder: VideoEncoderConfig = {
      codec: 'avc1.640034', width, height, bitrate, framerate: frameRate,
      // Hardware, unless the machine is known to have none.
      hardwareAcceleration: config.preferredEncoderPath?.hardwareAcceleration ?? 'prefer-hardware',
      avc: { format: 'annexb' },
    }
    const encodingMode = encodingModeOrDefault(config.encodingMode)
    // Comes before the session is started, so that an unsupported size leaves nothing to cancel on
    // the host.
    const { supported } = await WorkerVideoEncoder.isConfigSupported(encoder)
    if (!supported) throw new Error(`H.264 Annex B encoding is not supported at ${width}x${height}.`)
    const started = await host.nativeVideoExportStart({
      width, height, frameRate, bitrate, encodingMode, inputMode: 'h264-stream',
    })
    if (!started.success || typeof started.sessionId !== 'string') {
      throw new Error(started.error ?? 'Devido export could not be started on this system.')
    }
    // The number of writes that may be under way comes from the profile for this size, rate and
    // mode.
    const { maxInFlightNativeWrites } = resolveBackpressureProfile({ ...config, encodeBackend: 'ffmpeg' })
    // Encoders on the processor often need less than they may take, whatever the mode: what they leave behind goes sooner.
    const keyFrameInterval = encodingMode === 'quality' ? keyFrameIntervalOf(encodingMode, frameRate) : KEY_FRAME_INTERVAL
    const encoding = { config: encoder, keyFrameInterval, maxInside: NATIVE_ENCODER_QUEUE_LIMIT }
    return new HostMp4(started.sessionId, encoding, maxInFlightNativeWrites, steps, progress)
  }

  private constructor(sessionId: string, encoding: PictureEncoding, maxWritesInFlight: number, steps: RunSteps, progress: ProgressReporter) {
    this.sessionId = sessionId
    this.maxWritesInFlight = maxWritesInFlight
    this.encoding = encoding
    this.steps = steps
    this.progress = progress
  }

  async start({ audio, plan, durationSec }: PlannedSound): Promise<void> {
    this.hasSound = plan.audioMode !== 'none'
    // Expected time for the final writing: a film of 600 seconds with sound counts as 600 / 300 =
    // 2 seconds.
    this.progress.writingSec = this.hasSound ? durationSec / WRITING_SPEED : 0
    // Not awaited: the promise is kept for finish, so sound and pictures are prepared side by
    // side.
    this.sound = audio.hostOptions(plan, durationSec, (fraction) => this.progress.reportSound(fraction))
    // Told at once to whoever sends the pictures.
    this.sound.catch((error) => this.failure.set(error))
  }

  /**
   * Resolves when there is room for more, which is how a slow host holds back the pictures. Called
   * without a wait in between, it could let writes exceed the limit.
   */
  async take({ data }: ChunkData): Promise<void> {
    const bytes = new Uint8Array(data)
    this.batch.push(bytes)
    this.batchBytes += bytes.byteLength
    // Runs up to its first await at once, so the new write is already counted in the line below.
    // With a limit of 1, the take that brings the twelfth chunk waits until that batch is written.
    if (this.batch.length >= NATIVE_WRITE_BATCH_MAX_CHUNKS || this.batchBytes >= NATIVE_WRITE_BATCH_MAX_BYTES) void this.send()
    await this.failure.until(() => this.writesInFlight < this.maxWritesInFlight)
  }

  private async send(): Promise<void> {
    if (this.batch.length === 0) return
    const batch = this.batch
    // Emptied before the await, so that chunks taken during the write start a new batch.
    this.batch = []
    this.batchBytes = 0
    this.writesInFlight += 1
    this.peakWritesInFlight = Math.max(this.peakWritesInFlight, this.writesInFlight)
    try {
      const answer = await pageObjects.appApi!.nativeVideoExportWriteFrames(this.sessionId, batch)
      if (!answer.success) throw new Error(answer.error ?? 'Failed to write H.264 chunks to native encoder')
    } catch (error) {
      // Kept instead of thrown, because nobody awaits send; the next take or finish throws it.
      this.failure.set(error)
    }
    // Runs after success and failure alike. Without it, finish would wait for a count of zero that
    // never comes.
    this.writesInFlight -= 1
    this.failure.notify()
  }

  async finish(): Promise<FinishedFile> {
    const steps = this.steps
    // Sends what is left, often fewer than 12 chunks. The write is counted at once, so the wait
    // below includes it.
    void this.send()
    // Throws a stored failure even when no write is under way, so a file with a missing batch is
    // not finished.
    await steps.step(this.failure.until(() => this.writesInFlight === 0))
    // FFmpeg's finish takes these options as an argument, so the sound must be ready first.
    // Without sound the promise has long been settled with audioMode none.
    const options = await steps.finish({
      name: 'editedAudioRenderMs', stage: 'Devido edited audio rendering', work: this.sound, workload: 'audio', progressAware: true,
    })
    this.progress.reportFinalizing(99)
    const answer = await steps.finish({
      name: 'nativeExportFinalizeMs', stage: 'Devido export finalization', workload: this.hasSound ? 'audio' : 'default',
      work: pageObjects.appApi!.nativeVideoExportFinish(this.sessionId, options),
      // A finished file handed over here is discarded, so that it does not stay on the disk
      // without an owner.
      letGo: ({ tempPath }) => void discardFile({ tempFilePath: tempPath }),
    })
    if (answer.metrics) steps.finishingTimes.ffmpegAudioMuxBreakdown = answer.metrics
    // The host's answer replaces the name assumed until then, if it gives one.
    if (typeof answer.encoderName === 'string') this.encoderName = answer.encoderName
    return finishedFileOf(answer, 'Failed to finalize Devido export')
  }

  /** The host's FFmpeg stops, and its file goes. */
  cancel(): void {
    // A take that waits for room wakes and throws. If something failed earlier, that stays the
    // reason, as set keeps the first error.
    this.failure.set(new Error('The host no longer takes pictures'))
    // Not awaited, and a refusal is ignored: cancelling has nobody left to report to.
    void pageObjects.appApi?.nativeVideoExportCancel(this.sessionId).catch(() => {})
  }
}
