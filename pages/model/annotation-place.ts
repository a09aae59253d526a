// Where annotations lie: most on the frame, blurred areas on the recording that the frame shows.

import type { AnnotationRegion } from './annotation'
import { commonBox, wholeBox, type Box } from './dragged-box'
import { clampRange } from './values'

/** Where the recording is seen, in fractions of the frame. */
export interface SeenRecording {
  /** Its whole picture, also what is cut off or lies outside the frame. */
  readonly whole: Box
  /** The part that is not cut off. */
  readonly shown: Box
  /** How much stronger a blur of the same number is where it lies on the frame. */
  readonly blurOnFrame: number
}

type Place = Pick<AnnotationRegion, 'position' | 'size' | 'onRecording'>

/** As small as an annotation may be seen, in fractions of the frame: nobody would find a smaller one. */
export const LEAST_SIDE = 0.01

/** Brings back into a room what lies outside it. */
function inSight(box: Box, room: Box): Box {
  const seen = commonBox(box, room)
  if (seen && seen.width >= Math.min(LEAST_SIDE, box.width) && seen.height >= Math.min(LEAST_SIDE, box.height)) return box
  const moved = (start: number, length: number, from: number, to: number) => clampRange(start, from, Math.max(from, to - length))
  return { ...box, x: moved(box.x, box.width, room.x, room.x + room.width), y: moved(box.y, box.height, room.y, room.y + room.height) }
}

export const inPercent = ({ x, y, width, height }: Box, of = wholeBox): Omit<Place, 'onRecording'> => ({
  position: { x: (100 * (x - of.x)) / of.width, y: (100 * (y - of.y)) / of.height },
  size: { width: (100 * width) / of.width, height: (100 * height) / of.height },
})

const inPercentWithin = (box: Box, of: Box) => inPercent(commonBox(box, of) ?? box, of)

/** Both take the place where an annotation is seen, and keep it. */
export const placeOnFrame = (box: Box): Place => ({ ...inPercentWithin(inSight(box, wholeBox), wholeBox), onRecording: undefined })
export const placeOnRecording = (box: Box, { whole, shown }: SeenRecording): Place => ({ ...inPercentWithin(inSight(box, shown), whole), onRecording: true })

/** Where an annotation is seen, in fractions of the frame. */
export function seenBox({ position, size, onRecording }: Place, seen: SeenRecording | null): Box {
  const { x, y, width, height } = (onRecording && seen?.whole) || wholeBox
  return { x: x + (position.x / 100) * width, y: y + (position.y / 100) * height, width: (size.width / 100) * width, height: (size.height / 100) * height }
}
