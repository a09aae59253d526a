/*
 * Keeps the steps in the narration's store in line with what the host captures. followSteps
 * subscribes to the host's signals first and then loads what is there already. Live events are
 * appended, a ready signal loads everything anew, and a reset empties the steps.
 */
import { pageObjects } from '../shell/page-objects'
import type { CapturedSteps } from './captured-steps'
import type { Narration } from './narration'

/**
 * Merges into the current steps, so fields that are not named keep their values.
 */
const change = ({ store }: Narration, changes: Partial<CapturedSteps>) => store.setState(({ steps }) => ({ steps: { ...steps, ...changes } }))

export async function refreshSteps(narration: Narration): Promise<void> {
  const host = pageObjects.wrenlow
  if (!host) return change(narration, { isLoading: false })
  // A host that lacks getEvents marks the steps as unavailable; without any host just the loading
  // ends.
  if (!host.getEvents) return change(narration, { isLoading: false, isAvailable: false })
  change(narration, { isLoading: true })
  // A failed call becomes null. The spread below then adds nothing, so earlier steps stay and
  // loading still ends.
  const answer = await host.getEvents().catch(() => null)
  change(narration, { ...(answer && { events: answer.events, videoStartedAt: answer.videoStartedAt ?? null, takeName: answer.takeName }), isLoading: false })
}

/** Only then is it known that steps of a recording that runs are not those of the open one. */
async function learnStart(narration: Narration): Promise<void> {
  const answer = await pageObjects.wrenlow?.getEvents?.().catch(() => null)
  // Leaves the events alone, so live ones that were appended during the wait are kept.
  if (answer?.videoStartedAt) change(narration, { videoStartedAt: answer.videoStartedAt, takeName: answer.takeName })
}

/** Answers how to stop. */
export function followSteps(narration: Narration): () => void {
  const host = pageObjects.wrenlow
  const stops = [
    host?.onLiveEvent?.((event) => {
      const { events, videoStartedAt } = narration.state.steps
      change(narration, { events: [...events, event] })
      if (videoStartedAt === null) void learnStart(narration)
    }),
    host?.onEventsReady?.(() => void refreshSteps(narration)),
    host?.onSessionReset?.(() => change(narration, { events: [], videoStartedAt: null, takeName: null, isLoading: false })),
  ]
  void refreshSteps(narration)
  // A hook that the host lacks leaves undefined in the list, hence the optional call.
  return () => stops.forEach((stop) => stop?.())
}
