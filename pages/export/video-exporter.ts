/*
 * Runs the MP4 export and, after certain failures, runs it a second time from bytes. `export`
 * leaves the first run to the parent class and looks for known reading failures in its error text
 * before it calls `attempt`. `createPipeline` supplies the parent's callbacks, which share one
 * variable: a reason reported while the road is opened ends up in the failure text.
 */
import { extensionHost } from '../extensions/extension-host'
import { buildModernExportError, getPlatformLabel } from './export-errors'
import type { ExportResult, FilmConfig, Pipeline } from './export-run'
import { FilmExporter } from './film-exporter'
import { openRoad, type RoadConfig } from './road-choice'
import { StaticLayoutFilm, type StaticLayoutChoice } from './static-layout/static-layout-film'

export interface VideoExportConfig extends FilmConfig, RoadConfig {
  /** Offered to the host before the page makes the film. */
  staticLayout?: StaticLayoutChoice
}

/** Failures of reading by address after which the whole file is read into memory once. */
const readingFailures = ['readavpacket', 'get_media_info', 'avfoundation', 'failed after 3 attempts', 'pipeline failed', 'networkerror', 'failed to fetch']

/** The modern MP4 export. */
export class VideoExporter extends FilmExporter<VideoExportConfig> {
  override async export(): Promise<ExportResult> {
    const first = await super.export()
    // Success, cancellation and unrelated errors end here. The second result is returned as it is,
    // so a failure there isn't tried again.
    if (first.success || this.isCancelled || !this.shouldRetryWithReadableFileSource(first.error ?? '')) return first
    return this.attempt({ fromBytes: true })
  }

  protected override createPipeline(): Pipeline {
    const { width, height, frameRate, backendPreference = 'auto', staticLayout } = this.config
    let lastNativeExportError: string | undefined
    return {
      // Fields of `staticLayout` replace those of the same name in the config.
      offerToHost: (steps, progress) => staticLayout ? new StaticLayoutFilm({ ...this.config, ...staticLayout }, steps, progress) : null,
      openRoad: (steps, progress) => openRoad(this.config, steps, progress, (reason) => (lastNativeExportError = reason)),
      onPicture: (frameIndex, totalFrames) => extensionHost.emitEvent({ type: 'export:frame', data: { frameIndex, totalFrames } }),
      failureText: (error, taken) =>
        buildModernExportError(error, { platform: getPlatformLabel(), backendPreference, width, height, frameRate, ...taken, lastNativeExportError }),
    }
  }

  /**
   * Lower-cased because the signs are: "Failed to fetch" matches 'failed to fetch'.
   */
  shouldRetryWithReadableFileSource(failure: string): boolean {
    const text = failure.toLowerCase()
    return readingFailures.some((sign) => text.includes(sign))
  }
}
