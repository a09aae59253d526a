// The browser's steps beside a recording: where the extension comes from, connects and is told of recordings.

import { stat } from 'node:fs/promises'
import { appApiOperations, wrenlowOperations } from '../../bridge/operations'
import { handle } from '../bridge'
import { appendDebugLog, logIntoSession } from '../debug-log'
import { whenPageIsGone } from '../windows/page-gone'
import { onQuit } from '../quit'
import { getInstallerInfo } from '../release'
import { getDesktop } from '../running-desktop'
import { getAuthStatus } from '../service/stored-sign-ins'
import { getBridgeStatus, startBridgeServer, stopBridgeServer } from './bridge-server'
import { finalizeCaptureSessions, getActiveCaptureSession, getCapturedEvents, startCaptureSession, stopCaptureSession } from './capture-session'
import { listConnectedExtensions, requestExtensionReloads } from './browser-extension-connections'
import { downloadBrowserExtension, getBrowserExtensionState, refreshDownloadedExtension } from './browser-extension-download'
import { getBrowserExtensionDir } from './browser-extension-folder'
import { whenLastCaptureSessionIsSaved } from './last-capture-session'

/**
 * Connects the pages' requests to the session, the bridge server and the extension's folder, then
 * starts the server and sets up what happens at quitting.
 */
export function registerStepsIpc(): void {
  // Given as a function because the active session changes with each recording.
  logIntoSession(() => getActiveCaptureSession()?.id ?? null)
  handle(appApiOperations.bridgeStatus, getBridgeStatus)
  handle(appApiOperations.connectedExtensions, listConnectedExtensions)
  handle(wrenlowOperations.recordingStart, async (page) => {
    // Awaited before the session begins, so the time this takes doesn't count in the steps' times.
    const { selectedRepoId, selectedRepoName } = await getAuthStatus()
    const id = startCaptureSession(selectedRepoId ?? '', selectedRepoName ?? '')
    // After a regular stop this changes nothing: the session no longer records, and no `discarded`
    // is passed. Otherwise a take with a film is kept and a mere countdown is dropped.
    whenPageIsGone(page, () => stopCaptureSession(id))
    return id
  })
  handle(wrenlowOperations.recordingStop, (_page, id, meta) => stopCaptureSession(id, meta))
  handle(wrenlowOperations.getEvents, getCapturedEvents)

  handle(appApiOperations.testerSetupInfo, getInstallerInfo)
  handle(appApiOperations.testerExtensionState, getBrowserExtensionState)
  handle(appApiOperations.testerDownloadExtension, async () => {
    const download = await downloadBrowserExtension()
    // Not awaited: the page gets its answer without waiting for the extensions to reload.
    if (download.ok) void requestExtensionReloads()
    return download
  })
  handle(appApiOperations.testerRevealExtension, async () => ({ success: await revealBrowserExtension() }))

  startBridgeServer()
  // The order matters: finalizing queues the write of the merged steps, and the wait at the end is
  // for the write queued last. Waiting first would miss it.
  onQuit('the steps of the browser', async () => {
    finalizeCaptureSessions()
    stopBridgeServer()
    await whenLastCaptureSessionIsSaved()
  })
  // Runs on by itself, so registering doesn't wait for it.
  void refreshExtension()
}

/**
 * False both when the folder can't be found and when opening it fails; the page never gets a
 * rejection from these two steps.
 */
async function revealBrowserExtension(): Promise<boolean> {
  const folder = await getBrowserExtensionDir()
  if (!await stat(folder).catch(() => null)) return false
  return getDesktop().system.openPath(folder).then(() => true, () => false)
}

/**
 * A skipped refresh leaves neither a log line nor a reload. A failed one is logged, but the
 * connected extensions are asked to reload only after a success.
 */
async function refreshExtension(): Promise<void> {
  const refresh = await refreshDownloadedExtension()
  if ('skipped' in refresh) return
  appendDebugLog('rec', refresh.ok
    ? `Extension folder refreshed for this release (extension ${refresh.version})`
    : `Extension refresh failed: ${refresh.error}`)
  if (refresh.ok) await requestExtensionReloads()
}
