import { createStore, type StoreApi } from 'zustand/vanilla'
import type { PartsMode } from '../../bridge/script-records'
import { pageObjects } from '../shell/page-objects'
import { emptyDraft, readDraft, writeDraft, type NarrationDraft, type TakeTiming } from './narration-draft'
import { noAvatarWork, noIssue, notRefining, notWriting, type AvatarWork, type IssueState, type Refining, type ScriptWriting } from './under-way'
import type { NarratorGender } from './voice/voices'
import { noVoiceWork, type VoiceWork } from './voice/voice-work'

export interface NarrationWorkState {
  readonly draft: NarrationDraft
  /** Where the page plays the take. */
  readonly takeUrl: string | null
  /** The last script that the AI wrote, and for whose voice. */
  readonly aiScript: { readonly text: string; readonly gender: NarratorGender | null } | null
  /** Texts that another script has taken the place of, the latest last, with the script that did. */
  readonly replaced: readonly { readonly before: Pick<NarrationDraft, 'script' | 'scriptGender'>; readonly by: string }[]
  /** What the user has chosen; null leaves it to how the recording was begun. */
  readonly partsMode: PartsMode | null
  /** Where on the timeline the take is to begin. */
  readonly startSec: number
  readonly writing: ScriptWriting
  readonly refining: Refining
  readonly voice: VoiceWork
  readonly issue: IssueState
  readonly avatar: AvatarWork
}

/**
 * The narration of one recording. Whatever takes its time holds on to it: so an answer reaches the recording that it was
 * asked for, whichever is open by then.
 */
export class NarrationWork {
  /** The recording's path. Without one nothing is kept. */
  readonly recordingPath: string | null
  readonly store: StoreApi<NarrationWorkState>

  constructor(recordingPath: string | null) {
    this.recordingPath = recordingPath
    const draft = recordingPath === null ? emptyDraft : readDraft(recordingPath)
    this.store = createStore<NarrationWorkState>(() => ({
      draft, takeUrl: null, aiScript: null, replaced: [], partsMode: null, startSec: 0, writing: notWriting, refining: notRefining, voice: noVoiceWork, issue: noIssue, avatar: noAvatarWork,
    }))
    if (recordingPath !== null) this.store.subscribe((state, before) => {
      if (state.draft !== before.draft) writeDraft(recordingPath, state.draft)
    })
    if (draft.audioPath !== null) void this.findTake(draft.audioPath)
  }

  get state(): NarrationWorkState {
    return this.store.getState()
  }

  /** Changes what is kept. */
  edit(changes: Partial<NarrationDraft>): void {
    this.store.setState(({ draft }) => ({ draft: { ...draft, ...changes } }))
  }

  /** Puts a script in place of the present text, which can be had back. */
  replaceScript(changes: Partial<NarrationDraft> & { script: string }): void {
    const { script, scriptGender } = this.state.draft
    if (script.trim() !== '' && script !== changes.script) {
      this.store.setState(({ replaced }) => ({ replaced: [...replaced, { before: { script, scriptGender }, by: changes.script }] }))
    }
    this.edit(changes)
  }

  /** Brings back the text that the present script has taken the place of. Answers whether there was one. */
  takeBackScript(): boolean {
    const last = this.state.replaced.at(-1)
    if (last?.by !== this.state.draft.script) return false
    this.store.setState(({ replaced }) => ({ replaced: replaced.slice(0, -1) }))
    this.edit(last.before)
    return true
  }

  setWriting(changes: Partial<ScriptWriting>): void {
    this.store.setState(({ writing }) => ({ writing: { ...writing, ...changes } }))
  }

  setRefining(changes: Partial<Refining>): void {
    this.store.setState(({ refining }) => ({ refining: { ...refining, ...changes } }))
  }

  setVoice(changes: Partial<VoiceWork>): void {
    this.store.setState(({ voice }) => ({ voice: { ...voice, ...changes } }))
  }

  setAvatar(changes: Partial<AvatarWork>): void {
    this.store.setState(({ avatar }) => ({ avatar: { ...avatar, ...changes } }))
  }

  /** A new take takes the place of the one before. */
  async setTake(audioPath: string, takeVoice: string, timing: TakeTiming | null): Promise<void> {
    this.store.setState({ takeUrl: null })
    this.edit({ audioPath, takeVoice, timing })
    await this.findTake(audioPath)
  }

  private async findTake(audioPath: string): Promise<void> {
    const answer = await pageObjects.appApi?.getLocalMediaUrl(audioPath).catch(() => null)
    if (this.state.draft.audioPath === audioPath) this.store.setState({ takeUrl: (answer?.success && answer.url) || null })
  }

  /** The panel shows it now. An issue that is still being filed would else be filed again. */
  show(): void {
    if (!this.state.issue.isCreating) this.store.setState({ issue: noIssue })
  }
}
