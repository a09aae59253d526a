// The last step of a recording on Windows: the capture program's sound tracks move beside the video, which is then
// finalised. A valid video is never lost to a failing side track.

import type { StoredRecordingResult } from '../../bridge/records'
import { errorText } from '../../bridge/error-text'
import { rm } from '../storage/answering-files'
import type { JsonObject } from '../storage/json-file'
import { finaliseRecording } from './finalise-recording'
import { keepsAudioSidecars } from './microphone-side-track'
import { recordNativeCaptureDiagnostics } from './native-diagnostics'
import { appendRecordingDiagnostics, type RecordingStep } from './recording-diagnostics'
import { basePath, fileSize, moveFile } from '../media/recording-files'
import { validateRecording } from '../media/recording-validation'

/** A stopped Windows recording that waits for its sound tracks. */
export interface PendingWindowsRecording {
  videoPath: string
  systemAudioPath: string | null
  microphonePath: string | null
  /** Not used because the page recorded the microphone instead. */
  orphanedMicrophonePath: string | null
}

/**
 * A single slot: setting another recording replaces the one that waits, and muxing empties it.
 */
let pending: PendingWindowsRecording | null = null

export function setPendingWindowsRecording(recording: PendingWindowsRecording | null): void {
  pending = recording
}

/**
 * A failed removal is swallowed, since a leftover track must not turn a finished recording into a
 * failure.
 */
export async function removeOrphanedMicrophoneTrack(path: string | null): Promise<void> {
  if (!path) return
  if (keepsAudioSidecars()) console.log(`[recording] Keeping orphaned native mic sidecar for diagnostics: ${path}`)
  else await rm(path, { force: true }).catch(() => {})
}

/**
 * Never rejects because of a failed write, so callers can await it between steps without risking
 * the recording. The backend comes after the spread and wins over one in the step.
 */
export async function appendWindowsDiagnostics(videoPath: string | null, step: RecordingStep): Promise<void> {
  if (!videoPath) return
  await appendRecordingDiagnostics(videoPath, { ...step, backend: 'windows-wgc' }).catch((error) => {
    console.warn('Failed to write Windows recording diagnostics:', error)
  })
}

/**
 * Extends JsonObject so that it can go into the diagnostics as it is.
 */
interface PlacedTrack extends JsonObject {
  path: string
  sizeBytes: number
}

/**
 * Answers null alike for no track, an empty one and a failed move. No error gets out, so one bad
 * track stops neither the other nor the video.
 */
async function placeTrack(track: string | null, target: string, label: string): Promise<PlacedTrack | null> {
  if (!track) return null
  try {
    const sizeBytes = await fileSize(track)
    // Caught just below: a missing file is logged as a warning, whereas an empty one is passed
    // over silently and stays where it is.
    if (sizeBytes === null) throw new Error(`No such track: ${track}`)
    if (sizeBytes === 0) return null
    await moveFile(track, target)
    // The track is moved unaltered, so no delay or tempo change is reported; the zero duration
    // beside it is not a measurement.
    const adjustment = { mode: 'none', delayMs: 0, tempoRatio: 1, durationDeltaMs: 0 }
    return { path: target, sizeBytes, durationSeconds: 0, startDelayMs: null, adjustment }
  } catch (error) {
    console.warn(`[mux-win] Failed to handle ${label} audio:`, error)
    return null
  }
}

/**
 * Nothing is mixed into the video: the tracks become files named after it, and the answer
 * describes them for the diagnostics. With system sound placed and an empty microphone track,
 * audioInputs is ['system'] and audio has only the key system.
 */
async function placeSideTracks({ videoPath, systemAudioPath, microphonePath }: PendingWindowsRecording): Promise<JsonObject> {
  const system = await placeTrack(systemAudioPath, `${basePath(videoPath)}.system.wav`, 'system')
  const mic = await placeTrack(microphonePath, `${basePath(videoPath)}.mic.wav`, 'mic')
  return {
    muxed: false,
    videoDurationSeconds: 0,
    muxTimeoutMs: 0,
    audioInputs: [...(system ? ['system'] : []), ...(mic ? ['mic'] : [])],
    audio: { ...(system && { system }), ...(mic && { mic }) },
    keptAudioSidecars: true,
  }
}

/**
 * Places the tracks first and finalises the video last. A failure on the way is recorded, after
 * which the video is finalised all the same, so this rejects only when the error handling itself
 * fails.
 */
async function finishRecording(recording: PendingWindowsRecording, expectedDurationMs: number | undefined): Promise<StoredRecordingResult> {
  const { videoPath, systemAudioPath, microphonePath, orphanedMicrophonePath } = recording
  const files = { outputPath: videoPath, systemAudioPath, microphonePath }
  try {
    await appendWindowsDiagnostics(videoPath, {
      phase: 'mux-start',
      expectedDurationMs,
      ...files,
      details: {
        hasSystemAudio: Boolean(systemAudioPath),
        hasMicrophone: Boolean(microphonePath),
        hasOrphanedMicrophone: Boolean(orphanedMicrophonePath),
      },
    })
    // Null in the diagnostics tells that there was no track to place, unlike an object with empty
    // audioInputs, where placing yielded nothing.
    const mux = systemAudioPath || microphonePath ? await placeSideTracks(recording) : null
    const fileSizeBytes = await fileSize(videoPath)
    recordNativeCaptureDiagnostics({ backend: 'windows-wgc', phase: 'mux', outputPath: videoPath, fileSizeBytes })
    await appendWindowsDiagnostics(videoPath, { phase: 'mux-complete', expectedDurationMs, ...files, details: { fileSizeBytes, mux } })
    // The await matters: without it a rejection would bypass the catch below, and the orphaned
    // track would be removed before finalising ends.
    return await finaliseRecording(videoPath)
  } catch (failure) {
    console.error('Failed to mux native Windows recording:', failure)
    const error = errorText(failure)
    const fileSizeBytes = await fileSize(videoPath)
    recordNativeCaptureDiagnostics({ backend: 'windows-wgc', phase: 'mux', ...files, fileSizeBytes, error })
    await appendWindowsDiagnostics(videoPath, { phase: 'mux-error', expectedDurationMs, ...files, error, details: { fileSizeBytes } })
    // If finalising was what failed above, this is a second attempt; its failure passes to
    // muxNativeWindowsRecording.
    return await finaliseRecording(videoPath)
  } finally {
    // Runs after success and failure alike, once finalising has settled.
    await removeOrphanedMicrophoneTrack(orphanedMicrophonePath)
  }
}

export async function muxNativeWindowsRecording(expectedDurationMs?: number): Promise<StoredRecordingResult> {
  const recording = pending
  // Emptied before the first await, so a second call meanwhile finds nothing pending instead of
  // working on the same files.
  pending = null
  try {
    if (!recording) return { success: false, message: 'No native Windows video pending for mux' }
    return await finishRecording(recording, expectedDurationMs)
  } catch (failure) {
    // The recording cannot be null here, as that case returned without throwing. The path is
    // handed out only if the video still validates, so a caller can keep a playable file despite
    // the error.
    const isValid = await validateRecording(recording!.videoPath).then(() => true, () => false)
    const error = errorText(failure)
    return { success: false, ...(isValid && { path: recording!.videoPath }), message: 'Failed to mux native Windows recording', error }
  }
}
