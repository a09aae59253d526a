// A file of a take, its pictures or its sound. While it grows it is a fragmented MP4, so that whatever was written plays
// when the recording breaks off. At its end one index over all pictures is added behind them, and a single small write in
// front turns the file into an ordinary MP4: nothing is copied, however long the take.

import { open, type FileHandle } from 'node:fs/promises'
import { box, findBox, fullBox, readBoxHeader, u16, u32, u32List, u64, u64List } from './mp4-box'
import { steadySync } from './steady-sync'

/** What is in memory only is lost when the program is killed. */
const FRAGMENT_SECONDS = 0.25
const KEY_FRAME_FLAGS = 0x02000000
const OTHER_FRAME_FLAGS = 0x01010000
const HAS_DATA_OFFSET = 0x1
const HAS_DURATION_SIZE_FLAGS = 0x700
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

export class TakeFile {
  private waiting: EncodedFrame[] = []
  private fragments = 0
  private writtenBytes = 0
  private broken = false
  private writing: Promise<void> = Promise.resolve()
  private readonly sync: () => void

  private constructor(
    private readonly file: FileHandle,
    private readonly path: string,
    private readonly format: TakeFormat,
    private readonly onFailure: (error: Error) => void,
  ) {
    this.sync = steadySync(file)
  }

  /** `onFailure` is told when something cannot be written, as on a full disk. */
  static async create(path: string, format: TakeFormat, onFailure: (error: Error) => void): Promise<TakeFile> {
    const file = await open(path, 'w')
    const take = new TakeFile(file, path, format, onFailure)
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
    await this.writing
    await this.file.close()
    await completeTake(this.path)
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
    this.writing = this.writing.then(async () => {
      if (this.broken) return
      for (let done = 0; done < bytes.length;) done += (await this.file.write(bytes, done)).bytesWritten
      this.writtenBytes += bytes.length
      this.sync()
    }).catch(async (error) => {
      this.broken = true
      // A full disk takes a part of the fragment only, which some players stumble over.
      await this.file.truncate(this.writtenBytes).catch(() => {})
      this.onFailure(error)
    })
  }
}

interface Index {
  durations: number[]
  sizes: number[]
  /** Places, from 1, of the pictures that can be decoded by themselves. */
  keys: number[]
  /** Where each fragment's pictures lie, and how many they are. */
  chunks: { offset: number; pictures: number }[]
}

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
 * Adds the index to a take that was cut off, in place. Answers false for a file that is whole already or is not such a
 * take. A fragment that was only half written is dropped.
 */
export async function completeTake(path: string): Promise<boolean> {
  const file = await open(path, 'r+')
  try {
    const { size: fileSize } = await file.stat()
    const read = async (position: number, length: number) => {
      const bytes = Buffer.alloc(Math.min(length, Math.max(0, fileSize - position)))
      const { bytesRead } = await file.read(bytes, 0, bytes.length, position)
      return bytes.subarray(0, bytesRead)
    }
    const start = await read(0, fileType.length + placeholder.length)
    if (!start.equals(Buffer.concat([fileType, placeholder]))) return false

    const index: Index = { durations: [], sizes: [], keys: [], chunks: [] }
    let firstMovie: Buffer | null = null
    let end = start.length
    while (end < fileSize) {
      const header = readBoxHeader(await read(end, 16))
      if (!header || header.size < 8 || end + header.size > fileSize) break
      if (header.type === 'moov' && !firstMovie) {
        firstMovie = await read(end, header.size)
        end += header.size
        continue
      }
      if (header.type !== 'moof') break
      const fragment = await read(end, header.size)
      const media = readBoxHeader(await read(end + header.size, 16))
      if (media?.type !== 'mdat' || end + header.size + media.size > fileSize) break
      addToIndex(index, fragment, end)
      end += header.size + media.size
    }
    if (!firstMovie || index.sizes.length === 0) return false

    const movieBytes = movie(readFormat(firstMovie), index)
    await file.truncate(end)
    try {
      for (let done = 0; done < movieBytes.length;) {
        done += (await file.write(movieBytes, done, movieBytes.length - done, end + done)).bytesWritten
      }
      // The index must be on the disk before the fragments are hidden behind it.
      await file.datasync()
    } catch (error) {
      // A full disk. The fragments play without the index, but not with a part of it behind them.
      await file.truncate(end)
      throw error
    }
    await file.write(Buffer.concat([u32(1), Buffer.from('mdat'), u64(end - fileType.length)]), 0, 16, fileType.length)
    return true
  } finally {
    await file.close()
  }
}

function addToIndex(index: Index, fragment: Buffer, position: number): void {
  const run = findBox(fragment, 'moof', 'traf', 'trun')
  if (!run) throw new Error('A fragment of the take has no pictures')
  const count = run.readUInt32BE(4)
  index.chunks.push({ offset: position + run.readUInt32BE(8), pictures: count })
  for (let sample = 12; sample < 12 + count * 12; sample += 12) {
    index.durations.push(run.readUInt32BE(sample))
    index.sizes.push(run.readUInt32BE(sample + 4))
    if (run.readUInt32BE(sample + 8) === KEY_FRAME_FLAGS) index.keys.push(index.sizes.length)
  }
}

function readFormat(movieBox: Buffer): MediaFormat {
  const track = findBox(movieBox, 'moov', 'trak')
  const header = track && findBox(track, 'tkhd')
  const clock = track && findBox(track, 'mdia', 'mdhd')
  const description = track && findBox(track, 'mdia', 'minf', 'stbl', 'stsd')
  if (!header || !clock || !description) throw new Error('The take does not say how it is encoded')
  const [width, height] = [header.readUInt32BE(header.length - 8) >>> 16, header.readUInt32BE(header.length - 4) >>> 16]
  return { ...(width > 0 && { size: { width, height } }), ticksPerSecond: clock.readUInt32BE(20), description }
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
    ...(index ? [] : [box('mvex', fullBox('trex', 0, 0, u32(1, 1, 0, 0, 0)))]))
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
