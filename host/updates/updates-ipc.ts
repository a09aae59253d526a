// Starts the updater, and opens its channels to the pages.

import { appApiOperations } from '../../bridge/operations'
import type { UpdateToastPayload } from '../../bridge/update-records'
import { createReleaseUpdater, settleOn } from '../../desktop/releases'
import { handle } from '../bridge'
import { USER_DATA_DIR } from '../storage/folders'
import { hasUnstoredTake, onRecorderPhase } from '../windows/hud-window'
import { onQuit, quit } from '../quit'
import { appVersion, getCdnBase, hasServer, INSTALL_ROOT, isPackaged } from '../release'
import { isSignedByMaker } from '../release-signature'
import { getDesktop } from '../running-desktop'
import { showControls } from '../windows/window-switch'
import { getDialogParentWindow } from '../windows/windows'
import { deliverUpdateNotice } from './deliver-notice'
import { createMacInstall } from './mac-install'
import { removePendingUpdate, writePendingUpdate } from './pending-update'
import { UpdateManager, type UpdateManagerParts } from './update-manager'
import { logUpdate, updaterLogPath } from './updater-log'

/**
 * Decides how a release is installed, where it is loaded to and whether older versions are removed
 * after the start.
 */
const isMac = process.platform === 'darwin'

/**
 * Null makes the manager refuse checks. The environment can name another feed, but that does not
 * enable updates in an unpackaged build.
 */
function createUpdater() {
  if (process.env.TAVRIX_DISABLE_AUTO_UPDATES === '1' || !isPackaged) return null
  // A value of nothing but spaces counts as no override, and the published feed is used.
  const overridden = process.env.TAVRIX_UPDATE_FEED_URL?.trim()
  // Packaged to be tried, not to be published.
  if (!overridden && !hasServer()) return null
  logUpdate(overridden ? `Using overridden update feed: ${overridden}` : 'Using published CDN update feed.')
  logUpdate(`Updater initialized. logPath=${updaterLogPath}`)
  return createReleaseUpdater({
    feedUrl: overridden || `${getCdnBase()}/latest`, version: appVersion, root: INSTALL_ROOT, isSigned: isSignedByMaker,
    downloadDir: isMac ? USER_DATA_DIR : undefined,
  })
}

/** `restart`: false when the user keeps the application open. */
export function startUpdateManager({ restart, isWorking }: { restart: () => Promise<boolean>; isWorking: () => boolean }): UpdateManager {
  const updater = createUpdater()
  const installHere: UpdateManagerParts['install'] = async ({ version }, _tell, mayRestart) => {
    // Recorded before the install, so that the next start can find it; the manager removes it when
    // the install throws.
    await writePendingUpdate(version)
    // The assertion holds because without an updater nothing is ever downloaded, and the manager
    // stops before this call.
    await updater!.install()
    // Asked only after the install, so a recording begun meanwhile prevents the restart. False
    // tells the manager that the application stays open.
    return mayRestart() && restart()
  }
  const manager: UpdateManager = new UpdateManager({
    updater, isWorking,
    // `act` uses the manager and the manager is built with `act`; this works because the function
    // is hoisted and runs only on a click.
    deliver: (notice) => deliverUpdateNotice(notice, act),
    ask: (box) => getDesktop().dialogs.message({ parent: getDialogParentWindow(), ...box }),
    install: isMac ? createMacInstall({ program: process.execPath, pid: process.pid, quit }) : installHere,
  })

  /** A click on a notification. */
  async function act({ phase, primaryAction, installerUrl }: UpdateToastPayload): Promise<void> {
    // Comes first so that the windows are there before the action reports or asks anything.
    await showControls()
    // An error notice with the install action loads the release again, one with an address opens
    // that, and any other phase leads to a manual check.
    if (phase === 'ready') await manager.installUpdateNow()
    else if (phase === 'available' || primaryAction === 'install-and-restart') await manager.startUpdateDownload({ installAfterDownload: true })
    else if (primaryAction === 'download-installer' && installerUrl) await getDesktop().system.openUrl(installerUrl)
    else await manager.runUpdateCheck({ manual: true })
  }

  onRecorderPhase(() => {
    // May run at each change of phase: makeWay() returns at once when no notice is up.
    if (hasUnstoredTake()) manager.makeWay()
  })
  // Not awaited, so the channels below are open at once; only the summary waits for it.
  const started = manager.start()
  handle(appApiOperations.checkForAppUpdates, async (_page, options) => {
    // An inline check does not count as manual: its failure goes into the summary for the header
    // instead of a box.
    await manager.runUpdateCheck({ manual: !options?.inline, inline: options?.inline })
    return { success: true, logPath: updaterLogPath }
  })
  handle(appApiOperations.downloadAvailableUpdate, (_page, installAfterDownload) => manager.startUpdateDownload({ installAfterDownload }))
  handle(appApiOperations.installDownloadedUpdate, () => {
    // Answers before the install is through, because that may end the application. The outcome
    // shows in the notice and the summary.
    void manager.installUpdateNow()
    return { success: true }
  })
  // Without a delay from the page, the manager's default of three hours applies.
  handle(appApiOperations.deferDownloadedUpdate, (_page, delayMs) => manager.scheduleUpdateReminder({ delayMs }))
  handle(appApiOperations.dismissUpdateToast, () => manager.dismiss())
  handle(appApiOperations.skipUpdateVersion, () => manager.skip())
  handle(appApiOperations.getCurrentUpdateToastPayload, () => manager.notice)
  handle(appApiOperations.getUpdateStatusSummary, async () => {
    // Otherwise a page asking early would get a summary without the last install.
    await started
    return manager.summary
  })
  handle(appApiOperations.previewUpdateToast, async () => ({ success: await manager.showPreview() }))
  onQuit('the updater', () => manager.stop())
  return manager
}

/** The first window is there. Until then an update that fails gives way to the version before it, which tells of that. */
export async function settleOnThisVersion({ isTold }: { isTold: boolean }): Promise<void> {
  // The record stays until the user has been told, so a later start can still tell of it.
  if (isTold) await removePendingUpdate()
  // Failing to remove older versions is only logged and does not disturb the start.
  if (isPackaged && !isMac) await settleOn(appVersion, INSTALL_ROOT).catch((error) => logUpdate('Older versions could not be removed.', error))
}
