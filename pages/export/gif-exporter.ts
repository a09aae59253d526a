/*
 * Exports a film as a GIF by giving the shared FilmExporter a pipeline whose road is a GifFile,
 * with a silent film as its sound.
 */
import { failureReason } from './export-errors'
import type { FilmConfig, Pipeline } from './export-run'
import { FilmExporter } from './film-exporter'
import { GifFile } from './gif-file'
import { silentFilm } from './silent-film'

export interface GifExportConfig extends Omit<FilmConfig, 'createAudio' | 'encodingMode'> {
  /** Plays again and again, or once. */
  loop: boolean
}

export class GifExporter extends FilmExporter<GifExportConfig & FilmConfig> {
  constructor(config: GifExportConfig) {
    super({ ...config, createAudio: () => silentFilm })
  }

  protected override createPipeline(): Pipeline {
    return {
      // A GifFile passed to the second function is cancelled, which aborts its temporary file on
      // the host.
      openRoad: (steps) => steps.step(GifFile.open(this.config, steps), (late) => late.cancel()),
      failureText: (error) => failureReason(error) || 'GIF export failed',
    }
  }
}
