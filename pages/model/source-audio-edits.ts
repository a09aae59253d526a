// How loud the recording's own tracks are: each clip may have settings of its own, the others share the defaults.

import { defaultSourceAudioTrackSettings, type SourceAudioTrackId, type SourceAudioTrackMap, type SourceAudioTrackSettings } from './audio'
import type { ClipRegion } from './clip'
import { edit, type EditorDocument } from './editor-document'
import { clampRange, isFiniteNumber } from './values'

type TrackSettings = Pick<EditorDocument, 'sourceAudioTrackSettingsByClip' | 'defaultSourceAudioTrackSettings'>

/** The settings that hold for a clip; without one, the defaults. */
export const sourceAudioOfClip = ({ sourceAudioTrackSettingsByClip, defaultSourceAudioTrackSettings }: TrackSettings, clipId: string | null | undefined): SourceAudioTrackMap => ({
  ...defaultSourceAudioTrackSettings,
  ...(clipId ? sourceAudioTrackSettingsByClip[clipId] : undefined),
})

/** Changes one track of a clip. The first change gives the clip settings of its own, made of the defaults. */
export function setSourceAudio(
  document: EditorDocument,
  clipId: string | null,
  trackId: SourceAudioTrackId,
  change: Partial<SourceAudioTrackSettings>,
): EditorDocument {
  if (!clipId) return document
  const byClip = document.sourceAudioTrackSettingsByClip
  const own = byClip[clipId] ?? document.defaultSourceAudioTrackSettings
  const before = own[trackId] ?? defaultSourceAudioTrackSettings
  const volume = isFiniteNumber(change.volume) ? clampRange(change.volume, 0, 1) : before.volume
  const normalize = change.normalize ?? before.normalize
  if (volume === before.volume && normalize === before.normalize) return document
  return edit(document, { sourceAudioTrackSettingsByClip: { ...byClip, [clipId]: { ...own, [trackId]: { volume, normalize } } } })
}

/** The recording turned out to have these tracks: each gets default settings, kept where there are some. */
export function listSourceAudioTracks(document: EditorDocument, trackIds: readonly SourceAudioTrackId[]): EditorDocument {
  const known = document.defaultSourceAudioTrackSettings
  const isSame = Object.keys(known).length === trackIds.length && trackIds.every((id) => known[id])
  if (isSame) return document
  const settings = Object.fromEntries(trackIds.map((id) => [id, known[id] ?? defaultSourceAudioTrackSettings]))
  return edit(document, { defaultSourceAudioTrackSettings: settings })
}

/** The track that has what was said while recording: the microphone's own, else all of the recording's sound. */
const spokenTrackOf = ({ defaultSourceAudioTrackSettings: tracks }: TrackSettings) => (['mic', 'mixed'] as const).find((id) => tracks[id]) ?? null

/** The track with what was said while recording, where any clip lets it be heard. */
export function heardSpokenTrack(document: TrackSettings & Pick<EditorDocument, 'clipRegions'>): 'mic' | 'mixed' | null {
  const track = spokenTrackOf(document)
  const isHeard = ({ id, muted }: ClipRegion) => !muted && sourceAudioOfClip(document, id)[track!]?.volume !== 0
  return track && document.clipRegions.some(isHeard) ? track : null
}

/** Silences that track in all clips, and in those that may take their place. What the system played stays, where it has a track of its own. */
export function muteSpokenTrack(document: EditorDocument): EditorDocument {
  const track = spokenTrackOf(document)
  if (!track) return document
  const mute = (tracks: SourceAudioTrackMap) => ({ ...tracks, [track]: { ...defaultSourceAudioTrackSettings, ...tracks[track], volume: 0 } })
  return edit(document, {
    defaultSourceAudioTrackSettings: mute(document.defaultSourceAudioTrackSettings),
    sourceAudioTrackSettingsByClip: Object.fromEntries(Object.entries(document.sourceAudioTrackSettingsByClip).map(([id, tracks]) => [id, mute(tracks)])),
  })
}
