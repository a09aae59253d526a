/*
 * Reads and writes what is kept of a recording's narration. Stored values count as unknown until
 * checked: readDraft tests them field by field and puts an empty value for what does not fit, so
 * one bad field does not cost the others. The voice take may also wait in a note of its own,
 * newTake, which goes before the draft until writeDraft clears it.
 */
import type { NarrationSegment } from '../../bridge/narration-records'
import { isFiniteNumber, recordOrEmpty } from '../model/values'
import { readRecordingNote, writeRecordingNote } from '../shell/recording-notes'
import type { NarratorGender } from './voice/voices'

export interface ScriptChatMessage {
  readonly role: 'user' | 'assistant'
  readonly content: string
  /** What the assistant proposes. */
  readonly script?: string | null
}

/** Where a voice take speaks what. */
export interface TakeTiming {
  readonly durationSec: number
  readonly segments: readonly NarrationSegment[]
}

/** What is kept of a recording's narration. */
export interface NarrationDraft {
  readonly script: string
  readonly chat: readonly ScriptChatMessage[]
  /** The current voice take. */
  readonly audioPath: string | null
  readonly takeVoice: string | null
  /** Of the take, where it tells that: the video can be paced to it. */
  readonly timing: TakeTiming | null
  /** For whose voice the script was written. */
  readonly scriptGender: NarratorGender | null
}

export const emptyDraft: NarrationDraft = { script: '', chat: [], audioPath: null, takeVoice: null, timing: null, scriptGender: null }

/**
 * Empty text counts as none too, so users of a draft need to test for null only.
 */
const textOrNull = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null)

const isMessage = (value: unknown): value is ScriptChatMessage => {
  // The default makes a message without a script pass like one whose script is null.
  const { role, content, script = null } = recordOrEmpty(value)
  return (role === 'user' || role === 'assistant') && typeof content === 'string' && (script === null || typeof script === 'string')
}

/**
 * All or nothing: a single segment without finite times discards the whole timing. An empty list
 * of segments passes.
 */
const timingOrNull = (value: unknown): TakeTiming | null => {
  const { durationSec, segments } = recordOrEmpty(value)
  if (!isFiniteNumber(durationSec) || !Array.isArray(segments)) return null
  const isSegment = (segment: unknown): segment is NarrationSegment => {
    const { atSec, spokenSec } = recordOrEmpty(segment)
    return isFiniteNumber(atSec) && isFiniteNumber(spokenSec)
  }
  return segments.every(isSegment) ? { durationSec, segments } : null
}

/** A draft that cannot be read counts as none. */
export function readDraft(recordingPath: string): NarrationDraft {
  const kept = recordOrEmpty(readRecordingNote(recordingPath, 'script'))
  const { script, chat, scriptGender } = kept
  // A waiting take replaces all three fields together. If it holds only an audioPath, voice and
  // timing become null instead of coming from the older take.
  const { audioPath, takeVoice, timing } = recordOrEmpty(readRecordingNote(recordingPath, 'newTake') ?? kept)
  return {
    script: typeof script === 'string' ? script : '',
    chat: Array.isArray(chat) ? chat.filter(isMessage) : [],
    audioPath: textOrNull(audioPath),
    takeVoice: textOrNull(takeVoice),
    timing: timingOrNull(timing),
    scriptGender: scriptGender === 'male' || scriptGender === 'female' ? scriptGender : null,
  }
}

/**
 * The draft is written first: if the note were cleared before and the write then failed, a waiting
 * take would be lost. If the note stayed, it would hide the draft's own take at the next reading.
 */
export function writeDraft(recordingPath: string, draft: NarrationDraft): void {
  writeRecordingNote(recordingPath, 'script', draft)
  if (readRecordingNote(recordingPath, 'newTake') !== null) writeRecordingNote(recordingPath, 'newTake', null)
}
