// The last step of an export: the user says where the finished file goes.

import { writeFile } from 'node:fs/promises'
import type { FinalizeExportRequest, LeftOutCard } from '../../bridge/export-records'
import { appApiOperations as operations } from '../../bridge/operations'
import { asBytes, type Bytes, type SuccessResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { send } from '../bridge'
import { approveNamedFile } from '../media/approved-media'
import { isFile } from '../media/recording-files'
import { whenPageIsGone } from '../windows/page-gone'
import { resolvePath } from '../storage/paths'
import { whyNotWritten } from '../storage/plain-failure'
import { discardIntroOutroFrames } from './card-frames'
import { deliverToDownloads } from './downloads'
import { deleteExportTemp, discardExportTemp, isAppManagedExportTemp, isInsideTempFolder, readExportTemp, whilePlaced, whileSaved } from './export-temps'
import { onItsWay, writeIntoPlace } from './into-place'
import { deliverWithCards } from './intro-outro'
import { chooseSavePath, mp4Filter } from './save-dialog'

export type ExportSaveResult = SuccessResult<{ path?: string; leftOutCards?: LeftOutCard[] }>

/** What one message can carry. */
export const MAX_IN_MEMORY_BYTES = 2 ** 31 - 1
export const TOO_LARGE = 'Export is too large for the legacy in-memory save path. Please retry with temp-file streaming enabled.'

async function chooseTarget(page: DesktopWindow | null, fileName: string, signal?: AbortSignal): Promise<string | null> {
  // The ending of the name decides, in either case: "demo.GIF" asks for a GIF, and a name without
  // an ending for an MP4.
  const isGif = /\.gif$/i.test(fileName)
  return chooseSavePath(page, {
    title: isGif ? 'Save Exported GIF' : 'Save Exported Video',
    fileName,
    filter: isGif ? { name: 'GIF Image', extensions: ['gif'] } : mp4Filter,
    signal,
  })
}

/** Without a dialog only an automated export writes, to the film and the report that its start has named. */
function automatedTarget(path: string): string {
  const film = process.env.TAVRIX_SMOKE_EXPORT_OUTPUT
  const target = resolvePath(path)
  // With the variable at /tmp/a.mp4, just that path and /tmp/a.mp4.report.json pass. Without the
  // variable every path is refused.
  if (film && [film, `${film}.report.json`].map(resolvePath).includes(target)) return target
  throw new Error(`Neither a dialog nor an automated export has named this file: ${target}`)
}

const canceled: ExportSaveResult = { success: false, canceled: true, message: 'Export canceled' }

/**
 * Called once the file is in its place, since it reports success and has the path approved.
 */
async function saved(path: string): Promise<ExportSaveResult> {
  const automatedFilm = process.env.TAVRIX_SMOKE_EXPORT_OUTPUT
  // The film alone sets the exit code; writing the report beside it leaves the code as it is.
  if (automatedFilm && resolvePath(automatedFilm) === resolvePath(path)) process.exitCode = 0
  await approveNamedFile(path, 'user')
  return { success: true, path, canceled: false, message: 'Video exported successfully' }
}

const failed = (message: string, error: unknown): ExportSaveResult => ({ success: false, canceled: false, message, error: whyNotWritten(error) })

/** A page that goes takes its question with it, and the film that nobody can save any more. */
async function askForTarget(page: DesktopWindow | null, { tempPath, fileName }: FinalizeExportRequest, signal: AbortSignal): Promise<string | null> {
  // Without a page there is nothing to watch, and release stays null.
  const release = page && whenPageIsGone(page, () => void discardExportTemp(tempPath))
  try {
    return await chooseTarget(page, fileName, signal)
  } finally {
    // The watch covers the question alone. A page that goes during the delivery no longer discards
    // the film through it.
    release?.()
  }
}

async function deliver(page: DesktopWindow | null, request: FinalizeExportRequest, target: string, signal: AbortSignal): Promise<ExportSaveResult> {
  // A cancel may have come while the place was chosen.
  signal.throwIfAborted()
  // The page hears of this after the check above, so a cancel during the choice never counts as
  // placed.
  send(page, operations.onExportPlaced)
  const { tempPath } = request
  // If this throws, the deletion below is skipped, which leaves a temp film that is still there
  // for another try.
  const leftOutCards = await whilePlaced(tempPath, () => deliverWithCards(request, target, signal))
  // A film joined with cards has only been read and still lies at its temp path, while one without
  // cards has been moved away from it.
  await deleteExportTemp(tempPath)
  // Cards that were left out don't turn the save into a failure. The field is missing when the
  // film lacks nothing.
  return { ...(await saved(target)), ...(leftOutCards.length > 0 && { leftOutCards }) }
}

/** Saves a finished export. After a dismissed dialog or a failure it can be saved again. Discarding it ends this, too. */
export async function finalizeExportedVideo(page: DesktopWindow | null, request: FinalizeExportRequest): Promise<ExportSaveResult> {
  try {
    // The await matters: without it the finally block would discard the frames while the cards are
    // still being made from them.
    return await finalize(page, request)
  } finally {
    // This runs for a refused payload, too, where the request itself may be missing.
    for (const folder of Object.values(request?.introOutroFrameDirs ?? {})) await discardIntroOutroFrames(folder)
  }
}

async function finalize(page: DesktopWindow | null, request: FinalizeExportRequest): Promise<ExportSaveResult> {
  // A missing request becomes an empty object here, so it gets the answer for an invalid payload
  // instead of throwing.
  const { tempPath, fileName, outputPath, toDownloads } = request ?? {}
  if (typeof tempPath !== 'string' || typeof fileName !== 'string') return { success: false, error: 'Invalid finalize-exported-video payload' }
  // The path comes from the page, and its file is later moved and deleted, so it must pass both
  // checks before anything touches it.
  if (!isInsideTempFolder(tempPath) || !isAppManagedExportTemp(tempPath)) {
    return { success: false, error: 'Temp path is not an app-managed export temp' }
  }
  // From the first moment: a cancel that comes together with this must not leave a dialog behind.
  return whileSaved(tempPath, () => readExportTemp(tempPath, async (signal) => {
    try {
      // A cancel may have taken the file away already, and then its absence is no error.
      if (!(await isFile(tempPath))) return signal.aborted ? canceled : { success: false, error: `Exported video temp file is missing: ${tempPath}` }
      // The place isn't known yet when this delivery is registered, so the end of the application
      // waits for it without giving up on a silent disk.
      if (toDownloads) return await onItsWay(deliverToDownloads(fileName, (target) => deliver(page, request, target, signal)))
      const target = outputPath ? automatedTarget(outputPath) : await askForTarget(page, request, signal)
      // Only the delivery is registered, not the question: an open dialog doesn't hold up the end
      // of the application. The await keeps a failure inside this try.
      return target ? await onItsWay(deliver(page, request, target, signal), target) : canceled
    } catch (error) {
      // After a cancel, whatever was thrown on the way out is told as the cancel and not as a
      // failure.
      if (signal.aborted) return canceled
      console.error('Failed to finalize exported video:', error)
      return failed('Failed to save exported video', error)
    }
  }))
}

export async function saveExportedVideo(page: DesktopWindow | null, file: Bytes, fileName: string): Promise<ExportSaveResult> {
  // Exactly 2,147,483,647 bytes still pass. A larger film is refused before the user is asked for
  // a place.
  if (file.byteLength > MAX_IN_MEMORY_BYTES) return { success: false, message: TOO_LARGE, error: TOO_LARGE }
  try {
    const target = await chooseTarget(page, String(fileName))
    if (!target) return canceled
    // The bytes go to a partial file beside the target, so a write that breaks off leaves an older
    // file there untouched.
    await writeIntoPlace(target, (arriving) => writeFile(arriving, asBytes(file)))
    return await saved(target)
  } catch (error) {
    console.error('Failed to save exported video:', error)
    return failed('Failed to save exported video', error)
  }
}

export async function writeExportedVideoToPath(file: Bytes, path: string): Promise<ExportSaveResult> {
  if (file.byteLength > MAX_IN_MEMORY_BYTES) return { success: false, canceled: false, message: TOO_LARGE, error: TOO_LARGE }
  try {
    // Inside the try, so that a refused path comes back as a failed result and not as a rejection.
    const target = automatedTarget(path)
    await writeIntoPlace(target, (arriving) => writeFile(arriving, asBytes(file)))
    return await saved(target)
  } catch (error) {
    console.error('Failed to write exported video to path:', error)
    return failed('Failed to write exported video', error)
  }
}
