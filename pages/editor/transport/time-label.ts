import { minutesAndSeconds } from '../../model/wording'

/** Whole minutes and two digits of seconds. */
export function timeLabel(ms: number): string {
  return minutesAndSeconds(Number.isFinite(ms) && ms > 0 ? ms / 1000 : 0)
}
