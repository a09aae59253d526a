import { errorText } from '../../bridge/error-text'
import { finePalette, type FinePalette } from './fine-palette'
import { LzwWriter } from './lzw'
import { ColorCount } from './palette'

/** See-through pixels leave what was there before. The colours come after this one. */
const TRANSPARENT = 0
const MOST_COLORS = 255

/** A colour of the palette that is off by no more, red, green and blue together, is taken as it is. Beyond, its error goes to the pixels around. */
const EXACT = 5
/** In smooth pictures so many pixels in a row are the same, on average. */
const SMOOTH_RUN = 3
/** Colours are looked up by six bits each. */
const cellOf = (r: number, g: number, b: number) => ((r >> 2) << 12) | ((g >> 2) << 6) | (b >> 2)

interface Area {
  left: number
  top: number
  width: number
  height: number
  /** In pixels. */
  changed: number
}

/**
 * Makes GIF pictures as a `VideoEncoder` makes others. Each holds only what has changed since the one before; it is empty
 * when nothing has.
 */
export class GifEncoder {
  encodeQueueSize = 0
  ondequeue: (() => void) | null = null
  private readonly init: VideoEncoderInit
  private width = 0
  private height = 0
  /** The pictures' own colours where they were last written. */
  private shown: Uint32Array | null = null
  private pixels = new Uint32Array(0)
  private indices = new Uint8Array(0)
  private out = new Uint8Array(0)
  private errors: [Int16Array, Int16Array] = [new Int16Array(0), new Int16Array(0)]
  private readonly nearest = new Uint8Array(262144)
  private readonly count = new ColorCount()
  private readonly lzw = new LzwWriter()
  private working: Promise<void> = Promise.resolve()

  constructor(init: VideoEncoderInit) {
    this.init = init
  }

  configure({ width, height }: VideoEncoderConfig): void {
    this.width = width
    this.height = height
    this.pixels = new Uint32Array(width * height)
    this.indices = new Uint8Array(width * height)
    this.out = new Uint8Array(2 * width * height + 4096)
    this.errors = [new Int16Array(3 * width + 6), new Int16Array(3 * width + 6)]
  }

  encode(frame: VideoFrame): void {
    const own = frame.clone()
    this.encodeQueueSize += 1
    this.working = this.working.then(() => this.compress(own)).catch((error) => this.init.error(new DOMException(errorText(error), 'EncodingError')))
  }

  async flush(): Promise<void> {
    await this.working
  }

  private async compress(frame: VideoFrame): Promise<void> {
    const { timestamp, duration } = frame
    try {
      await frame.copyTo(this.pixels, { format: 'RGBA', colorSpace: 'srgb' })
    } finally {
      frame.close()
    }
    const data = this.picture()
    this.encodeQueueSize -= 1
    this.init.output(new EncodedVideoChunk({ type: 'key', timestamp, duration: duration ?? undefined, data }))
    this.ondequeue?.()
  }

  private picture(): Uint8Array<ArrayBuffer> {
    const area = this.changedArea()
    if (!area) return new Uint8Array(0)
    const { palette, places } = this.paletteOf(area)
    this.reduce(area, palette, places)
    const bits = Math.max(1, Math.ceil(Math.log2(palette.length / 3 + 1)))
    const { out } = this
    // Graphic control: keep the picture, with a see-through colour. Whoever writes the file knows how long it stays.
    out.set([0x21, 0xf9, 4, 0b101, 0, 0, TRANSPARENT, 0, 0x2c])
    const words = new DataView(out.buffer)
    ;[area.left, area.top, area.width, area.height].forEach((value, index) => words.setUint16(9 + 2 * index, value, true))
    out[17] = 0x80 | (bits - 1)
    out.fill(0, 18, 18 + 3 * 2 ** bits)
    out.set(palette, 18 + 3)
    const end = this.lzw.write(out, 18 + 3 * 2 ** bits, this.indices, area.width * area.height, bits)
    return out.slice(0, end)
  }

  /** What lies around all that has changed. What has not becomes see-through. */
  private changedArea(): Area | null {
    const { width, height, pixels, shown } = this
    if (!shown) {
      this.shown = pixels.slice()
      return { left: 0, top: 0, width, height, changed: width * height }
    }
    let [left, right, top, bottom, changed] = [width, -1, height, -1, 0]
    for (let y = 0, at = 0; y < height; y += 1) {
      const before = changed
      for (let x = 0; x < width; x += 1, at += 1) {
        const pixel = pixels[at]!
        if (pixel === shown[at]) {
          pixels[at] = 0
          continue
        }
        shown[at] = pixel
        changed += 1
        if (x < left) left = x
        if (x > right) right = x
      }
      if (changed === before) continue
      if (top > y) top = y
      bottom = y
    }
    return changed > 0 ? { left, top, width: right - left + 1, height: bottom - top + 1, changed } : null
  }

  private paletteOf(area: Area): Pick<FinePalette, 'palette'> & Partial<FinePalette> {
    const { left, top, width, height, changed } = area
    const { count, pixels } = this
    count.clear()
    for (let y = top; y < top + height; y += 1) {
      const row = y * this.width
      for (let at = row + left; at < row + left + width; at += 1) {
        const pixel = pixels[at]!
        if (pixel !== 0) count.add(pixel & 255, (pixel >> 8) & 255, (pixel >> 16) & 255)
      }
    }
    // A palette is written with each picture: small ones get a small one.
    const most = Math.min(MOST_COLORS, 2 ** Math.max(4, Math.ceil(Math.log2(changed / 16))) - 1)
    const palette = count.palette(most)
    const smooth = palette.length < 3 * most && this.countSmooth(area)
    return smooth ? finePalette(smooth, most) : { palette }
  }

  /** How often each pixel comes. Null where neighbours differ too often: noise, told apart, would double a GIF's size. */
  private countSmooth({ left, top, width, height, changed }: Area): Map<number, number> | null {
    const counts = new Map<number, number>()
    let [last, run, runs] = [0, 0, 0]
    const add = () => {
      if (last === 0) return
      counts.set(last, (counts.get(last) ?? 0) + run)
      runs += 1
    }
    for (let y = top; y < top + height; y += 1) {
      const row = y * this.width
      for (let at = row + left; at < row + left + width; at += 1) {
        const pixel = this.pixels[at]!
        if (pixel !== last) {
          add()
          last = pixel
          run = 0
        }
        run += 1
      }
      if (runs > changed / SMOOTH_RUN) return null
    }
    add()
    return counts
  }

  /** Gives each pixel a colour of the palette. What it is off by goes to its neighbours, so that colours are right from afar. */
  private reduce({ left, top, width, height }: Area, palette: Uint8Array, places?: ReadonlyMap<number, number>): void {
    const { pixels, indices, nearest } = this
    let [errors, below] = this.errors
    errors.fill(0)
    nearest.fill(0)
    for (let index = 0; index < palette.length; index += 3) nearest[cellOf(palette[index]!, palette[index + 1]!, palette[index + 2]!)] = index / 3 + 1
    const find = (r: number, g: number, b: number) => {
      const cell = cellOf(r, g, b)
      return nearest[cell] || (nearest[cell] = nearestIn(palette, r, g, b))
    }

    let to = 0
    for (let y = top; y < top + height; y += 1) {
      below.fill(0)
      let [right0, right1, right2] = [0, 0, 0]
      const row = y * this.width + left
      for (let x = 0, place = 3; x < width; x += 1, place += 3) {
        const pixel = pixels[row + x]!
        if (pixel === 0) {
          indices[to++] = TRANSPARENT
          right0 = right1 = right2 = 0
          continue
        }
        let r = pixel & 255
        let g = (pixel >> 8) & 255
        let b = (pixel >> 16) & 255
        let color = places?.get(pixel) ?? find(r, g, b)
        let at = 3 * color - 3
        if (Math.abs(r - palette[at]!) + Math.abs(g - palette[at + 1]!) + Math.abs(b - palette[at + 2]!) <= EXACT) {
          indices[to++] = color
          right0 = right1 = right2 = 0
          continue
        }
        r = clamped(r + ((errors[place]! + right0) >> 2))
        g = clamped(g + ((errors[place + 1]! + right1) >> 2))
        b = clamped(b + ((errors[place + 2]! + right2) >> 2))
        color = find(r, g, b)
        at = 3 * color - 3
        indices[to++] = color
        r -= palette[at]!
        g -= palette[at + 1]!
        b -= palette[at + 2]!
        // Half to the right, a quarter each to the two below.
        right0 = 2 * r
        right1 = 2 * g
        right2 = 2 * b
        below[place - 3]! += r
        below[place - 2]! += g
        below[place - 1]! += b
        below[place]! += r
        below[place + 1]! += g
        below[place + 2]! += b
      }
      ;[errors, below] = [below, errors]
    }
  }
}

const clamped = (value: number) => (value < 0 ? 0 : value > 255 ? 255 : value)

/** Counted from one. */
function nearestIn(palette: Uint8Array, r: number, g: number, b: number): number {
  let best = 0
  let least = Infinity
  for (let at = 0; at < palette.length; at += 3) {
    const dr = palette[at]! - r
    const dg = palette[at + 1]! - g
    const db = palette[at + 2]! - b
    const off = dr * dr + dg * dg + db * db
    if (off < least) {
      least = off
      best = at
    }
  }
  return best / 3 + 1
}
