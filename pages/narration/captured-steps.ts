import type { CapturedEvent } from '../../bridge/records'
import { matchRecordingToEvents } from '../model/recording-link'

/** What happened in the browser beside the newest recording, as the host keeps it. */
export interface CapturedSteps {
  readonly events: readonly CapturedEvent[]
  readonly videoStartedAt: number | null
  readonly isLoading: boolean
  /** False with a host that can't list them. */
  readonly isAvailable: boolean
}

export const noSteps: CapturedSteps = { events: [], videoStartedAt: null, isLoading: true, isAvailable: true }

/** Those of the open recording. A newer recording's say nothing of it. */
export const openSteps = ({ steps, work }: { steps: CapturedSteps; work: { recordingPath: string | null } }): readonly CapturedEvent[] =>
  matchRecordingToEvents(work.recordingPath, steps.videoStartedAt) === 'other-recording' ? noSteps.events : steps.events
