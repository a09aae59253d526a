// Recordings that a page makes itself, written to disk piece by piece while they are made. Whatever ends the page or
// the host leaves a file up to the last piece; it is closed properly as soon as that can be done.

import { randomUUID } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { asBytes, type Bytes, type FinishedPageRecording, type PageRecordingResult, type StoredRecordingResult, type SuccessResult } from '../../bridge/records'
import type { RecordedStretch } from '../../bridge/recorded-time'
import type { DesktopWindow, Release } from '../../desktop/desktop'
import { readBoxHeader } from '../../native/x11-capture/mp4-box'
import { steadySync } from '../../native/x11-capture/steady-sync'
import { completeTake, takeState } from '../../native/x11-capture/take-file'
import { errorText } from '../../bridge/error-text'
import { open, readdir, rm } from '../storage/answering-files'
import { readRecord, replaceFile, writeWhole } from '../storage/json-file'
import { isRegularFile } from '../storage/regular-file'
import { whenPageIsGone } from '../windows/page-gone'
import { inputOf, runFfmpeg } from '../media/ffmpeg'
import { finaliseRecording } from './finalise-recording'
import { deleteTake, fileSize, isFile, isRecorderFileName, isWebcamFile, takeOf, unfinishedMarkPath } from '../media/recording-files'
import { filesInWork, isGivenUp } from '../library/files-in-work'
import { joinStrayWebcam } from '../library/recording-session'
import { allRecordingsDirs, getRecordingsDir, getRecordingsDirWithSpace } from '../library/recordings-folder'
import { readStretches } from './microphone-timing'
import { explainFailure } from './recording-interruption'
import { completeWebmFile, WebmRecording } from './webm-recording'

interface PageRecording {
  path: string
  file: FileHandle
  webm: WebmRecording | null
  /** What is to be left of it; all without them. */
  stretches?: RecordedStretch[]
  /** Pieces are written one after another; the first failure is the recording's. */
  writing: Promise<void>
  sync: () => void
  stopWatching: Release
  /** Deletes the closed file and what was written beside it. */
  remove: () => Promise<void>
}

const isWebm = (path: string) => extname(path).toLowerCase() === '.webm'

const recordings = new Map<string, PageRecording>()

/** Lets a page send the pieces of an open file. `abandoned` is called when the page goes away before their end. */
export function receivePieces(
  page: DesktopWindow, recording: Omit<PageRecording, 'writing' | 'sync' | 'stopWatching'>, abandoned: (recordingId: string) => Promise<void>,
): string {
  const recordingId = randomUUID()
  const stopWatching = whenPageIsGone(page, () => void abandoned(recordingId))
  recordings.set(recordingId, { ...recording, writing: Promise.resolve(), sync: steadySync(recording.file), stopWatching })
  return recordingId
}

/** While it takes pieces. */
export const pathOfPieces = (recordingId: string): string | undefined => recordings.get(recordingId)?.path

/** Takes no more pieces; answers once those that came are written. The file is still open. */
export async function endPieces(recordingId: string): Promise<PageRecording | null> {
  const recording = recordings.get(recordingId)
  if (!recording) return null
  recordings.delete(recordingId)
  recording.stopWatching()
  await recording.writing.catch((error) => console.error('A recording ends before its last piece:', error))
  return recording
}

function diskMessage(error: unknown): string {
  const { reason, message } = explainFailure(String((error as NodeJS.ErrnoException).code))
  return reason === 'capture-stopped' ? 'The recording could not be written to the recordings folder.' : message
}

export const diskFailure = (error: unknown) => ({ success: false, message: diskMessage(error), error: errorText(error) })

/** Only a recorder's names: in a folder of the user all others belong to the user. */
const refusedName = (name: string) => ({ success: false, message: 'This is no name for a recording.', error: `Invalid file name: ${name}` })

/** Opens the file before the page starts to record, so that a bad folder or a full disk is told at once. */
export async function openPageRecording(page: DesktopWindow, fileName: string): Promise<PageRecordingResult> {
  const name = basename(fileName)
  if (!isRecorderFileName(name)) return refusedName(name)
  try {
    const path = join(await getRecordingsDirWithSpace(), name)
    const file = await open(path, 'wx+')
    filesInWork.add(path)
    const webm = isWebm(name) ? new WebmRecording(file) : null
    const recordingId = receivePieces(page, { path, file, webm, remove: () => deleteTake(path) }, finishAbandoned)
    return { success: true, recordingId, path }
  } catch (error) {
    console.error('Failed to open a recording:', error)
    return diskFailure(error)
  }
}

async function write({ path, file, webm }: PageRecording, piece: Buffer): Promise<void> {
  if (webm) return webm.append(piece)
  await file.appendFile(piece).catch(async (error) => {
    // A full disk takes a part of what it is given, and players stumble over half a fragment.
    if (extname(path).toLowerCase() === '.mp4') await endWithWholeFragment(path)
    throw error
  })
}

async function noteStretches(recording: PageRecording, stretches?: RecordedStretch[]): Promise<void> {
  if (!stretches || isDeepStrictEqual(stretches, recording.stretches)) return
  recording.stretches = stretches
  await filesInWork.note(recording.path, { stretches }).catch((error) => console.warn('The pauses of a recording could not be noted:', recording.path, error))
}

export async function appendPageRecording(recordingId: string, bytes: Bytes, stretches?: RecordedStretch[]): Promise<SuccessResult> {
  const recording = recordings.get(recordingId)
  if (!recording) return { success: false, error: 'Unknown recording' }
  const piece = Buffer.from(asBytes(bytes))
  recording.writing = recording.writing.then(() => noteStretches(recording, stretches)).then(() => write(recording, piece)).then(recording.sync)
  try {
    await recording.writing
    return { success: true }
  } catch (error) {
    return diskFailure(error)
  }
}

/** Cuts off a fragment that was only half written. False for what lies in one piece, as after its indexing. */
async function endWithWholeFragment(path: string): Promise<boolean> {
  const file = await open(path, 'r+')
  try {
    const { size } = await file.stat()
    let whole = 0
    let isFragmented = false
    for (let position = 0; position < size;) {
      const header = readBoxHeader((await file.read(Buffer.alloc(16), 0, 16, position)).buffer)
      if (!header || header.size < header.headerSize || position + header.size > size) break
      position += header.size
      isFragmented ||= header.type === 'moof'
      // A fragment's description is worth nothing without the media after it.
      if (header.type !== 'moof') whole = position
    }
    if (isFragmented) await file.truncate(whole)
    return isFragmented
  } finally {
    await file.close()
  }
}

/** Pictures between the stretches are shown for no time; without them the following ones could not be decoded. */
function timesWithout(gaps: { startMs: number; endMs: number }[]): string[] {
  if (gaps.length === 0) return []
  const passed = gaps.map(({ startMs, endMs }) => `clip(TS*TB-${startMs / 1000},0,${(endMs - startMs) / 1000})`).join('-')
  return ['-bsf:v', `setts=ts='if(N,max(PREV_OUTDTS+1,(TS*TB-${passed})/TB),TS)'`]
}

const gapsBetween = (stretches: RecordedStretch[]) => stretches.slice(1)
  .map(({ startMs }, index) => ({ startMs: stretches[index].endMs ?? startMs, endMs: startMs }))
  .filter(({ startMs, endMs }) => endMs > startMs)

/** So much is copied within a ms, also on slow disks. */
const SLOWEST_BYTES_PER_MS = 5000

/** Writes the film anew, its pictures as they are: an MP4 gets one index over all its fragments. */
async function copyFilm(path: string, gaps: ReturnType<typeof gapsBetween>): Promise<void> {
  // A WebM file that holds H.264 is Matroska by its rules.
  const format = isWebm(path) ? ['-f', 'matroska'] : []
  const limitMs = 600_000 + ((await fileSize(path)) ?? 0) / SLOWEST_BYTES_PER_MS
  await writeWhole(path, async (copy) => {
    const run = await runFfmpeg(['-y', '-hide_banner', '-nostdin', ...inputOf(path), '-map', '0', '-c', 'copy', ...timesWithout(gaps), ...format, copy], limitMs)
    if (run.code !== 0) throw new Error(run.stderr.trim() || 'FFmpeg could not copy the recording')
  })
}

/** Leaves the stretches of a recorder's file, which is whole and closed, and lets it be seeked. */
async function finishFilm(path: string, stretches: RecordedStretch[] = []): Promise<void> {
  const gaps = gapsBetween(stretches)
  if (isWebm(path)) return gaps.length > 0 ? copyFilm(path, gaps) : undefined
  // Hours of a camera are gigabytes: a copy would need as much room again. Closed once, a film must not lose its gaps twice.
  if (!(await completeTake(path, gaps)) && (await endWithWholeFragment(path))) await copyFilm(path, gaps)
}

/** A recorder that never delivered anything leaves no take. */
async function removeIfEmpty(path: string): Promise<boolean> {
  if ((await fileSize(path)) !== 0) return false
  await deleteTake(path).catch(() => {})
  return true
}

/** Ends the writing. What cannot be added to a file for want of space is left out: the pictures are there. */
async function closeRecording(recordingId: string, { durationMs }: FinishedPageRecording): Promise<string | null> {
  const recording = await endPieces(recordingId)
  if (!recording) return null
  const { path, file, webm, stretches } = recording
  try {
    await Promise.resolve(webm?.finish(durationMs)).finally(() => file.close())
    await finishFilm(path, stretches)
    await filesInWork.finish(path)
  } catch (error) {
    console.warn('A recording is not closed yet:', path, error)
    await filesInWork.leave(path, { stretches })
  }
  return path
}

export async function finishPageRecording(recordingId: string, options: FinishedPageRecording = {}): Promise<StoredRecordingResult> {
  try {
    const durationMs = Number.isFinite(options.durationMs) ? options.durationMs : undefined
    const path = await closeRecording(recordingId, { ...options, durationMs })
    if (!path) return { success: false, message: 'Failed to store video', error: 'Unknown recording' }
    if (await removeIfEmpty(path)) return { success: false, message: 'Failed to store video', error: 'Nothing was recorded' }
    return await finaliseRecording(path)
  } catch (error) {
    console.error('Failed to store video:', error)
    return { success: false, message: 'Failed to store video', error: errorText(error) }
  }
}

export async function discardPageRecording(recordingId: string): Promise<SuccessResult> {
  const recording = await endPieces(recordingId)
  if (!recording) return { success: true }
  await recording.file.close().catch(() => {})
  await recording.remove().catch(() => {})
  await filesInWork.finish(recording.path)
  return { success: true }
}

/** The page has gone in the middle of its recording. */
async function finishAbandoned(recordingId: string): Promise<void> {
  const path = recordings.get(recordingId)?.path
  const stored = await finishPageRecording(recordingId)
  console.warn(`A page went away while it recorded ${path}:`, stored.message)
}

/** Stores a recording that the page hands over whole. */
export async function storeRecordedVideo(video: Bytes, fileName: string): Promise<StoredRecordingResult> {
  const name = basename(fileName)
  if (!isRecorderFileName(name)) return refusedName(name)
  try {
    const path = join(await getRecordingsDir(), name)
    await replaceFile(path, asBytes(video))
    return await finaliseRecording(path)
  } catch (error) {
    console.error('Failed to store video:', error)
    return { success: false, message: 'Failed to store video', error: errorText(error) }
  }
}

/** Closes a file that was being recorded when the application ended. */
async function repair(path: string): Promise<void> {
  if (isWebm(path)) {
    const file = await open(path, 'r+')
    try {
      if (!(await completeWebmFile(file))) throw new Error('Nothing was recorded')
    } finally {
      await file.close()
    }
  }
  await finishFilm(path, readStretches((await readRecord(unfinishedMarkPath(path))).stretches))
}

/** False when there is still no room for that. */
async function tryToRepair(path: string): Promise<boolean> {
  try {
    await repair(path)
    return true
  } catch (error) {
    console.warn('A broken-off recording could not be closed:', path, error)
    return !/ENOSPC|EDQUOT|No space left|quota exceeded/i.test(errorText(error))
  }
}

/** Run at start-up. */
export async function repairUnfinishedRecordings(): Promise<void> {
  for (const folder of await allRecordingsDirs()) {
    const marks = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.unfinished'))
    for (const mark of marks) {
      const path = join(folder, basename(mark, '.unfinished'))
      const isMissing = !(await isRegularFile(path))
      // A narration is no video; what is left of one is rescued in its own way.
      if (!isRecorderFileName(basename(path)) && !(takeOf(path) && isMissing)) continue
      // The capture program's own takes are completed in a way of their own, without copying them.
      if ((!isMissing && (await takeState(path)) !== 'other') || !(await isGivenUp(path))) continue
      const isClosed = isMissing || (await removeIfEmpty(path)) || (await tryToRepair(path))
      if (isWebcamFile(path) && (await isFile(path))) await joinStrayWebcam(path).catch((error) => console.warn('A camera was not joined to its recording:', path, error))
      if (isClosed) await rm(join(folder, mark), { force: true }).catch(() => {})
    }
  }
}
