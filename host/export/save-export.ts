// The last step of an export: the finished file goes where the user wants it, whole or not at all.

import { randomUUID } from 'node:crypto'
import { chmod, copyFile, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import type { FinalizeExportRequest } from '../../bridge/export-records'
import type { Bytes, SuccessResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { approveMediaPathAndRealPath } from '../media/approved-media'
import { isFile } from '../media/recording-files'
import { getDownloadsFolder, withExtension } from '../chosen-path'
import { isMissingFile } from '../json-file'
import { resolvePath } from '../paths'
import { whyNotWritten } from '../plain-failure'
import { getDesktop } from '../running-desktop'
import { deleteExportTemp, isAppManagedExportTemp, isInsideTempFolder, readExportTemp } from './export-temps'

export type ExportSaveResult = SuccessResult<{ path?: string }>

/** What one message can carry. */
export const MAX_IN_MEMORY_BYTES = 2 ** 31 - 1
export const TOO_LARGE = 'Export is too large for the legacy in-memory save path. Please retry with temp-file streaming enabled.'

const errorCode = (error: unknown) => (error as NodeJS.ErrnoException).code ?? ''

/** A hidden name beside the target, on the same volume. */
const partialPath = (target: string) =>
  join(dirname(target), `.tavrix-partial-${basename(target, extname(target))}-${Date.now()}-${randomUUID().slice(0, 6)}${extname(target)}`)

/** For file systems that do not replace a file by a rename. */
async function replaceThroughBackup(arrived: string, target: string): Promise<void> {
  const backup = partialPath(target)
  const hadTarget = await rename(target, backup).then(() => true, (error) => {
    if (isMissingFile(error)) return false
    throw error
  })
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

/** Afterwards the target is the new file or, if this fails, the file that was there before. */
export async function moveIntoPlace(source: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true })
  // Temporary files are for this user alone, a saved film is as open as any other file.
  await chmod(source, 0o666 & ~process.umask()).catch(() => {})
  try {
    await rename(source, target)
    return
  } catch (error) {
    if (!['EXDEV', 'EPERM', 'ENOTEMPTY', 'EEXIST'].includes(errorCode(error))) throw error
  }
  const arrived = partialPath(target)
  try {
    await copyFile(source, arrived)
    await putInPlace(arrived, target)
  } catch (error) {
    await rm(arrived, { force: true }).catch(() => {})
    throw error
  }
  await rm(source).catch((error) => console.warn(`[export] Failed to remove temp file after cross-volume copy (${source}):`, error))
}

async function writeIntoPlace(file: Uint8Array, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true })
  const arrived = partialPath(target)
  try {
    await writeFile(arrived, file)
    await putInPlace(arrived, target)
  } catch (error) {
    await rm(arrived, { force: true }).catch(() => {})
    throw error
  }
}

async function chooseTarget(page: DesktopWindow | null, fileName: string, signal?: AbortSignal): Promise<string | null> {
  const isGif = /\.gif$/i.test(fileName)
  const filter = isGif ? { name: 'GIF Image', extensions: ['gif'] } : { name: 'MP4 Video', extensions: ['mp4'] }
  const chosen = await getDesktop().dialogs.save({
    parent: page,
    title: isGif ? 'Save Exported GIF' : 'Save Exported Video',
    path: join(await getDownloadsFolder(), basename(fileName)),
    filters: [filter],
    signal,
  })
  return chosen && withExtension(chosen, filter.extensions)
}

/** Without a dialog only an automated export writes, to the film and the report that its start has named. */
function automatedTarget(path: string): string {
  const film = process.env.TAVRIX_SMOKE_EXPORT_OUTPUT
  const target = resolvePath(path)
  if (film && [film, `${film}.report.json`].map(resolvePath).includes(target)) return target
  throw new Error(`Neither a dialog nor an automated export has named this file: ${target}`)
}

const canceled: ExportSaveResult = { success: false, canceled: true, message: 'Export canceled' }

async function saved(path: string): Promise<ExportSaveResult> {
  await approveMediaPathAndRealPath(path)
  return { success: true, path, canceled: false, message: 'Video exported successfully' }
}

const failed = (message: string, error: unknown): ExportSaveResult => ({ success: false, canceled: false, message, error: whyNotWritten(error) })

let arriving: Promise<unknown> = Promise.resolve()
/** Settles when the films on their way have arrived; the application does not end before. */
export const whenArrived = () => arriving

/** Saves a finished export. After a dismissed dialog or a failure it can be saved again. */
export async function finalizeExportedVideo(page: DesktopWindow | null, request: FinalizeExportRequest): Promise<ExportSaveResult> {
  const { tempPath, fileName, outputPath } = request ?? {}
  if (typeof tempPath !== 'string' || typeof fileName !== 'string') return { success: false, error: 'Invalid finalize-exported-video payload' }
  if (!isInsideTempFolder(tempPath) || !isAppManagedExportTemp(tempPath)) {
    return { success: false, error: 'Temp path is not an app-managed export temp' }
  }
  if (!(await isFile(tempPath))) return { success: false, error: `Exported video temp file is missing: ${tempPath}` }
  try {
    // Whoever discards the film while the dialog is open waits for no answer any more.
    const target = outputPath ? automatedTarget(outputPath) : await readExportTemp(tempPath, (signal) => chooseTarget(page, fileName, signal))
    if (!target) return canceled
    const move = moveIntoPlace(tempPath, target)
    arriving = Promise.allSettled([arriving, move])
    await move
    await deleteExportTemp(tempPath)
    return await saved(target)
  } catch (error) {
    console.error('Failed to finalize exported video:', error)
    return failed('Failed to save exported video', error)
  }
}

export const asBytes = (file: Bytes) => (file instanceof ArrayBuffer ? new Uint8Array(file) : file)

export async function saveExportedVideo(page: DesktopWindow | null, file: Bytes, fileName: string): Promise<ExportSaveResult> {
  if (file.byteLength > MAX_IN_MEMORY_BYTES) return { success: false, message: TOO_LARGE, error: TOO_LARGE }
  try {
    const target = await chooseTarget(page, String(fileName))
    if (!target) return canceled
    await writeIntoPlace(asBytes(file), target)
    return await saved(target)
  } catch (error) {
    console.error('Failed to save exported video:', error)
    return failed('Failed to save exported video', error)
  }
}

export async function writeExportedVideoToPath(file: Bytes, path: string): Promise<ExportSaveResult> {
  if (file.byteLength > MAX_IN_MEMORY_BYTES) return { success: false, canceled: false, message: TOO_LARGE, error: TOO_LARGE }
  try {
    const target = automatedTarget(path)
    await writeIntoPlace(asBytes(file), target)
    return await saved(target)
  } catch (error) {
    console.error('Failed to write exported video to path:', error)
    return failed('Failed to write exported video', error)
  }
}
