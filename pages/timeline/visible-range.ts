// Which part of the timeline is in view. All times are combined ones: of the whole timeline, intro and outro included.

import type { Span } from '../model/region'
import { clampVisibleRange, minVisibleRangeMs } from '../model/span-rules'
import { combinedMs, type CombinedMs } from '../model/time'
import { clampRange } from '../model/values'

export type VisibleRange = Span<CombinedMs>

const rangeFrom = (startMs: number, lengthMs: number): VisibleRange => ({ startMs: combinedMs(startMs), endMs: combinedMs(startMs + lengthMs) })

export const lengthOf = ({ startMs, endMs }: Span<number>) => Math.max(1, endMs - startMs)

export const wholeRange = (totalMs: number) => rangeFrom(0, totalMs > 0 ? totalMs : 1000)

export const canZoomTimeline = (totalMs: number) => totalMs > minVisibleRangeMs

/** 0 with the whole timeline in view, 1 with the shortest stretch; each step between scales by the same factor. */
export function zoomLevelOf(range: VisibleRange, totalMs: number): number {
  if (!canZoomTimeline(totalMs)) return 0
  const length = clampRange(lengthOf(range), minVisibleRangeMs, totalMs)
  return clampRange(Math.log(length / totalMs) / Math.log(minVisibleRangeMs / totalMs), 0, 1) + 0
}

/** The range of a zoom level, around a moment. */
export function rangeAtLevel(level: number, totalMs: number, centreMs: number): VisibleRange {
  if (!canZoomTimeline(totalMs)) return wholeRange(totalMs)
  const length = totalMs * (minVisibleRangeMs / totalMs) ** clampRange(level, 0, 1)
  return rangeFrom(clampRange(clampRange(centreMs, 0, totalMs) - length / 2, 0, totalMs - length), length)
}

/** The same length, moved; it stays inside the timeline. */
export function panRange(range: VisibleRange, byMs: number, totalMs: number): VisibleRange {
  if (!Number.isFinite(byMs) || byMs === 0 || totalMs <= 0) return range
  const length = lengthOf(range)
  return rangeFrom(clampRange(range.startMs + byMs, 0, Math.max(0, totalMs - length)), length)
}

interface TimelineLength {
  readonly leadInMs: number
  readonly totalMs: number
}

/** The intro or the outro has become longer or shorter: what was in view stays there, and so does the whole. */
export function rangeBesideCards(range: VisibleRange, before: TimelineLength, after: TimelineLength): VisibleRange {
  const wasWhole = range.startMs <= 0 && range.endMs >= before.totalMs - 1
  return wasWhole ? wholeRange(after.totalMs) : panRange(range, after.leadInMs - before.leadInMs, after.totalMs)
}

/** Makes the range longer or shorter; what lies under the pointer, at a share of the width, stays there. */
export function zoomRangeAround(range: VisibleRange, share: number, byMs: number, totalMs: number): VisibleRange {
  const length = clampRange(lengthOf(range) + byMs, Math.min(minVisibleRangeMs, totalMs), totalMs)
  const start = range.startMs + share * (lengthOf(range) - length)
  return clampVisibleRange(rangeFrom(clampRange(start, 0, Math.max(0, totalMs - length)), length), totalMs, minVisibleRangeMs)
}

/** What is shown of a range that was chosen before the timeline became shorter: where most of it would be empty, it moves back. */
export function shownRange(range: VisibleRange, totalMs: number): VisibleRange {
  const length = lengthOf(range)
  return totalMs > 0 && totalMs - range.startMs < length / 2 ? rangeFrom(Math.max(0, totalMs - length), length) : range
}

/** The part of a span that its block shows: what lies farther out of view than a fiftieth of its length is cut off. */
export function cutToView<Time extends number>(span: Span<Time>, view: Span<Time>): Span<Time> {
  const margin = lengthOf(view) / 50
  return { startMs: Math.max(span.startMs, view.startMs - margin) as Time, endMs: Math.min(span.endMs, view.endMs + margin) as Time }
}

interface Wheel {
  readonly deltaX: number
  readonly deltaY: number
  readonly deltaMode: number
  readonly shiftKey: boolean
  readonly ctrlKey: boolean
  readonly metaKey: boolean
}

/** Wheels count in pixels, lines or pages. */
const pixelsOf = (delta: number, mode: number) => delta * ([1, 16, 240][mode] ?? 1)

/** What a turn of the wheel does: zooms or pans by some pixels, or nothing, and then the rows scroll. */
export function wheelMove(event: Wheel, hasHiddenRows: boolean): { readonly kind: 'zoom' | 'pan'; readonly pixels: number } | null {
  const across = pixelsOf(event.deltaX, event.deltaMode)
  const along = pixelsOf(event.deltaY, event.deltaMode)
  if ((event.ctrlKey || event.metaKey) && !event.shiftKey) return along === 0 ? null : { kind: 'zoom', pixels: along }
  const pixels = across !== 0 ? across : event.shiftKey || !hasHiddenRows ? along : 0
  return pixels === 0 ? null : { kind: 'pan', pixels }
}

export const visibleLengthLabel = (lengthMs: number) => `${(lengthMs / 1000).toFixed(lengthMs < 10_000 ? 1 : 0)}s`
