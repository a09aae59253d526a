// What recorders in pages hand over: whole recordings, and pieces of those that go to disk while they are made.

import { appApiOperations as operations } from '../../bridge/operations'
import { handle } from '../bridge'
import { removeLeftoverFiles } from '../library/leftover-files'
import { requireNamedVideo } from '../library/side-files'
import {
  finishMicrophoneRecording, noteMicrophoneRecording, openMicrophoneRecording, rescueNarrations, storeMicrophoneSidecar,
} from './microphone-side-track'
import {
  appendPageRecording, discardPageRecording, finishPageRecording, openPageRecording, repairUnfinishedRecordings, storeRecordedVideo,
} from './page-recordings'
import { completeBrokenOffTakes } from './x11-capture'

/**
 * Registers the handlers and sets off the tidying of what earlier runs left, without waiting for
 * it.
 */
export function registerPageRecordingIpc(): void {
  handle(operations.storeRecordedVideo, (_page, video, fileName) => storeRecordedVideo(video, fileName))
  // This handler and the one that opens a microphone recording get the page itself; the others
  // drop it.
  handle(operations.openPageRecording, openPageRecording)
  // Passed on as a whole, so that an optional argument after the bytes is not lost.
  handle(operations.appendPageRecording, (_page, ...piece) => appendPageRecording(...piece))
  handle(operations.finishPageRecording, (_page, recordingId, options) => finishPageRecording(recordingId, options))
  handle(operations.discardPageRecording, (_page, recordingId) => discardPageRecording(recordingId))
  handle(operations.storeMicrophoneSidecar, async (_page, audio, videoPath, meta) => {
    // Comes first: if it rejects, no sound is stored.
    await requireNamedVideo(videoPath)
    return storeMicrophoneSidecar(audio, videoPath, meta)
  })
  handle(operations.openMicrophoneRecording, openMicrophoneRecording)
  handle(operations.noteMicrophoneRecording, (_page, recordingId, meta) => noteMicrophoneRecording(recordingId, meta))
  handle(operations.finishMicrophoneRecording, async (_page, recordingId, videoPath, meta) => {
    await requireNamedVideo(videoPath)
    return finishMicrophoneRecording(recordingId, videoPath, meta)
  })
  // Runs beside the tidying below and has its own catch, so neither failure holds up the other.
  void completeBrokenOffTakes().catch((error) => console.warn('Recordings that broke off were not looked at:', error))
  // The order matters. Leftovers go last, when the two steps before have taken what they can still
  // use, and a step that rejects skips the rest, so a failed repair is not followed by deleting.
  void repairUnfinishedRecordings().then(rescueNarrations).then(removeLeftoverFiles)
    .catch((error) => console.warn('The recordings folder could not be tidied:', error))
}
