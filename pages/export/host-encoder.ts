/*
 * Turns frames into bare H.264 and passes it to a session on the host. After start has opened the
 * session, encode feeds the encoder, whose output gathers in a batch that goes out when it is
 * full. One shared failure carries errors from the encoder and the writes to whoever waits in
 * encode or flush. Since the host's writes count as room, a slow host holds back new frames. Call
 * flush after the last frame, then close.
 */
import { WorkerVideoEncoder } from '../media/worker-video-encoder'
import { createEncoderStats, FirstFailure, waitForRoom, type ExportEncoder } from './export-encoder'
import { encodingModeOrDefault, type EncodingMode } from './pacing'

export interface HostEncoderConfig {
  width: number
  height: number
  frameRate: number
  bitrate: number
  encodingMode?: EncodingMode
  /** Only where the machine is known to have no hardware encoder. */
  software?: boolean
}

/** Frames waiting inside the encoder. */
const NATIVE_ENCODER_QUEUE_LIMIT = 64
const NATIVE_WRITE_BATCH_MAX_CHUNKS = 12
const NATIVE_WRITE_BATCH_MAX_BYTES = 2 * 1024 * 1024
/**
 * At 30 frames a second, one key frame every 10 seconds.
 */
const KEY_FRAME_INTERVAL = 300

/** Encodes in the page and streams the bare H.264 to the host's FFmpeg, which writes the file and its sound. */
export class HostEncoder implements ExportEncoder {
  readonly encodeBackend = 'ffmpeg'
  encoderName = 'h264-stream-copy'
  readonly stats = createEncoderStats()
  readonly sessionId: string
  /**
   * Read anew at each check for room, so a change takes effect during the export.
   */
  maxWritesInFlight = 1
  readonly #encoder: WorkerVideoEncoder
  readonly #failure = new FirstFailure()
  #batch: Uint8Array[] = []
  #batchBytes = 0
  #writesInFlight = 0

  /** Throws with the reason when this road is closed here. */
  static async start(config: HostEncoderConfig): Promise<HostEncoder> {
    const { width, height, frameRate, bitrate } = config
    const host = window.appApi
    if (!host) throw new Error('Devido export is not available in this build.')
    // H.264 with 4:2:0 colour stores one colour sample for two by two pixels, so odd sizes do not
    // fit.
    if (width % 2 !== 0 || height % 2 !== 0) throw new Error(`Devido export requires even output dimensions (${width}x${height}).`)
    // Annex B puts the parameter sets into the stream itself. The output handler passes on chunk
    // bytes alone, so sets kept apart in the metadata would be lost.
    const encoderConfig: VideoEncoderConfig = {
      codec: 'avc1.640034', width, height, bitrate, framerate: frameRate,
      hardwareAcceleration: config.software ? 'prefer-software' : 'prefer-hardware',
      avc: { format: 'annexb' },
    }
    // Asked before the host starts, so that a refusal leaves no session behind.
    const { supported } = await WorkerVideoEncoder.isConfigSupported(encoderConfig)
    if (!supported) throw new Error(`H.264 Annex B encoding is not supported at ${width}x${height}.`)
    const started = await host.nativeVideoExportStart({
      width, height, frameRate, bitrate, encodingMode: encodingModeOrDefault(config.encodingMode), inputMode: 'h264-stream',
    })
    if (!started.success || typeof started.sessionId !== 'string') {
      throw new Error(started.error ?? 'Devido export could not be started on this system.')
    }
    return new HostEncoder(started.sessionId, encoderConfig)
  }

  private constructor(sessionId: string, encoderConfig: VideoEncoderConfig) {
    this.sessionId = sessionId
    this.#encoder = new WorkerVideoEncoder({
      output: (chunk) => {
        const bytes = new Uint8Array(chunk.byteLength)
        chunk.copyTo(bytes)
        this.#queue(bytes)
      },
      error: (error) => this.#failure.set(error),
      dequeue: () => this.#failure.notify(),
    })
    this.#encoder.configure(encoderConfig)
  }

  /**
   * Takes over the frame and closes it in every case, also when waiting fails.
   */
  async encode(frame: VideoFrame, frameIndex: number): Promise<void> {
    try {
      // Limits new frames, not writes: frames already inside the encoder can still fill batches
      // and raise the writes above the limit.
      const hasRoom = () =>
        this.#writesInFlight < this.maxWritesInFlight && this.#encoder.encodeQueueSize < NATIVE_ENCODER_QUEUE_LIMIT
      await waitForRoom(hasRoom, this.#failure, this.stats)
      this.#encoder.encode(frame, { keyFrame: frameIndex % KEY_FRAME_INTERVAL === 0 })
      this.stats.peakQueue = Math.max(this.stats.peakQueue, this.#encoder.encodeQueueSize)
    } finally {
      frame.close()
    }
  }

  /**
   * Runs in the encoder's callback and cannot wait, so the write goes on by itself; its errors end
   * up in the shared failure.
   */
  #queue(bytes: Uint8Array): void {
    this.#batch.push(bytes)
    this.#batchBytes += bytes.byteLength
    if (this.#batch.length >= NATIVE_WRITE_BATCH_MAX_CHUNKS || this.#batchBytes >= NATIVE_WRITE_BATCH_MAX_BYTES) void this.#send()
  }

  async #send(): Promise<void> {
    if (this.#batch.length === 0) return
    // The batch is swapped before the first await, so chunks that arrive during the write go into
    // the next one and none is sent twice.
    const batch = this.#batch
    this.#batch = []
    this.#batchBytes = 0
    this.#writesInFlight += 1
    this.stats.peakWritesInFlight = Math.max(this.stats.peakWritesInFlight, this.#writesInFlight)
    try {
      const answer = await window.appApi!.nativeVideoExportWriteFrames(this.sessionId, batch)
      if (!answer.success) throw new Error(answer.error ?? 'Failed to write H.264 chunks to native encoder')
    } catch (error) {
      this.#failure.set(error)
    }
    // Lowered before the notification, or those who wake would still see the old count and go back
    // to waiting.
    this.#writesInFlight -= 1
    this.#failure.notify()
  }

  async flush(): Promise<void> {
    this.#failure.throwIfSet()
    // The encoder must be emptied first, as this fills the batch with its last chunks; then the
    // rest goes out, and last come the writes still under way.
    await this.#encoder.flush()
    await this.#send()
    await this.#failure.until(() => this.#writesInFlight === 0)
  }

  close(): void {
    this.#encoder.close()
    // Ends the waits that would otherwise hope for room in a closed encoder.
    this.#failure.set(new Error('The encoder was closed'))
  }

  /** Ends the host's session: its FFmpeg stops and its file goes. */
  async cancelSession(): Promise<void> {
    await window.appApi?.nativeVideoExportCancel(this.sessionId).catch(() => {})
  }
}
