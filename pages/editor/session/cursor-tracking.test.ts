/*
 * Runs a real session and its cursor tracking against a stubbed host and fake timers, to pin down
 * when automatic zooms appear. The host answers with whatever the shared samples hold at that
 * moment, so a test plays the recorder by assigning to them and moving the clock. The last test
 * needs neither session nor clock and checks the path of a looped cursor.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { splitClip } from '../../model/clip-edits'
import { playedTimeline } from '../../model/played-timeline'
import { sourceMs, timelineMs } from '../../model/time'
import { CursorTracking } from './cursor-tracking'
import { EditorSession } from './editor-session'
import { prepareTelemetry } from '../scene/prepared-telemetry'

let samples: object[]
beforeEach(() => {
  vi.useFakeTimers()
  samples = []
  vi.stubGlobal('window', { appApi: { getAppSetting: () => null, getCursorTelemetry: async () => ({ success: true, samples: [...samples] }) }, addEventListener() {} })
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** A new recording whose preview is ready. */
function openRecording({ width = 1600, height = 900, awaitsAutoZooms = true } = {}) {
  // The order matters: tracking listens before the recording opens, and opening resets length and
  // readiness, so these are reported afterwards.
  const session = new EditorSession({ keepsPreferences: false })
  const tracking = new CursorTracking(session)
  tracking.start()
  session.store.setState({ loading: false })
  session.open({
    work: { sourcePath: '/r/take.mp4', projectPath: null, projectId: null, isStored: false },
    videoUrl: 'video', state: normalizeEditorState({}), awaitsAutoZooms,
  })
  session.setDuration(20)
  session.setPreviewReady(true, { videoWidth: width, videoHeight: height })
  return { session, tracking, zooms: () => session.state.document.zoomRegions }
}

const movesWithClickAt = (clickMs: number, count: number) =>
  Array.from({ length: count }, (_, index) => ({ timeMs: index * 100, cx: 0.4, cy: 0.5, interactionType: index * 100 === clickMs ? 'click' : 'move' }))

test('telemetry that is still being written is waited for, then the zooms come once and belong to what was opened', async () => {
  const { session, zooms } = openRecording()
  // Gives the history one step of the user's, so that the undo below has something to take back
  // while the zooms stay.
  session.commit((document) => splitClip(document, timelineMs(10_000)))
  await vi.advanceTimersByTimeAsync(1000)
  // Growing with each time that it is read.
  for (let count = 10; count <= 100; count += 30) {
    samples = movesWithClickAt(5000, count)
    await vi.advanceTimersByTimeAsync(350)
    expect(zooms()).toHaveLength(0)
  }
  await vi.advanceTimersByTimeAsync(600)
  expect(zooms()).toMatchObject([{ startMs: 4500, endMs: 5500, mode: 'auto' }])
  session.undo()
  expect(session.state.document.clipRegions).toHaveLength(1)
  // More samples than before, yet the placed zooms have ended the wait, so no reread picks them
  // up.
  samples = movesWithClickAt(5000, 150)
  await vi.advanceTimersByTimeAsync(10_000)
  // With the split undone, no step is left and nothing counts as unsaved: the zooms went into the
  // saved state as well.
  expect([zooms().length, session.state.history.past, session.hasUnsavedChanges()]).toEqual([1, [], false])
})

test.each([
  ['a narrow picture', { width: 900, height: 1600 }],
  ['a recording that was edited before', { awaitsAutoZooms: false }],
])('%s gets zooms only when asked for', async (_, options) => {
  samples = movesWithClickAt(5000, 100)
  const { zooms, tracking } = openRecording(options)
  // Longer than twelve rereads of 350 ms and the quiet after them, 4700 ms together.
  await vi.advanceTimersByTimeAsync(6000)
  expect(zooms()).toHaveLength(0)
  expect(await tracking.suggestZooms()).toBe('ok')
  expect(zooms()).toHaveLength(1)
})

test('a looped cursor is back where it began when the last clip ends', () => {
  const samples = Array.from({ length: 101 }, (_, index) => ({ timeMs: sourceMs(index * 100), cx: index / 100, cy: 0.5, interactionType: 'move' as const }))
  // The clips play 2000 to 4000 and 6000 to 8000 of the source, so the loop has to close at 8000
  // with the position from 2000.
  const clips = [{ id: 'clip-1', startMs: 0, endMs: 2000, sourceStartMs: 2000 }, { id: 'clip-2', startMs: 2000, endMs: 4000, sourceStartMs: 6000 }]
  const played = playedTimeline(normalizeEditorState({ clipRegions: clips }).clipRegions, 10_000)
  const at = (path: readonly { timeMs: number; cx: number }[], timeMs: number) => path.findLast((sample) => sample.timeMs <= timeMs)!.cx
  // Without a played timeline the path is not looped, and the pointer is still at 0.8.
  expect(at(prepareTelemetry(samples, 10_000, null), 8000)).toBeCloseTo(0.8)
  const looped = prepareTelemetry(samples, 10_000, played)
  expect(at(looped, 8000)).toBeCloseTo(at(looped, 2000))
})
