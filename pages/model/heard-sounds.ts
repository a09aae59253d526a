// What is heard beside the recording's own sound, in the preview and in the film.
import { normalizeAudioGain, type AudioRegion } from './audio'
import type { AvatarOverlay } from './bubble'
import type { ClipRegion } from './clip'
import { timelineEndMs } from './clip-map'
import type { EditorState } from './editor-state'
import { frozen } from './frozen'
import { playedTimeline, timelineToPlayedMs, type PlayedTimeline } from './played-timeline'
import type { Region, Span } from './region'
import { heardFromMs, shareRow } from './sound-places'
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

type Sounds = Pick<EditorState, 'audioRegions'>

/** Whether the avatar's clip was made for an earlier take than the one on the timeline. Nothing tells so where either is unknown. */
export const speaksEarlierTake = ({ enabled, sourcePath, takePath }: AvatarOverlay, { audioRegions }: Sounds): boolean =>
  enabled && sourcePath !== null && takePath !== null && audioRegions.some(({ isNarration, audioPath }) => isNarration && audioPath !== takePath)

/** The clip whose voice is heard. One of an earlier take leaves the word to a narration that is heard: that has the present text. */
const voiceOf = ({ isNarrationMuted, avatar }: Voices, sounds: Sounds) =>
  avatar.enabled && !avatar.muted && (isNarrationMuted || !speaksEarlierTake(avatar, sounds)) ? avatar.sourcePath : null

/** Two voices at once are understood by nobody: the avatar's own goes first. */
export const isNarrationSilenced = (voices: Voices, sounds: Sounds) => voices.isNarrationMuted || voiceOf(voices, sounds) !== null

const gainOf = ({ volume, normalize }: Pick<AudioRegion, 'volume' | 'normalize'>) => clampUnit(volume * (normalize ? normalizeAudioGain : 1))

const atBeginning: Span<PlayedMs> = frozen({ startMs: 0 as PlayedMs, endMs: 0 as PlayedMs })

/**
 * Where a sound would play if nothing ended it; null for one whose picture is cut out, or that begins behind the last one. A
 * narration is heard out where the video has become shorter than it, unless the user has ended both together.
 */
function playedSpan(sound: AudioRegion, clips: readonly ClipRegion[]): Span<PlayedMs> | null {
  const fromMs = heardFromMs(sound, clips)
  if (fromMs === null) return null
  const startMs = timelineToPlayedMs(fromMs, clips)
  const latestMs = sound.isNarration && sound.endMs === timelineEndMs(clips, 0) ? playedTimeline(clips, Infinity).endMs : Infinity
  return { startMs, endMs: Math.min(startMs + sound.endMs - sound.startMs, latestMs) as PlayedMs }
}

/** Where the narration plays, which the avatar's clip speaks along. Without one the clip begins with the video. */
export function narrationSpan({ audioRegions, clipRegions }: Pick<EditorState, 'audioRegions' | 'clipRegions'>): Span<PlayedMs> {
  const narration = audioRegions.find(({ isNarration }) => isNarration)
  if (!narration) return atBeginning
  const { endMs } = playedTimeline(clipRegions, Infinity)
  return playedSpan(narration, clipRegions) ?? { startMs: endMs, endMs }
}

/**
 * The sounds over the edited video: added ones, the avatar's voice, then the music. Only a narration, or the avatar that speaks
 * it, makes the film longer than its pictures; every other sound ends with the film, or where the next one of its row begins.
 */
export function heardSounds(
  document: Pick<EditorState, 'audioRegions' | 'backgroundMusic' | 'clipRegions'>,
  timeline: PlayedTimeline,
  voices: Voices,
): HeardSound[] {
  const { audioRegions, backgroundMusic, clipRegions } = document
  const whole = { startMs: 0 as PlayedMs, endMs: Math.max(1, timeline.endMs) as PlayedMs }
  const avatarVoice = voiceOf(voices, document)
  const narration = narrationSpan(document)
  const isNarrated = narration.startMs < whole.endMs && (avatarVoice !== null || !voices.isNarrationMuted)
  const filmEndMs = Math.max(whole.endMs, isNarrated ? narration.endMs : 0) as PlayedMs

  const begun = audioRegions.flatMap((sound) => {
    const span = playedSpan(sound, clipRegions)
    const isSilent = !span || span.startMs >= whole.endMs || (sound.isNarration && isNarrationSilenced(voices, document))
    return isSilent ? [] : { sound, ...span }
  })
  const added = begun.map(({ sound, startMs, endMs }) => {
    const later = begun.filter(({ sound: other }) => shareRow(sound, other) && other.startMs >= sound.endMs)
    return { sound, startMs, endMs: Math.min(endMs, filmEndMs, ...later.map((next) => next.startMs)) as PlayedMs }
  })
  return [
    // Of several that would begin together out of an empty room, only the last one has any length.
    ...added.filter(({ startMs, endMs }) => endMs > startMs)
      .map(({ sound, startMs, endMs }) => ({ id: sound.id, startMs, endMs, audioPath: sound.audioPath, gain: gainOf(sound) })),
    ...(avatarVoice && isNarrated ? [{ id: 'avatar-voice', startMs: narration.startMs, endMs: filmEndMs, audioPath: avatarVoice, gain: 1 }] : []),
    ...(backgroundMusic
      ? [{ id: 'background-music', ...whole, audioPath: backgroundMusic.audioPath, gain: clampUnit(backgroundMusic.volume), loopCrossfadeMs: backgroundMusic.loopCrossfadeMs }]
      : []),
  ]
}
