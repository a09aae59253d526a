import type { WaveformPeaks } from './waveform-protocol'

/** 8 MB. However long a sound is, each of its peaks is made of several levels. */
const MOST_LEVELS = 4_000_000
const PEAKS_PER_SEC = 500
const FEWEST_PEAKS = 2048
const MOST_PEAKS = 200_000
/** The loudest half per cent is cut off, or a single click would make all else look silent. */
const LOUDEST_SHARE = 0.995

/** Gathers how loud a sound is while it comes in pieces, without knowing how long it will be. */
export class PeakList {
  /** Each stands for an equal stretch of time. When the list is full, every two become one. */
  private readonly levels = new Uint16Array(MOST_LEVELS)
  private count = 0
  private perSec: number
  /** How many levels that come make one of the list, and the loudest of those that don't make one yet. */
  private joined = 1
  private waiting = 0
  private loudest = 0

  constructor(levelsPerSec: number) {
    this.perSec = levelsPerSec
  }

  add(levels: Uint16Array): void {
    for (const level of levels) {
      if (level > this.loudest) this.loudest = level
      this.waiting += 1
      if (this.waiting < this.joined) continue
      this.levels[this.count] = this.loudest
      this.count += 1
      this.waiting = 0
      this.loudest = 0
      if (this.count === MOST_LEVELS) this.halve()
    }
  }

  private halve(): void {
    const levels = this.levels
    this.count /= 2
    this.joined *= 2
    this.perSec /= 2
    for (let index = 0; index < this.count; index += 1) levels[index] = Math.max(levels[index * 2]!, levels[index * 2 + 1]!)
  }

  /** Of what has come so far. */
  peaks(): WaveformPeaks {
    const durationSec = this.count / this.perSec
    const count = this.count === 0 ? 0 : Math.min(Math.max(FEWEST_PEAKS, Math.floor(PEAKS_PER_SEC * durationSec)), MOST_PEAKS)
    const width = this.count / count
    const peaks = new Float32Array(count)
    for (let index = 0; index < count; index += 1) {
      const first = Math.floor(index * width)
      const end = Math.max(first + 1, Math.floor((index + 1) * width))
      let loudest = 0
      for (let level = first; level < end; level += 1) if (this.levels[level]! > loudest) loudest = this.levels[level]!
      peaks[index] = loudest
    }
    return { peaks: normalized(peaks), durationMs: durationSec * 1000 }
  }
}

/** Relative to the loudest, apart from the few that stand out. A silent sound stays silent. */
function normalized(peaks: Float32Array<ArrayBuffer>): Float32Array<ArrayBuffer> {
  const sorted = peaks.toSorted()
  const reference = sorted[Math.floor(LOUDEST_SHARE * sorted.length)] || sorted.at(-1) || 1
  return peaks.map((peak) => Math.min(1, peak / reference))
}
