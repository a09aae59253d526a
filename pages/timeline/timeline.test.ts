/*
 * Checks the timeline's calculations without drawing anything: visible range and wheel, ruler,
 * keyframe marks, rows, and blocks that are dropped. The first groups work on bare numbers. The
 * later tests share one small document and the items made from it, so the edits they call must
 * return new documents and leave that one as it is.
 */
import { describe, expect, test } from 'vitest'
import { defaultSourceAudioTrackSettings } from '../model/audio'
import { deleteClip, splitClip } from '../model/clip-edits'
import { shownMomentAt } from '../model/clip-map'
import { openDocument, type EditorDocument } from '../model/editor-document'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { timelineItems } from '../model/timeline-items'
import { combinedMs, timelineMs } from '../model/time'
import { moveBlock } from './moved-block'
import { formatRulerLabel, formatTimelineTime, pickRulerInterval, rulerTicks } from './ruler-ticks'
import { shownKeyframes, TimelineView } from './timeline-view'
import { trackRows } from './track-rows'
import { panRange, rangeAtLevel, visibleLengthLabel, wheelMove, zoomLevelOf, zoomRangeAround } from './visible-range'

const range = (startMs: number, endMs: number) => ({ startMs: combinedMs(startMs), endMs: combinedMs(endMs) })

describe('the visible range', () => {
  test('closes in on the playhead and stays inside the timeline', () => {
    expect(zoomLevelOf(range(0, 60_000), 60_000)).toBe(0)
    // Level 1 is the closest view, 300 ms long. Centred on 100 it would begin at -50, so it is
    // pushed to 0.
    expect(rangeAtLevel(1, 60_000, 100)).toEqual(range(0, 300))
    // Centred on 59,990 the view would end at 60,140. It moves back by 140 and keeps its length.
    const atEnd = rangeAtLevel(1, 60_000, 59_990)
    expect([Math.round(atEnd.startMs), Math.round(atEnd.endMs)]).toEqual([59_700, 60_000])
    // There is nothing to choose on the shortest timelines.
    expect([zoomLevelOf(range(0, 300), 300), rangeAtLevel(1, 300, 0)]).toEqual([0, range(0, 300)])
    expect([visibleLengthLabel(4500), visibleLengthLabel(12_000)]).toEqual(['4.5s', '12s'])
  })

  test('keeps its length when it is panned, and what lies under the pointer when it is zoomed', () => {
    // Moved by 9000 the range would be 10,000 to 12,000, so it stops at the end with its 2000 ms
    // intact. The second stops at 0 in the same way.
    expect([panRange(range(1000, 3000), 9000, 10_000), panRange(range(1000, 3000), -9000, 10_000)]).toEqual([range(8000, 10_000), range(0, 2000)])
    // The pointer is a quarter of the way in, at 3000. The length shrinks from 4000 to 2000, and a
    // quarter of that before 3000 gives 2500 as the start.
    const closer = zoomRangeAround(range(2000, 6000), 0.25, -2000, 10_000)
    expect(closer).toEqual(range(2500, 4500))
    // Growing by 99,000 is limited to the timeline's whole length.
    expect(zoomRangeAround(range(2000, 6000), 0.5, 99_000, 10_000)).toEqual(range(0, 10_000))
  })

  test('moves back when what it shows goes, is there again when that comes back, and follows a clip that is made longer', () => {
    const view = new TimelineView()
    view.setLength(40_000, range(24_500, 34_500))
    // Only the range shown moves back. The one asked for is kept, which is why the next call with
    // 40,000 finds it again.
    view.setLength(25_000)
    expect(view.state.range).toEqual(range(15_000, 25_000))
    view.setLength(40_000)
    expect(view.state.range).toEqual(range(24_500, 34_500))
    view.hold(90_000)
    view.show(range(80_500, 90_500))
    expect(view.state.range).toEqual(range(80_500, 90_500))
    // While held, the clip raised the end to 90,000 but the set length stayed 40,000. Letting go
    // brings that back, and the 10,000 ms view comes to rest against it.
    view.hold(0)
    expect(view.state.range).toEqual(range(30_000, 40_000))
  })

  // Each case states only what differs from this still wheel. In line mode a line counts as 16
  // pixels, so three make 48.
  const wheel = { deltaX: 0, deltaY: 0, deltaMode: 0, shiftKey: false, ctrlKey: false, metaKey: false }
  test.each([
    ['three lines with Shift', { deltaY: 3, deltaMode: 1, shiftKey: true }, true, { kind: 'pan', pixels: 48 }],
    ['the same over rows that scroll', { deltaY: 3, deltaMode: 1 }, true, null],
    ['the same where all rows are in view', { deltaY: 3, deltaMode: 1 }, false, { kind: 'pan', pixels: 48 }],
    ['sideways', { deltaX: -7, deltaY: 3 }, true, { kind: 'pan', pixels: -7 }],
    ['with Control', { deltaY: 5, ctrlKey: true }, true, { kind: 'zoom', pixels: 5 }],
    ['with Control and Shift', { deltaY: 5, ctrlKey: true, shiftKey: true }, true, { kind: 'pan', pixels: 5 }],
  ])('the wheel turned %s', (_, event, hasHiddenRows, move) => {
    // Null means that the wheel makes no move of the view, as when rows are hidden and can scroll
    // instead.
    expect(wheelMove({ ...wheel, ...event }, hasHiddenRows)).toEqual(move)
  })
})

describe('the ruler', () => {
  // Beyond the hour the steps double: 8192 hours is one hour doubled thirteen times.
  test.each([[60_000, 5000], [10_000, 1000], [2000, 250], [300, 50], [13 * 3_600_000, 3_600_000], [49 * 3_600_000, 7_200_000], [1e12, 8192 * 3_600_000]])('%i ms in view get a label every %i ms', (length, interval) => {
    expect(pickRulerInterval(length)).toBe(interval)
  })

  test('names where the view begins and the end, where there is room for them', () => {
    // The end at 61,200 gets no label, being only 1200 ms after the one at 60,000.
    expect(rulerTicks(0, 61_200, 61_200).markers).toEqual([0, 10_000, 20_000, 30_000, 40_000, 50_000, 60_000])
    // The view's start is named though it is no round time, and 5000 gives way to it because it
    // lies too near.
    expect(rulerTicks(3100, 61_200, 61_200).markers.slice(0, 3)).toEqual([3100, 10_000, 15_000])
  })

  test('writes times as finely as they lie', () => {
    // The interval sets the number of decimals. The last pair shows the carry: 59,996 rounds to
    // 60.00 seconds and must read as a full minute.
    const labels = [[65_250, 100], [65_250, 500], [65_250, 5000], [250, 250], [3_725_000, 60_000], [59_996, 50]] as const
    expect(labels.map(([ms, interval]) => formatRulerLabel(ms, interval))).toEqual(['1:05.25', '1:05.3', '1:05', '0:00.3', '1:02:05', '1:00.00'])
    // Rounding comes before the choice of form, so 59,970 is written as a minute and not as 60.0s.
    expect([65_250, 5250, 59_970].map(formatTimelineTime)).toEqual(['1:05.3', '5.3s', '1:00.0'])
  })
})

const document = openDocument(normalizeEditorState({
  clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 10_000, showSourceAudio: true }, { id: 'clip-2', startMs: 10_000, endMs: 20_000, sourceStartMs: 10_000 }],
  zoomRegions: [{ id: 'zoom-1', startMs: 12_000, endMs: 14_000 }],
  annotationRegions: [{ id: 'annotation-1', startMs: 0, endMs: 1000, trackIndex: 3 }, { id: 'annotation-2', startMs: 0, endMs: 1000 }],
  audioRegions: [{ id: 'audio-1', startMs: 0, endMs: 1000, audioPath: '/a/narration-1.wav', trackIndex: 1 }],
}))
const items = timelineItems(document, false)

test('marks go with their picture, and are gone for as long as it is cut out', () => {
  const view = new TimelineView()
  const cut = splitClip(splitClip(document, timelineMs(2000)).document, timelineMs(6000)).document
  // The second of the four pieces runs from 2000 to 6000. Without it later marks move 4000 ms
  // forward in time, from 10,000 to 6000, and the mark at 4000 has no place.
  const without = deleteClip(cut, cut.clipRegions[1].id).document
  // Marks are stored as moments of the source, looked up in the uncut clips, so cutting does not
  // alter them.
  for (const time of [1000, 4000, 10_000, 20_000]) view.addKeyframe(shownMomentAt(timelineMs(time), document.clipRegions))
  const shown = ({ clipRegions }: EditorDocument) => shownKeyframes(view.state.keyframes, clipRegions).map(({ time }) => time)
  // The last one is at the end, where the last picture stands.
  expect([document, without, cut].map(shown)).toEqual([[1000, 4000, 10_000, 19_999], [1000, 6000, 15_999], [1000, 4000, 10_000, 19_999]])
})

test('rows are those that hold something, numbered as they stand', () => {
  // Row ids keep the track index while labels count the rows present: the notes on track 3 become
  // Notes 2.
  const rows = trackRows(items, [{ id: 'mic', label: 'Source Mic', peaks: null, startDelayMs: 0, settingsOf: () => defaultSourceAudioTrackSettings }])
  expect(rows.map(({ rowId, label, count }) => `${rowId} ${label} ${count}`)).toEqual([
    'row-clip Video 2', 'row-source-audio-mic Source Mic 1', 'row-zoom Zoom 1', 'row-annotation-0 Notes 1 1', 'row-annotation-3 Notes 2 1', 'row-audio-1 Audio 1',
  ])
  expect(rows.filter(({ canMute }) => canMute).map(({ rowId }) => rowId)).toEqual(['row-zoom', 'row-audio-1'])
})

test('a block let go lands by its own rules, off the rows it goes back', () => {
  // Gives undefined when the move yields no result, so a refused drop can be told from a changed
  // document.
  const move = (id: string, grip: 'body' | 'start' | 'end', byMs: number, overRowId: string | null) =>
    moveBlock(document, 20_000, { item: items.find((item) => item.id === id)!, grip, byMs, overRowId })?.document
  // The zoom stays a zoom although it is let go over an audio row, and it stops at 20,000 with its
  // 2000 ms.
  expect(move('zoom-1', 'body', 99_000, 'row-audio-1')?.zoomRegions[0]).toMatchObject({ startMs: 18_000, endMs: 20_000 })
  expect(move('annotation-2', 'body', 500, 'row-annotation-3')?.annotationRegions[1]).toMatchObject({ startMs: 500, trackIndex: 3 })
  expect(move('zoom-1', 'body', 500, null)).toBeUndefined()
  // A clip's end sets its speed, and what lies on it goes along.
  const faster = move('clip-2', 'end', -5000, 'row-clip')!
  // Ten seconds squeezed into five give speed 2. The zoom began 2000 ms into the clip and now
  // begins 1000 ms into it, at 11,000.
  expect([faster.clipRegions[1].speed, faster.zoomRegions[0].startMs]).toEqual([2, 11_000])
})
