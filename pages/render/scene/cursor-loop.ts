/*
 * Rescales a take's cursor samples so that the last one ends where the first began. The kept
 * samples are spread from the start up to 670 ms before the end, a glide then leads back to the
 * first place, and a short rest fills what is left. All three stages append through one helper
 * that keeps times growing, so they have to run in this order.
 */
import { isClickInteraction, type CursorShape, type CursorTelemetrySample } from '../../model/cursor'
import { sampleCursorAt } from '../../model/cursor-path'
import { sourceMs } from '../../model/time'
import { cursorTypeAt } from './cursor-samples'

const returnMs = 670
const restMs = 120
const returnSteps = 20
/** Movement below this, in fractions of the source, is a hand at rest. */
const restingDistance = 0.0015

/**
 * Telemetry for a video that plays in a loop: the movement is squeezed into the kept stretch, then the cursor glides
 * back to where it began.
 */
export function buildLoopedCursorTelemetry(
  samples: readonly CursorTelemetrySample[],
  endMs: number,
  startMs = 0,
): readonly CursorTelemetrySample[] {
  if (samples.length === 0) return []
  const end = Math.max(0, Math.round(endMs))
  const start = Math.min(end, Math.max(0, Math.round(startMs)))
  if (end <= start) return samples
  const kept = samples.filter((sample) => sample.timeMs >= start && sample.timeMs <= end)
  const first = kept[0]
  if (!first) return samples
  const span = end - first.timeMs
  if (span <= 1) return kept

  const glideAndRest = Math.min(returnMs, span)
  const returnStart = end - glideAndRest
  // At least 1 ms stays for the glide. With an end at 3000 the return starts at 2330, the glide
  // lasts 550 ms up to 2880, and the rest 120 ms.
  const rest = Math.min(restMs, Math.max(0, glideAndRest - 1))
  const glide = Math.max(1, glideAndRest - rest)
  const active = Math.max(1, lastMovementMs(kept) - first.timeMs)
  const room = Math.max(1, returnStart - start)
  const loopShape = kept.find((sample) => sample.cursorType && !isClickInteraction(sample.interactionType))?.cursorType ?? first.cursorType ?? 'arrow'

  const looped: CursorTelemetrySample[] = []
  const add = (timeMs: number, sample: Omit<CursorTelemetrySample, 'timeMs'>) => {
    const last = looped.at(-1)
    // Samples that would fall on or behind the last one replace it, so that times keep growing.
    if (last && timeMs <= last.timeMs) looped[looped.length - 1] = { ...sample, timeMs: last.timeMs }
    else looped.push({ ...sample, timeMs: sourceMs(timeMs) })
  }
  for (const sample of kept) {
    const share = Math.min(1, Math.max(0, (sample.timeMs - first.timeMs) / active))
    add(Math.round(start + room * share), sample)
  }

  // Read before the loop, whose first step replaces a sample already at this time.
  const from = sampleCursorAt(looped, returnStart) ?? first
  const shapeBefore: CursorShape = cursorTypeAt(looped, returnStart)
  for (let step = 0; step <= returnSteps; step++) {
    const share = step / returnSteps
    // Fast at first, then slowing: halfway through the time, 1 - 0.5 ** 5 = 0.97 of the way is
    // done.
    const eased = 1 - (1 - share) ** 5
    add(Math.round(returnStart + glide * share), {
      cx: from.cx + (first.cx - from.cx) * eased,
      cy: from.cy + (first.cy - from.cy) * eased,
      ...(step > 0 && { interactionType: 'move' as const }),
      ...(step === 0 && { cursorType: shapeBefore }),
      ...(step === returnSteps && { cursorType: loopShape }),
    })
  }
  if (rest > 0) {
    // A full rest gets round(120 / 670 * 20) = 4 samples, 30 ms apart.
    const steps = Math.max(2, Math.round((rest / returnMs) * returnSteps))
    for (let step = 1; step <= steps; step++) {
      add(Math.round(returnStart + glide + (rest * step) / steps), {
        cx: first.cx,
        cy: first.cy,
        interactionType: 'move',
        cursorType: loopShape,
      })
    }
  }
  return looped
}

/**
 * Compares neighbours from the end backwards, so a still tail takes no share of the time. Without
 * movement the last sample's time counts.
 */
function lastMovementMs(samples: readonly CursorTelemetrySample[]): number {
  for (let index = samples.length - 1; index > 0; index--) {
    const a = samples[index - 1]!
    const b = samples[index]!
    if (Math.hypot(b.cx - a.cx, b.cy - a.cy) > restingDistance) return b.timeMs
  }
  return samples.at(-1)!.timeMs
}
