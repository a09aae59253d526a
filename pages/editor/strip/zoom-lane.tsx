/*
 * Draws the zooms as blocks on a line and joins them to useBlockDrag, which reports a click back
 * to select. The body of a block moves it, and its two ends resize it. While one is dragged, its
 * span comes from the hook; the document's own regions are drawn otherwise. The track's ref is
 * passed on because distances are measured against the whole timeline.
 */
import { MagnifyingGlassPlusIcon } from '@phosphor-icons/react'
import type { PointerEvent, RefObject } from 'react'
import { timelineEndMs } from '../../model/clip-map'
import { selectedIds } from '../../model/selection'
import { selectZoom } from '../../model/selection-edits'
import { useEditor, useSession } from '../editor'
import { timeLabel } from '../transport/time-label'
import { placeOf } from './place'
import { useBlockDrag } from './use-block-drag'

/** The zooms, to be selected, moved and made longer or shorter. */
export function ZoomLane({ trackRef }: { trackRef: RefObject<HTMLElement | null> }) {
  const { session, transport } = useEditor()
  const document = useSession((state) => state.document)
  const durationSec = useSession((state) => state.durationSec)
  const { zoomRegions } = document
  const selected = selectedIds(document, 'zoom')
  const endMs = timelineEndMs(document.clipRegions, durationSec * 1000)

  const select = (event: PointerEvent) => {
    // The event's current target is the grip, either the body or an end, so the id is looked up on
    // the block around it.
    const id = (event.currentTarget as HTMLElement).closest<HTMLElement>('[data-zoom]')!.dataset.zoom!
    const { shiftKey: shift, metaKey, ctrlKey } = event
    // The Command and Control keys count as the same modifier.
    session.select((current) => selectZoom(current, id, { shift, meta: metaKey || ctrlKey }))
    // Its settings show their effect where the zoom is.
    const zoom = zoomRegions.find((region) => region.id === id)!
    // Both ends count as inside: for a zoom at 5000–8000 ms, a playhead at 8000 stays, and one at
    // 9000 goes to 5000.
    const { timelineMs } = transport
    if (timelineMs < zoom.startMs || timelineMs > zoom.endMs) transport.seek(zoom.startMs)
  }
  const { dragged, gripHandlers } = useBlockDrag(trackRef, select)

  return (
    <div className="relative h-5">
      <div className="absolute inset-x-0 top-1/2 h-px bg-border" />
      {zoomRegions.map((zoom) => {
        // Place and title both use this span, so the times in the title follow the drag. The ends
        // take at most a quarter of the block's width apiece, which leaves at least half of a
        // narrow block for moving it.
        const span = dragged?.id === zoom.id ? dragged.span : zoom
        return (
          <div
            key={zoom.id}
            data-zoom={zoom.id}
            data-selected={selected.includes(zoom.id)}
            title={`Zoom ${timeLabel(span.startMs)}–${timeLabel(span.endMs)}`}
            className="group absolute inset-y-0 min-w-2 cursor-grab rounded-full bg-accent text-accent-foreground transition-colors duration-100 hover:bg-accent-hover active:cursor-grabbing data-[selected=true]:outline-2 data-[selected=true]:outline-offset-1 data-[selected=true]:outline-accent-text"
            style={placeOf(span, endMs)}
          >
            <div className="flex size-full items-center justify-center overflow-hidden" {...gripHandlers(zoom.id, 'body')}>
              <MagnifyingGlassPlusIcon size={12} weight="bold" className="shrink-0" />
            </div>
            {(['start', 'end'] as const).map((end) => (
              <div
                key={end}
                data-end={end}
                className="absolute inset-y-0 flex w-2.5 max-w-1/4 cursor-ew-resize items-center justify-center data-[end=end]:right-0 data-[end=start]:left-0"
                {...gripHandlers(zoom.id, end)}
              >
                <span className="h-2.5 w-0.5 rounded-full bg-current opacity-0 transition-opacity group-hover:opacity-70" />
              </div>
            ))}
          </div>
        )
      })}
    </div>
  )
}
