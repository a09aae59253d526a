/** How far the name of a take and its first picture may lie apart. */
const TOLERANCE_MS = 30_000

export type RecordingLink = 'same' | 'other-recording' | 'unknown'

/** Whether browser steps were captured beside this recording: its name says when it began. */
export function matchRecordingToEvents(recordingPath: string | null | undefined, videoStartedAt: number | null): RecordingLink {
  const begunAt = /recording-(\d{12,14})\.[a-z\d]+$/i.exec(recordingPath ?? '')?.[1]
  if (!begunAt || videoStartedAt === null) return 'unknown'
  return Math.abs(Number(begunAt) - videoStartedAt) <= TOLERANCE_MS ? 'same' : 'other-recording'
}
