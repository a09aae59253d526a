// Whether the browser steps that the application keeps were captured beside the recording that is open.

export type StepsMatch = 'same' | 'other-recording' | 'unknown'

/** A take is named when its recording is asked for, and its picture may come a while later. */
const SAME_TAKE_MS = 30_000

const takeName = /recording-(\d{12,14})\.[a-z0-9]+$/i

/** The steps belong to a recording by when its picture began; a file with another name tells nothing. */
export function matchRecordingToEvents(recordingPath: string | null | undefined, videoStartedAt: number | null | undefined): StepsMatch {
  const namedAt = takeName.exec(recordingPath ?? '')?.[1]
  if (namedAt === undefined || videoStartedAt === null || videoStartedAt === undefined) return 'unknown'
  return Math.abs(Number(namedAt) - videoStartedAt) <= SAME_TAKE_MS ? 'same' : 'other-recording'
}
