// What lies behind all windows where a compositor runs. Desktops such as GNOME paint background, panel and dock there
// themselves, in no window that could be asked for them; only a picture of the screen without our window shows them.

import { setTimeout as pause } from 'node:timers/promises'
import type { Rectangle } from '../../desktop/desktop'
import type { XDisplay } from '../../desktop/x11/x-display'
import { common, holds, overlap, placeOnScreen, shownWindows, widened } from './shown-windows'

const INCLUDE_INFERIORS = 1
const Z_PIXMAP = 2
const ALL_PLANES = 0xffffffff
const LOOK_INTERVAL_MS = 25
/** Compositors may let a window fade, and what lies behind it may never stand still. */
const LONGEST_FADE_MS = 500
/** Compositors draw it around each window. */
const SHADOW_PX = 24

export class PaintedGround {
  /** Where the picture shows windows, as they have hidden the ground each time. */
  private hidden: Rectangle[] | null = null
  private readonly seeThrough = new Set<number>()

  private constructor(private readonly display: XDisplay, readonly pixmap: number, private readonly context: number) {}

  /** As it is without the window. Null where no compositor runs: the root window's own background is the ground then. */
  static async open(display: XDisplay, window: number): Promise<PaintedGround | null> {
    const { client, root, size } = display
    const compositor = await display.ask<number>('GetSelectionOwner', display.atom('_NET_WM_CM_S0'))
    if (!compositor) return null
    const [pixmap, context] = [client.AllocID(), client.AllocID()]
    client.CreatePixmap(pixmap, root, (await display.geometry(root)).depth, size.width, size.height)
    client.CreateGC(context, root, { subwindowMode: INCLUDE_INFERIORS, graphicsExposures: 0 })
    const ground = new PaintedGround(display, pixmap, context)
    await ground.takePicture(window)
    return ground
  }

  /** Makes a window see-through for as long as a picture takes. */
  async takePicture(window: number): Promise<void> {
    const { client, root, size } = this.display
    const found = await placeOnScreen(this.display, window)
    if (!found) return
    const place = common(found.shown, { x: 0, y: 0, ...size })
    try {
      const before = await this.look(place)
      for (const each of [window, found.top]) {
        this.seeThrough.add(each)
        this.display.setNumbers(each, '_NET_WM_WINDOW_OPACITY', 'CARDINAL', [0])
      }
      await this.whenChanged(place, before)
      const windows = (await shownWindows(this.display)).filter(({ id }) => id !== found.top).map((each) => widened(each, SHADOW_PX))
      await this.keepKnown(windows)
      client.CopyArea(root, this.pixmap, this.context, 0, 0, 0, 0, size.width, size.height)
    } finally {
      this.showAgain()
    }
  }

  /** What the picture shows of the ground stays where windows hide that now. */
  private async keepKnown(windows: Rectangle[]): Promise<void> {
    const before = this.hidden
    const parts = before ? before.flatMap((part) => windows.filter((each) => overlap(part, each)).map((each) => common(part, each))) : windows
    // Those that lie in another would become more with each picture.
    this.hidden = parts.filter((part, index) => !parts.some((other, place) => holds(other, part) && (place < index || !holds(part, other))))
    const fixes = await this.display.extension('fixes')
    if (!before || !fixes) return
    const { client, size } = this.display
    const [known, unknown, whole] = [client.AllocID(), client.AllocID(), client.AllocID()]
    fixes.CreateRegion(known, windows)
    fixes.CreateRegion(unknown, before)
    fixes.CreateRegion(whole, [{ x: 0, y: 0, ...size }])
    fixes.SubtractRegion(known, unknown, known)
    fixes.SubtractRegion(whole, known, whole)
    fixes.SetGCClipRegion(this.context, whole, 0, 0)
    for (const region of [known, unknown, whole]) fixes.DestroyRegion(region)
  }

  /** To be called before the connection closes: a picture may still be under way. */
  showAgain(): void {
    for (const each of this.seeThrough) this.display.deleteProperty(each, '_NET_WM_WINDOW_OPACITY')
    this.seeThrough.clear()
  }

  /** Takes a new picture when this one shows a window where ours is that is not there any more. */
  async renew(window: number): Promise<void> {
    const found = await placeOnScreen(this.display, window)
    if (!found) return
    const near = widened(found.shown, SHADOW_PX)
    const shown = (await shownWindows(this.display)).filter(({ id }) => id !== found.top).map((each) => widened(each, SHADOW_PX))
    const isOutdated = (this.hidden ?? []).some((then) => overlap(then, near) && !shown.some((now) => holds(now, common(then, near))))
    if (isOutdated) await this.takePicture(window)
  }

  private async whenChanged(place: Rectangle, before: Buffer): Promise<void> {
    let last = before
    for (const end = performance.now() + LONGEST_FADE_MS; performance.now() < end;) {
      await pause(LOOK_INTERVAL_MS)
      const now = await this.look(place)
      if (now.equals(last) && !now.equals(before)) return
      last = now
    }
  }

  private async look({ x, y, width, height }: Rectangle): Promise<Buffer> {
    const { data } = await this.display.ask<{ data: Buffer }>('GetImage', Z_PIXMAP, this.display.root, x, y, width, height, ALL_PLANES)
    return data
  }
}
