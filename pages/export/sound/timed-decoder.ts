import { AudioSample, CustomAudioDecoder, registerDecoder, type AudioCodec, type EncodedPacket } from 'mediabunny'

const SIMPLE_PACKETS: AudioCodec[] = ['aac', 'mp3', 'opus', 'vorbis', 'flac']
/** Packets that a decoder holds at a time. */
const MOST_INSIDE = 8

/**
 * Gives decoded sound the times of its packets. The page engine's decoders only count samples: all that follows a gap in a
 * recording would come too early by as much.
 */
class TimedDecoder extends CustomAudioDecoder {
  private decoder!: AudioDecoder
  private readonly timesSec: number[] = []
  private isFirst = true

  static override supports(codec: AudioCodec): boolean {
    return SIMPLE_PACKETS.includes(codec)
  }

  init(): void {
    this.decoder = new AudioDecoder({ output: (data) => this.take(new AudioSample(data)), error: (error) => this.onError(error) })
    this.decoder.configure(this.config)
  }

  async decode(packet: EncodedPacket): Promise<void> {
    this.timesSec.push(packet.timestamp)
    this.decoder.decode(packet.toEncodedAudioChunk())
    while (this.decoder.decodeQueueSize > MOST_INSIDE) await new Promise((resolve) => this.decoder.addEventListener('dequeue', resolve, { once: true }))
  }

  private take(sample: AudioSample): void {
    // Nothing comes of the first packet of Vorbis, and less of Opus' first one than was put in.
    if (this.isFirst && this.codec === 'vorbis') this.timesSec.shift()
    const leftOutSec = this.isFirst && this.codec === 'opus' ? opusLeadInSec(this.config) : 0
    this.isFirst = false
    sample.setTimestamp((this.timesSec.shift() ?? sample.timestamp) + leftOutSec)
    this.onSample(sample)
  }

  flush(): Promise<void> {
    return this.decoder.flush()
  }

  close(): void {
    if (this.decoder.state !== 'closed') this.decoder.close()
  }
}

/** As the header says, in samples of 48 kHz. */
function opusLeadInSec({ description }: AudioDecoderConfig): number {
  if (!description) return 0
  const header = ArrayBuffer.isView(description) ? new DataView(description.buffer, description.byteOffset) : new DataView(description)
  return header.getUint16(10, true) / 48_000
}

registerDecoder(TimedDecoder)
