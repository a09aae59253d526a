// Plays sound faster or slower at its own pitch: overlapping windows of the source, each moved a little so that it
// continues the wave of the one before (waveform-similarity overlap-add).

import { MIX_RATE, silence, type Stereo } from './sound-reader'

const WINDOW = 0.04 * MIX_RATE
const HOP = WINDOW / 2
const SEARCH = 0.015 * MIX_RATE
/** The search looks at every fourth sample, and then around the best. */
const COARSE = 4

/** A periodic Hann window: two of them, half a window apart, add up to one. */
const hann = Float32Array.from({ length: WINDOW }, (_, index) => 0.5 - 0.5 * Math.cos((2 * Math.PI * index) / WINDOW))

/** Gains are worked out once a millisecond. */
const STEP = 0.001 * MIX_RATE
/** Half a wave of the deepest voice: so far back a level has to look. */
const LOOK_BACK = 0.014 * MIX_RATE
/** Overlapping windows are now and then a little louder than their source. */
const SLACK = 1.5

export type ReadFrames = (fromFrame: number, frames: number) => Promise<Stereo>

/**
 * One stretch of a track at one speed. It carries its state from call to call, so that a long stretch has no seam where
 * the mix is cut into blocks.
 */
export class TimeStretcher {
  private readonly read: ReadFrames
  private readonly startFrame: number
  private readonly speed: number
  /** Output that later windows still add to. */
  private tail: Stereo = silence(HOP)
  /** Next window's place in the output; the first one lies half before the beginning. */
  private outputFrame = -HOP
  /** Where the last window's wave would go on in the source. */
  private continuation: number | null = null
  private ready: Stereo = silence(0)
  /** For slowed sound: its last part, and how much of that was let through. */
  private heard: Stereo = silence(HOP)
  private gains: [left: number, right: number] = [1, 1]

  constructor(read: ReadFrames, startFrame: number, speed: number) {
    this.read = read
    this.startFrame = startFrame
    this.speed = speed
  }

  async next(frames: number): Promise<Stereo> {
    const result = silence(frames)
    let filled = 0
    while (filled < frames) {
      if (this.ready[0].length === 0) this.ready = await this.nextHop()
      const part = Math.min(frames - filled, this.ready[0].length)
      for (const channel of [0, 1] as const) result[channel].set(this.ready[channel].subarray(0, part), filled)
      this.ready = [this.ready[0].subarray(part), this.ready[1].subarray(part)]
      filled += part
    }
    return result
  }

  /** Adds one window and returns what is finished by it. */
  private async nextHop(): Promise<Stereo> {
    const centre = this.startFrame + (this.outputFrame + HOP) * this.speed
    const nominal = Math.round(centre - HOP)
    // In this order a file is read forwards.
    const wave = this.continuation === null ? null : await this.read(this.continuation, HOP)
    const near = await this.read(nominal - SEARCH, 2 * SEARCH + WINDOW)
    const shift = wave ? bestShift(near, wave) : SEARCH

    const finished = silence(HOP)
    for (const channel of [0, 1] as const) {
      const source = near[channel]
      const tail = this.tail[channel]
      for (let index = 0; index < HOP; index += 1) {
        finished[channel][index] = tail[index]! + source[shift + index]! * hann[index]!
        tail[index] = source[shift + HOP + index]! * hann[HOP + index]!
      }
    }
    this.continuation = nominal - SEARCH + shift + HOP
    const isLeadIn = this.outputFrame < 0
    if (this.speed < 1) this.holdBack(finished, near, SEARCH + HOP - HOP * this.speed)
    this.outputFrame += HOP
    return isLeadIn ? silence(0) : finished
  }

  /**
   * A window that reaches the beginning of a sound lets it be heard before its time, the more so the slower it plays. So
   * nothing gets louder than the source is at that moment.
   */
  private holdBack(finished: Stereo, near: Stereo, from: number): void {
    for (const channel of [0, 1] as const) {
      const samples = finished[channel]
      const heard = new Float32Array(2 * HOP)
      heard.set(this.heard[channel])
      heard.set(samples, HOP)
      this.heard[channel] = samples.slice()
      for (let start = 0; start < HOP; start += STEP) {
        const level = levelAt(heard, HOP + start)
        const gain = Math.min(1, (SLACK * levelAt(near[channel], from + start * this.speed)) / Math.max(level, 1e-9))
        const before = this.gains[channel]
        for (let index = 0; index < STEP; index += 1) samples[start + index]! *= before + ((gain - before) * (index + 1)) / STEP
        this.gains[channel] = gain
      }
    }
  }
}

/** The loudest sample of the last half wave up to a place. */
function levelAt(samples: Float32Array, place: number): number {
  const end = Math.min(samples.length, Math.round(place) + STEP)
  let level = 0
  for (let index = Math.max(0, end - STEP - LOOK_BACK); index < end; index += 1) level = Math.max(level, Math.abs(samples[index]!))
  return level
}

/** Where in `near` a window begins that goes on most like `wave`. */
function bestShift(near: Stereo, wave: Stereo): number {
  const likeness = (shift: number, step: number) => {
    let product = 0
    let energy = 1e-9
    for (let index = 0; index < HOP; index += step) {
      const left = near[0][shift + index]!
      const right = near[1][shift + index]!
      product += left * wave[0][index]! + right * wave[1][index]!
      energy += left * left + right * right
    }
    return product / Math.sqrt(energy)
  }
  let best = SEARCH
  let bestLikeness = likeness(SEARCH, COARSE)
  const consider = (shift: number, step: number) => {
    const value = likeness(shift, step)
    if (value > bestLikeness) {
      best = shift
      bestLikeness = value
    }
  }
  for (let shift = 0; shift <= 2 * SEARCH; shift += COARSE) consider(shift, COARSE)
  bestLikeness = likeness(best, 1)
  const centre = best
  for (let shift = Math.max(0, centre - COARSE + 1); shift < Math.min(2 * SEARCH, centre + COARSE); shift += 1) consider(shift, 1)
  return best
}
