import type { Rectangle } from '../../desktop/desktop'
import type { XDisplay } from '../../desktop/x11/x-display'

const VIEWABLE = 2
const INPUT_ONLY = 2
/** Some compositors keep minimised windows shown, out of sight below a window of this name. */
const GUARD = /guard window$/

/** A dialog may have dialogs of its own, and two windows may name each other. */
const LONGEST_LINE = 8

/** After these the windows of the screen may be others, or stand elsewhere. */
export const structureEvents = new Set([
  'ConfigureNotify', 'MapNotify', 'UnmapNotify', 'DestroyNotify', 'CirculateNotify', 'ReparentNotify', 'CreateNotify', 'ShapeNotify',
])

/** Its place is the part that is seen: window managers may put an unseen border around it, for the pointer to catch. */
export interface ShownWindow extends Rectangle {
  id: number
  visual: number
  /** The window manager leaves it alone, as menus, lists and tips want it. */
  isPopup: boolean
  /** Of what is seen, in the window's own picture. */
  offset: { x: number; y: number }
  /** The parts of the screen that it covers. What is cut away from a window holds an old picture. */
  outline: Rectangle[]
}

/** The windows right below the root that show something, from the lowest to the highest. */
export async function shownWindows(display: XDisplay): Promise<ShownWindow[]> {
  const { children } = await display.ask<{ children: number[] }>('QueryTree', display.root)
  const found = await Promise.all(children.map((id) => describe(display, id).catch(() => null)))
  const firstShown = found.findLastIndex((each) => each === 'guard') + 1
  return found.slice(firstShown).filter((each) => each !== null && each !== 'guard')
}

/**
 * What a window shows above itself, from the lowest to the highest: its dialogs, and the menus, lists and tips of both. `top` is where
 * the window lies below the root.
 */
export async function popupsOf(display: XDisplay, window: number, top: number): Promise<ShownWindow[]> {
  const [shown, managed] = await Promise.all([shownWindows(display), display.numbers(display.root, '_NET_CLIENT_LIST')])
  const ownerOf = new Map(await Promise.all(managed.map(async (id) => [id, await ownerNamedBy(display, id)] as const)))
  const leadsHere = (id: number | undefined, steps = LONGEST_LINE): boolean =>
    id === window || (id !== undefined && steps > 0 && leadsHere(ownerOf.get(id), steps - 1))
  const dialogs = managed.filter((id) => id !== window && leadsHere(id))
  // The window manager's frame around a dialog names no owner.
  const frames = new Set(await Promise.all(dialogs.map(async (id) => (await placeOnScreen(display, id))?.top)))
  const above = shown.slice(shown.findIndex(({ id }) => id === top) + 1)
    .filter(({ id, isPopup }) => frames.has(id) || (isPopup && display.programOf(id) === display.programOf(window)))
  if (above.length === 0) return above
  const [owners, inUse] = await Promise.all([Promise.all(above.map(({ id }) => ownerNamedBy(display, id))), windowWithKeyboard(display, managed)])
  // A program may have several windows, with menus of their own. Not every toolkit names the owner; then it is the one in use.
  const isOwn = inUse === null || leadsHere(inUse) || display.programOf(inUse) !== display.programOf(window)
  return above.filter(({ id }, index) => frames.has(id) || leadsHere(owners[index]) || (isOwn && !managed.includes(owners[index]!)))
}

/** As a dialog names the window that it belongs to, and some toolkits' menus. */
const ownerNamedBy = async (display: XDisplay, window: number): Promise<number | undefined> =>
  (await display.numbers(window, 'WM_TRANSIENT_FOR').catch(() => []))[0]

/** Window managers give it to a window before that hears of the press that opens a menu. */
async function windowWithKeyboard(display: XDisplay, managed: number[]): Promise<number | null> {
  try {
    let { focus } = await display.ask<{ focus: number }>('GetInputFocus')
    while (!managed.includes(focus)) focus = (await display.ask<{ parent: number }>('QueryTree', focus)).parent
    return focus
  } catch {
    return null
  }
}

async function describe(display: XDisplay, id: number): Promise<ShownWindow | 'guard' | null> {
  const [{ mapState, klass, visual, overrideRedirect }, { xPos, yPos, width, height, borderWidth }] = await Promise.all([
    display.ask<{ mapState: number; klass: number; visual: number; overrideRedirect: number }>('GetWindowAttributes', id), display.geometry(id),
  ])
  // Single pixels are the outer parts of our own unseen windows.
  if (mapState !== VIEWABLE || (width === 1 && height === 1)) return null
  if (klass === INPUT_ONLY) return GUARD.test(String(await display.property(id, 'WM_NAME'))) ? 'guard' : null
  const whole = { x: 0, y: 0, width: width + 2 * borderWidth, height: height + 2 * borderWidth }
  const seen = common(await seenPart(display, id) ?? whole, whole)
  const place = { ...seen, x: xPos + seen.x, y: yPos + seen.y }
  const outline = (await outlineOf(display, id))
    .map(([x, y, w, h]) => common({ x: xPos + borderWidth + x, y: yPos + borderWidth + y, width: w, height: h }, place))
  return { ...place, id, visual, isPopup: overrideRedirect !== 0, offset: { x: seen.x, y: seen.y }, outline }
}

/** The rectangles that make up a window's outline, seen from its inner corner. The outline's next change is reported. */
export async function outlineOf(display: XDisplay, window: number): Promise<number[][]> {
  const shape = await display.extension('shape')
  shape.SelectInput(window, 1)
  return (await display.askExtension<{ rectangles: number[][] }>(shape, 'GetRectangles', window, shape.Kind.Bounding)).rectangles
}

/** Of a window manager's frame: the window in it with what the manager draws around that. Null for other windows. */
async function seenPart(display: XDisplay, frame: number): Promise<Rectangle | null> {
  const { children } = await display.ask<{ children: number[] }>('QueryTree', frame)
  for (const child of children) {
    const extents = await display.numbers(child, '_NET_FRAME_EXTENTS')
    if (extents.length < 4) continue
    const [left, right, top, bottom] = extents
    const { xPos, yPos, width, height } = await display.geometry(child)
    return { x: xPos - left, y: yPos - top, width: width + left + right, height: height + top + bottom }
  }
  return null
}

/** Where on the screen a window and its outline are, and the window right below the root in which it lies. */
export async function placeOnScreen(display: XDisplay, window: number): Promise<{ whole: Rectangle; shown: Rectangle; top: number } | null> {
  try {
    const { destX, destY } = await display.ask<{ destX: number; destY: number }>('TranslateCoordinates', window, display.root, 0, 0)
    const { bounding } = await display.askExtension<{ bounding: Rectangle }>(await display.extension('shape'), 'QueryExtents', window)
    const shown = { ...bounding, x: destX + bounding.x, y: destY + bounding.y }
    const { width, height } = await display.geometry(window)
    const whole = { x: destX, y: destY, width, height }
    for (let top = window; ;) {
      const { parent } = await display.ask<{ parent: number }>('QueryTree', top)
      if (parent === display.root) return { whole, shown, top }
      top = parent
    }
  } catch {
    return null
  }
}

/** What two areas share; its size may be below 0 when that is nothing. */
export function common(one: Rectangle, other: Rectangle): Rectangle {
  const [x, y] = [Math.max(one.x, other.x), Math.max(one.y, other.y)]
  return {
    x, y,
    width: Math.min(one.x + one.width, other.x + other.width) - x,
    height: Math.min(one.y + one.height, other.y + other.height) - y,
  }
}

export function overlap(one: Rectangle, other: Rectangle): boolean {
  const { width, height } = common(one, other)
  return width > 0 && height > 0
}

export const holds = (whole: Rectangle, part: Rectangle) =>
  whole.x <= part.x && whole.y <= part.y && whole.x + whole.width >= part.x + part.width && whole.y + whole.height >= part.y + part.height

export const widened = ({ x, y, width, height }: Rectangle, by: number) => ({ x: x - by, y: y - by, width: width + 2 * by, height: height + 2 * by })
