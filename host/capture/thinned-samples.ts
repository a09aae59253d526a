import type { CursorTelemetrySample } from '../../pages/model/cursor'

/** An hour without a rest, and many with the usual ones. */
const MAX_CURSOR_SAMPLES = 60 * 60 * 30
/** So few leave room for some minutes more. */
const LEFT_OF_TOO_MANY = (MAX_CURSOR_SAMPLES * 3) / 4
/** A little more than two samples lie apart. */
const SHORTEST_GAP_MS = 75
const LONGEST_GAP_MS = 60_000

/**
 * Never more samples than the limit: where there are too many, moves go that others lie close to. Nothing else tells where the
 * pointer was, so that a long take needs it from the beginning to the end, and each of its clicks.
 */
export function thinnedOut(samples: CursorTelemetrySample[]): CursorTelemetrySample[] {
  if (samples.length <= MAX_CURSOR_SAMPLES) return samples
  let left = samples
  for (let gapMs = SHORTEST_GAP_MS; left.length > LEFT_OF_TOO_MANY && gapMs < LONGEST_GAP_MS; gapMs *= 2) left = withoutCloseMoves(left, gapMs)
  return left.slice(-LEFT_OF_TOO_MANY)
}

/** Makes no gap longer than the given one. */
function withoutCloseMoves(samples: CursorTelemetrySample[], gapMs: number): CursorTelemetrySample[] {
  let keptMs = -Infinity
  return samples.filter((sample, index) => {
    const { interactionType = 'move', cursorType, isOutside } = sample
    const before = samples[index - 1]
    const next = samples[index + 1]
    const isOnTheWay = interactionType === 'move' && cursorType === before?.cursorType && isOutside === before?.isOutside
    if (isOnTheWay && next && next.timeMs - keptMs <= gapMs) return false
    keptMs = sample.timeMs
    return true
  })
}
