import { ExportRun, type ExportResult, type VideoExportConfig } from './export-run'

/** Failures of reading by address after which the whole file is read into memory once. */
const readingFailures = ['readavpacket', 'get_media_info', 'avfoundation', 'failed after 3 attempts', 'pipeline failed', 'networkerror', 'failed to fetch']

/** The modern MP4 export. One run at a time; a new run starts from nothing. */
export class VideoExporter {
  private readonly config: VideoExportConfig
  private run: ExportRun | null = null
  private cancelled = false

  constructor(config: VideoExportConfig) {
    this.config = config
  }

  /** Never throws: every failure becomes an answer. */
  async export(): Promise<ExportResult> {
    this.cancelled = false
    const first = await this.attempt(false)
    if (first.success || this.cancelled || !this.shouldRetryWithReadableFileSource(first.error ?? '')) return first
    return this.attempt(true)
  }

  private async attempt(fromBytes: boolean): Promise<ExportResult> {
    const run = new ExportRun(this.config, { fromBytes })
    this.run = run
    try {
      return await run.execute()
    } finally {
      if (this.run === run) this.run = null
    }
  }

  shouldRetryWithReadableFileSource(failure: string): boolean {
    const text = failure.toLowerCase()
    return readingFailures.some((sign) => text.includes(sign))
  }

  cancel(): void {
    this.cancelled = true
    this.run?.cancel()
  }
}
