import { minutesAndSeconds } from '../../model/wording'

/** Whole minutes and two digits of seconds. */
export function timeLabel(ms: number): string {
  return minutesAndSeconds(Number.isFinite(ms) && ms > 0 ? ms / 1000 : 0)
}

/** With hundredths, for looking for a place. */
export const preciseTimeLabel = (ms: number) => `${timeLabel(ms)}.${String(Math.floor((Math.max(0, ms) % 1000) / 10)).padStart(2, '0')}`
