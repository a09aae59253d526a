// A finished file goes where the user wants it, whole or not at all.

import { randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { chmod, mkdir, realpath, rename, rm } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { whileArriving } from '../storage/arriving-files'
import { renameIfThere } from '../storage/json-file'

let arriving: Promise<unknown> = Promise.resolve()
/** Settles when the files on their way have arrived; the application does not end before. */
export const whenArrived = () => arriving

/** Notes a file whose place the user has chosen. */
export function onItsWay<Result>(delivery: Promise<Result>): Promise<Result> {
  arriving = Promise.allSettled([arriving, delivery])
  return delivery
}

const COPY_PIECE_BYTES = 4 * 1024 * 1024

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

/** Has a file written beside its place, and puts it there once it is whole. */
export async function writeIntoPlace(chosen: string, write: (arriving: string) => Promise<void>): Promise<void> {
  const target = await behindLink(chosen)
  await mkdir(dirname(target), { recursive: true })
  const arriving = partialPath(target)
  await whileArriving(arriving, async () => {
    await write(arriving)
    await putInPlace(arriving, target)
  })
}

/** Afterwards the target is the new file or, if this fails, the file that was there before. */
export async function moveIntoPlace(source: string, chosen: string, signal?: AbortSignal): Promise<void> {
  const target = await behindLink(chosen)
  await mkdir(dirname(target), { recursive: true })
  // Temporary files are for this user alone, a saved film is as open as any other file.
  await chmod(source, 0o666 & ~process.umask()).catch(() => {})
  try {
    await rename(source, target)
    return
  } catch (error) {
    if (!['EXDEV', 'EPERM', 'ENOTEMPTY', 'EEXIST'].includes(errorCode(error))) throw error
  }
  await writeIntoPlace(target, (arriving) => pipeline(createReadStream(source, { highWaterMark: COPY_PIECE_BYTES }), createWriteStream(arriving), { signal }))
  await rm(source).catch((error) => console.warn(`[export] Failed to remove temp file after cross-volume copy (${source}):`, error))
}
