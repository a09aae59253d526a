/** How long a WAV file plays, in seconds. One that was written while it was spoken may not know the size of its sound. */
export function wavDuration(file: Buffer): number {
  let bytesPerSec = 0
  let start = 12
  while (start + 8 <= file.length) {
    const id = file.toString('latin1', start, start + 4)
    const size = file.readUInt32LE(start + 4)
    const body = start + 8
    if (id === 'fmt ' && body + 12 <= file.length) bytesPerSec = file.readUInt32LE(body + 8)
    if (id === 'data') {
      const rest = file.length - body
      return bytesPerSec > 0 ? (size > 0 && size <= rest ? size : rest) / bytesPerSec : 0
    }
    // Chunks begin at even places.
    start = body + size + (size % 2)
  }
  return 0
}
