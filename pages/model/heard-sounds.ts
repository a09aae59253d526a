// What is heard beside the recording's own sound, in the preview and in the film.
import { normalizeAudioGain, type AudioRegion } from './audio'
import { defaultAvatarOverlay, type AvatarOverlay } from './bubble'
import type { ClipRegion } from './clip'
import { mapClipSegments, timelineEndMs } from './clip-map'
import type { EditorState } from './editor-state'
import { frozen } from './frozen'
import { playedRegions, playedTimeline, type PlayedTimeline } from './played-timeline'
import { moveRegion, type Region, type Span } from './region'
import type { PlayedMs } from './time'
import { clampUnit } from './values'

export interface HeardSound extends Region<PlayedMs> {
  readonly audioPath: string
  /** 0 to 1. */
  readonly gain: number
  /** Only of a sound that begins again whenever it has ended. */
  readonly loopCrossfadeMs?: number
}

/** Who may speak. */
export interface Voices {
  readonly isNarrationMuted: boolean
  readonly avatar: AvatarOverlay
}

export const usualVoices: Voices = frozen({ isNarrationMuted: false, avatar: defaultAvatarOverlay })

type Sounds = Pick<EditorState, 'audioRegions'>

/** Whether the avatar's clip was made for an earlier take than the one on the timeline. Nothing tells so where either is unknown. */
export const speaksEarlierTake = ({ enabled, sourcePath, takePath }: AvatarOverlay, { audioRegions }: Sounds): boolean =>
  enabled && sourcePath !== null && takePath !== null && audioRegions.some(({ isNarration, audioPath }) => isNarration && audioPath !== takePath)

/** The clip whose voice is heard. With an earlier take it is seen only: the narration has the present words. */
const voiceOf = (avatar: AvatarOverlay, sounds: Sounds) =>
  avatar.enabled && !avatar.muted && !speaksEarlierTake(avatar, sounds) ? avatar.sourcePath : null

/** Two voices at once are understood by nobody: the avatar's own goes first. */
export const isNarrationSilenced = ({ isNarrationMuted, avatar }: Voices, sounds: Sounds) => isNarrationMuted || voiceOf(avatar, sounds) !== null

const gainOf = ({ volume, normalize }: Pick<AudioRegion, 'volume' | 'normalize'>) => clampUnit(volume * (normalize ? normalizeAudioGain : 1))

const start: Span<PlayedMs> = frozen({ startMs: 0 as PlayedMs, endMs: 0 as PlayedMs })

/** Where the narration plays, which the avatar's clip speaks along. Without one the clip begins with the video. */
export const narrationSpan = ({ audioRegions, clipRegions }: Pick<EditorState, 'audioRegions' | 'clipRegions'>): Span<PlayedMs> =>
  playedSounds(audioRegions.filter(({ isNarration }) => isNarration), clipRegions, playedTimeline(clipRegions, Infinity).endMs)[0] ?? start

/**
 * A gap under a sound moves up what lies behind it, and takes nothing of the sound while the video lasts and its row is free.
 * A narration is heard out also where the video has become shorter than it, unless the user has ended both together. One that
 * lies before all footage, where trimming has left room, begins with the film.
 */
function playedSounds(sounds: readonly AudioRegion[], clips: readonly ClipRegion[], videoEndMs: number) {
  const firstMs = mapClipSegments(clips)[0]?.timelineStartMs ?? 0
  const lastMs = timelineEndMs(clips, 0)
  const placed = sounds.map((sound) => (sound.isNarration && sound.endMs <= firstMs ? moveRegion(sound, firstMs - sound.startMs) : sound))
  const played = playedRegions(placed.map((sound) => ({
    ...sound, lengthMs: sound.endMs - sound.startMs, isHeardOut: sound.isNarration && sound.endMs !== lastMs,
  })), clips)
  return played.map((sound) => {
    const later = played.filter(({ trackIndex, startMs }) => trackIndex === sound.trackIndex && startMs >= sound.endMs)
    const freeUntilMs = Math.min(sound.isHeardOut ? Infinity : videoEndMs, ...later.map(({ startMs }) => startMs))
    return { ...sound, endMs: Math.max(sound.endMs, Math.min(sound.startMs + sound.lengthMs, freeUntilMs)) as PlayedMs }
  })
}

/**
 * The sounds over the edited video: added ones, the avatar's voice, then the music. What begins behind the end, outro
 * included, waits there until the timeline is as long again.
 */
export function heardSounds(
  document: Pick<EditorState, 'audioRegions' | 'backgroundMusic' | 'clipRegions'>,
  timeline: PlayedTimeline,
  voices: Voices,
  outroMs = 0,
): HeardSound[] {
  const { audioRegions, backgroundMusic, clipRegions } = document
  const whole = { startMs: 0 as PlayedMs, endMs: Math.max(1, timeline.endMs) as PlayedMs }
  const isSilenced = isNarrationSilenced(voices, document)
  const isReached = ({ startMs }: Span<PlayedMs>) => startMs < whole.endMs + outroMs
  const added = playedSounds(audioRegions.filter(({ isNarration }) => !(isNarration && isSilenced)), clipRegions, timeline.endMs).filter(isReached)
  const avatarVoice = voiceOf(voices.avatar, document)
  const narration = narrationSpan(document)
  return [
    ...added.map((audio) => ({ id: audio.id, startMs: audio.startMs, endMs: audio.endMs, audioPath: audio.audioPath, gain: gainOf(audio) })),
    ...(avatarVoice && isReached(narration) ? [{ id: 'avatar-voice', startMs: narration.startMs, endMs: Math.max(whole.endMs, narration.endMs) as PlayedMs, audioPath: avatarVoice, gain: 1 }] : []),
    ...(backgroundMusic
      ? [{ id: 'background-music', ...whole, audioPath: backgroundMusic.audioPath, gain: clampUnit(backgroundMusic.volume), loopCrossfadeMs: backgroundMusic.loopCrossfadeMs }]
      : []),
  ]
}
