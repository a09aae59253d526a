// macOS asks the user for two permissions that no program can give itself.

import type { AppApi } from '../../../bridge/operations'

const texts = {
  screen: {
    first: 'Tavrix needs Screen Recording permission before you start. System Settings has been opened. After enabling it, quit and reopen Tavrix.',
    again: 'Screen Recording permission is still missing. System Settings has been opened again. Enable it, then quit and reopen Tavrix before recording.',
  },
  accessibility: {
    first: 'Tavrix also needs Accessibility permission for cursor tracking. System Settings has been opened. After enabling it, quit and reopen Tavrix.',
    again: 'Accessibility permission is still missing. System Settings has been opened again. Enable it, then quit and reopen Tavrix before recording.',
  },
}

/** Whether recording may start; if not, the settings are open and the user knows why. */
export async function preparePermissions(
  host: AppApi, platform: string, alert: (text: string) => void, { startup = false } = {},
): Promise<boolean> {
  if (platform !== 'darwin') return true
  // `startup` changes nothing but the wording; what is checked, and in which order, stays the
  // same.
  const wording = startup ? 'first' : 'again'

  // A request that fails becomes null, which the next test takes for not granted: an unknown
  // status answers false.
  const screen = await host.getScreenRecordingPermissionStatus().catch(() => null)
  if (!screen?.success || screen.status !== 'granted') {
    // Not awaited, and a failure is dropped: the text appears and false is returned whether or not
    // the settings open.
    void host.openScreenRecordingPreferences().catch(() => {})
    alert(texts.screen[wording])
    return false
  }

  try {
    if ((await host.getAccessibilityPermissionStatus()).trusted) return true
    // Asked for only when the status says that it is not trusted yet; a yes to this is enough to
    // go on.
    if ((await host.requestAccessibilityPermission()).trusted) return true
  } catch {
    return false
  }
  void host.openAccessibilityPreferences().catch(() => {})
  alert(texts.accessibility[wording])
  return false
}
