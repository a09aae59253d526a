// Brings the pieces of sound that a sound server delivers into the take's time: pauses are cut out, and silence stands
// where nothing was sent. A sound card's clock runs a hair faster or slower than ours; the sound is stretched by as much.

export const SAMPLE_RATE = 48_000
/** Two channels of 16 bits. */
export const BYTES_PER_SAMPLE = 4
const SAMPLES_PER_MS = SAMPLE_RATE / 1000
const secondOfSilence = Buffer.alloc(SAMPLE_RATE * BYTES_PER_SAMPLE)

/** The server delivers late, often for a moment and always at the start, but never early. After this long all is clear. */
const HELD_MS = 1000
/** More than this is missing or too much; less is the difference of the clocks. */
const GAP_MS = 40
/** Deliveries are never more exact. */
const SLACK_MS = 2
/** A busy machine delivers long pieces. Placed in short parts, none reaches far into a pause or is lost with one. */
const PART_BYTES = 20 * SAMPLES_PER_MS * BYTES_PER_SAMPLE

interface Piece { arrivedAt: number; sound: Buffer }

export class SoundLine {
  private readonly held: Piece[] = []
  private writtenSamples = 0
  private inStep = false

  /** `recordedMs` tells the place in the take of a moment, or null while nothing is recorded. */
  constructor(
    private readonly recordedMs: (moment: number) => number | null,
    private readonly write: (sound: Buffer) => void,
  ) {}

  add(sound: Buffer, arrivedAt: number): void {
    this.held.push({ arrivedAt, sound })
    while (arrivedAt - this.held[0].arrivedAt > HELD_MS) this.placeFirst()
  }

  /** Nothing more comes from this delivery. */
  flush(): void {
    while (this.held.length > 0) this.placeFirst()
  }

  /** Fills the rest of the take with silence. */
  finish(lengthMs: number): void {
    this.flush()
    this.writeSilence(Math.round(lengthMs * SAMPLES_PER_MS) - this.writtenSamples)
  }

  private placeFirst(): void {
    const began = this.firstBegan()
    const [first] = this.held
    let sound = first.sound.subarray(0, PART_BYTES)
    first.sound = first.sound.subarray(PART_BYTES)
    if (first.sound.length === 0) this.held.shift()
    const placeMs = this.recordedMs(began)
    if (placeMs === null) {
      this.inStep = false
      return
    }
    const ahead = this.writtenSamples - Math.round(placeMs * SAMPLES_PER_MS)
    if (!this.inStep || Math.abs(ahead) > GAP_MS * SAMPLES_PER_MS) {
      this.writeSilence(-ahead)
      sound = sound.subarray(Math.min(sound.length, Math.max(0, ahead) * BYTES_PER_SAMPLE))
      this.inStep = sound.length > 0
    } else if (Math.abs(ahead) > SLACK_MS * SAMPLES_PER_MS) sound = stretched(sound, ahead > 0 ? -1 : 1)
    this.append(sound)
  }

  /** What arrived later and belongs right behind it tells how late a piece was itself. */
  private firstBegan(): number {
    let [lengthMs, began] = [0, Infinity]
    for (const { arrivedAt, sound } of this.held) {
      lengthMs += sound.length / BYTES_PER_SAMPLE / SAMPLES_PER_MS
      began = Math.min(began, arrivedAt - lengthMs)
    }
    return began
  }

  private writeSilence(samples: number): void {
    // By the second: a sound server may have been away for an hour.
    for (let left = samples; left > 0; left -= SAMPLE_RATE) this.append(secondOfSilence.subarray(0, Math.min(left, SAMPLE_RATE) * BYTES_PER_SAMPLE))
  }

  private append(sound: Buffer): void {
    if (sound.length === 0) return
    this.writtenSamples += sound.length / BYTES_PER_SAMPLE
    this.write(sound)
  }
}

/** The same sound in a few samples more or less. */
function stretched(sound: Buffer, by: number): Buffer {
  const from = sound.length / BYTES_PER_SAMPLE
  const count = from + by
  if (from < 2 || count < 2) return sound
  const result = Buffer.alloc(count * BYTES_PER_SAMPLE)
  for (let sample = 0; sample < count; sample++) {
    const place = (sample * (from - 1)) / (count - 1)
    const before = Math.min(Math.floor(place), from - 2)
    for (let offset = 0; offset < BYTES_PER_SAMPLE; offset += 2) {
      const [one, other] = [before, before + 1].map((index) => sound.readInt16LE(index * BYTES_PER_SAMPLE + offset))
      result.writeInt16LE(Math.round(one + (other - one) * (place - before)), sample * BYTES_PER_SAMPLE + offset)
    }
  }
  return result
}
