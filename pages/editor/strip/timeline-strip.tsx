/*
 * Lays ruler, clips, zoom lane and playhead over one track whose full width stands for the whole
 * timeline, so places are shares of endMs. Pointer handlers from useScrubbing sit on the outer
 * element: moves feed the time marker, drags move the playhead, and a click selects a clip or
 * clears the selection. The measured track width decides how many ticks fit and how large the film
 * canvas is. Zoom blocks stop their own presses from reaching these handlers.
 */
import { SpeakerXIcon } from '@phosphor-icons/react'
import { memo, useLayoutEffect, useRef, useState } from 'react'
import type { ClipRegion } from '../../model/clip'
import { listClipBoundaries, mapClipSegments, timelineEndMs } from '../../model/clip-map'
import { selectedId } from '../../model/selection'
import { clearSelection, selectRegion } from '../../model/selection-edits'
import type { TimelineMs } from '../../model/time'
import { speedLabel } from '../../model/timeline-items'
import { useEditor, useSession } from '../editor'
import { preciseTimeLabel, timeLabel } from '../transport/time-label'
import { Filmstrip } from './filmstrip'
import { placeOf } from './place'
import { Playhead } from './playhead'
import { rulerTicks } from './ticks'
import { useScrubbing } from './use-scrubbing'
import { ZoomLane } from './zoom-lane'

/** A pointer that rests looks at the picture, not for a place. */
const REST_MS = 1200

/** The whole edit at a glance: its clips, cuts and zooms, and a playhead to drag. */
export function TimelineStrip() {
  const { session } = useEditor()
  const trackRef = useRef<HTMLDivElement>(null)
  const pointRef = useRef<HTMLDivElement>(null)
  const pointLabelRef = useRef<HTMLSpanElement>(null)
  const restTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const width = useWidth(trackRef)
  // Hides the browser's global document within this component.
  const document = useSession((state) => state.document)
  const durationSec = useSession((state) => state.durationSec)
  const endMs = timelineEndMs(document.clipRegions, durationSec * 1000)

  // The handlers cover the padding as well, but time is measured on the track and clamped, so a
  // pointer in the left padding means 0 and one in the right padding means the end.
  const scrubbing = useScrubbing({
    trackRef,
    onPoint(time, dragging) {
      // The marker is changed through the DOM, so following the pointer needs no render. React
      // leaves data-state alone when it does render, because the prop stays "away".
      const point = pointRef.current!
      // A timer left from an earlier move would hide the marker while the pointer is still moving.
      clearTimeout(restTimer.current)
      point.dataset.state = time === null ? 'away' : dragging ? 'dragging' : 'hovering'
      // No timer runs during a drag, so the marker stays visible however long the pointer is held
      // still.
      if (!dragging) restTimer.current = setTimeout(() => (point.dataset.state = 'away'), REST_MS)
      // Once the pointer has gone, place and text are kept, so the marker fades out where it was.
      if (time === null) return
      point.style.left = `${endMs > 0 ? (time / endMs) * 100 : 0}%`
      pointLabelRef.current!.textContent = preciseTimeLabel(time)
    },
    onClick(target) {
      // The target is the element that was pressed, possibly a badge inside a clip, so the search
      // goes upwards. A press on the ruler or an empty part finds no clip and clears the
      // selection.
      const clip = target.closest<HTMLElement>('[data-clip]')?.dataset.clip
      session.select((current) => (clip ? selectRegion(current, 'clip', clip) : clearSelection(current)))
    },
  })

  return (
    <div
      data-testid="timeline-strip"
      data-editor-region
      className="relative h-26 shrink-0 cursor-pointer touch-none border-t bg-surface px-5 pt-1 pb-3"
      {...scrubbing}
    >
      <div ref={trackRef} className="relative flex h-full flex-col gap-1.5">
        <Ruler endMs={endMs} width={width} />
        <Clips clips={document.clipRegions} endMs={endMs} width={width} selectedId={selectedId(document, 'clip')} />
        <ZoomLane trackRef={trackRef} />
        <div
          ref={pointRef}
          data-state="away"
          className="group pointer-events-none absolute inset-y-0 z-30 w-px bg-foreground/25 opacity-0 transition-opacity duration-100 data-[state=dragging]:opacity-100 data-[state=hovering]:opacity-100"
        >
          <span
            ref={pointLabelRef}
            className="absolute top-0 left-1/2 -translate-x-1/2 rounded-md bg-foreground px-1.5 py-0.5 text-[11px] leading-none font-medium text-background tabular shadow-low group-data-[state=dragging]:bg-record group-data-[state=dragging]:text-white"
          />
        </div>
        <Playhead />
      </div>
    </div>
  )
}

/**
 * The width is 0 until the observer first reports. The ruler then has no ticks and the filmstrip
 * paints nothing, so neither divides by it.
 */
function useWidth(ref: React.RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => setWidth(entry!.contentRect.width))
    observer.observe(ref.current!)
    return () => observer.disconnect()
  }, [ref])
  return width
}

const Ruler = memo(function Ruler({ endMs, width }: { endMs: number; width: number }) {
  // With 60 s on 900 px, a label's 72 px stand for 4800 ms, so ticks come every 5000 ms, 75 px
  // apart. The tick at 55 s has 75 px left and gets a label; the one at 60 s has 0 and gets none.
  // Ticks off the full second, such as 500 ms, use the precise label.
  return (
    <div aria-hidden className="relative h-5 text-[10px] text-faint-foreground tabular">
      {rulerTicks(endMs, width).map((tick) => (
        <span key={tick} className="absolute bottom-0 flex h-full items-end gap-1 pb-0.5" style={{ left: `${(tick / endMs) * 100}%` }}>
          <span className="h-2 w-px bg-border-strong" />
          {/* A label at the very end would hang over it. */}
          {(1 - tick / endMs) * width > 30 && <span className="leading-none">{tick % 1000 ? preciseTimeLabel(tick) : timeLabel(tick)}</span>}
        </span>
      ))}
    </div>
  )
})

const Clips = memo(function Clips({ clips, endMs, width, selectedId }: { clips: readonly ClipRegion[]; endMs: TimelineMs; width: number; selectedId: string | null }) {
  // Boundaries between clips that aren't flagged as cuts get no marker.
  const cuts = listClipBoundaries(clips).filter(({ isCut }) => isCut)
  return (
    <div className="relative h-8">
      <Filmstrip clips={clips} endMs={endMs} width={width} />
      {mapClipSegments(clips).map(({ clip, timelineStartMs, timelineEndMs: clipEndMs }) => (
        <div key={clip.id} className="absolute inset-y-0 px-px" style={placeOf({ startMs: timelineStartMs, endMs: clipEndMs }, endMs)}>
          <div
            data-clip={clip.id}
            data-selected={clip.id === selectedId}
            className="flex size-full items-center gap-1.5 overflow-hidden rounded-md bg-muted/40 px-2 text-[11px] font-medium ring-1 ring-foreground/15 ring-inset transition-colors duration-100 hover:ring-foreground/40 data-[selected=true]:bg-accent-soft data-[selected=true]:ring-2 data-[selected=true]:ring-accent-text"
          >
            {(speedLabel(clip.speed) || clip.muted) && (
              <span className="flex items-center gap-1 rounded bg-background/80 px-1">
                {speedLabel(clip.speed)}
                {clip.muted && <SpeakerXIcon size={12} aria-label="Muted" />}
              </span>
            )}
          </div>
        </div>
      ))}
      {cuts.map(({ clipId, timelineMs }) => (
        <span key={clipId} title="Cut" className="absolute -top-1 size-1.5 -translate-x-1/2 rotate-45 rounded-[1px] bg-warning" style={{ left: `${(timelineMs / endMs) * 100}%` }} />
      ))}
    </div>
  )
})
