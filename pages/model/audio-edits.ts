/*
 * Makes the changes to added sounds, the voice-over among them, each as an Edit with a new list in
 * the next document. Changes to existing sounds go through changeAudio, which patches the ones a
 * test picks out and hands on the others as they are. The voice-over is found by its isNarration
 * mark and not by id, and a new one replaces the old.
 */
import type { AudioRegion } from './audio'
import type { Edit, EditorDocument } from './editor-document'
import { edit } from './editor-document'
import type { Span } from './region'
import { nextRegionIdNumber, normalizeTrackIndex, placedSpan } from './region'
import { selectionOf } from './selection'
import type { TimelineMs } from './time'
import { clampRange, isFiniteNumber, patched } from './values'

const nextAudioId = (regions: readonly AudioRegion[]) => `audio-${nextRegionIdNumber('audio', regions.map(({ id }) => id))}`

export function addAudio(document: EditorDocument, span: Span, audioPath: string, trackIndex: number): Edit {
  const audio: AudioRegion = {
    id: nextAudioId(document.audioRegions),
    ...placedSpan(span),
    audioPath,
    volume: 1,
    normalize: false,
    trackIndex: normalizeTrackIndex(trackIndex),
    // Said in so many words, or an opened project would go by the file's name, and the next take replace it.
    isNarration: false,
  }
  return {
    document: edit(document, {
      audioRegions: [...document.audioRegions, audio],
      selection: selectionOf('audio', audio.id),
    }),
  }
}

/**
 * The change is the same for every sound that isMeant accepts, so it can't depend on the sound's
 * current values. If none is accepted, the sounds stay as they are.
 */
const changeAudio = (document: EditorDocument, isMeant: (audio: AudioRegion) => boolean, change: Partial<AudioRegion>): Edit => ({
  document: edit(document, { audioRegions: document.audioRegions.map((audio) => (isMeant(audio) ? patched(audio, change) : audio)) }),
})

export const setAudioSpan = (document: EditorDocument, id: string, span: Span, trackIndex?: number) =>
  changeAudio(document, (audio) => audio.id === id, {
    ...placedSpan(span),
    ...(isFiniteNumber(trackIndex) && { trackIndex: normalizeTrackIndex(trackIndex) }),
  })

/** A volume that is no number is ignored. */
export const setAudioSound = (document: EditorDocument, id: string, { volume, normalize }: Partial<Pick<AudioRegion, 'volume' | 'normalize'>>) =>
  changeAudio(document, (audio) => audio.id === id, {
    ...(isFiniteNumber(volume) && { volume: clampRange(volume, 0, 1) }),
    ...(normalize !== undefined && { normalize }),
  })

/**
 * A volume that is not finite returns the document itself, without an edit. Others are held
 * between 0 and 1, so 1.4 is stored as 1.
 */
export const setNarrationVolume = (document: EditorDocument, volume: number): Edit =>
  isFiniteNumber(volume) ? changeAudio(document, ({ isNarration }) => isNarration === true, { volume: clampRange(volume, 0, 1) }) : { document }

export const deleteAudio = (document: EditorDocument, id: string): Edit => ({
  document: edit(document, { audioRegions: document.audioRegions.filter((audio) => audio.id !== id) }),
})

/** Puts a voice-over on the timeline in place of the one that is there, with the settings the user gave that one. */
export function addNarrationRegion(document: EditorDocument, audioPath: string, startSec: number, durationSec: number): Edit {
  // Its volume, normalize and row are read here, before the list is rebuilt without it.
  const old = document.audioRegions.find(({ isNarration }) => isNarration)
  // Start and duration are rounded separately, so moving a negative start to 0 keeps the length:
  // -0.4 s with 1.5 s gives 0 to 1500, and 2.3456 s gives 2346 to 3846.
  const startMs = Math.max(0, Math.round(startSec * 1000)) as TimelineMs
  const narration: AudioRegion = {
    id: nextAudioId(document.audioRegions),
    ...placedSpan({ startMs, endMs: (startMs + Math.round(durationSec * 1000)) as TimelineMs }),
    audioPath,
    volume: old?.volume ?? 1,
    normalize: old?.normalize ?? false,
    trackIndex: old?.trackIndex ?? 0,
    isNarration: true,
  }
  // Every marked sound is dropped before the new one is added, which keeps the list to one
  // voice-over. Unlike addAudio, this sets no selection.
  return { document: edit(document, { audioRegions: [...document.audioRegions.filter(({ isNarration }) => !isNarration), narration] }) }
}
