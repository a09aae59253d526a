/** A part of a recording, in ms from its beginning; up to its end when that is not named. */
export interface RecordedStretch { startMs: number; endMs?: number }

/** The clock of a recording: it begins with the first picture and stands still during pauses. Moments are those of a steady clock, in ms. */
export class RecordedTime {
  readonly pauses: { from: number; until: number }[] = []

  constructor(readonly startedAt: number) {}

  /** The moment at which the present pause began. */
  get pausedAt(): number | null {
    const last = this.pauses.at(-1)
    return last?.until === Infinity ? last.from : null
  }

  pause(at: number): void {
    if (this.pausedAt === null) this.pauses.push({ from: at, until: Infinity })
  }

  resume(at: number): void {
    const last = this.pauses.at(-1)
    if (last?.until === Infinity) last.until = Math.max(last.from, at)
  }

  isRecorded(moment: number): boolean {
    return !this.pauses.some(({ from, until }) => moment >= from && moment < until)
  }

  /** Recorded ms until a moment; below 0 before the start. */
  at(moment: number): number {
    const pausedMs = this.pauses.reduce((sum, { from, until }) => sum + Math.max(0, Math.min(moment, until) - from), 0)
    return moment - this.startedAt - pausedMs
  }

  /**
   * What belongs to this recording, until its end, in that of a device, which began and paused at moments of its own and gives
   * everything `lateMs` later.
   */
  stretchesIn(device: RecordedTime, lateMs: number, endedAt = Infinity): RecordedStretch[] {
    const place = (moment: number) => Math.max(0, Math.round(device.at(moment + lateMs)))
    const starts = [this.startedAt, ...this.pauses.map(({ until }) => until)].filter(Number.isFinite)
    const ends = [...this.pauses.map(({ from }) => Math.min(from, endedAt)), endedAt]
    return starts.map((start, index) => ({ startMs: place(start), ...(ends[index] !== Infinity && { endMs: place(ends[index]) }) }))
  }
}
