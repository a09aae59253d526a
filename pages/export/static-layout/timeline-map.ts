import type { TimelineMapSegment } from '../../../bridge/static-layout-records'
import type { PacedSpan } from '../output-grid'

/** What is shorter is no stretch to a compositor. */
const SHORTEST_STRETCH_MS = 0.5
const slowest = 0.25
const fastest = 30

/** A recording that plays from its beginning as it was made needs none, wherever it ends. */
export const needsTimelineMap = (pieces: readonly PacedSpan[]): boolean =>
  pieces.length > 1 || pieces.some(({ startSec, speed }) => startSec > 0 || speed !== 1)

/** Where each stretch of the recording plays in the film. Null when a compositor cannot play one of them. */
export function buildTimelineMap(pieces: readonly PacedSpan[]): TimelineMapSegment[] | null {
  let outputEndMs = 0
  const segments = pieces.map(({ startSec, endSec, speed }): TimelineMapSegment => {
    const [sourceStartMs, sourceEndMs, outputStartMs] = [startSec * 1000, endSec * 1000, outputEndMs]
    outputEndMs += (sourceEndMs - sourceStartMs) / speed
    return { sourceStartMs, sourceEndMs, outputStartMs, outputEndMs, speed }
  })
  const isPlayable = ({ sourceStartMs, sourceEndMs, outputStartMs, outputEndMs, speed }: TimelineMapSegment) =>
    speed >= slowest && speed <= fastest && Math.min(sourceEndMs - sourceStartMs, outputEndMs - outputStartMs) > SHORTEST_STRETCH_MS
  return segments.length > 0 && segments.every(isPlayable) ? segments : null
}
