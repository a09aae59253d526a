// Small JSON files in the user-data folder: written whole, through a temporary file, so that a crash or a full
// disk leaves the old content; never wiped because they could not be read.

import { randomUUID } from 'node:crypto'
import { realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, extname, join, sep } from 'node:path'
import { appendFile, lstat, mkdir, readdir, realpath, rename, writeFile } from './answering-files'
import { whileArriving } from './arriving-files'
import { syncFile, syncFolder } from './disk-sync'
import { USER_DATA_DIR } from './folders'
import { makeQueue } from './queue'
import { readRegularText } from './regular-file'

export type JsonObject = Record<string, unknown>

/** Parses JSON that may begin with a byte-order mark. */
export function parseJsonText(text: string): unknown {
  return JSON.parse(text.charCodeAt(0) === 0xfeff ? text.slice(1) : text)
}

/** Null for a broken text. */
export function parsedOrNull(text: string): unknown {
  try {
    return parseJsonText(text)
  } catch {
    return null
  }
}

export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function isMissingFile(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === 'ENOENT'
}

/** False when there is nothing to rename. */
export const renameIfThere = (from: string, to: string): Promise<boolean> => rename(from, to).then(() => true, (error) => {
  if (isMissingFile(error)) return false
  throw error
})

/** None in a missing folder; one that cannot be read now rejects. */
export const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch((error) => {
  if (isMissingFile(error)) return []
  throw error
})

/**
 * What a JSON file holds. Missing and broken are answers of their own; a file that is there but cannot be read just now
 * rejects, so that nobody takes it for an empty one and writes over it.
 */
export async function readJson(path: string): Promise<{ value: unknown } | 'missing' | 'broken'> {
  let text: string
  try {
    text = await readRegularText(path)
  } catch (error) {
    if (isMissingFile(error)) return 'missing'
    throw error
  }
  try {
    return { value: parseJsonText(text) }
  } catch {
    return 'broken'
  }
}

/** For what can be done without: null when it is missing, broken or cannot be read just now. */
export const readJsonOrNull = (path: string): Promise<unknown> => readRegularText(path).then(parseJsonText).catch(() => null)

/** The same for a file that holds one JSON object; an empty one in place of null. */
export async function readRecord(path: string): Promise<JsonObject> {
  const content = await readJsonOrNull(path)
  return isJsonObject(content) ? content : {}
}

export interface WriteOptions {
  /**
   * For a file that the user has chosen, and for settings: a link there is the user's own, and goes on leading to its file.
   * Beside a film anybody may have put one, to have another file written over: there the new file takes the link's place.
   */
  followsLink?: boolean
}

/** The target's name is left out, as it may be as long as the disk allows. Nothing lists such a file. */
const arrivingPath = (target: string, extension: string) => join(dirname(target), `.${randomUUID()}.tmp${extension}`)

/**
 * Fills a file under a name of its own, which then takes the place of the target: readers see the old content or the new,
 * never a part, also after a power cut.
 */
export async function writeWhole(
  path: string, write: (arriving: string) => Promise<void>, { extension = extname(path), followsLink = false }: WriteOptions & { extension?: string } = {},
): Promise<void> {
  const target = followsLink ? await realpath(path).catch(() => path) : path
  await mkdir(dirname(target), { recursive: true })
  const arriving = arrivingPath(target, extension)
  const isOutside = !path.startsWith(USER_DATA_DIR + sep)
  await whileArriving(arriving, async () => {
    await write(arriving)
    await syncFile(arriving)
    await rename(arriving, target)
    // The application's own files come too often to wait for their folder each time.
    if (isOutside) await syncFolder(dirname(target))
  }, { isNoted: isOutside })
}

export const replaceFile = (
  path: string, content: string | Uint8Array | readonly Uint8Array[], { mode, ...options }: WriteOptions & { mode?: number } = {},
): Promise<void> =>
  writeWhole(path, (arriving) => writeFile(arriving, content as string | Uint8Array | Iterable<Uint8Array>, { mode }), { ...options, extension: '' })

export function writeJsonFile(path: string, value: unknown, options?: WriteOptions): Promise<void> {
  return replaceFile(path, JSON.stringify(value, null, 2), options)
}

/** As `replaceFile`, for small files that must be there before the host goes on. Its folder is there already. */
export function replaceFileNow(path: string, content: string | Uint8Array, { followsLink = false }: WriteOptions = {}): void {
  const target = followsLink ? realPathNow(path) : path
  const arriving = arrivingPath(target, '')
  try {
    writeFileSync(arriving, content)
    renameSync(arriving, target)
  } catch (error) {
    rmSync(arriving, { force: true })
    throw error
  }
}

function realPathNow(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}

/** Adds to a small file that several may write to. Whatever else lies there, also a link, makes room for a file. */
export async function addToFile(path: string, text: string): Promise<void> {
  const isSomethingElse = await lstat(path).then((status) => !status.isFile(), () => false)
  if (!isSomethingElse) return appendFile(path, text)
  await replaceFile(path, (await readRegularText(path).catch(() => '')) + text)
}

/** The name under which a file that cannot be parsed is kept, so that its content can still be rescued. */
export function brokenFileName(path: string, now = new Date()): string {
  return `${path}.broken-${now.toISOString().replace(/[:.]/g, '-')}`
}

/**
 * A settings file that holds one JSON object. Changes are made one after another, each on what the one before
 * left, so that several parts of the host can keep their keys in the same file.
 */
export class SettingsFile {
  private readonly inTurn = makeQueue()

  constructor(readonly path: string, private readonly options: WriteOptions = { followsLink: true }) {}

  /** The stored object; empty when there is none or it cannot be read. */
  read(): Promise<JsonObject> {
    return this.inTurn(() => readRecord(this.path))
  }

  /** Lays the fields over the stored ones; `undefined` removes one. Rejects when the file is there but unreadable. */
  merge(fields: JsonObject): Promise<void> {
    return this.change((stored) => ({ ...stored, ...fields }))
  }

  change(edit: (stored: JsonObject) => JsonObject): Promise<void> {
    return this.inTurn(async () => writeJsonFile(this.path, edit(await this.readForChange()), this.options))
  }

  private async readForChange(): Promise<JsonObject> {
    const stored = await readJson(this.path)
    if (stored === 'missing') return {}
    if (stored !== 'broken' && isJsonObject(stored.value)) return stored.value
    await rename(this.path, brokenFileName(this.path))
    return {}
  }
}
