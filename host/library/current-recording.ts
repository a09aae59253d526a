// Which video and which project the editor works on. Plain state: recorder, finaliser, projects and pickers share it.

import type { RecordingSession } from '../../bridge/records'

export interface CurrentRecording {
  videoPath: string | null
  session: RecordingSession | null
  /** The open project file; none while the edits belong to the recording itself. */
  projectPath: string | null
}

export const currentRecording: CurrentRecording = { videoPath: null, session: null, projectPath: null }
