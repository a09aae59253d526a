// Once a recording's steps are whole, they are kept as a part of its walkthrough, and whoever is signed in gets a script of them.

import * as z from 'zod/mini'
import { wrenlowOperations } from '../../bridge/operations'
import { scriptWish, scriptWishKey, type ReadyScript } from '../../bridge/script-records'
import { send } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { getBridgeOwner } from '../service/bridge-owner'
import { requestCaptureScript, uploadCaptureSession } from '../service/script-client'
import { loadServiceAuth } from '../service/stored-sign-ins'
import { appSettings } from '../settings-ipc'
import type { CaptureSession } from '../steps/capture-session'
import { broadcastToExtensions } from '../steps/browser-extension-connections'
import { getEditorWindow } from '../windows/window-registry'
import { getOpenSteps } from './open-steps'
import { keepNextPart, readScriptParts, saveScriptPart, titleFromEvents } from './script-parts'

const log = (text: string) => appendDebugLog('rec', text)

/** Until the editor has shown it with its recording. */
let readyScript: ReadyScript | null = null

/** When it comes, and again when the editor opens something: that may be later. */
export async function offerReadyScript(): Promise<void> {
  const { sessionId } = await getOpenSteps()
  const editor = getEditorWindow()
  if (!readyScript || !editor) return
  send(editor, wrenlowOperations.onScriptReady, readyScript)
  if (readyScript.sessionId === sessionId) readyScript = null
}

export async function keepReadyScript(script: ReadyScript): Promise<void> {
  readyScript = script
  await offerReadyScript()
}

export async function writeFirstScript(session: CaptureSession): Promise<void> {
  const { id, events, meta, filmMs } = session
  const part = { events, finalDurationMs: filmMs, title: titleFromEvents(events) }
  await Promise.all([keepNextPart(session), saveScriptPart(id, part)])
  if (events.length === 0) return log('No steps, and so no script')
  const owner = getBridgeOwner()
  if (!owner) {
    console.log(`[Corvane] ${events.length} events saved locally (not logged in)`)
    return log(`${events.length} events saved locally (not logged in)`)
  }
  const uploaded = await uploadCaptureSession(events, meta)
  if ('error' in uploaded) {
    log(`${events.length} events saved locally: ${uploaded.error}`)
    return broadcastToExtensions({ type: 'error', message: uploaded.error })
  }
  const repoId = (await loadServiceAuth())?.selectedRepoId
  if (!repoId) log('generate-script: no project selected — script written without its QUENBY.md')
  const written = await requestCaptureScript({ token: owner.token }, uploaded.id, {
    ...z.safeParse(scriptWish, appSettings.get(scriptWishKey)).data, durationSec: filmMs / 1000, repoId,
  })
  if ('error' in written) return log(`generate-script: failed — ${written.error}`)
  const { script } = written
  // The user may have gone on to the next part with words of their own meanwhile.
  const hasWords = (await readScriptParts()).some(({ sessionId, script: words }) => sessionId === id && words)
  if (!hasWords) await saveScriptPart(id, { ...part, script })
  broadcastToExtensions({ type: 'script:ready', sessionId: id, script })
  await keepReadyScript({ sessionId: id, script, videoStartedAt: session.film?.startedAt ?? null })
}
