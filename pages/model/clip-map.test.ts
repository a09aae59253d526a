/*
 * Checks the maps between timeline and recording against a slow reference that plays random clips
 * millisecond by millisecond. Fixed examples then pin down what is easy to get wrong: an empty
 * list, a time on a cut or in a gap, regions that touch a cut, and how large a jump makes a cut.
 * The reference sorts and rounds for itself but shares `clipSpeed` with the code under test, so a
 * wrong speed there would not show up in the comparison.
 */
import fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { soundClips } from './arbitraries'
import type { ClipRegion } from './clip'
import { clipSpeed } from './clip'
import { cutClipIds, mapClipSegments, regionsToSource, sourceToTimelineMs, timelineEndMs, timelineToSourceMs } from './clip-map'
import { sourceMs, timelineMs } from './time'

const clip = (id: string, startMs: number, endMs: number, more: Partial<ClipRegion> = {}): ClipRegion => ({
  id, startMs: timelineMs(startMs), endMs: timelineMs(endMs), speed: 1, muted: false, showSourceAudio: false, ...more,
})

/** Clips in any order and state: overlapping, nested, without source starts. */
const anyClips = fc.array(
  fc.record({
    startMs: fc.nat(4000), lengthMs: fc.integer({ min: 1, max: 2000 }), sourceStartMs: fc.option(fc.nat(8000), { nil: undefined }),
    speed: fc.constantFrom(1, 2, 0.5, 0.35, 2.35, 7.5, 0, NaN),
  }).map(({ startMs, lengthMs, speed, sourceStartMs: source }) => clip('c', startMs, startMs + lengthMs, { speed, sourceStartMs: source as never })),
  { minLength: 1, maxLength: 6 },
)

/**
 * The slow way: plays the clips one after the other, noting for every millisecond of the asked clock what the other
 * shows. Where two clips answer, the first one played does; between clips the nearest edge does.
 */
function walk(clips: readonly ClipRegion[], from: 'timeline' | 'source') {
  const shown = new Map<number, number>()
  const edges: [at: number, answer: number][] = []
  let timeline = 0
  let source = 0
  for (const next of [...clips].sort((a, b) => a.startMs - b.startMs)) {
    // A gap uses up recording at normal speed: after a clip from 0 to 1000, one at 1200 without a
    // source start begins at 1200 in the recording.
    if (next.startMs > timeline) source += next.startMs - timeline
    // An overlapped clip waits for the one before to end, and its hidden head uses up no footage:
    // after 0 to 1000, a clip from 500 to 1500 plays from 1000 to 1500.
    timeline = Math.max(timeline, next.startMs)
    source = next.sourceStartMs ?? source
    // A clip nested in an earlier one ends where it starts, with length 0, instead of running
    // backwards.
    const end = Math.max(timeline, next.endMs)
    const length = (end - timeline) * clipSpeed(next)
    const [asked, answered] = from === 'timeline' ? [timeline, source] : [source, timeline]
    const [askedEnd, answeredEnd] = from === 'timeline' ? [end, source + length] : [source + length, end]
    const first = Math.round(asked)
    for (let at = first; at <= Math.round(askedEnd); at++) {
      const passed = at - first
      // Counts from the rounded start, so the answer is rounded once more below. At speed 2 from
      // 1000 on both clocks, timeline 1500 gives 1000 + 500 * 2 = 2000, and source 2000 gives 1000
      // + 1000 / 2 = 1500.
      const answer = Math.round(answered) + (from === 'timeline' ? passed * clipSpeed(next) : passed / clipSpeed(next))
      if (!shown.has(at)) shown.set(at, Math.round(answer))
    }
    edges.push([first, Math.round(answered)], [Math.round(askedEnd), Math.round(answeredEnd)])
    // Both clocks go on unrounded, since 333 ms at speed 0.35 is 116.55 ms of footage and rounding
    // at each clip would add up.
    timeline = end
    source += length
  }
  return (at: number) => {
    if (shown.has(at)) return shown.get(at)
    const nearest = Math.min(...edges.map(([time]) => Math.abs(time - at)))
    // `find` takes the edge noted first, which settles a tie: 2500 lies 500 from both 2000 and
    // 3000, and the edge at 2000 answers.
    return edges.find(([time]) => Math.abs(time - at) === nearest)?.[1]
  }
}

describe('the time maps', () => {
  test.each([['sound', soundClips(300)], ['any', anyClips]])(
    'equal a walk through the clips, millisecond by millisecond (%s lists)',
    (_, lists) => {
      fc.assert(
        fc.property(lists, fc.array(fc.nat(12_000), { minLength: 20 }), (clips, times) => {
          const toSource = walk(clips, 'timeline')
          const toTimeline = walk(clips, 'source')
          const segments = mapClipSegments(clips)
          // Random times seldom hit an edge, where rounding and the choice between two clips
          // matter, so each edge is asked for along with its two neighbours.
          const edges = segments.flatMap((s) => [s.timelineStartMs, s.timelineEndMs, s.sourceStartMs, s.sourceEndMs]).flatMap((at) => [at - 1, at, at + 1])
          for (const at of [...times, ...edges]) {
            expect(timelineToSourceMs(timelineMs(at), clips)).toBe(toSource(at))
            expect(sourceToTimelineMs(sourceMs(at), clips)).toBe(toTimeline(at))
          }
        }),
        { numRuns: 60 },
      )
    },
  )

  // The given duration counts just for an empty list: with clips, the end is that of the last one,
  // 900 and not 4000.
  test('without clips the recording plays as it is', () => {
    expect(timelineToSourceMs(timelineMs(12.4), [])).toBe(12)
    expect(timelineEndMs([], 4000.4)).toBe(4000)
    expect(timelineEndMs([clip('a', 0, 500), clip('b', 600, 900)], 4000)).toBe(900)
  })

  test('the clip that ends answers at a cut, and the earlier edge in the middle of a gap', () => {
    const joined = [clip('a', 0, 1000), clip('b', 1000, 2000, { speed: 2 })]
    expect([1000, 1500].map((at) => timelineToSourceMs(timelineMs(at), joined))).toEqual([1000, 2000])
    expect(sourceToTimelineMs(sourceMs(2000), joined)).toBe(1500)
    expect(timelineToSourceMs(timelineMs(2500), [clip('a', 1000, 2000), clip('b', 3000, 4000)])).toBe(2000)
  })
})

// Mapping the two times one by one would not do: 1000 on its own belongs to the clip that ends, so
// `after` would run from 1000 to 5500 and cover footage that is not shown.
test('a region that ends or starts at a cut keeps to its own side of it', () => {
  const clips = [clip('a', 0, 1000), clip('b', 1000, 2000, { sourceStartMs: sourceMs(5000) })]
  const before = { id: 'before', startMs: timelineMs(500), endMs: timelineMs(1000) }
  const after = { id: 'after', startMs: timelineMs(1000), endMs: timelineMs(1500) }
  expect(regionsToSource([before, after], clips)).toEqual([
    { id: 'before', startMs: 500, endMs: 1000 },
    { id: 'after', startMs: 5000, endMs: 5500 },
  ])
})

// By nearest edges, 1100 would become 1000 and 2900 would become 5000, a region over 4000 ms of
// footage that neither clip shows.
test('a region in the empty room between two clips covers nothing of them', () => {
  const clips = [clip('a', 0, 1000), clip('b', 3000, 4000, { sourceStartMs: sourceMs(5000) })]
  expect(regionsToSource([{ id: 'waiting', startMs: timelineMs(1100), endMs: timelineMs(2900) }], clips)).toEqual([])
})

test('only boundaries that jump by more than 50 ms are cuts', () => {
  // The first clip's footage ends at 1000, so 1050 is a jump of exactly 50 and 1051 one of 51. A
  // jump back counts as well (949), and so does a gap on the timeline over footage that runs on.
  // The first clip is listed in each case, cut or not.
  const second = (gapMs: number, sourceStart: number) => [clip('a', 0, 1000), clip('b', 1000 + gapMs, 2000, { sourceStartMs: sourceMs(sourceStart) })]
  expect(cutClipIds(second(0, 1050))).toEqual(['a'])
  expect(cutClipIds(second(0, 1051))).toEqual(['a', 'b'])
  expect(cutClipIds(second(0, 949))).toEqual(['a', 'b'])
  expect(cutClipIds(second(51, 1000))).toEqual(['a', 'b'])
  expect(cutClipIds([])).toEqual([])
})
