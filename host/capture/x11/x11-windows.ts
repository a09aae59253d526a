// The windows that a user sees as windows.

import { eventsOf, type XDisplay } from '../../../desktop/x11/x-display'
import { pngDataUrl } from '../../../desktop/x11/system/png'
import { hostDisplay } from './host-display'

export interface X11Window {
  id: number
  title: string
}

const ICON_SIZE = 64

/** As the window manager lists them, newest last; panels and the desktop itself are left out. */
export async function listX11Windows(display: XDisplay): Promise<X11Window[]> {
  const managed = await display.numbers(display.root, '_NET_CLIENT_LIST')
  const ids = managed.length > 0 ? managed : await topLevelWindows(display)
  const [dock, desktop] = [display.atom('_NET_WM_WINDOW_TYPE_DOCK'), display.atom('_NET_WM_WINDOW_TYPE_DESKTOP')]
  const windows = await Promise.all(ids.map(async (id) => {
    const [types, title] = await Promise.all([display.numbers(id, '_NET_WM_WINDOW_TYPE'), readTitle(display, id)])
    return title === null || types.includes(dock) || types.includes(desktop) ? null : { id, title }
  }))
  return windows.filter((window) => window !== null)
}

/** Without a window manager nobody keeps a list. */
async function topLevelWindows(display: XDisplay): Promise<number[]> {
  const { children } = await display.ask<{ children: number[] }>('QueryTree', display.root)
  const shown = await Promise.all(children.map((id) =>
    display.ask<{ mapState: number; overrideRedirect: number }>('GetWindowAttributes', id)
      .then(({ mapState, overrideRedirect }) => mapState === 2 && !overrideRedirect, () => false)))
  return children.filter((_, index) => shown[index])
}

/** Null when the window has closed in the meantime. */
async function readTitle(display: XDisplay, window: number): Promise<string | null> {
  const title = (await display.property(window, '_NET_WM_NAME'))?.toString('utf8')
  return title || ((await display.property(window, 'WM_NAME'))?.toString('latin1') ?? null)
}

export async function findWindowByTitle(display: XDisplay, title: string): Promise<number | null> {
  if (!title) return null
  return (await listX11Windows(display)).find((window) => window.title === title)?.id ?? null
}

/** Settles once the window is watched; rejects when there is none any more. */
export async function watchForClosing(window: number, closed: () => void): Promise<void> {
  const display = await hostDisplay()
  const release = display.watch(window, eventsOf.window, ({ name }) => {
    if (name !== 'DestroyNotify') return
    release()
    closed()
  })
  await display.geometry(window)
}

/** The smallest icon that is large enough, else the largest. */
export async function readWindowIcon(display: XDisplay, window: number): Promise<string | null> {
  const data = await display.property(window, '_NET_WM_ICON')
  const icons: { width: number; height: number; pixels: Buffer }[] = []
  for (let offset = 0; data && offset + 8 <= data.length;) {
    const [width, height] = [data.readUInt32LE(offset), data.readUInt32LE(offset + 4)]
    const end = offset + 8 + width * height * 4
    if (width === 0 || height === 0 || end > data.length) break
    icons.push({ width, height, pixels: data.subarray(offset + 8, end) })
    offset = end
  }
  icons.sort((one, other) => one.width - other.width)
  const icon = icons.find(({ width }) => width >= ICON_SIZE) ?? icons.at(-1)
  return icon ? pngDataUrl(icon.pixels, icon.width, icon.height, true) : null
}
