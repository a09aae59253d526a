// What lies behind all windows where a compositor runs. Desktops such as GNOME paint background, panel and dock there
// themselves, in no window that could be asked for them; only a picture of the screen without our window shows them.

import { setTimeout as pause } from 'node:timers/promises'
import type { Rectangle } from '../../desktop/desktop'
import type { XDisplay } from '../../desktop/x11/x-display'
import { common, holds, overlap, placeOnScreen, shownWindows, type ShownWindow } from './shown-windows'

const INCLUDE_INFERIORS = 1
const Z_PIXMAP = 2
const ALL_PLANES = 0xffffffff
const LOOK_INTERVAL_MS = 25
/** Compositors may let a window fade, and what lies behind it may never stand still. */
const LONGEST_FADE_MS = 500

export class PaintedGround {
  /** Those that hid the ground when its picture was taken. */
  private windows: ShownWindow[] = []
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
      this.windows = (await shownWindows(this.display)).filter(({ id }) => id !== found.top)
      client.CopyArea(root, this.pixmap, this.context, 0, 0, 0, 0, size.width, size.height)
    } finally {
      this.showAgain()
    }
  }

  /** To be called before the connection closes: a picture may still be under way. */
  showAgain(): void {
    for (const each of this.seeThrough) this.display.deleteProperty(each, '_NET_WM_WINDOW_OPACITY')
    this.seeThrough.clear()
  }

  /** Whether some of the area shows a window in the picture that is not there any more. */
  isOutdated(area: Rectangle, shown: ShownWindow[]): boolean {
    return this.windows.some((then) => overlap(then, area) && !shown.some((now) => holds(now, common(then, area))))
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
