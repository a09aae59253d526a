// What belongs to a recording beside its edits: the words of its narration, its avatar, its muted tracks. The host keeps it beside the
// recording. The page engine's own storage is written once a minute at most, and lost with the page's address.

import { errorText, failureText } from '../../bridge/error-text'
import type { NotesSaveResult } from '../../bridge/records'
import { readPageSetting, removePageSetting, writePageSetting } from './app-setting'
import { pageObjects } from './page-objects'
import { StoreSoon } from './store-soon'
import { noteUnstored } from './unstored-work'
import { warnUntilRead } from './warn-until-read'

/** Each note, and where pages have kept it by themselves until now. */
const pageKeys = {
  script: 'wl.script.',
  /** A voice that has been made since the recording was last open. */
  newTake: 'wl.take.',
  /** What came of captions that were asked for when the recording was last open. */
  newCaptions: 'wl.captions.',
  avatar: 'wl.avatar.proj.',
  /** Earlier versions left a clip's path here when its recording was closed; nothing writes it any more. */
  avatarClip: 'wl.avatar.clip.',
  mutedTracks: 'wl.muted.',
} as const

export type RecordingNote = keyof typeof pageKeys
type Notes = Readonly<Record<string, unknown>>

const QUIET_MS = 800

/** Those of the recordings that this window has opened. */
const known = new Map<string, Notes>()
/** The same as the host has last given or taken them: whatever else it finds then is somebody else's. */
const stored = new Map<string, Notes>()
let unsent = new Map<string, Notes>()
let lastStore: Promise<boolean> = Promise.resolve(true)
const waiting = new StoreSoon(() => void storeRecordingNotes())

function readPageNote(recordingPath: string, note: RecordingNote): unknown {
  const text = readPageSetting(pageKeys[note] + recordingPath)
  if (text === null || note === 'avatarClip') return text
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** To be awaited before a recording opens. Rejects when its notes are there but cannot be read now. */
export async function fetchRecordingNotes(recordingPath: string): Promise<void> {
  const host = pageObjects.appApi
  if (!host?.loadRecordingNotes) return
  const { success, notes = {}, ...failure } = await host.loadRecordingNotes(recordingPath)
  if (!success) throw new Error(failureText(failure, 'The narration of this recording cannot be read just now.'))
  known.set(recordingPath, { ...notes, ...unsent.get(recordingPath) })
  if (!unsent.has(recordingPath)) stored.set(recordingPath, notes)
  for (const note of Object.keys(pageKeys) as RecordingNote[]) {
    const kept = readPageNote(recordingPath, note)
    if (kept !== null && !(note in notes)) writeRecordingNote(recordingPath, note, kept)
    removePageSetting(pageKeys[note] + recordingPath)
  }
}

export function readRecordingNote(recordingPath: string, note: RecordingNote): unknown {
  const notes = known.get(recordingPath)
  return notes ? (notes[note] ?? null) : readPageNote(recordingPath, note)
}

/** Null takes the note away. The page keeps that of a recording which it has not opened yet. */
export function writeRecordingNote(recordingPath: string, note: RecordingNote, value: unknown): void {
  const notes = known.get(recordingPath)
  if (!notes) {
    const key = pageKeys[note] + recordingPath
    if (value === null) removePageSetting(key)
    else writePageSetting(key, typeof value === 'string' ? value : JSON.stringify(value))
    return
  }
  known.set(recordingPath, { ...notes, [note]: value })
  unsent.set(recordingPath, { ...unsent.get(recordingPath), [note]: value })
  noteUnstored('notes', true)
  waiting.changed(QUIET_MS)
}

/** Stores what is not stored yet. False when that could not be done: it is tried again. */
export function storeRecordingNotes(): Promise<boolean> {
  waiting.end()
  lastStore = lastStore.then(async () => {
    const sending = unsent
    unsent = new Map()
    let failure: string | null = null
    for (const [recordingPath, notes] of sending) {
      const answer = await pageObjects.appApi!.saveRecordingNotes(recordingPath, notes, stored.get(recordingPath))
        .catch((error): NotesSaveResult => ({ success: false, error: errorText(error) }))
      if (answer.keptVersion) warnUntilRead(`The narration of this recording has been changed elsewhere as well. That version is kept in ${answer.keptVersion}.`)
      if (answer.success) {
        stored.set(recordingPath, { ...stored.get(recordingPath), ...notes })
        continue
      }
      failure = failureText(answer, 'The narration could not be stored.')
      unsent.set(recordingPath, { ...notes, ...unsent.get(recordingPath) })
    }
    if (failure !== null) waiting.tryAgain()
    noteUnstored('notes', failure ?? (unsent.size > 0 || null))
    return failure === null
  })
  return lastStore
}
