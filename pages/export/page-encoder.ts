/*
 * Turns drawn frames into H.264 chunks and passes them to a muxer in order. `start` asks the
 * engine for the first supported mix of codec, hardware preference and latency mode, and builds
 * the encoder from it. `writeTo` must then name the muxer before `encode` is called. Each frame
 * waits for room, is encoded, and comes back as a chunk that joins a chain of writes; it frees its
 * place only once it is written. Errors from the encoder and the muxer meet in one shared failure,
 * which `flush` checks.
 */
import { WorkerVideoEncoder } from '../media/worker-video-encoder'
import { defaultH264Codec, type EncoderPath } from './encoder-path'
import { createEncoderStats, FirstFailure, waitForRoom, type ExportEncoder } from './export-encoder'
import type { ExportMuxer } from './export-muxer'
import { encodeQueueLimit, encodingModeOrDefault, type EncodingMode } from './pacing'

export interface PageEncoderConfig {
  width: number
  height: number
  frameRate: number
  bitrate: number
  codec?: string
  encodingMode?: EncodingMode
  preferredEncoderPath?: EncoderPath | null
  maxEncodeQueue?: number
}

/** High, Main and Baseline at a level that takes every size, then Main and Baseline at one that small encoders know. */
const codecOrder = [defaultH264Codec, 'avc1.4d4033', 'avc1.420033', 'avc1.4d401f', 'avc1.42001f']

/**
 * The order of the latency modes is the order of trying; the second is a fallback for encoders
 * that refuse the first.
 */
const modes: Record<EncodingMode, { latencyModes: LatencyMode[]; keyFrameSeconds: number }> = {
  fast: { latencyModes: ['realtime', 'quality'], keyFrameSeconds: 4 },
  balanced: { latencyModes: ['realtime', 'quality'], keyFrameSeconds: 3 },
  quality: { latencyModes: ['quality', 'realtime'], keyFrameSeconds: 2.5 },
}

/**
 * Counted in frames: balanced at 30 frames a second gives a key frame every 90. Never below 1, as
 * `encode` divides by it.
 */
export const keyFrameInterval = (frameRate: number, mode?: EncodingMode) =>
  Math.max(1, Math.round(frameRate * modes[encodingModeOrDefault(mode)].keyFrameSeconds))

/** Every way to try, hardware before software, a way that is known to work first among its kind. */
export function encoderCandidates({ preferredEncoderPath: preferred, codec }: Pick<PageEncoderConfig, 'preferredEncoderPath' | 'codec'>): EncoderPath[] {
  // A set keeps the order of first appearance, so a codec named twice is tried once, at its
  // earliest place.
  const codecs = [...new Set([preferred?.codec, codec, ...codecOrder].filter((name): name is string => Boolean(name)))]
  return (['prefer-hardware', 'prefer-software'] as const).flatMap((hardwareAcceleration) => {
    const first = preferred?.hardwareAcceleration === hardwareAcceleration ? [preferred.codec] : []
    return [...new Set([...first, ...codecs])].map((name) => ({ codec: name, hardwareAcceleration }))
  })
}

async function findConfig(config: PageEncoderConfig): Promise<{ path: EncoderPath; encoderConfig: VideoEncoderConfig }> {
  const { width, height, bitrate, frameRate } = config
  const candidates = encoderCandidates(config)
  for (const path of candidates) {
    // Both latency modes of a path are asked before the next path, so a better codec in the second
    // mode wins over a later codec in the first.
    for (const latencyMode of modes[encodingModeOrDefault(config.encodingMode)].latencyModes) {
      const encoderConfig: VideoEncoderConfig = { ...path, width, height, bitrate, framerate: frameRate, bitrateMode: 'variable', latencyMode }
      if ((await WorkerVideoEncoder.isConfigSupported(encoderConfig)).supported) return { path, encoderConfig }
    }
  }
  const tried = candidates.map((path) => `${path.codec}/${path.hardwareAcceleration}`).join(', ')
  throw new Error(
    `Video encoding not supported on this system. Tried encoder paths: ${tried} at ${width}x${height}. ` +
      'Your browser or hardware may not support H.264 encoding at this resolution. Try exporting at a lower quality setting.',
  )
}

/** Encodes in the page's own engine and hands the chunks to the muxer in order. */
export class PageEncoder implements ExportEncoder {
  readonly encodeBackend = 'webcodecs'
  readonly encoderName: string
  readonly stats = createEncoderStats()
  readonly path: EncoderPath
  readonly #encoder: WorkerVideoEncoder
  readonly #config: PageEncoderConfig
  readonly #queueLimit: number
  readonly #keyFrameInterval: number
  readonly #failure = new FirstFailure()
  #muxer: ExportMuxer | null = null
  #muxing: Promise<void> = Promise.resolve()
  #firstChunk = true
  /** Frames handed to the encoder and not yet written into the file, so that a slow disk holds drawing back. */
  #inside = 0

  static async start(config: PageEncoderConfig): Promise<PageEncoder> {
    const { path, encoderConfig } = await findConfig(config)
    return new PageEncoder(config, path, encoderConfig)
  }

  private constructor(config: PageEncoderConfig, path: EncoderPath, encoderConfig: VideoEncoderConfig) {
    this.#config = config
    this.path = path
    this.encoderName = [path.codec, path.hardwareAcceleration, encoderConfig.latencyMode].join('/')
    // A limit given by the caller wins over the one derived from frame rate and mode.
    this.#queueLimit = config.maxEncodeQueue ?? encodeQueueLimit(config.frameRate, config.encodingMode)
    this.#keyFrameInterval = keyFrameInterval(config.frameRate, config.encodingMode)
    this.#encoder = new WorkerVideoEncoder({
      output: (chunk, meta) => this.#write(chunk, meta),
      error: (error) => this.#failure.set(error),
      // A shorter encoder queue may mean room, so whoever waits in `encode` has to look again.
      dequeue: () => this.#failure.notify(),
    })
    this.#encoder.configure(encoderConfig)
  }

  /** Chunks go here; must be set before the first frame. */
  writeTo(muxer: ExportMuxer): void {
    this.#muxer = muxer
  }

  async encode(frame: VideoFrame, frameIndex: number): Promise<void> {
    try {
      // The larger of the two counts decides: `#inside` also covers chunks waiting to be written,
      // which have already left the encoder's own queue.
      const hasRoom = () => Math.max(this.#inside, this.#encoder.encodeQueueSize) < this.#queueLimit
      await waitForRoom(hasRoom, this.#failure, this.stats)
      // Counted before the frame is handed over, so that its chunk can only lower the count
      // afterwards.
      this.#inside += 1
      this.stats.peakQueue = Math.max(this.stats.peakQueue, this.#inside)
      // Frame 0 is always a key frame, since 0 divides evenly by the interval.
      this.#encoder.encode(frame, { keyFrame: frameIndex % this.#keyFrameInterval === 0 })
    } finally {
      // The frame belongs to this method from the call on and is closed even when waiting or
      // encoding fails; callers must not use it again.
      frame.close()
    }
  }

  #write(chunk: EncodedVideoChunk, meta?: EncodedVideoChunkMetadata): void {
    const described = this.#firstChunk ? this.#describe(meta) : meta
    this.#firstChunk = false
    // Each write starts after the one before has ended, which keeps the chunks in order although
    // the encoder does not wait for them.
    this.#muxing = this.#muxing
      .then(() => this.#muxer!.addVideoChunk(chunk, described))
      .then(() => {
        this.#inside -= 1
        this.#failure.notify()
      })
      .catch((error) => this.#failure.set(error))
  }

  /** The MP4's header is made from the first chunk's description, which must name the size that was asked for. */
  #describe(meta?: EncodedVideoChunkMetadata): EncodedVideoChunkMetadata | undefined {
    const config = meta?.decoderConfig
    // Without a description there is nothing to correct, and the metadata passes through as it
    // came.
    if (!config?.description) return meta
    return { ...meta, decoderConfig: { ...config, codedWidth: this.#config.width, codedHeight: this.#config.height } }
  }

  async flush(): Promise<void> {
    this.#failure.throwIfSet()
    await this.#encoder.flush()
    // Read only after the encoder's flush, because chunks that arrive during it replace the chain
    // with a longer one.
    await this.#muxing
    // A failed write does not reject the chain, which catches it, so it has to be asked for here.
    this.#failure.throwIfSet()
  }

  close(): void {
    this.#encoder.close()
    // The failure is shared with the wait for room and with `flush`, so neither goes on as if the
    // encoder were still open.
    this.#failure.set(new Error('The encoder was closed'))
  }
}
