// The source that the user picked, and where it lies on the desktop.

import type { CaptureSource, SuccessResult } from '../../bridge/records'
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

/** The display that a source names, the primary one where it names none; null for one that is no longer there. */
export function displayOfSource(source: Pick<CaptureSource, 'display_id'> | null): Display | null {
  const displays = getScreen()
  if (!source?.display_id) return displays.primary()
  return displays.all().find((display) => display.id === String(source.display_id)) ?? null
}

export type CaptureTarget =
  | { kind: 'window'; windowHandle: number }
  | { kind: 'missing'; what: 'window' | 'screen' }
  | { kind: 'display'; displayId: number; bounds: Rectangle; physicalBounds: Rectangle }

/** Another one in its place might show what nobody is to see. */
export const refuseMissing = (what: 'window' | 'screen'): SuccessResult => ({
  success: false, message: `Selected ${what} is no longer available. Please choose the ${what} again.`, isFinal: true, chooseAgain: true,
})

export function captureTarget(source: CaptureSource): CaptureTarget {
  if (source.sourceType === 'window' || isWindowSource(source)) {
    const windowHandle = windowNumber(source)
    return windowHandle ? { kind: 'window', windowHandle } : { kind: 'missing', what: 'window' }
  }
  const display = displayOfSource(source)
  return display
    ? { kind: 'display', displayId: numericDisplayId(source), bounds: display.bounds, physicalBounds: display.physicalBounds }
    : { kind: 'missing', what: 'screen' }
}

/** macOS and Windows number their displays. */
export function numericDisplayId(source: Pick<CaptureSource, 'display_id'>): number {
  const id = Number(source.display_id)
  return Number.isFinite(id) && id > 0 ? id : Number(getScreen().primary().id)
}
