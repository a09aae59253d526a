import type { Stereo } from './sound-reader'

const CHANNELS = 2
/** What the sizes can say. Six hours of sound are more, and readers take this for "up to the end of the file". */
const MOST = 2 ** 32 - 1

/** The 44 bytes before 16-bit stereo samples. */
export function wavHeader(sampleRate: number, frames: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(44)
  const view = new DataView(bytes.buffer)
  const text = (at: number, word: string) => bytes.set(new TextEncoder().encode(word), at)
  const dataBytes = frames * CHANNELS * 2
  text(0, 'RIFF')
  view.setUint32(4, Math.min(MOST, 36 + dataBytes), true)
  text(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, CHANNELS, true)
  view.setUint32(24, sampleRate, true)
  view.setUint32(28, sampleRate * CHANNELS * 2, true)
  view.setUint16(32, CHANNELS * 2, true)
  view.setUint16(34, 16, true)
  text(36, 'data')
  view.setUint32(40, Math.min(MOST, dataBytes), true)
  return bytes
}

export function wavSamples([left, right]: Stereo): Uint8Array<ArrayBuffer> {
  const samples = new Int16Array(left.length * CHANNELS)
  for (let frame = 0; frame < left.length; frame += 1) {
    samples[frame * 2] = toInt16(left[frame]!)
    samples[frame * 2 + 1] = toInt16(right[frame]!)
  }
  return new Uint8Array(samples.buffer)
}

const toInt16 = (sample: number) => {
  const held = Math.min(1, Math.max(-1, sample))
  return Math.round(held * (held < 0 ? 32_768 : 32_767))
}
