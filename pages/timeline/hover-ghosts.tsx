/*
 * Shows what a click would do while the pointer hovers with no button held: a faint line for the
 * playhead, and on the free zoom row the zoom to be added. Both ghosts are moved through CSS
 * variables on their own elements, so following the pointer needs no render.
 */
import { PlusIcon } from '@phosphor-icons/react'
import { useEffect, useRef } from 'react'
import { roomForZoom } from '../model/placement'
import { placedOnLane } from './block'
import { useTimeline } from './timeline-context'
import { TrackSurface } from './track-surface'

/** Over the canvas: the moment under the pointer. */
export function GhostPlayhead() {
  const timeline = useTimeline()
  const ref = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const ghost = ref.current!
    const canvas = ghost.closest<HTMLElement>('[data-canvas]')!
    const surface = new TrackSurface(timeline, canvas)
    // Read through momentAt as in scrub, so the line stands where a click would put the playhead.
    return followPointer(canvas, ghost, (event) => ghost.style.setProperty('--at', String(surface.momentAt(event.clientX))))
  }, [timeline])
  return <div ref={ref} hidden className="absolute inset-y-0 left-[calc((var(--at)-var(--from))*var(--ms))] w-px bg-foreground/20" />
}

/** On the free zoom row: the zoom that a click would add. */
export function GhostZoom() {
  const timeline = useTimeline()
  const ref = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const ghost = ref.current!
    const surface = new TrackSurface(timeline, ghost.closest<HTMLElement>('[data-canvas]')!)
    // The parent listens, since the ghost starts hidden and lets pointer events through.
    return followPointer(ghost.parentElement!, ghost, (event) => {
      const { document, durationSec } = timeline.session.state
      const isFree = !(event.target as Element).closest('[data-region]')
      // The same question that placeZoom asks on a click, so both come to the same span.
      const room = isFree ? roomForZoom(document, surface.timeAt(event.clientX), durationSec * 1000) : null
      // followPointer has just unhidden the ghost, so it must be hidden again where no zoom fits.
      ghost.hidden = room === null
      if (!room) return
      ghost.style.setProperty('--at', String(room.startMs))
      ghost.style.setProperty('--end', String(room.endMs))
    })
  }, [timeline])
  return (
    <div ref={ref} hidden className={`${placedOnLane} pointer-events-none inset-y-[7.5%] grid min-w-4.5 place-items-center rounded-md bg-violet-500/25 text-violet-700 inset-ring inset-ring-violet-500/50 [&[hidden]]:hidden dark:text-violet-200`}>
      <PlusIcon size={12} weight="bold" />
    </div>
  )
}

/** Shows something while a pointer that holds nothing is over a place. Answers how to end it. */
function followPointer(place: HTMLElement, ghost: HTMLElement, move: (event: PointerEvent) => void): () => void {
  const ends = new AbortController()
  const { signal } = ends
  place.addEventListener('pointermove', (event) => {
    ghost.hidden = event.buttons !== 0
    if (event.buttons === 0) move(event)
  }, { signal })
  // A press hides the ghost at once, and it stays hidden through a drag until the pointer moves
  // with no button held.
  for (const end of ['pointerleave', 'pointerdown']) place.addEventListener(end, () => (ghost.hidden = true), { signal })
  // One abort takes off all three listeners; the effects use this as their cleanup.
  return () => ends.abort()
}
