import type { EditorState } from './editor-state'
import { inPresentWords, normalizeEditorState } from './normalize-editor-state'
import type { UnknownRecord } from './values'
import { isNonBlankText, isRecord } from './values'

/** The editor's part of a project file as it is written. */
export type StoredEditorState = Omit<EditorState, 'zoomMotionBlurTuning'>

/** One recording with everything the user did to it: a named project, or the project beside the recording. */
export interface ProjectFile {
  readonly version: number
  /** Given by the host at the first save under a name. */
  readonly projectId?: string
  readonly videoPath: string
  /** Only beside a recording, where each one that was opened has a project: whether the user has changed anything. */
  readonly edited?: boolean
  /** Files of other versions may lack keys and hold further ones. */
  readonly editor: Readonly<Partial<StoredEditorState>>
}

export function stripZoomMotionBlurTuning<Editor extends object>(editor: Editor): Omit<Editor, 'zoomMotionBlurTuning'> {
  const { zoomMotionBlurTuning: _, ...rest } = editor as Editor & { zoomMotionBlurTuning?: unknown }
  return rest
}

export const buildProjectFile = (videoPath: string, editor: StoredEditorState, projectId?: string | null): ProjectFile => ({
  version: 1,
  ...(isNonBlankText(projectId) && { projectId }),
  videoPath,
  editor,
})

/** Whether a document may be opened. One that may not is refused whole. */
export const isProjectFile = (value: unknown): value is ProjectFile =>
  isRecord(value) &&
  typeof value.version === 'number' &&
  (value.projectId === undefined || typeof value.projectId === 'string') &&
  typeof value.videoPath === 'string' &&
  value.videoPath !== '' &&
  isRecord(value.editor)

/**
 * The state that a project opens with. What the file lacks comes from the user's preferences, then from the defaults.
 * Null counts as lacking, but for `frame`, where it says that there is none.
 */
export function projectEditorState(file: ProjectFile, preferences: UnknownRecord): EditorState {
  const stored = Object.entries(stripZoomMotionBlurTuning(file.editor)).filter(
    ([key, value]) => value !== undefined && (value !== null || key === 'frame'),
  )
  return normalizeEditorState({ ...preferences, ...inPresentWords(Object.fromEntries(stored)) })
}
