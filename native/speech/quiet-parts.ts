import { SAMPLE_RATE } from './wave-file'

/** The model listens to half a minute at a time, whether it is full or not. */
const LONGEST_SEC = 29
/** A cut is looked for from here on. */
const SHORTEST_SEC = 20
const STEP = SAMPLE_RATE / 10
/** 60 dB below the loudest: no voice is as soft, and models hear words in silence. */
const SILENCE = 0.001

export interface SoundPart {
  /** In samples. */
  start: number
  end: number
  isSilent: boolean
}

/** Cuts sound into parts that the model takes at once, each where it is quietest, so that no word is cut in two. */
export function quietParts(sound: Float32Array): SoundPart[] {
  const parts: SoundPart[] = []
  for (let start = 0; start < sound.length; ) {
    const end = sound.length - start <= LONGEST_SEC * SAMPLE_RATE ? sound.length : quietestPlace(sound, start)
    parts.push({ start, end, isSilent: !sound.subarray(start, end).some((sample) => Math.abs(sample) > SILENCE) })
    start = end
  }
  return parts
}

function quietestPlace(sound: Float32Array, start: number): number {
  let quietest = { energy: Infinity, place: 0 }
  for (let from = start + SHORTEST_SEC * SAMPLE_RATE; from + STEP <= start + LONGEST_SEC * SAMPLE_RATE; from += STEP) {
    let energy = 0
    for (let index = from; index < from + STEP; index++) energy += sound[index] ** 2
    // The last of equals: longer parts are fewer.
    if (energy <= quietest.energy) quietest = { energy, place: from + STEP / 2 }
  }
  return quietest.place
}
