// The one window of each kind, for everything in the host that has to reach one.

import type { DesktopWindow } from '../../desktop/desktop'
import type { Event, Signal } from '../../bridge/operation'
import { send } from '../bridge'
import { getDesktop } from '../running-desktop'

export type WindowKind = 'home' | 'editor' | 'hud-overlay' | 'source-selector' | 'countdown' | 'update-toast'

const held = new Map<WindowKind, DesktopWindow>()

/** Keeps a window as the one of its kind until it closes or another takes its place. */
export function keepWindow(kind: WindowKind, window: DesktopWindow): void {
  held.set(kind, window)
  window.on('closed', () => forgetWindow(kind, window))
}

/** Only while the entry still refers to this window. */
export function forgetWindow(kind: WindowKind, window: DesktopWindow): void {
  if (held.get(kind) === window) held.delete(kind)
}

function getWindow(kind: WindowKind): DesktopWindow | null {
  const window = held.get(kind)
  return window && !window.isGone() ? window : null
}

export const getHomeWindow = () => getWindow('home')
export const getEditorWindow = () => getWindow('editor')
/** The recording bar. One that only finishes storing its take is no longer held. */
export const getHudWindow = () => getWindow('hud-overlay')
export const getSourceSelectorWindow = () => getWindow('source-selector')
export const getCountdownWindow = () => getWindow('countdown')
export const getUpdateToastWindow = () => getWindow('update-toast')

/** Sends an event to every open window. */
export function broadcast<Value>(operation: Event<Value>, value: Value): void
export function broadcast(operation: Signal): void
export function broadcast(operation: Event | Signal, value?: unknown): void {
  for (const window of getDesktop().windows()) {
    if (operation.form === 'signal') send(window, operation)
    else send(window, operation, value)
  }
}
