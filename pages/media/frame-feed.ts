// A video decoded once from front to back, a bounded number of frames ahead of whoever takes them.

import { EncodedPacketSink, type InputVideoTrack } from 'mediabunny'
import { WorkerVideoDecoder } from './worker-video-decoder'

export interface DecodedFrame {
  /** Owned by whoever took it. */
  frame: VideoFrame
  /** Seconds on the file's own timeline: when a media element shows this frame. What was trimmed off lies before zero. */
  timeSec: number
}

export interface FeedLimits {
  /** Chunks waiting in the decoder. */
  maxDecodeQueue: number
  /** Decoded frames that nobody has taken yet. */
  maxPendingFrames: number
}

const isAv1 = (codec: string) => /av01|av1/i.test(codec)

export class FrameFeed {
  readonly #track: InputVideoTrack
  readonly #limits: FeedLimits
  readonly #waiting: VideoFrame[] = []
  #decoder: WorkerVideoDecoder | null = null
  #error: Error | null = null
  #done = false
  #stopped = false
  #wake: (() => void)[] = []
  #lastChunkSec = 0

  constructor(track: InputVideoTrack, limits: FeedLimits) {
    this.#track = track
    this.#limits = limits
  }

  /** Time of the last chunk that was read: pictures can be expected up to here. */
  get lastChunkSec(): number {
    return this.#lastChunkSec
  }

  get finished(): boolean {
    return this.#done && this.#waiting.length === 0
  }

  async start(): Promise<void> {
    const stored = await this.#track.getDecoderConfig()
    if (!stored) throw new Error('This video has no format that can be decoded here')
    const config = { ...stored, rotation: await this.#track.getRotation() }
    if (this.#stopped) return
    this.#decoder = new WorkerVideoDecoder({
      output: (frame) => {
        if (this.#stopped) frame.close()
        else this.#waiting.push(frame)
        this.#notify()
      },
      error: (error) => {
        this.#error ??= new Error(`VideoDecoder error: ${error.message}`)
        this.#notify()
      },
      dequeue: () => this.#notify(),
    })
    this.#decoder.configure(isAv1(config.codec) ? { ...config, hardwareAcceleration: 'prefer-software' } : config)
    void this.#feed(this.#decoder)
  }

  async #feed(decoder: WorkerVideoDecoder): Promise<void> {
    try {
      for await (const packet of new EncodedPacketSink(this.#track).packets()) {
        while (!this.#stopped && !this.#error && this.#isFull(decoder)) await this.#change()
        if (this.#stopped || this.#error) break
        this.#lastChunkSec = Math.max(this.#lastChunkSec, packet.timestamp)
        decoder.decode(packet.toEncodedVideoChunk())
      }
      if (!this.#stopped && !this.#error) await decoder.flush()
    } catch (error) {
      if (!this.#stopped) this.#error ??= error instanceof Error ? error : new Error(String(error))
    } finally {
      this.#done = true
      this.#notify()
    }
  }

  #isFull(decoder: WorkerVideoDecoder): boolean {
    return decoder.decodeQueueSize > this.#limits.maxDecodeQueue || this.#waiting.length > this.#limits.maxPendingFrames
  }

  /** The next frame in order, or null after the last one and after a stop. */
  async take(): Promise<DecodedFrame | null> {
    while (this.#waiting.length === 0 && !this.#done && !this.#stopped && !this.#error) await this.#change()
    if (this.#error) throw this.#error
    const frame = this.#waiting.shift()
    if (!frame) return null
    this.#notify()
    return { frame, timeSec: frame.timestamp / 1e6 }
  }

  /** Ends decoding and lets go of every frame that nobody took. Whoever waits gets null. */
  stop(): void {
    if (this.#stopped) return
    this.#stopped = true
    for (const frame of this.#waiting.splice(0)) frame.close()
    this.#decoder?.close()
    this.#notify()
  }

  #change(): Promise<void> {
    return new Promise((resolve) => this.#wake.push(resolve))
  }

  #notify(): void {
    for (const wake of this.#wake.splice(0)) wake()
  }
}
