// A finished file goes where the user wants it, whole or not at all.

import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { chmod } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { whenSilent } from '../storage/answering-disks'
import { mkdir, open, realpath, rename, rm, stat } from '../storage/answering-files'
import { whileArriving } from '../storage/arriving-files'
import { syncFile, syncFolder, syncOpenFile } from '../storage/disk-sync'
import { renameIfThere } from '../storage/json-file'

/** Each file on its way, with the place that the user has chosen for it. */
const arriving = new Map<Promise<unknown>, string | undefined>()

/** Settles when the files on their way have arrived, but for those whose disk says nothing; the application does not end before. */
export const whenArrived = () =>
  Promise.allSettled([...arriving].map(([delivery, place]) => (place ? Promise.race([delivery, whenSilent(place)]) : delivery)))

export function onItsWay<Result>(delivery: Promise<Result>, place?: string): Promise<Result> {
  arriving.set(delivery, place)
  return delivery.finally(() => arriving.delete(delivery))
}

const COPY_PIECE_BYTES = 16 * 1024 * 1024

const errorCode = (error: unknown) => (error as NodeJS.ErrnoException).code ?? ''

/** A hidden name beside the target, on the same volume. The target's own may be as long as the disk allows. */
const partialPath = (target: string) =>
  join(dirname(target), `.tavrix-partial-${basename(target, extname(target)).slice(0, 40)}-${Date.now()}-${randomUUID().slice(0, 6)}${extname(target)}`)

/** For file systems that do not replace a file by a rename. */
async function replaceThroughBackup(arrived: string, target: string): Promise<void> {
  const backup = partialPath(target)
  const hadTarget = await renameIfThere(target, backup)
  try {
    await rename(arrived, target)
  } catch (error) {
    if (hadTarget) await rename(backup, target).catch(() => {})
    throw error
  }
  if (hadTarget) {
    await rm(backup).catch((error) => console.warn(`[export] Failed to remove backup file after replace (${backup}):`, error))
  }
}

async function putInPlace(arrived: string, target: string): Promise<void> {
  try {
    await rename(arrived, target)
  } catch (error) {
    if (!['EEXIST', 'EPERM'].includes(errorCode(error))) throw error
    await replaceThroughBackup(arrived, target)
  }
}

/** A link goes on leading to its file. */
const behindLink = (path: string) => realpath(path).catch(() => path)

/**
 * Each piece is on the disk before the next one comes: a slow disk would otherwise be busy for minutes after a cancel. Network
 * places of the desktop end a file that is opened a second time, so it is asked by the one that writes.
 */
async function copy(source: string, arriving: string, signal?: AbortSignal): Promise<void> {
  const file = await open(arriving, 'wx')
  try {
    for await (const piece of createReadStream(source, { highWaterMark: COPY_PIECE_BYTES, signal })) {
      await file.writeFile(piece)
      await syncOpenFile(file, signal)
    }
  } finally {
    // It waits for what the disk is still asked for, and nobody waits for that after a cancel.
    const closed = file.close()
    if (signal?.aborted) closed.catch(() => {})
    else await closed
  }
}

/** Has a file written beside its place, and puts it there once it is whole and on the disk. */
export async function writeIntoPlace(chosen: string, write: (arriving: string) => Promise<void>, signal?: AbortSignal): Promise<void> {
  const target = await behindLink(chosen)
  await mkdir(dirname(target), { recursive: true })
  const arriving = partialPath(target)
  await whileArriving(arriving, async () => {
    await write(arriving)
    await syncFile(arriving, signal)
    await putInPlace(arriving, target)
    await syncFolder(dirname(target))
  })
}

const diskOf = async (path: string) => (await stat(dirname(path))).dev

/** Afterwards the target is the new file or, if this fails, the file that was there before. */
export async function moveIntoPlace(source: string, chosen: string, signal?: AbortSignal): Promise<void> {
  const target = await behindLink(chosen)
  await mkdir(dirname(target), { recursive: true })
  // Temporary files are for this user alone, a saved film is as open as any other file.
  await chmod(source, 0o666 & ~process.umask()).catch(() => {})
  if ((await diskOf(source)) === (await diskOf(target))) await syncFile(source, signal)
  try {
    await rename(source, target)
  } catch (error) {
    if (!['EXDEV', 'EPERM', 'ENOTEMPTY', 'EEXIST'].includes(errorCode(error))) throw error
    await writeIntoPlace(target, (arriving) => copy(source, arriving, signal), signal)
    await rm(source).catch((error) => console.warn(`[export] Failed to remove temp file after cross-volume copy (${source}):`, error))
    return
  }
  await syncFolder(dirname(target))
}
