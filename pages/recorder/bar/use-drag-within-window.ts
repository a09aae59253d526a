import { useRef, type PointerEvent, type RefObject } from 'react'

const within = (edge: number, room: number) => Math.min(Math.max(edge, 0), Math.max(room, 0))

/** A handler for the grip by which an element is moved, never beyond the window's edges. */
export function useDragWithinWindow(element: RefObject<HTMLElement | null>) {
  const offset = useRef({ x: 0, y: 0 })

  return (press: PointerEvent<HTMLElement>) => {
    const moved = element.current
    if (press.button !== 0 || !moved) return
    press.preventDefault()
    const grip: HTMLElement = press.currentTarget
    grip.setPointerCapture(press.pointerId)

    const { left, top, width, height } = moved.getBoundingClientRect()
    const origin = offset.current
    let { clientX, clientY } = press
    let frame = 0
    const place = () => {
      frame = 0
      offset.current = {
        x: origin.x + within(left + clientX - press.clientX, innerWidth - width) - left,
        y: origin.y + within(top + clientY - press.clientY, innerHeight - height) - top,
      }
      // Straight to the element: a drag must not render the bar sixty times a second.
      moved.style.translate = `${offset.current.x}px ${offset.current.y}px`
    }
    const released = new AbortController()
    grip.addEventListener('pointermove', (event) => {
      ;({ clientX, clientY } = event)
      frame ||= requestAnimationFrame(place)
    }, released)
    for (const end of ['pointerup', 'pointercancel'] as const) {
      grip.addEventListener(end, () => {
        released.abort()
        if (frame) cancelAnimationFrame(frame)
        place()
      }, released)
    }
  }
}
