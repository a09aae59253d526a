// Muted tracks belong to the recording, as its avatar does: no project file holds them.

import { recordOrEmpty } from '../../model/values'
import { readRecordingNote, writeRecordingNote } from '../../shell/recording-notes'

export interface MutedTracks {
  areZoomsMuted: boolean
  isNarrationMuted: boolean
}

export function readMutedTracks(recordingPath: string): MutedTracks {
  const { zooms, narration } = recordOrEmpty(readRecordingNote(recordingPath, 'mutedTracks'))
  return { areZoomsMuted: zooms === true, isNarrationMuted: narration === true }
}

export const keepMutedTracks = (recordingPath: string, { areZoomsMuted, isNarrationMuted }: MutedTracks) =>
  writeRecordingNote(recordingPath, 'mutedTracks', { zooms: areZoomsMuted, narration: isNarrationMuted })
