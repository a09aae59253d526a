/*
 * Checks the way from recorded cursor samples to suggested zooms, and the two steps beneath it:
 * naming the kind of a click and cleaning the samples. Small helpers build samples from a time and
 * a place, and `suggest` runs them on a timeline of 60 seconds unless told otherwise. The later
 * tests call the interaction functions directly, where kinds and cursor shapes can be seen.
 */
import { describe, expect, test } from 'vitest'
import type { ClipRegion } from './clip'
import type { CursorInteraction, CursorTelemetrySample } from './cursor'
import { buildInteractionCandidates, normalizeCursorTelemetry } from './cursor-interactions'
import { sourceMs, timelineMs } from './time'
import { suggestZoomsFromTelemetry } from './zoom-suggestions'

const at = (timeMs: number, cx: number, cy: number, interactionType: CursorInteraction = 'move'): CursorTelemetrySample => ({
  timeMs: sourceMs(timeMs), cx, cy, interactionType,
})

/** A cursor that never rests, with clicks in between. */
const clicksAt = (...times: (number | [number, CursorInteraction])[]) =>
  times.flatMap((time, index) => {
    // Each click lies 0.1 further right than the one before, so a focus tells which click it came
    // from.
    const [timeMs, type] = Array.isArray(time) ? time : [time, 'click' as const]
    return [at(timeMs, 0.1 * (index + 1), 0.5, type)]
  })

const suggest = (samples: readonly CursorTelemetrySample[], more = {}) =>
  suggestZoomsFromTelemetry({ cursorTelemetry: samples, totalMs: 60_000, ...more })
const spans = (result: ReturnType<typeof suggest>) => result.suggestions.map(({ startMs, endMs }) => [startMs, endMs])

describe('suggested zooms', () => {
  test.each([
    [[10_000], [[9500, 10_500]]],
    [[1000, 3000, 5400, 8000], [[500, 5900], [7500, 8500]]],
    [[200], [[0, 700]]],
    [[59_800], [[59_300, 60_000]]],
  ])('clicks at %j give %j', (times, expected) => {
    // Zooms reach 500 ms around their clicks, held within the timeline. In the second case the
    // gaps of 2000 and 2400 ms join three clicks into 500 to 5900, while 8000 comes 2600 ms later,
    // beyond the limit of 2500, and gets its own.
    expect(spans(suggest(clicksAt(...times)))).toEqual(expected)
  })

  test('look at the strongest click of a group, and keep off zooms that are there', () => {
    const clicks = clicksAt(10_000, [11_000, 'double-click'])
    expect(suggest(clicks).suggestions[0].focus).toEqual({ cx: 0.2, cy: 0.5 })
    const behind = (startMs: number) => ({ reservedSpans: [{ startMs: timelineMs(startMs), endMs: timelineMs(20_000) }] })
    // The group covers 9500 to 11500. A reserved span that starts at its end only touches it; one
    // millisecond earlier they overlap, and the whole zoom is dropped rather than shortened.
    expect(spans(suggest(clicks, behind(11_500)))).toEqual([[9500, 11_500]])
    expect(suggest(clicks, behind(11_499))).toEqual({ status: 'no-slots', suggestions: [] })
  })

  test('go where the clips show the click, and to no click that was cut out', () => {
    const clip = { id: 'a', muted: false, showSourceAudio: false, speed: 2, startMs: timelineMs(0), endMs: timelineMs(5000), sourceStartMs: sourceMs(20_000) } satisfies ClipRegion
    // The clip starts at 20000 in the recording and runs at double speed, so the click at 24000
    // shows at (24000 - 20000) / 2 = 2000 on the timeline. The click at 10000 lies before the
    // clip.
    expect(spans(suggest(clicksAt(10_000, 24_000), { clips: [clip], totalMs: 5000 }))).toEqual([[1500, 2500]])
  })

  test('look at places within the shown part of the picture, and at no click outside it', () => {
    const crop = { x: 0, y: 0.25, width: 0.25, height: 0.5 }
    const { suggestions } = suggest(clicksAt(10_000, 20_000, 30_000), { crop })
    // The clicks lie at 0.1, 0.2 and 0.3 of the full width. Divided by the crop's 0.25 they become
    // 0.4, 0.8 and 1.2, and the last is outside.
    expect(suggestions.map(({ focus }) => focus)).toEqual([{ cx: 0.4, cy: 0.5 }, { cx: 0.8, cy: 0.5 }])
  })

  test('say why there are none', () => {
    expect(suggest([], {}).status).toBe('no-telemetry')
    expect(suggest([at(5, 0, 0)]).status).toBe('no-telemetry')
    // The sample without a usable place is dropped, and one lone movement is too little to go by.
    expect(suggest([at(5, NaN, 0), at(6, 0, 0)]).status).toBe('no-telemetry')
    expect(suggest([at(0, 0.5, 0.5), at(1500, 0.5, 0.5)]).status).toBe('no-interactions')
    // The length is looked at before the samples, so a click does not change the answer.
    expect(suggest(clicksAt(5), { totalMs: 0 }).status).toBe('no-slots')
  })
})

test.each([
  ['double-click-like', [at(0, 0.5, 0.5, 'double-click')]],
  ['text-selection', [at(0, 0.5, 0.5, 'click'), at(400, 0.6, 0.5, 'mouseup')]],
  ['text-field-click', [at(0, 0.5, 0.5, 'click'), at(30, 0.5, 0.5, 'mouseup'), ...[500, 1000, 1500].map((time) => at(time, 0.51, 0.5))]],
  ['text-field-click', [at(0, 0.5, 0.5, 'click'), at(500, 0.9, 0.5), at(1000, 0.1, 0.9)]],
  ['dropdown-open', [at(0, 0.5, 0.5, 'click'), ...[500, 1000, 1500].map((time) => at(time, 0.5, 0.5 + time / 10_000))]],
  ['text-selection', [at(0, 0.5, 0.5, 'click'), ...[500, 1000, 1500].map((time) => at(time, 0.5 + time / 10_000, 0.5))]],
  ['click-like', [at(0, 0.5, 0.5, 'click'), ...[500, 1000, 1500].map((time) => at(time, 0.5 - time / 10_000, 0.5 - time / 10_000))]],
])('a click is a %s', (kind, samples) => {
  // The samples after the click decide: a drift straight down reads as a dropdown, one straight to
  // the right as a selection, and a slant up and to the left as a plain click.
  expect(buildInteractionCandidates(samples)[0].kind).toBe(kind)
})

describe('cleaned telemetry', () => {
  const shapes = (samples: readonly CursorTelemetrySample[]) => normalizeCursorTelemetry(samples, 60_000).map(({ timeMs, cursorType }) => [timeMs, cursorType])

  test('is ordered, held in range and leaves what was recorded alone', () => {
    // Frozen, so that sorting the given list in place would throw.
    const recorded = Object.freeze([at(70_000, 2, -1), at(10, 0.2, 0.2), at(NaN, 0, 0)])
    expect(normalizeCursorTelemetry(recorded, 60_000)).toMatchObject([{ timeMs: 10, cx: 0.2 }, { timeMs: 60_000, cx: 1, cy: 0 }])
  })

  test('has a text cursor around selections, but for shapes that were recorded', () => {
    const selection = [at(4850, 0, 0.9), at(4860, 0.4, 0.5), at(5000, 0.5, 0.5, 'click'), at(5400, 0.6, 0.5, 'mouseup'), { ...at(6200, 0.9, 0.1), cursorType: 'pointer' as const }, at(6201, 0.1, 0.9)]
    // The sample 150 ms before the click gets no shape, the one 140 ms before it does. The
    // recorded pointer at 6200 wins over the text cursor.
    expect(shapes(selection)).toEqual([[4850, undefined], [4860, 'text'], [5000, 'text'], [5400, 'text'], [6200, 'pointer'], [6201, undefined]])
  })

  test('has a closed hand while something is dragged', () => {
    const later = [600, 900, 1200].map((time) => at(5000 + time, 0.3, 0.3))
    const drag = [at(5000, 0.5, 0.5, 'click'), at(5150, 0.5, 0.6), at(5300, 0.5, 0.7, 'mouseup'), ...later]
    // Only the samples from press to release are compared; the later ones merely let the cursor
    // rest elsewhere.
    expect(shapes(drag).slice(0, 3).map(([, shape]) => shape)).toEqual(['closed-hand', 'closed-hand', 'closed-hand'])
  })

  test('has a text cursor where it rested long enough to type', () => {
    const rest = [at(0, 0.1, 0.1), ...[1000, 1750, 2500].map((time) => at(time, 0.5, 0.5)), at(3000, 0.9, 0.9)]
    // The rest lasts from 1000 to 2500: its middle is the time of the candidate, and its length
    // the strength.
    expect(buildInteractionCandidates(rest)).toMatchObject([{ kind: 'text-focus-like', source: 'heuristic', centerTimeMs: 1750, strength: 1500 }])
    // The text cursor begins at the middle of the rest, so the sample at 1000 has none yet.
    expect(shapes(rest).map(([, shape]) => shape)).toEqual([undefined, undefined, 'text', 'text', undefined])
  })
})
