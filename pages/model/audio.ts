import type { Region } from './region'
import { normalizeRegions, normalizeTrackIndex } from './region'
import type { TimelineMs } from './time'
import { clampOrDefault, clampUnit, isFiniteNumber, isNonBlankText, isRecord, present, roundedOr, textOr } from './values'
import { pathBaseName } from './wording'

/** An added sound on one of the audio rows. */
export interface AudioRegion<Time extends number = TimelineMs> extends Region<Time> {
  readonly audioPath: string
  /** 0 to 1. */
  readonly volume: number
  /** Raised by the normalisation gain. */
  readonly normalize: boolean
  readonly trackIndex: number
  /** The voice-over; a list holds at most one. */
  readonly isNarration?: boolean
}

/** One looped track under the whole video. */
export interface BackgroundMusic {
  readonly audioPath: string
  /** 0 to 1. */
  readonly volume: number
  /** Cross-fade at each seam of the loop. */
  readonly loopCrossfadeMs: number
  readonly name?: string
}

const defaultMusicVolume = 0.18
const defaultLoopCrossfadeMs = 200

export const newBackgroundMusic = (audioPath: string): BackgroundMusic => ({
  audioPath, volume: defaultMusicVolume, loopCrossfadeMs: defaultLoopCrossfadeMs, name: pathBaseName(audioPath),
})

/** What "normalize" adds to a sound. */
export const normalizeAudioGain = 1.35

/** The recording's own sound tracks: "mixed" holds both, or is the track inside the video. */
export type SourceAudioTrackId = 'system' | 'mic' | 'mixed'

export interface SourceAudioTrackSettings {
  readonly volume: number
  readonly normalize: boolean
}

/** Track id to settings. Stored maps are taken as they are, so an entry may be missing. */
export type SourceAudioTrackMap = Readonly<Partial<Record<SourceAudioTrackId, SourceAudioTrackSettings>>>

export const defaultSourceAudioTrackSettings: SourceAudioTrackSettings = Object.freeze({ volume: 1, normalize: false })

/** Narrations made before they were marked are known by their file's name. */
const isNarrationPath = (path: string) => /(^|[/\\])narration-/i.test(path)

export const normalizeAudioRegions = (stored: unknown) =>
  normalizeRegions<AudioRegion>(stored, (audio) => {
    const audioPath = textOr(audio.audioPath, '')
    return {
      audioPath,
      volume: clampOrDefault(audio.volume, { min: 0, max: 1 }, 1),
      normalize: Boolean(audio.normalize),
      trackIndex: normalizeTrackIndex(audio.trackIndex),
      isNarration: typeof audio.isNarration === 'boolean' ? audio.isNarration : isNarrationPath(audioPath) || undefined,
    }
  })

export function normalizeBackgroundMusic(value: unknown): BackgroundMusic | null {
  if (!isRecord(value) || !isNonBlankText(value.audioPath)) return null
  return present({
    audioPath: value.audioPath,
    volume: isFiniteNumber(value.volume) ? clampUnit(value.volume) : defaultMusicVolume,
    loopCrossfadeMs: Math.max(0, roundedOr(value.loopCrossfadeMs, defaultLoopCrossfadeMs)),
    name: isNonBlankText(value.name) ? value.name : undefined,
  })
}
