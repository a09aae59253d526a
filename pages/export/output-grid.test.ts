/*
 * Checks the arithmetic that turns trims and speed ranges into output frames. Fixed examples pin
 * down the kept spans, the speed pieces and the frames around a cut; a property test then runs
 * random cuts and speeds through the same chain, from computeSegments through splitBySpeed to
 * outputSlots. Trims and ranges go in as milliseconds, pieces come out in seconds.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { playedTimeline } from '../model/played-timeline'
import { computeSegments, outputDurationSec, outputFrameCount, outputSlots, splitBySpeed } from './output-grid'

// With one trim inside another, the inner end at 4 s must not pull the cursor back from 8 s, or 4
// to 10 would be kept.
test.each([
  { name: 'no trims', trims: [], kept: [[0, 10]] },
  { name: 'one trim', trims: [[2000, 4000]], kept: [[0, 2], [4, 10]] },
  { name: 'a trim inside another', trims: [[2000, 8000], [3000, 4000]], kept: [[0, 2], [8, 10]] },
  { name: 'a trim that begins behind the end', trims: [[12_000, 14_000]], kept: [[0, 10]] },
  { name: 'everything', trims: [[0, 10_000]], kept: [] },
])('kept spans: $name', ({ trims, kept }) => {
  const ranges = trims.map(([startMs, endMs]) => ({ startMs, endMs }))
  expect(computeSegments(10, ranges).map((span) => [span.startSec, span.endSec])).toEqual(kept)
})

test.each([
  { name: 'part of a millisecond longer than its player says', playerMs: 11_999.33, fileSec: 11.99933 },
  { name: 'longer, as its time stamps begin late', playerMs: 6022, fileSec: 6.8 },
])('what was cut off at the end stays out of a film whose file is $name', ({ playerMs, fileSec }) => {
  const { clipRegions } = normalizeEditorState({ clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 4000 }] })
  const { trimRegions } = playedTimeline(clipRegions, playerMs)
  // 4 s at 30 frames a second. If the trim ended at the player's 6022 ms, a file of 6.8 s would
  // keep another 0.778 s and give 144 frames.
  expect(outputFrameCount(splitBySpeed(computeSegments(fileSec, trimRegions)), 30)).toBe(120)
})

// The ranges are given in reverse to show that their start decides: 2 to 6 s goes to speed 2, and
// only 6 to 8 is left for 0.5.
test('overlapping speed ranges: the earlier one wins, the rest plays at its own speed', () => {
  const pieces = splitBySpeed([{ startSec: 0, endSec: 10 }], [
    { startMs: 4000, endMs: 8000, speed: 0.5 },
    { startMs: 2000, endMs: 6000, speed: 2 },
  ])
  expect(pieces.map((piece) => [piece.startSec, piece.endSec, piece.speed])).toEqual([
    [0, 2, 1], [2, 6, 2], [6, 8, 0.5], [8, 10, 1],
  ])
})

test('a picture that a cut was made at is the first one behind it, wherever within a millisecond it begins', () => {
  const shown = [24, 25, 30, 50, 60].flatMap((fps) => Array.from({ length: 120 }, (_, picture) => {
    const pictureSec = (picture + 1) / 60
    // Rounds up to whole milliseconds: a picture at 16.667 ms gets its cut at 17. Taking off 0.01
    // keeps one at exactly 50 ms from slipping to 51 by a rounding error.
    const cutSec = Math.ceil(pictureSec * 1000 - 0.01) / 1000
    const slots = [...outputSlots([{ startSec: 0, endSec: cutSec, speed: 1 }, { startSec: 10, endSec: 11, speed: 1 }], fps)]
    // Collects slots of the first piece that show the picture behind the cut, or whose piece end
    // would still let it in.
    return slots.filter(({ sourceSec, pieceEndSec }) => sourceSec < 10 && (sourceSec >= pictureSec - 1e-9 || pieceEndSec > pictureSec))
  }).flat())
  expect(shown).toEqual([])
})

test('however many cuts there are, the frames stay on one grid and show their own piece', () => {
  // Cuts may overlap and reach past the 60 s recording, as a start of 60,000 ms is allowed.
  const cuts = fc.array(fc.tuple(fc.integer({ min: 0, max: 60_000 }), fc.integer({ min: 1, max: 900 })), { maxLength: 60 })
  const speeds = fc.array(
    fc.tuple(fc.integer({ min: 0, max: 60_000 }), fc.integer({ min: 1, max: 9000 }), fc.constantFrom(0.25, 0.5, 1.5, 2, 24)),
    { maxLength: 5 },
  )
  fc.assert(
    fc.property(cuts, speeds, fc.constantFrom(24, 30, 60), (trims, ranges, fps) => {
      const pieces = splitBySpeed(
        computeSegments(60, trims.map(([startMs, length]) => ({ startMs, endMs: startMs + length }))),
        ranges.map(([startMs, length, speed]) => ({ startMs, endMs: startMs + length, speed })),
      )
      const slots = [...outputSlots(pieces, fps)]
      expect(slots.length).toBe(outputFrameCount(pieces, fps))
      // The grid may be off by one frame at most, however many pieces add up.
      expect(Math.abs(slots.length / fps - outputDurationSec(pieces))).toBeLessThanOrEqual(1 / fps + 1e-6)
      // One comparison for all: thousands of them would take longer than the frames.
      const misplaced = slots.filter(({ frame, sourceSec }, index) => frame !== index
        || !pieces.some((piece) => sourceSec >= piece.startSec && sourceSec < piece.endSec + 1e-4)
        || (index > 0 && sourceSec <= slots[index - 1]!.sourceSec - 1e-9))
      expect(misplaced).toEqual([])
    }),
    { numRuns: 200 },
  )
})
