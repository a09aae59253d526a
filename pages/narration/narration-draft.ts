import { recordOrEmpty } from '../model/values'
import { readRecordingNote, writeRecordingNote } from '../shell/recording-notes'
import type { NarratorGender } from './voice/voices'

export interface ScriptChatMessage {
  readonly role: 'user' | 'assistant'
  readonly content: string
  /** What the assistant proposes. */
  readonly script?: string | null
}

/** What is kept of a recording's narration. */
export interface NarrationDraft {
  readonly script: string
  readonly chat: readonly ScriptChatMessage[]
  /** The current voice take. */
  readonly audioPath: string | null
  readonly takeVoice: string | null
  /** For whose voice the script was written. */
  readonly scriptGender: NarratorGender | null
}

export const emptyDraft: NarrationDraft = { script: '', chat: [], audioPath: null, takeVoice: null, scriptGender: null }

const textOrNull = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null)

const isMessage = (value: unknown): value is ScriptChatMessage => {
  const { role, content, script = null } = recordOrEmpty(value)
  return (role === 'user' || role === 'assistant') && typeof content === 'string' && (script === null || typeof script === 'string')
}

/** A draft that cannot be read counts as none. */
export function readDraft(recordingPath: string): NarrationDraft {
  const { script, chat, audioPath, takeVoice, scriptGender } = recordOrEmpty(readRecordingNote(recordingPath, 'script'))
  return {
    script: typeof script === 'string' ? script : '',
    chat: Array.isArray(chat) ? chat.filter(isMessage) : [],
    audioPath: textOrNull(audioPath),
    takeVoice: textOrNull(takeVoice),
    scriptGender: scriptGender === 'male' || scriptGender === 'female' ? scriptGender : null,
  }
}

export const writeDraft = (recordingPath: string, draft: NarrationDraft) => writeRecordingNote(recordingPath, 'script', draft)
