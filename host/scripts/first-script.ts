// Once a recording's steps are whole, they are kept as a part of its walkthrough, and whoever is signed in gets a script of them.

import { join } from 'node:path'
import * as z from 'zod/mini'
import { wrenlowOperations } from '../../bridge/operations'
import { scriptWish, scriptWishKey, type ReadyScript } from '../../bridge/script-records'
import { matchRecordingToEvents } from '../../pages/model/recording-link'
import { send } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { currentRecording } from '../library/current-recording'
import { getBridgeOwner } from '../service/bridge-owner'
import { requestCaptureScript, uploadCaptureSession } from '../service/script-client'
import { loadServiceAuth } from '../service/stored-sign-ins'
import { appSettings } from '../settings-ipc'
import { USER_DATA_DIR } from '../storage/folders'
import { SettingsFile } from '../storage/json-file'
import type { CaptureSession } from '../steps/capture-session'
import { broadcastToExtensions } from '../steps/browser-extension-connections'
import { getEditorWindow } from '../windows/window-registry'
import { keepNextPart, readScriptParts, saveScriptPart, titleFromEvents } from './script-parts'

const log = (text: string) => appendDebugLog('rec', text)

const readyScript = z.object({
  sessionId: z.string(), script: z.string(), takeName: z.optional(z.nullable(z.string())), videoStartedAt: z.nullable(z.number()),
})
/** The scripts that wait, by capture session, until the editor has shown each with its recording. That may be another day. */
const readyScripts = new SettingsFile(join(USER_DATA_DIR, 'wrenlow-ready-scripts.json'))
/** Scripts whose recordings have been deleted would else stay for good. */
const MOST_READY_SCRIPTS = 20

function tellIfOpen(script: ReadyScript): boolean {
  const editor = getEditorWindow()
  const isOpen = editor !== null && matchRecordingToEvents(currentRecording.videoPath, script) === 'same'
  if (isOpen) send(editor, wrenlowOperations.onScriptReady, script)
  return isOpen
}

/** The editor asks when it has opened a recording. */
export async function offerReadyScripts(): Promise<void> {
  const waiting = Object.values(await readyScripts.read()).flatMap((script) => z.safeParse(readyScript, script).data ?? [])
  const told = waiting.filter(tellIfOpen)
  if (told.length > 0) await readyScripts.merge(Object.fromEntries(told.map(({ sessionId }) => [sessionId, undefined])))
}

/** An editor that is still opening hears nothing yet, and asks by itself. */
export async function keepReadyScript(script: ReadyScript): Promise<void> {
  tellIfOpen(script)
  await readyScripts.change((waiting) => Object.fromEntries(Object.entries({ ...waiting, [script.sessionId]: script }).slice(-MOST_READY_SCRIPTS)))
    .catch((error) => console.warn('A script could not be kept for its recording:', error))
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
  await keepReadyScript({ sessionId: id, script, videoStartedAt: session.film?.startedAt ?? null, takeName: session.takeName })
}
