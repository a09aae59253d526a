// The tray: the way back to the recording bar, and the way to stop a recording from anywhere.

import { join } from 'node:path'
import { appApiOperations } from '../../bridge/operations'
import type { Tray } from '../../desktop/desktop'
import { send } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { appIconPath, PUBLIC_DIR } from '../storage/folders'
import { quit } from '../quit'
import { getDesktop } from '../running-desktop'
import { getHudWindow } from './window-registry'
import { getControlsWindow, showControls } from './window-switch'

/** macOS draws a template in the colours of its menu bar. */
const IDLE_ICON = process.platform === 'darwin' ? join(PUBLIC_DIR, 'trayTemplate.png') : appIconPath(32)
const RECORDING_ICON = join(PUBLIC_DIR, 'rec-button.png')

let tray: Tray | null = null

export async function createTray(): Promise<void> {
  tray ??= await getDesktop().system.createTray(IDLE_ICON)
  tray.onClick(() => void showControls())
}

function stopRecording(): void {
  appendDebugLog('rec', 'Stop requested: tray menu')
  send(getHudWindow() ?? getControlsWindow(), appApiOperations.onStopRecordingFromTray)
}

/** `recordingSource` names what is being recorded; null while nothing is. */
export function updateTray(recordingSource: string | null): void {
  if (!tray) return
  if (recordingSource === null) {
    tray.setIcon(IDLE_ICON)
    tray.setTooltip('Tavrix')
    tray.setMenu([
      { label: 'Open', run: () => void showControls() },
      { label: 'Quit', run: () => void quit() },
    ])
    return
  }
  tray.setIcon(RECORDING_ICON)
  tray.setTooltip(`Recording: ${recordingSource}`)
  tray.setMenu([
    { label: 'Show Controls', run: () => void showControls() },
    { label: 'Stop Recording', run: stopRecording },
  ])
}

export function removeTray(): void {
  tray?.remove()
  tray = null
}
