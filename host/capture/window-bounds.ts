// Where the recorded window is, in physical pixels on Windows and Linux and in points on macOS.

import type { CaptureSource } from '../../bridge/records'
import type { Rectangle } from '../../desktop/desktop'
import { runProgram } from '../../desktop/run-program'
import { parseJsonText } from '../storage/json-file'
import { isWindowSource, windowNumber, windowTitle } from './captured-source'
import { macWindowList } from './mac-window-list'
import { hostDisplay } from './x11/host-display'
import { findWindowByTitle } from './x11/x11-windows'
import { windowArea } from './x11/x11-pointer'

/**
 * Finds the rectangle of a captured window by a lookup of its own for each platform, and can
 * repeat that lookup while a recording runs. `findWindowBounds` turns failures and unusable
 * answers into null. `startWindowTracking` calls it at once and then on a timer, leaving the
 * latest answer in `tracked`, where `trackedWindowBounds` reads it without waiting. Starting and
 * stopping share `round`, by which an answer to an earlier tracking is recognised and dropped.
 */
const TRACKING_INTERVAL_MS = 250
const LOOKUP_LIMIT_MS = 1500

/**
 * Negative positions pass, since a window may lie left of or above the main display. A missing or
 * NaN value fails, and so does a width or height of 0.
 */
const usable = (area: Partial<Rectangle> | null | undefined): area is Rectangle =>
  !!area && [area.x, area.y, area.width, area.height].every((value) => Number.isFinite(value)) && area.width! > 0 && area.height! > 0

/** Null when the window cannot be found. */
export async function findWindowBounds(source: CaptureSource): Promise<Rectangle | null> {
  const lookup = { darwin: macWindowBounds, linux: x11WindowBounds, win32: windowsWindowBounds }[process.platform as string]
  // A platform without a lookup ends up here as undefined, and a lookup that throws as null; both
  // come out as null.
  const bounds = await lookup?.(source).catch(() => null)
  return usable(bounds) ? bounds : null
}

async function macWindowBounds(source: CaptureSource): Promise<Partial<Rectangle> | null> {
  const number = windowNumber(source)
  const windows = await macWindowList(TRACKING_INTERVAL_MS)
  return windows.find((window) => windowNumber(window) === number) ?? null
}

async function x11WindowBounds(source: CaptureSource): Promise<Rectangle | null> {
  const display = await hostDisplay()
  const number = windowNumber(source)
  // An error counts like an unknown number, so the title still gets its chance.
  const known = number ? await windowArea(display, number).catch(() => null) : null
  if (known) return known
  const found = await findWindowByTitle(display, windowTitle(source))
  return found === null ? null : windowArea(display, found)
}

// Number and title come as environment variables: a title must never be read as part of the script.
const windowsScript = `
Add-Type -TypeDefinition 'using System; using System.Runtime.InteropServices; public static class TavrixWindowBounds { public struct Area { public int Left; public int Top; public int Right; public int Bottom; } [DllImport("user32.dll")] public static extern bool GetWindowRect(IntPtr window, out Area area); }'
$handle = [int64]0
[void][int64]::TryParse($env:TAVRIX_WINDOW_NUMBER, [ref]$handle)
$title = $env:TAVRIX_WINDOW_TITLE
if ($handle -le 0 -and $title) {
  $process = Get-Process | Where-Object { $_.MainWindowTitle -and $_.MainWindowTitle.Contains($title) } | Select-Object -First 1
  if ($process) { $handle = $process.MainWindowHandle.ToInt64() }
}
$area = New-Object TavrixWindowBounds+Area
if ($handle -le 0 -or -not [TavrixWindowBounds]::GetWindowRect([IntPtr]$handle, [ref]$area)) { exit 1 }
@{ x = $area.Left; y = $area.Top; width = $area.Right - $area.Left; height = $area.Bottom - $area.Top } | ConvertTo-Json -Compress
`

async function windowsWindowBounds(source: CaptureSource): Promise<Partial<Rectangle> | null> {
  const number = windowNumber(source)
  const title = windowTitle(source)
  // With neither number nor title there is nothing to search for, so no PowerShell is started.
  if (number === null && !title) return null
  const { code, stdout } = await runProgram('powershell.exe', ['-NoProfile', '-Command', windowsScript], {
    timeLimitMs: LOOKUP_LIMIT_MS,
    env: { ...process.env, TAVRIX_WINDOW_NUMBER: String(number ?? ''), TAVRIX_WINDOW_TITLE: title },
  })
  // The script exits with 1 when it finds no window. Edges of 100, 50, 900 and 650 arrive as x
  // 100, y 50, width 800, height 600.
  return code === 0 ? parseJsonText(stdout) as Partial<Rectangle> : null
}

let tracked: Rectangle | null = null
let timer: NodeJS.Timeout | null = null
let round = 0

export const trackedWindowBounds = () => tracked

/** Does nothing for a screen. */
export function startWindowTracking(source: CaptureSource | null): void {
  // Must come before `round` is read below, because stopping raises it.
  stopWindowTracking()
  if (!source || !isWindowSource(source)) return
  const thisRound = round
  // Belongs to this tracking alone, so a lookup still pending from an earlier one does not hold it
  // up.
  let busy = false
  const look = async () => {
    // A slow answer must not pile up further questions, nor arrive after a newer one.
    if (busy) return
    busy = true
    const bounds = await findWindowBounds(source)
    busy = false
    // A null is stored too: a window that has gone loses its bounds instead of keeping old ones.
    if (round === thisRound) tracked = bounds
  }
  void look()
  timer = setInterval(() => void look(), TRACKING_INTERVAL_MS)
}

export function stopWindowTracking(): void {
  // Makes a lookup that is still under way miss its round, so it cannot fill `tracked` again after
  // the reset.
  round++
  if (timer) clearInterval(timer)
  timer = null
  tracked = null
}
