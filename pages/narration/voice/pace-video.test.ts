import { expect, test } from 'vitest'
import type { CapturedEvent } from '../../../bridge/records'
import { standInEditor } from '../../../testing/narration-editor'
import { EditorActionLog } from '../../shell/action-log'
import { paceVideo } from './pace-video'

const startedAt = 1_700_000_000_000
/**
 * The name carries the start time, so steps that started 60_000 ms later count as another
 * recording's.
 */
const own = `/films/recording-${startedAt}.mp4`
/**
 * The second line is marked at 5 s of the film and is heard 2 s into the take.
 */
const take = { path: '/take.wav', durationSec: 10, segments: [{ atSec: 0, spokenSec: 0 }, { atSec: 5, spokenSec: 2 }] }
/**
 * It comes 800 ms before the mark at 5000, near enough for the line to be moved to 4200.
 */
const click: CapturedEvent = { t: 4200, type: 'click' }
const idle: CapturedEvent = { t: 50_000, type: 'idle', durationMs: 40_000 }

const editorOf = () => standInEditor({ videoDurationSec: 60 }).editor

const stepsOf = (events: CapturedEvent[], videoStartedAt: number | null = startedAt) => ({ events, videoStartedAt, isLoading: false, isAvailable: true })

test.each([
  ['the recording’s own', own, startedAt, { moved: 1, dropped: 0, moves: [{ markerMs: 5000, anchorMs: 4200, step: 'click' }] }, 4200, true],
  ['another recording’s', own, startedAt + 60_000, { skipped: 'steps-from-other-recording', moved: 0, dropped: 0, moves: [] }, 5000, false],
  ['of unknown origin', '/films/holiday.mp4', startedAt, { skipped: 'steps-not-linked-to-recording', moved: 0, dropped: 0, moves: [] }, 5000, true],
])('steps that are %s', (_, recording, videoStartedAt, logged, shownAtMs, mayCut) => {
  const editor = editorOf()
  const paced = paceVideo(take, editor, recording, stepsOf([click, idle], videoStartedAt))
  expect(EditorActionLog.at(-1)).toMatchObject({ action: 'auto-pace-anchors', details: logged })
  // Narrows the type too: the answer may be null, or a pacing that was skipped and has no clips.
  if (!paced || !('clips' in paced.pacing)) throw new Error('not paced')
  const { clips, durationMs } = paced.pacing
  // A precision of -1 allows a difference of less than 5 ms.
  expect(clips.find(({ startMs }) => Math.abs(startMs - 2000) < 10)?.sourceStartMs).toBeCloseTo(shownAtMs, -1)
  // Only the pauses of this recording may be left out; else all of it plays, however fast.
  expect(durationMs < 11_000).toBe(mayCut)
  expect(editor.addNarration).toHaveBeenCalledExactlyOnceWith('/take.wav', 0, 10)
})

// Without a reason the pacing says 'unknown', while the outcome is 'failed' as for any reason but
// 'clips-edited'.
test.each([['clips-edited', 'left-as-edited'], ['empty-plan', 'failed'], [undefined, 'failed']])('an editor that refuses (%s) gets no take either', (reason, became) => {
  const editor = editorOf()
  editor.applyAutoPace.mockReturnValue({ ok: false, reason })
  expect(paceVideo(take, editor, own, stepsOf([click]))).toEqual({ pacing: { skipped: reason ?? 'unknown' }, outcome: { became } })
  expect(editor.addNarration).not.toHaveBeenCalled()
})

test('a text of one’s own, without a moment of the video, is put at its beginning and leaves its speeds alone', () => {
  const editor = editorOf()
  expect(paceVideo({ ...take, segments: [{ atSec: 0, spokenSec: 0 }] }, editor, own, stepsOf([click]))).toBeNull()
  // Null does not mean that nothing was done: the voice is placed at 0, and no clips are sent.
  expect([editor.applyAutoPace.mock.calls, editor.addNarration.mock.calls]).toEqual([[], [['/take.wav', 0, 10]]])
})

// No segments at all ends `paceVideo` at its first check, before the voice could be placed.
test('a take that does not tell where it speaks what leaves the video alone', () => {
  expect(paceVideo({ ...take, segments: [] }, editorOf(), own, stepsOf([click]))).toBeNull()
})
