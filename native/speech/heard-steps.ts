import { SAMPLE_RATE } from './wave-file'

export const STEP_MS = 20
/** Shorter gaps belong to the words. */
const GAP_MS = 300
/** Shorter sounds are clicks. */
const WORD_MS = 80

/** Where somebody is heard: louder than the middle between the room and the voice. */
export function heardSteps(sound: Float32Array): boolean[] {
  const size = (SAMPLE_RATE / 1000) * STEP_MS
  const energy = Array.from({ length: Math.ceil(sound.length / size) }, (_, step) =>
    sound.subarray(step * size, (step + 1) * size).reduce((sum, sample) => sum + sample ** 2, 0) / size)
  const sorted = energy.toSorted((one, other) => one - other)
  const [room, voice] = [0.1, 0.9].map((share) => Math.max(1e-9, sorted[Math.floor(share * sorted.length)]))
  const limit = Math.max(Math.sqrt(room * voice), voice / 1000)
  const heard = energy.map((each) => each > limit)
  replaceShort(heard, true, WORD_MS)
  replaceShort(heard, false, GAP_MS)
  return heard
}

function replaceShort(steps: boolean[], value: boolean, shortestMs: number): void {
  for (let from = 0; from < steps.length; from++) {
    if (steps[from] !== value) continue
    let to = from
    while (to < steps.length && steps[to] === value) to++
    if (from > 0 && to < steps.length && (to - from) * STEP_MS < shortestMs) steps.fill(!value, from, to)
    from = to
  }
}
