import type { WaveformPeaks } from '../../../workers/waveform-protocol'
import type { Span } from '../../model/region'
import { cutToView } from '../visible-range'
import { drawWaveform, waveformHeights, type WaveformLook } from './draw-waveform'

export interface WaveformView extends WaveformLook {
  peaks: WaveformPeaks | null
  /** The sound's time at the block's start. */
  segmentStartMs: number
  /** And at its end. Without it the sound keeps its own pace, however long the block is. */
  segmentEndMs?: number
  /** What of the timeline is in view, in the time by which blocks are placed. */
  view: Span
}

/** The view changes with every frame of a drag; a new picture every other one is enough. */
const MIN_REDRAW_MS = 33

/** Keeps a canvas over a block of the timeline showing the part of a sound that is in view. */
export class WaveformPicture {
  private readonly canvas: HTMLCanvasElement
  private readonly block: HTMLElement
  /** Tells the block's size: asking for it would hold up each frame. */
  private readonly resizes = new ResizeObserver(([entry]) => {
    this.size = entry!.contentRect
    this.update()
  })
  /** A drag moves the block without drawing anything anew. */
  private readonly moves = new MutationObserver(() => this.update())
  private size = { width: 0, height: 0 }
  private shown: WaveformView | null = null
  /** The part of the sound that the canvas holds now. */
  private drawn: Span<number> | null = null
  private drawnAtMs = -Infinity
  private frame = 0

  constructor(canvas: HTMLCanvasElement) {
    this.canvas = canvas
    this.block = canvas.parentElement!
    this.resizes.observe(this.block)
    this.moves.observe(this.block, { attributeFilter: ['style'] })
  }

  show(view: WaveformView): void {
    this.shown = view
    this.update()
  }

  end(): void {
    this.resizes.disconnect()
    this.moves.disconnect()
    cancelAnimationFrame(this.frame)
  }

  /** The part of the sound that the block shows, which is cut off where it leaves the view. */
  private soundInView(): Span<number> {
    const { segmentStartMs, segmentEndMs, view } = this.shown!
    const [startMs, endMs] = ['--at', '--end'].map((name) => Number(this.block.style.getPropertyValue(name))) as [number, number]
    const pace = segmentEndMs === undefined ? 1 : (segmentEndMs - segmentStartMs) / (endMs - startMs)
    // An added sound may go on behind the timeline, but its block ends there.
    const timelineEndMs = segmentEndMs === undefined ? Number(this.block.closest<HTMLElement>('[data-canvas]')!.style.getPropertyValue('--all')) : Infinity
    const cut = cutToView<number>({ startMs, endMs: Math.min(endMs, timelineEndMs) }, view)
    return { startMs: segmentStartMs + (cut.startMs - startMs) * pace, endMs: segmentStartMs + (cut.endMs - startMs) * pace }
  }

  private update(): void {
    this.place()
    this.schedule()
  }

  private schedule(): void {
    // One that waits already draws what is newest then. A timeline that moves with each frame would put a new one off for ever.
    this.frame ||= requestAnimationFrame((now) => {
      this.frame = 0
      if (now - this.drawnAtMs < MIN_REDRAW_MS) this.schedule()
      else this.draw(now)
    })
  }

  private draw(now: number): void {
    const { peaks, gain, normalize } = this.shown!
    const scale = window.devicePixelRatio || 1
    const columns = Math.round(this.size.width * scale)
    const height = Math.round(this.size.height * scale)
    if (columns === 0 || height === 0) return
    this.drawnAtMs = now
    this.drawn = this.soundInView()
    this.place()
    drawWaveform(this.canvas, peaks ? waveformHeights(peaks, this.drawn, columns, { gain, normalize }) : new Float32Array(columns), height)
  }

  /** Until the next picture the last one stays with the sound that it shows, however the block moves and grows. */
  private place(): void {
    if (!this.drawn) return
    const inView = this.soundInView()
    const lengthMs = inView.endMs - inView.startMs
    this.canvas.style.left = `${((this.drawn.startMs - inView.startMs) / lengthMs) * 100}%`
    this.canvas.style.width = `${((this.drawn.endMs - this.drawn.startMs) / lengthMs) * 100}%`
  }
}
