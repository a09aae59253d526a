import type { ChunkData } from '../../workers/codec-protocol'
import type { ExportRoad, FinishedFile, PictureEncoding } from './export-road'
import { discardFile } from './export-road'
import { HostFile } from './host-file'
import type { RunSteps } from './run-steps'

interface GifFileConfig {
  width: number
  height: number
  frameRate: number
  loop: boolean
}

/** A picture stays for so many hundredths of a second at most. */
const LONGEST_DELAY = 65_535
/** In each picture, which begins with its graphic control. */
const DELAY_AT = 4
const PIECE_BYTES = 4 * 1024 * 1024

/** One see-through pixel: for films that stand still for longer than a picture can stay. */
const nothingNew = [0x21, 0xf9, 4, 0b101, 0, 0, 0, 0, 0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0x80, 0, 0, 0, 0, 0, 0, 2, 2, 0x44, 1, 0]

/** Writes a GIF while its pictures arrive. */
export class GifFile implements ExportRoad {
  readonly encoderName = 'GIF'
  readonly peakWritesInFlight = 0
  readonly encoding: PictureEncoding
  private readonly steps: RunSteps
  private file: HostFile | null
  private readonly parts: Uint8Array<ArrayBuffer>[]
  private waitingBytes = 0
  private position = 0
  /** Until the next one comes, nobody knows how long it stays. */
  private last: { picture: Uint8Array<ArrayBuffer>; delay: number } | null = null

  static async open(config: GifFileConfig, steps: RunSteps): Promise<GifFile> {
    return new GifFile(config, HostFile.isAvailable() ? await HostFile.open('gif') : null, steps)
  }

  private constructor({ width, height, frameRate, loop }: GifFileConfig, file: HostFile | null, steps: RunSteps) {
    this.file = file
    this.steps = steps
    this.encoding = { config: { codec: 'gif', width, height, framerate: frameRate }, keyFrameInterval: 1, maxInside: 4 }
    const head = new Uint8Array(13)
    head.set(asciiOf('GIF89a'))
    new DataView(head.buffer).setUint16(6, width, true)
    new DataView(head.buffer).setUint16(8, height, true)
    // Without this a GIF plays once.
    const repeat = loop ? [0x21, 0xff, 11, ...asciiOf('NETSCAPE2.0'), 3, 1, 0, 0, 0] : []
    this.parts = [head, new Uint8Array(repeat)]
  }

  async start(): Promise<void> {}

  async take(chunk: ChunkData): Promise<void> {
    const picture = new Uint8Array(chunk.data)
    // GIF counts hundredths of a second: what is rounded off one picture goes to the next.
    const delay = hundredths(chunk.timestamp + chunk.duration!) - hundredths(chunk.timestamp)
    const { last } = this
    const isUnchanged = last !== null && picture.length === 0
    if (isUnchanged && last.delay + delay <= LONGEST_DELAY) {
      last.delay += delay
      return
    }
    this.last = { picture: isUnchanged ? new Uint8Array(nothingNew) : picture, delay }
    if (last) await this.write(last)
  }

  private async write({ picture, delay }: { picture: Uint8Array<ArrayBuffer>; delay: number }): Promise<void> {
    new DataView(picture.buffer).setUint16(DELAY_AT, delay, true)
    this.parts.push(picture)
    this.waitingBytes += picture.length
    if (this.waitingBytes >= PIECE_BYTES) await this.send()
  }

  private async send(): Promise<void> {
    if (!this.file) return
    const piece = new Uint8Array(await new Blob(this.parts.splice(0)).arrayBuffer())
    this.waitingBytes = 0
    await this.file.write(this.position, piece)
    this.position += piece.length
  }

  async finish(): Promise<FinishedFile> {
    const work = this.close()
    return this.steps.finish({ name: 'gifFinalizeMs', stage: 'GIF finalization', work, letGo: (late) => void discardFile(late) })
  }

  private async close(): Promise<FinishedFile> {
    if (this.last) await this.write(this.last)
    this.parts.push(new Uint8Array([0x3b]))
    await this.send()
    const { file } = this
    this.file = null
    if (!file) return { blob: new Blob(this.parts, { type: 'image/gif' }) }
    const { tempFilePath } = await file.close()
    return { tempFilePath }
  }

  cancel(): void {
    void this.file?.abort()
    this.file = null
  }
}

const asciiOf = (text: string) => [...text].map((letter) => letter.charCodeAt(0))

const hundredths = (timeUs: number) => Math.round(timeUs / 10_000)
