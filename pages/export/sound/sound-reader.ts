import { AudioSampleSink, type AudioSample, type InputAudioTrack } from 'mediabunny'
import { editsOf } from '../../media/edit-list'
import { openMediaInput, trackEndSec } from '../../media/media-input'
import './timed-decoder'

/** Everything is mixed at this rate, in stereo. */
export const MIX_RATE = 48_000

export type Stereo = [left: Float32Array, right: Float32Array]

export const silence = (frames: number): Stereo => [new Float32Array(frames), new Float32Array(frames)]

/** Time stamps are rounded, in WebM to milliseconds; only a larger distance is a gap or a jump. */
const CONTINUOUS_SEC = 0.03
/** What has been read stays for the little ways back that time stretching needs. */
const KEPT_BEHIND_SEC = 0.5
const SKIP_AHEAD_SEC = 4
/** Half the width of the interpolation filter, in source samples. */
const FILTER_REACH = 16

/**
 * The sound of one file as one endless stereo track: samples lie where their time stamps put them, silence everywhere
 * else. Decodes only around what is asked for, so an hour costs no more memory than a second.
 */
export class SoundReader {
  readonly durationSec: number
  private readonly track: InputAudioTrack
  private readonly rate: number
  private readonly dispose: () => void
  private samples: AsyncGenerator<AudioSample, void, unknown> | null = null
  /** Room for more than `heldFrames`, silent behind them. */
  private held: Stereo = silence(0)
  private heldFrames = 0
  /** First held frame, in the file's own rate. */
  private from = 0
  private ended = false

  /** Null when the file has no sound that can be decoded here. */
  static async open(mediaValue: string): Promise<SoundReader | null> {
    const { input, audio } = await openMediaInput(mediaValue)
    const rate = audio && (await audio.canDecode()) ? await decodedRate(audio).catch(() => null) : null
    if (!audio || rate === null) {
      input.dispose()
      return null
    }
    return new SoundReader(audio, rate, await trackEndSec(audio), () => input.dispose())
  }

  private constructor(track: InputAudioTrack, rate: number, durationSec: number, dispose: () => void) {
    this.track = track
    this.rate = rate
    this.durationSec = durationSec
    this.dispose = dispose
  }

  close(): void {
    void this.samples?.return()
    this.dispose()
  }

  /** Frames at the mixing rate. The first one may lie before the file's beginning. */
  async read(fromFrame: number, frames: number): Promise<Stereo> {
    if (this.rate === MIX_RATE) return this.readNative(fromFrame, frames)
    const ratio = this.rate / MIX_RATE
    const nativeFrom = Math.floor(fromFrame * ratio) - FILTER_REACH
    const nativeFrames = Math.ceil(frames * ratio) + 2 * FILTER_REACH + 2
    const native = await this.readNative(nativeFrom, nativeFrames)
    return resample(native, { ratio, firstPosition: fromFrame * ratio - nativeFrom, frames })
  }

  /** At the file's own rate, of what plays of it. */
  private async readNative(from: number, frames: number): Promise<Stereo> {
    const edits = editsOf(this.track)
    if (!edits) return this.readFile(from, frames)
    const part = silence(frames)
    for (const { startSec, lengthSec, fileSec } of edits) {
      const start = Math.max(from, Math.round(startSec * this.rate))
      const stop = Math.min(from + frames, Math.round((startSec + lengthSec) * this.rate))
      if (stop <= start) continue
      const heard = await this.readFile(start + Math.round((fileSec - startSec) * this.rate), stop - start)
      part.forEach((channel, index) => channel.set(heard[index]!, start - from))
    }
    return part
  }

  private async readFile(from: number, frames: number): Promise<Stereo> {
    const end = from + frames
    const heldEnd = this.from + this.heldFrames
    if (!this.samples || from < this.from || from > heldEnd + SKIP_AHEAD_SEC * this.rate) this.seek(Math.max(0, from))
    while (!this.ended && this.from + this.heldFrames < end) await this.decodeMore()
    const part = silence(frames)
    const start = Math.max(from, this.from)
    const stop = Math.min(end, this.from + this.heldFrames)
    if (stop > start) {
      for (const channel of [0, 1] as const) {
        part[channel].set(this.held[channel].subarray(start - this.from, stop - this.from), start - from)
      }
    }
    this.forgetBefore(from - Math.round(KEPT_BEHIND_SEC * this.rate))
    return part
  }

  private seek(frame: number): void {
    void this.samples?.return()
    this.samples = new AudioSampleSink(this.track).samples(frame / this.rate)
    this.held = silence(0)
    this.heldFrames = 0
    this.from = frame
    this.ended = false
  }

  private async decodeMore(): Promise<void> {
    const { value: sample, done } = await this.samples!.next()
    if (done || !sample) {
      this.ended = true
      return
    }
    const stereo = toStereo(sample)
    const heldEnd = this.from + this.heldFrames
    const stamped = Math.round(sample.timestamp * this.rate)
    sample.close()
    const first = this.heldFrames === 0
    const continues = !first && Math.abs(stamped - heldEnd) <= CONTINUOUS_SEC * this.rate
    this.append(stereo, continues ? heldEnd : stamped)
  }

  /** Puts samples at their place; what lies before the held part or under it is left out. */
  private append(stereo: Stereo, at: number): void {
    const skip = Math.max(0, this.from + this.heldFrames - at)
    const added = stereo[0].length - skip
    if (added <= 0) return
    const offset = at + skip - this.from
    const room = this.held
    const isFull = offset + added > room[0].length
    if (isFull) this.held = silence(2 * (offset + added))
    this.held.forEach((channel, index) => {
      if (isFull) channel.set(room[index]!)
      channel.set(stereo[index]!.subarray(skip), offset)
    })
    this.heldFrames = offset + added
  }

  private forgetBefore(frame: number): void {
    const excess = frame - this.from
    // Moving the samples costs more than holding a second of them.
    if (excess < this.rate || excess > this.heldFrames) return
    this.held = this.held.map((channel) => channel.slice(excess)) as Stereo
    this.heldFrames -= excess
    this.from = frame
  }
}

/** HE-AAC often names half of it in its header. */
async function decodedRate(track: InputAudioTrack): Promise<number> {
  const samples = new AudioSampleSink(track).samples()
  const { value: first } = await samples.next()
  await samples.return()
  const rate = first?.sampleRate ?? (await track.getSampleRate())
  first?.close()
  return rate
}

const EQUAL_POWER = Math.SQRT1_2

/**
 * Where the channels after left and right are heard, by how many there are: the centre, which has the voices, on both
 * sides, what comes from behind on its own. The deep effects of films stay out.
 */
const surroundGains: Record<number, [left: number, right: number][]> = {
  3: [[EQUAL_POWER, EQUAL_POWER]],
  4: [[EQUAL_POWER, 0], [0, EQUAL_POWER]],
  5: [[EQUAL_POWER, EQUAL_POWER], [EQUAL_POWER, 0], [0, EQUAL_POWER]],
  6: [[EQUAL_POWER, EQUAL_POWER], [0, 0], [EQUAL_POWER, 0], [0, EQUAL_POWER]],
  8: [[EQUAL_POWER, EQUAL_POWER], [0, 0], [EQUAL_POWER, 0], [0, EQUAL_POWER], [EQUAL_POWER, 0], [0, EQUAL_POWER]],
}

/** Mono sounds on both sides, surround sound is mixed down. */
function toStereo(sample: AudioSample): Stereo {
  const plane = (planeIndex: number) => {
    const samples = new Float32Array(sample.numberOfFrames)
    sample.copyTo(samples, { planeIndex, format: 'f32-planar' })
    return samples
  }
  const left = plane(0)
  if (sample.numberOfChannels === 1) return [left, left]
  const stereo: Stereo = [left, plane(1)]
  surroundGains[sample.numberOfChannels]?.forEach((gains, index) => {
    if (gains[0] === 0 && gains[1] === 0) return
    const channel = plane(index + 2)
    for (const side of [0, 1] as const) {
      const into = stereo[side]
      if (gains[side] !== 0) for (let frame = 0; frame < into.length; frame += 1) into[frame]! += channel[frame]! * gains[side]
    }
  })
  return stereo
}

/** Windowed sinc interpolation: each output sample depends on its place alone, so neighbouring parts join without a trace. */
function resample(source: Stereo, at: { ratio: number; firstPosition: number; frames: number }): Stereo {
  const { ratio, firstPosition, frames } = at
  const cutoff = Math.min(1, 1 / ratio)
  const weights = sincTable(cutoff)
  const result = silence(frames)
  for (let frame = 0; frame < frames; frame += 1) {
    const position = firstPosition + frame * ratio
    const whole = Math.floor(position)
    const row = Math.round((position - whole) * TABLE_STEPS) * 2 * FILTER_REACH
    let left = 0
    let right = 0
    for (let tap = 0; tap < 2 * FILTER_REACH; tap += 1) {
      const index = whole - FILTER_REACH + 1 + tap
      const weight = weights[row + tap]!
      left += weight * (source[0][index] ?? 0)
      right += weight * (source[1][index] ?? 0)
    }
    result[0][frame] = left
    result[1][frame] = right
  }
  return result
}

const TABLE_STEPS = 512
const tables = new Map<number, Float32Array>()

/** Filter weights for each fraction of a sample, each row adding up to one. */
function sincTable(cutoff: number): Float32Array {
  const known = tables.get(cutoff)
  if (known) return known
  const taps = 2 * FILTER_REACH
  const table = new Float32Array((TABLE_STEPS + 1) * taps)
  for (let step = 0; step <= TABLE_STEPS; step += 1) {
    let sum = 0
    for (let tap = 0; tap < taps; tap += 1) {
      const distance = tap - FILTER_REACH + 1 - step / TABLE_STEPS
      const x = Math.PI * distance * cutoff
      const window = 0.5 + 0.5 * Math.cos((Math.PI * distance) / FILTER_REACH)
      const weight = Math.abs(distance) >= FILTER_REACH ? 0 : (x === 0 ? 1 : Math.sin(x) / x) * window
      table[step * taps + tap] = weight
      sum += weight
    }
    for (let tap = 0; tap < taps; tap += 1) table[step * taps + tap]! /= sum
  }
  tables.set(cutoff, table)
  return table
}
