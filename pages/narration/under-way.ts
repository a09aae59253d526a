// What is under way for the narration of one recording, and how far it has come.

import type { OpenQuestions } from './script/open-questions'

/** How far the writing of a script has come. */
export interface ScriptWriting {
  readonly isWriting: boolean
  readonly error: string | null
  /** What is done before the script is asked for. */
  readonly progress: string | null
  /** What became of the spots that the user has marked. */
  readonly notice: string | null
  readonly questions: OpenQuestions | null
}

export const notWriting: ScriptWriting = { isWriting: false, error: null, progress: null, notice: null, questions: null }

/** The chat about the script. */
export interface Refining {
  readonly input: string
  readonly isWaiting: boolean
  readonly error: string | null
}

export const notRefining: Refining = { input: '', isWaiting: false, error: null }

/** The issue that is filed with the script. */
export interface IssueState {
  readonly isCreating: boolean
  readonly url: string | null
  readonly error: string | null
}

export const noIssue: IssueState = { isCreating: false, url: null, error: null }

/** How far the avatar of one recording's narration has come. */
export interface AvatarWork {
  readonly isGenerating: boolean
  /** As the host tells it. */
  readonly progress: string | null
  readonly error: string | null
}

export const noAvatarWork: AvatarWork = { isGenerating: false, progress: null, error: null }
