// A walkthrough may be recorded in several parts, each with its own script.

import { pageObjects } from '../../shell/page-objects'
import type { Narration } from '../narration'

export async function loadParts({ store }: Narration): Promise<void> {
  const answer = await pageObjects.wrenlow?.getParts?.().catch(() => null)
  const earlierParts = answer?.parts.length ?? 0
  store.setState({ earlierParts, ...(earlierParts > 0 && answer?.continuing && { partsMode: 'continue' }) })
}

export function forgetParts({ store }: Narration): void {
  void pageObjects.wrenlow?.clearParts?.().catch(() => {})
  store.setState({ earlierParts: 0, partsMode: 'none' })
}
