/*
 * Checks how a document's clips, trims and zooms are fitted to the recording's length, and how
 * clip speeds are rounded. The fitting tests build a document from a few fields, fit it with a
 * tracking value and compare start and end pairs. Where fitting is repeated, the tracking returned
 * by one call goes into the next, since it carries whether the single clip may still grow.
 */
import { expect, test } from 'vitest'
import { setClipSpeed } from './clip-edits'
import { roundClipSpeed } from './clip-list'
import { fitToRecording, trackingOf } from './clip-tracks'
import { openDocument } from './editor-document'
import { frozen } from './frozen'
import { normalizeEditorState } from './normalize-editor-state'
import { timelineMs } from './time'

const documentWith = (fields: object) => frozen(openDocument(normalizeEditorState(fields)))
const spans = (regions: readonly { startMs: number; endMs: number }[]) => regions.map(({ startMs, endMs }) => [startMs, endMs])

test('an opened project gets a clip for each stretch that its trims keep, also with one trim inside another', () => {
  const trimRegions = [[2000, 6000], [3000, 4000], [8000, 9000]].map(([startMs, endMs], index) => ({ id: `${index}`, startMs, endMs }))
  const document = documentWith({ trimRegions, speedRegions: [{ id: 's', startMs: 0, endMs: 100 }] })
  // Tracking of an empty clip list counts as not initialised, which is what lets the trims become
  // clips. The trim ending at 4000 must not pull the covered end back from 6000, or a clip from
  // 4000 to 8000 would appear.
  const fitted = fitToRecording(document, trackingOf(document.clipRegions), 10_000)
  expect(fitted.document.clipRegions.map(({ id }) => id)).toEqual(['clip-1', 'clip-2', 'clip-3'])
  expect(spans(fitted.document.clipRegions)).toEqual([[0, 2000], [6000, 8000], [9000, 10_000]])
  expect(spans(fitted.document.trimRegions)).toEqual([[2000, 6000], [8000, 9000]])
  expect(fitted.document.speedRegions).toEqual([])
  // `toBe` asks for the same object: a second run with nothing to change must not yield a new
  // document.
  expect(fitToRecording(fitted.document, fitted.tracking, 10_000).document).toBe(fitted.document)
})

test('a new recording keeps one clip as long as itself, until the clip is edited', () => {
  const empty = documentWith({})
  const first = fitToRecording(empty, trackingOf([]), 4000)
  const grown = fitToRecording(first.document, first.tracking, 5000)
  expect(spans(grown.document.clipRegions)).toEqual([[0, 5000]])
  // A shorter length, 4500 after 5000, never shrinks the clip.
  expect(fitToRecording(grown.document, grown.tracking, 4500).document).toBe(grown.document)
  // The end of 3000 no longer matches the tracked 5000, so the clip counts as edited and stops
  // growing.
  const edited = { ...grown.document, clipRegions: [{ ...grown.document.clipRegions[0], endMs: timelineMs(3000) }] }
  expect(spans(fitToRecording(edited, grown.tracking, 6000).document.clipRegions)).toEqual([[0, 3000]])
})

test('regions stay on a timeline that has become shorter, zooms without running into each other; sounds wait behind its end', () => {
  const regions = [[8000, 8500], [500, 700], [8600, 9000]].map(([startMs, endMs], index) => ({ id: `${index}`, startMs, endMs }))
  const document = documentWith({ clipRegions: [{ id: 'c', startMs: 0, endMs: 1000 }], zoomRegions: regions, audioRegions: regions })
  // In time order, 500 to 700 stays, 8000 to 8500 is moved to 900 to 1000, and the last zoom is
  // dropped because that place is taken.
  const fitted = fitToRecording(document, trackingOf(document.clipRegions), 9000).document
  expect([spans(fitted.zoomRegions), spans(fitted.audioRegions)]).toEqual([[[500, 700], [900, 1000]], spans(regions)])
})

test('zooms that a fast clip makes short do not run into each other', () => {
  const zoomRegions = [{ id: 'a', startMs: 0, endMs: 500 }, { id: 'b', startMs: 500, endMs: 1000 }]
  const document = documentWith({ clipRegions: [{ id: 'c', startMs: 0, endMs: 10_000 }], zoomRegions })
  // At speed 10 each zoom of 500 ms shrinks to 50 ms. Both lie inside the timeline, so fitting
  // must leave them that short.
  const fast = setClipSpeed(document, 'c', 10).document
  expect(spans(fitToRecording(fast, trackingOf(fast.clipRegions), 10_000).document.zoomRegions)).toEqual([[0, 50], [50, 100]])
})

// Values go to the nearest 0.05, halves upwards: 0.125 is 2.5 steps and becomes 0.15. The last row
// guards against floating-point residue, as `toBe` is exact.
test.each([[0.12, 0.1], [0.125, 0.15], [2.34, 2.35], [45, 30], [NaN, 1], [1.15, 1.15]])('a speed of %d is offered as %d', (wanted, offered) => {
  expect(roundClipSpeed(wanted)).toBe(offered)
})
