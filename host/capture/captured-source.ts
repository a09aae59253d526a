// The source that the user picked, and where it lies on the desktop.

import type { CaptureSource } from '../../bridge/records'
import type { Display, Rectangle } from '../../desktop/desktop'
import { getScreen } from '../running-desktop'

let selected: CaptureSource | null = null

export const selectedSource = () => selected
export const getSelectedSourceId = () => selected?.id ?? null

export function keepSelectedSource(source: CaptureSource): void {
  selected = source
}

export const isWindowSource = (source: Pick<CaptureSource, 'id'> | null) => source?.id?.startsWith('window:') ?? false

/** The window's number in the window system; null when the id carries none. */
export function windowNumber(source: Pick<CaptureSource, 'id'>): number | null {
  const digits = /^window:(\d+)/.exec(source.id ?? '')
  return digits ? Number(digits[1]) : null
}

export function windowTitle(source: Pick<CaptureSource, 'windowTitle' | 'name'>): string {
  const title = typeof source.windowTitle === 'string' ? source.windowTitle : source.name
  return typeof title === 'string' ? title.trim() : ''
}

/** The display that a screen source names, else the primary one. */
export function displayOfSource(source: Pick<CaptureSource, 'display_id'> | null): Display {
  const displays = getScreen()
  return displays.all().find((display) => display.id === String(source?.display_id)) ?? displays.primary()
}

export type CaptureTarget =
  | { kind: 'window'; windowHandle: number }
  | { kind: 'invalid-window' }
  | { kind: 'display'; displayId: number; bounds: Rectangle }

export function captureTarget(source: CaptureSource): CaptureTarget {
  if (source.sourceType === 'window' || isWindowSource(source)) {
    const windowHandle = windowNumber(source)
    return windowHandle ? { kind: 'window', windowHandle } : { kind: 'invalid-window' }
  }
  return { kind: 'display', displayId: numericDisplayId(source), bounds: displayOfSource(source).bounds }
}

/** macOS and Windows number their displays. */
export function numericDisplayId(source: Pick<CaptureSource, 'display_id'>): number {
  const id = Number(source.display_id)
  return Number.isFinite(id) && id > 0 ? id : Number(getScreen().primary().id)
}

/**
 * The one place where logical pixels become physical ones. The scale is the whole desktop's on X11, the display's own
 * on Windows; macOS reckons in points throughout.
 */
export function physicalBounds({ bounds, scaleFactor }: Pick<Display, 'bounds' | 'scaleFactor'>, platform = process.platform): Rectangle {
  const scale = platform === 'darwin' ? 1 : scaleFactor
  return {
    x: Math.round(bounds.x * scale),
    y: Math.round(bounds.y * scale),
    width: Math.round(bounds.width * scale),
    height: Math.round(bounds.height * scale),
  }
}
