import { createStore, type StoreApi } from 'zustand/vanilla'
import type { AiAccessResult } from '../../bridge/service-records'
import { Avatars, type ReadyAvatar } from './avatar/avatars'
import { noSteps, type CapturedSteps } from './captured-steps'
import { readChoices, writeChoices, type NarrationChoices } from './narration-choices'
import type { NarrationEditor } from './narration-editor'
import { NarrationWork } from './narration-work'

export type StudioStep = 1 | 2 | 3

export interface NarrationState {
  /** That of the open recording. */
  readonly work: NarrationWork
  readonly studio: { readonly isOpen: boolean; readonly step: StudioStep }
  /** Null until the first answer. */
  readonly access: AiAccessResult | null
  readonly steps: CapturedSteps
  readonly choices: NarrationChoices
  /** Of the walkthrough that the open recording may go on with. */
  readonly earlierParts: number
  /** The open recording was begun as the next part. */
  readonly isNextPart: boolean
}

export const firstView = { isOpen: true, step: 1 } as const

/** What the editor's narration panel works on. Lives as long as the window, the panel comes and goes. */
export class Narration {
  readonly store: StoreApi<NarrationState> = createStore<NarrationState>(() => ({
    work: new NarrationWork(null),
    studio: firstView,
    access: null,
    steps: noSteps,
    choices: readChoices(),
    earlierParts: 0,
    isNextPart: false,
  }))
  readonly avatars = new Avatars()
  /** Lays a clip over the recording that it was made for, also when the panel or the recording is no longer shown. */
  onAvatarReady: ((avatar: ReadyAvatar) => void) | null = null
  private readonly opened = new Map<string, NarrationWork>()
  private isShown = false

  constructor(readonly editor: NarrationEditor) {}

  get state(): NarrationState {
    return this.store.getState()
  }

  /** Those of all recordings that this window has shown. */
  get works(): NarrationWork[] {
    return [...this.opened.values()]
  }

  /** Another recording is open. Its narration comes back with all that still runs for it. */
  open(recordingPath: string | null): void {
    if (recordingPath === this.state.work.recordingPath) return
    const work = (recordingPath !== null && this.opened.get(recordingPath)) || new NarrationWork(recordingPath)
    if (recordingPath !== null) this.opened.set(recordingPath, work)
    this.store.setState({ work, isNextPart: false })
    if (this.isShown) work.show()
  }

  /** The panel comes or goes. */
  setShown(isShown: boolean): void {
    this.isShown = isShown
    if (isShown) this.state.work.show()
  }

  /** The editor, as long as the panel shows this work: an answer that comes later must touch no other recording. */
  editorOf(work: NarrationWork): NarrationEditor | null {
    return this.isShown && this.state.work === work ? this.editor : null
  }

  choose(changes: Partial<NarrationChoices>): void {
    this.store.setState(({ choices }) => ({ choices: { ...choices, ...changes } }))
    writeChoices(changes)
  }

  /** Shows one of the studio's steps. */
  openStudio(step: StudioStep = this.state.studio.step): void {
    this.store.setState({ studio: { isOpen: true, step } })
  }

  closeStudio(): void {
    this.store.setState(({ studio }) => ({ studio: { ...studio, isOpen: false } }))
  }
}
