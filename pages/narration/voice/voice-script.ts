import type { NarrationLanguage } from '../../../bridge/script-records'
import type { Narration } from '../narration'
import type { NarrationWork } from '../narration-work'

/** Has a script spoken. The take lands in the work it was asked for, whatever is open by then. */
export async function voiceScript(_narration: Narration, _work: NarrationWork, _script: string, _language: NarrationLanguage): Promise<{ path: string } | { error: string }> {
  return { error: 'Voice generation unavailable' }
}
