/**
 * Reads recorded sound into numbers, walking the chunks of a WAV file until it meets the samples.
 * The format chunk has to come before the data, since data is taken just when a fitting format was
 * seen. Anything else, a file without data included, ends in the same error.
 */
export const SAMPLE_RATE = 16_000

/** The samples, from -1 to 1, of a WAV file with one channel of 16 bits at `SAMPLE_RATE`: what recognition listens to. */
export function readWaveFile(file: Buffer): Float32Array {
  const isWave = file.length >= 12 && file.toString('latin1', 0, 4) === 'RIFF' && file.toString('latin1', 8, 12) === 'WAVE'
  let isFitting = false
  for (let at = 12; isWave && at + 8 <= file.length; ) {
    const name = file.toString('latin1', at, at + 4)
    const length = file.readUInt32LE(at + 4)
    const start = at + 8
    if (name === 'fmt ') {
      // In order: one channel, the sample rate, and 16 bits for each sample.
      isFitting = file.readUInt16LE(start + 2) === 1 && file.readUInt32LE(start + 4) === SAMPLE_RATE && file.readUInt16LE(start + 14) === 16
    }
    if (name === 'data' && isFitting) {
      // A header may promise more than the file holds, so the length is cut to what is there; an
      // odd last byte is dropped.
      const samples = new Float32Array(Math.floor(Math.min(length, file.length - start) / 2))
      // -32768 becomes exactly -1, and 32767 stays just below 1.
      for (let index = 0; index < samples.length; index++) samples[index] = file.readInt16LE(start + 2 * index) / 32768
      return samples
    }
    // Chunks begin at even places: one of 5 bytes is followed by a filler byte, so the walk goes
    // on by 6.
    at = start + length + (length % 2)
  }
  throw new Error('The sound must be a WAV file with one channel of 16 bits at 16 kHz')
}
