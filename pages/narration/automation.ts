import type { Narration } from './narration'

/** Carries out what coding agents ask of the narration. Answers how to stop. */
export function answerAutomation(_narration: Narration): () => void {
  return () => {}
}
