// The recording bar: a small window without a frame over the desktop. A recording runs in its page, so a bar that
// is not idle is never closed by the host. One that still stores its take when the editor opens is let go: it
// finishes out of sight, and the next recording gets a new bar.

import { appApiOperations, wrenlowOperations } from '../../bridge/operations'
import type { HudShape, RecorderPhase } from '../../bridge/records'
import type { DesktopWindow, Point, Rectangle, Release } from '../../desktop/desktop'
import { considerEnding } from './application-life'
import { handle, listen, send } from '../bridge'
import { isRecording } from '../recording-state'
import { getDesktop, getScreen } from '../running-desktop'
import { hudOverlaySettings } from '../storage/settings-files'
import { barPlace, contains, firstBarAnchor, seenOf } from './window-place'
import { forgetWindow, getHudWindow } from './window-registry'
import { openPageWindow, overlayLook } from './windows'

/** Until the page has measured itself. */
const FIRST_SHAPE: HudShape = { width: 720, height: 96, anchor: { x: 360, y: 88 }, outline: [] }
const SHOW_AFTER_LOAD_MS = 1800
const SHOW_AFTER_PAINT_MS = 500
/** Moves reported this soon after the host placed the window are the host's own. */
const OWN_MOVE_MS = 300

/** The engine announces a page that films the screen in a panel of its own, right over the bar and in its own time. */
const RAISE_AFTER_MS = [500, 2000]

interface Bar {
  window: DesktopWindow
  phase: RecorderPhase
  shape: HudShape
  /** Its page has something to show, or has had its time for that. */
  ready: boolean
  /** Whoever works without a pointer has its buttons, until another window is in front or a take runs. */
  hasKeyboard: boolean
  /** Hidden while the editor is open, ready to come back. */
  putAway: boolean
  /** No longer the application's bar: it only finishes storing its take. */
  letGo: boolean
  placedAtMs: number
}

const bars = new Map<DesktopWindow, Bar>()
const phaseListeners = new Set<() => void>()
const placeListeners = new Set<() => void>()
let recover: (crash: { reason: string; wasRecording: boolean }) => Promise<void> = async () => {}

/** What is left to do for the user when the page of a bar has crashed. */
export function onBarCrash(goOn: typeof recover): void {
  recover = goOn
}

let endWithBar: () => void = () => {}
/** What ends when the user turns away from a bar that does not record. */
export function onBarLeft(end: () => void): void {
  endWithBar = end
}
export const tellBarLeft = () => endWithBar()

/** The screen point of the bar's anchor, where the user left it. */
let rememberedAnchor: Point | null = null
let passthroughRequested = true
let sourceSelectionActive = false

export const isLetGoBar = (window: DesktopWindow) => bars.get(window)?.letGo ?? false

function tellPhaseListeners(): void {
  for (const listener of [...phaseListeners]) listener()
}

/** Called whenever a bar begins or ends something. */
export const onRecorderPhase = (listener: () => void) => void phaseListeners.add(listener)

/** Whether a take is being made or stored, its countdown included. */
export const hasUnstoredTake = () => [...bars.values()].some(({ phase }) => phase !== 'idle')

/** Something the user sees, or a take that is not stored yet. */
export function isBarInUse(): boolean {
  return [...bars.values()].some((bar) => bar.phase !== 'idle' || !bar.putAway)
}

export function getRecorderPhase(window: DesktopWindow | null): RecorderPhase {
  return (window && bars.get(window)?.phase) ?? 'idle'
}

function place(bar: Bar): void {
  const { window, shape } = bar
  const displays = getScreen()
  const display = rememberedAnchor
    ? displays.matching({ ...rememberedAnchor, width: 1, height: 1 })
    : displays.primary()
  const anchor = rememberedAnchor ?? firstBarAnchor(display.workArea)
  const next = barPlace(shape, anchor, display.workArea)
  const { x, y } = window.bounds()
  // One that only changes its outline may be in the user's hand.
  if (next.x !== x || next.y !== y) bar.placedAtMs = performance.now()
  window.setBounds(next)
  window.setOutline(shape.outline.length > 0 ? shape.outline : null)
  for (const listener of [...placeListeners]) listener()
}

/** What is seen of the bar, on the screen; null while it is not shown. */
export function barOnScreen(): Rectangle | null {
  const window = getHudWindow()
  const bar = window && bars.get(window)
  if (!bar || bar.putAway) return null
  const { x, y } = bar.window.bounds()
  const seen = seenOf(bar.shape)
  return { ...seen, x: x + seen.x, y: y + seen.y }
}

/** Called whenever the bar's window gets a new place or shape. */
export function onBarPlaced(listener: () => void): Release {
  placeListeners.add(listener)
  return () => { placeListeners.delete(listener) }
}

function rememberMove(bar: Bar): void {
  if (performance.now() - bar.placedAtMs < OWN_MOVE_MS) return
  const { x, y } = bar.window.bounds()
  rememberedAnchor = { x: x + bar.shape.anchor.x, y: y + bar.shape.anchor.y }
}

/** The page ignores the mouse only where the system can let it through, and never while it must be reachable. */
function applyIgnoreMouse(bar: Bar): void {
  if (!getDesktop().abilities.mousePassThrough) return
  bar.window.setIgnoreMouse(passthroughRequested && !isRecording() && !sourceSelectionActive)
}

function raiseIfShown({ window }: Bar): void {
  if (!window.isGone() && window.isVisible()) window.raise()
}

function showFirst(bar: Bar): void {
  if (bar.ready || bar.window.isGone()) return
  bar.ready = true
  if (bar.putAway) return
  bar.window.show()
  bar.window.raise()
  if (bar.hasKeyboard) takeKeyboard(bar)
}

/** A quick page speaks before whoever opened its window has it. */
function barOf(page: DesktopWindow): Bar | null {
  return bars.get(page) ?? (page.url.includes('windowType=hud-overlay') && !page.isGone() ? watchBar(page) : null)
}

function watchBar(window: DesktopWindow): Bar {
  const bar: Bar = {
    window, phase: 'idle', shape: FIRST_SHAPE, ready: false, hasKeyboard: false, putAway: false, letGo: false, placedAtMs: performance.now(),
  }
  bars.set(window, bar)
  applyIgnoreMouse(bar)
  window.guardClose(() => bar.phase === 'idle')
  window.on('ready-to-show', () => setTimeout(() => showFirst(bar), SHOW_AFTER_PAINT_MS))
  window.whenLoaded().then(() => setTimeout(() => showFirst(bar), SHOW_AFTER_LOAD_MS), () => {})
  window.on('moved', () => rememberMove(bar))
  // The bar's own file dialog gives the keyboard back to it.
  window.on('blur', () => getDesktop().dialogs.areFilesAskedFor() || leaveKeyboard(bar))
  const stopListening = getScreen().onChange((change) => {
    const inside = (point: Point) => getScreen().all().some(({ workArea }) => contains(workArea, point))
    if (rememberedAnchor && (change === 'removed' || !inside(rememberedAnchor))) rememberedAnchor = null
    if (!bar.putAway) place(bar)
  })
  const gone = () => {
    stopListening()
    bars.delete(window)
    tellPhaseListeners()
    considerEnding()
  }
  window.on('closed', gone)
  window.on('crashed', (reason) => {
    const wasRecording = bar.phase !== 'idle'
    bar.phase = 'idle'
    // One that only stored its take must not end the recording of the bar after it; nobody misses a hidden one.
    const isAnotherRecording = [...bars.values()].some(({ phase }) => phase !== 'idle' && phase !== 'finishing')
    if (!isAnotherRecording && (wasRecording || !bar.putAway)) void recover({ reason, wasRecording })
    window.destroy()
  })
  return bar
}

async function createHudWindow(): Promise<DesktopWindow> {
  const { hiddenFromCapture } = await hudOverlaySettings.read()
  const { workArea } = getScreen().primary()
  const window = await openPageWindow(
    'hud-overlay',
    {
      bounds: barPlace(FIRST_SHAPE, rememberedAnchor ?? firstBarAnchor(workArea), workArea),
      ...overlayLook,
      inTaskbar: false,
      focusable: false,
      // Wherever the user goes on, Stop is in sight.
      onAllWorkspaces: true,
    },
    (opened) => {
      const bar = barOf(opened)
      if (bar && bar.shape !== FIRST_SHAPE) place(bar)
    },
  )
  if (getDesktop().abilities.hideFromCapture) window.setHiddenFromCapture(hiddenFromCapture !== false)
  return window
}

/** Shows the bar, wherever it is hidden; makes one when there is none. */
export async function showHudWindow(): Promise<DesktopWindow> {
  const bar = bars.get(getHudWindow()!)
  if (!bar) return createHudWindow()
  bar.putAway = false
  const { window } = bar
  if (window.isMinimized()) window.restore()
  if (!bar.ready) {
    // Its page has not said yet that it is ready; it will be shown then.
    return window
  }
  window.show()
  place(bar)
  window.raise()
  return window
}

/** For whoever has come to the bar by key. */
export function giveBarKeyboard(): void {
  const bar = bars.get(getHudWindow()!)
  if (!bar) return
  bar.hasKeyboard = true
  if (bar.ready) takeKeyboard(bar)
}

function takeKeyboard({ window }: Bar): void {
  window.setFocusable(true)
  window.focus()
}

function leaveKeyboard(bar: Bar): void {
  if (!bar.hasKeyboard) return
  bar.hasKeyboard = false
  bar.window.setFocusable(false)
}

/** Takes the bar from the screen for the editor or Home. A recording that still runs keeps it there. */
export function putHudAway(): void {
  const bar = bars.get(getHudWindow()!)
  if (!bar) return
  if (bar.phase === 'finishing') {
    bar.letGo = true
    forgetWindow('hud-overlay', bar.window)
    bar.window.hide()
  } else if (bar.phase === 'idle') {
    bar.putAway = true
    bar.window.hide()
  }
}

/** For a new recording: a bar that still stores the last take finishes out of sight. */
export function letFinishingHudGo(): void {
  if (getRecorderPhase(getHudWindow()) === 'finishing') putHudAway()
}

/** Closes the bar unless a recording needs it. Answers whether it went from the screen. */
export function closeHud(window: DesktopWindow): boolean {
  const bar = bars.get(window)
  if (!bar) return false
  if (bar.phase === 'idle') {
    tellBarLeft()
    window.destroy()
    return true
  }
  if (bar.phase !== 'finishing') return false
  letFinishingHudGo()
  return true
}

export function letMouseThroughBar(through: boolean): void {
  passthroughRequested = through
  for (const bar of bars.values()) applyIgnoreMouse(bar)
}

/**
 * Ends every recording and waits until the takes are stored. A bar whose page does not react is given up after the
 * limit, so that the application can still be ended.
 */
export async function finishRecordings(): Promise<void> {
  const asked = new Set<Bar>()
  for (;;) {
    const busy = [...bars.values()].filter((bar) => bar.phase !== 'idle')
    if (busy.length === 0) return
    for (const bar of busy) {
      // Also one that starts or finishes: it may be waiting for the user, who has left.
      if (!asked.has(bar)) send(bar.window, appApiOperations.onStopRecordingFromTray)
      asked.add(bar)
    }
    const limitMs = busy.some((bar) => bar.phase === 'finishing') ? 10 * 60_000 : 30_000
    if (!(await nextPhase(limitMs))) {
      console.warn('[hud-window] A recording did not end:', busy.map((bar) => bar.phase))
      return
    }
  }
}

/** Resolves at the next change of any bar's phase; false when none comes in time. */
function nextPhase(limitMs: number): Promise<boolean> {
  return new Promise((done) => {
    const settle = (changed: boolean) => {
      clearTimeout(limit)
      phaseListeners.delete(listener)
      done(changed)
    }
    const listener = () => settle(true)
    const limit = setTimeout(() => settle(false), limitMs)
    phaseListeners.add(listener)
  })
}

function setPhase(bar: Bar, phase: RecorderPhase): void {
  bar.phase = phase
  if (phase === 'idle' && bar.letGo) bar.window.destroy()
  tellPhaseListeners()
  considerEnding()
}

/** Every message of a bar acts on the bar that sent it. */
export function registerHudIpc(): void {
  const fromBar = (act: (bar: Bar) => void) => (page: DesktopWindow) => {
    const bar = barOf(page)
    if (bar) act(bar)
  }

  listen(appApiOperations.hudOverlayRendererReady, fromBar(showFirst))
  listen(appApiOperations.hudOverlayHide, fromBar(({ window }) => {
    // The way back.
    window.setInTaskbar(!getDesktop().system.hasTray())
    window.minimize()
  }))
  listen(appApiOperations.hudOverlayClose, fromBar((bar) => {
    // The last step of a recording; a bar that records cannot be closed by a stray click.
    if (bar.phase !== 'idle' && bar.phase !== 'finishing') return
    console.log('[main] Closing HUD window via hud-overlay-close')
    if (bar.phase === 'idle') tellBarLeft()
    bar.window.destroy()
  }))
  listen(appApiOperations.hudOverlaySetShape, (page, shape) => {
    const bar = barOf(page)
    if (!bar || !(shape.width > 0 && shape.height > 0)) return
    bar.shape = shape
    place(bar)
  })
  listen(appApiOperations.hudOverlaySetRecorderPhase, (page, phase) => {
    const bar = barOf(page)
    if (!bar || bar.phase === phase) return
    setPhase(bar, phase)
    // What is typed now belongs to what is filmed.
    if (phase === 'recording') leaveKeyboard(bar)
    if (phase === 'recording') for (const delayMs of RAISE_AFTER_MS) setTimeout(() => raiseIfShown(bar), delayMs)
  })
  listen(appApiOperations.hudOverlaySetIgnoreMouse, (page, ignore) => {
    passthroughRequested = ignore === true
    fromBar(applyIgnoreMouse)(page)
  })
  listen(appApiOperations.hudOverlaySetSourceSelectionActive, (page, active) => {
    sourceSelectionActive = active === true
    fromBar(applyIgnoreMouse)(page)
  })
  listen(wrenlowOperations.setHudFocusable, (page, focusable) => {
    const bar = barOf(page)
    if (!bar) return
    if (focusable === true) takeKeyboard(bar)
    // A menu that closes leaves the buttons to whoever works by key.
    else if (!bar.hasKeyboard) bar.window.setFocusable(false)
  })

  handle(appApiOperations.getHudOverlayCaptureProtection, async () => ({
    success: true,
    enabled: (await hudOverlaySettings.read()).hiddenFromCapture !== false,
  }))
  handle(appApiOperations.setHudOverlayCaptureProtection, async (page, enabled) => {
    await hudOverlaySettings.change(() => ({ hiddenFromCapture: enabled === true })).catch(() => {})
    if (getDesktop().abilities.hideFromCapture) fromBar(({ window }) => window.setHiddenFromCapture(enabled === true))(page)
    return { success: true, enabled: enabled === true }
  })
  handle(appApiOperations.getHudOverlayMousePassthroughSupported, () => ({
    success: true,
    supported: getDesktop().abilities.mousePassThrough,
  }))
}
