// What is heard in the preview, and how loud: the video's own sound, the files that the recorder wrote beside it, and the
// sounds of the timeline.

import type { ClipRegion } from '../../model/clip'
import type { EditorState } from '../../model/editor-state'
import type { HeardSound } from '../../model/heard-sounds'
import { sourceAudioOfClip } from '../../model/source-audio-edits'
import { audioTrackGain, clampVolume, embeddedTrackKind, planSourceAudio, sourceTrackKindFromPath } from '../../media/source-audio'

/** A sound of the timeline, as loud as the preview plays it. */
export interface AddedVoice extends HeardSound {
  volume: number
}

/** A file beside the recording; it plays along with the video. */
export interface SideVoice {
  path: string
  volume: number
}

export interface PreviewMix {
  /** Volume of the video's own sound. */
  recording: number
  sides: readonly SideVoice[]
  added: readonly AddedVoice[]
}

type TrackSettings = Pick<EditorState, 'sourceAudioTrackSettingsByClip' | 'defaultSourceAudioTrackSettings'>

export interface PreviewMixInput {
  document: TrackSettings
  sounds: readonly HeardSound[]
  /** The clip under the playhead, if any. */
  clip: Pick<ClipRegion, 'id' | 'muted'> | null
  selectedClipId?: string | null
  /** The recording and the sound files beside it. */
  recordingPath: string | null
  sidePaths: readonly string[]
  /** Neither the recording nor the files beside it are heard. */
  isRecordingMuted?: boolean
  /** Of the whole preview, 0 to 1. */
  volume: number
}

export function mixPreview({ document, sounds, clip, selectedClipId, recordingPath, sidePaths, isRecordingMuted, volume }: PreviewMixInput): PreviewMix {
  const master = clampVolume(volume, 1)
  const settings = sourceAudioOfClip(document, clip ? clip.id : selectedClipId)
  const { playbackPaths, muteEmbeddedPreview } = planSourceAudio(recordingPath, sidePaths)
  const recording = muteEmbeddedPreview ? 0 : master * audioTrackGain(settings, embeddedTrackKind(settings))
  const sides = playbackPaths.map((path) => ({ path, volume: master * audioTrackGain(settings, sourceTrackKindFromPath(path)) }))
  const added = sounds.map((sound) => ({ ...sound, volume: sound.gain * master }))

  // Media elements are added up by the system, which cuts off what is too loud. All voices count, sounding or muted, so that
  // the volume doesn't jump when one begins or ends; and a raised one keeps its share, as in the film.
  const sum = [...sides, ...added].reduce((total, voice) => total + voice.volume, recording)
  const headroom = sum > 1 ? 1 / sum : 1
  const quieter = <Voice extends { volume: number }>(voice: Voice) => ({ ...voice, volume: voice.volume * headroom })
  const heard = clip?.muted || isRecordingMuted ? 0 : 1
  return {
    recording: recording * headroom * heard,
    sides: sides.map(quieter).map((side) => ({ ...side, volume: side.volume * heard })),
    added: added.map(quieter),
  }
}
