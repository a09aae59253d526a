import type { Release } from '../desktop/desktop'
import { filmClock } from './capture/cursor-telemetry'
import { stopNativeRecording } from './capture/native-recorder'
import { runningCapture } from './capture/running-capture'
import { lastTakeName } from './capture/take-name'
import { cancelCountdown } from './windows/countdown'
import { letMouseThroughBar, showHudWindow } from './windows/hud-window'
import { noteRecorder } from './recording-state'
import { getDesktop } from './running-desktop'
import { markCaptureVideoStart, stopCapturedFilm } from './steps/capture-session'
import { updateTray } from './windows/tray'
import { getHudWindow } from './windows/window-registry'

let letSleep: Release = () => {}

/** Called whenever a recording starts or stops: the tray, the bar and the services follow. */
export function handleRecordingStateChange(recording: boolean, sourceName: string): void {
  letSleep()
  // Who only speaks or watches touches nothing for minutes: the film would go on with the lock screen.
  letSleep = recording ? getDesktop().system.keepAwake('Recording the screen') : () => {}
  letMouseThroughBar(!recording)
  updateTray(recording ? sourceName : null)
  const film = recording ? filmClock() : null
  if (film) markCaptureVideoStart(film, lastTakeName())
  else stopCapturedFilm()
  if (!recording && getHudWindow()) void showHudWindow()
}

/** The capture program outlives the page that started it; its take is kept for the library. Gives its path when there is one. */
export async function saveTakeOfLostBar(): Promise<string | null> {
  cancelCountdown()
  const wasRunning = runningCapture() !== null
  const { success, path } = await stopNativeRecording()
  noteRecorder('page', false)
  return wasRunning && success && path ? path : null
}
