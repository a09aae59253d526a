/** The first failure of a stream of work, and the waits that it ends. */
export class FirstFailure {
  private error: Error | null = null
  private waiting: (() => void)[] = []

  set(error: unknown): void {
    this.error ??= error instanceof Error ? error : new Error(String(error))
    this.notify()
  }

  throwIfSet(): void {
    if (this.error) throw this.error
  }

  /** Something has changed: room in a queue, or a failure. */
  notify(): void {
    for (const wake of this.waiting.splice(0)) wake()
  }

  /** Waits until the condition holds; throws as soon as there is a failure. */
  async until(condition: () => boolean): Promise<void> {
    this.throwIfSet()
    while (!condition()) {
      await new Promise<void>((wake) => this.waiting.push(wake))
      this.throwIfSet()
    }
  }
}
