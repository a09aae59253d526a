// Where something new may lie on the timeline.
import type { AudioRegion } from './audio'
import { mapClipSegments, timelineEndMs } from './clip-map'
import type { EditorState } from './editor-state'
import { newTrackIndex, normalizeTrackIndex, spansOverlap, type Span } from './region'
import type { TimelineMs } from './time'
import { clampRange } from './values'

const newRegionMs = 1000

const spanFrom = (startMs: number, lengthMs: number) => ({ startMs: startMs as TimelineMs, endMs: (startMs + lengthMs) as TimelineMs })

/** Room for a zoom at a time: clear of the others, within one clip. Null where there is none. */
export function roomForZoom({ clipRegions, zoomRegions }: Pick<EditorState, 'clipRegions' | 'zoomRegions'>, atMs: TimelineMs, durationMs: number): Span | null {
  const totalMs = timelineEndMs(clipRegions, durationMs)
  const wanted = spanFrom(clampRange(atMs, 0, totalMs), Math.min(newRegionMs, totalMs))
  const clip = mapClipSegments(clipRegions).find(({ timelineStartMs, timelineEndMs: endMs }) => timelineStartMs <= wanted.startMs && wanted.startMs < endMs)
  const clipEndMs = clipRegions.length === 0 ? totalMs : (clip?.timelineEndMs ?? 0)
  const isFree = totalMs > 0 && wanted.endMs <= clipEndMs && !zoomRegions.some((zoom) => spansOverlap(zoom, wanted))
  return isFree ? wanted : null
}

/** Annotations may lie over each other; near the end one begins earlier, to be shown as long as any other. */
export function roomForAnnotation(atMs: TimelineMs, totalMs: number): Span | null {
  const lengthMs = Math.min(newRegionMs, totalMs)
  return lengthMs > 0 ? spanFrom(clampRange(atMs, 0, totalMs - lengthMs), lengthMs) : null
}

export interface SoundPlace {
  readonly span: Span
  readonly trackIndex: number
}

const isFreeOn = (track: number, sounds: readonly AudioRegion[], span: Span) => !sounds.some((sound) => sound.trackIndex === track && spansOverlap(sound, span))

/** The first track on which nothing lies in a span. */
export const freeTrack = (sounds: readonly AudioRegion[], span: Span) =>
  Array.from({ length: newTrackIndex(sounds) + 1 }, (_, index) => index).find((index) => isFreeOn(index, sounds, span))!

/**
 * Room for a sound from a time on: the first track that is free for all of it, or the one asked for. What is longer than
 * the rest of the timeline ends with it.
 */
export function roomForSound(sounds: readonly AudioRegion[], atMs: TimelineMs, lengthMs: number, totalMs: number, track?: number): SoundPlace | 'at-end' | 'taken' {
  const startMs = clampRange(atMs, 0, totalMs)
  if (totalMs - startMs <= 0) return 'at-end'
  const span = spanFrom(startMs, Math.min(lengthMs, totalMs - startMs))
  const trackIndex = track === undefined ? freeTrack(sounds, span) : normalizeTrackIndex(track)
  return isFreeOn(trackIndex, sounds, span) ? { span, trackIndex } : 'taken'
}
