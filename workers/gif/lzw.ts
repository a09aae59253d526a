// The compression of GIF: strings of pixels that came before are written as one code.

/** Codes have at most 12 bits. */
const MOST_CODES = 4096
const SLOTS = 16384
const BLOCK_BYTES = 255

/** Keeps its tables from picture to picture. */
export class LzwWriter {
  private readonly keys = new Int32Array(SLOTS)
  private readonly codes = new Uint16Array(SLOTS)

  /** Writes the pixels of a picture behind `at` and answers where they end. There must be room for two bytes a pixel. */
  write(out: Uint8Array, at: number, pixels: Uint8Array, count: number, colorBits: number): number {
    const { keys, codes } = this
    const minSize = Math.max(2, colorBits)
    const clear = 1 << minSize
    let size = minSize + 1
    let next = clear + 2
    let bits = 0
    let bitCount = 0
    out[at++] = minSize
    let blockAt = at++

    const put = (code: number) => {
      bits |= code << bitCount
      bitCount += size
      while (bitCount >= 8) {
        if (at - blockAt > BLOCK_BYTES) {
          out[blockAt] = BLOCK_BYTES
          blockAt = at++
        }
        out[at++] = bits & 255
        bits >>>= 8
        bitCount -= 8
      }
    }

    keys.fill(-1)
    put(clear)
    let string = pixels[0]!
    for (let index = 1; index < count; index += 1) {
      const pixel = pixels[index]!
      const key = (string << 8) | pixel
      let slot = Math.imul(key, 0x9e3779b1) >>> 18
      while (keys[slot] !== key && keys[slot] !== -1) slot = (slot + 1) & (SLOTS - 1)
      if (keys[slot] === key) {
        string = codes[slot]!
        continue
      }
      put(string)
      string = pixel
      if (next < MOST_CODES) {
        if (next === 1 << size) size += 1
        keys[slot] = key
        codes[slot] = next++
      } else {
        put(clear)
        keys.fill(-1)
        size = minSize + 1
        next = clear + 2
      }
    }
    put(string)
    // A reader adds a string after each code, and widens its codes with it.
    if (next === 1 << size && size < 12) size += 1
    put(clear + 1)
    if (bitCount > 0) {
      size = 8 - bitCount
      put(0)
    }
    out[blockAt] = at - blockAt - 1
    out[at++] = 0
    return at
  }
}
