import { setHudRecordingMode, showHudWindow } from './hud-window'
import { updateTray } from './tray'
import { getHudWindow } from './window-registry'

/** Called whenever a recording starts or stops: the tray, the bar and the services follow. */
export function handleRecordingStateChange(recording: boolean, sourceName: string): void {
  setHudRecordingMode(recording)
  updateTray(recording ? sourceName : null)
  if (!recording && getHudWindow()) void showHudWindow()
}
