// The steps of the recording that the editor shows.

import type { CapturedEventsResult } from '../../bridge/records'
import { matchRecordingToEvents } from '../../pages/model/recording-link'
import { currentRecording } from '../library/current-recording'
import { getEditorWindow } from '../window-registry'
import { getActiveCaptureSession, getCapturedEvents, type CaptureSession } from '../steps/capture-session'

export interface OpenSteps extends CapturedEventsResult {
  /** Of this run of the application; null for steps of an earlier one. */
  session: CaptureSession | null
  /** Under which this recording is a part of a walkthrough. */
  partId: string | null
}

/** Steps are kept of the last recording only: any other has none. Without an editor they are just the last ones. */
export async function getOpenSteps(): Promise<OpenSteps> {
  const videoPath = getEditorWindow() ? currentRecording.videoPath : null
  const session = getActiveCaptureSession()
  const captured = await getCapturedEvents()
  const isOther = matchRecordingToEvents(videoPath, captured.videoStartedAt) === 'other-recording'
  const { sessionId } = isOther ? { sessionId: null } : captured
  const partId = sessionId ?? (videoPath && `video:${videoPath}`)
  return isOther ? { ...captured, events: [], sessionId, session: null, partId } : { ...captured, session, partId }
}
