import { failureText } from '../../../bridge/error-text'
import { pathBaseName } from '../../model/wording'
import { buildProjectFile, type StoredEditorState } from '../../model/project-file'
import { pageObjects } from '../../shell/page-objects'
import type { EditorSession, OpenedWork } from './editor-session'
import { storedStateOf } from './editor-session'

export interface SaveOutcome {
  saved: boolean
  canceled?: boolean
  path?: string
  message?: string
}

const PROJECT_QUIET_MS = 1000
const RECORDING_QUIET_MS = 1500

const nameOf = (path: string) => pathBaseName(path).replace(/\.[^.]+$/, '') || `project-${Date.now()}`

/**
 * Keeps the open document on disk: in its project file once it has one, until then in the project beside the recording.
 * Saves run one after the other; each writes the document as it was when the save was asked for.
 */
export class ProjectSaver {
  private readonly session: EditorSession
  private readonly takePicture: () => Promise<string | undefined>
  private queue: Promise<unknown> = Promise.resolve()
  private timer: ReturnType<typeof setTimeout> | undefined
  private reported: boolean | null = null
  private isHeld = false
  /** Between start and end. A window opened by a script never starts: it leaves the recording's edits as they were. */
  private keepsWork = false

  constructor(session: EditorSession, takePicture: () => Promise<string | undefined> = async () => undefined) {
    this.session = session
    this.takePicture = takePicture
  }

  /** Saves by itself from now on, and tells the host whether there is something to lose. */
  start(): () => void {
    this.keepsWork = true
    this.report()
    const stop = this.session.store.subscribe((state, before) => {
      if (state.document === before.document && state.saved === before.saved && state.work === before.work) return
      this.report()
      if (state.document !== before.document || state.work !== before.work) this.schedule()
    })
    return () => {
      stop()
      // A view that fails takes the window's content along; its last edits must not wait for a timer that never comes.
      if (this.timer !== undefined) void this.flush()
      this.keepsWork = false
    }
  }

  private report(): void {
    const unsaved = this.session.hasUnsavedChanges()
    if (unsaved === this.reported) return
    this.reported = unsaved
    pageObjects.appApi?.setHasUnsavedChanges(unsaved)
  }

  /** While the user decides whether to keep the changes, only saves that are asked for run. */
  hold(isHeld: boolean): void {
    this.isHeld = isHeld
    this.schedule()
  }

  private schedule(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    const { work } = this.session.state
    if (!work || !this.keepsWork || this.isHeld) return
    this.timer = setTimeout(() => void this.flush(), work.projectPath ? PROJECT_QUIET_MS : RECORDING_QUIET_MS)
  }

  /**
   * Writes what is not yet written, without asking or telling anybody. False when it could not be written. Before
   * another recording or project is opened, and before the window closes without a question, this is awaited.
   */
  async flush(): Promise<boolean> {
    clearTimeout(this.timer)
    this.timer = undefined
    const { work, document } = this.session.state
    if (!work || !(this.keepsWork || work.projectPath)) return true
    if (work.isStored && !this.session.hasUnsavedChanges()) {
      await this.queue
      // A save that still ran may have written what has been taken back since.
      return this.session.state.work !== work || !this.session.hasUnsavedChanges() || this.flush()
    }
    const editor = storedStateOf(document)
    const written = this.inTurn(async () => {
      if (work.projectPath) return (await this.writeProject(work, editor, work.projectPath)).saved
      const answer = await pageObjects.appApi!.saveRecordingProject(work.sourcePath, buildProjectFile(work.sourcePath, editor, work.projectId))
      if (answer.success) this.session.markSaved(work, editor)
      return answer.success
    })
    // A host that can't answer has written nothing; the next change tries again.
    return written.catch(() => false)
  }

  /** Saves as the user asked for it: into the project's file, or into one that the host asks for. */
  async save(options: { saveAs?: boolean; withPicture?: boolean } = {}): Promise<SaveOutcome> {
    clearTimeout(this.timer)
    const { work, document } = this.session.state
    if (!work) return { saved: false, message: 'No video loaded' }
    const editor = storedStateOf(document)
    return this.asAsked(async () => {
      if (!options.saveAs && !work.projectPath) work.projectPath = await currentProjectPath()
      const picture = options.withPicture === false ? undefined : await this.takePicture().catch(() => undefined)
      return this.writeProject(work, editor, options.saveAs ? undefined : (work.projectPath ?? undefined), picture)
    })
  }

  /** Moves the project to a new name. */
  async rename(name: string): Promise<SaveOutcome> {
    const { work, document } = this.session.state
    const trimmed = name.trim()
    if (!trimmed) return { saved: false, message: 'Project name is required' }
    if (!work) return { saved: false, message: 'No video loaded' }
    clearTimeout(this.timer)
    const editor = storedStateOf(document)
    return this.asAsked(async () => {
      const picture = await this.takePicture().catch(() => undefined)
      const answer = await pageObjects.appApi!.saveProjectFileNamed(buildProjectFile(work.sourcePath, editor, work.projectId), trimmed, picture)
      return this.take(work, editor, answer)
    })
  }

  private async writeProject(work: OpenedWork, editor: StoredEditorState, path?: string, picture?: string): Promise<SaveOutcome> {
    const project = buildProjectFile(work.sourcePath, editor, work.projectId)
    return this.take(work, editor, await pageObjects.appApi!.saveProjectFile(project, nameOf(work.sourcePath), path, picture))
  }

  private take(
    work: OpenedWork,
    editor: StoredEditorState,
    answer: { success: boolean; canceled?: boolean; path?: string; projectId?: unknown; message?: string; error?: string },
  ): SaveOutcome {
    if (answer.canceled) return { saved: false, canceled: true, message: 'Project save canceled' }
    if (!answer.success) return { saved: false, message: failureText(answer, 'Failed to save project') }
    work.projectPath = answer.path ?? work.projectPath
    if (typeof answer.projectId === 'string') work.projectId = answer.projectId
    this.session.markSaved(work, editor)
    return { saved: true, path: answer.path }
  }

  /** A save that the user calls off, or that is refused, leaves the work to the next one by itself. */
  private async asAsked(save: () => Promise<SaveOutcome>): Promise<SaveOutcome> {
    let isSaved = false
    try {
      const outcome = await this.inTurn(save)
      isSaved = outcome.saved
      return outcome
    } finally {
      if (!isSaved) this.schedule()
    }
  }

  private inTurn<Result>(save: () => Promise<Result>): Promise<Result> {
    const turn = this.queue.then(save)
    this.queue = turn.catch(() => {})
    return turn
  }
}

/** The project that the host has open, when this session came without naming it. */
async function currentProjectPath(): Promise<string | null> {
  const answer = await pageObjects.appApi!.loadCurrentProjectFile()
  return (answer.success && answer.path) || null
}
