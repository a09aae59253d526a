import { SAMPLE_RATE } from './wave-file'

export const STEP_MS = 20
/** Shorter gaps lie between two sounds of a word. */
const GAP_MS = 300
/** No word is as short as a key or a mouse button sounds. */
const WORD_MS = 80
/** Whoever says anything in half a minute speaks at least this long. */
const SPEECH_MS = 500

/** For each step of the sound whether somebody is heard in it: it is louder than the middle between room and voice. */
export function heardSteps(sound: Float32Array): boolean[] {
  const size = (SAMPLE_RATE / 1000) * STEP_MS
  const energy = Array.from({ length: Math.ceil(sound.length / size) }, (_, step) =>
    sound.subarray(step * size, (step + 1) * size).reduce((sum, sample) => sum + sample ** 2, 0) / size)
  const fromLoudest = energy.toSorted((one, other) => other - one)
  const tenth = Math.floor(energy.length / 10)
  const [voice, room] = [Math.min(tenth, SPEECH_MS / STEP_MS), energy.length - 1 - tenth].map((place) => Math.max(1e-9, fromLoudest[place]))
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
