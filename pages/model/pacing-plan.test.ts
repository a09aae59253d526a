/*
 * Tests the plan that fits a recording to a narration, first by exact clips for typical cases and
 * then by properties over generated narrations. The generated plan is turned into clip regions and
 * read back through mapClipSegments and timelineToSourceMs, so the checks concern what the film
 * would show and not only the plan's own numbers. It is also applied to a document twice, as
 * happens when a second voice follows the first.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { applyAutoPacePlan } from './auto-pace'
import { mapClipSegments, timelineToSourceMs } from './clip-map'
import { openDocument } from './editor-document'
import { normalizeEditorState } from './normalize-editor-state'
import { buildAutoPacePlan, type PacingAnchor } from './pacing-plan'
import { timelineMs } from './time'

const unedited = openDocument(normalizeEditorState({}))

const sec = (anchors: [atSec: number, spokenSec: number][]) => anchors.map(([at, spoken]) => ({ atMs: at * 1000, spokenMs: spoken * 1000 }))

// With 10 s of video and 20 s of voice the film has 20,400 ms to fill, 10,400 too many. Each
// millisecond at 0.1x gains 9, so the last 1156 ms are slowed and the rest plays at 1x up to 8844.
// With much idle time, 3x covers 31,200 of 60,000 ms, and the other 28,800 are cut around the idle
// middle at 25,000, from 10,600 to 39,400.
test.each([
  ['more video than voice', { video: 20, audio: 10 }, [[0, 10_417, 1.92, 0]]],
  ['more voice than video', { video: 10, audio: 20 }, [[0, 8844, 1, 0], [8844, 20_404, 0.1, 8844]]],
  ['much idle time', { video: 60, audio: 10, idles: [{ startMs: 10_000, endMs: 40_000 }] }, [[0, 3533, 3, 0], [3533, 10_400, 3, 39_400]]],
  ['a second line about nearly the same moment', { video: 20, audio: 15, anchors: sec([[5, 2], [5.5, 4], [12, 9]]) },
    [[0, 2000, 2.5, 0], [2000, 4000, 0.25, 5000], [4000, 9000, 1.3, 5500], [9000, 15_400, 1.25, 12_000]]],
  ['nearly as much voice as video', { video: 10, audio: 9.5 }, [[0, 10_000, 1, 0]]],
  ['a long introduction to the first step', { video: 10, audio: 12, anchors: sec([[0.4, 6]]) },
    [[0, 6000, 0.1, 0], [6000, 12_395, 1.47, 600]]],
])('%s', (_, { video, audio, anchors = [], idles = [] }: { video: number; audio: number; anchors?: PacingAnchor[]; idles?: { startMs: number; endMs: number }[] }, clips) => {
  const plan = buildAutoPacePlan({ anchors, sourceDurationMs: video * 1000, audioDurationMs: audio * 1000, idles })
  expect(plan.clips.map(({ startMs, endMs, speed, sourceStartMs }) => [startMs, endMs, speed, sourceStartMs])).toEqual(clips)
})

/**
 * The short range makes lines that crowd onto nearly the same moment common, and these are the
 * ones for which the film has to hold.
 */
const lines = fc.array(fc.record({ afterMs: fc.oneof(fc.nat(1000), fc.nat(20_000)), saidMs: fc.integer({ min: 1000, max: 15_000 }) }), { maxLength: 12 })
const idles = fc.array(fc.record({ startMs: fc.nat(100_000), lengthMs: fc.nat(40_000) }), { maxLength: 4 })
  .map((list) => list.map(({ startMs, lengthMs }) => ({ startMs, endMs: startMs + lengthMs })))

test('whatever is said, no footage comes twice, and each line finds its moment on the screen', () => {
  fc.assert(fc.property(lines, fc.nat(5000), fc.integer({ min: 500, max: 60_000 }), idles, (said, firstMs, restMs, idles) => {
    // Both times only grow, so the lines come in the order of the recording and the voice does not
    // go back.
    let atMs = 0
    let spokenMs = firstMs
    const anchors = said.map(({ afterMs, saidMs }) => {
      const anchor = { atMs: atMs += afterMs, spokenMs }
      spokenMs += saidMs
      return anchor
    })
    const sourceDurationMs = atMs + restMs
    const { clips, durationMs } = buildAutoPacePlan({ anchors, sourceDurationMs, audioDurationMs: spokenMs, idles })

    const regions = clips.map((clip, index) => ({ ...clip, id: `clip-${index}`, muted: false, showSourceAudio: false }))
    const segments = mapClipSegments(regions)
    expect([clips[0].startMs, clips.at(-1)?.endMs]).toEqual([0, durationMs])
    // Clips last whole milliseconds, and at 3x half a millisecond of rounding is already 1.5 ms of
    // footage, so the end can only be met closely.
    expect(Math.abs(segments[segments.length - 1].sourceEndMs - sourceDurationMs)).toBeLessThanOrEqual(5)
    for (const [index, segment] of segments.entries()) {
      const before = segments[index - 1]
      if (!before) continue
      expect(segment.timelineStartMs).toBe(before.timelineEndMs)
      // A jump forward is a cut and allowed. A step back would show footage twice.
      expect(segment.sourceStartMs).toBeGreaterThanOrEqual(before.sourceEndMs)
    }
    // The next voice is followed, too: what a plan leaves out is not taken for the user's cuts.
    const paced = applyAutoPacePlan(unedited, clips, sourceDurationMs)
    expect(paced.ok && applyAutoPacePlan(paced.document, clips, sourceDurationMs).ok).toBe(true)

    for (const { atMs, spokenMs } of anchors.filter(({ atMs }) => atMs >= 1)) {
      // Positive when the picture is ahead of the voice, negative when it is late.
      const aheadMs = timelineToSourceMs(timelineMs(spokenMs), regions) - atMs
      // Asks whether a clip of that speed had begun by the time the line is spoken and was still
      // running within the last beforeMs. The cap at durationMs covers a line spoken after the
      // film has ended.
      const playsAt = (speed: number, beforeMs: number) =>
        clips.some((clip) => clip.speed === speed && clip.startMs <= spokenMs && clip.endMs > Math.min(spokenMs, durationMs) - beforeMs)
      // Off only where even 3x left it late a moment ago, or even 0.1x is too fast.
      if (Math.abs(aheadMs) > 200) expect(playsAt(3, 1000) || (aheadMs > 0 && playsAt(0.1, 50))).toBe(true)
    }
  }))
})
