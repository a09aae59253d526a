let lastStampMs = 0

/** A clock that stands near its beginning counts in fewer digits than the names are known by. */
const nameOf = (stampMs: number) => `recording-${String(stampMs).padStart(13, '0')}`

/** One name for all files of a take, so that they find each other whatever becomes of those who write them. */
export function nameTake(): string {
  lastStampMs = Math.max(Date.now(), lastStampMs + 1)
  return nameOf(lastStampMs)
}

/** The name of the take that runs, or is about to. */
export const lastTakeName = (): string | null => (lastStampMs > 0 ? nameOf(lastStampMs) : null)
