/*
 * Hands wheel turns to wheelMove and shows the panned or zoomed range; where it gives nothing, the
 * event is left to scroll the rows.
 */
import { useEffect, type RefObject } from 'react'
import { viewableMsOf, type Timeline } from './timeline-context'
import { TrackSurface } from './track-surface'
import { lengthOf, panRange, wheelMove, zoomRangeAround } from './visible-range'

/** Lets the wheel pan and zoom the timeline. */
export function useWheel(scrollRef: RefObject<HTMLElement | null>, timeline: Timeline): void {
  useEffect(() => {
    const scroll = scrollRef.current!
    const surface = new TrackSurface(timeline, scroll)
    const turn = (event: WheelEvent) => {
      const totalMs = viewableMsOf(timeline)
      const move = totalMs > 0 ? wheelMove(event, scroll.scrollHeight > scroll.clientHeight + 1) : null
      if (!move) return
      event.preventDefault()
      const { range } = timeline.view.state
      // Pixels become time at the current scale: 100 of them on a lane 1000 wide with 20 s in view
      // are 2000 ms, by which the range moves or, when zooming, grows.
      const byMs = (move.pixels / Math.max(1, surface.widthPx)) * lengthOf(range)
      timeline.view.show(move.kind === 'pan' ? panRange(range, byMs, totalMs) : zoomRangeAround(range, surface.shareAt(event.clientX), byMs, totalMs))
    }
    // Only such a listener may keep the page from scrolling.
    scroll.addEventListener('wheel', turn, { passive: false })
    return () => scroll.removeEventListener('wheel', turn)
  }, [scrollRef, timeline])
}
