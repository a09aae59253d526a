/*
 * Turns pointer presses on a block into a move, a resize or a click. A press remembers the item as
 * it was; moves only update the dragged span, which the caller draws instead of the stored one.
 * Release works out the span once more and commits it, so a drag makes one change to the document,
 * and a cancelled one makes none.
 */
import { useRef, useState, type PointerEvent, type RefObject } from 'react'
import type { Span } from '../../model/region'
import { changeItemSpan, dropItem, resizeItem, timelineItems, type TimelineItemData } from '../../model/timeline-items'
import { useEditor } from '../editor'

/** What of a block is held: all of it, or one end. */
export type Grip = 'body' | 'start' | 'end'

interface Press {
  item: TimelineItemData
  grip: Grip
  x: number
  hasMoved: boolean
}

const CLICK_PX = 3

/** Lets blocks be moved and resized. The document changes once, when they are let go. */
export function useBlockDrag(trackRef: RefObject<HTMLElement | null>, onClick: (event: PointerEvent) => void) {
  const { session, transport } = useEditor()
  const press = useRef<Press | null>(null)
  const [dragged, setDragged] = useState<{ id: string; span: Span } | null>(null)

  /** Where the block comes to lie; where it may not go, it stays. */
  const spanFor = ({ item: { id, rowId, span }, grip, x }: Press, pointerX: number): Span | null => {
    const { document } = session.state
    const totalMs = transport.endMs
    // On a 1000 px track of 60 s, 50 px are 3000 ms. A block at 10000–14000 is then proposed as
    // 13000–17000 by its body, 13000–14000 by its start and 10000–17000 by its end. The distance
    // counts from the press, so moves don't add up.
    const movedMs = ((pointerX - x) / trackRef.current!.clientWidth) * totalMs
    const proposed = { startMs: span.startMs + (grip === 'end' ? 0 : movedMs), endMs: span.endMs + (grip === 'start' ? 0 : movedMs) } as Span
    return grip === 'body' ? (dropItem(document, totalMs, id, proposed, rowId)?.span ?? null) : resizeItem(document, totalMs, id, proposed)
  }

  const end = (event: PointerEvent, isDropped: boolean) => {
    const { current } = press
    press.current = null
    setDragged(null)
    transport.drop()
    if (!current || !isDropped) return
    if (!current.hasMoved) return onClick(event)
    const span = spanFor(current, event.clientX)
    if (span) session.commit((document) => changeItemSpan(document, transport.endMs, current.item.id, span))
  }

  const gripHandlers = (id: string, grip: Grip) => ({
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return
      // Otherwise the strip beneath would take the press as scrubbing and move the playhead.
      event.stopPropagation()
      event.currentTarget.setPointerCapture(event.pointerId)
      const item = timelineItems(session.state.document, false).find((candidate) => candidate.id === id)!
      press.current = { item, grip, x: event.clientX, hasMoved: false }
    },
    onPointerMove(event: PointerEvent) {
      const { current } = press
      if (!current) return
      // Reached only during a press, so plain hovering still goes on to the strip's time marker.
      event.stopPropagation()
      // Stays true once set: a block brought back to where it started is dropped, not clicked.
      current.hasMoved ||= Math.abs(event.clientX - current.x) > CLICK_PX
      const span = current.hasMoved && spanFor(current, event.clientX)
      // Over a forbidden place the block keeps the last span that was allowed.
      if (!span) return
      setDragged({ id, span })
      // The preview shows the picture at the end that is being moved.
      if (grip !== 'body') transport.drag(grip === 'start' ? span.startMs : span.endMs)
    },
    onPointerUp(event: PointerEvent) {
      event.stopPropagation()
      end(event, true)
    },
    onPointerCancel: (event: PointerEvent) => end(event, false),
  })

  return { dragged, gripHandlers }
}
