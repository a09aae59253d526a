// Files on their way to their real names: hidden, and gigabytes long where they are films. Those outside the application's
// folders are noted while they are written, so that the next start finds what a killed application has left there.

import { randomUUID } from 'node:crypto'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { lstat, mkdir, readdir, readFile, rm, stat, unlink, writeFile } from './answering-files'
import { USER_DATA_DIR } from './folders'
import { ABANDONED_AFTER_MS, isAlive, ownMark, timeIn } from './process-mark'

/** As `writeWhole` names them; earlier versions put the real name before. */
export const ARRIVING = /^\.(.+\.)?[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp(\.\w+)?$/
const ARRIVING_FILM = /^\.tavrix-partial-.*-\d{13}-[0-9a-f]{6}(\.[^.]*)?$/s

/** A file for each, so that no two writers are in each other's way. */
const NOTES_DIR = join(USER_DATA_DIR, 'arriving')

async function note(path: string): Promise<string> {
  const notePath = join(NOTES_DIR, `${randomUUID()}.json`)
  try {
    await mkdir(NOTES_DIR, { recursive: true })
    await writeFile(notePath, JSON.stringify({ path: resolve(path), ...ownMark() }), { flush: true })
  } catch (error) {
    // Not a reason to keep the user's file from being saved.
    console.warn('It could not be noted that a file is on its way:', path, error)
  }
  return notePath
}

const forget = (notePath: string) => rm(notePath, { force: true }).catch(() => {})

/** Whether nothing is left of it. What is on a disk that was pulled out seems to be missing, too. */
async function remove(path: string, isDiskHere: () => Promise<boolean>): Promise<boolean> {
  try {
    await unlink(path)
    return true
  } catch {
    const isMissing = await lstat(path).then(() => false, (error: NodeJS.ErrnoException) => error.code === 'ENOENT')
    return isMissing && isDiskHere()
  }
}

const diskOf = (path: string) => stat(dirname(path)).then(({ dev }) => dev, () => null)

/** Has a file written and given its real name. What doesn't get there is removed: now, or by a later start. */
export async function whileArriving(path: string, deliver: () => Promise<void>, { isNoted = true } = {}): Promise<void> {
  const notePath = isNoted ? await note(path) : null
  const disk = await diskOf(path)
  let isDone = true
  try {
    await deliver()
  } catch (error) {
    isDone = await remove(path, async () => (await diskOf(path)) === disk)
    throw error
  } finally {
    if (notePath && isDone) await forget(notePath)
  }
}

/** Whatever a note says, only a file that carries one of our names for the way is ever removed. */
const isArriving = (path: unknown): path is string =>
  typeof path === 'string' && isAbsolute(path) && resolve(path) === path && [ARRIVING, ARRIVING_FILM].some((names) => names.test(basename(path)))

/** Run at start-up. */
export async function removeNotedFiles(): Promise<void> {
  for (const name of await readdir(NOTES_DIR).catch(() => [])) {
    const notePath = join(NOTES_DIR, name)
    try {
      const { path, ...writer } = JSON.parse(await readFile(notePath, 'utf8'))
      if (!isArriving(path)) continue
      const isWritten = isAlive(writer) ?? Math.abs((await timeIn(dirname(path))) - (await stat(path)).mtimeMs) < ABANDONED_AFTER_MS
      // Where a disk is missing, its folder may be there, and empty.
      const isDiskHere = () => readdir(dirname(path)).then((names) => names.length > 0, () => false)
      if (!isWritten && (await remove(path, isDiskHere))) await forget(notePath)
    } catch {
      // A broken note, or one of another machine whose disk is not here.
    }
  }
}
