import { useRef, type PointerEvent } from 'react'
import { clampRange } from '../model/values'
import { lengthOf, panRange, type VisibleRange } from './visible-range'

export interface TimelinePanBarProps {
  range: VisibleRange
  totalMs: number
  onRangeChange: (range: VisibleRange) => void
}

/** Under the rows, while only a part of the timeline is in view: where that part lies. */
export function TimelinePanBar({ range, totalMs, onRangeChange }: TimelinePanBarProps) {
  /** How far right of the thumb's left end it is held, as a share of the track. */
  const grab = useRef<number | null>(null)
  const width = totalMs > 0 ? Math.min(1, lengthOf(range) / totalMs) : 1
  const hidden = totalMs - lengthOf(range)
  // The view may reach behind the end of a timeline that has become shorter.
  const left = hidden > 0 ? clampRange(range.startMs / totalMs, 0, 1 - width) : 0
  if (width >= 0.999999) return null

  const shareAt = ({ clientX, currentTarget }: PointerEvent<HTMLElement>) => {
    const track = currentTarget.getBoundingClientRect()
    return (clientX - track.left) / Math.max(1, track.width)
  }
  const pan = (event: PointerEvent<HTMLElement>) => {
    if (grab.current !== null) onRangeChange(panRange(range, (shareAt(event) - grab.current) * totalMs - range.startMs, totalMs))
  }
  const release = () => {
    grab.current = null
  }

  return (
    <div
      role="scrollbar"
      aria-label="Pan timeline horizontally"
      aria-orientation="horizontal"
      aria-controls="timeline-rows"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(100 * left)}
      className="group relative mr-5 ml-29 h-2 shrink-0 touch-none rounded-full bg-muted"
      onPointerDown={(event) => {
        if (event.button !== 0) return
        event.currentTarget.setPointerCapture(event.pointerId)
        grab.current = (event.target as Element).matches('[data-thumb]') ? shareAt(event) - left : width / 2
        pan(event)
      }}
      onPointerMove={pan}
      onPointerUp={release}
      onPointerCancel={release}
    >
      <div
        data-thumb
        className="absolute inset-y-0 rounded-full bg-border-strong transition-colors group-hover:bg-faint-foreground"
        style={{ left: `${Math.min(left, 0.96) * 100}%`, width: `${Math.max(100 * width, 4)}%` }}
      />
    </div>
  )
}
