// The updater's notice: a small window above the recording bar, which it follows.

import type { DesktopWindow, Rectangle } from '../../desktop/desktop'
import { barOnScreen, onBarPlaced } from './hud-window'
import { getScreen } from '../running-desktop'
import { getUpdateToastWindow } from './window-registry'
import { toastPlace } from './window-place'
import { openPageWindow, overlayLook } from './windows'

function toastBounds(): Rectangle {
  const bar = barOnScreen()
  // The work area belongs to the display matched to the bar, because toastPlace uses its top as
  // the upper limit.
  return toastPlace(bar, (bar ? getScreen().matching(bar) : getScreen().primary()).workArea)
}

export async function createUpdateToastWindow(): Promise<DesktopWindow> {
  // While a first call is still opening the window, the registry holds none yet; openPageWindow
  // then hands out the same promise. What onBarPlaced returns runs when the toast closes.
  return getUpdateToastWindow() ?? openPageWindow(
    'update-toast',
    {
      bounds: toastBounds(),
      ...overlayLook,
      inTaskbar: false,
      onAllWorkspaces: true,
    },
    (toast) => toast.on('closed', onBarPlaced(() => placeToast(toast))),
  )
}

function placeToast(toast: DesktopWindow): void {
  toast.setBounds(toastBounds())
  // A hidden toast is moved but not raised.
  if (toast.isVisible()) toast.raise()
}

/** Shows the notice without taking the keyboard from the user's work. */
export async function showUpdateToastWindow(): Promise<void> {
  const toast = await createUpdateToastWindow()
  // Placed before it is shown, so it does not appear elsewhere and then jump.
  placeToast(toast)
  if (!toast.isVisible()) toast.show({ focus: false })
}

export const hideUpdateToastWindow = () => getUpdateToastWindow()?.hide()
