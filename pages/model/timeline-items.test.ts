import { describe, expect, test } from 'vitest'
import { openDocument } from './editor-document'
import { normalizeEditorState } from './normalize-editor-state'
import type { TimelineSpan } from './span-rules'
import { clampItemSpan, clampVisibleRange, minItemDurationMs, resolveDropSpan, resolveResizeSpan } from './span-rules'
import { combinedMs } from './time'
import { changeItemSpan, getResolvedDropRowId, hasOverlap, regionSpans, timelineItems } from './timeline-items'

const totalMs = 63_000
const leadInMs = 3000
const region = (id: string, startMs: number, endMs: number, more: object = {}) => ({ id, startMs, endMs, ...more })
const document = openDocument(
  normalizeEditorState({
    clipRegions: [region('clip-1', 0, 10_000), region('clip-2', 10_000, 20_000, { speed: 1.5, effect: { preset: 'bw' } })],
    clipTransitions: [{ id: 't', atClipId: 'clip-2', kind: 'blur' }],
    zoomRegions: [region('zoom-1', 1000, 2000), region('zoom-2', 5000, 6000), region('zoom-3', 6000, 7000)],
    annotationRegions: [region('annotation-1', 0, 500, { content: ' A text of 25 characters! ' }), region('annotation-2', 0, 500, { trackIndex: 2 })],
    audioRegions: [region('audio-1', 0, 90_000, { audioPath: '/m/Theme.final.mp3' }), region('audio-2', 0, 500, { audioPath: 'n', isNarration: true, trackIndex: 1 })],
  }),
)
const items = timelineItems(document, leadInMs, true)
const rules = {
  totalMs, minItemDurationMs, allRegionSpans: regionSpans(items),
  hasOverlap: (span: TimelineSpan, id: string, rowId?: string) => hasOverlap(document, leadInMs, span, id, rowId),
}
const span = (start: number, end: number): TimelineSpan => ({ start: combinedMs(start), end: combinedMs(end) })
const resize = (id: string, start: number, end: number) => resolveResizeSpan(id, span(start, end), rules)
const drop = (id: string, start: number, end: number, row: string) => resolveDropSpan(id, span(start, end), row, rules, (dragged, over) => getResolvedDropRowId(items, dragged, over))

test('every region has its block, behind the intro', () => {
  expect(items).toMatchObject([
    { id: 'zoom-1', rowId: 'row-zoom', span: span(4000, 5000), zoomMode: 'auto' }, {}, {},
    { id: 'clip-1', hasLook: false, sourceSpan: { startMs: 0, endMs: 10_000 } },
    { id: 'clip-2', hasLook: true, speedValue: 1.5, transitionIn: 'blur', sourceSpan: { startMs: 10_000, endMs: 25_000 } },
    { label: 'A text of 25 charact...', rowId: 'row-annotation-0' }, { label: 'Empty text', rowId: 'row-annotation-2' },
    { label: 'Theme.final', muted: false }, { label: 'Narration', muted: true, rowId: 'row-audio-1' },
  ])
})

describe('a resized block', () => {
  test.each([
    ['has a shortest length', 'zoom-1', [4000, 4040], [4000, 4100]],
    ['stops at its neighbour', 'zoom-1', [4000, 8500], [4000, 8000]],
    ['may touch its neighbour', 'zoom-2', [5000, 9000], [5000, 9000]],
    ['stops at the end of the timeline', 'zoom-3', [9000, 90_000], [9000, totalMs]],
    ['stops at its start', 'zoom-1', [-500, 5000], [0, 5000]],
    ['as a clip takes the timeline along', 'clip-2', [13_000, 70_000], [13_000, 70_000]],
  ] as const)('%s', (_, id, [start, end], [from, to]) => {
    expect(resize(id, start, end)).toEqual(span(from, to))
  })

  test('keeps its span where no room is left', () => {
    expect(resize('zoom-2', 9000, 9050)).toBeNull()
  })
})

describe('a dropped block', () => {
  test.each([
    ['keeps its length and its row', 'zoom-1', [6000, 9000], 'row-audio-0', [6000, 7000], 'row-zoom'],
    ['goes as near as its own gap allows', 'zoom-1', [8500, 9500], 'row-zoom', [7000, 8000], 'row-zoom'],
    ['slides back behind the one before it', 'zoom-3', [3500, 4500], 'row-zoom', [9000, 10_000], 'row-zoom'],
    ['as a clip may go past the end', 'clip-2', [70_000, 80_000], 'row-clip', [70_000, 80_000], 'row-clip'],
  ] as const)('%s', (_, id, [start, end], row, [from, to], lands) => {
    expect(drop(id, start, end, row)).toEqual({ span: span(from, to), rowId: lands })
  })

  test('goes back when another track has no room for it', () => {
    expect(drop('audio-2', 3200, 3700, 'row-audio-0')).toBeNull()
  })

  test('reaches its region with its track, and a sound keeps what runs on behind the end', () => {
    const frame = { leadInMs, totalMs }
    const moved = changeItemSpan(document, frame, 'annotation-1', span(4000, 5000), 'row-annotation-4').document
    expect(moved.annotationRegions[0]).toMatchObject({ startMs: 1000, endMs: 2000, trackIndex: 4 })
    expect(changeItemSpan(document, frame, 'audio-1', span(3000, totalMs)).document).toBe(document)
    expect(changeItemSpan(document, frame, 'zoom-9', span(0, 1)).document).toBe(document)
  })
})

test('blocks and view stay inside the timeline', () => {
  expect(clampItemSpan(span(-50, 20), 1000, 100)).toEqual(span(0, 100))
  expect(clampItemSpan(span(950, 1200), 1000, 100)).toEqual(span(750, 1000))
  expect(clampItemSpan(span(-5, -5), 0, 100)).toEqual(span(0, 100))
  expect(clampVisibleRange(span(900, 5000), 1000, 300)).toEqual(span(700, 1000))
})
