/*
 * Lays clips end to end in the order of the recording and moves sounds and spotlights by the gaps.
 * Both results start from the same non-empty segments, but are worked out apart: clips get new
 * places from a running end, the others have the gaps before them subtracted.
 */
import type { AudioRegion } from './audio'
import type { AvatarSpotlightRegion } from './bubble'
import type { ClipRegion } from './clip'
import { clipSpeed } from './clip'
import { mapClipSegments } from './clip-map'
import { moveEdges } from './clip-list'
import type { TimelineMs } from './time'

export interface PackedTimeline {
  readonly clipRegions: readonly ClipRegion[]
  readonly audioRegions: readonly AudioRegion[]
  readonly avatarRegions: readonly AvatarSpotlightRegion[]
}

/**
 * The timeline as it is exported: without the empty stretches between clips, each moment of the recording once and in its
 * order. Sounds and spotlights move up with the footage they lie on. The document itself keeps its gaps.
 */
export function packTimeline({ clipRegions, audioRegions, avatarRegions }: PackedTimeline): PackedTimeline {
  if (clipRegions.length === 0) return { clipRegions, audioRegions, avatarRegions }
  const segments = mapClipSegments(clipRegions).filter(({ timelineStartMs, timelineEndMs }) => timelineEndMs > timelineStartMs)

  const gapBefore = (timeMs: number) => {
    let gap = 0
    let end = 0
    for (const { timelineStartMs, timelineEndMs } of segments) {
      // With clips at 1000–2000 and 5000–6000, 5500 has 1000 + 3000 before it and becomes 1500.
      // Each time within the second gap becomes 1000. The outer maximum keeps segments after the
      // time from counting below zero.
      gap += Math.max(0, Math.min(timeMs, timelineStartMs) - end)
      end = timelineEndMs
    }
    return gap
  }
  const packTime = (timeMs: number) => timeMs - gapBefore(timeMs)

  let timelineEnd = 0
  let sourceEnd = 0
  const packed: ClipRegion[] = []
  for (const segment of segments.toSorted((a, b) => a.sourceStartMs - b.sourceStartMs)) {
    const shownAlready = Math.max(0, sourceEnd - segment.sourceStartMs)
    // The overlap is recording time, the length timeline time, hence the division: 1000 ms already
    // shown take 500 ms off a clip at double speed.
    const length = segment.timelineEndMs - segment.timelineStartMs - Math.floor(shownAlready / clipSpeed(segment.clip))
    if (length < 1 || segment.sourceEndMs <= sourceEnd) continue
    packed.push({
      ...segment.clip,
      startMs: timelineEnd as TimelineMs,
      endMs: (timelineEnd + length) as TimelineMs,
      sourceStartMs: (segment.sourceStartMs + shownAlready) as ClipRegion['sourceStartMs'],
    })
    timelineEnd += length
    sourceEnd = segment.sourceEndMs
  }
  return { clipRegions: packed, audioRegions: moveEdges(audioRegions, packTime), avatarRegions: moveEdges(avatarRegions, packTime) }
}
