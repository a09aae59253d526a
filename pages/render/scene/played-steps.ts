import type { TrimRegion } from '../../model/region'
import { spanIndex } from './span-index'

/** Steps this short make the same path at 24, 30 and 60 frames a second. */
export const longestStepMs = 1000 / 120
/** More than this between two frames is no playing; what lies further back is let go. */
const longestPlayedMs = 1200

/**
 * Walks from one source time to a later one in equal short steps, leaving out removed footage. The last step always
 * ends at `toMs`.
 */
export function playedSteps(
  removed: readonly TrimRegion[],
  fromMs: number,
  toMs: number,
  visit: (atMs: number, stepMs: number) => void,
): void {
  const gaps: { startMs: number; lengthMs: number }[] = []
  let covered = fromMs
  let playedMs = toMs - fromMs
  spanIndex(removed).around(fromMs, toMs, (trim) => {
    const startMs = Math.max(trim.startMs, covered)
    const lengthMs = Math.min(trim.endMs, toMs) - startMs
    if (lengthMs <= 0) return
    gaps.push({ startMs, lengthMs })
    covered = startMs + lengthMs
    playedMs -= lengthMs
  })

  const skippedMs = Math.max(0, playedMs - longestPlayedMs)
  const count = Math.max(1, Math.ceil((playedMs - skippedMs) / longestStepMs - 1e-6))
  const stepMs = (playedMs - skippedMs) / count
  for (let step = 1; step < count; step++) {
    let atMs = fromMs + skippedMs + step * stepMs
    for (const gap of gaps) if (atMs >= gap.startMs) atMs += gap.lengthMs
    visit(atMs, stepMs)
  }
  visit(toMs, stepMs)
}
