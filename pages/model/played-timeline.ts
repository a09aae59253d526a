import type { ClipRegion } from './clip'
import { clipSpeed, roundingRestMs } from './clip'
import { moveEdges } from './clip-list'
import { mapClipSegments } from './clip-map'
import type { Span, SpeedRegion, TrimRegion } from './region'
import type { PlayedMs, SourceMs, TimelineMs } from './time'

/** A clip where preview and film play it. */
export interface PlayedClip extends Span<PlayedMs> {
  readonly clip: ClipRegion
  readonly sourceStartMs: SourceMs
  readonly sourceEndMs: SourceMs
}

/** The timeline as it plays: without the gaps between clips, each moment of the recording once and in its order. */
export interface PlayedTimeline {
  /** None for a recording that plays as it was made. */
  readonly clips: readonly PlayedClip[]
  readonly endMs: PlayedMs
  /** The moment of the recording at which it ends. */
  readonly sourceEndMs: SourceMs
  /** The recording's stretches that are left out. */
  readonly trimRegions: readonly TrimRegion[]
  /** Those that play faster or slower than they were recorded. */
  readonly speedRegions: readonly SpeedRegion[]
}

function placeClips(clips: readonly ClipRegion[], durationMs: number): PlayedClip[] {
  const placed: PlayedClip[] = []
  let endMs = 0
  let sourceEndMs = 0
  for (const { clip, ...segment } of mapClipSegments(clips).toSorted((a, b) => a.sourceStartMs - b.sourceStartMs)) {
    const sourceStartMs = Math.max(sourceEndMs, segment.sourceStartMs)
    const shownAlready = Math.floor((sourceStartMs - segment.sourceStartMs) / clipSpeed(clip))
    const lengthMs = segment.timelineEndMs - segment.timelineStartMs - shownAlready
    if (lengthMs < 1 || segment.sourceEndMs <= sourceStartMs) continue
    placed.push({ clip, startMs: endMs as PlayedMs, endMs: (endMs + lengthMs) as PlayedMs, sourceStartMs: sourceStartMs as SourceMs, sourceEndMs: segment.sourceEndMs })
    endMs += lengthMs
    sourceEndMs = segment.sourceEndMs
  }
  // What rounding has left over before the next clip is no cut.
  return placed.map((played, index) => {
    const next = placed[index + 1]?.sourceStartMs ?? (durationMs as SourceMs)
    return next > played.sourceEndMs && next - played.sourceEndMs <= roundingRestMs(played.clip) ? { ...played, sourceEndMs: next } : played
  })
}

/** The last one has no end: a file may go on longer than the page's player says, by part of a millisecond or by seconds. */
function listTrims(clips: readonly PlayedClip[], durationMs: number): TrimRegion[] {
  return [...clips.map(({ sourceStartMs }) => sourceStartMs), Infinity as SourceMs]
    .map((endMs, index) => ({ startMs: clips[index - 1]?.sourceEndMs ?? (0 as SourceMs), endMs }))
    .filter(({ startMs, endMs }) => endMs > startMs && startMs < durationMs)
    .map((span, index) => ({ id: `trim-gap-${index + 1}`, ...span }))
}

const listSpeeds = (clips: readonly PlayedClip[]): SpeedRegion[] =>
  clips
    .filter(({ clip }) => clipSpeed(clip) !== 1)
    .map(({ clip, sourceStartMs, sourceEndMs }) => ({ id: `clip-speed-${clip.id}`, startMs: sourceStartMs, endMs: sourceEndMs, speed: clipSpeed(clip) }))

const unedited = (durationMs: number): PlayedTimeline => ({
  clips: [], endMs: durationMs as PlayedMs, sourceEndMs: durationMs as SourceMs, trimRegions: [], speedRegions: [],
})

function edited(clipRegions: readonly ClipRegion[], durationMs: number): PlayedTimeline {
  const clips = placeClips(clipRegions, durationMs)
  const last = clips.at(-1)
  return {
    clips,
    endMs: last?.endMs ?? (0 as PlayedMs),
    sourceEndMs: last?.sourceEndMs ?? (0 as SourceMs),
    trimRegions: listTrims(clips, durationMs),
    speedRegions: listSpeeds(clips),
  }
}

const known = new WeakMap<readonly ClipRegion[], Map<number, PlayedTimeline>>()

/** What plays of a recording. Asked for at every shown frame, so it is worked out once for each list and length. */
export function playedTimeline(clips: readonly ClipRegion[], durationMs: number): PlayedTimeline {
  const duration = Math.max(0, Math.round(durationMs))
  const byDuration = known.get(clips) ?? new Map<number, PlayedTimeline>()
  known.set(clips, byDuration)
  let timeline = byDuration.get(duration)
  if (!timeline) byDuration.set(duration, (timeline = clips.length === 0 ? unedited(duration) : edited(clips, duration)))
  return timeline
}

/** The clip that plays at a moment of the recording. */
export const playedClipAt = ({ clips }: PlayedTimeline, time: SourceMs) =>
  clips.find(({ sourceStartMs, sourceEndMs }) => sourceStartMs <= time && time < sourceEndMs) ?? null

/** When a moment of the recording plays. What is left out counts as the moment at which it is jumped over. */
export function sourceToPlayedMs(time: SourceMs, { clips, endMs }: PlayedTimeline): PlayedMs {
  if (clips.length === 0) return Math.min(time, endMs) as PlayedMs
  const next = clips.find(({ sourceEndMs }) => time < sourceEndMs)
  if (!next) return endMs
  return Math.min(next.endMs, next.startMs + Math.max(0, time - next.sourceStartMs) / clipSpeed(next.clip)) as PlayedMs
}

/** The moment of the recording that plays at a time. */
export function playedToSourceMs(time: PlayedMs, { clips, endMs, sourceEndMs }: PlayedTimeline): SourceMs {
  if (time >= endMs) return sourceEndMs
  const at = Math.max(0, time)
  const clip = clips.find((candidate) => at < candidate.endMs)
  return Math.round(clip ? clip.sourceStartMs + (at - clip.startMs) * clipSpeed(clip.clip) : at) as SourceMs
}

/** When a moment of the timeline plays: the gaps before it are left out. */
export function timelineToPlayedMs(timeMs: number, clips: readonly ClipRegion[]): PlayedMs {
  let gapMs = 0
  let endMs = 0
  for (const { timelineStartMs, timelineEndMs } of mapClipSegments(clips)) {
    gapMs += Math.max(0, Math.min(timeMs, timelineStartMs) - endMs)
    endMs = timelineEndMs
  }
  return (timeMs - gapMs) as PlayedMs
}

/** Regions of the timeline where they play. They move up with the footage they lie on; one within a gap goes. */
export const playedRegions = <R extends Span<TimelineMs>>(regions: readonly R[], clips: readonly ClipRegion[]) =>
  moveEdges(regions, (timeMs) => timelineToPlayedMs(timeMs, clips)) as unknown as (Omit<R, keyof Span> & Span<PlayedMs>)[]
