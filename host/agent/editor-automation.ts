// What agents do with the editor's narration studio. It lives in the editor's page, which is asked for each action.

import { wrenlowOperations } from '../../bridge/operations'
import type { StudioAction, StudioAnswer, StudioArgs } from '../../bridge/studio-records'
import { send } from '../bridge'
import { getEditorWindow } from '../windows/window-registry'
import { RendererRequestChannel } from './renderer-requests'

const DELIVERY_LIMIT_MS = 15_000

let channel: RendererRequestChannel<{ action: StudioAction; args: StudioArgs }, StudioAnswer> | null = null

export async function runEditorAutomation(action: StudioAction, args: StudioArgs = {}, limitMs = 60_000): Promise<StudioAnswer> {
  const editor = getEditorWindow()
  if (!editor) return { ok: false, error: 'No recording is open in the editor. Stop a recording first.' }
  // Only there does somebody hear the request.
  send(editor, wrenlowOperations.onOpenWrenlowPanel)
  channel ??= new RendererRequestChannel(wrenlowOperations.onAutomation, wrenlowOperations.automationResult)
  const answer = await channel.send(editor, { action, args }, { deliverTimeoutMs: DELIVERY_LIMIT_MS, resultTimeoutMs: limitMs })
  if (answer === 'late') return { ok: false, error: `Editor did not finish "${action}" in time` }
  if (answer === 'gone') return { ok: false, error: `The editor was closed before "${action}" was done. Open the recording again and call get_narration_state: it may have what was asked for.` }
  return answer
}
