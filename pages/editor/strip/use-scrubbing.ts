import { useRef, type PointerEvent, type RefObject } from 'react'
import { timelineMs, type TimelineMs } from '../../model/time'
import { clampRange } from '../../model/values'
import { useEditor } from '../editor'

/** A press that moves less than this is a click. */
const CLICK_PX = 3

export interface ScrubbingOptions {
  /** The stretch of the page that stands for the whole timeline. */
  trackRef: RefObject<HTMLElement | null>
  /** Follows the pointer while it is over the strip; null when it has gone. */
  onPoint: (time: TimelineMs | null, dragging: boolean) => void
  onClick: (target: Element) => void
}

/** Lets the pointer take the playhead along. */
export function useScrubbing({ trackRef, onPoint, onClick }: ScrubbingOptions) {
  const { transport } = useEditor()
  const press = useRef<{ x: number; target: Element; hasMoved: boolean } | null>(null)

  const timeAt = (event: PointerEvent): TimelineMs => {
    const { left, width } = trackRef.current!.getBoundingClientRect()
    return timelineMs(clampRange((event.clientX - left) / width, 0, 1) * transport.endMs)
  }
  const follow = (event: PointerEvent) => {
    const time = timeAt(event)
    onPoint(time, press.current !== null)
    if (press.current) transport.drag(time)
  }
  const release = () => {
    press.current = null
    transport.drop()
  }

  return {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return
      event.currentTarget.setPointerCapture(event.pointerId)
      press.current = { x: event.clientX, target: event.target as Element, hasMoved: false }
      follow(event)
    },
    onPointerMove(event: PointerEvent) {
      if (press.current && Math.abs(event.clientX - press.current.x) > CLICK_PX) press.current.hasMoved = true
      follow(event)
    },
    onPointerUp(event: PointerEvent) {
      if (press.current && !press.current.hasMoved) onClick(press.current.target)
      release()
      follow(event)
    },
    onPointerCancel: release,
    onPointerLeave: () => press.current || onPoint(null, false),
  }
}
