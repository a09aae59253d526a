// Shows the user what would be recorded: brings a window to the front and runs a ring around it.

import { setTimeout as pause } from 'node:timers/promises'
import type { CaptureSource, SuccessResult } from '../../bridge/records'
import type { Rectangle } from '../../desktop/desktop'
import { runProgram } from '../../desktop/run-program'
import { appendDebugLog } from '../debug-log'
import { getScreen } from '../running-desktop'
import { displayOfSource, isWindowSource, windowNumber } from './captured-source'
import { findWindowBounds } from './window-bounds'
import { flashRing } from './x11/x11-highlight'

/**
 * Raises the window behind a source, finds the rectangle that it fills and flashes a ring there.
 * Raising is best effort: a helper program that fails or cannot be run counts as false, and the
 * ring is still drawn. The outcome comes back as a success flag, since whatever throws on the way
 * is logged and caught.
 */
const MARGIN = 6
const CORNER = 10
const SAFE_APPLICATION_NAME = /^[A-Za-z0-9_ .&()+'-]{1,64}$/

const succeeds = (program: string, args: string[], timeLimitMs: number) =>
  runProgram(program, args, { timeLimitMs }).then(({ code }) => code === 0, () => false)

async function bringToFront(source: CaptureSource): Promise<void> {
  if (process.platform === 'darwin') {
    // Without an application name, the part of the title before the first dash is taken: "Notes —
    // Groceries" gives "Notes".
    const application = source.appName ?? source.name.split(' — ')[0].trim()
    if (!SAFE_APPLICATION_NAME.test(application)) return
    // The name travels as an argument after the script, so none of its characters are read as
    // AppleScript.
    const script = ['on run argv', 'tell application (item 1 of argv) to activate', 'end run'].flatMap((line) => ['-e', line])
    await succeeds('osascript', [...script, '--', application], 2000)
    await pause(350)
  } else if (process.platform === 'linux') {
    const number = windowNumber(source)
    if (!number) return
    // The same number goes out in two notations: 62914563 is 0x3c00003 for wmctrl and stays
    // decimal for xdotool, which runs only if wmctrl fails.
    const activated = await succeeds('wmctrl', ['-i', '-a', `0x${number.toString(16)}`], 1500)
    if (!activated) await succeeds('xdotool', ['windowactivate', String(number)], 1500)
    await pause(250)
  }
}

const hasArea = (area: Rectangle | null): area is Rectangle => !!area && area.width > 0 && area.height > 0

export async function showSourceHighlight(source: CaptureSource): Promise<SuccessResult> {
  try {
    const isWindow = isWindowSource(source)
    if (isWindow) await bringToFront(source)
    const primary = getScreen().primary().physicalBounds
    // Order is preference: the first rectangle with a width and height above zero wins.
    const candidates = [isWindow ? await findWindowBounds(source) : null, displayOfSource(source)?.physicalBounds ?? null, primary]
    const bounds = candidates.find(hasArea)
    if (!bounds) return { success: false }
    appendDebugLog('rec', `source-highlight: id=${source.id} resolved bounds=${JSON.stringify(bounds)} primary=${JSON.stringify(primary)}`)
    // A window of 800 by 600 at 100,50 gets a ring of 812 by 612 at 94,44.
    const { x, y, width, height } = bounds
    // Around a window there is room for the ring; around a screen there is none.
    if (isWindow) await flashRing({ x: x - MARGIN, y: y - MARGIN, width: width + 2 * MARGIN, height: height + 2 * MARGIN }, CORNER)
    else await flashRing(bounds, 0)
    return { success: true }
  } catch (error) {
    console.error('Failed to show source highlight:', error)
    return { success: false }
  }
}
