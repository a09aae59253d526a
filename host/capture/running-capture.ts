// What the capture program knows better than anybody: when its picture began, paused and went on. Cursor samples count
// from the same moments, so that both agree however long a message between page and host takes.

import type { PictureSize } from '../../native/x11-capture/window-fit'
import { filesInWork } from '../library/files-in-work'
import { noteRecorder } from '../recording-state'
import type { PointerPlace } from './pointer'

export interface RunningCapture {
  /** Where the video grows. */
  videoPath: string
  /** Wall clock of the first picture. */
  startedAtMs: number
  /** Of the pause or the resumption that came last. */
  pausedAtMs?: number
  resumedAtMs?: number
  /** The size at which a window was first filmed, when later sizes are fitted into it. */
  windowPicture: PictureSize | null
  /** The pointer's place in the picture, where only the program can tell it. */
  locatePointer?: () => PointerPlace | null
}

let capture: RunningCapture | null = null

/** Null also while a page records. */
export const runningCapture = () => capture

/** Its program only writes on: another take may begin. Its video stays marked until `filesInWork` is told. */
export function letGoOfCapture(): void {
  capture = null
  noteRecorder('program', false)
}

/** Settles when nothing marks the earlier one's video any more. */
export async function setRunningCapture(next: RunningCapture | null): Promise<void> {
  const finished = capture && filesInWork.finish(capture.videoPath)
  if (next) filesInWork.add(next.videoPath)
  capture = next
  noteRecorder('program', next !== null)
  await finished
}
