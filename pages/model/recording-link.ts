/** How far the name of a take and its first picture may lie apart. */
const TOLERANCE_MS = 30_000

export type RecordingLink = 'same' | 'other-recording' | 'unknown'

interface TakeMark {
  readonly takeName?: string | null
  readonly videoStartedAt: number | null
}

/**
 * Whether something was captured or written for this recording. What names no take goes by the time: a recording's own name says
 * when it was begun. A film from elsewhere has another name, and nothing is known of it.
 */
export function matchRecordingToEvents(recordingPath: string | null | undefined, { takeName, videoStartedAt }: TakeMark): RecordingLink {
  const [, ownName, begunAt] = /(recording-(\d{12,14}))\.[a-z\d]+$/i.exec(recordingPath ?? '') ?? []
  if (!ownName || (!takeName && videoStartedAt === null)) return 'unknown'
  const isSame = takeName ? takeName === ownName : Math.abs(Number(begunAt) - videoStartedAt!) <= TOLERANCE_MS
  return isSame ? 'same' : 'other-recording'
}
