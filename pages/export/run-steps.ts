import { raceFinalizationTimeout, type Workload } from './pacing'
import type { ProgressReporter } from './export-progress'

export class ExportCancelled extends Error {
  constructor() {
    super('Export cancelled')
  }
}

export interface StepTimes {
  metadataLoadMs: number
  rendererInitMs: number
  nativeSessionStartMs: number
  decodeLoopMs: number
  finalizationMs: number
}

/** One of the last steps: given up when it takes too long. */
export interface FinishingStep<Result> {
  /** In the report. */
  name: string
  /** In the error text. */
  stage: string
  work: Promise<Result>
  workload?: Workload
  /** It also counts as hanging when it reports no progress for long. */
  progressAware?: boolean
  letGo?: (late: Result) => void
}

/** The steps of one run: each is measured, and ended at once by a cancel, whatever it still waits for. */
export class RunSteps {
  readonly times: StepTimes = { metadataLoadMs: 0, rendererInitMs: 0, nativeSessionStartMs: 0, decodeLoopMs: 0, finalizationMs: 0 }
  readonly finishingTimes: Record<string, unknown> = {}
  /** Of the film, once it is known; long films may take longer to finish. */
  durationSec = 0
  private readonly abort = new AbortController()
  private readonly progress: ProgressReporter

  constructor(progress: ProgressReporter) {
    this.progress = progress
  }

  get isCancelled(): boolean {
    return this.abort.signal.aborted
  }

  cancel(): void {
    this.abort.abort()
  }

  /** `letGo` gets what the step still delivers after a cancel. */
  async step<Result>(work: Promise<Result>, letGo?: (late: Result) => void): Promise<Result> {
    const { signal } = this.abort
    let stop = () => {}
    const aborted = new Promise<never>((_, reject) => {
      stop = () => reject(new ExportCancelled())
      if (signal.aborted) stop()
      else signal.addEventListener('abort', stop, { once: true })
    })
    if (letGo) work.then((late) => signal.aborted && letGo(late), () => {})
    try {
      return await Promise.race([work, aborted])
    } finally {
      signal.removeEventListener('abort', stop)
    }
  }

  async timed<Result>(name: keyof StepTimes, work: Promise<Result>, letGo?: (late: Result) => void): Promise<Result> {
    const startedMs = performance.now()
    try {
      return await this.step(work, letGo)
    } finally {
      this.times[name] += performance.now() - startedMs
    }
  }

  async finish<Result>({ name, letGo, work, ...race }: FinishingStep<Result>): Promise<Result> {
    const startedMs = performance.now()
    const limited = raceFinalizationTimeout({
      ...race, promise: work, effectiveDurationSec: this.durationSec, onWatchdogChanged: (watchdog) => (this.progress.watchdog = watchdog),
    })
    if (letGo) work.then((late) => this.isCancelled && letGo(late), () => {})
    try {
      return await this.step(limited)
    } finally {
      this.finishingTimes[name] = performance.now() - startedMs
    }
  }
}
