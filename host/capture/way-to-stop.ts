import type { CursorTelemetrySample } from '../../pages/model/cursor'

/** So soon after a press on the recording bar, that press has ended the film. */
const endingMs = 2000
/** Nobody takes longer from where they worked to the bar. */
const longestWayMs = 3000
const restMs = 100
/** What lies nearer is a rest on the bar itself. */
const barReach = 0.05

/** Nobody sees the bar in the film: there the cursor rests where it last was before the hand set out to press Stop. */
export function withoutWayToStop(samples: readonly CursorTelemetrySample[], pressedMs: number): CursorTelemetrySample[] {
  const end = samples.at(-1)
  const pressed = samples.findLast(({ timeMs }) => timeMs <= pressedMs)
  if (!end || !pressed || end.timeMs - pressedMs > endingMs) return [...samples]
  const isRest = (sample: CursorTelemetrySample, index: number) => {
    const next = samples[index + 1]
    return sample.interactionType !== 'move' || (next?.cx === sample.cx && next.cy === sample.cy && next.timeMs - sample.timeMs >= restMs)
  }
  const last = samples.findLastIndex((sample, index) =>
    sample.timeMs <= pressedMs && Math.hypot(sample.cx - pressed.cx, sample.cy - pressed.cy) > barReach && isRest(sample, index))
  const rest = samples[last]
  if (!rest || pressedMs - (samples[last + 1] ?? rest).timeMs > longestWayMs) return [...samples]
  return [...samples.slice(0, last + 1), { ...rest, timeMs: end.timeMs, interactionType: 'move' }]
}
