// How loud a card's music is from moment to moment, so that a design can move with it.

const musicEnergyPointCount = 32

/** Times are fractions of the measured window, levels fractions of the loudest point. */
export interface MusicEnergyProfile {
  /**
   * One entry for each of the 32 segments, in order of time. Both numbers are rounded to two
   * decimals, and the loudest point has level 1 unless the window is silent.
   */
  points: { t: number; level: number }[]
  /** Accents besides the strongest one. */
  beats: number[]
  /**
   * The measured window in seconds, which is shorter than `fullDurationSec` when the sound
   * outlasts `windowMs`.
   */
  durationSec: number
  fullDurationSec: number
  /** The card's length that spans the music. */
  recommendedDurationMs: number
  summary: string
  loudestT: number
  quietestT: number
  /** Where it grows loud most suddenly. */
  hitT: number
  /**
   * Unlike the levels in `points`, these two are not rounded.
   */
  startLevel: number
  endLevel: number
  shape: 'build' | 'fade' | 'swell' | 'steady'
}

const rounded = (value: number) => Math.round(value * 100) / 100
const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
/**
 * The first point falls on 0 and the last on 1, so the divisor is 31: index 8 gives 8 / 31,
 * rounded to 0.26.
 */
const timeOf = (index: number) => rounded(index / (musicEnergyPointCount - 1))

/** Null for a sound that cannot be read. */
export async function analyzeMusicEnergy(audioUrl: string, windowMs = 8000): Promise<MusicEnergyProfile | null> {
  // A failed fetch, a missing AudioContext and undecodable bytes all end in the outer catch as
  // null. Only the first channel is measured.
  try {
    const bytes = await (await fetch(audioUrl)).arrayBuffer()
    const context = new AudioContext()
    try {
      const sound = await context.decodeAudioData(bytes)
      return measureMusicEnergy(sound.getChannelData(0), sound.sampleRate, sound.duration, windowMs)
    } finally {
      // Closed whether decoding worked or not, since an open context holds on to audio resources.
      // The result does not wait for it, and a failing close cannot replace the result.
      context.close().catch(() => {})
    }
  } catch {
    return null
  }
}

export function measureMusicEnergy(samples: Float32Array, sampleRate: number, fullSec: number, windowMs: number): MusicEnergyProfile {
  const windowSec = Math.min(windowMs / 1000, fullSec)
  const sampleCount = Math.max(1, Math.floor(windowSec * sampleRate))
  // Eight seconds at 48000 Hz are 384000 samples, so 12000 a segment. Rounding down leaves fewer
  // than 32 samples at the end unmeasured. With under 32 samples the segments hold one each and
  // the later ones are empty, which gives them level 0.
  const segment = Math.max(1, Math.floor(sampleCount / musicEnergyPointCount))
  const levels = Array.from({ length: musicEnergyPointCount }, (_, index) => {
    const part = samples.subarray(index * segment, Math.min(sampleCount, (index + 1) * segment))
    return Math.sqrt(part.reduce((sum, sample) => sum + sample * sample, 0) / Math.max(1, part.length))
  })
  // The tiny floor keeps silence from dividing by zero: its levels become 0, not NaN.
  const peak = Math.max(0.000001, ...levels)
  const loudest = levels.indexOf(Math.max(...levels))
  // Entry 0 is the step from point 0 to point 1, which is why `hitT` adds 1 to the index found
  // here.
  const rises = levels.slice(1).map((level, index) => level - levels[index]!)
  const accent = 1.1 * mean(levels)
  // A beat is higher than its left neighbour and no lower than its right one, so two equal points
  // in a row count once, at the first. With a mean of 0.2 it must also exceed 0.22. The end points
  // lack a neighbour and never count.
  const beats = levels.flatMap((level, index) =>
    index > 0 && index < levels.length - 1 && level > levels[index - 1]! && level >= levels[index + 1]! && level > accent ? [timeOf(index)] : [])

  return {
    points: levels.map((level, index) => ({ t: timeOf(index), level: rounded(level / peak) })),
    beats,
    durationSec: rounded(windowSec),
    fullDurationSec: rounded(fullSec),
    recommendedDurationMs: Math.round(1000 * windowSec),
    ...describeShape(levels, timeOf(loudest), beats.length),
    loudestT: timeOf(loudest),
    quietestT: timeOf(levels.indexOf(Math.min(...levels))),
    hitT: timeOf(1 + rises.indexOf(Math.max(...rises))),
    startLevel: levels[0]! / peak,
    endLevel: levels.at(-1)! / peak,
  }
}

/**
 * Compares the means of the first 10, next 10 and last 12 points, and the first matching case
 * wins. Means of 0.1, 0.12 and 0.2 are a build, as 0.2 exceeds 0.14; 0.1, 0.2 and 0.12 fail build
 * and fade, then pass as a swell.
 */
function describeShape(levels: readonly number[], climax: number, beatCount: number): Pick<MusicEnergyProfile, 'shape' | 'summary'> {
  const [first, middle, last] = [mean(levels.slice(0, 10)), mean(levels.slice(10, 20)), mean(levels.slice(20))] as const
  const at = climax.toFixed(2)
  const [shape, phrase] =
    last > 1.4 * first && last >= middle ? ['build', `steadily builds and is loudest near the end (climax ~t=${at})`] as const
    : first > 1.4 * last ? ['fade', 'starts strong then fades out'] as const
    : middle > 1.3 * first && middle > 1.3 * last ? ['swell', `swells in the middle (peak ~t=${at}) then eases`] as const
    : ['steady', 'fairly steady energy throughout'] as const
  const phrases = [phrase, ...(first < 0.15 ? ['near-silent intro'] : []), `${beatCount} accent hit${beatCount === 1 ? '' : 's'}`]
  return { shape, summary: phrases.join('; ') }
}
