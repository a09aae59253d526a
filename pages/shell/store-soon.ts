/** What has changed is stored by then, however long the changes go on. Leaves the writing itself half a second of three. */
const LONGEST_WAIT_MS = 2500
const RETRY_AFTER_MS = 4000

/** Stores work soon after it has changed: once nothing more follows, but without waiting for that for ever. */
export class StoreSoon {
  private readonly store: () => void
  private timer: ReturnType<typeof setTimeout> | undefined
  private sinceMs: number | null = null

  constructor(store: () => void) {
    this.store = store
  }

  get isWaiting(): boolean {
    return this.timer !== undefined
  }

  changed(quietMs: number): void {
    const nowMs = performance.now()
    this.sinceMs ??= nowMs
    this.wait(Math.min(quietMs, this.sinceMs + LONGEST_WAIT_MS - nowMs))
  }

  /** The last time it failed. Changes that follow don't put this off for longer than others. */
  tryAgain(): void {
    this.wait(RETRY_AFTER_MS)
  }

  /** Somebody stores it now, or nobody is to. */
  end(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    this.sinceMs = null
  }

  private wait(ms: number): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => {
      this.end()
      this.store()
    }, ms)
  }
}
