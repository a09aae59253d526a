/*
 * Checks how blocks on a timeline are listed, resized, dropped and written back to their regions.
 * Most tests read one shared document, whose regions are spaced so that some touch, some leave a
 * gap and some reach past the end. Resizing and dropping yield a span or null, while a change to a
 * region yields a document. The last test calls the two clamping functions directly, without a
 * document.
 */
import { describe, expect, test } from 'vitest'
import { openDocument } from './editor-document'
import { normalizeEditorState } from './normalize-editor-state'
import type { Span } from './region'
import { clampItemSpan, clampVisibleRange } from './span-rules'
import { timelineMs } from './time'
import { changeItemSpan, dropItem, resizeItem, timelineItems } from './timeline-items'

/**
 * Shorter than audio-1 and audio-3, which end at 90,000, so that the wider limit for sounds
 * reaching behind the end comes into play.
 */
const totalMs = 60_000
const region = (id: string, startMs: number, endMs: number, more: object = {}) => ({ id, startMs, endMs, ...more })
/**
 * The cases below depend on these numbers: zoom-2 and zoom-3 touch at 6000, and zoom-1 has free
 * room from 2000 to 5000.
 */
const document = openDocument(
  normalizeEditorState({
    clipRegions: [region('clip-1', 0, 10_000), region('clip-2', 10_000, 20_000, { speed: 1.5, effect: { preset: 'bw' } })],
    clipTransitions: [{ id: 't', atClipId: 'clip-2', kind: 'blur' }],
    zoomRegions: [region('zoom-1', 1000, 2000), region('zoom-2', 5000, 6000), region('zoom-3', 6000, 7000)],
    annotationRegions: [region('annotation-1', 0, 500, { content: ' A text of 25 characters! ' }), region('annotation-2', 0, 500, { trackIndex: 2 })],
    audioRegions: [region('audio-1', 0, 90_000, { audioPath: '/m/Theme.final.mp3' }), region('audio-2', 0, 500, { audioPath: 'n', isNarration: true, trackIndex: 1 }), region('audio-3', 20_000, 90_000, { trackIndex: 2 })],
  }),
)
const span = (startMs: number, endMs: number): Span => ({ startMs: timelineMs(startMs), endMs: timelineMs(endMs) })

test('every region has its block', () => {
  // An empty object accepts whatever block stands there, but the count and order must still match.
  // At speed 1.5 the 10,000 ms of clip-2 use up 15,000 ms of the recording, hence 25,000.
  expect(timelineItems(document, true)).toMatchObject([
    { id: 'zoom-1', rowId: 'row-zoom', span: span(1000, 2000), zoomMode: 'auto' }, {}, {},
    { id: 'clip-1', hasLook: false, sourceSpan: { startMs: 0, endMs: 10_000 } },
    { id: 'clip-2', hasLook: true, speedValue: 1.5, transitionIn: 'blur', sourceSpan: { startMs: 10_000, endMs: 25_000 } },
    { label: 'A text of 25 characters!', rowId: 'row-annotation-0' }, { label: 'Empty text', rowId: 'row-annotation-2' },
    { label: 'Theme.final', muted: false }, { label: 'Narration', muted: true, rowId: 'row-audio-1' }, {},
  ])
})

describe('a resized block', () => {
  // The pairs are the proposed span, then the expected one. For audio-3 the limit is 129,900
  // instead of 60,000, so drawing its start leaves the end at 90,000.
  test.each([
    ['has a shortest length', 'zoom-1', [1000, 1040], [1000, 1100]],
    ['stops at its neighbour', 'zoom-1', [1000, 5500], [1000, 5000]],
    ['may touch its neighbour', 'zoom-2', [2000, 6000], [2000, 6000]],
    ['stops at the end of the timeline', 'zoom-3', [6000, 87_000], [6000, totalMs]],
    ['stops at its start', 'zoom-1', [-500, 2000], [0, 2000]],
    ['as a clip takes the timeline along', 'clip-2', [10_000, 67_000], [10_000, 67_000]],
    ['as a sound that reaches behind the end can end with the timeline', 'audio-3', [20_000, 60_000], [20_000, totalMs]],
    ['keeps that end when its start is drawn', 'audio-3', [25_000, 90_000], [25_000, 90_000]],
  ] as const)('%s', (_, id, [start, end], [from, to]) => {
    expect(resizeItem(document, totalMs, id, span(start, end))).toEqual(span(from, to))
  })

  test('keeps its span where no room is left', () => {
    // The 50 ms grow to the shortest length, 6000 to 6100, which lies wholly within zoom-3;
    // trimming finds no edge to pull back.
    expect(resizeItem(document, totalMs, 'zoom-2', span(6000, 6050))).toBeNull()
  })
})

describe('a dropped block', () => {
  // The length comes from the block, not from the proposal: zoom-1 stays 1000 long though 3000
  // were proposed. For audio-3 the latest start is 129,900 - 70,000 = 59,900, leaving 100 ms on
  // the timeline.
  test.each([
    ['keeps its length and its row', 'zoom-1', [3000, 6000], 'row-audio-0', [3000, 4000], 'row-zoom'],
    ['goes as near as its own gap allows', 'zoom-1', [5500, 6500], 'row-zoom', [4000, 5000], 'row-zoom'],
    ['slides back behind the one before it', 'zoom-3', [500, 1500], 'row-zoom', [6000, 7000], 'row-zoom'],
    ['as a clip may go past the end', 'clip-2', [67_000, 77_000], 'row-clip', [67_000, 77_000], 'row-clip'],
    ['as a sound that reaches behind the end moves as far as the hand', 'audio-3', [15_000, 85_000], 'row-audio-2', [15_000, 85_000], 'row-audio-2'],
    ['and back again', 'audio-3', [25_000, 95_000], 'row-audio-2', [25_000, 95_000], 'row-audio-2'],
    ['but begins on the timeline', 'audio-3', [70_000, 140_000], 'row-audio-2', [59_900, 129_900], 'row-audio-2'],
  ] as const)('%s', (_, id, [start, end], row, [from, to], lands) => {
    expect(dropItem(document, totalMs, id, span(start, end), row)).toEqual({ span: span(from, to), rowId: lands })
  })

  test('goes back when another track has no room for it', () => {
    // audio-1 fills that row from 0 to 90,000, so the fitted span still overlaps it.
    expect(dropItem(document, totalMs, 'audio-2', span(200, 700), 'row-audio-0')).toBeNull()
  })

  test('reaches its region with its track', () => {
    const moved = changeItemSpan(document, 'annotation-1', span(1000, 2000), 'row-annotation-4').document
    expect(moved.annotationRegions[0]).toMatchObject({ startMs: 1000, endMs: 2000, trackIndex: 4 })
    // An unknown id must give back the very same object, not an equal copy.
    expect(changeItemSpan(document, 'zoom-9', span(0, 1)).document).toBe(document)
  })
})

test('blocks and view stay inside the timeline', () => {
  expect(clampItemSpan(span(-50, 20), 1000, 100)).toEqual(span(0, 100))
  expect(clampItemSpan(span(950, 1200), 1000, 100)).toEqual(span(750, 1000))
  expect(clampItemSpan(span(-5, -5), 0, 100)).toEqual(span(0, 100))
  // Only 100 ms would remain after 900, so the view widens to 300 and moves back to 700.
  expect(clampVisibleRange(span(900, 5000), 1000, 300)).toEqual(span(700, 1000))
})
