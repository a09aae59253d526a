import type { ClipRegion, ClipSegment } from './clip'
import { clipSpeed } from './clip'
import type { EdgeRounding, Region, Span } from './region'
import { sortByStart, spansOverlap, toNearest } from './region'
import type { SourceMs, TimelineMs } from './time'

/** Lists of clips are never written to, and every shown frame asks about the same one. */
function onceForEachList<Answer extends object>(workOut: (clips: readonly ClipRegion[]) => Answer): (clips: readonly ClipRegion[]) => Answer {
  const known = new WeakMap<readonly ClipRegion[], Answer>()
  return (clips) => {
    let answer = known.get(clips)
    if (!answer) known.set(clips, (answer = workOut(clips)))
    return answer
  }
}

/**
 * Works out where each clip lies on both clocks, in timeline order. A clip that overlaps the one before is pushed behind
 * it. One without a source start goes on where the one before ended, a gap between them counting as recording at speed 1.
 */
export const mapClipSegments = onceForEachList((clips): readonly ClipSegment[] => {
  let timelineEnd = 0
  let sourceEnd = 0
  return sortByStart(clips).map((clip) => {
    const timelineStart = Math.max(clip.startMs, timelineEnd)
    const sourceStart = clip.sourceStartMs ?? sourceEnd + (timelineStart - timelineEnd)
    timelineEnd = Math.max(timelineStart, clip.endMs)
    sourceEnd = sourceStart + (timelineEnd - timelineStart) * clipSpeed(clip)
    return {
      clip,
      timelineStartMs: Math.round(timelineStart) as TimelineMs,
      timelineEndMs: Math.round(timelineEnd) as TimelineMs,
      sourceStartMs: Math.round(sourceStart) as SourceMs,
      sourceEndMs: Math.round(sourceEnd) as SourceMs,
    }
  })
})

/** One clip as both clocks see it: `from` the clock that is asked, `to` the one that answers. */
interface Stretch<From extends number, To extends number> {
  readonly from: Span<From>
  readonly to: Span<To>
  readonly convertLength: (ms: number) => number
}

const ontoSource = (segment: ClipSegment): Stretch<TimelineMs, SourceMs> => ({
  from: { startMs: segment.timelineStartMs, endMs: segment.timelineEndMs },
  to: { startMs: segment.sourceStartMs, endMs: segment.sourceEndMs },
  convertLength: (ms) => ms * clipSpeed(segment.clip),
})

const ontoTimeline = (segment: ClipSegment): Stretch<SourceMs, TimelineMs> => ({
  from: { startMs: segment.sourceStartMs, endMs: segment.sourceEndMs },
  to: { startMs: segment.timelineStartMs, endMs: segment.timelineEndMs },
  convertLength: (ms) => ms / clipSpeed(segment.clip),
})

const sourceStretches = onceForEachList((clips) => mapClipSegments(clips).map(ontoSource))
const timelineStretches = onceForEachList((clips) => mapClipSegments(clips).map(ontoTimeline))

/** Which of two clips answers for the moment at which one ends and the other begins. */
type AtCut = 'clip-before' | 'clip-after'

function convert<From extends number, To extends number>(time: From, stretches: readonly Stretch<From, To>[], atCut: AtCut, round = Math.round): To {
  const at = Math.round(time) + 0
  if (stretches.length === 0) return at as number as To

  const holding = stretches.filter(({ from }) => from.startMs <= at && at <= from.endMs)
  const answering = (atCut === 'clip-after' && holding.find(({ from }) => at < from.endMs)) || holding[0]
  if (answering) return (round(answering.to.startMs + answering.convertLength(at - answering.from.startMs)) + 0) as To

  const edges = stretches.flatMap(({ from, to }) => [
    { distance: Math.abs(at - from.startMs), answer: to.startMs },
    { distance: Math.abs(at - from.endMs), answer: to.endMs },
  ])
  return edges.reduce((nearest, edge) => (edge.distance < nearest.distance ? edge : nearest)).answer
}

/** The recording time shown at a moment of the timeline; outside every clip, that of the nearest clip edge. */
export const timelineToSourceMs = (time: TimelineMs, clips: readonly ClipRegion[]) =>
  convert(time, sourceStretches(clips), 'clip-before')

/** When the timeline shows a moment of the recording; where no clip does, the time of the nearest clip edge. */
export const sourceToTimelineMs = (time: SourceMs, clips: readonly ClipRegion[]) =>
  convert(time, timelineStretches(clips), 'clip-before')

/**
 * The moment of the recording that a time of the timeline stands for. The room in front of a clip stands for what has been
 * trimmed off its start, as far as the clip before doesn't show it.
 */
export function standsForMs(time: TimelineMs, clips: readonly ClipRegion[]): SourceMs {
  const segments = mapClipSegments(clips)
  const index = segments.findIndex(({ timelineEndMs }) => time < timelineEndMs)
  if (index < 0) return timelineToSourceMs(time, clips)
  const { clip, timelineStartMs, sourceStartMs } = segments[index]
  const trimmedFrom = segments[index - 1]?.sourceEndMs ?? 0
  return Math.max(Math.min(trimmedFrom, sourceStartMs), sourceStartMs + (time - timelineStartMs) * clipSpeed(clip)) as SourceMs
}

/** Tells when the timeline shows a moment of the recording, or null for one that has been cut out. */
export function footageFinder(clips: readonly ClipRegion[]): (time: SourceMs) => TimelineMs | null {
  const stretches = timelineStretches(clips)
  return (time) =>
    stretches.length === 0 || stretches.some(({ from }) => from.startMs <= time && time < from.endMs)
      ? convert(time, stretches, 'clip-after')
      : null
}

/** The moment of the recording that is seen at a time of the timeline, or nearest to it: at the end, the last picture. */
export function shownMomentAt(time: TimelineMs, clips: readonly ClipRegion[]): SourceMs {
  const moment = convert(time, sourceStretches(clips), 'clip-after')
  return (footageFinder(clips)(moment) === null ? moment - 1 : moment) as SourceMs
}

/** Maps regions edge by edge: at a cut, a start belongs to the clip that follows and an end to the clip before. */
function spanConverter<From extends number, To extends number>(stretches: readonly Stretch<From, To>[], [roundStart, roundEnd] = toNearest) {
  return <R extends Region<From>>(region: R) => ({
    ...region,
    startMs: convert(region.startMs, stretches, 'clip-after', roundStart),
    endMs: convert(region.endMs, stretches, 'clip-before', roundEnd),
  })
}

/** What painters are handed: the regions in source time. One that covers no footage is left out. */
export const regionsToSource = <R extends Region>(regions: readonly R[], clips: readonly ClipRegion[]) => {
  const stretches = sourceStretches(clips)
  return regions
    .filter((region) => stretches.length === 0 || stretches.some(({ from }) => spansOverlap(region, from)))
    .map(spanConverter(stretches))
    .filter(({ startMs, endMs }) => endMs > startMs) as unknown as (Omit<R, 'startMs' | 'endMs'> & Span<SourceMs>)[]
}

export const regionsToTimeline = <R extends Region<SourceMs>>(regions: readonly R[], clips: readonly ClipRegion[], rounding?: EdgeRounding) =>
  regions.map(spanConverter(timelineStretches(clips), rounding))

/** The end of the last clip; without clips, that of the recording. */
export const timelineEndMs = (clips: readonly ClipRegion[], durationMs: number) =>
  (clips.length === 0
    ? Math.max(0, Math.round(durationMs))
    : clips.reduce((latest, { endMs }) => Math.max(latest, Math.round(endMs)), 0)) as TimelineMs

/** A cut wider than this is one that the eye sees. */
const cutToleranceMs = 50

export interface ClipBoundary {
  readonly clipId: string
  /** The clip's place on the timeline; boundaries begin at the second clip, 1. */
  readonly index: number
  readonly timelineMs: TimelineMs
  /** The clip does not simply go on where the one before ended. */
  readonly isCut: boolean
}

export const listClipBoundaries = (clips: readonly ClipRegion[]): ClipBoundary[] =>
  mapClipSegments(clips).flatMap((segment, index, segments) => {
    if (index === 0) return []
    const before = segments[index - 1]
    return {
      clipId: segment.clip.id,
      index,
      timelineMs: segment.timelineStartMs,
      isCut:
        Math.abs(segment.sourceStartMs - before.sourceEndMs) > cutToleranceMs ||
        segment.timelineStartMs - before.timelineEndMs > cutToleranceMs,
    }
  })

/** The clips that begin anew: the first, and each one after a cut. */
export const cutClipIds = (clips: readonly ClipRegion[]) => [
  ...mapClipSegments(clips).slice(0, 1).map(({ clip }) => clip.id),
  ...listClipBoundaries(clips).filter(({ isCut }) => isCut).map(({ clipId }) => clipId),
]
