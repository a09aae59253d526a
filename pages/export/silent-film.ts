/*
 * Answers the calls of `ExportAudio` with fixed values: no sound, no tail, nothing written.
 */
import type { ExportAudio } from './export-audio'

/** For films without sound. */
export const silentFilm: ExportAudio = {
  missingMedia: [],
  plan: async () => ({ audioMode: 'none', muxing: 'none' }),
  tailPastVideoSec: () => 0,
  writeInto: async () => {},
  hostOptions: async () => ({ audioMode: 'none' }),
  cancel() {},
}
