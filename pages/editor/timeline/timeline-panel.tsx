/*
 * Draws the section under the preview and decides what it holds. It gathers session state, the
 * source sounds, the cards and the row actions, and hands them to TimelineEditor as props. The
 * section's height comes from usePanelHeight, which shares one element ref with the resizer and
 * the section.
 */
import { useMemo } from 'react'
import { isNarrationSilenced } from '../../model/heard-sounds'
import { selectAllZooms } from '../../model/selection-edits'
import { selectedIds } from '../../model/selection'
import { isAudioRowId, rowOfAudio, zoomRowId } from '../../model/timeline-rows'
import { EmptyTimeline, TimelineEditor } from '../../timeline/timeline-editor'
import type { TrackRailActions } from '../../timeline/track-rail'
import { useDocumentBesideCards, useEditor, useSession } from '../editor'
import { AddMusicButton, BackgroundMusicStrip } from './background-music'
import { voicesOf } from '../session/editor-session'
import { TimelineResizer, usePanelHeight } from './panel-height'
import { useBookends } from './use-bookends'
import { useSourceAudioTracks } from './source-audio-tracks'

/** Under the preview: everything that lies on the edited video, and the music under all of it. */
export function TimelinePanel() {
  const { timeline, session, transport } = useEditor()
  const document = useDocumentBesideCards()
  // Together with hasLength this gives three cases: a known length draws the editor, no video
  // draws the empty timeline, and a video whose length is not known yet draws neither, so the
  // empty timeline doesn't show up while a film is loading.
  const hasVideo = useSession((state) => state.videoUrl !== null)
  const hasLength = useSession((state) => state.durationSec > 0)
  // The cursor data counts as loaded once its source path equals that of the open work. With no
  // work open, nothing is being waited for.
  const isLoading = useSession(({ work, cursorTelemetrySourcePath }) => work !== null && cursorTelemetrySourcePath !== work.sourcePath)
  const narrationSilenced = useSession((state) => isNarrationSilenced(voicesOf(state), state.document))
  const rail = useRail()
  const sourceAudio = useSourceAudioTracks()
  const bookends = useBookends()
  // The ref has to be on the section from the first render, whatever else is drawn, because an
  // effect in usePanelHeight observes that element on mount.
  const { panelRef, setHeight, style } = usePanelHeight()

  return (
    <section
      ref={panelRef}
      aria-label="Timeline"
      data-testid="timeline"
      data-editor-region="timeline"
      style={style}
      className="relative flex shrink-0 flex-col border-t bg-surface pb-2"
    >
      <TimelineResizer panelRef={panelRef} setHeight={setHeight} />
      <BackgroundMusicStrip />
      {hasLength ? (
        <TimelineEditor
          view={timeline}
          session={session}
          playhead={transport}
          document={document}
          narrationSilenced={narrationSilenced}
          isLoading={isLoading || sourceAudio.isLoading}
          rail={rail}
          sourceAudioTracks={sourceAudio.tracks}
          bookends={bookends}
          headerStart={document.backgroundMusic === null && <AddMusicButton />}
        />
      ) : (
        !hasVideo && <EmptyTimeline />
      )}
    </section>
  )
}

/** What the heads of the rows show and do. */
function useRail(): TrackRailActions {
  const { session } = useEditor()
  const document = useDocumentBesideCards()
  const areZoomsMuted = useSession((state) => state.areZoomsMuted)
  const isNarrationMuted = useSession((state) => state.isNarrationMuted)
  return useMemo(() => {
    // The first narration region names the row that is marked as muted. Without one, the muted
    // flag marks no audio row.
    const narration = document.audioRegions.find(({ isNarration }) => isNarration)
    // At least one zoom is required, since none selected out of none would otherwise count as all.
    // With three zooms, three selected mark the row and two don't.
    const { zoomRegions } = document
    return {
      mutedRowIds: [...(areZoomsMuted ? [zoomRowId] : []), ...(isNarrationMuted && narration ? [rowOfAudio(narration)] : [])],
      allSelectedRowIds: zoomRegions.length > 0 && selectedIds(document, 'zoom').length === zoomRegions.length ? [zoomRowId] : [],
      onSelectAllInRow: () => session.select(selectAllZooms),
      // Only two kinds of row are told apart: an audio row's id toggles the narration, and any
      // other id toggles the zooms.
      onToggleRowMute: (rowId) => (isAudioRowId(rowId) ? session.toggleNarration() : session.toggleZooms()),
    }
  }, [session, document, areZoomsMuted, isNarrationMuted])
}
