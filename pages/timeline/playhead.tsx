import { useCallback, useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { timelineMs } from '../model/time'
import { GlowingText } from '../shell/ui/skeleton'
import { formatTimelineTime } from './ruler-ticks'
import { totalMsOf, useTimeline } from './timeline-context'

const FRAME_MS = 1000 / 30
const SECOND_MS = 1000
/** As finely as blocks name their ends. */
const TOLD_MS = 100

/** Where the preview stands. It moves without drawing anything anew. */
export function TimelinePlayhead({ isLoading }: { isLoading: boolean }) {
  const { playhead, leadInMs, tailMs } = useTimeline()
  const lineRef = useRef<HTMLDivElement>(null)
  const timeRef = useRef<HTMLSpanElement>(null)
  const totalSeconds = totalMsOf({ playhead, leadInMs, tailMs }) / SECOND_MS
  // Whoever listens for the place of a cut hears each step towards it, and a playing film is not drawn anew for that.
  const toldTime = useCallback(() => {
    const ms = playhead.timelineMs + leadInMs
    return (playhead.plays ? Math.floor(ms / SECOND_MS) * SECOND_MS : Math.round(ms / TOLD_MS) * TOLD_MS) / SECOND_MS
  }, [playhead, leadInMs])
  const [seconds, setSeconds] = useState(toldTime)

  useEffect(() => {
    const place = () => {
      lineRef.current!.style.setProperty('--at', String(playhead.timelineMs))
      // Nobody sees it otherwise, and a changed text is painted also unseen.
      if (lineRef.current!.closest('[data-hand=playhead]')) timeRef.current!.textContent = formatTimelineTime(playhead.timelineMs + leadInMs)
      setSeconds(toldTime())
    }
    place()
    return playhead.onMove(place)
  }, [playhead, leadInMs, toldTime])

  const moveByKey = (event: KeyboardEvent) => {
    const step = event.shiftKey ? SECOND_MS : FRAME_MS
    const targets: Record<string, number> = { ArrowLeft: playhead.timelineMs - step, ArrowRight: playhead.timelineMs + step, Home: -leadInMs, End: playhead.endMs + tailMs }
    const target = targets[event.key]
    if (target === undefined) return
    event.preventDefault()
    playhead.seek(timelineMs(target))
  }

  return (
    // As wide as the lane and moved by shares of itself: that way the blocks under it are not painted anew.
    <div ref={lineRef} className="pointer-events-none absolute inset-0 z-20 translate-x-[calc((var(--at)-var(--from))*var(--ms))] will-change-transform">
      <div data-playhead className="pointer-events-auto absolute inset-y-0 -left-px w-0.5 cursor-ew-resize bg-record" />
      <div
        data-playhead
        role="slider"
        tabIndex={0}
        aria-label="Playhead"
        aria-valuemin={0}
        aria-valuemax={Math.round(totalSeconds)}
        aria-valuenow={seconds}
        aria-valuetext={`${formatTimelineTime(seconds * SECOND_MS)} of ${formatTimelineTime(totalSeconds * SECOND_MS)}`}
        className="pointer-events-auto sticky top-0 -mb-4 -ml-2 grid size-4 cursor-ew-resize place-items-center rounded-full transition-transform hover:scale-110"
        onKeyDown={moveByKey}
      >
        <span className="size-2.5 rotate-45 rounded-[3px] bg-record shadow-low ring-2 ring-surface" />
      </div>
      <div className="sticky top-0 ml-3 w-fit rounded-md bg-record px-1.5 py-1 text-[11px] leading-none font-medium whitespace-nowrap text-white tabular opacity-0 transition-opacity duration-100 group-data-[hand=playhead]/canvas:opacity-100 data-[loading=true]:opacity-100" data-loading={isLoading}>
        <span ref={timeRef} hidden={isLoading} />
        {isLoading && <GlowingText text={formatTimelineTime(seconds * SECOND_MS)} />}
      </div>
    </div>
  )
}
