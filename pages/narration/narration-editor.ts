import type { AvatarLook } from '../../bridge/avatar-records'
import type { AutoPaceSegment } from '../model/auto-pace'
import type { AvatarClip, AvatarOverlay, AvatarPlacing, AvatarSpotlightRegion } from '../model/bubble'
import type { ZoomRegion } from '../model/zoom'

/** The open recording as the editor has it at the moment of a look, and what narration does with it. */
export interface NarrationEditor {
  /** Hears of changes of all that is read here but the playhead. Answers how to stop. */
  readonly subscribe: (listener: () => void) => () => void
  /** Of the preview, on the timeline. */
  readonly playheadSec: number
  readonly isPlaying: boolean
  /** Where the edited video begins on the timeline: trimming leaves room before it. */
  readonly firstPictureSec: number
  /** Of the edited video. */
  readonly timelineDurationSec: number
  /** Of the recording. */
  readonly videoDurationSec: number
  /** Something is cut or plays at another speed. */
  readonly isCutOrPaced: boolean
  /** Its clips may be laid out anew for a voice: the user has not cut them. */
  readonly canBePaced: boolean
  /** It follows a voice, be it at its own speed. */
  readonly isPaced: boolean
  readonly zoomRegions: readonly ZoomRegion[]
  readonly narrationOnTimeline: { readonly audioPath: string; readonly startMs: number } | null
  readonly isNarrationMuted: boolean
  /** 0 to 1. */
  readonly narrationVolume: number
  /** What was said while recording is heard beside any narration: on the microphone's own track, or with the rest of its sound. */
  readonly heardSpokenTrack: 'mic' | 'mixed' | null
  readonly avatar: AvatarOverlay
  readonly avatarRegions: readonly AvatarSpotlightRegion[]
  /** The clips that were made for this recording, the newest last. The video shows one at most. */
  readonly avatarClips: readonly AvatarClip[]
  /** The avatar speaks an earlier take than the one on the timeline. */
  readonly isAvatarOutdated: boolean

  seek(timelineSec: number): void
  togglePlay(): void
  /** A picture of the recording at a moment of the recording, as a JPEG data URL; null when there is none. */
  captureFrame(sourceMs: number): Promise<string | null>
  /** Silences the recording's own sound while the take is tried beside it. */
  muteRecording(isMuted: boolean): void
  muteSpokenTrack(): void
  /** What is done next can be taken back by itself: it comes without a press of the user. */
  startAction(): void
  addNarration(audioPath: string, startSec: number, durationSec: number): void
  applyAutoPace(plan: readonly AutoPaceSegment[]): { ok: true } | { ok: false; reason?: string }
  resetToOriginal(): void
  muteNarration(isMuted: boolean): void
  setNarrationVolume(volume: number): void
  /** Puts a clip on the video again. */
  showAvatarClip(clip: AvatarClip): void
  /** Shows somebody of the avatar service's library. */
  showAvatarLook(look: Pick<AvatarLook, 'id' | 'previewUrl'>): void
  openAvatarPanel(): void
  placeAvatar(placing: Partial<AvatarPlacing>): void
  addSpotlight(timelineMs: number): void
  removeSpotlight(id: string): void
}
