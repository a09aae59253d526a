import { CanvasSink, EncodedPacketSink, type Input } from 'mediabunny'
import { openMediaInput } from '../../media/media-input'

/** Small pictures out of a recording. Only its key frames are decoded, so that any place costs one frame. */
export class FilmFrames {
  readonly #input: Input
  readonly #packets: EncodedPacketSink
  readonly #pictures: CanvasSink
  readonly #known = new Map<number, CanvasImageSource>()

  private constructor(input: Input, packets: EncodedPacketSink, pictures: CanvasSink) {
    this.#input = input
    this.#packets = packets
    this.#pictures = pictures
  }

  /** Nothing when the recording has no picture that can be decoded. */
  static async open(videoUrl: string, height: number): Promise<FilmFrames | null> {
    const { input, video } = await openMediaInput(videoUrl)
    if (video && (await video.canDecode())) return new FilmFrames(input, new EncodedPacketSink(video), new CanvasSink(video, { height }))
    input.dispose()
    return null
  }

  /** The key frame that leads to a moment. */
  async at(timeSec: number): Promise<CanvasImageSource | null> {
    const key = (await this.#packets.getKeyPacket(timeSec)) ?? (await this.#packets.getFirstKeyPacket())
    if (!key) return null
    const known = this.#known.get(key.timestamp)
    if (known) return known
    const picture = (await this.#pictures.getCanvas(key.timestamp))?.canvas ?? null
    if (picture) this.#known.set(key.timestamp, picture)
    return picture
  }

  dispose(): void {
    this.#input.dispose()
  }
}
