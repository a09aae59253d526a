import { clockLabel } from '../model/wording'

const rulerIntervalSteps = [0.05, 0.1, 0.25, 0.5, 1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 900, 1800, 3600]
const mostIntervals = 12
/** Of whole hours there are more; a project may claim to last for years. */
const mostHours = 48

/** The time between two labels, so that the visible part holds at most a dozen. */
export function pickRulerInterval(rangeMs: number): number {
  const seconds = rangeMs / 1000
  let step = rulerIntervalSteps.find((step) => seconds / step <= mostIntervals) ?? 3600
  while (seconds / step > mostHours) step *= 2
  return Math.round(step * 1000)
}

/** Halves go up, also where the binary fraction lies a little below. */
const rounded = (value: number, decimals: number) => (Math.round(Number((value * 10 ** decimals).toFixed(6))) / 10 ** decimals).toFixed(decimals)

export function formatRulerLabel(ms: number, intervalMs: number): string {
  const decimals = ms >= 3_600_000 || intervalMs >= 1000 ? 0 : intervalMs < 250 ? 2 : 1
  if (decimals === 0) return clockLabel(ms / 1000)
  const seconds = Number(rounded(ms / 1000, decimals))
  const minutes = Math.floor(seconds / 60)
  return `${minutes}:${(seconds - minutes * 60).toFixed(decimals).padStart(3 + decimals, '0')}`
}

/** Every multiple of an interval within a stretch. */
export function multiplesWithin(intervalMs: number, startMs: number, endMs: number): number[] {
  const first = Math.ceil(startMs / intervalMs)
  const count = Math.max(0, Math.floor(endMs / intervalMs) - first + 1)
  return Array.from({ length: count }, (_, index) => Math.round((first + index) * intervalMs))
}

export interface RulerTicks {
  /** Times with a label: round ones, where the visible part begins, and the end. */
  readonly markers: readonly number[]
  readonly minor: readonly number[]
}

export function rulerTicks(startMs: number, endMs: number, durationMs: number): RulerTicks {
  const intervalMs = pickRulerInterval(endMs - startMs)
  const end = durationMs > 0 ? durationMs : endMs
  const first = Math.max(0, Math.min(startMs, end))
  const last = Math.min(endMs, end)
  const times = [...multiplesWithin(intervalMs, first, last), Math.round(first), ...(durationMs > 0 ? [Math.round(durationMs)] : [])]
  const markers = [...new Set(times)].filter((time) => time <= end).toSorted((a, b) => a - b)
  return {
    markers: markers.filter((time, index) => index === 0 || time - markers[index - 1] >= intervalMs / 2),
    minor: multiplesWithin(intervalMs / 5, Math.ceil(first / intervalMs) * intervalMs, last).filter(
      (time) => Math.abs(time - Math.round(time / intervalMs) * intervalMs) > 1,
    ),
  }
}

/** A moment as blocks, playhead and drags name it: 5.3s, 1:05.3. */
export function formatTimelineTime(ms: number): string {
  const seconds = Number(rounded(ms / 1000, 1))
  const minutes = Math.floor(seconds / 60)
  const rest = (seconds - minutes * 60).toFixed(1)
  return minutes >= 1 ? `${minutes}:${rest.padStart(4, '0')}` : `${rest}s`
}

/** As the ruler counts: from the intro on. */
export const formatTimelineSpan = ({ startMs, endMs }: { readonly startMs: number; readonly endMs: number }, leadInMs: number) =>
  `${formatTimelineTime(startMs + leadInMs)} – ${formatTimelineTime(endMs + leadInMs)}`
