// What FFmpeg encodes, read from its standard output while it runs: a fragmented MP4 with one picture, or one packet of
// sound, in each fragment.

import { findBox, readBoxHeader } from './mp4-box'

export const ENCODED_STREAM_OUTPUT = [
  '-f', 'mp4', '-movflags', 'frag_every_frame+empty_moov+default_base_moof', '-flush_packets', '1', 'pipe:1',
]

export interface EncodedStreamEvents {
  /** Content of the MP4 sample description box; it comes first and holds for all that follows. */
  onDescription(description: Buffer): void
  /** `timeMs`: from the beginning of the stream. */
  onSample(timeMs: number, data: Buffer): void
}

export class EncodedStream {
  private unread: Buffer = Buffer.alloc(0)
  private ticksPerSecond = 1
  private fragment: Buffer | null = null

  constructor(private readonly events: EncodedStreamEvents) {}

  add(bytes: Buffer): void {
    this.unread = this.unread.length === 0 ? bytes : Buffer.concat([this.unread, bytes])
    for (;;) {
      const header = readBoxHeader(this.unread)
      if (!header || this.unread.length < header.size) return
      const whole = this.unread.subarray(0, header.size)
      this.unread = this.unread.subarray(header.size)
      if (header.type === 'moov') this.readMovie(whole)
      else if (header.type === 'moof') this.fragment = whole
      else if (header.type === 'mdat' && this.fragment) this.readFragment(this.fragment, whole.subarray(header.headerSize))
    }
  }

  private readMovie(movie: Buffer): void {
    const media = findBox(movie, 'moov', 'trak', 'mdia')
    const clock = media && findBox(media, 'mdhd')
    const description = media && findBox(media, 'minf', 'stbl', 'stsd')
    if (!clock || !description) throw new Error('FFmpeg did not say how it encodes')
    this.ticksPerSecond = clock.readUInt32BE(clock[0] === 1 ? 20 : 12)
    this.events.onDescription(Buffer.from(description))
  }

  private readFragment(fragment: Buffer, data: Buffer): void {
    const time = findBox(fragment, 'moof', 'traf', 'tfdt')
    if (!time) throw new Error('FFmpeg sent a fragment without its time')
    const ticks = time[0] === 1 ? Number(time.readBigUInt64BE(4)) : time.readUInt32BE(4)
    this.events.onSample((ticks * 1000) / this.ticksPerSecond, Buffer.from(data))
  }
}
