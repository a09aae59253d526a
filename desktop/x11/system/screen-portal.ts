import { Variant } from 'dbus-next'
import type { ShareScreenOptions, SharedScreen } from '../../desktop'
import { askPortal, parentName, portalNumber, portalTarget } from './desktop-portal'
import { SessionBus } from './session-bus'

const PORTAL = portalTarget('ScreenCast')
/** The first one that asks starts it. */
const PORTAL_START_MS = 10_000
const [screens, windows] = [1, 2]
const [inPicture, beside] = [2, 4]

const LAID_OUT_IN_PIXELS = 2

/**
 * At GNOME's whole scales the pointer's place over a Wayland program's window counts in points, and the window's picture in
 * pixels. Where screens have different scales, the largest one is taken: the portal does not say where the window is.
 */
async function pointerScaleOfWindows(bus: SessionBus): Promise<number> {
  const target = { service: 'org.gnome.Mutter.DisplayConfig', path: '/org/gnome/Mutter/DisplayConfig', interface: 'org.gnome.Mutter.DisplayConfig' }
  const [, , monitors, properties] = await bus.call(target, 'GetCurrentState').catch(() => []) as [number, unknown, [number, number, number][], Record<string, Variant>]
  return properties?.['layout-mode']?.value === LAID_OUT_IN_PIXELS ? Math.max(...monitors.map(([, , scale]) => scale)) : 1
}

/** Lets the user choose a screen or window in the desktop's own dialog. Null when dismissed. */
export async function shareScreen({ parent, signal }: ShareScreenOptions): Promise<SharedScreen | null> {
  // The stream lives as long as the connection that has asked for it.
  const bus = new SessionBus()
  try {
    const cursorModes = await portalNumber(bus, PORTAL, 'AvailableCursorModes', PORTAL_START_MS)
    if (cursorModes === null) throw new Error('This desktop offers no screen to record.')
    const pointerIsBeside = (cursorModes & beside) !== 0
    const text = (value: string) => new Variant('s', value)
    const number = (value: number) => new Variant('u', value)
    const ask = (member: string, signature: string, body: unknown[], options: Record<string, Variant>) =>
      askPortal(bus, PORTAL, { member, signature, body, options, signal })

    const session = (await ask('CreateSession', '', [], { session_handle_token: text('take') }))?.session_handle as string | undefined
    const isReady = session && await ask('SelectSources', 'o', [session], {
      types: number(screens | windows), cursor_mode: number(pointerIsBeside ? beside : inPicture),
    })
    if (!isReady && !signal.aborted) throw new Error('This desktop refused to show its screens.')
    const chosen = isReady && await ask('Start', 'os', [session, parentName(parent?.systemId)], {})
    if (!chosen) {
      bus.close()
      return null
    }
    const [[stream, told]] = chosen.streams as [[number, Record<string, Variant>]]
    const pointerScale = told.source_type?.value === windows ? await pointerScaleOfWindows(bus) : 1
    return {
      stream,
      pointerIsBeside,
      pointerScale,
      onEnded: (listener) => void bus.onSignal({ interface: 'org.freedesktop.portal.Session', path: session }, 'Closed', listener),
      release: () => bus.close(),
    }
  } catch (error) {
    bus.close()
    throw error
  }
}
