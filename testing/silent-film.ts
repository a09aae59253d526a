/*
 * Answers the export's questions about audio with "none", so that a film is planned and written
 * without sound.
 */
import type { ExportAudio } from '../pages/export/export-audio'

/** For exports whose pictures alone matter. */
export const silentFilm: ExportAudio = {
  missingMedia: [],
  plan: async () => ({ audioMode: 'none', muxing: 'none' }),
  tailPastVideoSec: () => 0,
  writeInto: async () => {},
  hostOptions: async () => ({ audioMode: 'none' }),
  cancel() {},
}
