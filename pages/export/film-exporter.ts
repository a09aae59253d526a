import { ExportRun, type ExportResult, type FilmConfig, type Pipeline } from './export-run'

/** One run at a time; a new run starts from nothing. */
export abstract class FilmExporter<Config extends FilmConfig> {
  protected readonly config: Config
  protected isCancelled = false
  private run: ExportRun | null = null

  constructor(config: Config) {
    this.config = config
  }

  /** One for each run. */
  protected abstract createPipeline(): Pipeline

  /** Never throws: every failure becomes an answer. */
  async export(): Promise<ExportResult> {
    this.isCancelled = false
    return this.attempt()
  }

  protected async attempt({ fromBytes = false } = {}): Promise<ExportResult> {
    const run = new ExportRun(this.config, this.createPipeline(), { fromBytes })
    this.run = run
    try {
      return await run.execute()
    } finally {
      if (this.run === run) this.run = null
    }
  }

  cancel(): void {
    this.isCancelled = true
    this.run?.cancel()
  }
}
