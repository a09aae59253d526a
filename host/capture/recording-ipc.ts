// The pages' way to record: the native recorder, the FFmpeg one and the cursor.

import { appApiOperations } from '../../bridge/operations'
import { handle, send } from '../bridge'
import { currentRecording } from '../library/current-recording'
import { requireNamedVideo } from '../library/side-files'
import { onQuit } from '../quit'
import { followRecording, noteRecorder } from '../recording-state'
import { toLocalPath } from '../storage/paths'
import { timed } from '../timed'
import { broadcast } from '../windows/window-registry'
import {
  getCursorTelemetry, pauseCursorCapture, resumeCursorCapture, setCursorTelemetry, startCursorTelemetry, stopCursorTelemetry,
} from './cursor-telemetry'
import { callOffDirectCapture } from './direct-capture'
import { startFfmpegRecording, stopFfmpegRecording } from './ffmpeg-recorder'
import { lastNativeCaptureDiagnostics } from './native-diagnostics'
import {
  pauseNativeRecording, prepareNativeRecording, recoverNativeScreenRecording, resumeNativeRecording, startNativeRecording, stopNativeRecording,
} from './native-recorder'
import { explainFailure, recordedSourceName } from './recording-interruption'
import { runningCapture } from './running-capture'
import { getSystemCursorAssets } from './system-cursors'
import { nameTake } from './take-name'
import { isNativeWindowsCaptureAvailable, killWindowsCaptureHelper } from './windows-capture'
import { showWindowsCursor } from './windows-cursor'
import { muxNativeWindowsRecording } from './windows-mux'

/**
 * What the caller hands in is told of a start or an end after the pages have been told, and an
 * error it throws is logged without stopping the recording.
 */
export interface RecordingCallbacks {
  handleRecordingStateChange(recording: boolean, sourceName: string): void
}

/**
 * Most handlers drop the page that asked and pass the other arguments on. Besides them the
 * function subscribes to the recording state and leaves two steps for quitting.
 */
export function registerRecordingIpc({ handleRecordingStateChange }: RecordingCallbacks): void {
  handle(appApiOperations.nameTake, () => ({ success: true, takeName: nameTake() }))
  handle(appApiOperations.prepareNativeScreenRecording, prepareNativeRecording)
  handle(appApiOperations.callOffNativeScreenRecording, () => {
    callOffDirectCapture()
    return { success: true }
  })
  handle(appApiOperations.startNativeScreenRecording, (_page, source, options) => startNativeRecording(source, options))
  // Here the asking page matters: the count of bytes still to be written goes to it through `send`
  // while the stop is under way, before the call itself is answered.
  handle(appApiOperations.stopNativeScreenRecording, (page, isCancelled) => timed('Handler: stop-native-screen-recording', () => stopNativeRecording(
    isCancelled, (restBytes) => send(page, appApiOperations.onTakeWriting, { restBytes }),
  )))
  handle(appApiOperations.recoverNativeScreenRecording, () => recoverNativeScreenRecording())
  handle(appApiOperations.pauseNativeScreenRecording, () => pauseNativeRecording())
  handle(appApiOperations.resumeNativeScreenRecording, () => resumeNativeRecording())
  handle(appApiOperations.isNativeWindowsCaptureAvailable, () => ({ success: true, available: isNativeWindowsCaptureAvailable() }))
  handle(appApiOperations.muxNativeWindowsRecording, (_page, expectedDurationMs) =>
    timed('Handler: mux-native-windows-recording', () => muxNativeWindowsRecording(expectedDurationMs)))
  handle(appApiOperations.getLastNativeCaptureDiagnostics, () => {
    // Having no diagnostics is an answer too: the empty value goes back with `success: true`, and
    // nothing below has to cope with it.
    const diagnostics = lastNativeCaptureDiagnostics()
    if (!diagnostics) return { success: true, diagnostics }
    const { error, outputPath, fileSizeBytes } = diagnostics
    // The page puts these into one line and calls the path a saved file.
    const told = { error: error && explainFailure(error).message.replace(/\.$/, ''), outputPath: fileSizeBytes ? outputPath : null }
    // `told` is spread last, so its sentence and path replace the raw ones. An error with EFBIG in
    // it arrives as the file-too-large message without its last full stop, and a size of 0 or null
    // turns the path into null. The stored diagnostics stay as they were, since this is a new
    // object.
    return { success: true, diagnostics: { ...diagnostics, ...told } }
  })
  handle(appApiOperations.getSystemCursorAssets, () => getSystemCursorAssets())
  handle(appApiOperations.startFfmpegRecording, (_page, source) => startFfmpegRecording(source))
  handle(appApiOperations.stopFfmpegRecording, () => stopFfmpegRecording())

  // At a start the search for the pointer is merely begun, then the pages are told, then the
  // callback, and the search is awaited last.
  followRecording(async (recording) => {
    // Who follows the recording does not wait until the pointer is found, or the end could overtake the beginning.
    const pointerFound = recording && startCursorTelemetry()
    // At an end the samples stop and the cursor is asked back before any page hears of it;
    // `pointerFound` is then plain `false`.
    if (!recording) {
      stopCursorTelemetry()
      showWindowsCursor()
    }
    const sourceName = recordedSourceName()
    broadcast(appApiOperations.onRecordingStateChanged, { recording, sourceName })
    try {
      handleRecordingStateChange(recording, sourceName)
    } catch (error) {
      // Tray and bar only show the recording.
      console.error('Failed to show the recording state:', error)
    }
    // A failed search for the pointer rejects here, after everybody has been told.
    await pointerFound
  })
  // A page's word counts while `runningCapture()` is null; otherwise it is dropped and the call
  // still succeeds.
  handle(appApiOperations.setRecordingState, async (_page, recording) => {
    // That of its own program the host knows by itself.
    if (!runningCapture()) await noteRecorder('page', recording)
  })
  handle(appApiOperations.pauseCursorCapture, (_page, at) => {
    pauseCursorCapture(at)
    return { success: true }
  })
  // Success is reported after the capture of the cursor has really resumed, so a failure there
  // fails the call.
  handle(appApiOperations.resumeCursorCapture, async (_page, at) => {
    await resumeCursorCapture(at)
    return { success: true }
  })
  handle(appApiOperations.getCursorTelemetry, (_page, videoPath) => getCursorTelemetry(videoPath))
  handle(appApiOperations.setCursorTelemetry, async (_page, videoPath, samples) => {
    // A path that cannot be made a local one falls back to the current recording. The check comes
    // before the storing: when it rejects, no samples are written.
    const video = toLocalPath(videoPath) ?? currentRecording.videoPath
    await requireNamedVideo(video)
    return setCursorTelemetry(video, samples)
  })

  onQuit('the Windows capture program', killWindowsCaptureHelper)
  // `void` drops the result, so this step gives the quitting nothing to wait for.
  onQuit('the hidden cursor', () => void showWindowsCursor())
}
