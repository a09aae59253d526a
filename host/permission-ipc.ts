// Links to the web, and the permissions that some systems ask of a recorder. X11 asks for none.

import { appApiOperations } from '../bridge/operations'
import { handle } from './bridge'
import { errorText } from '../bridge/error-text'
import { getDesktop } from './running-desktop'

async function openExternalUrl(address: unknown): Promise<{ success: boolean; error?: string }> {
  try {
    // An address that does not parse, such as a relative one, throws here and becomes an error
    // answer below instead of a rejection.
    const url = new URL(String(address))
    if (url.protocol !== 'http:' && url.protocol !== 'https:') {
      return { success: false, error: `Blocked non-HTTP URL: ${url.protocol}` }
    }
    // Passes on the parsed form, the same one whose scheme was checked, not the text that the page
    // sent.
    await getDesktop().system.openUrl(url.href)
    return { success: true }
  } catch (error) {
    console.error('Failed to open URL:', error)
    return { success: false, error: errorText(error) }
  }
}

export function registerPermissionIpc(): void {
  handle(appApiOperations.openExternalUrl, (_page, address) => openExternalUrl(address))
  // These answers are fixed: no system is asked, and pages can go straight on to recording.
  handle(appApiOperations.getAccessibilityPermissionStatus, () => ({ success: true, trusted: true, prompted: false }))
  handle(appApiOperations.requestAccessibilityPermission, () => ({ success: true, trusted: true, prompted: false }))
  handle(appApiOperations.getScreenRecordingPermissionStatus, () => ({ success: true, status: 'granted' }))
  handle(appApiOperations.openScreenRecordingPreferences, () => ({ success: true }))
  handle(appApiOperations.openAccessibilityPreferences, () => ({ success: true }))
}
