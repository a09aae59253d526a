/*
 * Shows the current time as a line with a slider knob, and moves it by keyboard. The line's
 * position is written straight to its style from store subscriptions, while React renders the
 * knob's label and values. Dragging isn't handled here; the strip around it does that.
 */
import { useEffect, useRef, type KeyboardEvent } from 'react'
import { timelineMs } from '../../model/time'
import { useEditor, useSession, useTransport } from '../editor'
import { timeLabel } from '../transport/time-label'
import { timelineEndMs } from '../../model/clip-map'

/**
 * One arrow press is a thirtieth of a second, whatever the recording's own frame rate: from 1000
 * ms to about 1033 ms, or to 2000 ms with Shift.
 */
const FRAME_MS = 1000 / 30
const SECOND_MS = 1000

/** Where the preview stands. It moves without drawing the strip anew. */
export function Playhead() {
  const { transport, session } = useEditor()
  const lineRef = useRef<HTMLDivElement>(null)
  const endMs = useSession(({ document, durationSec }) => timelineEndMs(document.clipRegions, durationSec * 1000))
  const label = useTransport(() => timeLabel(transport.timelineMs))

  useEffect(() => {
    const place = () => {
      const total = transport.endMs
      lineRef.current!.style.left = `${total > 0 ? (transport.timelineMs / total) * 100 : 0}%`
    }
    // The subscriptions report changes only, so the first position has to be set by hand.
    place()
    // An edit or a new duration can shift the line while the source time stays the same, hence the
    // second subscription.
    const stops = [
      transport.store.subscribe((state, before) => state.sourceMs !== before.sourceMs && place()),
      session.store.subscribe((state, before) => (state.document !== before.document || state.durationSec !== before.durationSec) && place()),
    ]
    return () => stops.forEach((stop) => stop())
  }, [transport, session])

  const moveByKey = (event: KeyboardEvent) => {
    const step = event.shiftKey ? SECOND_MS : FRAME_MS
    const targets: Record<string, number> = {
      ArrowLeft: transport.timelineMs - step,
      ArrowRight: transport.timelineMs + step,
      Home: 0,
      End: endMs,
    }
    const target = targets[event.key]
    // Other keys leave here before preventDefault and keep their usual effect, such as Tab moving
    // the focus.
    if (target === undefined) return
    event.preventDefault()
    transport.seek(timelineMs(target))
  }

  return (
    <div ref={lineRef} className="pointer-events-none absolute inset-y-0 z-20 w-0">
      <div className="absolute inset-y-0 top-2 -left-px w-0.5 rounded-full bg-record" />
      <div
        role="slider"
        tabIndex={0}
        aria-label="Playhead"
        aria-valuemin={0}
        aria-valuemax={Math.round(endMs / 1000)}
        aria-valuenow={Math.round(transport.timelineMs / 1000)}
        aria-valuetext={`${label} of ${timeLabel(endMs)}`}
        className="absolute top-0.5 -left-[6px] size-3 rounded-full bg-record shadow-low ring-2 ring-surface"
        onKeyDown={moveByKey}
      />
    </div>
  )
}
