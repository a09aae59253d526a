import type { AnnotationRegion } from './annotation'
import type { AudioRegion } from './audio'
import type { AvatarSpotlightRegion } from './bubble'
import type { ClipRegion } from './clip'
import { clipSpeed, roundingRestMs } from './clip'
import { mapClipSegments, regionsToSource, regionsToTimeline, timelineEndMs } from './clip-map'
import type { Region, Span, SpeedRegion } from './region'
import { moveRegion, outwards, sortByStart, spansOverlap, toNearest } from './region'
import { carrySounds, cutSounds } from './sound-places'
import type { TimelineMs } from './time'
import { clampRange, patched } from './values'
import type { ZoomRegion } from './zoom'

type Clips = readonly ClipRegion[]

const shortestRegionMs = 100
const slowestSpeed = 0.1
const fastestSpeed = 30
const speedStep = 0.05

/** The speed nearest to the wanted one that the editor offers. */
export function roundClipSpeed(speed: number) {
  if (!Number.isFinite(speed)) return 1
  return Math.round(Math.round(clampRange(speed, slowestSpeed, fastestSpeed) / speedStep) * speedStep * 100) / 100
}

/** The speed at which a length of recording fills a length of timeline. */
export const speedForSpanLengths = (sourceLengthMs: number, timelineLengthMs: number) =>
  roundClipSpeed(Math.max(1, sourceLengthMs) / Math.max(50, timelineLengthMs))

/**
 * Writes down where each clip starts in the recording, from the given one on. A clip without a source start takes it
 * from the clips before, so that a change among them would make it show other footage.
 */
export function pinSourceStarts(clips: Clips, firstId?: string): ClipRegion[] {
  const segments = mapClipSegments(clips)
  const first = Math.max(0, segments.findIndex(({ clip }) => clip.id === firstId))
  const starts = new Map(segments.slice(first).map(({ clip, sourceStartMs }) => [clip, sourceStartMs]))
  return clips.map((clip) => (clip.sourceStartMs === undefined && starts.has(clip) ? { ...clip, sourceStartMs: starts.get(clip) } : clip))
}

/**
 * Puts clips that lie over each other, as older projects may hold them, where they play, and leaves out what never shows.
 * Clips that are apart already come back as they are.
 */
export function layOutClips(clips: Clips): Clips {
  const segments = mapClipSegments(clips)
  if (segments.every(({ clip, timelineStartMs, timelineEndMs }) => clip.startMs === timelineStartMs && clip.endMs === timelineEndMs)) return clips
  return segments
    .filter(({ timelineStartMs, timelineEndMs }) => timelineEndMs > timelineStartMs)
    .map(({ clip, timelineStartMs, timelineEndMs, sourceStartMs }) => ({ ...clip, startMs: timelineStartMs, endMs: timelineEndMs, sourceStartMs }))
}

/** Moves both edges of each region where `moveEdge` says. What has no length left is dropped. */
export const moveEdges = <R extends Span<number>>(regions: readonly R[], moveEdge: (timeMs: number) => number, [roundStart, roundEnd] = toNearest): R[] =>
  regions
    .map((region) => patched<Span<number>>(region, { startMs: roundStart(moveEdge(region.startMs)), endMs: roundEnd(moveEdge(region.endMs)) }) as R)
    .filter(({ startMs, endMs }) => endMs > startMs)

/** Closes the gap that a removed span leaves. */
const closeGap = <R extends Span<number>>(regions: readonly R[], removed: Span<number>): R[] =>
  moveEdges(regions, (timeMs) => timeMs - clampRange(timeMs - removed.startMs, 0, removed.endMs - removed.startMs))

/**
 * What lies on a removed span goes with it; what begins before and ends after it loses only that piece. Nothing lies before the
 * film's beginning: there, as at the end, all that reaches out of the span stays.
 */
const staysWithout = (removed: Span<number>, isBeginning: boolean) => (region: Span<number>) =>
  !spansOverlap(region, removed) || ((isBeginning || region.startMs < removed.startMs) && region.endMs > removed.endMs)

export interface RippledLists {
  readonly clipRegions: Clips
  readonly zoomRegions: readonly ZoomRegion[]
  readonly avatarRegions: readonly AvatarSpotlightRegion[]
  readonly annotationRegions: readonly AnnotationRegion[]
  readonly speedRegions: readonly SpeedRegion[]
  readonly audioRegions: readonly AudioRegion[]
}

/** Removes a clip, or two that adjoin, and closes the gap. */
export function deleteClipsRipple({ clips: deleted, ...lists }: RippledLists & { readonly clips: readonly [ClipRegion, ...ClipRegion[]] }): RippledLists {
  const removed: Span = { startMs: deleted[0].startMs, endMs: deleted.at(-1)!.endMs }
  const ids = deleted.map(({ id }) => id)
  const segments = mapClipSegments(lists.clipRegions)
  const stays = staysWithout(removed, segments[0].clip.id === ids[0])
  const next = segments.find(({ timelineStartMs }) => timelineStartMs >= removed.endMs)
  return {
    clipRegions: pinSourceStarts(lists.clipRegions, ids[0])
      .filter(({ id }) => !ids.includes(id))
      .map((clip) => (clip.startMs >= removed.endMs ? moveRegion(clip, removed.startMs - removed.endMs) : clip)),
    zoomRegions: closeGap(lists.zoomRegions.filter(stays), removed),
    avatarRegions: closeGap(lists.avatarRegions.filter(stays), removed),
    // A blurred box goes on hiding whatever is left of its footage.
    annotationRegions: closeGap(lists.annotationRegions.filter((annotation) => annotation.type === 'blur' || stays(annotation)), removed),
    speedRegions: closeGap(lists.speedRegions.filter(stays), removed),
    audioRegions: cutSounds(lists.audioRegions, removed, next?.timelineStartMs ?? Infinity),
  }
}

/** The lists whose regions lie on the footage and go where it goes. */
export type FootageLists = Omit<RippledLists, 'speedRegions'>

/** Takes everything along to the new clips. `follow` says where the footage under a time of the old ones is now. */
export function followFootage(lists: FootageLists, clipRegions: Clips, follow: (timeMs: number) => number): FootageLists {
  const oldEndMs = timelineEndMs(lists.clipRegions, 0)
  return {
    clipRegions,
    zoomRegions: moveEdges(lists.zoomRegions, follow),
    avatarRegions: moveEdges(lists.avatarRegions, follow),
    annotationRegions: lists.annotationRegions.flatMap((annotation) => moveEdges([annotation], follow, annotation.type === 'blur' ? outwards : toNearest)),
    // Earlier versions have left sounds behind the end of a video that was made faster: at its old speed they lie right again.
    audioRegions: carrySounds(lists.audioRegions, lists.clipRegions, clipRegions, ({ startMs }) => (startMs < oldEndMs ? follow(startMs) : startMs)),
  }
}

/**
 * Plays a clip at another speed. It keeps its footage, later clips follow its end, and all that lies on the timeline stays
 * with what it was put on. Null without such a clip or speed.
 */
export function changeClipSpeed({
  selectedClipId,
  speed,
  ...lists
}: FootageLists & { readonly selectedClipId: string | null; readonly speed: number }): FootageLists | null {
  const segments = mapClipSegments(lists.clipRegions)
  const index = segments.findIndex(({ clip }) => clip.id === selectedClipId)
  if (index < 0 || !Number.isFinite(speed) || speed <= 0) return null

  const { clip, sourceStartMs, sourceEndMs } = segments[index]
  const next = segments.at(index + 1)
  // Older projects may show footage twice: the clip's own never counts as the next one's.
  const footageRoom = next ? Math.max(1, sourceEndMs - sourceStartMs, next.sourceStartMs - sourceStartMs) : Infinity
  const oldLength = clip.endMs - clip.startMs

  // Worked out as the clips are mapped, or a half of a millisecond may round the other way.
  const footageOf = (lengthMs: number) => Math.round(sourceStartMs + lengthMs * speed) - sourceStartMs
  // Whole milliseconds at a high speed are much footage: rounding up must not show the next clip's.
  const rounded = Math.max(1, Math.round((oldLength * clipSpeed(clip)) / speed))
  const length = rounded > 1 && footageOf(rounded) > footageRoom ? rounded - 1 : rounded
  const reachable = footageOf(length) > footageRoom ? footageRoom / length : speed

  const shift = length - oldLength
  const clipRegions = pinSourceStarts(lists.clipRegions, clip.id).map((other) => {
    if (other.id === clip.id) return patched(clip, { speed: reachable, endMs: (clip.startMs + length) as TimelineMs })
    return other.startMs >= clip.endMs ? moveRegion(other, shift) : other
  })
  return followFootage(lists, clipRegions, (timeMs) => {
    // Room in front of the first clip stands for the footage that was trimmed off there, and what waits in it for that.
    if (timeMs <= clip.startMs && index > 0) return timeMs
    // By the speeds: the length is a rounded one, which is whole pictures off at the end of a fast clip.
    return timeMs >= clip.endMs ? timeMs + shift : clampRange(clip.startMs + ((timeMs - clip.startMs) * clipSpeed(clip)) / reachable, 0, clip.startMs + length)
  })
}

export interface RetimePair {
  readonly groupId: string
  readonly left: ClipRegion
  readonly right: ClipRegion
}

/** The two adjoining clips of a speed point. */
export function findRetimePair(clips: Clips, groupId: string): RetimePair | null {
  const [left, right, ...more] = sortByStart(clips.filter(({ retimeGroupId }) => retimeGroupId === groupId))
  return left && right && more.length === 0 && Math.abs(right.startMs - left.endMs) <= 1 ? { groupId, left, right } : null
}

/** Clips whose partner at a speed point is gone or has moved away stand alone from then on. */
export function dropBrokenRetimeGroups(clips: Clips): Clips {
  const isBroken = ({ retimeGroupId }: ClipRegion) => retimeGroupId !== undefined && !findRetimePair(clips, retimeGroupId)
  if (!clips.some(isBroken)) return clips
  return clips.map((clip) => {
    if (!isBroken(clip)) return clip
    const { retimeGroupId: _, ...alone } = clip
    return alone
  })
}

export interface RetimeBoundaryMove {
  readonly clips: Clips
  readonly groupId: string
  readonly newBoundaryMs: number
}

/** A speed point gives neither side a speed below this. */
const slowestAtSpeedPoint = 0.25

/**
 * Moves the boundary of a speed point. Both clips keep their footage; only how the timeline is shared out between them
 * changes. The boundary stops where either speed would leave its range. Null when there is no such pair or no room.
 */
export function moveRetimeBoundary({ clips, groupId, newBoundaryMs }: RetimeBoundaryMove): ClipRegion[] | null {
  const pair = findRetimePair(clips, groupId)
  if (!pair) return null
  const segments = mapClipSegments(clips)
  const footageOf = (clip: ClipRegion) => {
    const segment = segments.find((candidate) => candidate.clip === clip)
    return segment ? segment.sourceEndMs - segment.sourceStartMs : 0
  }
  const start = pair.left.startMs
  const end = pair.right.endMs
  const leftFootage = footageOf(pair.left)
  const rightFootage = footageOf(pair.right)
  if (leftFootage <= 0 || rightFootage <= 0) return null

  const earliest = Math.ceil(Math.max(start + leftFootage / fastestSpeed, end - rightFootage / slowestAtSpeedPoint))
  const latest = Math.floor(Math.min(start + leftFootage / slowestAtSpeedPoint, end - rightFootage / fastestSpeed))
  if (earliest > latest) return null
  const boundary = clampRange(Math.round(newBoundaryMs), earliest, latest) as TimelineMs

  return pinSourceStarts(clips, pair.right.id).map((clip) => {
    if (clip.id === pair.left.id) return { ...clip, endMs: boundary, speed: leftFootage / (boundary - start) }
    if (clip.id === pair.right.id) return { ...clip, startMs: boundary, speed: rightFootage / (end - boundary) }
    return clip
  })
}

/** Puts regions where the new clips show the footage they lie on. Those squeezed too short to see are dropped. */
export const remapRegions = <R extends Region>(regions: readonly R[], oldClips: Clips, newClips: Clips): R[] =>
  regionsToTimeline(regionsToSource(regions, oldClips), newClips).filter(({ startMs, endMs }) => endMs - startMs >= shortestRegionMs) as unknown as R[]

/** Whether the clips still show the whole recording as it was made. */
export function isUneditedClipList(clips: Clips, durationMs: number) {
  if (clips.length === 0) return true
  const [{ startMs, endMs, speed, sourceStartMs = 0 }] = clips
  return clips.length === 1 && startMs === 0 && speed === 1 && sourceStartMs === 0 && Math.abs(endMs - durationMs) <= 250
}

/** How much of the recording has been cut off behind the last clip. */
export function trimmedTailMs(clips: Clips, durationMs: number) {
  const last = mapClipSegments(clips).at(-1)
  const restMs = last ? Math.round(durationMs) - last.sourceEndMs : 0
  return last && restMs > roundingRestMs(last.clip) ? restMs : 0
}
