import { isClickInteraction, type CursorShape, type CursorTelemetrySample } from '../../model/cursor'
import { sampleIndexAt } from '../../model/cursor-path'

type Samples = readonly CursorTelemetrySample[]

/** For each sample, which earlier one (or itself) last clicked and last showed a shape; -1 for none. */
interface SampleMarks {
  click: Int32Array
  shape: Int32Array
}

const marksOf = new WeakMap<Samples, SampleMarks>()

// Samples of a take are read on every frame but never change, so looking back through them is done once.
function marks(samples: Samples): SampleMarks {
  const known = marksOf.get(samples)
  if (known) return known
  const found = { click: new Int32Array(samples.length), shape: new Int32Array(samples.length) }
  let click = -1
  let shape = -1
  samples.forEach((sample, index) => {
    if (isClickInteraction(sample.interactionType)) click = index
    else if (sample.cursorType) shape = index
    found.click[index] = click
    found.shape[index] = shape
  })
  marksOf.set(samples, found)
  return found
}

/** The shape at a time. A click does not change the cursor's look. */
export function cursorTypeAt(samples: Samples, timeMs: number): CursorShape {
  const index = sampleIndexAt(samples, timeMs)
  if (index < 0) return 'arrow'
  const shape = marks(samples).shape[index]!
  return samples[shape >= 0 ? shape : index]!.cursorType ?? 'arrow'
}

export function lastClickAt(samples: Samples, timeMs: number): CursorTelemetrySample | null {
  const index = sampleIndexAt(samples, timeMs)
  const click = index < 0 ? -1 : marks(samples).click[index]!
  return click < 0 ? null : samples[click]!
}

/** The sample nearest to the time, the earlier one when two are equally near. */
export function nearestSample(samples: Samples, timeMs: number): CursorTelemetrySample | null {
  const index = sampleIndexAt(samples, timeMs)
  const before = samples[index]
  const after = samples[index + 1]
  if (!before || !after) return before ?? after ?? null
  return after.timeMs - timeMs < timeMs - before.timeMs ? after : before
}
