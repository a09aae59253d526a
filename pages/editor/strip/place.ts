import type { Span } from '../../model/region'

/** A span's place on a lane that stands for the whole timeline. */
export const placeOf = ({ startMs, endMs }: Span<number>, totalMs: number) => ({
  left: `${(startMs / totalMs) * 100}%`,
  width: `${((endMs - startMs) / totalMs) * 100}%`,
})
