// "Report Bug…" of the application's menu: the sheet opens in the window in front, or in Home with a picture of that window.

import { wrenlowOperations } from '../../bridge/operations'
import type { PendingReport } from '../../bridge/report-records'
import { errorText } from '../../bridge/error-text'
import type { DesktopWindow } from '../../desktop/desktop'
import { send } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { getDesktop } from '../running-desktop'
import { getEditorWindow, getHomeWindow, getHudWindow } from '../windows/window-registry'
import { openHomeWindow } from '../windows/windows'

/** Waits for Home's page, which asks for it when it starts. */
let pendingReport: PendingReport | null = null

/**
 * Gives the waiting report away once: it is cleared before it is returned, so a second call gets
 * null. Another page than Home gets null too, and leaves the report in place for Home.
 */
export function takePendingReport(page: DesktopWindow): PendingReport | null {
  if (page !== getHomeWindow()) return null
  const taken = pendingReport
  pendingReport = null
  return taken
}

export async function openReportSheet(): Promise<{ ok: true }> {
  const focused = getDesktop().focusedWindow()
  // A focused window that is gone or hidden counts as none, so nothing is sent to it and no
  // picture is taken of it.
  const front = focused && !focused.isGone() && focused.isVisible() ? focused : null
  if (front && (front === getEditorWindow() || front === getHomeWindow())) {
    send(front, wrenlowOperations.onOpenReport, {})
    appendDebugLog('rec', `report: sheet opened in "${front.title}"`)
    return { ok: true }
  }

  const source = (front && front === getHudWindow() ? 'Recorder HUD' : front?.title) || 'Tavrix'
  const report = pendingReport = { screenshot: front && await captureWindowImage(front), source }
  const open = getHomeWindow()
  // Looked up before Home is opened. Afterwards a page that was already listening could not be
  // told from one that has just started and will ask by itself.
  const isListening = open !== null && !open.isLoading()
  const home = await openHomeWindow()
  // Compares the object itself: if Home has taken this report meanwhile, or a later call has put
  // another in its place, it is not sent here.
  if (isListening && pendingReport === report) {
    pendingReport = null
    send(home, wrenlowOperations.onOpenReport, report)
  }
  appendDebugLog('rec', `report: sheet opened in Home, from "${source}"`)
  return { ok: true }
}

/** PNG data URL. */
export async function captureWindowImage(window: DesktopWindow): Promise<string | null> {
  try {
    const picture = await window.capture()
    // An empty picture becomes null, not a data URL without content.
    return picture.length ? `data:image/png;base64,${picture.toString('base64')}` : null
  } catch (error) {
    appendDebugLog('rec', `report: window capture failed — ${errorText(error)}`)
    return null
  }
}
