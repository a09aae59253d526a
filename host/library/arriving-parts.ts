// The editor opens a take as soon as its picture is stored. Camera and narration may need a while longer.

import { appApiOperations } from '../../bridge/operations'
import type { ArrivingPart } from '../../bridge/records'
import { ARRIVING_NARRATION_SUFFIX, basePath, videoExtensions } from '../media/recording-files'
import { toLocalPath } from '../storage/paths'
import { broadcast } from '../windows/window-registry'
import { currentRecording } from './current-recording'
import { filesInWork } from './files-in-work'

/** What of a take is still being stored. */
export function arrivingParts(video: unknown): ArrivingPart[] {
  const base = basePath(toLocalPath(video) ?? '')
  const files: Record<ArrivingPart, string[]> = {
    webcam: videoExtensions.map((extension) => `${base}-webcam${extension}`),
    microphone: [base + ARRIVING_NARRATION_SUFFIX],
  }
  return (Object.keys(files) as ArrivingPart[]).filter((part) => files[part].some((path) => filesInWork.has(path)))
}

/** Tells the editor of each part of its take that has been stored. */
export function announceStoredParts(): void {
  filesInWork.onFinished(() => {
    const { videoPath } = currentRecording
    if (videoPath) broadcast(appApiOperations.onArrivingPartsChanged, { videoPath, parts: arrivingParts(videoPath) })
  })
}
