// Where a film is cut into parts that are made side by side.

/** A stretch of output frames, the end not included. */
export interface Segment {
  from: number
  to: number
}

/** How a film is shared out among workers. */
export interface Sharing {
  workers: number
  /** Long enough that beginning one costs little, short enough to wait in memory for those before it. */
  segmentSec: number
  /** As a share of the film: when more has to be decoded on the way to the segments, they gain nothing. */
  mostPreRoll: number
}

/** Video encoders use several threads each, and get in each other's way from here on. */
export const videoSharing = (processors = navigator.hardwareConcurrency): Sharing => ({ workers: processors >= 4 ? 2 : 1, segmentSec: 20, mostPreRoll: 0.25 })

/** Reducing a GIF's colours takes one thread, and longer than all the rest. Its pictures are larger than a video's. */
export const gifSharing = (processors = navigator.hardwareConcurrency): Sharing => ({ workers: Math.max(1, Math.min(4, processors - 1)), segmentSec: 4, mostPreRoll: 1 })

/** Segments begin where the film has a key frame anyway, and come in such a number that each worker gets its share. */
export function planSegments(
  film: { drawnFrames: number; totalFrames: number; frameRate: number; keyFrameInterval: number },
  { workers, segmentSec }: Pick<Sharing, 'workers' | 'segmentSec'>,
): Segment[] {
  const { drawnFrames, totalFrames, frameRate, keyFrameInterval } = film
  const intervals = Math.ceil(drawnFrames / keyFrameInterval)
  const rounds = Math.max(1, Math.round(drawnFrames / frameRate / segmentSec / workers))
  const count = workers === 1 ? 1 : Math.min(intervals, rounds * workers)
  const borderOf = (index: number) => (index === count ? totalFrames : Math.round((index * intervals) / count) * keyFrameInterval)
  return Array.from({ length: count }, (_, index) => ({ from: borderOf(index), to: borderOf(index + 1) }))
}
