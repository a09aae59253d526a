import {
  AudioSampleSource, BufferTarget, canEncodeAudio, EncodedAudioPacketSource, EncodedPacket, EncodedVideoPacketSource,
  Mp4OutputFormat, Output, Quality, StreamTarget, type AudioSample, type StreamTargetChunk,
} from 'mediabunny'
import type { ChunkData } from '../../workers/codec-protocol'
import { FirstFailure } from './first-failure'
import { HostFile } from './host-file'

export type ExportMuxerResult =
  | { mode: 'stream'; tempFilePath: string; bytesWritten: number }
  | { mode: 'buffer'; blob: Blob }

/** AAC packets as they come, or samples that are encoded here. */
export type MuxedAudio = 'none' | 'packets' | 'samples'

const AUDIO_BITRATE = 192_000

async function sampleSource(): Promise<AudioSampleSource> {
  if (!(await canEncodeAudio('aac'))) {
    const { registerAacEncoder } = await import('@mediabunny/aac-encoder')
    registerAacEncoder()
  }
  return new AudioSampleSource({ codec: 'aac', quality: new Quality(AUDIO_BITRATE) })
}

/** Some of them are in memory at a time, on their way to the host. */
const PIECE_BYTES = 4 * 1024 * 1024

/** Sound and picture are written side by side. What runs ahead of the other waits, or it would pile up in memory. */
const MOST_AHEAD_SEC = 5

/**
 * Writes the MP4 of an export that is encoded in the page: piece by piece into a temporary file of the host, or into
 * memory where there is no host.
 */
export class ExportMuxer {
  private readonly frameRate: number
  private readonly audioKind: MuxedAudio
  private readonly mode: 'stream' | 'buffer'
  private output: Output | null = null
  private video: EncodedVideoPacketSource | null = null
  private audio: EncodedAudioPacketSource | AudioSampleSource | null = null
  private file: HostFile | null = null
  /** How far each has come in the finished video, in seconds. */
  private pictureSec = 0
  private soundSec = 0
  private readonly failure = new FirstFailure()

  constructor(config: { frameRate: number }, audio: MuxedAudio = 'none', mode?: 'stream' | 'buffer') {
    this.frameRate = config.frameRate
    this.audioKind = audio
    this.mode = mode ?? (HostFile.isAvailable() ? 'stream' : 'buffer')
  }

  async initialize(): Promise<void> {
    const target = this.mode === 'stream' ? await this.openStream() : new BufferTarget()
    const output = new Output({ format: new Mp4OutputFormat({ fastStart: false }), target })
    this.video = new EncodedVideoPacketSource('avc')
    output.addVideoTrack(this.video, { frameRate: this.frameRate })
    if (this.audioKind !== 'none') {
      this.audio = this.audioKind === 'packets' ? new EncodedAudioPacketSource('aac') : await sampleSource()
      output.addAudioTrack(this.audio)
    }
    await output.start()
    this.output = output
  }

  private async openStream(): Promise<StreamTarget> {
    const file = await HostFile.open('mp4')
    this.file = file
    const writable = new WritableStream<StreamTargetChunk>({ write: ({ position, data }) => file.write(position, data) })
    return new StreamTarget(writable, { chunked: true, chunkSize: PIECE_BYTES })
  }

  async addVideoChunk({ data, type, timestamp, duration = 0 }: ChunkData, meta?: EncodedVideoChunkMetadata): Promise<void> {
    if (!this.video) throw new Error('Muxer not initialized')
    await this.video.add(new EncodedPacket(new Uint8Array(data), type, timestamp / 1e6, duration / 1e6), meta)
    this.pictureSec = timestamp / 1e6
    this.failure.notify()
    if (this.audio) await this.failure.until(() => this.pictureSec - this.soundSec < MOST_AHEAD_SEC)
  }

  async addAudioPacket(packet: EncodedPacket, meta?: EncodedAudioChunkMetadata): Promise<void> {
    if (!(this.audio instanceof EncodedAudioPacketSource)) throw new Error('Audio not configured for this muxer')
    await this.audio.add(packet, meta)
    await this.soundReached(packet.timestamp)
  }

  async addAudioSamples(sample: AudioSample): Promise<void> {
    if (!(this.audio instanceof AudioSampleSource)) throw new Error('Audio not configured for this muxer')
    await this.audio.add(sample)
    await this.soundReached(sample.timestamp)
  }

  private async soundReached(timeSec: number): Promise<void> {
    this.soundSec = timeSec
    this.failure.notify()
    await this.failure.until(() => this.soundSec - this.pictureSec < MOST_AHEAD_SEC)
  }

  /** All pictures are there: the sound need not wait for more. */
  endPicture(): void {
    this.pictureSec = Infinity
    this.video?.close()
    this.failure.notify()
  }

  endSound(): void {
    this.soundSec = Infinity
    this.audio?.close()
    this.failure.notify()
  }

  /** The other half of the work has failed: whoever writes or waits here gets its error. */
  fail(error: unknown): void {
    this.failure.set(error)
  }

  async finalize(): Promise<ExportMuxerResult> {
    if (!this.output) throw new Error('Muxer not initialized')
    this.failure.throwIfSet()
    await this.output.finalize()
    if (this.mode === 'buffer') {
      const { buffer } = this.output.target as BufferTarget
      if (!buffer) throw new Error('Failed to finalize output')
      return { mode: 'buffer', blob: new Blob([buffer], { type: 'video/mp4' }) }
    }
    const { file } = this
    if (!file) throw new Error('Stream target closed before finalization')
    this.file = null
    return { mode: 'stream', ...(await file.close()) }
  }

  /** The host deletes what has been written. */
  async abortStream(): Promise<void> {
    const { file } = this
    this.file = null
    await file?.abort()
  }

  destroy(): void {
    this.failure.set(new Error('The muxer was closed'))
    void this.abortStream()
    if (this.output?.state === 'started') void this.output.cancel().catch(() => {})
    this.output = null
    this.video = null
    this.audio = null
  }
}
