/*
 * Checks the wording and the limits of what the editor contributes to a bug report: the summary
 * lines, the throttling of logged stalls, the description of user activity, and the handover of a
 * report slot between two editors. The functions take times as plain numbers, so no test waits or
 * fakes a clock.
 */
import { expect, test } from 'vitest'
import { fillReportSlot, reportSlots } from '../../shell/report-slots'
import { describeUserActivity, limitStalls, type UserActivity } from './editor-stalls'
import { buildEditorSummaryLines, type EditorSummary } from './editor-summary'

/**
 * Regions of one second, end to end: regions(2) covers 0 to 1000 and 1000 to 2000 ms, with ids "0"
 * and "1".
 */
const regions = (count: number) => Array.from({ length: count }, (_, place) => ({ id: `${place}`, startMs: place * 1000, endMs: place * 1000 + 1000 }))

/**
 * The changes are typed loosely and the result is cast, so a test can give regions with just the
 * fields that the summary reads.
 */
const project = (changes: object): EditorSummary => ({
  videoLengthMs: 65_300, recordingLengthMs: 70_000, aspectRatio: '16:9', clips: [], zooms: [], audio: [],
  narrationMuted: false, backgroundMusic: false, exporting: false, exportError: '', exportedFilePath: '', ...changes,
}) as EditorSummary

test('the summary tells the project and its last export in lines', () => {
  expect(buildEditorSummaryLines(project({}))).toEqual(['Video length on the timeline: 1:05.3 (recording 1:10)', 'Aspect ratio: 16:9'])
  const narration = { ...regions(1)[0], isNarration: true, audioPath: '/a/narration-1.wav', volume: 0.5 }
  // The two narrations sit on either side of the limit. With a video of 65300 ms, an end at 66299
  // is 999 ms over and still fits, while 66300 is exactly 1000 over and counts as running past.
  // Both ends print as 1:06.3. An error and a saved path are given together to show that the error
  // wins.
  expect(buildEditorSummaryLines(project({
    clips: regions(9).map((clip, place) => ({ ...clip, speed: 2, muted: place === 0 })),
    zooms: [{ ...regions(1)[0], depth: 3 }],
    audio: [{ ...narration, endMs: 66_299 }, { ...narration, endMs: 66_300 }, { ...narration, isNarration: false, audioPath: 'C:\\b\\rain.mp3' }],
    narrationMuted: true, backgroundMusic: true, exportError: 'No room', exportedFilePath: '/a/film.mp4',
  })).slice(2)).toEqual([
    expect.stringMatching(/^Clips: 9 — 0:00–0:01 at 2x speed \(muted\), 0:01–0:02 at 2x speed, .*, \+1 more$/),
    'Zoom regions: 1 — 0:00–0:01 zoomed 1.8x (the "x" on a zoom chip is zoom depth, not playback speed)',
    'Narration on the timeline: 0:00–1:06.3 (narration-1.wav, volume 50%, muted) — fits inside the video',
    'Narration on the timeline: 0:00–1:06.3 (narration-1.wav, volume 50%, muted) — runs 0:01 past the end of the video — export holds the last frame',
    'Other audio regions: 1 — 0:00–0:01 rain.mp3',
    'Background music: on',
    'Last export failed: No room',
  ])
  expect(buildEditorSummaryLines(project({ exporting: true, exportError: 'No room' })).at(-1)).toBe('Export: in progress')
  expect(buildEditorSummaryLines(project({ exportedFilePath: '/a/film.mp4' })).at(-1)).toBe('Last export saved: film.mp4')
})

test('twelve stalls a minute are logged, and the next one tells how many were not', () => {
  const letThrough = limitStalls()
  // The calls run from 5000 to 6300 ms. The first twelve pass with nothing left out before them,
  // and the last two are dropped.
  expect(Array.from({ length: 14 }, (_, place) => letThrough(5000 + place * 100))).toEqual([...Array(12).fill(0), null, null])
  // At 59999 ms after the window began it is still the same window, so this is the third one
  // dropped.
  expect(letThrough(64_999)).toBeNull()
  // Exactly 60000 ms later a new window begins. Its first call reports the three and clears the
  // count, hence the 0 after it.
  expect([letThrough(65_000), letThrough(65_100)]).toEqual([3, 0])
})

// Each case is judged at 5000 ms. A deed at 4000 is exactly 1000 ms old and still counts, one at
// 3999 does not, and a pointer still held counts however long ago it was pressed.
test.each<[UserActivity | null, boolean, string]>([
  [null, false, 'idle'],
  [{ kind: 'pointer', target: 'slider "Padding"', at: 0, held: true }, true, 'playing, dragging slider "Padding"'],
  [{ kind: 'pointer', target: 'button "Play"', at: 4000, held: false }, false, 'clicked button "Play"'],
  [{ kind: 'key', target: 'Escape on input "Name"', at: 4000, held: false }, false, 'pressed Escape on input "Name"'],
  [{ kind: 'key', target: 'a key on input "Name"', at: 3999, held: false }, true, 'playing'],
])('a stall with %o is put into words', (activity, isPlaying, words) => {
  expect(describeUserActivity(activity, isPlaying, 5000)).toBe(words)
})

test('an editor that goes leaves alone what the next one has put in its place', () => {
  const first = fillReportSlot('editorSummaryProvider', () => ['first'])
  const second = fillReportSlot('editorSummaryProvider', () => ['second'])
  // The first editor ends after the second has filled the slot, so its ending must not empty it.
  first()
  expect(reportSlots.editorSummaryProvider?.()).toEqual(['second'])
  second()
  expect(reportSlots.editorSummaryProvider).toBeNull()
})
