import type { NarrationLanguage, PartsMode } from '../../../bridge/script-records'
import type { Narration } from '../narration'
import type { NarrationWork } from '../narration-work'

/** How far the writing of a script has come. */
export interface ScriptWriting {
  readonly isWriting: boolean
  readonly error: string | null
  /** What is done before the script is asked for. */
  readonly progress: string | null
  /** What became of the spots that the user has marked. */
  readonly notice: string | null
}

export const notWriting: ScriptWriting = { isWriting: false, error: null, progress: null, notice: null }

export interface ScriptRequest {
  readonly lang?: NarrationLanguage
  readonly partsMode?: PartsMode
}

/** Has one script written. It lands in the work that it was asked for. */
export async function runGenerate(_narration: Narration, _work: NarrationWork, _request: ScriptRequest = {}): Promise<{ script: string } | { error: string }> {
  return { error: 'Script writer unavailable' }
}
