// Opens the application's windows; all show the same page bundle, each as its own kind.

import type { DesktopWindow, WindowOptions } from '../../desktop/desktop'
import { considerEnding, whileSwitching } from './application-life'
import { APP_ICON } from '../storage/folders'
import { pageAddress } from './page-address'
import { getDesktop, getScreen } from '../running-desktop'
import { windowBackground } from './theme'
import {
  getCountdownWindow, getEditorWindow, getHomeWindow, getHudWindow, keepWindow, type WindowKind,
} from './window-registry'
import { centred, homeSize } from './window-place'

const SELECTOR_SHOW_DELAY_MS = 100

/** Of a window that stands over the others and shows only what its page paints. */
export const overlayLook = { frame: false, transparent: true, background: '#00000000', resizable: false, alwaysOnTop: true } as const

const opening = new Map<WindowKind, Promise<DesktopWindow>>()

/** Opens the one window of a kind. Who asks while it is being opened gets the same one. */
export function openPageWindow(
  kind: WindowKind,
  options: Omit<WindowOptions, 'url' | 'title'> & { title?: string },
  prepare?: (window: DesktopWindow) => void,
): Promise<DesktopWindow> {
  const underWay = opening.get(kind)
  if (underWay) return underWay
  const opened = whileSwitching(async () => {
    const window = await getDesktop().openWindow({ url: pageAddress(kind), title: 'Tavrix', ...options })
    keepWindow(kind, window)
    window.on('closed', considerEnding)
    loadOnceMore(kind, window)
    prepare?.(window)
    return window
  }).finally(() => opening.delete(kind))
  opening.set(kind, opened)
  return opened
}

/** A second failure so soon after the first is no accident. */
const FAILURES_APART_MS = 60_000

/** A page that fails to load, or whose process dies, is loaded once more; then the user is told. */
function loadOnceMore(kind: WindowKind, window: DesktopWindow): void {
  let failedAtMs = -Infinity
  const tryAgain = (reason: string) => {
    console.warn(`[${kind}-window] The page failed:`, { reason, url: window.url })
    const isRepeated = performance.now() - failedAtMs < FAILURES_APART_MS
    failedAtMs = performance.now()
    if (!isRepeated) {
      window.reload()
      return
    }
    void getDesktop().dialogs.message({
      kind: 'error',
      title: 'Tavrix',
      message: 'Tavrix could not load this window.',
      detail: `Open it again. If that does not help, restart Tavrix.\n\n${reason}`,
      buttons: ['Close'],
    }).then(() => window.destroy())
  }
  window.on('load-failed', tryAgain)
  if (kind === 'home' || kind === 'editor') window.on('crashed', tryAgain)
}

/** Runs once, as soon as there is something to see. */
export function whenPainted(window: DesktopWindow, show: () => void): void {
  let done = false
  const once = () => {
    if (done || window.isGone()) return
    done = true
    show()
  }
  window.on('ready-to-show', once)
  window.whenLoaded().then(once, () => {})
}

/** Brings a window before the user's eyes, wherever it went. */
export function revealWindow(window: DesktopWindow | null): void {
  if (!window || window.isGone()) return
  if (window.isMinimized()) window.restore()
  if (!window.isVisible()) window.show()
  window.raise()
  window.focus()
}

export async function openHomeWindow(): Promise<DesktopWindow> {
  const home = getHomeWindow()
  if (home) {
    revealWindow(home)
    return home
  }
  const { workArea } = getScreen().primary()
  return openPageWindow(
    'home',
    { bounds: homeSize(workArea), minimumSize: { width: 720, height: 480 }, background: windowBackground(), icon: APP_ICON },
    (window) => whenPainted(window, () => window.show()),
  )
}

export function createSourceSelectorWindow(): Promise<DesktopWindow> {
  const size = { width: 620, height: 420 }
  return openPageWindow(
    'source-selector',
    {
      bounds: centred(size, getScreen().primary().workArea),
      minimumSize: { width: 620, height: 350 },
      maximumSize: { width: 620, height: 500 },
      ...overlayLook,
      icon: APP_ICON,
    },
    (window) => {
      window.whenLoaded().then(() => setTimeout(() => {
        if (!window.isGone()) window.show()
      }, SELECTOR_SHOW_DELAY_MS), () => {})
    },
  )
}

export function createCountdownWindow(): Promise<DesktopWindow> {
  return openPageWindow(
    'countdown',
    {
      bounds: centred({ width: 200, height: 200 }, getScreen().primary().workArea),
      ...overlayLook,
      inTaskbar: false,
      onAllWorkspaces: true,
    },
    (window) => void window.whenLoaded().then(() => window.show(), () => {}),
  )
}

export function closeCountdownWindow(): void {
  getCountdownWindow()?.destroy()
}

/** The window that a dialog belongs to. */
export function getDialogParentWindow(): DesktopWindow | null {
  return getDesktop().focusedWindow() ?? getEditorWindow() ?? getHudWindow()
}

