// Where a block may lie on the timeline: how long it is at least, inside the timeline, and clear of its neighbours.
import type { CombinedMs } from './time'
import { clipRowId } from './timeline-rows'
import { clampRange } from './values'

/** A block's place on the timeline with its intro and outro. Fractions are allowed while dragging. */
export interface TimelineSpan {
  readonly start: CombinedMs
  readonly end: CombinedMs
}

/** A block that others must keep clear of. */
export interface RowSpan extends TimelineSpan {
  readonly id: string
  readonly rowId: string
}

export const minItemDurationMs = 100
export const minVisibleRangeMs = 300

const spanOf = (start: number, end: number): TimelineSpan => ({ start: start as CombinedMs, end: end as CombinedMs })

/** Keeps the start where it can: a short block grows at its end, one past the timeline's end moves back. */
export function clampItemSpan({ start, end }: TimelineSpan, totalMs: number, minMs: number): TimelineSpan {
  const wanted = Math.max(end - start, 0)
  const from = Number.isFinite(start) ? start : 0
  const shortest = Math.max(minMs, 1)
  if (totalMs === 0) return spanOf(Math.max(0, from), Math.max(0, from) + Math.max(wanted, shortest))
  const length = Math.min(Math.max(wanted, Math.min(shortest, totalMs)), totalMs)
  const at = Math.max(0, Math.min(from, totalMs - length))
  return spanOf(at, at + length)
}

/** Holds the visible part of the timeline inside it. */
export function clampVisibleRange({ start, end }: TimelineSpan, totalMs: number, minVisibleMs: number): TimelineSpan {
  const shortest = Math.max(minVisibleMs, 1)
  if (totalMs === 0) {
    const length = Math.max(end - start, shortest)
    const from = Math.max(0, Math.min(start, end - length))
    return spanOf(from, from + length)
  }
  const from = Math.max(0, start)
  const length = Math.min(Math.max(Math.min(end, totalMs) - from, Math.min(shortest, totalMs)), totalMs)
  return from + length > totalMs ? spanOf(Math.max(0, totalMs - length), totalMs) : spanOf(from, from + length)
}

export interface SpanRules {
  readonly totalMs: number
  readonly minItemDurationMs: number
  readonly allRegionSpans: readonly RowSpan[]
  readonly hasOverlap: (span: TimelineSpan, id: string, rowId?: string) => boolean
}

/** The other blocks on a row, or on the block's own row, in order of start. */
function rowSiblings(spans: readonly RowSpan[], id: string, rowId = spans.find((span) => span.id === id)?.rowId) {
  return spans.filter((span) => span.id !== id && span.rowId === rowId).toSorted((a, b) => a.start - b.start)
}

/** Pulls the edges back to the neighbours they ran into. */
function trimSpanToNeighbours(span: TimelineSpan, id: string, rules: SpanRules): TimelineSpan {
  let { start, end }: { start: number; end: number } = span
  for (const sibling of rowSiblings(rules.allRegionSpans, id)) {
    if (end > sibling.start && start < sibling.start) end = sibling.start
    if (start < sibling.end && end > sibling.end) start = sibling.end
  }
  const shortest = rules.totalMs === 0 ? rules.minItemDurationMs : Math.min(rules.minItemDurationMs, rules.totalMs)
  if (end - start < shortest) {
    const current = rules.allRegionSpans.find((listed) => listed.id === id)
    const isLeftEdge = current !== undefined && span.start !== current.start && span.end === current.end
    if (isLeftEdge) start = end - shortest
    else end = start + shortest
  }
  return spanOf(Math.max(0, start), rules.totalMs === 0 ? end : Math.min(end, rules.totalMs))
}

/** How far a block may reach. A clip may go behind the end: the timeline grows with it. */
const limitFor = (isClip: boolean, end: number, totalMs: number) => (isClip ? Math.max(totalMs, Math.ceil(end)) : totalMs)

/** The span that a resized block takes, or null when it has to stay as it was. */
export function resolveResizeSpan(id: string, proposed: TimelineSpan, rules: SpanRules): TimelineSpan | null {
  const isClip = rules.allRegionSpans.some((listed) => listed.id === id && listed.rowId === clipRowId)
  const limitMs = limitFor(isClip, proposed.end, rules.totalMs)
  const clamp = (span: TimelineSpan) => clampItemSpan(span, limitMs, rules.minItemDurationMs)
  // The dragged edge stops at the timeline's end; the other one must not be pushed away by it.
  const free = clamp(limitMs === 0 ? proposed : spanOf(Math.max(0, proposed.start), Math.min(proposed.end, limitMs)))
  if (!rules.hasOverlap(free, id)) return free
  const trimmed = clamp(trimSpanToNeighbours(free, id, rules))
  return rules.hasOverlap(trimmed, id) ? null : trimmed
}

/** The place nearest to the wanted one between the neighbours that the block has now. */
function fitSpanIntoGap(span: TimelineSpan, current: RowSpan, rowId: string, limitMs: number, rules: SpanRules): TimelineSpan {
  const siblings = rowSiblings(rules.allRegionSpans, current.id, rowId)
  const length = Math.max(current.end - current.start, limitMs > 0 ? Math.min(rules.minItemDurationMs, limitMs) : rules.minItemDurationMs)
  const wanted = Number.isFinite(span.start) ? span.start : current.start
  const before = siblings.findLast((sibling) => sibling.end <= current.start)
  const after = siblings.find((sibling) => sibling.start >= current.end)
  const highest = after ? after.start - length : limitMs > 0 ? limitMs - length : wanted
  const start = Math.max(before?.end ?? 0, Math.min(wanted, highest))
  return clampItemSpan(spanOf(start, start + length), limitMs, rules.minItemDurationMs)
}

/** Where a dropped block lands, keeping its length, or null when it has to go back. */
export function resolveDropSpan(
  id: string,
  proposed: TimelineSpan,
  overRowId: string,
  rules: SpanRules,
  resolveRowId: (id: string, overRowId: string) => string | null | undefined = () => overRowId,
): { readonly span: TimelineSpan; readonly rowId: string } | null {
  const rowId = resolveRowId(id, overRowId) ?? overRowId
  const current = rules.allRegionSpans.find((listed) => listed.id === id)
  const length = current ? current.end - current.start : proposed.end - proposed.start
  const wanted = spanOf(proposed.start, proposed.start + length)
  const limitMs = limitFor(current?.rowId === clipRowId && rowId === clipRowId, wanted.end, rules.totalMs)

  const free = clampItemSpan(wanted, limitMs, rules.minItemDurationMs)
  if (!rules.hasOverlap(free, id, rowId)) return { span: free, rowId }
  const fitted = current ? fitSpanIntoGap(free, current, rowId, limitMs, rules) : free
  return rules.hasOverlap(fitted, id, rowId) ? null : { span: fitted, rowId }
}

/** A region held inside a timeline that has become shorter. */
export function clampRegionSpan(startMs: number, endMs: number, totalMs: number, minMs: number) {
  const total = Math.max(0, totalMs)
  const shortest = clampRange(minMs, 0, total)
  const start = clampRange(startMs, 0, total - shortest)
  return { startMs: start, endMs: Math.min(total, Math.max(endMs, start + shortest)) }
}

/** A sound may run on behind the end, but has to start before it. */
export function clampAudioRegionSpan(startMs: number, endMs: number, totalMs: number, minMs: number) {
  const total = Math.max(0, totalMs)
  const shortest = clampRange(minMs, 0, total)
  const start = clampRange(startMs, 0, total - shortest)
  return { startMs: start, endMs: Math.max(endMs, start + shortest) }
}
