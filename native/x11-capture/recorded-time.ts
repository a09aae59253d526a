/** The clock of a take: it begins with the first picture and stands still during pauses. Moments are wall-clock ms. */
export class RecordedTime {
  private pausedMs = 0
  /** The moment at which the present pause began. */
  pausedAt: number | null = null

  constructor(private readonly startedAt: number) {}

  pause(at: number): void {
    this.pausedAt ??= at
  }

  resume(at: number): void {
    if (this.pausedAt === null) return
    this.pausedMs += Math.max(0, at - this.pausedAt)
    this.pausedAt = null
  }

  /** Recorded ms at a moment of the current stretch; below 0 before the start. */
  at(moment: number): number {
    return Math.min(moment, this.pausedAt ?? moment) - this.startedAt - this.pausedMs
  }
}
