/*
 * Builds an MP4 in the page from chunks that are encoded elsewhere. `open` finds a supported
 * encoder setting and publishes it as `encoding`; `start` opens the muxer and sets the sound
 * going; `take` adds each picture chunk; `finish` closes the file. Sound goes one of two ways: it
 * is written into the muxer alongside the pictures, or the host prepares options for it and FFmpeg
 * adds it to the finished silent file. In both cases an early sound failure is passed to the
 * muxer.
 */
import type { ExportAudioMuxOptions } from '../../bridge/export-records'
import type { ChunkData } from '../../workers/codec-protocol'
import { WorkerVideoEncoder } from '../media/worker-video-encoder'
import type { ExportEncodingMode } from '../model/export-settings'
import { pageObjects } from '../shell/page-objects'
import { defaultH264Codec, type EncoderPath } from './encoder-path'
import { ExportMuxer } from './export-muxer'
import { discardFile, finishedFileOf, type ExportRoad, type PlannedSound, type FinishedFile, type PictureEncoding } from './export-road'
import { encodeQueueLimit, encodingModeOrDefault } from './pacing'
import type { ProgressReporter } from './export-progress'
import type { RunSteps } from './run-steps'

export interface PageMp4Config {
  width: number
  height: number
  frameRate: number
  bitrate: number
  codec?: string
  encodingMode?: ExportEncodingMode
  preferredEncoderPath?: EncoderPath | null
  maxEncodeQueue?: number
}

/** High, Main and Baseline at a level that takes every size, then Main and Baseline at one that small encoders know. */
const codecOrder = [defaultH264Codec, 'avc1.4d4033', 'avc1.420033', 'avc1.4d401f', 'avc1.42001f']

const modes: Record<ExportEncodingMode, { latencyModes: LatencyMode[]; keyFrameSeconds: number }> = {
  fast: { latencyModes: ['realtime', 'quality'], keyFrameSeconds: 4 },
  balanced: { latencyModes: ['realtime', 'quality'], keyFrameSeconds: 3 },
  quality: { latencyModes: ['quality', 'realtime'], keyFrameSeconds: 2.5 },
}

/**
 * A long gap between key frames suits speed, a short one quality: at 30 frames a second 120 in
 * fast mode and 75 in quality mode.
 */
export const keyFrameIntervalOf = (mode: ExportEncodingMode, frameRate: number) => Math.max(1, Math.round(frameRate * modes[mode].keyFrameSeconds))

/** Every way to try, hardware before software, a way that is known to work first among its kind. */
function encoderCandidates({ preferredEncoderPath: preferred, codec }: PageMp4Config): EncoderPath[] {
  // Missing names are dropped and repeated ones kept at their first place, so a preferred codec
  // leads the list without being tried twice.
  const codecs = [...new Set([preferred?.codec, codec, ...codecOrder].filter((name): name is string => Boolean(name)))]
  return (['prefer-hardware', 'prefer-software'] as const).flatMap((hardwareAcceleration) => {
    const first = preferred?.hardwareAcceleration === hardwareAcceleration ? [preferred.codec] : []
    return [...new Set([...first, ...codecs])].map((name) => ({ codec: name, hardwareAcceleration }))
  })
}

async function findEncoding(config: PageMp4Config): Promise<PictureEncoding> {
  const { width, height, bitrate, frameRate, encodingMode } = config
  const mode = encodingModeOrDefault(encodingMode)
  const candidates = encoderCandidates(config)
  for (const path of candidates) {
    // The latency modes are the inner loop, so a path is given up only after both were refused.
    for (const latencyMode of modes[mode].latencyModes) {
      const encoder: VideoEncoderConfig = { ...path, width, height, bitrate, framerate: frameRate, bitrateMode: 'variable', latencyMode }
      if (!(await WorkerVideoEncoder.isConfigSupported(encoder)).supported) continue
      // Besides the encoder's settings, whoever encodes learns here how often to ask for a key
      // frame and how many frames may be under way.
      return {
        config: encoder,
        keyFrameInterval: keyFrameIntervalOf(mode, frameRate),
        maxInside: config.maxEncodeQueue ?? encodeQueueLimit(frameRate, encodingMode),
      }
    }
  }
  // Lists each path once, although each was asked for in two latency modes.
  const tried = candidates.map((path) => `${path.codec}/${path.hardwareAcceleration}`).join(', ')
  throw new Error(
    `Video encoding not supported on this system. Tried encoder paths: ${tried} at ${width}x${height}. ` +
      'Your browser or hardware may not support H.264 encoding at this resolution. Try exporting at a lower quality setting.',
  )
}

/** The page writes the MP4 itself. Sound that FFmpeg makes from one file alone is left to the host, which is quicker. */
export class PageMp4 implements ExportRoad {
  readonly encodeBackend = 'webcodecs'
  readonly peakWritesInFlight = 0
  readonly encoding: PictureEncoding
  private readonly config: PageMp4Config
  private readonly steps: RunSteps
  private readonly progress: ProgressReporter
  private muxer: ExportMuxer | null = null
  /** What the host is told about the sound that its FFmpeg makes. */
  private hostSound: Promise<ExportAudioMuxOptions> | null = null
  /** Sound on its way into the file. */
  private writing: Promise<void> | null = null
  private isFirst = true

  /** Fails when nothing here encodes H.264. */
  static async open(config: PageMp4Config, steps: RunSteps, progress: ProgressReporter): Promise<PageMp4> {
    // The search comes first, so an instance exists only with a setting the encoder has accepted.
    return new PageMp4(config, await findEncoding(config), steps, progress)
  }

  private constructor(config: PageMp4Config, encoding: PictureEncoding, steps: RunSteps, progress: ProgressReporter) {
    this.config = config
    this.encoding = encoding
    this.steps = steps
    this.progress = progress
  }

  get encoderName(): string {
    const { codec, hardwareAcceleration, latencyMode } = this.encoding.config
    return [codec, hardwareAcceleration, latencyMode].join('/')
  }

  get usesHardware(): boolean {
    // Tells what was asked for; WebCodecs treats the preference as a hint, so it does not prove
    // that hardware is at work.
    return this.encoding.config.hardwareAcceleration === 'prefer-hardware'
  }

  async start(sound: PlannedSound): Promise<void> {
    const { audio, plan, durationSec } = sound
    const hostMakesSound = plan.strategy === 'filtergraph-fast-path'
    // When the host makes the sound, the muxer is told to expect none, and the file it writes is
    // silent.
    const muxer = new ExportMuxer(this.config, hostMakesSound ? 'none' : plan.muxing)
    // Kept before the muxer is initialized, so that `cancel` can destroy it during that wait.
    this.muxer = muxer
    await this.steps.step(muxer.initialize(), () => muxer.destroy())
    if (hostMakesSound) {
      // Started now and not awaited, so the sound is prepared while pictures are still coming;
      // `addSound` collects the result.
      this.hostSound = audio.hostOptions(plan, durationSec, () => {})
      // Gives an early rejection a handler and stops the pictures through the muxer. The field
      // still holds the original promise, so `addSound` would see the same error.
      this.hostSound.catch((error) => muxer.fail(error))
    } else if (plan.audioMode !== 'none') this.writing = this.writeSound(muxer, sound)
  }

  /** A failure reaches whoever writes the pictures. */
  private async writeSound(muxer: ExportMuxer, { audio, plan, durationSec }: PlannedSound): Promise<void> {
    try {
      await audio.writeInto(muxer, plan, durationSec, (fraction) => this.progress.reportSound(fraction))
      // Reached only when all the sound is written; after an error the muxer is told of the
      // failure instead.
      muxer.endSound()
    } catch (error) {
      // Nothing is thrown on, because nobody awaits this work until `finish`.
      muxer.fail(error)
    }
  }

  /**
   * Needs `start` to have run. The returned promise is the muxer's own, so a caller that awaits it
   * moves at the pace of the file.
   */
  take(chunk: ChunkData, meta?: EncodedVideoChunkMetadata): Promise<void> {
    const described = this.isFirst ? this.describe(meta) : meta
    this.isFirst = false
    return this.muxer!.addVideoChunk(chunk, described)
  }

  /** The MP4's header is made from the first chunk's description, which must name the size that was asked for. */
  private describe(meta?: EncodedVideoChunkMetadata): EncodedVideoChunkMetadata | undefined {
    const config = meta?.decoderConfig
    // Only metadata with a description is changed, and as a copy, so the encoder's object stays as
    // it was.
    if (!config?.description) return meta
    return { ...meta, decoderConfig: { ...config, codedWidth: this.config.width, codedHeight: this.config.height } }
  }

  async finish(): Promise<FinishedFile> {
    const steps = this.steps
    const muxer = this.muxer!
    // The end of the pictures is announced before the wait for the sound, so the muxer knows it
    // while sound is still being written.
    muxer.endPicture()
    if (this.writing) {
      // Sound must be complete before the muxer is finalized, or its last part would come too late
      // for the file.
      await steps.finish({ name: 'audioProcessingMs', stage: 'audio processing', work: this.writing, workload: 'audio', progressAware: true })
    }
    this.progress.reportFinalizing(99)
    // The result is either a path, when the muxer streamed to disk, or a blob held in memory. A
    // file handed to `letGo` is discarded, so that it does not stay behind.
    const file = await steps.finish({
      name: 'muxerFinalizeMs', stage: 'muxer finalization', workload: this.writing ? 'audio' : 'default',
      work: muxer.finalize().then((muxed): FinishedFile => (muxed.mode === 'stream' ? { tempFilePath: muxed.tempFilePath } : { blob: muxed.blob })),
      letGo: (late) => void discardFile(late),
    })
    return this.hostSound ? this.addSound(file, this.hostSound) : file
  }

  private async addSound(silent: FinishedFile, sound: Promise<ExportAudioMuxOptions>): Promise<FinishedFile> {
    const { tempFilePath } = silent
    // The host adds sound to a file it can open by path, so a film held as a blob cannot go this
    // way.
    if (!tempFilePath) throw new Error('FFmpeg audio fallback is unavailable in this environment.')
    try {
      // The mux takes these options as an argument, so it cannot start before the sound's
      // preparation has ended.
      const options = await this.steps.finish({ name: 'editedAudioRenderMs', stage: 'FFmpeg audio encoding', work: sound, workload: 'audio' })
      const answer = await this.steps.finish({
        name: 'ffmpegAudioMuxMs', stage: 'FFmpeg audio muxing', work: pageObjects.appApi!.muxExportedVideoAudioFromPath(tempFilePath, options), workload: 'audio',
        letGo: ({ tempPath }) => void discardFile({ tempFilePath: tempPath }),
      })
      if (answer.metrics) this.steps.finishingTimes.ffmpegAudioMuxBreakdown = answer.metrics
      return finishedFileOf(answer, 'Failed to mux exported audio with FFmpeg')
    } catch (error) {
      // Discarding the file also ends the mux that reads it.
      void discardFile(silent)
      // The discard is not awaited, so the error reaches the caller at once and is not replaced by
      // a failed cleanup.
      throw error
    }
  }

  cancel(): void {
    // Before `start` there is no muxer, and cancelling does nothing.
    this.muxer?.destroy()
  }
}
