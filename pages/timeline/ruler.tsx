/*
 * Draws the time scale twice from the same visible range: as labelled ticks at the top, and as
 * faint lines in the clip row. Both count from the start of the intro and take each position from
 * one function, so ticks and lines stay aligned. The ruler also listens to the playhead, to stress
 * the label it stands on.
 */
import { memo, useCallback, useSyncExternalStore } from 'react'
import { clipRowId } from '../model/timeline-rows'
import { formatRulerLabel, multiplesWithin, pickRulerInterval, rulerTicks } from './ruler-ticks'
import { useTimeline } from './timeline-context'
import { lengthOf, type VisibleRange } from './visible-range'

export interface RulerProps {
  range: VisibleRange
  /** Of the whole timeline. */
  durationMs: number
}

/**
 * The range is the divisor and must have a length: from 2000 to 6000 ms, a time of 3000 lies at
 * 25%.
 */
const placeAt = (ms: number, { startMs, endMs }: VisibleRange) => `${((ms - startMs) / (endMs - startMs)) * 100}%`

export const TimelineRuler = memo(function TimelineRuler({ range, durationMs }: RulerProps) {
  const { playhead, leadInMs } = useTimeline()
  const intervalMs = pickRulerInterval(lengthOf(range))
  const { markers, minor } = rulerTicks(range.startMs, range.endMs, durationMs)
  // The snapshot is a marker or undefined, so moves between markers draw nothing anew. Playhead
  // times begin after the intro: with a lead-in of 2000, the marker at 5000 is current while the
  // playhead is within 1 ms of 3000.
  const current = useSyncExternalStore(
    useCallback((listener: () => void) => playhead.onMove(listener), [playhead]),
    () => markers.find((ms) => Math.abs(ms - leadInMs - playhead.timelineMs) <= 1),
  )
  return (
    <div aria-hidden className="relative h-8 flex-1 text-[10px] text-faint-foreground tabular">
      {minor.map((ms) => <span key={ms} className="absolute bottom-1 h-1 w-px bg-border-strong" style={{ left: placeAt(ms, range) }} />)}
      {markers.map((ms) => (
        <span key={ms} className="absolute bottom-1 flex h-6 w-0 flex-col items-center justify-end gap-1" style={{ left: placeAt(ms, range) }}>
          <span data-current={ms === current} data-at={ms <= range.startMs ? 'start' : ms >= range.endMs - 1 ? 'end' : 'middle'} className="leading-none whitespace-nowrap data-[current=true]:font-semibold data-[current=true]:text-accent-text data-[at=end]:self-end data-[at=start]:self-start data-[at=start]:pl-2">
            {formatRulerLabel(ms, intervalMs)}
          </span>
          <span className="h-1.5 w-px shrink-0 bg-faint-foreground" />
        </span>
      ))}
    </div>
  )
})

/** Round times, faintly, behind the clips. */
export const ClipRowGridLines = memo(function ClipRowGridLines({ range, durationMs }: RulerProps) {
  // A duration of 0 sets no limit, and the view's own end counts.
  const end = Math.min(range.endMs, durationMs > 0 ? durationMs : range.endMs)
  return multiplesWithin(pickRulerInterval(lengthOf(range)), range.startMs, end)
    .filter((ms) => ms > range.startMs && ms < end)
    .map((ms) => <span key={`${clipRowId}-${ms}`} aria-hidden className="pointer-events-none absolute inset-y-[7.5%] w-px bg-border-strong/70" style={{ left: placeAt(ms, range) }} />)
})
