// A walkthrough may be recorded in several parts, each with its own script.

import type { PartsMode } from '../../../bridge/script-records'
import { pageObjects } from '../../shell/page-objects'
import type { Narration, NarrationState } from '../narration'
import type { NarrationWork } from '../narration-work'

/** Asks for each recording that is opened. Answers how to stop. */
export function followParts(narration: Narration): () => void {
  const ask = async ({ work }: Pick<NarrationState, 'work'>) => {
    const answer = await pageObjects.wrenlow?.getParts?.().catch(() => null)
    if (narration.state.work === work) narration.store.setState({ earlierParts: answer?.parts.length ?? 0, isNextPart: answer?.continuing ?? false })
  }
  void ask(narration.state)
  return narration.store.subscribe((state, before) => {
    if (state.work !== before.work) void ask(state)
  })
}

/** How the open recording's script is to follow the earlier ones. */
export const partsModeOf = ({ earlierParts, isNextPart }: NarrationState, { partsMode }: Pick<NarrationWork['state'], 'partsMode'>): PartsMode =>
  earlierParts === 0 ? 'none' : partsMode ?? (isNextPart ? 'continue' : 'none')

export function forgetParts({ store }: Narration): void {
  void pageObjects.wrenlow?.clearParts?.().catch(() => {})
  store.setState({ earlierParts: 0, isNextPart: false })
}
