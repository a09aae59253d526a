// The recordings on disk: storing, listing, picturing and deleting them.

import { basename, dirname, join } from 'node:path'
import type { RecordingList, RecordingListEntry, StoredRecordingResult, SuccessResult } from '../../bridge/records'
import { readdir, stat } from '../storage/answering-files'
import { DEFAULT_RECORDINGS_DIR } from '../storage/folders'
import { errorText } from '../../bridge/error-text'
import { isMissingFile, writeWhole } from '../storage/json-file'
import { resolvePath, toLocalPath } from '../storage/paths'
import { approveNamedFile } from '../media/approved-media'
import { currentRecording } from './current-recording'
import { inputOf, runFfmpeg } from '../media/ffmpeg'
import {
  deleteTake, isPathInside, isRecorderFileName, isSideTrackName, isWebcamFile, realPathOrNull, thumbnailPath, videoExtensions,
} from '../media/recording-files'
import { validateRecording } from '../media/recording-validation'
import { isInWork } from './files-in-work'
import { projectsUsing } from './known-projects'
import { forgetWaitingNotes } from './recording-notes'
import { allRecordingsDirs, chosenRecordingsDir, getRecordingsDir } from './recordings-folder'
import { clearCurrentVideo } from './recording-session'

/** Everything in the application's own folder is a recording; in a folder of the user only what a recorder wrote. */
const isRecordingIn = (folder: string, name: string) =>
  videoExtensions.some((extension) => name.endsWith(extension)) &&
  !name.includes('.tmp') &&
  !isWebcamFile(name) &&
  !isSideTrackName(name) &&
  (folder === DEFAULT_RECORDINGS_DIR || isRecorderFileName(name))

async function readEntry(path: string): Promise<RecordingListEntry | null> {
  // A file may vanish between listing the folder and asking for its status; it is then left out
  // instead of failing the whole list.
  const status = await stat(path).catch(() => null)
  if (!status?.isFile() || status.size === 0) return null
  return { path, name: basename(path), sizeBytes: status.size, mtimeMs: status.mtimeMs }
}

/**
 * A folder that cannot be read counts as empty, so the recordings of the other folders are still
 * listed.
 */
async function listEntries(folder: string, belongs: (name: string) => boolean): Promise<RecordingListEntry[]> {
  const names = await readdir(folder).catch(() => [])
  const entries = await Promise.all(names.filter(belongs).map(async (name) => {
    const path = join(folder, name)
    return (await isInWork(path)) ? null : readEntry(path)
  }))
  return entries.filter((entry) => entry !== null)
}

const newestFirst = (one: RecordingListEntry, other: RecordingListEntry) => other.mtimeMs - one.mtimeMs

/** Recordings of the chosen folder, of those chosen before and of the default one, approved for the pages that show them. */
export async function listRecordings(): Promise<SuccessResult<RecordingList>> {
  try {
    const folders = await allRecordingsDirs()
    const recordingsDir = await chosenRecordingsDir()
    // The folder goes into the check as well, because the same name may be a recording in the
    // application's folder and a stranger's film in another.
    const lists = await Promise.all(folders.map((folder) => listEntries(folder, (name) => isRecordingIn(folder, name))))
    const entries = lists.flat().sort(newestFirst)
    for (const entry of entries) await approveNamedFile(entry.path, 'user')
    // `isUnreachable` is present only when the chosen folder is missing from the folders that were
    // found; spreading `false` adds no key.
    return { success: true, recordingsDir, ...(!folders.includes(recordingsDir) && { isUnreachable: true }), entries }
  } catch (error) {
    return { success: false, recordingsDir: DEFAULT_RECORDINGS_DIR, entries: [], error: errorText(error) }
  }
}

/** The newest recording that can be played. */
export async function getRecordedVideoPath(): Promise<StoredRecordingResult> {
  try {
    const folder = await getRecordingsDir()
    // Stricter than the list: even in the application's own folder only a recorder's names count,
    // and only the present folder is searched. Camera films carry such names too, so they are
    // excluded separately.
    const candidates = await listEntries(folder, (name) => isRecorderFileName(name) && !isWebcamFile(name))
    for (const { path } of candidates.sort(newestFirst)) {
      // A broken file must not end the search, so its error is caught here and the next older one
      // is tried.
      try {
        await validateRecording(path)
        return { success: true, path }
      } catch (error) {
        console.warn('Skipping unusable recovered recording candidate:', path, error)
      }
    }
    return { success: false, message: candidates.length > 0 ? 'No usable recorded video found' : 'No recorded video found' }
  } catch (error) {
    console.error('Failed to get video path:', error)
    return { success: false, message: 'Failed to get video path', error: errorText(error) }
  }
}

/** The path of a listed recording, or null for every other file that a page may name. */
async function listedRecording(video: unknown): Promise<string | null> {
  const local = toLocalPath(video)
  if (!local) return null
  const path = resolvePath(local)
  // The file must lie directly in the folder; one in a subfolder is refused. Whether it exists is
  // not asked, so callers must cope with a path that leads nowhere.
  const isListed = (folder: string) => dirname(path) === folder && isRecordingIn(folder, basename(path))
  return (await allRecordingsDirs()).some(isListed) ? path : null
}

async function writeThumbnail(videoPath: string, thumbnail: string): Promise<boolean> {
  // Takes one frame from the very start, 480 pixels wide; the height of -1 keeps the proportions.
  // `-update 1` makes FFmpeg write a single picture instead of a numbered series.
  const firstPicture = ['-y', '-ss', '0', ...inputOf(videoPath), '-frames:v', '1', '-vf', 'scale=480:-1', '-q:v', '4', '-update', '1']
  try {
    await writeWhole(thumbnail, async (arriving) => {
      const run = await runFfmpeg([...firstPicture, arriving], 15_000)
      // FFmpeg's failure is only a code in the result. Without this error the step would end as if
      // the picture had been written.
      if (run.code !== 0) throw new Error(run.stderr.trim() || 'FFmpeg found no picture')
    })
    return true
  } catch (error) {
    console.warn('Failed to picture a recording:', videoPath, error)
    return false
  }
}

/**
 * By thumbnail path, and only while FFmpeg runs: pages that ask for the same picture at once wait
 * for one run.
 */
const thumbnailsInWork = new Map<string, Promise<boolean>>()

export async function getRecordingThumbnail(video: unknown): Promise<SuccessResult<{ thumbnailPath?: string }>> {
  const videoPath = await listedRecording(video)
  if (!videoPath) return { success: false }
  const thumbnail = thumbnailPath(videoPath)
  const [pictured, recorded] = await Promise.all([thumbnail, videoPath].map((path) => stat(path).then((status) => (status.isFile() ? status : null), () => null)))
  // A picture is made when there is none or the video has changed since; equal stamps count as up
  // to date. If the video is gone, an existing picture is still returned.
  if (!pictured || (recorded && recorded.mtimeMs > pictured.mtimeMs)) {
    // Nothing is awaited between looking the work up and storing it, or two requests could both
    // start FFmpeg.
    const work = thumbnailsInWork.get(thumbnail) ?? writeThumbnail(videoPath, thumbnail)
    thumbnailsInWork.set(thumbnail, work)
    const isWritten = await work.finally(() => thumbnailsInWork.delete(thumbnail))
    // When renewing fails, the older picture is still better than none.
    if (!isWritten && !pictured) return { success: false }
  }
  await approveNamedFile(thumbnail, 'user')
  return { success: true, thumbnailPath: thumbnail }
}

/** The projects that a recording's deletion would leave without it, by their names. */
export async function getRecordingUses(video: unknown): Promise<SuccessResult<{ names: string[] }>> {
  const videoPath = await listedRecording(video)
  if (!videoPath) return { success: false, names: [] }
  // A project that has moved is known by two places.
  const names = new Set((await projectsUsing(videoPath)).map((path) => basename(path).replace(/(\.mp4|\.webm|\.mov)?\.[^.]+(\.json)?$/, '')))
  // Names come without their endings: `far.tavrix` gives `far`, and `x.mp4.project.json` gives
  // `x`. Different projects of the same name appear once.
  return { success: true, names: [...names] }
}

async function deleteRecordedTake(videoPath: string): Promise<void> {
  // Both real paths must be found before the deletion, since afterwards the file has none. They
  // are compared so that a link to the open video is recognised too.
  const current = currentRecording.videoPath && (await realPathOrNull(currentRecording.videoPath))
  // Two paths that lead nowhere both give null, and must not pass for the same video.
  const isCurrent = current !== null && current === (await realPathOrNull(videoPath))
  await deleteTake(videoPath)
  // The take is already gone here, so leftover notes must not turn the deletion into a failure.
  await forgetWaitingNotes(videoPath).catch(() => {})
  // Reached only after the deletion succeeded; if it fails, the video stays open.
  if (isCurrent) clearCurrentVideo()
}

/** Deletes a listed recording with everything that belongs to it. */
export async function deleteRecording(video: unknown): Promise<SuccessResult> {
  const videoPath = await listedRecording(video)
  if (!videoPath) return { success: false, error: 'Not a deletable recording' }
  try {
    await deleteRecordedTake(videoPath)
    return { success: true }
  } catch (error) {
    return { success: false, error: isMissingFile(error) ? 'File not found' : errorText(error) }
  }
}

/** Discards a take that a recorder has just written. */
export async function deleteRecordingFile(file: unknown): Promise<SuccessResult> {
  const refused = { success: false, error: 'Only auto-generated recordings can be deleted' }
  const local = toLocalPath(file)
  if (!local) return refused
  try {
    // Links are followed first, so that a file is judged by where it really lies. One that does
    // not exist keeps its plain path.
    const path = (await realPathOrNull(local)) ?? resolvePath(local)
    // The folders need the same treatment, or a recording in a folder reached through a link would
    // never seem to be inside it.
    const folders = await Promise.all((await allRecordingsDirs()).map(async (folder) => (await realPathOrNull(folder)) ?? folder))
    // Unlike `deleteRecording`, this asks for a recorder's name even in the application's own
    // folder, and accepts camera films.
    if (!isRecorderFileName(basename(path)) || !folders.some((folder) => isPathInside(path, folder))) return refused
    await deleteRecordedTake(path)
    return { success: true }
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}
