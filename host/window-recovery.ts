// After a crash the user goes on where they were, and is told in one sentence.

import { basename } from 'node:path'
import { errorText } from '../bridge/error-text'
import type { DesktopWindow } from '../desktop/desktop'
import { whileSwitching } from './windows/application-life'
import { appendDebugLog } from './debug-log'
import { EXPORT_FAULT, openEditorWindow } from './windows/editor-window'
import { SMOKE_EXPORT_MODE } from './storage/folders'
import { showHudWindow } from './windows/hud-window'
import { isQuitting, quit } from './quit'
import { saveTakeOfLostBar } from './recording-controls'
import { getDesktop } from './running-desktop'
import { getEditorWindow, getHomeWindow } from './windows/window-registry'
import { openHomeWindow, whenPainted } from './windows/windows'

/** A second crash so soon after the first is no accident. */
const CRASHES_APART_MS = 60_000

let crashedAtMs = -Infinity

/**
 * To be called before the crashed windows are gone: where the user was is read from them. The take of a recording that
 * ran is stored first.
 */
export async function recoverFromCrash(
  { reason, wasRecording, wasExporting = false }: { reason: string; wasRecording: boolean; wasExporting?: boolean },
): Promise<void> {
  appendDebugLog('rec', `CRASH: ${reason}`)
  if (isQuitting()) return
  const isHopeless = SMOKE_EXPORT_MODE || performance.now() - crashedAtMs < CRASHES_APART_MS
  crashedAtMs = performance.now()
  const reopen = getEditorWindow() ? openEditorWindow : getHomeWindow() || wasRecording ? openHomeWindow : showHudWindow
  let take: string | null = null
  let window: DesktopWindow
  try {
    window = await whileSwitching(async () => {
      // Also without a take there is something to wait for: the windows go.
      take = await (wasRecording ? saveTakeOfLostBar() : null)
      if (isHopeless) throw new Error(reason)
      return reopen()
    })
  } catch (error) {
    console.error(`Tavrix ends after a fault: ${errorText(error)}`)
    process.exitCode = 1
    await quit({ endsExport: true })
    return
  }
  whenPainted(window, () => void getDesktop().dialogs.message({
    parent: window, kind: 'warning', title: 'Tavrix', message: wasExporting ? EXPORT_FAULT : sentence(wasRecording, take), buttons: ['OK'],
  }))
}

function sentence(wasRecording: boolean, take: string | null): string {
  if (!wasRecording) return 'Tavrix had to open its windows again after a fault.'
  return take ? `A fault ended the recording; what was recorded until then is kept as "${basename(take)}".`
    : 'A fault ended the recording; Home lists what was kept.'
}
