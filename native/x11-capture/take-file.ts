// A file of a take, its pictures or its sound. While it grows it is a fragmented MP4, so that whatever was written plays
// when the recording breaks off. At its end one index over all pictures is added behind them, and a single small write in
// front turns the file into an ordinary MP4: nothing is copied, however long the take.

import { open, rm, type FileHandle } from 'node:fs/promises'
import type { RecordedStretch } from '../../bridge/recorded-time'
import { box, findBox, findBoxes, fullBox, readBoxHeader, u16, u32, u32List, u64, u64List } from './mp4-box'
import { putOnDisk, steadySync } from './steady-sync'

/** What is in memory only is lost when the program is killed. */
const FRAGMENT_SECONDS = 0.25
const KEY_FRAME_FLAGS = 0x02000000
const OTHER_FRAME_FLAGS = 0x01010000
const HAS_DATA_OFFSET = 0x1
const HAS_FLAGS_OF_FIRST = 0x4
const HAS_DURATION_SIZE_FLAGS = 0x700
const IS_SHOWN_LATER = 0x800
const HAS_OWN_PLACE_OR_DESCRIPTION = 0x3
const NEEDS_OTHERS = 0x10000
const DEFAULT_BASE_IS_MOOF = 0x020000

/** How the pictures or the sound are encoded. */
interface MediaFormat {
  /** Of the pictures; none for sound. */
  size?: { width: number; height: number }
  ticksPerSecond: number
  /** Content of the MP4 sample description box. */
  description: Buffer
}

export interface TakeFormat extends MediaFormat {
  /** All pictures, and all packets of sound, lie on a grid of frames of this length. */
  ticksPerFrame: number
}

/** A picture, or a packet of sound. */
export interface EncodedFrame {
  /** Place on the take's grid of frames. */
  frame: number
  isKey: boolean
  data: Buffer
}

const fileType = box('ftyp', Buffer.from('isom'), u32(0x200), Buffer.from('isomiso6avc1mp41'))
// Becomes the header of a media box with a 64-bit length that covers all fragments.
const placeholder = box('free', Buffer.alloc(8))
/** Each picture of a take says all of itself. */
const nothingUsual = u32(0, 1, 1, 0, 0, 0)

/** Files that are to be closed as soon as their disk has taken everything. */
const closing = new Set<TakeFile>()

/** How many bytes these files still have to write; null when there is none. */
export const bytesStillToWrite = (): number | null =>
  closing.size > 0 ? [...closing].reduce((sum, { unwrittenBytes }) => sum + unwrittenBytes, 0) : null

export class TakeFile {
  unwrittenBytes = 0
  private waiting: EncodedFrame[] = []
  private fragments = 0
  private writtenBytes = 0
  /** Of all that is written: read from the file, that of hours takes long, on a hard disk minutes. */
  private readonly index = emptyIndex()
  private broken = false
  private writing: Promise<void> = Promise.resolve()
  private readonly sync: () => void

  private constructor(
    private readonly file: FileHandle,
    private readonly format: TakeFormat,
    private readonly onFailure: (error: Error) => void,
  ) {
    this.sync = steadySync(file)
  }

  /** `onFailure` is told when something cannot be written, as on a full disk. */
  static async create(path: string, format: TakeFormat, onFailure: (error: Error) => void): Promise<TakeFile> {
    // Others who write to the folder may know the name by now: a link there would have its file written over.
    await rm(path, { force: true })
    const file = await open(path, 'wx')
    const take = new TakeFile(file, format, onFailure)
    take.write([fileType, placeholder, movie(format, null)])
    return take
  }

  /** In the order of the frames; a picture stays until the next one. */
  add(next: EncodedFrame): void {
    const first = this.waiting[0]
    const { ticksPerFrame, ticksPerSecond } = this.format
    if (first && (next.frame - first.frame) * ticksPerFrame >= ticksPerSecond * FRAGMENT_SECONDS) this.writeFragment(next.frame)
    this.waiting.push(next)
  }

  /** `endFrame`: where the last picture stops being shown. */
  async finish(endFrame = 0): Promise<void> {
    const last = this.waiting.at(-1)
    if (last) this.writeFragment(Math.max(endFrame, last.frame + 1))
    closing.add(this)
    await this.writing
    try {
      if (this.index.sizes.length > 0) await addIndex(this.file, fileType.length, this.writtenBytes, this.format, this.index)
    } finally {
      await this.file.close().finally(() => closing.delete(this))
    }
  }

  private writeFragment(endFrame: number): void {
    const frames = this.waiting
    this.waiting = []
    const samples = frames.map(({ frame, isKey, data }, index) => u32(
      ((frames[index + 1]?.frame ?? endFrame) - frame) * this.format.ticksPerFrame,
      data.length,
      isKey ? KEY_FRAME_FLAGS : OTHER_FRAME_FLAGS,
    ))
    this.fragments++
    const head = (dataOffset: number) => box('moof',
      fullBox('mfhd', 0, 0, u32(this.fragments)),
      box('traf',
        fullBox('tfhd', 0, DEFAULT_BASE_IS_MOOF, u32(1)),
        fullBox('tfdt', 1, 0, u64(frames[0].frame * this.format.ticksPerFrame)),
        fullBox('trun', 0, HAS_DATA_OFFSET | HAS_DURATION_SIZE_FLAGS, u32(frames.length, dataOffset), ...samples)))
    const dataSize = frames.reduce((sum, { data }) => sum + data.length, 0)
    this.write([
      head(head(0).length + 8), u32(dataSize + 8), Buffer.from('mdat'), ...frames.map(({ data }) => data),
    ])
  }

  /** One write after another, each a whole fragment. */
  private write(parts: Buffer[]): void {
    const bytes = Buffer.concat(parts)
    this.unwrittenBytes += bytes.length
    this.writing = this.writing.then(async () => {
      if (this.broken) return
      for (let done = 0; done < bytes.length;) done += (await this.file.write(bytes, done)).bytesWritten
      const start = this.writtenBytes
      this.writtenBytes += bytes.length
      if (start > 0) addToIndex(this.index, bytes, start, this.writtenBytes, nothingUsual)
      this.sync()
    }).catch(async (error) => {
      this.broken = true
      // A full disk takes a part of the fragment only, which some players stumble over.
      await this.file.truncate(this.writtenBytes).catch(() => {})
      this.onFailure(error)
    }).finally(() => { this.unwrittenBytes -= bytes.length })
  }
}

interface Index {
  durations: number[]
  sizes: number[]
  /** Places, from 1, of the pictures that can be decoded by themselves. */
  keys: number[]
  /** Where each fragment's pictures lie, and how many they are. */
  chunks: { offset: number; pictures: number }[]
  /** Where the last picture stops being shown. */
  endTicks: number
}

const emptyIndex = (): Index => ({ durations: [], sizes: [], keys: [], chunks: [], endTicks: 0 })

/** A take without its index is being written, or was cut off. Other files are not by this program. */
export async function takeState(path: string): Promise<'whole' | 'cut off' | 'other'> {
  const file = await open(path, 'r')
  try {
    const start = Buffer.alloc(fileType.length + 8)
    await file.read(start, 0, start.length, 0)
    if (!start.subarray(0, fileType.length).equals(fileType)) return 'other'
    return start.subarray(fileType.length).equals(placeholder.subarray(0, 8)) ? 'cut off' : 'whole'
  } finally {
    await file.close()
  }
}

/**
 * Adds the index to a film in fragments, in place: a take that was cut off, or what a page's recorder has written. What lies in
 * the gaps is shown for no time. Answers false for a file that is whole already or of another kind. A fragment that was only half
 * written is dropped.
 */
export async function completeTake(path: string, gaps: readonly Required<RecordedStretch>[] = []): Promise<boolean> {
  const file = await open(path, 'r+')
  try {
    const { size: fileSize } = await file.stat()
    const read = async (position: number, length: number) => {
      const bytes = Buffer.alloc(Math.min(length, Math.max(0, fileSize - position)))
      const { bytesRead } = await file.read(bytes, 0, bytes.length, position)
      return bytes.subarray(0, bytesRead)
    }
    const start = readBoxHeader(await read(0, 16))
    if (start?.type !== 'ftyp') return false

    const index = emptyIndex()
    let firstMovie: Buffer | null = null
    let usual: Buffer | null = null
    let end = start.size
    while (end < fileSize) {
      const header = readBoxHeader(await read(end, 16))
      if (!header || header.size < 8 || end + header.size > fileSize) break
      if (header.type === 'moof' && usual) {
        const media = readBoxHeader(await read(end + header.size, 16))
        const mediaEnd = end + header.size + (media?.size ?? 0)
        if (media?.type !== 'mdat' || mediaEnd > fileSize) break
        if (!addToIndex(index, await read(end, header.size), end, mediaEnd, usual)) return false
        end = mediaEnd
      } else if (!firstMovie && ['free', 'moov'].includes(header.type)) {
        if (header.type === 'moov') {
          firstMovie = await read(end, header.size)
          usual = usualOfPictures(firstMovie)
        }
        end += header.size
      } else if (end + header.size < fileSize) return false
      // At the very end it can only be an index of another kind.
      else break
    }
    if (!firstMovie || index.sizes.length === 0) return false

    const format = readFormat(firstMovie)
    if (gaps.length > 0) index.durations = withoutGaps(index.durations, gaps, format.ticksPerSecond / 1000)
    await addIndex(file, start.size, end, format, index)
    return true
  } finally {
    await file.close()
  }
}

/** Adds the index behind the fragments, which lie between `start` and `end`, and makes them one media box. */
async function addIndex(file: FileHandle, start: number, end: number, format: MediaFormat, index: Index): Promise<void> {
  const movieBytes = movie(format, index)
  await file.truncate(end)
  try {
    for (let done = 0; done < movieBytes.length;) {
      done += (await file.write(movieBytes, done, movieBytes.length - done, end + done)).bytesWritten
    }
    // The index must be on the disk before the fragments are hidden behind it.
    await putOnDisk(file)
  } catch (error) {
    // A full disk. The fragments play without the index, but not with a part of it behind them.
    await file.truncate(end)
    throw error
  }
  await file.write(Buffer.concat([u32(1), Buffer.from('mdat'), u64(end - start)]), 0, 16, start)
}

function numbersIn(content: Buffer): () => number {
  let at = 0
  return () => content.readUInt32BE((at += 4) - 4)
}

/** What holds for pictures that don't say otherwise. Null where a film has several tracks, or one that isn't shown as it lies there. */
function usualOfPictures(movieBox: Buffer): Buffer | null {
  const [track, ...others] = findBoxes(findBox(movieBox, 'moov')!, 'trak')
  return track && others.length === 0 && !findBox(track, 'edts') ? findBox(movieBox, 'moov', 'mvex', 'trex') : null
}

/** False for a fragment that holds more than one run of pictures, or shows them in another order. */
function addToIndex(index: Index, fragment: Buffer, start: number, end: number, usual: Buffer): boolean {
  const [head, time, run] = ['tfhd', 'tfdt', 'trun'].map((type) => findBox(fragment, 'moof', 'traf', type))
  if (!head || !time || !run) return false
  const [headFlags, runFlags] = [head.readUInt32BE(0), run.readUInt32BE(0)]
  if (headFlags & HAS_OWN_PLACE_OR_DESCRIPTION || !(runFlags & HAS_DATA_OFFSET) || runFlags & IS_SHOWN_LATER) return false
  // The track's number comes first.
  const [nextOfHead, nextOfRun] = [numbersIn(head.subarray(8)), numbersIn(run.subarray(4))]

  // What is not said of each picture holds for the fragment, and what is not said of that for the film.
  const ofAll = [0x8, 0x10, 0x20].map((flag, field) => (headFlags & flag ? nextOfHead() : usual.readUInt32BE(12 + 4 * field)))
  const count = nextOfRun()
  let place = start + nextOfRun()
  index.chunks.push({ offset: place, pictures: count })
  const flagsOfFirst = runFlags & HAS_FLAGS_OF_FIRST ? nextOfRun() : null
  const beginTicks = time[0] === 1 ? Number(time.readBigUInt64BE(4)) : time.readUInt32BE(4)
  // A picture stays until the next one.
  const last = index.durations.length - 1
  if (last >= 0) index.durations[last] += beginTicks - index.endTicks
  index.endTicks = beginTicks
  for (let picture = 0; picture < count; picture++) {
    const [duration, size, flags] = [0x100, 0x200, 0x400].map((flag, field) => (runFlags & flag ? nextOfRun() : ofAll[field]))
    index.durations.push(duration)
    index.sizes.push(size)
    index.endTicks += duration
    place += size
    if (!((picture === 0 ? (flagsOfFirst ?? flags) : flags) & NEEDS_OTHERS)) index.keys.push(index.sizes.length)
  }
  return place === end && !(index.durations[last] < 0)
}

/** Without the pictures between the stretches those that follow could not be decoded: they stay, for a tick each. */
function withoutGaps(durations: number[], gaps: readonly Required<RecordedStretch>[], ticksPerMs: number): number[] {
  const placeOf = (ticks: number) => Math.round(gaps.reduce((place, { startMs, endMs }) =>
    place - Math.min(Math.max(0, ticks - startMs * ticksPerMs), (endMs - startMs) * ticksPerMs), ticks))
  let [ticks, place] = [0, 0]
  return durations.map((duration) => {
    ticks += duration
    const before = place
    place = Math.max(before + 1, placeOf(ticks))
    return place - before
  })
}

function readFormat(movieBox: Buffer): MediaFormat {
  const track = findBox(movieBox, 'moov', 'trak')
  const header = track && findBox(track, 'tkhd')
  const clock = track && findBox(track, 'mdia', 'mdhd')
  const description = track && findBox(track, 'mdia', 'minf', 'stbl', 'stsd')
  if (!header || !clock || !description) throw new Error('The take does not say how it is encoded')
  const [width, height] = [header.readUInt32BE(header.length - 8) >>> 16, header.readUInt32BE(header.length - 4) >>> 16]
  return { ...(width > 0 && { size: { width, height } }), ticksPerSecond: clock.readUInt32BE(clock[0] === 1 ? 20 : 12), description }
}

/** The box that describes the film or sound; without an index, fragments follow it. */
function movie({ size, ticksPerSecond, description }: MediaFormat, index: Index | null): Buffer {
  const duration = index ? index.durations.reduce((sum, ticks) => sum + ticks, 0) : 0
  const unchanged = u32(0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000)
  const samples = index
    ? [
        fullBox('stts', 0, 0, counted(runs(index.durations).map(([ticks, count]) => u32(count, ticks)))),
        // Sound can be decoded from anywhere.
        ...(size ? [fullBox('stss', 0, 0, u32(index.keys.length), u32List(index.keys))] : []),
        fullBox('stsc', 0, 0, counted(chunkRuns(index))),
        fullBox('stsz', 0, 0, u32(0, index.sizes.length), u32List(index.sizes)),
        fullBox('co64', 0, 0, u32(index.chunks.length), u64List(index.chunks.map((chunk) => chunk.offset))),
      ]
    : [
        fullBox('stts', 0, 0, u32(0)), fullBox('stsc', 0, 0, u32(0)),
        fullBox('stsz', 0, 0, u32(0, 0)), fullBox('stco', 0, 0, u32(0)),
      ]
  return box('moov',
    fullBox('mvhd', 1, 0, u64(0, 0), u32(ticksPerSecond), u64(duration), u32(0x10000), u16(0x100, 0), u32(0, 0), unchanged, Buffer.alloc(24), u32(2)),
    box('trak',
      fullBox('tkhd', 1, 3, u64(0, 0), u32(1, 0), u64(duration), u32(0, 0), u16(0, 0, size ? 0 : 0x100, 0), unchanged,
        u32((size?.width ?? 0) * 0x10000, (size?.height ?? 0) * 0x10000)),
      box('mdia',
        fullBox('mdhd', 1, 0, u64(0, 0), u32(ticksPerSecond), u64(duration), u16(0x55c4, 0)),
        fullBox('hdlr', 0, 0, u32(0), Buffer.from(size ? 'vide' : 'soun'), u32(0, 0, 0), Buffer.from(size ? 'Screen\0' : 'Sound\0')),
        box('minf',
          size ? fullBox('vmhd', 0, 1, u16(0, 0, 0, 0)) : fullBox('smhd', 0, 0, u16(0, 0)),
          box('dinf', fullBox('dref', 0, 0, u32(1), fullBox('url ', 0, 1))),
          box('stbl', box('stsd', description), ...samples)))),
    ...(index ? [] : [box('mvex', box('trex', nothingUsual))]))
}

const counted = (entries: Buffer[]) => Buffer.concat([u32(entries.length), ...entries])

function runs(values: number[]): [value: number, count: number][] {
  const found: [number, number][] = []
  for (const value of values) {
    const last = found.at(-1)
    if (last?.[0] === value) last[1]++
    else found.push([value, 1])
  }
  return found
}

function chunkRuns({ chunks }: Index): Buffer[] {
  let chunk = 1
  return runs(chunks.map((each) => each.pictures)).map(([pictures, count]) => {
    const entry = u32(chunk, pictures, 1)
    chunk += count
    return entry
  })
}
