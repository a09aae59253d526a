import { countWhile } from './count-while'
import type { CropRegion } from './framing'

export interface CursorPoint {
  cx: number
  cy: number
}

/** Where a cursor was, in order of time. */
type Path = readonly { readonly timeMs: number; readonly cx: number; readonly cy: number }[]

/** Index of the last sample at or before the time, -1 when the time lies before all of them. */
export const sampleIndexAt = (samples: Path, timeMs: number): number =>
  countWhile(samples.length, (index) => samples[index]!.timeMs <= timeMs) - 1

/** The cursor's place at a time, between two samples on the line from one to the other. */
export function sampleCursorAt(samples: Path, timeMs: number): CursorPoint | null {
  if (samples.length === 0) return null
  const index = sampleIndexAt(samples, timeMs)
  const before = samples[Math.max(0, index)]!
  const after = samples[index + 1]
  if (index < 0 || !after || after.timeMs === before.timeMs) return { cx: before.cx, cy: before.cy }
  const share = (timeMs - before.timeMs) / (after.timeMs - before.timeMs)
  return { cx: before.cx + (after.cx - before.cx) * share, cy: before.cy + (after.cy - before.cy) * share }
}

/** Recorded places count in the whole picture, all that is drawn or looked at in its shown part: this leads from one to the other. */
export function projectCursorIntoCrop(point: CursorPoint, crop?: CropRegion | null): CursorPoint & { visible: boolean } {
  if (!crop) return { cx: point.cx, cy: point.cy, visible: true }
  if (!(crop.width > 0) || !(crop.height > 0)) return { cx: point.cx, cy: point.cy, visible: false }
  const cx = (point.cx - crop.x) / crop.width
  const cy = (point.cy - crop.y) / crop.height
  return { cx, cy, visible: within(cx) && within(cy) }
}

// A point on the very edge may miss it by a rounding error.
const within = (value: number) => value >= -1e-6 && value <= 1 + 1e-6
