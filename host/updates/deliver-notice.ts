// Brings the updater's notice to the user: as a notification of the system, and on macOS in a window of its own.

import { appApiOperations } from '../../bridge/operations'
import type { UpdateToastPayload } from '../../bridge/update-records'
import type { Release } from '../../desktop/desktop'
import { send } from '../bridge'
import { appIconPath } from '../storage/folders'
import { getDesktop } from '../running-desktop'
import { hideUpdateToastWindow, showUpdateToastWindow } from '../windows/update-toast'
import { getUpdateToastWindow } from '../windows/window-registry'

/**
 * Keyed by phase, so a new phase does not compile until it has a text here.
 */
const texts: Record<UpdateToastPayload['phase'], (notice: UpdateToastPayload) => { title: string; body: string }> = {
  available: ({ version }) => ({ title: `Tavrix ${version} is available`, body: 'Click to install the update and restart Tavrix.' }),
  downloading: ({ version }) => ({
    title: `Downloading Tavrix ${version}`, body: 'Tavrix is downloading the update and will restart when it is ready.',
  }),
  ready: ({ version }) => ({ title: `Tavrix ${version} is ready`, body: 'Click to install the downloaded update and restart.' }),
  installing: ({ version, detail }) => ({ title: `Installing Tavrix ${version}`, body: detail }),
  error: ({ version, primaryAction }) => ({
    title: `Tavrix ${version} needs attention`,
    body: primaryAction === 'download-installer' ? 'Click to download the installer.'
      : primaryAction === 'install-and-restart' ? 'Click to try the install again.' : 'Click to retry checking for updates.',
  }),
}

/** On the screen now. */
let shown: { key: string; close: Release } | null = null

function closeShown(): void {
  shown?.close()
  shown = null
}

async function notify(notice: UpdateToastPayload | null, onClick: (notice: UpdateToastPayload) => void): Promise<boolean> {
  if (!notice) {
    closeShown()
    return true
  }
  // Progress arrives again and again; a notification for each step would be a nuisance. What is on
  // the screen stays there, and the notice counts as delivered.
  if (notice.phase === 'downloading') return true
  // The same phase, version and detail make the same key, so a repeated notice is not shown twice.
  // An error with another detail gets a new key and replaces the former.
  const key = JSON.stringify([notice.phase, notice.version, notice.detail])
  if (shown?.key === key) return true
  closeShown()
  const close = await getDesktop().system.notify({
    ...texts[notice.phase](notice), icon: appIconPath(128),
    onClick: () => onClick(notice),
    onClose: () => {
      // The closing of an older notification may be reported after a newer one has taken its
      // place. The key then differs, and the newer one stays remembered.
      if (shown?.key === key) shown = null
    },
  })
  // Without a closing function nothing is remembered, so the same notice is tried again the next
  // time.
  if (close) shown = { key, close }
  return close !== null
}

async function showInWindow(notice: UpdateToastPayload | null): Promise<boolean> {
  if (!notice) {
    const window = getUpdateToastWindow()
    // The page is emptied before the window hides, so that it does not hold the old notice when it
    // is shown again.
    send(window, appApiOperations.onUpdateToastStateChanged, null)
    hideUpdateToastWindow()
    return window !== null
  }
  await showUpdateToastWindow()
  const window = getUpdateToastWindow()
  // A message sent before the page has loaded would find nobody listening.
  await window?.whenLoaded()
  send(window, appApiOperations.onUpdateToastStateChanged, notice)
  // A null notice may have hidden the window while its page was loading, so it is asked for once
  // more.
  await showUpdateToastWindow()
  return true
}

/** Whether the notice has reached the user. `onClick`: of a notification; the window has buttons of its own. */
export const deliverUpdateNotice = (notice: UpdateToastPayload | null, onClick: (notice: UpdateToastPayload) => void): Promise<boolean> =>
  process.platform === 'darwin' ? showInWindow(notice) : notify(notice, onClick)
