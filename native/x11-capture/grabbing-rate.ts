/** Whether the machine keeps up is judged over this long, again and again; a grabber's own start says nothing. */
const JUDGED_MS = 3000
const SETTLING_MS = 1000
const NEEDED_SHARE = 0.9
/** How long the lower rate must hold before the full one is tried again: twice as long each time, up to a minute. */
const PATIENCE_MS = { first: 6000, most: 60_000 }

/** How many pictures a second the grabber is asked for: fewer that are all there look better than many with holes. */
export class GrabbingRate {
  fps: number
  private judgedFrom = 0
  private pictures = 0
  private steadyMs = 0
  private patienceMs = PATIENCE_MS.first

  constructor(private readonly fullFps: number) {
    this.fps = fullFps
  }

  /** A grabber delivers its first picture. */
  begin(at: number): void {
    this.judgedFrom = at + SETTLING_MS
    this.pictures = 0
  }

  /** Counts a picture. True when the rate has changed and a new grabber is needed for it. */
  count(takenAtMs: number): boolean {
    const passedMs = takenAtMs - this.judgedFrom
    if (passedMs < 0) return false
    this.pictures++
    if (passedMs < JUDGED_MS) return false
    const keepsUp = this.pictures >= (passedMs * this.fps * NEEDED_SHARE) / 1000
    this.judgedFrom = takenAtMs
    this.pictures = 0
    this.steadyMs = keepsUp ? this.steadyMs + passedMs : 0
    if (this.fps === this.fullFps) return !keepsUp && this.change(this.fullFps / 2)
    if (this.steadyMs < this.patienceMs) return false
    this.patienceMs = Math.min(PATIENCE_MS.most, this.patienceMs * 2)
    return this.change(this.fullFps)
  }

  private change(fps: number): true {
    this.fps = fps
    this.steadyMs = 0
    return true
  }
}
