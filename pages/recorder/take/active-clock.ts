/** Counts the time of a take without its pauses. All times are wall-clock milliseconds. */
export class ActiveClock {
  private pausedTotalMs = 0
  private pausedAtMs: number | null = null

  constructor(readonly startedAtMs: number) {}

  pause(atMs: number): void {
    this.pausedAtMs ??= atMs
  }

  resume(atMs: number): void {
    if (this.pausedAtMs === null) return
    this.pausedTotalMs += Math.max(0, atMs - this.pausedAtMs)
    this.pausedAtMs = null
  }

  activeMs(atMs: number): number {
    const end = this.pausedAtMs ?? atMs
    return Math.max(0, end - this.startedAtMs - this.pausedTotalMs)
  }
}
