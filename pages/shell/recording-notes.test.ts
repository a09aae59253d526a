/*
 * Runs the recording notes against a fake disk and a fake page storage, with fake timers standing
 * in for the waiting. The module under test is loaded once and keeps its maps from one test to the
 * next, while the disk and the storage are new for each. That is why each test begins with
 * fetchRecordingNotes, which replaces what is remembered of the same path.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fetchRecordingNotes, readRecordingNote, writeRecordingNote } from './recording-notes'
import { unstoredWork } from './unstored-work'

const take = '/r/take.mp4'
let files: Record<string, Record<string, unknown>>
let pageStorage: Map<string, string>
let isDiskFull: boolean

beforeEach(() => {
  vi.useFakeTimers()
  files = {}
  isDiskFull = false
  pageStorage = new Map()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => pageStorage.get(key) ?? null, setItem: (key: string, value: string) => pageStorage.set(key, value), removeItem: (key: string) => pageStorage.delete(key),
  })
  vi.stubGlobal('window', { appApi: {
    setHasUnsavedChanges() {},
    // Answers a copy, so that the module cannot change the disk by changing what it has read.
    loadRecordingNotes: async (path: string) => ({ success: true, notes: structuredClone(files[path] ?? {}) }),
    // A save has to name exactly what the disk holds. A mismatch throws inside this promise, which
    // the module takes for a failed save, so it shows later as notes that have not arrived.
    saveRecordingNotes: async (path: string, notes: object, known: object) => {
      if (isDiskFull) return { success: false, error: 'The disk is full.' }
      // Whatever differs would be taken for somebody else's.
      expect(known).toEqual(files[path] ?? {})
      // A save brings only the notes that have changed, so the others must survive it.
      files[path] = { ...files[path], ...structuredClone(notes) }
      return { success: true }
    },
  } })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('what pages have kept by themselves moves beside the recording, unless that knows better', async () => {
  files[take] = { avatar: { overlay: 'newer' } }
  // The clip's path is kept as plain text, the other two as JSON.
  pageStorage.set(`wl.script.${take}`, '{"script":"Hello"}').set(`wl.avatar.proj.${take}`, '{"overlay":"older"}').set(`wl.avatar.clip.${take}`, '/avatars/1.mp4')
  await fetchRecordingNotes(take)
  await vi.advanceTimersByTimeAsync(3000)
  // The avatar on disk wins over the page's older one, and the page's copies are gone in either
  // case.
  expect(files[take]).toEqual({ avatar: { overlay: 'newer' }, script: { script: 'Hello' }, avatarClip: '/avatars/1.mp4' })
  expect(pageStorage.size).toBe(0)
})

test('who types for a minute has all but the last three seconds on disk; a full disk is told until it has room', async () => {
  await fetchRecordingNotes(take)
  // A letter comes every 300 ms, which is less than the 800 ms of quiet that a store waits for.
  // Waiting for quiet alone would store nothing during the whole minute.
  for (let letter = 1; letter <= 200; letter += 1) {
    writeRecordingNote(take, 'script', { letter })
    await vi.advanceTimersByTimeAsync(300)
    // Ten letters of 300 ms make the three seconds: after letter 50, the disk must have letter 40
    // or a later one.
    if (letter > 10) expect((files[take]!.script as { letter: number }).letter).toBeGreaterThanOrEqual(letter - 10)
  }
  isDiskFull = true
  writeRecordingNote(take, 'script', 'last')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(unstoredWork.getState()).toEqual({ notes: 'The disk is full.' })
  // Opened again meanwhile, it still knows what is not stored.
  await fetchRecordingNotes(take)
  // The disk still has an object with a letter here, so "last" can only come from the notes that
  // are not sent yet.
  expect(readRecordingNote(take, 'script')).toBe('last')
  isDiskFull = false
  // Nothing is written in between, so it is the repeated attempt that stores the note and clears
  // the notice.
  await vi.advanceTimersByTimeAsync(5000)
  expect([files[take]!.script, unstoredWork.getState()]).toEqual(['last', {}])
})
