import type { AutoPaceSegment } from '../model/auto-pace'
import type { AvatarOverlay, AvatarSpotlightRegion } from '../model/bubble'
import type { ZoomRegion } from '../model/zoom'

/** What the editor tells the narration panel and does for it. What is missing can't be done now. */
export interface NarrationInputs {
  /** The preview's playhead, read at the moment of use. */
  readonly playbackRef?: { readonly timelineTime: number; readonly isPlaying: boolean }
  /** Of the edited video. */
  readonly timelineDurationSec: number
  /** Of the recording. */
  readonly videoDurationSec: number
  readonly zoomRegions: readonly ZoomRegion[]
  readonly onSeekTimeline?: (timelineSec: number) => void
  /** A picture of the recording at a moment of the recording, as a JPEG data URL. One at a time. */
  readonly onCaptureFrame?: (sourceMs: number) => Promise<string | null>
  readonly onTogglePlay?: () => void
  /** Silences the recording's own sound while the take is tried beside it. */
  readonly onSetRecordingMuted?: (isMuted: boolean) => void
  readonly onAddNarrationToTimeline?: (audioPath: string, startSec: number, durationSec: number) => void
  readonly onApplyAutoPace?: (plan: readonly AutoPaceSegment[]) => { ok: true } | { ok: false; reason?: string }
  /** Only while something is cut or plays at another speed. */
  readonly onResetToOriginal?: () => void
  readonly narrationOnTimeline: { readonly audioPath: string; readonly startMs: number } | null
  readonly narrationMuted: boolean
  readonly onNarrationMutedChange?: (isMuted: boolean) => void
  /** 0 to 1. */
  readonly narrationVolume: number
  readonly onNarrationVolumeChange?: (volume: number) => void
  readonly avatar: AvatarOverlay
  readonly onAvatarPreview?: (preview: { previewUrl: string | null; shape: AvatarOverlay['shape']; clearClip?: boolean }) => void
  readonly onAvatarSettings?: (settings: Partial<AvatarOverlay>) => void
  readonly avatarRegions: readonly AvatarSpotlightRegion[]
  readonly onAddAvatarSpotlight?: (timelineMs: number) => void
  readonly onRemoveAvatarSpotlight?: (id: string) => void
}
