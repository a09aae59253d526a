/*
 * Lays out the timeline's surface: a ruler that sticks to the top, the rows below it, and a lane
 * over both for whatever is placed by time. React sets the scale once as custom properties on the
 * outermost element, and things in the lane work out their own position from it in CSS. The lane
 * takes no pointer events itself, so presses reach the rows beneath, while the gesture handlers
 * sit on the outermost element.
 */
import type { ReactNode } from 'react'
import type { ClipRegion } from '../model/clip'
import { GhostPlayhead } from './hover-ghosts'
import { KeyframeMarkers } from './keyframe-markers'
import { TimelinePlayhead } from './playhead'
import { TimelineRuler } from './ruler'
import { useTimeline, useTimelineView } from './timeline-context'
import { useGestures } from './use-gestures'
import { lengthOf, type VisibleRange } from './visible-range'

export interface TimelineCanvasProps {
  range: VisibleRange
  totalMs: number
  clips: readonly ClipRegion[]
  /** The rows. */
  children: ReactNode
  isLoading?: boolean
  /** What lies over the rows, placed by time. */
  overlay?: ReactNode
}

/** The surface with ruler, rows and playhead. Everything on it is placed by a few figures that the style sheet reads. */
export function TimelineCanvas({ range, totalMs, clips, isLoading = false, children, overlay }: TimelineCanvasProps) {
  const { leadInMs } = useTimeline()
  const gestures = useGestures()
  // 0 is a valid marker at the recording's start, hence the comparison with null further down.
  const marker = useTimelineView((state) => state.pendingMarkerMs)
  // The lead-in is taken off because marker and playhead times begin after the intro. With a
  // lead-in of 1000 and a view of 1000 to 5000, --from is 0 and --ms is 0.025%, so a marker at
  // 1000 stands at 25%. That percentage refers to the lane's width and fits only children placed
  // against the lane.
  const scale = { '--from': range.startMs - leadInMs, '--to': range.endMs - leadInMs, '--all': totalMs - leadInMs, '--ms': `${100 / lengthOf(range)}%` } as React.CSSProperties
  return (
    <div
      data-canvas
      style={scale}
      className="group/canvas relative flex min-h-full touch-none flex-col pr-5 data-[hand=move]:cursor-grabbing data-[hand=playhead]:cursor-ew-resize data-[hand=resize]:cursor-ew-resize"
      {...gestures}
    >
      <div className="sticky top-0 z-20 flex shrink-0 bg-surface">
        <div data-track-header className="w-29 shrink-0" />
        <TimelineRuler range={range} durationMs={totalMs} />
      </div>
      <div id="timeline-rows" className="flex flex-1 flex-col gap-0.5">{children}</div>
      <div data-lane className="pointer-events-none absolute inset-y-0 right-5 left-29 z-20 overflow-clip [overflow-clip-margin:8px]">
        <GhostPlayhead />
        {marker !== null && (
          <div data-marker style={{ '--at': marker } as React.CSSProperties} className="absolute inset-y-0 left-[calc((var(--at)-var(--from))*var(--ms))] -ml-px w-0.5 bg-amber-500">
            <span className="sticky top-0 -ml-0.75 block size-2 rounded-full bg-amber-500" />
          </div>
        )}
        {overlay}
        <KeyframeMarkers clips={clips} />
        <TimelinePlayhead isLoading={isLoading} />
        <div
          data-readout
          data-shown={false}
          className="absolute top-1 z-30 rounded-md bg-foreground px-1.5 py-1 text-[11px] leading-none font-medium whitespace-nowrap text-background tabular opacity-0 shadow-low transition-opacity duration-100 data-[shown=true]:opacity-100"
        />
      </div>
    </div>
  )
}
