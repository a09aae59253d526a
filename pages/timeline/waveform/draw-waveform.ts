import type { WaveformPeaks } from '../../../workers/waveform-protocol'
import type { Span } from '../../model/region'

/** How loud the sound is drawn. */
export interface WaveformLook {
  gain: number
  /** Lifts what is quiet, as normalising does for the ear. */
  normalize: boolean
}

/** The highest line keeps clear of the block's edges. */
const TALLEST = 0.85

/** How high each of `columns` stands, 0 to 1; before the sound begins and after it has ended, nothing does. */
export function waveformHeights({ peaks, durationMs }: WaveformPeaks, { startMs, endMs }: Span<number>, columns: number, { gain, normalize }: WaveformLook): Float32Array {
  const heights = new Float32Array(columns)
  if (!(durationMs > 0) || peaks.length === 0 || !(endMs > startMs)) return heights
  const last = peaks.length - 1
  const columnMs = (endMs - startMs) / columns
  for (let column = 0; column < columns; column += 1) {
    const timeMs = startMs + column * columnMs
    if (timeMs < 0 || timeMs > durationMs) continue
    const place = (timeMs / durationMs) * last
    const before = Math.floor(place)
    let peak = peaks[before]! + (peaks[Math.min(before + 1, last)]! - peaks[before]!) * (place - before)
    // Seen from afar a column stands for many peaks. Of these the loudest counts, or short sounds would come and go with each step of the zoom.
    const end = Math.min(last, ((timeMs + columnMs) / durationMs) * last)
    for (let covered = before + 1; covered < end; covered += 1) peak = Math.max(peak, peaks[covered]!)
    heights[column] = Math.min(1, Math.max(0, (normalize ? Math.sqrt(Math.max(0, peak)) : peak) * gain))
  }
  return heights
}

/** One upright line for each column of pixels, all in one stroke. */
export function drawWaveform(canvas: HTMLCanvasElement, heights: Float32Array, height: number): void {
  canvas.width = heights.length
  canvas.height = height
  const context = canvas.getContext('2d')!
  context.strokeStyle = '#ffffff8c'
  context.beginPath()
  heights.forEach((value, column) => {
    if (value === 0) return
    const half = (value * height * TALLEST) / 2
    context.moveTo(column + 0.5, height / 2 - half)
    context.lineTo(column + 0.5, height / 2 + half)
  })
  context.stroke()
}
