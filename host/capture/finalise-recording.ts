// The last steps of every recording, whichever recorder made it.

import { basename } from 'node:path'
import type { StoredRecordingResult } from '../../bridge/records'
import { errorText } from '../../bridge/error-text'
import { currentRecording, noteChoice } from '../library/current-recording'
import { persistPendingCursorTelemetry } from './cursor-telemetry'
import { lastNativeCaptureDiagnostics, recordNativeCaptureDiagnostics } from './native-diagnostics'
import { pruneRecordings } from '../library/prune-recordings'
import { approveMediaPath } from '../media/approved-media'
import { fileSize, isWebcamFile } from '../media/recording-files'
import { validateRecording, type ValidRecording } from '../media/recording-validation'

/** Lets the page's failure message name what became of a native recording's file. */
async function noteOutcome(path: string, error?: string): Promise<void> {
  const last = lastNativeCaptureDiagnostics()
  if (!last || isWebcamFile(path)) return
  const phase = last.phase === 'mux' ? 'mux' : 'stop'
  recordNativeCaptureDiagnostics({ ...last, phase, outputPath: path, fileSizeBytes: await fileSize(path), error })
}

/** What is known of a take that was written so slowly that another one may run by now. */
export interface LateTake {
  /** False when the user has gone on with something else. */
  isWanted(): boolean
  /** Writes the pointer's way beside the video. */
  storeCursor(videoPath: string): Promise<void>
}

interface Ending {
  isCancelled?: boolean
  late?: LateTake
}

/**
 * Validates the file, makes it the current video and writes the cursor's movements beside it. A webcam recording is
 * only validated: it may be stored before or after its video and takes nothing that belongs there.
 */
export async function finaliseRecording(path: string, { isCancelled = false, late }: Ending = {}): Promise<StoredRecordingResult> {
  let valid: ValidRecording
  try {
    valid = await validateRecording(path)
  } catch (error) {
    if (!late) await noteOutcome(path, errorText(error))
    throw error
  }

  approveMediaPath(path)
  if (!isWebcamFile(path)) {
    if (!late || late.isWanted()) {
      Object.assign(currentRecording, { videoPath: path, session: null, projectPath: null })
      noteChoice()
    }
    await (late ? late.storeCursor(path) : persistPendingCursorTelemetry(path)).catch((error) => {
      console.warn('[mac-stop] Failed to persist cursor telemetry:', error)
    })
  }
  // One that is about to go takes no other one's place.
  if (!isCancelled && basename(path).startsWith('recording-')) {
    void pruneRecordings(path).catch((error) => console.warn('Failed to prune old recordings:', error))
  }
  if (!late) await noteOutcome(path)
  const { fileSizeBytes, durationSeconds } = valid
  return { success: true, path, message: `Video stored successfully (${fileSizeBytes} bytes, ${durationSeconds.toFixed(2)}s)` }
}
