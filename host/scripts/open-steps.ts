// The steps of the recording that the editor shows.

import type { CapturedEventsResult } from '../../bridge/records'
import { matchRecordingToEvents } from '../../pages/model/recording-link'
import { currentRecording } from '../library/current-recording'
import { getCapturedEvents, getFilmedCaptureSession, type CaptureSession } from '../steps/capture-session'
import { getEditorWindow } from '../windows/window-registry'

export interface OpenSteps extends CapturedEventsResult {
  /** Of this run of the application; null for steps of an earlier one. */
  session: CaptureSession | null
  /** Under which this recording is a part of a walkthrough. */
  partId: string | null
}

/** Steps are kept of the last recording only: any other has none. Without an editor they are just the last ones. */
export async function getOpenSteps(): Promise<OpenSteps> {
  const videoPath = getEditorWindow() ? currentRecording.videoPath : null
  const session = getFilmedCaptureSession()
  const captured = await getCapturedEvents()
  const videoPart = videoPath && `video:${videoPath}`
  if (matchRecordingToEvents(videoPath, captured) === 'other-recording') {
    return { ...captured, events: [], sessionId: null, session: null, partId: videoPart }
  }
  return { ...captured, session, partId: captured.sessionId ?? videoPart }
}
