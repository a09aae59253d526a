import type { EditorState } from './editor-state'

/** The editor's part of a project file. Files of other versions may lack keys and hold further ones. */
export type StoredEditorState = Omit<EditorState, 'zoomMotionBlurTuning'>

/** One recording with everything the user did to it: a named project, or the project beside the recording. */
export interface ProjectFile {
  readonly version: number
  /** Given by the host at the first save under a name. */
  readonly projectId?: string
  readonly videoPath: string
  readonly editor: Readonly<Record<string, unknown>> | StoredEditorState
}
