import type { CapturedEvent } from '../../bridge/records'
import { matchRecordingToEvents } from '../model/recording-link'

/** What happened in the browser beside the newest recording, as the host keeps it. */
export interface CapturedSteps {
  readonly events: readonly CapturedEvent[]
  readonly takeName?: string | null
  readonly videoStartedAt: number | null
  readonly isLoading: boolean
  /** False with a host that can't list them. */
  readonly isAvailable: boolean
}

export const noSteps: CapturedSteps = { events: [], videoStartedAt: null, isLoading: true, isAvailable: true }

interface Open {
  steps: CapturedSteps
  work: { recordingPath: string | null }
}

/** A newer one's steps have taken the place of its own. */
export const isOlderRecording = ({ steps, work }: Open) => matchRecordingToEvents(work.recordingPath, steps) === 'other-recording'

/** Those of the open recording. A newer recording's say nothing of it. */
export const openSteps = (open: Open): readonly CapturedEvent[] => (isOlderRecording(open) ? noSteps.events : open.steps.events)
