import type { WaveformPeaks } from '../../workers/waveform-protocol'
import type { SourceAudioTrackId, SourceAudioTrackSettings } from '../model/audio'
import { annotationRowIndex, audioRowIndex, clipRowId, isAnnotationRowId, isAudioRowId, sourceAudioRowId, zoomRowId } from '../model/timeline-rows'
import type { ClipItem, TimelineItemData } from '../model/timeline-items'

export type TrackKind = 'clip' | 'sourceAudio' | 'zoom' | 'annotation' | 'audio'

/** One of the recording's own sounds. */
export interface SourceAudioTrack {
  readonly id: SourceAudioTrackId
  readonly label: string
  readonly peaks: WaveformPeaks | null
  /** How long after the recording its file begins. */
  readonly startDelayMs: number
  /** How loud it is in a clip. */
  settingsOf(clipId: string): SourceAudioTrackSettings
}

/** A row's head: what it is called, and what can be done with all of it. */
export interface TrackHeaderInfo {
  readonly rowId: string
  readonly kind: TrackKind
  readonly label: string
  readonly count: number
  readonly canSelectAll: boolean
  readonly canMute: boolean
  readonly canCollapse: boolean
}

export interface TrackRow extends TrackHeaderInfo {
  readonly items: readonly TimelineItemData[]
  /** Only of a row that shows the recording's own sound, whose blocks are its clips. */
  readonly sourceAudio?: SourceAudioTrack
}

/** Rows exist for the tracks that hold something; they are numbered as they stand, whatever their tracks' numbers are. */
function tracks(
  items: readonly TimelineItemData[],
  kind: 'annotation' | 'audio',
  name: string,
  isRow: (id: string) => boolean,
  indexOf: (id: string) => number,
): TrackRow[] {
  const rowIds = [...new Set(items.map(({ rowId }) => rowId).filter(isRow))].toSorted((a, b) => indexOf(a) - indexOf(b))
  return rowIds.map((rowId, index) => {
    const own = items.filter((item) => item.rowId === rowId)
    return {
      rowId,
      kind,
      label: rowIds.length > 1 ? `${name} ${index + 1}` : name,
      count: own.length,
      canSelectAll: false,
      canMute: own.some((item) => item.variant === 'audio' && item.isNarration),
      canCollapse: true,
      items: own,
    }
  })
}

/** The timeline's rows from top to bottom. */
export function trackRows(items: readonly TimelineItemData[], sourceAudioTracks: readonly SourceAudioTrack[]): TrackRow[] {
  const clips = items.filter((item): item is ClipItem => item.rowId === clipRowId)
  const zooms = items.filter(({ rowId }) => rowId === zoomRowId)
  const heardClips = clips.filter(({ showSourceAudio }) => showSourceAudio)
  const row = { canSelectAll: false, canMute: false, canCollapse: false }
  return [
    { ...row, rowId: clipRowId, kind: 'clip', label: 'Video', count: clips.length, items: clips },
    ...(heardClips.length > 0 ? sourceAudioTracks : []).map((track): TrackRow => ({
      ...row, rowId: sourceAudioRowId(track.id), kind: 'sourceAudio', label: track.label, count: heardClips.length, canCollapse: true, items: heardClips, sourceAudio: track,
    })),
    {
      rowId: zoomRowId, kind: 'zoom', label: 'Zoom', count: zooms.length, items: zooms,
      canSelectAll: zooms.length > 1, canMute: zooms.length > 0, canCollapse: zooms.length > 0,
    },
    ...tracks(items, 'annotation', 'Notes', isAnnotationRowId, annotationRowIndex),
    ...tracks(items, 'audio', 'Audio', isAudioRowId, audioRowIndex),
  ]
}
