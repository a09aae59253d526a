import { clipSpeed } from '../../model/clip'
import type { PlayedTimeline } from '../../model/played-timeline'
import type { TrimRegion } from '../../model/region'
import { spanIndex } from './span-index'

/** What moves is worked out at these fixed moments of the source, whatever moments are drawn. */
export const stepMs = 1000 / 120
/** More than this between two frames is no playing; what lies further back is let go. */
const longestPlayedMs = 1200

/**
 * Walks from one source time to a later one, leaving out removed footage. Each visit stands for the played time up to the
 * next fixed moment, or for the part of it that the two times leave, and names that moment as its aim. So two walks that
 * meet at a time have come the same way, however their frames lay.
 * `arrives` tells that the walk has come to the aim itself.
 */
export function playedSteps(
  removed: readonly TrimRegion[],
  fromMs: number,
  toMs: number,
  visit: (aimMs: number, elapsedMs: number, arrives: boolean) => void,
): void {
  const kept = keptSpans(removed, fromMs, toMs)
  let letGoMs = kept.reduce((sum, { startMs, endMs }) => sum + endMs - startMs, -longestPlayedMs)
  for (const { startMs, endMs } of kept) {
    const skippedMs = Math.min(Math.max(0, letGoMs), endMs - startMs)
    letGoMs -= skippedMs
    let atMs = startMs + skippedMs
    for (let step = Math.floor(atMs / stepMs) + 1; atMs < endMs; step++) {
      const aimMs = step * stepMs
      const nextMs = Math.min(aimMs, endMs)
      if (nextMs > atMs) visit(aimMs, nextMs - atMs, nextMs === aimMs)
      atMs = nextMs
    }
  }
}

/** What is played between two source times. */
export function keptSpans(removed: readonly TrimRegion[], fromMs: number, toMs: number): { startMs: number; endMs: number }[] {
  const kept: { startMs: number; endMs: number }[] = []
  let atMs = fromMs
  spanIndex(removed).around(fromMs, toMs, (trim) => {
    if (trim.startMs > atMs) kept.push({ startMs: atMs, endMs: trim.startMs })
    atMs = Math.max(atMs, trim.endMs)
  })
  if (atMs < toMs) kept.push({ startMs: atMs, endMs: toMs })
  return kept
}

/** A source time, or where a cut lies on the way to it: what lies behind a cut tells nothing about this side. */
export function upToCut(removed: readonly TrimRegion[], fromMs: number, toMs: number): number {
  let reachedMs = toMs
  spanIndex(removed).around(Math.min(fromMs, toMs), Math.max(fromMs, toMs), ({ startMs, endMs }) => {
    if (toMs > fromMs && endMs > fromMs) reachedMs = Math.min(reachedMs, Math.max(fromMs, startMs))
    if (toMs < fromMs && startMs < fromMs) reachedMs = Math.max(reachedMs, Math.min(fromMs, endMs))
  })
  return reachedMs
}

/** The camera moves at most this much faster than the film: in a clip of ten times the speed it would jump. */
const fastestCamera = 2.4

const recordedPerCameraMs = (speed: number) => Math.max(1, speed / fastestCamera)

/** How far the camera moves on while a part of the recording plays that ends at a moment. */
export const cameraMs = ({ speedRegions }: PlayedTimeline, atMs: number, elapsedMs: number): number =>
  elapsedMs / recordedPerCameraMs(spanIndex(speedRegions).at(atMs)?.speed ?? 1)

/** The last moment of the recording at which the camera still has so much time before the film ends. */
export function beforeFilmEnd({ clips, sourceEndMs: filmEndMs }: PlayedTimeline, neededMs: number): number {
  let missingMs = neededMs
  for (let index = clips.length - 1; index >= 0; index--) {
    const { clip, sourceStartMs, sourceEndMs } = clips[index]!
    const perCameraMs = recordedPerCameraMs(clipSpeed(clip))
    const lengthMs = (sourceEndMs - sourceStartMs) / perCameraMs
    if (lengthMs >= missingMs) return sourceEndMs - missingMs * perCameraMs
    missingMs -= lengthMs
  }
  return (clips[0]?.sourceStartMs ?? filmEndMs) - missingMs
}

/** Whether playing alone leads from one source time to another: no cut and no jump lies between them. */
export function playsThrough(removed: readonly TrimRegion[], fromMs: number, toMs: number): boolean {
  if (toMs <= fromMs) return fromMs - toMs < 1e-4
  const [first] = keptSpans(removed, fromMs, toMs)
  return toMs - fromMs <= longestPlayedMs && first?.startMs === fromMs && first.endMs === toMs
}
