import { expect, test } from 'vitest'
import { BYTES_PER_SAMPLE, SAMPLE_RATE, SoundLine } from './sound-line'

const CHUNK_MS = 20
const SAMPLES_PER_MS = SAMPLE_RATE / 1000

interface Delivery {
  seconds: number
  pieceMs?: number
  /** How much faster the sound card's clock runs than ours. */
  drift?: number
  /** Later than it was played; 0 by default. */
  lateMs?(playedMs: number): number
  isMissing?(playedMs: number): boolean
  recordedMs?(moment: number): number | null
}

/** Each sample tells when it was played; gives these times as they lie in the take, one for each ms, null for silence. */
function record({ seconds, pieceMs = CHUNK_MS, drift = 0, lateMs = () => 0, isMissing = () => false, recordedMs = (moment) => moment }: Delivery): (number | null)[] {
  const heard: number[] = []
  const line = new SoundLine(recordedMs, (sound) => {
    for (let place = 0; place < sound.length; place += BYTES_PER_SAMPLE) heard.push(sound.readInt16LE(place) * 4)
  })
  let arrived = 0
  const cardMs = pieceMs / (1 + drift)
  for (let played = 0; played < seconds * 1000; played += cardMs) {
    if (isMissing(played)) continue
    const sound = Buffer.alloc(pieceMs * SAMPLES_PER_MS * BYTES_PER_SAMPLE)
    for (let sample = 0; sample < pieceMs * SAMPLES_PER_MS; sample++) {
      sound.writeInt16LE(Math.round((played + sample / SAMPLES_PER_MS / (1 + drift)) / 4) + 1, sample * BYTES_PER_SAMPLE)
    }
    arrived = Math.max(arrived, played + cardMs + lateMs(played))
    line.add(sound, arrived)
  }
  line.finish(recordedMs(seconds * 1000) ?? 0)
  return heard.filter((_, sample) => sample % SAMPLES_PER_MS === 0).map((time) => (time ? time - 4 : null))
}

/** The furthest that any sound lies from its place, and how many ms are silent. */
function judge(heard: (number | null)[], expected: (ms: number) => number = (ms) => ms) {
  const far = heard.map((time, ms) => (time === null ? 0 : Math.abs(time - expected(ms))))
  return { furthest: far.reduce((most, distance) => Math.max(most, distance), 0), silentMs: heard.filter((time) => time === null).length }
}

test.each<[string, Delivery, number]>([
  ['delivered late at first and all at once then', { seconds: 5, lateMs: (played) => (played < 400 ? 400 - played : 0) }, 0],
  ['held up for a moment', { seconds: 5, lateMs: (played) => (played > 2000 && played < 2500 ? 2500 - played : 0) }, 0],
  ['of a card whose clock is slow', { seconds: 100, drift: -0.0004 }, 0],
  ['of a card whose clock is fast', { seconds: 100, drift: 0.0004 }, 0],
  ['with a real gap', { seconds: 6, isMissing: (played) => played >= 2000 && played < 3000 }, 1000],
])('sound %s lies where it was played', (_what, delivery, silentMs) => {
  const heard = record(delivery)
  expect(Math.abs(heard.length - delivery.seconds * 1000)).toBeLessThanOrEqual(CHUNK_MS)
  const { furthest, silentMs: silent } = judge(heard)
  expect(furthest).toBeLessThan(10)
  expect(Math.abs(silent - silentMs)).toBeLessThan(CHUNK_MS)
})

test.each([CHUNK_MS, 300])('what was played before the first picture and during a pause is left out of pieces of %i ms', (pieceMs) => {
  const recordedMs = (moment: number) => (moment < 2000 ? moment - 500 : moment < 3000 ? null : moment - 1500)
  const heard = record({ seconds: 6, pieceMs, recordedMs })
  expect(heard).toHaveLength(4500)
  // A part that the pause cuts in two belongs to the side on which it began.
  const [before, after] = [1500 - CHUNK_MS, 1500 + CHUNK_MS]
  for (const part of [judge(heard.slice(0, before), (ms) => ms + 500), judge(heard.slice(after), (ms) => ms + after + 1500)]) {
    expect(part.furthest).toBeLessThan(10)
    expect(part.silentMs).toBe(0)
  }
})
