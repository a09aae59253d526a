// Where a block may lie on the timeline: how long it is at least, inside the recording's part between intro and outro, and
// clear of its neighbours. Fractions are allowed while dragging.
import type { Span } from './region'
import type { TimelineMs } from './time'
import { clipRowId } from './timeline-rows'
import { clampRange } from './values'

/** A block that others must keep clear of. */
export interface RowSpan extends Span {
  readonly id: string
  readonly rowId: string
}

export const minItemDurationMs = 100
export const minVisibleRangeMs = 300

const spanOf = <Time extends number = TimelineMs>(start: number, end: number): Span<Time> => ({ startMs: start as Time, endMs: end as Time })

/** Keeps the start where it can: a short block grows at its end, one past the timeline's end moves back. */
export function clampItemSpan({ startMs: start, endMs: end }: Span, totalMs: number, minMs: number): Span {
  const wanted = Math.max(end - start, 0)
  const from = Number.isFinite(start) ? start : 0
  const shortest = Math.max(minMs, 1)
  if (totalMs === 0) return spanOf(Math.max(0, from), Math.max(0, from) + Math.max(wanted, shortest))
  const length = Math.min(Math.max(wanted, Math.min(shortest, totalMs)), totalMs)
  const at = Math.max(0, Math.min(from, totalMs - length))
  return spanOf(at, at + length)
}

/** Holds the visible part of the timeline inside it. */
export function clampVisibleRange<Time extends number>({ startMs: start, endMs: end }: Span<Time>, totalMs: number, minVisibleMs: number): Span<Time> {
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
  readonly hasOverlap: (span: Span, id: string, rowId?: string) => boolean
}

/** The other blocks on a row, or on the block's own row, in order of start. */
function rowSiblings(spans: readonly RowSpan[], id: string, rowId = spans.find((span) => span.id === id)?.rowId) {
  return spans.filter((span) => span.id !== id && span.rowId === rowId).toSorted((a, b) => a.startMs - b.startMs)
}

/** Pulls the edges back to the neighbours they ran into. */
function trimSpanToNeighbours(span: Span, id: string, rules: SpanRules): Span {
  let { startMs: start, endMs: end }: Span<number> = span
  for (const sibling of rowSiblings(rules.allRegionSpans, id)) {
    if (end > sibling.startMs && start < sibling.startMs) end = sibling.startMs
    if (start < sibling.endMs && end > sibling.endMs) start = sibling.endMs
  }
  const shortest = rules.totalMs === 0 ? rules.minItemDurationMs : Math.min(rules.minItemDurationMs, rules.totalMs)
  if (end - start < shortest) {
    const current = rules.allRegionSpans.find((listed) => listed.id === id)
    const isLeftEdge = current !== undefined && span.startMs !== current.startMs && span.endMs === current.endMs
    if (isLeftEdge) start = end - shortest
    else end = start + shortest
  }
  return spanOf(Math.max(0, start), rules.totalMs === 0 ? end : Math.min(end, rules.totalMs))
}

/** How far a block may reach. A clip may go behind the end: the timeline grows with it. */
const limitFor = (isClip: boolean, end: number, totalMs: number) => (isClip ? Math.max(totalMs, Math.ceil(end)) : totalMs)

/** The span that a resized block takes, or null when it has to stay as it was. */
export function resolveResizeSpan(id: string, proposed: Span, rules: SpanRules): Span | null {
  const isClip = rules.allRegionSpans.some((listed) => listed.id === id && listed.rowId === clipRowId)
  const limitMs = limitFor(isClip, proposed.endMs, rules.totalMs)
  const clamp = (span: Span) => clampItemSpan(span, limitMs, rules.minItemDurationMs)
  // The dragged edge stops at the timeline's end; the other one must not be pushed away by it.
  const free = clamp(limitMs === 0 ? proposed : spanOf(Math.max(0, proposed.startMs), Math.min(proposed.endMs, limitMs)))
  if (!rules.hasOverlap(free, id)) return free
  const trimmed = clamp(trimSpanToNeighbours(free, id, rules))
  return rules.hasOverlap(trimmed, id) ? null : trimmed
}

/** The place nearest to the wanted one between the neighbours that the block has now. */
function fitSpanIntoGap(span: Span, current: RowSpan, rowId: string, limitMs: number, rules: SpanRules): Span {
  const siblings = rowSiblings(rules.allRegionSpans, current.id, rowId)
  const length = Math.max(current.endMs - current.startMs, limitMs > 0 ? Math.min(rules.minItemDurationMs, limitMs) : rules.minItemDurationMs)
  const wanted = Number.isFinite(span.startMs) ? span.startMs : current.startMs
  const before = siblings.findLast((sibling) => sibling.endMs <= current.startMs)
  const after = siblings.find((sibling) => sibling.startMs >= current.endMs)
  const highest = after ? after.startMs - length : limitMs > 0 ? limitMs - length : wanted
  const start = Math.max(before?.endMs ?? 0, Math.min(wanted, highest))
  return clampItemSpan(spanOf(start, start + length), limitMs, rules.minItemDurationMs)
}

/** Where a dropped block lands, keeping its length, or null when it has to go back. */
export function resolveDropSpan(
  id: string,
  proposed: Span,
  overRowId: string,
  rules: SpanRules,
  resolveRowId: (id: string, overRowId: string) => string | null | undefined = () => overRowId,
): { readonly span: Span; readonly rowId: string } | null {
  const rowId = resolveRowId(id, overRowId) ?? overRowId
  const current = rules.allRegionSpans.find((listed) => listed.id === id)
  const length = current ? current.endMs - current.startMs : proposed.endMs - proposed.startMs
  const wanted = spanOf(proposed.startMs, proposed.startMs + length)
  const limitMs = limitFor(current?.rowId === clipRowId && rowId === clipRowId, wanted.endMs, rules.totalMs)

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
