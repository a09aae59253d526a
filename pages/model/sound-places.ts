// A sound begins with the picture under which it was put, and keeps its length, whatever becomes of the clips.
import type { AudioRegion } from './audio'
import type { ClipRegion } from './clip'
import { mapClipSegments } from './clip-map'
import { freeTrack } from './placement'
import { moveRegion, sortByStart, spansOverlap, type Span } from './region'
import type { TimelineMs } from './time'

type Clips = readonly ClipRegion[]

/**
 * From where on the timeline a sound is heard; null for a silent one. Empty room doesn't play: what begins there begins with
 * the next picture. Only between two clips a sound that ends there as well is silent, as its own picture is cut out.
 */
export function heardFromMs({ startMs, endMs }: Span, clips: Clips): TimelineMs | null {
  if (clips.length === 0) return startMs
  const segments = mapClipSegments(clips)
  const next = segments.findIndex(({ timelineEndMs }) => startMs < timelineEndMs)
  if (next < 0) return null
  const { timelineStartMs } = segments[next]
  if (startMs >= timelineStartMs) return startMs
  return next === 0 || endMs > timelineStartMs ? timelineStartMs : null
}

const isShown = (timeMs: number, clips: Clips) =>
  mapClipSegments(clips).some(({ timelineStartMs, timelineEndMs }) => timelineStartMs <= timeMs && timeMs < timelineEndMs)

/** How far the blocks of sounds reach that begin behind the film's end. They are silent there, and have to be in reach. */
export const lateSoundsEndMs = (sounds: readonly AudioRegion[], filmEndMs: number) =>
  Math.max(0, ...sounds.filter(({ startMs }) => startMs >= filmEndMs).map(({ endMs }) => endMs))

/** Two of one row that must not lie on each other. A narration may lie over music. */
export const shareRow = (a: AudioRegion, b: AudioRegion) => a !== b && a.trackIndex === b.trackIndex && !a.isNarration && !b.isNarration

interface Placed {
  readonly before: AudioRegion
  readonly after: AudioRegion
}

/** Moves sounds with their pictures from the old clips to the new ones. `startOf` says when a sound begins now. */
export function carrySounds(sounds: readonly AudioRegion[], oldClips: Clips, newClips: Clips, startOf: (sound: AudioRegion) => number): AudioRegion[] {
  return partRows(sounds.map((before) => {
    const exactMs = startOf(before)
    if (exactMs === before.startMs) return { before, after: before }
    const startMs = Math.round(exactMs)
    // Rounding must not take a sound off the end of its clip, behind which nothing may play.
    const isOff = isShown(before.startMs, oldClips) && !isShown(startMs, newClips) && isShown(startMs - 1, newClips)
    return { before, after: moveRegion(before, startMs - (isOff ? 1 : 0) - before.startMs) }
  }))
}

/** Of two sounds that have come together on their row, the later one goes to a free row, so that both stay whole. */
function partRows(placed: readonly Placed[]): AudioRegion[] {
  const rows = new Map(placed.map(({ before, after }) => [before, after]))
  sortByStart([...rows.keys()]).forEach((before, index, inOrder) => {
    const sound = rows.get(before)!
    const meets = inOrder.slice(0, index).some((earlier) => {
      const other = rows.get(earlier)!
      return shareRow(sound, other) && spansOverlap(sound, other) && !spansOverlap(before, earlier)
    })
    if (meets) rows.set(before, { ...sound, trackIndex: freeTrack([...rows.values()], sound) })
  })
  return [...rows.values()]
}

/**
 * Moves sounds once a stretch of the timeline is gone. One that begins in it goes as well, unless it reaches into the footage
 * behind it, which begins at `nextMs`: then it begins at the cut. Whatever the next one of its row then meets ends there.
 */
export function cutSounds(sounds: readonly AudioRegion[], cut: Span, nextMs: number): AudioRegion[] {
  const placed = sounds
    .filter(({ startMs, endMs }) => startMs < cut.startMs || startMs >= cut.endMs || endMs > nextMs)
    .map((before): Placed => ({ before, after: moveRegion(before, -Math.max(0, Math.min(before.startMs, cut.endMs) - cut.startMs)) }))
  return placed.map(({ before, after }) => {
    const later = placed.filter((other) => shareRow(before, other.before) && other.before.startMs >= before.endMs)
    const endMs = Math.min(after.endMs, ...later.map((other) => other.after.startMs)) as TimelineMs
    return endMs < after.endMs ? { ...after, endMs } : after
  })
}
