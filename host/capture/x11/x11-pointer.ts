import type { CursorShape } from '../../../pages/model/cursor'
import type { XDisplay } from '../../../desktop/x11/x-display'
import type { Rectangle } from '../../../desktop/desktop'
import { placeOnScreen, popupsOf } from '../../../native/x11-capture/shown-windows'
import type { MouseButton, PointerListeners, PointerPlace, PointerWatch } from '../pointer'
import { getDesktop } from '../../running-desktop'
import { looksLikeTextCursor, type CursorPicture } from '../../../native/x11-capture/cursor-picture'
import { hostDisplay } from './host-display'

const buttons: Record<number, MouseButton> = { 1: 'left', 2: 'middle', 3: 'right' }

/** Names under which toolkits load their cursors; one with an unknown name counts as an arrow. */
const shapeNames: [RegExp, CursorShape][] = [
  [/^(xterm|text|ibeam|vertical-text)$/, 'text'],
  [/^(hand[12]?|pointer|pointing_hand|openhand-link)$/, 'pointer'],
  [/^(cross|crosshair|cross_reverse|tcross|cell)$/, 'crosshair'],
  [/^(grab|openhand|open-hand|fleur|all-scroll)$/, 'open-hand'],
  [/^(grabbing|closedhand|closed-hand|dnd-.*)$/, 'closed-hand'],
  [/^(ew-resize|col-resize|e-resize|w-resize|sb_h_double_arrow|(left|right)_side|size_hor|split_h)$/, 'resize-ew'],
  [/^(ns-resize|row-resize|n-resize|s-resize|sb_v_double_arrow|(top|bottom)_side|size_ver|split_v)$/, 'resize-ns'],
  [/^(not-allowed|no-drop|crossed_circle|forbidden|circle)$/, 'not-allowed'],
]

/** Browsers, and what is built on their engine, draw cursors of their own and name none. */
const shapeOfCursor = ({ cursorName: name, ...picture }: CursorPicture & { cursorName: string }): CursorShape =>
  name === '' && looksLikeTextCursor(picture) ? 'text' : (shapeNames.find(([names]) => names.test(name))?.[1] ?? 'arrow')

/** Watches the pointer and, when one is given, the window in relation to which it is wanted. */
export async function watchX11Pointer(window: number | null, listeners: PointerListeners): Promise<PointerWatch> {
  const display = await hostDisplay()
  const locate = () => locatePointer(display, window).catch(() => null)
  // Who presses a button of the recording bar does nothing in the film, nor does a press on what covers a filmed window.
  const locatePress = async () => {
    const [place, isElsewhere] = await Promise.all([
      locate(), isOverOwnWindow(display).then((isOurs) => isOurs || (window !== null && isBeside(display, window))).catch(() => false),
    ])
    return isElsewhere ? null : place
  }
  const stopButtons = await watchButtons(display, listeners, { locate, locatePress })
  const stopShapes = listeners.onShape ? await watchShapes(display, listeners.onShape) : () => {}
  return {
    locate,
    stop() {
      stopButtons()
      stopShapes()
    },
  }
}

async function locatePointer(display: XDisplay, window: number | null): Promise<PointerPlace> {
  // Both are sent at once and answered in one go, so they belong together.
  const pointer = display.ask<{ rootX: number; rootY: number }>('QueryPointer', display.root)
  const around = window === null ? null : windowArea(display, window).catch(() => null)
  const { rootX: x, rootY: y } = await pointer
  const area = await around
  return area ? { x, y, window: area } : { x, y }
}

/** Whether the pointer is neither over the window nor over one of its menus. */
async function isBeside(display: XDisplay, window: number): Promise<boolean> {
  const [{ child }, place] = await Promise.all([
    display.ask<{ child: number }>('QueryPointer', display.root), placeOnScreen(display, window),
  ])
  if (!place || child === place.top) return false
  return !(await popupsOf(display, window, place.top)).some(({ id }) => id === child)
}

/** Whatever the page engine shows counts, menus too. */
async function isOverOwnWindow(display: XDisplay): Promise<boolean> {
  const windows = getDesktop().windows().flatMap(({ systemId }) => systemId ?? [])
  // The bar's is one of ours around the engine's.
  const held = await Promise.all(windows.map((window) => display.ask<{ children: number[] }>('QueryTree', window).then(({ children }) => children, () => [])))
  const own = new Set([...windows, ...held.flat(), display.ownProgram].map((window) => display.programOf(window)))
  for (let window = display.root; window !== 0;) {
    if (own.has(display.programOf(window))) return true
    const { child } = await display.ask<{ child: number }>('QueryPointer', window)
    window = child
  }
  return false
}

/** In physical pixels, without frame and shadow. */
export async function windowArea(display: XDisplay, window: number): Promise<Rectangle> {
  const [{ destX, destY }, visible] = await Promise.all([
    display.ask<{ destX: number; destY: number }>('TranslateCoordinates', window, display.root, 0, 0),
    display.visibleArea(window),
  ])
  return { ...visible, x: destX + visible.x, y: destY + visible.y }
}

async function watchButtons(
  display: XDisplay, listeners: PointerListeners, { locate, locatePress }: Record<'locate' | 'locatePress', () => Promise<PointerPlace | null>>,
): Promise<() => void> {
  const input = await display.extension('xinput')
  if (!input?.xi2) {
    console.warn('[CursorTelemetry] The display does not report clicks')
    return () => {}
  }
  const select = (mask: number) => input.XISelectEvents(display.root, { deviceId: input.AllMasterDevices, mask })
  // Raw events come whatever window is clicked and whoever has grabbed the pointer.
  select(input.EventMask.RawButtonPress | input.EventMask.RawButtonRelease)
  const release = display.onEvent((event) => {
    // Higher numbers are the wheel.
    const button = buttons[event.detail as number]
    if (!button) return
    if (event.name === 'XIRawButtonPress') listeners.onPress(button, locatePress())
    else if (event.name === 'XIRawButtonRelease') listeners.onRelease(locate())
  })
  return () => {
    release()
    if (display.isOpen) select(0)
  }
}

async function watchShapes(display: XDisplay, onShape: (shape: CursorShape) => void): Promise<() => void> {
  const fixes = await display.extension('fixes')
  if (!fixes) return () => {}
  const read = async () => {
    onShape(shapeOfCursor(await display.askExtension<CursorPicture & { cursorName: string }>(fixes, 'GetCursorImageAndName')))
  }
  fixes.SelectCursorInput(display.root, fixes.CursorNotifyMask.DisplayCursor)
  const release = display.onEvent((event) => {
    if (event.name === 'CursorNotify') void read().catch(() => {})
  })
  await read().catch(() => {})
  return () => {
    release()
    if (display.isOpen) fixes.SelectCursorInput(display.root, 0)
  }
}
