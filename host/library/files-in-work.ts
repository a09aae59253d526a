// Files that a recorder still writes, closes or converts, and takes that are open in an editor. A mark beside each says who
// has them, as others may share the folder.

import { constants } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { open, rm, stat } from '../storage/answering-files'
import { addToFile, isJsonObject, isMissingFile, parsedOrNull, parseJsonText, replaceFile, type JsonObject } from '../storage/json-file'
import { openedMarkPath, takeOf, unfinishedMarkPath } from '../media/recording-files'
import { ABANDONED_AFTER_MS, isAlive, ownMark, timeIn } from '../storage/process-mark'
import { makeQueues } from '../storage/queue'
import { readMark } from '../storage/regular-file'

const CLOSED_AFTER_MS = 14 * 24 * 60 * 60 * 1000
const REFRESHED_EVERY_MS = 10 * 60 * 1000
/** A recorder writes several times a second. */
const QUIET_AFTER_MS = 5000

/** Whether another process than this one has left the mark and still lives; null where that cannot be seen from here. */
function isOfAnother(mark: unknown): boolean | null {
  // Empty ones lie beside what could not be closed, and beside all that earlier versions left.
  if (!isJsonObject(mark) || typeof mark.process !== 'number') return false
  return isAlive({ ...mark, process: mark.process }) && mark.process !== process.pid
}

/** A paused recorder writes nothing else that other machines could see. Written, as only that takes the folder's own time. */
async function refreshMark(path: string): Promise<void> {
  const mark = await open(unfinishedMarkPath(path), constants.O_RDWR | constants.O_NOFOLLOW)
  await mark.write('{', 0).finally(() => mark.close())
}

type Listener = (path: string) => void

class FilesInWork extends Set<string> {
  private readonly listeners: Listener[] = []
  private refreshing?: NodeJS.Timeout
  /** Nobody waits here for a mark: its disk may say nothing. */
  private readonly inTurn = makeQueues()

  /** Hears of each file that is finished. */
  onFinished(listener: Listener): void {
    this.listeners.push(listener)
  }

  override add(path: string): this {
    // At once: whoever starts now must not take this for a leftover.
    this.note(path, {}).catch((error) => console.warn('A recording could not be marked as being written:', path, error))
    this.refreshing ??= setInterval(() => {
      for (const each of this) refreshMark(each).catch((error) => console.warn('The mark of a recording could not be refreshed:', each, error))
    }, REFRESHED_EVERY_MS).unref()
    return super.add(path)
  }

  /** Writes into a file's mark what has to be known to close it, should this process not come to that. */
  note(path: string, facts: JsonObject): Promise<void> {
    return this.inTurn(path, () => replaceFile(unfinishedMarkPath(path), JSON.stringify({ ...ownMark(), ...facts })))
  }

  /** For one that could not be closed: its mark stays, and names nobody, so that the next start tries again. */
  async leave(path: string, facts: JsonObject): Promise<void> {
    // On a full disk the mark stays as it was.
    await this.inTurn(path, () => replaceFile(unfinishedMarkPath(path), JSON.stringify(facts))).catch(() => {})
    if (super.delete(path)) this.tell(path)
  }

  override delete(path: string): boolean {
    if (!super.delete(path)) return false
    this.inTurn(path, () => rm(unfinishedMarkPath(path), { force: true }))
      .catch((error) => console.warn('The mark of a finished recording could not be removed:', path, error))
    this.tell(path)
    return true
  }

  /** The same; settles when the mark has gone, too. */
  finish(path: string): Promise<void> {
    this.delete(path)
    return this.inTurn(path, async () => {})
  }

  private tell(path: string): void {
    if (this.size === 0) {
      clearInterval(this.refreshing)
      this.refreshing = undefined
    }
    for (const listener of this.listeners) listener(path)
  }
}

/** Those of this process. The library shows and plays none of them. */
export const filesInWork = new FilesInWork()

const textOf = (path: string) => readMark(path).catch(() => '')
const changedMs = (path: string) => stat(path).then(({ mtimeMs }) => mtimeMs, () => -Infinity)

/** Whether the file or its mark has changed lately. */
async function isFresh(path: string): Promise<boolean> {
  const now = await timeIn(dirname(path))
  return (await Promise.all([path, unfinishedMarkPath(path)].map(changedMs))).some((changed) => Math.abs(now - changed) < ABANDONED_AFTER_MS)
}

/** Whether somebody writes the file: this process, another one, or another machine. */
export async function isInWork(path: string): Promise<boolean> {
  if (filesInWork.has(path)) return true
  try {
    return isOfAnother(parsedOrNull(await readMark(unfinishedMarkPath(path)))) ?? (await isFresh(path))
  } catch (error) {
    return !isMissingFile(error)
  }
}

/** Waits until nobody writes the file any more. */
export async function whenQuiet(path: string): Promise<void> {
  const state = () => stat(path).then(({ size, mtimeMs }) => `${size} ${mtimeMs}`, () => 'missing')
  for (let last = '', now = await state(); now !== last; now = await state()) {
    last = now
    await pause(QUIET_AFTER_MS)
  }
}

/** For whoever closes a file in its recorder's place. One on another machine may be at work although its mark looks old. */
export async function isGivenUp(path: string): Promise<boolean> {
  if (await isInWork(path)) return false
  if (isOfAnother(parsedOrNull(await textOf(unfinishedMarkPath(path)))) !== null) return true
  await whenQuiet(path)
  return !(await isInWork(path))
}

/** Tells the others that an editor has the take open. Only takes are ever cleaned up; never rejects. */
export async function markOpened(videoPath: string): Promise<void> {
  if (!takeOf(videoPath)) return
  const path = openedMarkPath(videoPath)
  const line = `${JSON.stringify(ownMark())}\n`
  // Added to what is there: several may have the same take open.
  if (!(await textOf(path)).includes(line)) {
    await addToFile(path, line).catch((error) => console.warn('A recording could not be marked as open:', videoPath, error))
  }
}

/** Whether another Tavrix may have the take open: one that still runs has opened it, or one on another machine lately. */
export async function isOpenElsewhere(videoPath: string): Promise<boolean> {
  const path = openedMarkPath(videoPath)
  try {
    const marks = (await readMark(path)).trim().split('\n').map((line) => isOfAnother(line ? parseJsonText(line) : null))
    return marks.includes(true) || (marks.includes(null) && (await timeIn(dirname(path))) - (await stat(path)).mtimeMs < CLOSED_AFTER_MS)
  } catch (error) {
    return !isMissingFile(error)
  }
}
