/** Whole minutes and two digits of seconds. */
export function timeLabel(ms: number): string {
  const seconds = Number.isFinite(ms) && ms > 0 ? Math.floor(ms / 1000) : 0
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

/** With hundredths, for looking for a place. */
export const preciseTimeLabel = (ms: number) => `${timeLabel(ms)}.${String(Math.floor((Math.max(0, ms) % 1000) / 10)).padStart(2, '0')}`
