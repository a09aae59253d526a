/*
 * Turns presses on the timeline into gestures, one held at a time in a shared ref. A press asks
 * beginGesture for one; moves only note the newest place and request a frame, in which step pans
 * the view and passes that place on. Lifting, cancelling and Escape all go through release, which
 * empties the ref first, so a gesture is finished once at most.
 */
import { useEffect, useRef, type PointerEvent } from 'react'
import { clampRange } from '../model/values'
import { beginGesture, clickPx, type Gesture, type Point } from './gestures'
import { useTimeline } from './timeline-context'
import { TrackSurface } from './track-surface'
import { lengthOf, panRange } from './visible-range'

/** The share of the width at either end in which a held block moves the timeline: by its whole length in so many frames. */
const edgeShare = 0.08
const panFrames = 120

interface Held {
  readonly gesture: Gesture
  readonly surface: TrackSurface
  readonly from: Point
  readonly ends: AbortController
  at: Point
  hasMoved: boolean
  frame: number
}

/** Lets the pointer work on the timeline: one press, one gesture, at most one step of it a frame. */
export function useGestures() {
  const timeline = useTimeline()
  const { view } = timeline
  const held = useRef<Held | null>(null)

  const step = () => {
    const { current } = held
    if (!current) return
    // Zero means that no frame is waiting, which lets the next pointer move ask for one.
    current.frame = 0
    const { gesture, surface, at, from } = current
    if (gesture.pans) {
      const { range } = view.state
      const length = lengthOf(range)
      const share = surface.shareAt(at.x)
      // Only the edge on the side to which the pointer went from the press counts. At share 0.96
      // on the right, depth is 0.04, half of the edge zone, so this frame pans by half the length
      // / 120; in the middle depth is 0.
      const depth = at.x > from.x ? Math.max(0, share - 1 + edgeShare) : Math.min(0, share - edgeShare)
      const panned = panRange(range, (clampRange(depth / edgeShare, -1, 1) * length) / panFrames, view.endMs + (gesture.pans === 'behind-end' ? edgeShare * length : 0))
      view.show(panned)
      // Goes on without pointer events while the rows or the range still move; at the timeline's
      // end panRange gives the same start.
      if (surface.scrollAt(at.y) || panned.startMs !== range.startMs) current.frame = requestAnimationFrame(step)
    }
    gesture.move?.(at)
  }

  const release = (finish: (current: Held) => void) => {
    const { current } = held
    if (!current) return
    held.current = null
    cancelAnimationFrame(current.frame)
    current.ends.abort()
    finish(current)
  }
  const cancel = () => release(({ gesture }) => gesture.cancel?.())

  // The timeline may go away under the hand, with its recording. What the gesture would take back is another one's then.
  useEffect(() => () => {
    const { current } = held
    held.current = null
    if (current) cancelAnimationFrame(current.frame)
    current?.ends.abort()
    view.store.setState({ isDragging: false })
  }, [view])

  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0 || held.current) return
      const { currentTarget: root, pointerId, clientX: x, clientY: y, shiftKey: shift, ctrlKey, metaKey } = event
      const surface = new TrackSurface(timeline, root)
      const gesture = beginGesture(timeline, surface, { target: event.target as Element, x, y, shift, meta: ctrlKey || metaKey })
      if (!gesture) return
      root.setPointerCapture(pointerId)
      const ends = new AbortController()
      window.addEventListener('keydown', ({ key }) => key === 'Escape' && cancel(), { capture: true, signal: ends.signal })
      held.current = { gesture, surface, from: { x, y }, at: { x, y }, ends, hasMoved: false, frame: 0 }
    },
    onPointerMove({ clientX: x, clientY: y }: PointerEvent) {
      const { current } = held
      if (!current) return
      current.at = { x, y }
      // Stays true once set: a drag that comes back to its start still ends as moved.
      current.hasMoved ||= Math.max(Math.abs(x - current.from.x), Math.abs(y - current.from.y)) > clickPx
      if (current.hasMoved) current.frame ||= requestAnimationFrame(step)
    },
    // release drops a waiting frame, so move may not get the last place; end is given it directly.
    onPointerUp: ({ clientX: x, clientY: y }: PointerEvent) => release(({ gesture, hasMoved }) => gesture.end?.({ x, y }, hasMoved)),
    onPointerCancel: cancel,
  }
}
