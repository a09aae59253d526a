import { useRef, useState, type PointerEvent, type RefObject } from 'react'
import type { TimelineMs } from '../../model/time'
import { minItemDurationMs, resolveDropSpan, resolveResizeSpan, type TimelineSpan } from '../../model/span-rules'
import { changeItemSpan, hasOverlap, regionSpans, timelineItems, toRegionSpan } from '../../model/timeline-items'
import { useEditor } from '../editor'

/** What of a block is held: all of it, or one end. */
export type Grip = 'body' | 'start' | 'end'

interface Press {
  id: string
  grip: Grip
  x: number
  span: TimelineSpan
  hasMoved: boolean
}

const CLICK_PX = 3
const leadInMs = 0

/** Lets blocks be moved and resized. The document changes once, when they are let go. */
export function useBlockDrag(trackRef: RefObject<HTMLElement | null>, onClick: (event: PointerEvent) => void) {
  const { session, transport } = useEditor()
  const press = useRef<Press | null>(null)
  const [dragged, setDragged] = useState<{ id: string; span: TimelineSpan } | null>(null)

  /** Where the block comes to lie; where it may not go, it stays. */
  const spanFor = ({ id, grip, x, span }: Press, pointerX: number): TimelineSpan | null => {
    const { document } = session.state
    const totalMs = transport.endMs
    const movedMs = ((pointerX - x) / trackRef.current!.clientWidth) * totalMs
    const proposed = { start: span.start + (grip === 'end' ? 0 : movedMs), end: span.end + (grip === 'start' ? 0 : movedMs) } as TimelineSpan
    const items = timelineItems(document, leadInMs, false)
    const rules = {
      totalMs,
      minItemDurationMs,
      allRegionSpans: regionSpans(items),
      hasOverlap: (wanted: TimelineSpan, blockId: string, rowId?: string) => hasOverlap(document, leadInMs, wanted, blockId, rowId),
    }
    if (grip !== 'body') return resolveResizeSpan(id, proposed, rules)
    return resolveDropSpan(id, proposed, items.find((item) => item.id === id)!.rowId, rules)?.span ?? null
  }

  const end = (event: PointerEvent, isDropped: boolean) => {
    const { current } = press
    press.current = null
    setDragged(null)
    transport.drop()
    if (!current || !isDropped) return
    if (!current.hasMoved) return onClick(event)
    const span = spanFor(current, event.clientX)
    if (span) session.commit((document) => changeItemSpan(document, { leadInMs, totalMs: transport.endMs }, current.id, span))
  }

  const gripHandlers = (id: string, grip: Grip) => ({
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return
      event.stopPropagation()
      event.currentTarget.setPointerCapture(event.pointerId)
      const { span } = timelineItems(session.state.document, leadInMs, false).find((item) => item.id === id)!
      press.current = { id, grip, x: event.clientX, span, hasMoved: false }
    },
    onPointerMove(event: PointerEvent) {
      const { current } = press
      if (!current) return
      event.stopPropagation()
      current.hasMoved ||= Math.abs(event.clientX - current.x) > CLICK_PX
      const span = current.hasMoved && spanFor(current, event.clientX)
      if (!span) return
      setDragged({ id, span })
      // The preview shows the picture at the end that is being moved.
      const { startMs, endMs } = toRegionSpan(span, leadInMs)
      if (grip !== 'body') transport.drag((grip === 'start' ? startMs : endMs) as TimelineMs)
    },
    onPointerUp(event: PointerEvent) {
      event.stopPropagation()
      end(event, true)
    },
    onPointerCancel: (event: PointerEvent) => end(event, false),
  })

  return { dragged, gripHandlers }
}
