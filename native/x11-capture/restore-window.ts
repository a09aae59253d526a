import { setTimeout as pause } from 'node:timers/promises'
import type { XDisplay } from '../../desktop/x11/x-display'

const VIEWABLE = 2
/** Of an application that asks in the user's name. */
const PAGER = 2
const LONGEST_RETURN_MS = 3000
/** A window that has just come back is empty until its application has drawn it. */
const DRAWING_MS = 300

async function isHidden(display: XDisplay, window: number): Promise<boolean> {
  const [{ mapState }, states] = await Promise.all([
    display.ask<{ mapState: number }>('GetWindowAttributes', window), display.numbers(window, '_NET_WM_STATE'),
  ])
  // Some window managers keep minimised windows mapped.
  return mapState !== VIEWABLE || states.includes(display.atom('_NET_WM_STATE_HIDDEN'))
}

/** Brings a minimised window back, which has no picture. False when it stays away. */
export async function restoreWindow(display: XDisplay, window: number): Promise<boolean> {
  if (!await isHidden(display, window)) return true
  display.tellManager(window, '_NET_ACTIVE_WINDOW', [PAGER])
  for (const end = performance.now() + LONGEST_RETURN_MS; performance.now() < end;) {
    await pause(50)
    if (await isHidden(display, window)) continue
    await pause(DRAWING_MS)
    return true
  }
  return false
}
