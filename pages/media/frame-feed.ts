// A video decoded once from front to back, a bounded number of frames ahead of whoever takes them.

import { EncodedPacketSink, type EncodedPacket, type InputVideoTrack } from 'mediabunny'
import { editsOf, inFile, playedAt, type Edit } from './edit-list'
import { openFrameDecoder, type FrameDecoder } from './frame-decoder'
import { minutesAndSeconds } from '../model/wording'
import { keyPacketBetween } from './media-input'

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

/** A stretch of which pictures are wanted. */
export interface WantedSpan {
  startSec: number
  endSec: number
}

/** Shorter cuts are decoded along: finding the next key frame would cost as much. */
const LONG_CUT_SEC = 2
/** Packets lie in the order in which they are decoded, so a span's last picture may come after one behind its end. */
const REORDERED_SEC = 0.5

const everything: readonly WantedSpan[] = [{ startSec: 0, endSec: Infinity }]

/** The packets that the wanted spans need, from key frame to key frame over long cuts. */
async function* wantedPackets(track: InputVideoTrack, spans: readonly WantedSpan[]): AsyncGenerator<EncodedPacket, void, void> {
  const sink = new EncodedPacketSink(track)
  let place = 0
  const keyPacketAfter = async (timeSec: number) => {
    const { startSec } = spans[place]!
    return startSec - timeSec > LONG_CUT_SEC ? keyPacketBetween(track, timeSec, startSec) : null
  }
  let from = await keyPacketAfter(0)
  let isFirst = true
  do {
    const packets = sink.packets(from ?? undefined)
    from = null
    for await (const packet of packets) {
      // Until it comes, the first picture stands.
      while (!from && !isFirst && packet.timestamp > spans[place]!.endSec + REORDERED_SEC) {
        if (place === spans.length - 1) return
        place += 1
        from = await keyPacketAfter(packet.timestamp)
      }
      if (from) break
      isFirst = false
      yield packet
    }
  } while (from)
}

/** Names the shortest cut, in whole seconds, over which `wantedPackets` leaves out a damaged picture and all that are made from it. */
async function adviceForDamage(track: InputVideoTrack, atSec: number): Promise<string> {
  const sink = new EncodedPacketSink(track)
  const startSec = Math.max(0, Math.floor(atSec - REORDERED_SEC))
  const last = await sink.getPacket(atSec).catch(() => null)
  const key = last && await sink.getNextKeyPacket(last, { verifyKeyPackets: true }).catch(() => null)
  if (!key) return `Cut away all from ${minutesAndSeconds(startSec)} on to export the rest.`
  const endSec = Math.ceil(Math.max(key.timestamp, startSec + REORDERED_SEC + LONG_CUT_SEC))
  return `Cut away ${minutesAndSeconds(startSec)} to ${minutesAndSeconds(endSec)} to export the rest.`
}

/** Pictures that were cut away are decoded for those that are made from them. They get times behind this one. */
const CUT_AWAY_SEC = 1e9

const isAv1 = (codec: string) => /av01|av1/i.test(codec)

const asPlayed = (packet: EncodedPacket, edits: readonly Edit[]) =>
  packet.clone({ timestamp: playedAt(edits, packet.timestamp, packet.duration) ?? CUT_AWAY_SEC + packet.timestamp })

export class FrameFeed {
  private readonly track: InputVideoTrack
  private readonly limits: FeedLimits
  private readonly spans: readonly WantedSpan[]
  private readonly edits: readonly Edit[] | undefined
  private readonly waiting: VideoFrame[] = []
  private decoder: FrameDecoder | null = null
  private error: Error | null = null
  /** The oldest picture that was in the decoder when it failed. */
  private failedAtSec: number | null = null
  private done = false
  private stopped = false
  private wake: (() => void)[] = []
  private readSec = 0
  /** When the pictures come that are in the decoder, in microseconds. */
  private decoding: number[] = []

  /** `spans` in order, one at least. `colorSpace` stands in for what the file says of its colours. */
  constructor(track: InputVideoTrack, limits: FeedLimits, spans: readonly WantedSpan[] = everything, private readonly colorSpace?: VideoColorSpaceInit) {
    this.track = track
    this.edits = editsOf(track)
    this.spans = this.edits ? inFile(this.edits, spans) : spans
    this.limits = limits
  }

  /** Time of the last chunk that was read: pictures can be expected up to here. */
  get lastChunkSec(): number {
    return this.readSec
  }

  get isStopped(): boolean {
    return this.stopped
  }

  async start(): Promise<void> {
    const stored = await this.track.getDecoderConfig()
    if (!stored) throw new Error('This video has no format that can be decoded here')
    const config = { ...stored, rotation: await this.track.getRotation(), ...(this.colorSpace && { colorSpace: this.colorSpace }) }
    if (this.stopped) return
    this.decoder = openFrameDecoder({
      output: (frame) => {
        if (this.stopped || frame.timestamp >= CUT_AWAY_SEC * 1e6) frame.close()
        else this.waiting.push(frame)
        this.decoding = this.decoding.filter((time) => time > frame.timestamp)
        this.notify()
      },
      error: (error) => {
        this.failedAtSec ??= Math.max(0, Math.min(...this.decoding, this.readSec * 1e6) / 1e6)
        this.error ??= new Error(`VideoDecoder error: ${error.message}`)
        this.notify()
      },
      dequeue: () => this.notify(),
    })
    this.decoder.configure(isAv1(config.codec) ? { ...config, hardwareAcceleration: 'prefer-software' } : config)
    void this.feed(this.decoder)
  }

  private async feed(decoder: FrameDecoder): Promise<void> {
    try {
      for await (const stored of wantedPackets(this.track, this.spans)) {
        const packet = this.edits ? asPlayed(stored, this.edits) : stored
        while (!this.stopped && !this.error && this.isFull(decoder)) await this.change()
        if (this.stopped || this.error) break
        if (packet.timestamp < CUT_AWAY_SEC) this.readSec = Math.max(this.readSec, packet.timestamp)
        this.decoding.push(packet.microsecondTimestamp)
        decoder.decode(packet.toEncodedVideoChunk())
      }
      if (!this.stopped && !this.error) await decoder.flush()
    } catch (error) {
      if (!this.stopped) this.error ??= error instanceof Error ? error : new Error(String(error))
    } finally {
      this.done = true
      this.notify()
    }
  }

  private isFull(decoder: FrameDecoder): boolean {
    return decoder.decodeQueueSize > this.limits.maxDecodeQueue || this.waiting.length > this.limits.maxPendingFrames
  }

  /** The next frame in order, or null after the last one and after a stop. */
  async take(): Promise<DecodedFrame | null> {
    while (this.waiting.length === 0 && !this.done && !this.stopped && !this.error) await this.change()
    if (this.error) throw this.failedAtSec === null ? this.error : new Error(`${this.error.message} ${await adviceForDamage(this.track, this.failedAtSec)}`)
    const frame = this.waiting.shift()
    if (!frame) return null
    this.notify()
    return { frame, timeSec: frame.timestamp / 1e6 }
  }

  /** Ends decoding and lets go of every frame that nobody took. Whoever waits gets null. */
  stop(): void {
    if (this.stopped) return
    this.stopped = true
    for (const frame of this.waiting.splice(0)) frame.close()
    this.decoder?.close()
    this.notify()
  }

  private change(): Promise<void> {
    return new Promise((resolve) => this.wake.push(resolve))
  }

  private notify(): void {
    for (const wake of this.wake.splice(0)) wake()
  }
}
