// Where a film is cut into parts that are made side by side.

/** A stretch of output frames, the end not included. */
export interface Segment {
  from: number
  to: number
}

/** Long enough that beginning one costs little, short enough to wait in memory for those before it. */
const SEGMENT_SEC = 20

/** Segments begin where the film has a key frame anyway, and come in such a number that each worker gets its share. */
export function planSegments(film: { drawnFrames: number; totalFrames: number; frameRate: number; keyFrameInterval: number; workers: number }): Segment[] {
  const { drawnFrames, totalFrames, frameRate, keyFrameInterval, workers } = film
  const intervals = Math.ceil(drawnFrames / keyFrameInterval)
  const rounds = Math.max(1, Math.round(drawnFrames / frameRate / SEGMENT_SEC / workers))
  const count = workers === 1 ? 1 : Math.min(intervals, rounds * workers)
  const borderOf = (index: number) => (index === count ? totalFrames : Math.round((index * intervals) / count) * keyFrameInterval)
  return Array.from({ length: count }, (_, index) => ({ from: borderOf(index), to: borderOf(index + 1) }))
}
