// Programs that cut an MP4 or MOV without encoding it anew leave all of it in the file, with a list of what plays. The library
// that reads these files heeds only where the first of its entries begins.

import type { InputTrack } from 'mediabunny'
import { ServedFile } from './served-file'

/** A stretch of a track that plays. */
export interface Edit {
  /** When it plays. */
  startSec: number
  lengthSec: number
  /** Where it lies, in the times that the track's packets have. */
  fileSec: number
}

const editsByTrack = new WeakMap<InputTrack, readonly Edit[]>()

/** Undefined where the whole track plays, as nearly always. */
export const editsOf = (track: InputTrack): readonly Edit[] | undefined => editsByTrack.get(track)

/** An encoder's lead-out is shorter. */
const NOTICED_SEC = 0.25
/** Lists count in milliseconds. */
const ROUNDED_SEC = 0.001

/** When something plays that a track shows from one moment on; null for what was cut away. */
export function playedAt(edits: readonly Edit[], fromSec: number, forSec: number): number | null {
  const edit = edits.find(({ fileSec, lengthSec }) => fromSec + forSec > fileSec + ROUNDED_SEC && fromSec < fileSec + lengthSec - ROUNDED_SEC)
  return edit ? edit.startSec + Math.max(0, fromSec - edit.fileSec) : null
}

/** Where in the track played stretches lie. Behind its end the last picture stays. */
export function inFile(edits: readonly Edit[], spans: readonly { startSec: number; endSec: number }[]) {
  const found = spans.flatMap((span) => edits.flatMap(({ startSec, lengthSec, fileSec }) => {
    const from = Math.max(span.startSec, startSec)
    const to = Math.min(span.endSec, startSec + lengthSec)
    return to > from ? [{ startSec: from - startSec + fileSec, endSec: to - startSec + fileSec }] : []
  }))
  const { fileSec, lengthSec } = edits.at(-1)!
  return found.length > 0 ? found : [{ startSec: fileSec + lengthSec, endSec: fileSec + lengthSec }]
}

interface Box {
  kind: string
  start: number
  end: number
}

const WINDOW_BYTES = 64 * 1024

/** Reads an MP4 box by box. */
class BoxReader {
  private window = new DataView(new ArrayBuffer(0))
  private windowStart = 0

  constructor(private readonly file: Blob | ServedFile) {}

  /** Null behind the end of the file. */
  async read(at: number, bytes: number): Promise<DataView | null> {
    if (at < this.windowStart || at + bytes > this.windowStart + this.window.byteLength) {
      const { buffer, byteOffset, byteLength } = await this.load(at, at + Math.max(bytes, WINDOW_BYTES))
      this.window = new DataView(buffer, byteOffset, byteLength)
      this.windowStart = at
    }
    const offset = at - this.windowStart
    return offset + bytes <= this.window.byteLength ? new DataView(this.window.buffer, this.window.byteOffset + offset, bytes) : null
  }

  private async load(start: number, end: number): Promise<Uint8Array<ArrayBuffer>> {
    const { file } = this
    if (file instanceof Blob) return new Uint8Array(await file.slice(start, end).arrayBuffer())
    const size = await file.getSize()
    return start < size ? file.read(start, Math.min(end, size)) : new Uint8Array()
  }

  async *boxes(start: number, end: number): AsyncGenerator<Box, void, void> {
    for (let at = start; at < end;) {
      const head = await this.read(at, 8)
      const isLong = head?.getUint32(0) === 1
      const size = isLong ? Number((await this.read(at + 8, 8))?.getBigUint64(0)) : head?.getUint32(0)
      if (!head || !size || size < 8) return
      yield { kind: String.fromCharCode(...new Uint8Array(head.buffer, head.byteOffset + 4, 4)), start: at + (isLong ? 16 : 8), end: at + size }
      at += size
    }
  }

  /** The first box of a kind, along a path of them. */
  async find(within: { start: number; end: number }, ...path: string[]): Promise<Box | null> {
    const [kind, ...rest] = path
    for await (const box of this.boxes(within.start, within.end)) if (box.kind === kind) return rest.length > 0 ? this.find(box, ...rest) : box
    return null
  }

  /** A header's count of units in a second, and its length in them. */
  async clock(box: Box | null): Promise<{ perSec: number; length: number } | null> {
    const body = box && await this.read(box.start, 32)
    if (!body) return null
    const isLong = body.getUint8(0) === 1
    return { perSec: body.getUint32(isLong ? 20 : 12), length: isLong ? Number(body.getBigUint64(24)) : body.getUint32(16) }
  }
}

/** Notes of the opened tracks which stretches of them play. */
export async function noteEdits(from: string | Blob, tracks: { vide: InputTrack | null; soun: InputTrack | null }): Promise<void> {
  const reader = new BoxReader(typeof from === 'string' ? new ServedFile(from) : from)
  const movie = await reader.find({ start: 0, end: Infinity }, 'moov')
  const movieClock = movie && await reader.clock(await reader.find(movie, 'mvhd'))
  if (!movie || !movieClock) return
  for await (const box of reader.boxes(movie.start, movie.end)) {
    if (box.kind !== 'trak') continue
    const handler = await reader.find(box, 'mdia', 'hdlr')
    const kind = handler && (await reader.read(handler.start + 8, 4))?.getUint32(0)
    const track = kind === 0x76696465 ? tracks.vide : kind === 0x736f756e ? tracks.soun : null
    const edits = track && !editsByTrack.has(track) && await readEdits(reader, box, movieClock.perSec)
    if (edits) editsByTrack.set(track, edits)
  }
}

async function readEdits(reader: BoxReader, track: Box, movieUnits: number): Promise<Edit[] | null> {
  const clock = await reader.clock(await reader.find(track, 'mdia', 'mdhd'))
  const list = await reader.find(track, 'edts', 'elst')
  const body = list && await reader.read(list.start, list.end - list.start)
  if (!clock || !body) return null
  const isLong = body.getUint8(0) === 1
  const edits: Edit[] = []
  let playsSec = 0
  let first: { units: number; playsSec: number } | null = null
  for (let entry = 0; entry < body.getUint32(4); entry += 1) {
    const at = 8 + entry * (isLong ? 20 : 12)
    const lengthSec = (isLong ? Number(body.getBigUint64(at)) : body.getUint32(at)) / movieUnits
    const units = isLong ? Number(body.getBigInt64(at + 8)) : body.getInt32(at + 4)
    if (units >= 0) {
      first ??= { units, playsSec }
      edits.push({ startSec: playsSec, lengthSec, fileSec: first.playsSec + (units - first.units) / clock.perSec })
    }
    playsSec += lengthSec
  }
  const isWhole = edits.length === 0 || (edits.length === 1 && (edits[0]!.lengthSec === 0 || (clock.length - first!.units) / clock.perSec - edits[0]!.lengthSec < NOTICED_SEC))
  // What plays twice or in another order would have to be read so.
  const isInOrder = edits.every(({ fileSec }, index) => index === 0 || fileSec >= edits[index - 1]!.fileSec + edits[index - 1]!.lengthSec - ROUNDED_SEC)
  return isWhole || !isInOrder ? null : edits
}
