// A page's recorder writes WebM as a stream, without going back: the file states no duration and cannot be seeked.
// So it is read along while it goes to disk, with some room left in its head, and closing it fills in what was missing
// and adds the index behind the pictures. Nothing is copied, however long the take.

import type { FileHandle } from 'node:fs/promises'
import { writeAll } from '../storage/write-all'
import {
  element, floatElement, id, idBytes, longSize, numberElement, openSize, readElements, readHead, readNumber, room, sizeBytes,
} from './webm-elements'

const VIDEO_TRACK = 1
const KEY_FRAME = 0x80
/** Takes the seek head with its three entries. */
const SEEK_HEAD_ROOM = 96
const DURATION_ROOM = 11
/** How long the last picture is shown where nobody knows better. */
const LAST_PICTURE_MS = 33
const READ_SIZE = 1024 * 1024

/** Where things stand in the file's head. */
interface Head {
  length: number
  segmentSizeAt: number
  seekHeadAt: number
  infoAt: number
  durationAt: number
  tracksAt: number
  /** Of the file's clock. */
  ticksPerMs: number
  /** The track by whose key frames the file is seeked. */
  seekTrack: number
}

/** Splits a recorder's stream before its first cluster. Null while that has not come. */
function splitHead(bytes: Buffer): { segmentAt: number; segmentStart: number; end: number } | null {
  const header = readHead(bytes)
  if (!header) return null
  const segmentAt = header.headSize + (header.size ?? 0)
  const segment = readHead(bytes, segmentAt)
  if (!segment) return null
  if (segment.id !== id.segment) throw new Error('The recording is not WebM')
  const segmentStart = segmentAt + segment.headSize
  const parts = readElements(bytes, segmentStart)
  const firstCluster = parts.findIndex((part) => part.id === id.cluster)
  const last = firstCluster < 0 ? parts.at(-1) : parts[firstCluster - 1]
  const end = last ? last.offset + last.bytes.length : segmentStart
  return readHead(bytes, end)?.id === id.cluster ? { segmentAt, segmentStart, end } : null
}

/** The recorder's head with room for what is known only at the end. */
function headWithRoom(bytes: Buffer, { segmentAt, segmentStart, end }: { segmentAt: number; segmentStart: number; end: number }): Buffer {
  const parts = readElements(bytes.subarray(0, end), segmentStart).filter((part) => part.id !== id.seekHead && part.id !== id.void)
  return Buffer.concat([
    bytes.subarray(0, segmentAt),
    idBytes(id.segment),
    openSize,
    room(SEEK_HEAD_ROOM),
    ...parts.map((part) => {
      if (part.id !== id.info) return part.bytes
      const kept = readElements(part.content).filter((entry) => entry.id !== id.duration && entry.id !== id.void)
      return element(id.info, ...kept.map((entry) => entry.bytes), room(DURATION_ROOM))
    }),
  ])
}

/** Null for a file without the room, one that something else has written. */
function readFileHead(bytes: Buffer): Head | null {
  const split = splitHead(bytes)
  if (!split) return null
  const parts = readElements(bytes.subarray(0, split.end), split.segmentStart)
  const find = (partId: number) => parts.find((part) => part.id === partId)
  const info = find(id.info)
  const tracks = find(id.tracks)
  const isSeekHeadRoom = parts.find((part) => part.id !== id.seekHead && part.id !== id.void)?.offset === split.segmentStart + SEEK_HEAD_ROOM
  const entries = info ? readElements(info.content) : []
  const duration = entries.find((entry) => entry.id === id.duration || entry.id === id.void)
  if (!info || !tracks || !isSeekHeadRoom || duration?.bytes.length !== DURATION_ROOM) return null

  const scale = entries.find((entry) => entry.id === id.timecodeScale)
  const trackList = readElements(tracks.content).filter((track) => track.id === id.track).map((track) => {
    const field = (fieldId: number) => readNumber(readElements(track.content).find((entry) => entry.id === fieldId)?.content ?? Buffer.of(0))
    return { number: field(id.trackNumber), type: field(id.trackType) }
  })
  return {
    length: split.end,
    segmentSizeAt: split.segmentStart - openSize.length,
    seekHeadAt: parts[0].offset,
    infoAt: info.offset,
    durationAt: info.offset + info.bytes.length - info.content.length + duration.offset,
    tracksAt: tracks.offset,
    ticksPerMs: 1_000_000 / (scale ? readNumber(scale.content) : 1_000_000),
    seekTrack: (trackList.find((track) => track.type === VIDEO_TRACK) ?? trackList[0])?.number ?? 1,
  }
}

interface Block { track: number; time: number; isKey: boolean }

/** Reads the clusters as they come, in pieces of any size, and notes where they and their key frames are. */
class ClusterReader {
  /** Key frames by which the file can be seeked, one for each cluster at most. */
  readonly cues: { time: number; clusterAt: number }[] = []
  lastTime = 0
  /** The cluster that is being read, and the sizes of those before it that the file does not state yet. */
  private cluster: { sizeAt: number; start: number } | null = null
  private readonly sizes: { at: number; bytes: Buffer }[] = []
  private clusterTime = 0
  /** The bytes from `position` on, as far as they have come. */
  private waiting: Buffer = Buffer.alloc(0)
  private received: number
  /** An element that has begun and is not there whole yet. */
  private begun: { at: number; end: number; block: Block | null } | null = null
  private hasEnded = false

  constructor(private position: number, private readonly seekTrack: number, private readonly onBlock = (_time: number): void => {}) {
    this.received = position
  }

  /** Up to here the file holds whole elements. */
  get wholeUpTo(): number {
    return this.begun?.at ?? this.position
  }

  read(bytes: Buffer): void {
    const fresh = bytes.subarray(Math.max(0, this.position - this.received))
    this.received += bytes.length
    this.waiting = this.waiting.length > 0 ? Buffer.concat([this.waiting, fresh]) : fresh
    while (!this.hasEnded && this.readNext());
  }

  /** False when more bytes are needed. */
  private readNext(): boolean {
    if (this.begun && this.position >= this.begun.end) {
      if (this.begun.end > this.received) return false
      if (this.begun.block) this.note(this.begun.block)
      this.begun = null
    }
    const head = readHead(this.waiting)
    if (!head) return false
    const at = this.position
    const size = head.size ?? 0
    const content = this.waiting.subarray(head.headSize, head.headSize + size)
    switch (head.id) {
      case id.cues:
        // The file was closed before.
        this.hasEnded = true
        return false
      case id.cluster:
        this.endCluster(at)
        this.cluster = { sizeAt: at + idBytes(id.cluster).length, start: at + head.headSize }
        this.advance(head.headSize)
        return true
      case id.clusterTime:
        if (content.length < size) return false
        this.clusterTime = readNumber(content)
        break
      case id.blockGroup:
        this.begun = { at, end: at + head.headSize + size, block: null }
        this.advance(head.headSize)
        return true
      case id.simpleBlock:
      case id.block: {
        const track = readTrackNumber(content)
        if (!track || content.length < track.length + 3) return false
        const time = this.clusterTime + content.readInt16BE(track.length)
        // A group's block is a key frame unless the group refers to another.
        const isKey = head.id === id.block || (content[track.length + 2] & KEY_FRAME) !== 0
        const block = { track: track.number, time, isKey }
        if (this.begun) this.begun.block = block
        else this.begun = { at, end: at + head.headSize + size, block }
        break
      }
      case id.referenceBlock:
        if (this.begun?.block) this.begun.block.isKey = false
        break
    }
    this.begun ??= { at, end: at + head.headSize + size, block: null }
    this.advance(head.headSize + size)
    return true
  }

  /** Nothing may follow but another cluster or the index. */
  endCluster(end: number): void {
    if (!this.cluster) return
    const { sizeAt, start } = this.cluster
    const bytes = sizeBytes(end - start, start - sizeAt)
    if (bytes) this.sizes.push({ at: sizeAt, bytes })
    this.cluster = null
  }

  /** Gives the clusters that have ended their sizes, which only a stream may leave out. */
  async writeSizes(file: FileHandle): Promise<void> {
    for (const { at, bytes } of this.sizes.splice(0)) await writeAll(file, bytes, at)
  }

  private advance(length: number): void {
    this.position += length
    this.waiting = this.waiting.subarray(length)
  }

  private note({ track, time, isKey }: Block): void {
    this.lastTime = Math.max(this.lastTime, time)
    this.onBlock(time)
    const clusterAt = this.cluster && this.cluster.sizeAt - idBytes(id.cluster).length
    if (!isKey || track !== this.seekTrack || clusterAt === null || this.cues.at(-1)?.clusterAt === clusterAt) return
    this.cues.push({ time, clusterAt })
  }
}

function readTrackNumber(content: Buffer): { number: number; length: number } | null {
  if (content.length === 0) return null
  const length = Math.clz32(content[0]) - 23
  if (content.length < length) return null
  return { number: readNumber(content.subarray(0, length)) - 2 ** (7 * length), length }
}

/** Fills the room in the head and adds the index. Without space for the index the file still tells its duration. */
async function complete(file: FileHandle, head: Head, clusters: ClusterReader, durationMs = 0): Promise<void> {
  const end = clusters.wholeUpTo
  await file.truncate(end)
  clusters.endCluster(end)
  await clusters.writeSizes(file)
  const duration = Math.max(durationMs * head.ticksPerMs, clusters.lastTime + LAST_PICTURE_MS * head.ticksPerMs)
  await writeAll(file, floatElement(id.duration, duration), head.durationAt)

  const segmentStart = head.segmentSizeAt + openSize.length
  const cues = element(id.cues, ...clusters.cues.map(({ time, clusterAt }) => element(
    id.cuePoint,
    numberElement(id.cueTime, time),
    element(id.cueTrackPositions, numberElement(id.cueTrack, head.seekTrack), numberElement(id.cueClusterPosition, clusterAt - segmentStart)),
  )))
  try {
    await writeAll(file, cues, end)
  } catch (error) {
    await file.truncate(end)
    throw error
  }
  const entry = (partId: number, at: number) =>
    element(id.seek, element(id.seekId, idBytes(partId)), numberElement(id.seekPosition, at - segmentStart))
  const seekHead = element(id.seekHead, entry(id.info, head.infoAt), entry(id.tracks, head.tracksAt), entry(id.cues, end))
  await writeAll(file, Buffer.concat([seekHead, room(SEEK_HEAD_ROOM - seekHead.length)]), head.seekHeadAt)
  await writeAll(file, longSize(end + cues.length - segmentStart), head.segmentSizeAt)
}

export class WebmRecording {
  private head: Head | null = null
  private clusters: ClusterReader | null = null
  /** The stream's beginning, until its first cluster has come. */
  private beginning: Buffer = Buffer.alloc(0)
  private length = 0

  constructor(private readonly file: FileHandle) {}

  async append(bytes: Buffer): Promise<void> {
    if (this.clusters) return this.write(bytes)
    this.beginning = Buffer.concat([this.beginning, bytes])
    const split = splitHead(this.beginning)
    if (!split) return
    const head = headWithRoom(this.beginning, split)
    const first = this.beginning.subarray(split.end)
    await this.write(head)
    this.head = readFileHead(Buffer.concat([head, first]))
    if (!this.head) throw new Error('The recording has no readable head')
    this.clusters = new ClusterReader(head.length, this.head.seekTrack)
    this.beginning = Buffer.alloc(0)
    await this.write(first)
  }

  /** `durationMs`: how long was recorded; a picture that stands still at the end sends no further frames. */
  async finish(durationMs?: number): Promise<void> {
    if (!this.head || !this.clusters) throw new Error('Nothing was recorded')
    await complete(this.file, this.head, this.clusters, durationMs)
  }

  private async write(bytes: Buffer): Promise<void> {
    await writeAll(this.file, bytes, this.length)
    this.length += bytes.length
    this.clusters?.read(bytes)
    await this.clusters?.writeSizes(this.file)
  }
}

/** The times, in ms, that a recorder's stream gives to what came first. */
export async function readFirstTimes(file: FileHandle): Promise<number[]> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(READ_SIZE), 0, READ_SIZE, 0)
  const bytes = buffer.subarray(0, bytesRead)
  const times: number[] = []
  const head = splitHead(bytes)
  if (head) new ClusterReader(head.end, 1, (time) => times.push(time)).read(bytes.subarray(head.end))
  return times
}

/** How far a recorder's stream reached, in ms, after each of the pieces in which it came. */
export async function readProgress(file: FileHandle, pieceSizes: number[]): Promise<number[]> {
  const read = async (from: number, length: number) => {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, from)
    return buffer.subarray(0, bytesRead)
  }
  const head = splitHead(await read(0, READ_SIZE))
  if (!head) return []
  const clusters = new ClusterReader(head.end, 1)
  const reached: number[] = []
  let position = 0
  for (const size of pieceSizes) {
    const from = Math.max(position, head.end)
    position += size
    if (position > from) clusters.read(await read(from, position - from))
    reached.push(clusters.lastTime)
  }
  return reached
}

/** Closes a recording that broke off. False for a file that was written by something else. */
export async function completeWebmFile(file: FileHandle): Promise<boolean> {
  const buffer = Buffer.alloc(READ_SIZE)
  const read = async (position: number) => buffer.subarray(0, (await file.read(buffer, 0, READ_SIZE, position)).bytesRead)
  const head = readFileHead(await read(0))
  if (!head) return false
  const clusters = new ClusterReader(head.length, head.seekTrack)
  for (let position = head.length; ;) {
    const bytes = await read(position)
    if (bytes.length === 0) break
    // The reader may keep a part until more has come.
    clusters.read(Buffer.from(bytes))
    position += bytes.length
  }
  await complete(file, head, clusters)
  return true
}
