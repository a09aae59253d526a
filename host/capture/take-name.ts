let lastStampMs = 0

/** One name for all files of a take, so that they find each other whatever becomes of those who write them. */
export function nameTake(): string {
  lastStampMs = Math.max(Date.now(), lastStampMs + 1)
  return `recording-${lastStampMs}`
}
