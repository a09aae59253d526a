import type { WaveformPeaks } from '../../../workers/waveform-protocol'
import { drawWaveform, waveformHeights, type SoundStretch, type WaveformLook } from './draw-waveform'

export interface WaveformView extends WaveformLook {
  peaks: WaveformPeaks | null
  /** What fills the whole block. */
  segment: SoundStretch
  /** What of it is in view. */
  shown: SoundStretch
}

/** The view changes with every frame of a drag; a new picture every other one is enough. */
const MIN_REDRAW_MS = 33

/** Keeps a canvas over a block showing the part of a sound that is in view. */
export class WaveformPicture {
  readonly #canvas: HTMLCanvasElement
  /** Tells the block's size: asking for it would hold up each frame. */
  readonly #observer = new ResizeObserver(([entry]) => {
    this.#block = entry!.contentRect
    this.#schedule()
  })
  #block = { width: 0, height: 0 }
  #view: WaveformView | null = null
  #drawn: SoundStretch | null = null
  #drawnAtMs = -Infinity
  #frame = 0

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas
    this.#observer.observe(canvas.parentElement!)
  }

  show(view: WaveformView): void {
    this.#view = view
    this.#place()
    this.#schedule()
  }

  end(): void {
    this.#observer.disconnect()
    cancelAnimationFrame(this.#frame)
  }

  #schedule(): void {
    cancelAnimationFrame(this.#frame)
    this.#frame = requestAnimationFrame((now) => {
      if (now - this.#drawnAtMs < MIN_REDRAW_MS) this.#schedule()
      else this.#draw(now)
    })
  }

  #draw(now: number): void {
    const { peaks, segment, shown, gain, normalize } = this.#view!
    const scale = window.devicePixelRatio || 1
    const columns = Math.round(this.#block.width * share(shown, segment) * scale)
    const height = Math.round(this.#block.height * scale)
    if (!(columns > 0 && height > 0)) return
    this.#drawnAtMs = now
    this.#drawn = shown
    this.#place()
    drawWaveform(this.#canvas, peaks ? waveformHeights(peaks, shown, columns, { gain, normalize }) : new Float32Array(columns), height)
  }

  /** Until the next picture is drawn the last one stays with the sound that it shows, however the block moves and grows. */
  #place(): void {
    const { segment } = this.#view!
    if (!this.#drawn) return
    this.#canvas.style.left = `${share({ startMs: segment.startMs, endMs: this.#drawn.startMs }, segment) * 100}%`
    this.#canvas.style.width = `${share(this.#drawn, segment) * 100}%`
  }
}

const share = (part: SoundStretch, whole: SoundStretch) => (part.endMs - part.startMs) / (whole.endMs - whole.startMs)
