// A take's session: its webcam recording, the offset between the two and how its cursor was recorded. Kept in memory
// for the video in the editor and in a side file beside the video for the next time it is opened.

import { basename, dirname, extname, join } from 'node:path'
import { appApiOperations } from '../../bridge/operations'
import type { CurrentVideoOptions, RecordingSession } from '../../bridge/records'
import { readdir, rm } from '../storage/answering-files'
import { isJsonObject, readJsonOrNull, writeJsonFile } from '../storage/json-file'
import { toLocalPath } from '../storage/paths'
import { broadcast } from '../windows/window-registry'
import { approveRecordingSession, approveVideoForEditor } from '../media/approved-media'
import { currentRecording, noteChoice } from './current-recording'
import { requireNamedVideo } from './side-files'
import { keepNotice, takeNotice } from './unread-notices'
import { basePath, isFile, isRecorderFileName, isWebcamFile, sessionSidecarPath, takeOf, webcamFilesOf } from '../media/recording-files'

const SESSION_SIDECAR_VERSION = 2

const wholeNumber = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : 0)

async function readSessionSidecar(videoPath: string): Promise<RecordingSession | null> {
  const stored = await readJsonOrNull(sessionSidecarPath(videoPath))
  if (!isJsonObject(stored) || (stored.version !== 1 && stored.version !== 2)) return null
  const webcamName = typeof stored.webcamFileName === 'string' ? stored.webcamFileName.trim() : ''
  // The name alone counts: a side file cannot point out of its folder.
  const webcamPath = webcamName ? join(dirname(videoPath), basename(webcamName)) : null
  const isUnknown = webcamPath === null && stored.webcamFileName !== null
  return {
    videoPath,
    webcamPath: isUnknown ? await findWebcamBesideVideo(videoPath) : webcamPath && (await isFile(webcamPath)) ? webcamPath : null,
    timeOffsetMs: wholeNumber(stored.timeOffsetMs),
    hideOverlayCursorByDefault: stored.hideOverlayCursorByDefault === true,
    nativeCaptureUnavailable: stored.nativeCaptureUnavailable === true,
  }
}

async function findWebcamBesideVideo(videoPath: string): Promise<string | null> {
  const ownExtension = extname(videoPath)
  if (!basename(videoPath, ownExtension) || isWebcamFile(videoPath)) return null
  for (const extension of new Set([ownExtension, '.webm', '.mp4', '.mov', '.mkv', '.avi'])) {
    const candidate = `${basePath(videoPath)}-webcam${extension}`
    if (await isFile(candidate)) return candidate
  }
  return null
}

/** The session of a video on disk, from its side file or from the files beside it. */
export async function resolveRecordingSession(video: unknown): Promise<RecordingSession | null> {
  const videoPath = toLocalPath(video)
  if (!videoPath) return null
  return (await readSessionSidecar(videoPath)) ?? { videoPath, webcamPath: await findWebcamBesideVideo(videoPath) }
}

const besideVideo = (videoPath: string, path: string | null | undefined) => (path && dirname(path) === dirname(videoPath) ? path : null)

/**
 * Writes what a later opening of the video must know; without anything to know there is no file. It speaks of the camera
 * that was recorded with the video: which footage is shown instead, or that none is, stands in the edits.
 */
export async function writeSessionSidecar(session: RecordingSession): Promise<void> {
  const videoPath = toLocalPath(session.videoPath)
  if (!videoPath) return
  const { webcamPath, hideOverlayCursorByDefault, nativeCaptureUnavailable } = session
  const linked = besideVideo(videoPath, webcamPath)
  const stored = linked ? null : await readSessionSidecar(videoPath)
  const own = linked ?? stored?.webcamPath ?? (await findWebcamBesideVideo(videoPath))
  // A camera that lies beside the video, and was taken from it, would be found again by its name.
  const isTakenAway = !webcamPath && (await findWebcamBesideVideo(videoPath)) !== null
  const camera = webcamPath ? own : null
  if (!camera && !isTakenAway && !hideOverlayCursorByDefault && !nativeCaptureUnavailable) {
    await rm(sessionSidecarPath(videoPath), { force: true })
    return
  }
  await writeJsonFile(sessionSidecarPath(videoPath), {
    version: SESSION_SIDECAR_VERSION,
    videoFileName: basename(videoPath),
    webcamFileName: camera ? basename(camera) : isTakenAway ? null : undefined,
    // What was measured when both were recorded; no other footage changes it.
    timeOffsetMs: wholeNumber(linked || !(camera || isTakenAway) ? session.timeOffsetMs : stored?.timeOffsetMs),
    hideOverlayCursorByDefault: hideOverlayCursorByDefault || undefined,
    nativeCaptureUnavailable: nativeCaptureUnavailable || undefined,
  })
}

/** Earlier versions named camera and screen by two moments, and joined them only at the end of the take. */
const SAME_TAKE_MS = 5000

/** Gives a camera that broke off, and belongs to no recording by its name, to the one that was begun with it. */
export async function joinStrayWebcam(webcamPath: string): Promise<void> {
  const startOf = (path: string) => Number(takeOf(path)?.replace('recording-', ''))
  const offsetMs = (videoPath: string) => startOf(webcamPath) - startOf(videoPath)
  const folder = dirname(webcamPath)
  const videos = (await readdir(folder)).filter((name) => isRecorderFileName(name) && !isWebcamFile(name)).map((name) => join(folder, name))
  const [nearest] = videos.filter((path) => Math.abs(offsetMs(path)) <= SAME_TAKE_MS)
    .sort((one, other) => Math.abs(offsetMs(one)) - Math.abs(offsetMs(other)))
  if (!nearest || offsetMs(nearest) === 0 || (await webcamFilesOf(nearest)).length > 0) return
  await writeSessionSidecar({ ...(await resolveRecordingSession(nearest)), videoPath: nearest, webcamPath, timeOffsetMs: offsetMs(nearest) })
}

/** The video opens without its side file too, as from a folder that cannot be written. */
async function keepSession(session: RecordingSession): Promise<void> {
  await requireNamedVideo(session.videoPath).then(() => writeSessionSidecar(session)).catch((error) => console.warn('Failed to write the recording session beside the video:', error))
}

/** A take of which the user has turned away while it was stored. The editor goes on with what it shows. */
export async function keepLateSession(session: RecordingSession): Promise<void> {
  if (session.notice) await keepNotice(session.videoPath, session.notice)
  await keepSession(session)
  broadcast(appApiOperations.onRecordingSessionChanged, session)
}

export async function setCurrentVideoPath(path: unknown, options: CurrentVideoOptions = {}): Promise<RecordingSession> {
  const videoPath = toLocalPath(path) ?? String(path ?? '')
  currentRecording.videoPath = videoPath
  if (!options.preserveProjectPath) {
    currentRecording.projectPath = null
    noteChoice()
  }
  const stored = await resolveRecordingSession(videoPath)
  const session: RecordingSession = {
    videoPath,
    webcamPath: null,
    timeOffsetMs: 0,
    ...stored,
    hideOverlayCursorByDefault: options.hideOverlayCursorByDefault ?? stored?.hideOverlayCursorByDefault ?? false,
    nativeCaptureUnavailable: options.nativeCaptureUnavailable ?? stored?.nativeCaptureUnavailable ?? false,
    notice: options.notice ?? (await takeNotice(videoPath)),
  }
  await approveVideoForEditor(videoPath, [session.webcamPath])

  // Another video may have been chosen meanwhile.
  if (currentRecording.videoPath === videoPath) currentRecording.session = session
  const flagsGiven = options.hideOverlayCursorByDefault !== undefined || options.nativeCaptureUnavailable !== undefined
  if (session.webcamPath || flagsGiven) await keepSession(session)
  broadcast(appApiOperations.onRecordingSessionChanged, session)
  return session
}

export async function setCurrentRecordingSession(given: RecordingSession, { preserveProjectPath = false } = {}): Promise<RecordingSession> {
  const videoPath = toLocalPath(given.videoPath) ?? given.videoPath
  // The camera of a take may be stored when the user edits another video already. It then waits beside its own.
  const isLate = preserveProjectPath && currentRecording.videoPath !== null && currentRecording.videoPath !== videoPath
  if (!isLate) currentRecording.videoPath = videoPath
  if (!preserveProjectPath) {
    currentRecording.projectPath = null
    noteChoice()
  }
  const stored = await readSessionSidecar(videoPath)
  const flag = (value: unknown, kept: boolean | undefined) => (typeof value === 'boolean' ? value : (kept ?? false))
  const session: RecordingSession = {
    videoPath,
    webcamPath: toLocalPath(given.webcamPath),
    timeOffsetMs: wholeNumber(given.timeOffsetMs),
    hideOverlayCursorByDefault: flag(given.hideOverlayCursorByDefault, stored?.hideOverlayCursorByDefault),
    nativeCaptureUnavailable: flag(given.nativeCaptureUnavailable, stored?.nativeCaptureUnavailable),
    notice: given.notice,
  }
  if (!isLate) await approveRecordingSession(videoPath, session.webcamPath ?? null)
  if (currentRecording.videoPath === videoPath) currentRecording.session = session
  await keepSession(session)
  broadcast(appApiOperations.onRecordingSessionChanged, session)
  return session
}

export function clearCurrentVideo(): void {
  currentRecording.videoPath = null
  currentRecording.session = null
}
