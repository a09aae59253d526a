import { failureReason } from './export-errors'
import type { Pipeline } from './export-run'
import { FilmExporter } from './film-exporter'
import { openRoad } from './road-choice'
import type { VideoExportConfig } from './video-exporter'

/** The earlier MP4 export: through the host's FFmpeg wherever that is there, and no longer than its pictures. */
export class LegacyVideoExporter extends FilmExporter<VideoExportConfig> {
  protected override createPipeline(): Pipeline {
    return {
      openRoad: (steps, progress) => openRoad({ ...this.config, backendPreference: 'devido' }, steps, progress, () => {}),
      failureText: failureReason,
      endsWithPicture: true,
    }
  }
}
