// Has a script spoken: by the companion service, or by the voices of a development set-up.

import { errorText } from '../../bridge/error-text'
import type { NarrationOptions, NarrationResult } from '../../bridge/narration-records'
import { appendDebugLog } from '../debug-log'
import { replaceFile } from '../storage/json-file'
import { plainFailure } from '../storage/plain-failure'
import { requestServiceNarration } from '../service/script-client'
import { outOfReach } from '../service/service-call'
import { askAsReporter, isOwnerOutOfReach } from '../service/sign-in'
import { speakLocally } from './local-voices'
import { nameNarration } from './narration-files'
import { wavDuration } from './wav-duration'

const log = (text: string) => appendDebugLog('rec', `narration: ${text}`)

/** Never rejects. `tell` gets how far it has come, for the user. */
export async function generateNarration(script: string, options: NarrationOptions, tell: (progress: string) => void): Promise<NarrationResult> {
  // Refused before an engine is chosen, so a blank script costs no request and leaves no file.
  if (!script.trim()) return { ok: false, error: 'Empty script' }
  const { engine = 'sarvam' } = options
  try {
    // The `await` matters: a bare `return` would let a rejection slip past the `catch` below, and
    // callers count on a result instead.
    if (engine === 'sarvam') return await speakByService(script, options, tell)
    const result = await speakLocally(script, { ...options, engine }, tell)
    log(result.ok ? `ok ${result.path}` : `FAIL ${result.error}`)
    return result
  } catch (error) {
    return { ok: false, error: plainFailure(errorText(error)) }
  }
}

/**
 * `voice` wins over `speaker`: with `speaker` alone set to ritu, ritu is sent as the voice.
 */
async function speakByService(script: string, { lang, speaker, voice = speaker, pace }: NarrationOptions, tell: (progress: string) => void): Promise<NarrationResult> {
  const answer = await askAsReporter(({ sessionId }) => {
    // Told from within the callback, so the user reads of progress only once there is a session to
    // ask with.
    tell('Generating…')
    log(`server request (${script.length} chars)`)
    return requestServiceNarration(sessionId, { text: script, lang, voice, pace })
  })
  if (!answer) return { ok: false, error: await isOwnerOutOfReach() ? outOfReach().message : 'Connect Wrenlow to generate narration.' }
  if ('error' in answer) {
    log(`server failed — ${answer.error}`)
    return { ok: false, error: answer.error }
  }
  const { wav, segments } = answer
  // A name is taken only when the sound has arrived, so a failed request leaves nothing in the
  // folder.
  const { wavPath } = nameNarration()
  await replaceFile(wavPath, wav)
  log(`wrote ${wav.length} bytes${segments ? ` (${segments.length} items aligned)` : ''}`)
  if (segments?.length) log(`spoken at ${segments.map(({ atSec, spokenSec }) => `${atSec}→${spokenSec}`).join(' ')}`)
  // The length comes from the bytes at hand. `segments` is left out altogether when the answer has
  // none, while an empty list is passed on.
  return { ok: true, path: wavPath, durationSec: wavDuration(wav), ...(segments && { segments }) }
}
