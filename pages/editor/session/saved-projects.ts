import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ProjectListEntry } from '../../../bridge/records'
import { pageObjects } from '../../shell/page-objects'
import { whenState } from '../../shell/when-state'
import type { EditorSession, SessionState } from './editor-session'
import { announceRecording, applyProjectFile, loadInitialEditorContent } from './open-content'
import type { ProjectSaver } from './project-saver'

export interface ProjectLibraryState {
  entries: readonly ProjectListEntry[]
  isOpen: boolean
}

/** Why a project did not open; nothing to say when the user has changed their mind. */
export type OpeningOutcome = { opened: true; path: string } | { opened: false; message?: string }

/** Two that come at once would end in whichever takes longer. */
const isOpening = ({ loading, isSwitching }: SessionState) => loading || isSwitching

const COULD_NOT_SAVE = 'The open project could not be saved, so it stays open.'

/** The user's saved projects, and the way from one to another. */
export class ProjectLibrary {
  readonly store: StoreApi<ProjectLibraryState> = createStore<ProjectLibraryState>(() => ({ entries: [], isOpen: false }))
  private readonly session: EditorSession
  private readonly saver: ProjectSaver

  constructor(session: EditorSession, saver: ProjectSaver) {
    this.session = session
    this.saver = saver
  }

  /** Keeps the old list when the host can't give one. */
  async refresh(): Promise<void> {
    const answer = await pageObjects.appApi?.listProjectFiles().catch(() => null)
    if (answer?.success) this.store.setState({ entries: answer.entries })
  }

  show(isOpen: boolean): void {
    if (isOpen) void this.refresh().then(() => this.store.setState({ isOpen: true }))
    else this.store.setState({ isOpen: false })
  }

  toggle(): void {
    this.show(!this.store.getState().isOpen)
  }

  /** Shows another project, once everything of the open one is on disk. */
  async open(path: string): Promise<OpeningOutcome> {
    const { store } = this.session
    if (store.getState().isSwitching) return { opened: false }
    // From here on nothing can be edited that would come too late for its file.
    store.setState({ isSwitching: true })
    try {
      if (!(await this.saver.flush())) return { opened: false, message: COULD_NOT_SAVE }
      return await this.replaceBy(path)
    } finally {
      store.setState({ isSwitching: false })
    }
  }

  /**
   * Another window has chosen what to show here, and the host has made it current already. What is open is saved first;
   * when that fails it stays, and the host has to be told.
   */
  async showChosen(): Promise<OpeningOutcome> {
    const { store } = this.session
    const host = pageObjects.appApi!
    while (isOpening(store.getState())) await whenState(store, (state) => !isOpening(state))
    const { work, loadError } = store.getState()
    store.setState({ isSwitching: true })
    try {
      const [{ path: chosenProject }, { session: chosenRecording }] = await Promise.all([host.loadCurrentProjectFile(), host.getCurrentRecordingSession()])
      // What could not be shown is tried again: its disk may be back.
      const isShown = work && !loadError && (chosenProject ? chosenProject === work.projectPath : !work.projectPath && chosenRecording?.videoPath === work.sourcePath)
      if (isShown) return { opened: false }
      if (!(await this.saver.flush())) {
        await this.putBack()
        return { opened: false, message: COULD_NOT_SAVE }
      }
      await loadInitialEditorContent(this.session, { automated: false, projectPath: null, videoPath: null, webcamPath: null })
      return { opened: true, path: chosenProject ?? chosenRecording?.videoPath ?? '' }
    } finally {
      store.setState({ isSwitching: false })
    }
  }

  private async replaceBy(path: string): Promise<OpeningOutcome> {
    const answer = await pageObjects.appApi!.openProjectFileAtPath(path)
    if (answer.canceled) return { opened: false }
    if (!answer.success) return { opened: false, message: answer.message ?? 'Failed to load project' }
    const { work, loadError } = this.session.state
    // Nobody has changed its file since: it stays as it is, with all that can be undone.
    const isShown = !loadError && answer.path === work?.projectPath && answer.revision !== undefined && answer.revision === work?.revision
    if (!isShown && !(await applyProjectFile(this.session, answer))) {
      await this.putBack()
      return { opened: false, message: 'Invalid project file format' }
    }
    this.store.setState({ isOpen: false })
    await this.refresh()
    return { opened: true, path: answer.path ?? path }
  }

  /** The host has made current what could not be shown. */
  private async putBack(): Promise<void> {
    const { work, document } = this.session.state
    if (work?.projectPath) await pageObjects.appApi!.openProjectFileAtPath(work.projectPath)
    else if (work) await announceRecording(work.sourcePath, document.webcam, null)
  }
}
