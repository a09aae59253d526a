// Where the sound of a recording lies: inside the video, in files that the capture wrote beside it, or both; and which of
// them are heard.

import { defaultSourceAudioTrackSettings, normalizeAudioGain, type SourceAudioTrackId, type SourceAudioTrackMap } from '../model/audio'
import { toLocalMediaPath } from './media-address'

export interface SourceAudioPlan {
  /** The recording itself is among the listed files. */
  hasEmbeddedSourceAudio: boolean
  pathsByTrack: Partial<Record<SourceAudioTrackId, string>>
  /** The side files to play. */
  playbackPaths: string[]
  /** Side files replace the video's own sound. */
  muteEmbeddedPreview: boolean
  includeEmbeddedInExport: boolean
}

export function clampVolume(value: number | undefined, upper: number): number {
  return value === undefined || !Number.isFinite(value) ? 1 : Math.min(upper, Math.max(0, value))
}

/** The gain of one of the recording's tracks. */
export function audioTrackGain(settings: SourceAudioTrackMap | undefined, kind: SourceAudioTrackId): number {
  const { volume, normalize } = settings?.[kind] ?? defaultSourceAudioTrackSettings
  return clampVolume(volume * (normalize ? normalizeAudioGain : 1), 2)
}

/** The sound inside the video is the "mixed" track, or the "system" track where only that one is known. */
export const embeddedTrackKind = (settings: SourceAudioTrackMap | undefined): SourceAudioTrackId =>
  settings?.mixed || !settings?.system ? 'mixed' : 'system'

export function sourceTrackKindFromPath(path: string): SourceAudioTrackId {
  const name = path.toLowerCase()
  return name.includes('.mic.') ? 'mic' : name.includes('.system.') ? 'system' : 'mixed'
}

/** Two ways to write one file give the same key. */
export function mediaPathKey(value: string): string | null {
  const path = (toLocalMediaPath(value) ?? value).trim()
  if (!path) return null
  const isWindowsPath = /^[a-z]:[\\/]/i.test(path) || path.startsWith('\\\\')
  return isWindowsPath ? path.toLowerCase().replaceAll('/', '\\') : path.replaceAll('\\', '/')
}

/** The recording's own tracks, each of which can be set by itself. Beside a microphone, the video's own sound is the system's. */
export function listSourceTracks({ pathsByTrack: { system, mic, mixed } }: SourceAudioPlan, hasOwnSound: boolean): SourceAudioTrackId[] {
  if (!system && !mic) return mixed || hasOwnSound ? ['mixed'] : []
  return [...(system || hasOwnSound ? ['system' as const] : []), ...(mic ? ['mic' as const] : [])]
}

export function planSourceAudio(recording: string | null, companionPaths: readonly string[] = []): SourceAudioPlan {
  const paths = companionPaths.filter((path) => typeof path === 'string' && path.trim())
  const recordingKey = recording ? mediaPathKey(recording) : null
  const external = paths.filter((path) => mediaPathKey(path) !== recordingKey)
  const pathsByTrack: SourceAudioPlan['pathsByTrack'] = {}
  for (const path of external) pathsByTrack[sourceTrackKindFromPath(path)] ??= path
  const { system, mic, mixed } = pathsByTrack
  const separate = [system, mic].filter((path) => path !== undefined)
  const includeEmbeddedInExport = !system && !mixed
  return {
    hasEmbeddedSourceAudio: recordingKey !== null && external.length < paths.length,
    pathsByTrack,
    playbackPaths: separate.length > 0 ? separate : mixed ? [mixed] : [],
    muteEmbeddedPreview: !includeEmbeddedInExport,
    includeEmbeddedInExport,
  }
}
