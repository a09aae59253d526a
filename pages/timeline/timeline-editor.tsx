/*
 * Puts the whole timeline together: toolbar, scrolling canvas with its rows, and pan bar. The
 * view, session and playhead come from outside and are handed down through a context, while the
 * visible range is read from the view's store and passed on as a prop. Changes of range from the
 * toolbar and the pan bar go back to the view, whose store then causes the next drawing.
 */
import { FilmSlateIcon } from '@phosphor-icons/react'
import { useMemo, useRef, type ReactNode } from 'react'
import { useStore } from 'zustand'
import type { EditorDocument } from '../model/editor-document'
import { TimelineBookends, type Bookends } from './bookends'
import { TimelinePanBar } from './pan-bar'
import { RangeControls } from './range-controls'
import { TimelineCanvas } from './timeline-canvas'
import { TimelineContext, viewableMsOf, type TimelinePlayhead, type TimelineSession } from './timeline-context'
import type { TimelineView } from './timeline-view'
import { TimelineTrackRail, type TrackRailActions } from './track-rail'
import { trackRows, type SourceAudioTrack } from './track-rows'
import { useStableItems } from './use-stable-items'
import { useWheel } from './use-wheel'

export interface TimelineEditorProps {
  view: TimelineView
  session: TimelineSession
  playhead: TimelinePlayhead
  document: EditorDocument
  narrationSilenced: boolean
  /** Sounds or pointer of the recording are still being read. */
  isLoading?: boolean
  rail: TrackRailActions
  sourceAudioTracks?: readonly SourceAudioTrack[]
  bookends?: Bookends
  /** Stands at the left end of the toolbar. */
  headerStart?: ReactNode
}

/**
 * One shared array, because a new default at each render would defeat the memo that builds the
 * rows.
 */
const noTracks: readonly SourceAudioTrack[] = []

/** Everything that lies on the edited video, to be moved, resized and selected. */
export function TimelineEditor(props: TimelineEditorProps) {
  const { view, session, playhead, document, narrationSilenced, isLoading, rail, sourceAudioTracks = noTracks, bookends, headerStart } = props
  // Without bookends both lengths are 0, and times of the recording equal those of the whole
  // timeline.
  const { leadInMs = 0, tailMs = 0 } = bookends ?? {}
  // Panning and zooming render this component again, but the context value stays the same object,
  // so its readers are not drawn anew on that account.
  const timeline = useMemo(() => ({ view, session, playhead, leadInMs, tailMs }), [view, session, playhead, leadInMs, tailMs])
  const range = useStore(view.store, (state) => state.range)
  // With an intro of 2000, a recording of 10,000 and an outro of 1000 this is 13,000, or 15,000
  // while the view's end lies there because of a held clip.
  const totalMs = viewableMsOf(timeline)
  const items = useStableItems(document, narrationSilenced)
  const rows = useMemo(() => trackRows(items, sourceAudioTracks), [items, sourceAudioTracks])
  const scrollRef = useRef<HTMLDivElement>(null)
  // Takes the timeline as an argument, since this component stands above its own provider and
  // could not read it from the context.
  useWheel(scrollRef, timeline)
  // The view keeps the range as asked for and fits it to the present length, so the range that
  // comes back from the store may differ from the one given here.
  const show = (next: typeof range) => view.show(next)

  return (
    <TimelineContext value={timeline}>
      <div className="flex h-8 shrink-0 items-center justify-between gap-3 px-2.5">
        <div className="flex min-w-0 items-center">{headerStart}</div>
        <RangeControls range={range} totalMs={totalMs} centreMs={() => playhead.timelineMs + leadInMs} onRangeChange={show} />
      </div>
      <div ref={scrollRef} data-timeline-scroll className="min-h-0 flex-1 scroll-pt-8 overflow-x-hidden overflow-y-auto [scrollbar-width:none]">
        <TimelineCanvas range={range} totalMs={totalMs} clips={document.clipRegions} isLoading={isLoading} overlay={bookends && <TimelineBookends {...bookends} endMs={playhead.endMs} clips={document.clipRegions} />}>
          <TimelineTrackRail rows={rows} selection={document.selection} range={range} totalMs={totalMs} leadInMs={leadInMs} rail={rail} />
        </TimelineCanvas>
      </div>
      <TimelinePanBar range={range} totalMs={totalMs} onRangeChange={show} />
    </TimelineContext>
  )
}

export const EmptyTimeline = () => (
  <div className="grid flex-1 place-content-center justify-items-center gap-0.5 text-muted-foreground">
    <FilmSlateIcon size={22} />
    <p className="font-medium text-foreground">No Video Loaded</p>
    <p className="text-xs">Drag and drop a video to start editing</p>
  </div>
)
