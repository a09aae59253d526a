import { useDeferredValue, type ReactNode } from 'react'
import type { Selection } from '../model/selection'
import type { TimelineItemData } from '../model/timeline-items'
import { SourceAudioTimelineItem } from './audio-timeline-item'
import { GhostZoom } from './hover-ghosts'
import { ClipRowGridLines } from './ruler'
import { TimelineItem } from './timeline-item'
import { useTimeline, useTimelineView } from './timeline-context'
import { TrackHeader } from './track-header'
import type { TrackRow } from './track-rows'
import { lengthOf, type VisibleRange } from './visible-range'

/** What can be done with a whole row. */
export interface TrackRailActions {
  readonly mutedRowIds: readonly string[]
  readonly allSelectedRowIds: readonly string[]
  onSelectAllInRow(rowId: string): void
  onToggleRowMute(rowId: string): void
}

export interface TimelineTrackRailProps {
  rows: readonly TrackRow[]
  selection: Selection | null
  range: VisibleRange
  totalMs: number
  leadInMs: number
  rail: TrackRailActions
}

/** Narrower than about this, a block has no room for a word. */
const tinyPx = 44

/** The rows and their blocks. Only those in view are in the page. */
export function TimelineTrackRail({ rows, selection, range, totalMs, leadInMs, rail }: TimelineTrackRailProps) {
  const isDragging = useTimelineView((state) => state.isDragging)
  // A drag moves others by the width of the view at most: so far beside it they have to be at hand.
  const margin = isDragging ? lengthOf(range) : 0
  const isInView = ({ span }: TimelineItemData) => span.endMs + leadInMs > range.startMs - margin && span.startMs + leadInMs < range.endMs + margin
  // On the way closer in, blocks get their texts when the hand rests, and not hundreds of them within one frame.
  const nowTinyMs = (lengthOf(range) / innerWidth) * tinyPx
  const tinyMs = Math.max(nowTinyMs, useDeferredValue(nowTinyMs))
  const isSelected = (item: TimelineItemData) => selection !== null && selection.kind === item.variant && selection.ids.includes(item.id)

  return rows.map((row) => {
    const { sourceAudio } = row
    return (
      <TimelineRow key={row.rowId} row={row} rail={rail}>
        {row.kind === 'clip' && <ClipRowGridLines range={range} durationMs={totalMs} />}
        {row.kind === 'clip' && row.count === 0 && <span className="absolute inset-0 grid place-items-center text-[11px] text-faint-foreground">Press C to split clip</span>}
        {row.kind === 'zoom' && <GhostZoom />}
        {row.items.filter(isInView).map((item) =>
          sourceAudio && item.variant === 'clip' ? (
            <SourceAudioTimelineItem key={item.id} item={item} track={sourceAudio} isSelected={isSelected(item)} />
          ) : (
            <TimelineItem key={item.id} item={item} isSelected={isSelected(item)} isTiny={item.span.endMs - item.span.startMs < tinyMs} />
          ),
        )}
      </TimelineRow>
    )
  })
}

function TimelineRow({ row, rail, children }: { row: TrackRow; rail: TrackRailActions; children: ReactNode }) {
  const isCollapsed = useTimelineView((state) => state.collapsedRowIds.includes(row.rowId))
  const { view } = useTimeline()
  const isMuted = rail.mutedRowIds.includes(row.rowId)
  return (
    <div data-row={row.rowId} data-collapsed={isCollapsed} className="flex max-h-10 min-h-5.5 flex-1 data-[collapsed=true]:max-h-4 data-[collapsed=true]:min-h-4">
      <TrackHeader
        track={row}
        isMuted={isMuted}
        isCollapsed={isCollapsed}
        isAllSelected={rail.allSelectedRowIds.includes(row.rowId)}
        onSelectAll={rail.onSelectAllInRow}
        onToggleMute={rail.onToggleRowMute}
        onToggleCollapse={(id) => view.toggleCollapsed(id)}
      />
      <div
        data-zoom-lane={row.kind === 'zoom' && !isCollapsed ? '' : undefined}
        data-muted={isMuted}
        className="relative flex-1 overflow-x-clip rounded-md bg-muted/55 data-[muted=true]:opacity-45"
      >
        {!isCollapsed && children}
      </div>
    </div>
  )
}
