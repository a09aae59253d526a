/*
 * Feeds `heardSteps` made-up sound whose spoken stretches are known, and compares the moments at
 * which its answer flips with their beginnings and ends. The sound is the same on every run,
 * because its noise comes from a fixed seed.
 */
import { expect, test } from 'vitest'
import { heardSteps, STEP_MS } from './heard-steps'
import { SAMPLE_RATE } from './wave-file'

/** A tone for a voice at these seconds, over a room's noise and whatever else sounds. */
function sound(lengthSec: number, spoken: readonly (readonly [from: number, to: number])[], other = (_atSec: number) => 0): Float32Array {
  let noise = 1
  return Float32Array.from({ length: lengthSec * SAMPLE_RATE }, (_, index) => {
    const atSec = index / SAMPLE_RATE
    // The product stays far below 2^53, so the arithmetic is exact and the sequence repeatable.
    noise = (noise * 48_271) % 2_147_483_647
    const voice = spoken.some(([from, to]) => from <= atSec && atSec < to) ? 0.2 * Math.sin(2 * Math.PI * 300 * atSec) : 0
    // The noise reaches 0.005 either way, against 0.2 for the voice.
    return voice + other(atSec) + 0.01 * (noise / 2_147_483_647 - 0.5)
  })
}

// In the second case 0.8 seconds are 40 steps, so the 26th loudest step, taken as the voice, still
// lies within speech. In the third the clicks are three times as loud as the voice but last 40 ms,
// less than the shortest word, and are dropped.
test.each([
  ['with pauses from half a second to three', 12, [[0.4, 2], [2.5, 4], [7, 9.2]], undefined],
  ['who says a few words in half a minute', 28, [[20, 20.8]], undefined],
  ['who types loudly meanwhile', 12, [[0.4, 2], [7, 9.2]], (atSec: number) => (atSec > 2.2 && atSec < 6.8 && atSec % 0.17 < 0.04 ? 0.6 * Math.sin(9000 * atSec) : 0)],
] as const)('somebody %s is heard where they speak', (_, lengthSec, spoken, other) => {
  const heard = heardSteps(sound(lengthSec, spoken, other))
  // Before the first step counts as silence, so speech from the very start would give a change at
  // 0. Speech up to the very end would give no closing change.
  const changes = heard.flatMap((isHeard, step) => (isHeard !== (heard[step - 1] ?? false) ? [(step * STEP_MS) / 1000] : []))
  // One digit allows less than 0.05 seconds of difference, or two and a half steps. The lists must
  // be equally long, so one false start or gap fails.
  expect(changes).toEqual(spoken.flat().map((second) => expect.closeTo(second, 1)))
})
