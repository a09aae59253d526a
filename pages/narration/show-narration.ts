import { followAiAccess } from './ai-access'
import { answerAutomation } from './automation'
import { followSteps } from './follow-steps'
import { firstView, type Narration } from './narration'
import { followParts } from './script/earlier-parts'

/** The panel has come. Answers what ends with it; what runs for a recording goes on. */
export function showNarration(narration: Narration): () => void {
  narration.setShown(true)
  narration.store.setState({ studio: firstView })
  const ends = [followAiAccess(narration), followSteps(narration), answerAutomation(narration), followParts(narration)]
  return () => {
    ends.forEach((end) => end())
    narration.setShown(false)
  }
}
