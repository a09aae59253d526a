// A picture of one window, kept by the X server and always up to date: whole while others cover the window, of the same
// size whatever becomes of the window's own. The grabber, which takes only windows that lie wholly on the screen, films
// this picture in place of the window. The picture is a window itself, kept from ever being shown.

import x11 from 'x11'
import type { Point, Rectangle } from '../../desktop/desktop'
import type { XDisplay } from '../../desktop/x11/x-display'
import { KeptWindows, pictureExtensions, type PictureExtensions } from './kept-windows'
import { placeOnScreen, popupsOf, structureEvents } from './shown-windows'
import { openUnseenWindow } from './unseen-window'
import { evenSize, placeWindow, type PictureSize } from './window-fit'

const { StructureNotify, SubstructureNotify } = x11.eventMask
/** At most this often is the window copied into the picture; a window may draw far more often. */
const SHORTEST_COPY_INTERVAL_MS = 6
/** The colour of GXcopy black in every usual visual. */
const BLACK = 0

export class WindowPicture {
  /** `area`: the part of the pixmap to show. `outer`: the window's whole size. */
  private content: { pixmap: number; area: Rectangle; outer: PictureSize } | null = null
  /** Of a window that is larger than the picture. */
  private scaledSource: number | null = null
  /** Menus, lists and tips above the window. */
  private readonly popups: KeptWindows
  /** On the screen. */
  private corner: Point = { x: 0, y: 0 }
  private looking = Promise.resolve()
  private looksAgain = false
  private copyTimer: NodeJS.Timeout | null = null
  private lastCopyAt = 0
  private changes = Promise.resolve()
  private readonly releases: (() => void)[] = []

  private constructor(
    private readonly display: XDisplay,
    private readonly window: number,
    private readonly extensions: PictureExtensions,
    private readonly visual: number,
    readonly size: PictureSize,
    /** The window to film. */
    readonly drawable: number,
    private readonly context: number,
    private readonly damage: number,
    /** To draw into the window to film. */
    private readonly target: number,
    private readonly onGone: () => void,
  ) {
    this.popups = new KeptWindows(display, extensions)
  }

  /** Rejects when the window is gone or the server cannot keep windows off the screen. */
  static async open(display: XDisplay, window: number, onGone: () => void): Promise<WindowPicture> {
    const { client } = display
    const extensions = await pictureExtensions(display)
    if (!extensions) throw new Error('The display cannot film a window that others cover')
    const { composite, damage, render } = extensions
    const { visual } = await display.ask<{ visual: number }>('GetWindowAttributes', window)
    const { depth } = await display.geometry(window)
    const visible = await display.visibleArea(window)
    const size = evenSize({
      width: Math.min(visible.width, display.size.width), height: Math.min(visible.height, display.size.height),
    })

    client.ChangeWindowAttributes(window, { eventMask: StructureNotify })
    composite.RedirectWindow(window, composite.Redirect.Automatic)
    const drawable = await openUnseenWindow(display, { x: 0, y: 0, ...size, depth, visual })
    client.ChangeWindowAttributes(display.root, { eventMask: SubstructureNotify })
    const [context, watch, target] = [client.AllocID(), client.AllocID(), client.AllocID()]
    render.CreatePicture(target, drawable, render.findVisualFormat(visual))
    client.CreateGC(context, drawable, { foreground: BLACK, graphicsExposures: 0 })
    client.PolyFillRectangle(drawable, context, [0, 0, size.width, size.height])
    damage.Create(watch, window, damage.ReportLevel.NonEmpty)

    const picture = new WindowPicture(
      display, window, extensions, visual, size, drawable, context, watch, target, onGone)
    picture.follow()
    await picture.takeContent()
    await picture.readPopups()
    return picture
  }

  /** The server lets go of the rest when the connection closes. */
  close(): void {
    if (this.copyTimer) clearTimeout(this.copyTimer)
    for (const release of this.releases.splice(0)) release()
  }

  private follow(): void {
    this.releases.push(this.display.onEvent((event) => {
      if (event.name === 'DamageNotify' && (event.damage === this.damage || this.popups.hold(event.damage as number))) return this.copySoon()
      if (structureEvents.has(event.name)) this.lookForPopups()
      if (event.wid !== this.window && event.wid1 !== this.window) return
      if (event.name === 'DestroyNotify') this.onGone()
      // Each size and each showing of the window has its content in a pixmap of its own.
      else if (event.name === 'MapNotify') this.renewContent()
      else if (event.name === 'ConfigureNotify') {
        const { outer } = this.content ?? {}
        if (outer && (event.width !== outer.width || event.height !== outer.height)) this.renewContent()
      }
    }))
  }

  private lookForPopups(): void {
    if (this.looksAgain) return
    this.looksAgain = true
    this.looking = this.looking.then(() => {
      this.looksAgain = false
      return this.readPopups()
    }).catch(() => {})
  }

  private async readPopups(): Promise<void> {
    const [place, visible] = await Promise.all([placeOnScreen(this.display, this.window), this.display.visibleArea(this.window)])
    if (!place) return
    const popups = await popupsOf(this.display, this.window, place.top)
    this.corner = { x: place.whole.x + visible.x, y: place.whole.y + visible.y }
    if (popups.length === 0 && this.popups.count === 0) return
    this.popups.replace(popups)
    this.copy()
  }

  private renewContent(): void {
    this.changes = this.changes.then(() => this.takeContent()).catch(() => {})
  }

  /** A window that is not shown has no content; the picture then keeps what it last showed. */
  private async takeContent(): Promise<void> {
    const { client } = this.display
    const pixmap = client.AllocID()
    this.extensions.composite.NameWindowPixmap(this.window, pixmap)
    const [{ borderWidth }, visible, whole] = await Promise.all([
      this.display.geometry(this.window), this.display.visibleArea(this.window), this.display.geometry(pixmap).catch(() => null),
    ])
    if (!whole) return
    this.letGoOfContent()
    const area = { ...visible, x: visible.x + borderWidth, y: visible.y + borderWidth }
    this.content = { pixmap, area, outer: { width: whole.width - 2 * borderWidth, height: whole.height - 2 * borderWidth } }
    const place = placeWindow(area, this.size)
    client.PolyFillRectangle(this.drawable, this.context, [0, 0, this.size.width, this.size.height])
    if (place.width < area.width) this.prepareScaling(pixmap, area, place)
    this.copy()
  }

  private letGoOfContent(): void {
    if (this.scaledSource !== null) {
      this.extensions.render.FreePicture(this.scaledSource)
      this.scaledSource = null
    }
    if (this.content) this.display.client.FreePixmap(this.content.pixmap)
    this.content = null
  }

  private prepareScaling(pixmap: number, from: Rectangle, to: PictureSize): void {
    const { render } = this.extensions
    const { client } = this.display
    const source = client.AllocID()
    render.CreatePicture(source, pixmap, render.findVisualFormat(this.visual))
    render.SetPictureTransform(source, [
      from.width / to.width, 0, from.x, 0, from.height / to.height, from.y, 0, 0, 1])
    render.SetPictureFilter(source, 'good', [])
    this.scaledSource = source
  }

  private copySoon(): void {
    if (this.copyTimer) return
    const wait = this.lastCopyAt + SHORTEST_COPY_INTERVAL_MS - performance.now()
    if (wait <= 0) return this.copy()
    this.copyTimer = setTimeout(() => this.copy(), wait)
  }

  private copy(): void {
    this.copyTimer = null
    if (!this.content || !this.display.isOpen) return
    this.lastCopyAt = performance.now()
    const { pixmap, area } = this.content
    const place = placeWindow(area, this.size)
    // First ask for the next change, then copy: nothing drawn in between is missed.
    this.extensions.damage.Subtract(this.damage, 0, 0)
    if (this.scaledSource !== null) {
      const { render } = this.extensions
      render.Composite(render.PictOp.Src, this.scaledSource, 0, this.target, 0, 0, 0, 0, place.x, place.y, place.width, place.height)
    } else {
      this.display.client.CopyArea(
        pixmap, this.drawable, this.context, area.x, area.y, place.x, place.y, place.width, place.height)
    }
    this.popups.draw(this.target, { ...area, ...this.corner }, place, place.width / area.width)
  }
}
