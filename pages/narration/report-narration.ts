import { reportSlots } from '../shell/report-slots'
import { openSteps } from './captured-steps'
import type { Narration } from './narration'

/** Keeps at hand what bug reports tell of the narration, and with what a next part goes on. Answers how to stop. */
export function reportNarration(narration: Narration): () => void {
  const report = () => {
    const { script } = narration.state.work.state.draft
    reportSlots.narrationScriptText = script
    reportSlots.nextPartScript = script
    reportSlots.capturedEventsSnapshot = openSteps(narration.state)
  }
  let leaveWork = narration.state.work.store.subscribe(report)
  const leave = narration.store.subscribe(({ work }, before) => {
    if (work !== before.work) {
      leaveWork()
      leaveWork = work.store.subscribe(report)
    }
    report()
  })
  report()
  return () => {
    leaveWork()
    leave()
  }
}
