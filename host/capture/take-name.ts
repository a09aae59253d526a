let lastStampMs = 0

/** One name for all files of a take, so that they find each other whatever becomes of those who write them. */
export function nameTake(): string {
  lastStampMs = Math.max(Date.now(), lastStampMs + 1)
  // A clock that stands near its beginning counts in fewer digits than the names are known by.
  return `recording-${String(lastStampMs).padStart(13, '0')}`
}
