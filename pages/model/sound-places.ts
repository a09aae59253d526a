import type { AudioRegion } from './audio'
import { isInside, moveRegion, type Span } from './region'
import type { TimelineMs } from './time'
import { clampRange } from './values'

/**
 * Places the sounds once a stretch of the timeline is gone. What lay within it goes too; one that is only partly cut stays,
 * and makes room for what has moved up: it begins earlier where the cut lets it, and ends where the next one begins.
 */
export function placeSoundsAfterCut(sounds: readonly AudioRegion[], cut: Span): AudioRegion[] {
  const lengthMs = cut.endMs - cut.startMs
  const placed = sounds
    .filter((sound) => !isInside(sound, cut))
    .map((sound) => ({ before: sound, after: sound.startMs < cut.endMs ? sound : moveRegion(sound, -lengthMs) }))
  // Sounds that have lain over each other before, as a narration may over music, are left so.
  const startOfNext = ({ before }: (typeof placed)[number], list: typeof placed) =>
    list.reduce((first, next) => {
      const follows = next.before.trackIndex === before.trackIndex && next.before.startMs >= before.endMs
      return follows ? Math.min(first, next.after.startMs) : first
    }, Infinity)

  const movedUp = placed.map((sound) => {
    const { before, after } = sound
    const isFrontCut = before.startMs >= cut.startMs && before.startMs < cut.endMs
    const overMs = isFrontCut ? clampRange(after.endMs - startOfNext(sound, placed), 0, after.startMs - cut.startMs) : 0
    return { before, after: overMs > 0 ? moveRegion(after, -overMs) : after }
  })
  return movedUp.map((sound) => {
    const endMs = startOfNext(sound, movedUp) as TimelineMs
    return sound.after.endMs > endMs ? { ...sound.after, endMs } : sound.after
  })
}
