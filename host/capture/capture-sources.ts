// The screens and windows that can be recorded, with small pictures of them.

import type { CaptureSource, CaptureSourceQuery } from '../../bridge/records'
import type { Display } from '../../desktop/desktop'
import { XDisplay } from '../../desktop/x11/x-display'
import { DEV_SERVER_MODE } from '../storage/folders'
import { getDesktop, getScreen } from '../running-desktop'
import { macWindowList } from './mac-window-list'
import { screenThumbnail, windowThumbnail } from './x11/x11-thumbnail'
import { windowArea } from './x11/x11-pointer'
import { listX11Windows, readWindowIcon } from './x11/x11-windows'

const CACHE_MS = 1200
const DEFAULT_THUMBNAIL = { width: 320, height: 180 }

/**
 * Holds the latest query only; another key replaces it. The promise is kept rather than its
 * result, so that callers who come while the listing runs can join it.
 */
let cached: { key: string; until: number; list: Promise<CaptureSource[]> } | null = null

/** Several pages that ask at once share one look at the desktop. */
export function getSources(query: CaptureSourceQuery = {}): Promise<CaptureSource[]> {
  // The default parameter covers undefined only; a null query is caught here.
  const { types, thumbnailSize, fetchWindowIcons } = query ?? {}
  // Fields left undefined vanish from the JSON, so no query and an empty one share a key. The
  // order of `types` counts: the same kinds the other way round are listed anew.
  const key = JSON.stringify({ types, thumbnailSize, fetchWindowIcons })
  if (cached?.key !== key || Date.now() >= cached.until) {
    const list = listSources({ types, thumbnailSize, fetchWindowIcons })
    // While the listing runs the entry cannot expire. A listing that takes 3000 ms is shared for
    // those and for 1200 ms more.
    const entry = { key, until: Infinity, list }
    cached = entry
    // Sets the time on its own entry, not on `cached`, which may belong to a later query by now.
    void list.then(() => { entry.until = Date.now() + CACHE_MS })
  }
  return cached.list
}

async function listSources({ types, thumbnailSize = DEFAULT_THUMBNAIL, fetchWindowIcons }: CaptureSourceQuery): Promise<CaptureSource[]> {
  // Without an array of types both kinds are listed; an empty array lists neither.
  const wanted = (kind: 'screen' | 'window') => !Array.isArray(types) || types.includes(kind)
  // A connection of its own: the server ends the keeping of window contents when it closes.
  const display = process.platform === 'linux' ? await XDisplay.open().catch(() => null) : null
  // Makes a handler that turns a failed listing into an empty one, so that broken windows do not
  // take the screens with them.
  const logged = (what: string) => (error: unknown) => {
    console.error(`Failed to list ${what}:`, error)
    return []
  }
  try {
    const screens = wanted('screen') ? await listScreens(display, thumbnailSize).catch(logged('screens')) : []
    if (!wanted('window')) return screens
    const windows = display
      ? await listWindows(display, thumbnailSize, fetchWindowIcons === true).catch(logged('windows'))
      : await listMacWindows(fetchWindowIcons === true).catch(logged('windows'))
    return [...screens, ...windows]
  } finally {
    display?.close()
  }
}

/** Screens as the user counts them: from the left, then from the top. */
function sortedDisplays(displays: Display[]): Display[] {
  // Sorts a copy, because sort changes the array it is given. The id decides only between displays
  // at the same corner, and by number: 9 comes before 10.
  return [...displays].sort((one, other) =>
    one.bounds.x - other.bounds.x || one.bounds.y - other.bounds.y || one.id.localeCompare(other.id, 'en', { numeric: true }))
}

export function screenSourceId(display: Display): string {
  if (process.platform === 'linux') return getDesktop().abilities.asksWhatToRecord ? 'screen:linux-portal' : `screen:${display.id}:0`
  return `screen:fallback:${display.id}`
}

async function listScreens(display: XDisplay | null, largest: { width: number; height: number }): Promise<CaptureSource[]> {
  const displays = sortedDisplays(getScreen().all())
  // The number in the name is the place in the sorted list: with the primary display on the right
  // of another, the names are "Screen 1" and "Screen 2 (Primary)". Promise.all keeps this order
  // whichever thumbnail is ready first.
  return Promise.all(displays.map(async (screen, index): Promise<CaptureSource> => {
    const name = `Screen ${index + 1}${screen.primary && displays.length > 1 ? ' (Primary)' : ''}`
    return {
      id: screenSourceId(screen),
      name,
      originalName: screen.name || name,
      display_id: screen.id,
      thumbnail: display && await screenThumbnail(display, screen.physicalBounds, largest).catch(() => null),
      appIcon: null,
      sourceType: 'screen',
      ...(screen.primary && { isPrimary: true }),
    }
  }))
}

async function listWindows(
  display: XDisplay, largest: { width: number; height: number }, withIcons: boolean,
): Promise<CaptureSource[]> {
  const own = new Set(DEV_SERVER_MODE ? [] : getDesktop().windows().map((window) => window.systemId))
  const windows = (await listX11Windows(display)).filter(({ id }) => !own.has(id))
  // The id carries the X11 window number where windowNumber in captured-source.ts looks for it. A
  // thumbnail or icon that fails becomes null, as a rejection would lose the whole list.
  return Promise.all(windows.map(async ({ id, title }): Promise<CaptureSource> => ({
    id: `window:${id}:0`,
    name: title,
    originalName: title,
    // Here the application's name stands behind the title, and pages look for it in front.
    windowTitle: title,
    display_id: await displayOfWindow(display, id),
    thumbnail: await windowThumbnail(display, id, largest).catch(() => null),
    appIcon: withIcons ? await readWindowIcon(display, id).catch(() => null) : null,
    sourceType: 'window',
  })))
}

async function displayOfWindow(display: XDisplay, window: number): Promise<string> {
  const area = await windowArea(display, window).catch(() => null)
  if (!area) return ''
  // The area is divided by the primary display's scale factor before the lookup: at factor 2, a
  // window at x 2400 that is 1600 wide is looked for at 1200 with a width of 800.
  const { scaleFactor } = getScreen().primary()
  return getScreen().matching({
    x: area.x / scaleFactor, y: area.y / scaleFactor, width: area.width / scaleFactor, height: area.height / scaleFactor,
  }).id
}

/**
 * Case and spacing do not count when names are compared: "  My  App " becomes "my app".
 */
const normalizedName = (name: unknown) => typeof name === 'string' ? name.trim().replace(/\s+/g, ' ').toLowerCase() : ''

async function listMacWindows(withIcons: boolean): Promise<CaptureSource[]> {
  return (await macWindowList()).filter(({ appName }) => DEV_SERVER_MODE || normalizedName(appName) !== 'tavrix').map((window) => ({
    id: window.id,
    name: window.name,
    originalName: window.name,
    display_id: window.display_id ?? '',
    thumbnail: null,
    appIcon: withIcons ? window.appIcon ?? null : null,
    appName: window.appName,
    windowTitle: window.windowTitle,
    sourceType: 'window',
  }))
}
