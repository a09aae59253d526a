// What is heard in the preview, and how loud: the video's own sound, the files that the recorder wrote beside it, and the
// sounds of the timeline.

import type { ClipRegion } from '../../model/clip'
import type { EditorState } from '../../model/editor-state'
import { sourceAudioOfClip } from '../../model/source-audio-edits'
import { audioTrackGain, clampVolume, embeddedTrackKind, normalizeAudioGain, planSourceAudio, sourceTrackKindFromPath } from '../../media/source-audio'

export interface AddedVoice {
  id: string
  path: string
  volume: number
  /** On the timeline. */
  startMs: number
  endMs: number
  loop: boolean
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

type HeardState = Pick<EditorState, 'audioRegions' | 'backgroundMusic' | 'sourceAudioTrackSettingsByClip' | 'defaultSourceAudioTrackSettings'>

export interface PreviewMixInput {
  document: HeardState
  /** The clip under the playhead, if any. */
  clip: Pick<ClipRegion, 'id' | 'muted'> | null
  selectedClipId?: string | null
  /** The recording and the sound files beside it. */
  recordingPath: string | null
  sidePaths: readonly string[]
  timelineEndMs: number
  /** Of the whole preview, 0 to 1. */
  volume: number
}

function listAdded({ audioRegions, backgroundMusic }: HeardState, timelineEndMs: number): AddedVoice[] {
  const added: AddedVoice[] = audioRegions.map((audio) => ({
    id: audio.id,
    path: audio.audioPath,
    volume: clampVolume(audio.volume * (audio.normalize ? normalizeAudioGain : 1), 1),
    startMs: audio.startMs,
    endMs: audio.endMs,
    loop: false,
  }))
  if (!backgroundMusic) return added
  const { audioPath, volume } = backgroundMusic
  return [...added, { id: 'background-music', path: audioPath, volume: clampVolume(volume, 1), startMs: 0, endMs: Math.max(1, timelineEndMs), loop: true }]
}

export function mixPreview({ document, clip, selectedClipId, recordingPath, sidePaths, timelineEndMs, volume }: PreviewMixInput): PreviewMix {
  const master = clampVolume(volume, 1)
  const settings = sourceAudioOfClip(document, clip ? clip.id : selectedClipId)
  const { playbackPaths, muteEmbeddedPreview } = planSourceAudio(recordingPath, sidePaths)
  const source = clip?.muted ? 0 : master
  const recording = muteEmbeddedPreview ? 0 : source * Math.min(1, audioTrackGain(settings, embeddedTrackKind(settings)))
  const sides = playbackPaths.map((path) => ({ path, volume: source * Math.min(1, audioTrackGain(settings, sourceTrackKindFromPath(path))) }))
  const added = listAdded(document, timelineEndMs).map((voice) => ({ ...voice, volume: voice.volume * master }))

  // Media elements are added up by the system, which cuts off what is too loud. All voices count, sounding or not, so that
  // the volume doesn't jump when one begins.
  const sum = [...sides, ...added].reduce((total, voice) => total + voice.volume, recording)
  const headroom = sum > 1 ? 1 / sum : 1
  const quieter = <Voice extends { volume: number }>(voice: Voice) => ({ ...voice, volume: voice.volume * headroom })
  return { recording: recording * headroom, sides: sides.map(quieter), added: added.map(quieter) }
}
