import { errorText, failureText } from '../../../bridge/error-text'
import type { ProjectSaveResult } from '../../../bridge/records'
import { pathBaseName } from '../../model/wording'
import { buildProjectFile, type StoredEditorState } from '../../model/project-file'
import { pageObjects } from '../../shell/page-objects'
import { StoreSoon } from '../../shell/store-soon'
import { noteUnstored, tellUnstoredWork } from '../../shell/unstored-work'
import { warnUntilRead } from '../../shell/warn-until-read'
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
 * Saves run one after the other; each writes the document as it was when the save was asked for, and says which file it
 * means and what it knows of it.
 */
export class ProjectSaver {
  private readonly session: EditorSession
  private readonly takePicture: () => Promise<string | undefined>
  private readonly waiting = new StoreSoon(() => void this.flush())
  private queue: Promise<unknown> = Promise.resolve()
  /** Why the last changes are not on disk. */
  private failure: string | null = null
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
    tellUnstoredWork()
    const stop = this.session.store.subscribe((state, before) => {
      if (state.document === before.document && state.saved === before.saved && state.work === before.work) return
      this.report()
      if (state.document !== before.document || state.work !== before.work) this.schedule()
    })
    return () => {
      stop()
      // A view that fails takes the window's content along; its last edits must not wait for a timer that never comes.
      if (this.waiting.isWaiting) void this.flush()
      this.keepsWork = false
    }
  }

  private report(): void {
    const isUnsaved = this.session.hasUnsavedChanges()
    if (!isUnsaved) this.failure = null
    noteUnstored('project', isUnsaved ? (this.failure ?? true) : null)
  }

  /** While the user decides whether to keep the changes, only saves that are asked for run. */
  hold(isHeld: boolean): void {
    this.isHeld = isHeld
    this.schedule()
  }

  private schedule(): void {
    const { work } = this.session.state
    if (!work || !this.keepsWork || this.isHeld) this.waiting.end()
    else this.waiting.changed(work.projectPath ? PROJECT_QUIET_MS : RECORDING_QUIET_MS)
  }

  /**
   * Writes what is not yet written, without asking anybody. False when changes could not be written; the user is told why
   * for as long as that lasts. Before another recording or project is opened, this is awaited.
   */
  async flush(): Promise<boolean> {
    this.waiting.end()
    const { work, document } = this.session.state
    if (!work || !(this.keepsWork || work.projectPath)) return true
    if (work.isStored && !this.session.hasUnsavedChanges()) {
      await this.queue
      // A save that still ran may have written what has been taken back since.
      return this.session.state.work !== work || !this.session.hasUnsavedChanges() || this.flush()
    }
    const editor = storedStateOf(document)
    work.isEdited ||= this.session.hasUnsavedChanges()
    const { saved, message } = await this.inTurn(editor, () => this.writeQuietly(work, editor))
      .catch((error): SaveOutcome => ({ saved: false, message: errorText(error) }))
    if (saved || this.session.state.work !== work) return saved
    if (this.keepsWork && !this.isHeld) this.waiting.tryAgain()
    // A recording that was only looked at lacks nothing of the user's.
    if (!this.session.hasUnsavedChanges()) return true
    this.failure = message ?? 'Failed to save project'
    this.report()
    return false
  }

  /** The same before the window closes. A slow disk keeps it open for seconds, in which the user may go on. */
  async flushAll(): Promise<boolean> {
    const isStored = await this.flush()
    return isStored && this.keepsWork && this.session.hasUnsavedChanges() ? this.flushAll() : isStored
  }

  private async writeQuietly(work: OpenedWork, editor: StoredEditorState): Promise<SaveOutcome> {
    const host = pageObjects.appApi!
    const project = buildProjectFile(work.sourcePath, editor, work.projectId)
    const { projectPath, revision } = work
    return this.take(work, editor, projectPath
      ? await host.saveProjectFile(project, undefined, projectPath, undefined, { revision, quietly: true })
      : await host.saveRecordingProject(work.sourcePath, { ...project, edited: work.isEdited ?? false }, revision))
  }

  /** Saves as the user asked for it: into the project's file, or into one that the host asks for. */
  async save(options: { saveAs?: boolean } = {}): Promise<SaveOutcome> {
    this.waiting.end()
    const { work, document } = this.session.state
    if (!work) return { saved: false, message: 'No video loaded' }
    const editor = storedStateOf(document)
    return this.asAsked(editor, async () => {
      const picture = await this.takePicture().catch(() => undefined)
      const project = buildProjectFile(work.sourcePath, editor, work.projectId)
      const { projectPath, revision } = work
      const path = options.saveAs || !projectPath ? undefined : projectPath
      const name = nameOf(projectPath ?? work.sourcePath)
      return this.take(work, editor, await pageObjects.appApi!.saveProjectFile(project, name, path, picture, { revision }))
    })
  }

  /** Moves the project to a new name. */
  async rename(name: string): Promise<SaveOutcome> {
    const { work, document } = this.session.state
    const trimmed = name.trim()
    if (!trimmed) return { saved: false, message: 'Project name is required' }
    if (!work) return { saved: false, message: 'No video loaded' }
    this.waiting.end()
    const editor = storedStateOf(document)
    return this.asAsked(editor, async () => {
      const picture = await this.takePicture().catch(() => undefined)
      const project = buildProjectFile(work.sourcePath, editor, work.projectId)
      const { projectPath: path, revision } = work
      return this.take(work, editor, await pageObjects.appApi!.saveProjectFileNamed(project, trimmed, picture, { path, revision }))
    })
  }

  private take(work: OpenedWork, editor: StoredEditorState, answer: ProjectSaveResult): SaveOutcome {
    if (answer.canceled) return { saved: false, canceled: true, message: 'Project save canceled' }
    if (!answer.success) return { saved: false, message: failureText(answer, 'Failed to save project') }
    work.projectPath = answer.path ?? work.projectPath
    work.revision = answer.revision
    if (typeof answer.projectId === 'string') work.projectId = answer.projectId
    this.failure = null
    this.session.markSaved(work, editor)
    if (answer.keptVersion) warnUntilRead(`This project has been changed elsewhere as well. That version is kept as “${nameOf(answer.keptVersion)}”.`)
    return { saved: true, path: answer.path }
  }

  /** A save that the user calls off, or that is refused, leaves the work to the next one by itself. */
  private async asAsked(editor: StoredEditorState, save: () => Promise<SaveOutcome>): Promise<SaveOutcome> {
    let isSaved = false
    try {
      const outcome = await this.inTurn(editor, save)
      isSaved = outcome.saved
      return outcome
    } finally {
      if (!isSaved) this.schedule()
    }
  }

  private inTurn<Result>(editor: StoredEditorState, save: () => Promise<Result>): Promise<Result> {
    const turn = this.session.whileWriting(editor, () => this.queue.then(save))
    this.queue = turn.catch(() => {})
    return turn
  }
}
