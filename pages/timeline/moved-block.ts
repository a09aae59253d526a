import type { Edit, EditorDocument } from '../model/editor-document'
import type { Span } from '../model/region'
import { changeItemSpan, dropItem, resizeItem, type TimelineItemData } from '../model/timeline-items'

/** What of a block is held: all of it, or one end. */
export type Grip = 'body' | 'start' | 'end'

export interface BlockMove {
  readonly item: Pick<TimelineItemData, 'id' | 'span'>
  readonly grip: Grip
  readonly byMs: number
  /** The row that the block lies over; none when it was taken off all of them. */
  readonly overRowId: string | null
}

/** What becomes of the document when a block is let go, or null when it has to go back. */
export function moveBlock(document: EditorDocument, totalMs: number, { item: { id, span }, grip, byMs, overRowId }: BlockMove): Edit | null {
  const proposed = { startMs: span.startMs + (grip === 'end' ? 0 : byMs), endMs: span.endMs + (grip === 'start' ? 0 : byMs) } as Span
  if (grip === 'body') {
    const place = overRowId === null ? null : dropItem(document, totalMs, id, proposed, overRowId)
    return place && changeItemSpan(document, id, place.span, place.rowId)
  }
  const resized = resizeItem(document, totalMs, id, proposed)
  return resized && changeItemSpan(document, id, resized)
}
