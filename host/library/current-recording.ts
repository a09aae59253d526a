// Which video and which project the editor works on. Plain state: recorder, finaliser, projects and pickers share it.

import type { RecordingSession } from '../../bridge/records'

export interface CurrentRecording {
  videoPath: string | null
  session: RecordingSession | null
  /** The open project file; none while the edits belong to the recording itself. */
  projectPath: string | null
}

export const currentRecording: CurrentRecording = { videoPath: null, session: null, projectPath: null }

let choices = 0

/** To be called when the user has chosen what to work on next. */
export const noteChoice = (): void => void (choices += 1)

/** Answers a function that tells whether that is still wanted: what a slow disk brings late takes the place of no later choice. */
export function followChoice(): () => boolean {
  const choice = choices
  return () => choice === choices
}
