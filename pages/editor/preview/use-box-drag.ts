import { useRef, type MouseEvent, type PointerEvent, type RefObject } from 'react'
import { dragBox, type Box, type BoxHandle } from '../../model/dragged-box'

/** A hand that clicks is never quite still. */
const CLICK_ROOM_PX = 3

/** An arrow key moves a box, or a side of it, by this much of what it lies in. */
const KEY_STEP = 0.01
export const arrowSteps: Readonly<Record<string, { x: number; y: number }>> = {
  ArrowLeft: { x: -KEY_STEP, y: 0 },
  ArrowRight: { x: KEY_STEP, y: 0 },
  ArrowUp: { x: 0, y: -KEY_STEP },
  ArrowDown: { x: 0, y: KEY_STEP },
}

export interface BoxDragOptions {
  /** What the box lies in. */
  frame: RefObject<HTMLElement | null>
  least: number
  onDrag: (box: Box) => void
}

/** Drags a box or its sides with the pointer. `handlers` belong to an element around all of its handles. */
export function useBoxDrag({ frame, least, onDrag }: BoxDragOptions) {
  const held = useRef<{ handle: BoxHandle; box: Box; room?: Box; x: number; y: number } | null>(null)
  const pressed = useRef<Event | null>(null)
  /** Until the next press, so that the click that ends a drag is known as such. */
  const hasMoved = useRef(false)
  const pressedAt = useRef({ x: 0, y: 0 })
  const isAway = ({ clientX, clientY }: MouseEvent) => Math.hypot(clientX - pressedAt.current.x, clientY - pressedAt.current.y) > CLICK_ROOM_PX

  const move = (event: PointerEvent) => {
    if (!held.current) return
    const { clientX, clientY } = event
    const { handle, box, room, x, y } = held.current
    const by = { x: clientX - x, y: clientY - y }
    hasMoved.current ||= isAway(event)
    if (!hasMoved.current) return
    const { width, height } = frame.current!.getBoundingClientRect()
    onDrag(dragBox(box, handle, { x: by.x / width, y: by.y / height }, least, room))
  }
  const end = () => {
    held.current = null
  }
  return {
    hasMoved,
    /** Whether a click ends away from its press: the hand meant to drag, also where the box could only be clicked. */
    isAway,
    /**
     * @param handle null for a box that can only be clicked
     * @param room how far the box may go; all of what it lies in when absent
     */
    begin(event: PointerEvent, handle: BoxHandle | null, box: Box, room?: Box) {
      // A handle lies within its box, which hears of the same press. So does the page, where a press beside a dialog closes it.
      if (pressed.current === event.nativeEvent) return
      pressed.current = event.nativeEvent
      hasMoved.current = false
      pressedAt.current = { x: event.clientX, y: event.clientY }
      if (event.button !== 0 || !handle) return
      event.currentTarget.setPointerCapture(event.pointerId)
      held.current = { handle, box, room, x: event.clientX, y: event.clientY }
    },
    handlers: { onPointerMove: move, onPointerUp: end, onPointerCancel: end },
  }
}
