import { resolveLocalMediaUrl, toLocalMediaPath } from '../../media/media-address'
import { pageObjects } from '../../shell/page-objects'
import { copyDelaySec } from './copied-packets'
import { SoundReader } from './sound-reader'

/** A file that is heard in the film, as a page and its workers can read it. */
export interface HeardFile {
  /** The address of the file itself or, where only the host's FFmpeg can decode it, of what that has made of it. */
  address: string
  durationSec: number
}

/** Finds out which files have sound that can be read, and owns the copies that this takes. */
export class HeardFiles {
  private readonly copies = new Set<string>()
  private isReleased = false
  private readonly opened = new Map<string, Promise<HeardFile | null>>()

  /** Null when nobody here can read the file's sound. One that is heard several times is opened once. */
  open(path: string): Promise<HeardFile | null> {
    const known = this.opened.get(path) ?? this.find(path)
    this.opened.set(path, known)
    return known
  }

  /** How much too late an opened file is heard where its packets are copied. */
  readonly copyDelaySec = copyDelaySec

  private async find(path: string): Promise<HeardFile | null> {
    const own = await readableFile(path)
    if (own) return own
    const copy = await this.copyByHost(path)
    return copy === null ? null : readableFile(copy)
  }

  private async copyByHost(path: string): Promise<string | null> {
    const host = pageObjects.appApi
    const localPath = toLocalMediaPath(path)
    if (!host || !localPath) return null
    const tempPath = await newHostFile('wav')
    if (!tempPath) return null
    this.copies.add(tempPath)
    if (this.isReleased) this.release()
    const answer = await host.decodeExportSound(localPath, tempPath)
    if (!answer.success) console.warn('[export] No readable sound:', answer.error)
    return answer.success ? tempPath : null
  }

  release(): void {
    this.isReleased = true
    for (const copy of this.copies) void pageObjects.appApi?.discardExportedTemp(copy).catch(() => {})
    this.copies.clear()
  }
}

/** An empty file of the host for its FFmpeg to write: discarding it also ends that. */
export async function newHostFile(extension: string): Promise<string | null> {
  const host = pageObjects.appApi!
  const { streamId, tempPath } = await host.openExportStream({ extension })
  if (!streamId || !tempPath) return null
  await host.closeExportStream(streamId)
  return tempPath
}

async function readableFile(path: string): Promise<HeardFile | null> {
  const address = await resolveLocalMediaUrl(path)
  const reader = await SoundReader.open(address).catch(() => null)
  reader?.close()
  return reader && { address, durationSec: reader.durationSec }
}
