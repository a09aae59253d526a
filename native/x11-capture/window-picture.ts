// A picture of one window, kept by the X server and always up to date: whole while others cover the window, of the same
// size whatever becomes of the window's own. The grabber, which takes only windows that lie wholly on the screen, films
// this picture in place of the window. The picture is a window itself, kept from ever being shown.

import x11 from 'x11'
import type { Point, Rectangle } from '../../desktop/desktop'
import type { XDisplay } from '../../desktop/x11/x-display'
import { KeptWindows, pictureExtensions, type PictureExtensions } from './kept-windows'
import { outlineOf, placeOnScreen, popupsOf, structureEvents } from './shown-windows'
import { sharedRun } from './shared-run'
import { openUnseenWindow } from './unseen-window'
import { evenSize, placeWindow, type PictureSize } from './window-fit'
import { readGround } from './window-ground'

const { StructureNotify, SubstructureNotify } = x11.eventMask
/** At most this often is the window copied into the picture; a window may draw far more often. */
const SHORTEST_COPY_INTERVAL_MS = 6
/** A window that has just got another size has not drawn itself anew yet. */
const DRAWN_MS = 300
const Z_PIXMAP = 2

export class WindowPicture {
  /** `area`: the part of the pixmap to show. `outer`: the window's whole size. */
  private content: { pixmap: number; area: Rectangle; outer: PictureSize } | null = null
  /** This picture lies over what the window's round corners leave free. */
  private corners: { picture: number; reach: number } | null = null
  /** This timer runs while the window may not have drawn itself in its new size. */
  private groundTimer: NodeJS.Timeout | null = null
  /** This picture shows the content as large as it is in the film. */
  private source: number | null = null
  /** The window's dialogs, menus, lists and tips. */
  private readonly popups: KeptWindows
  /** The window's upper left corner on the screen. */
  private corner: Point = { x: 0, y: 0 }
  private readonly lookForPopups = sharedRun(() => this.readPopups())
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
    client.CreateGC(context, drawable, { graphicsExposures: 0 })
    damage.Create(watch, window, damage.ReportLevel.NonEmpty)

    const picture = new WindowPicture(
      display, window, extensions, visual, size, drawable, context, watch, target, onGone)
    picture.follow()
    await picture.takeContent()
    await picture.takeGround()
    await picture.readPopups()
    return picture
  }

  /** The server lets go of the rest when the connection closes. */
  close(): void {
    if (this.copyTimer) clearTimeout(this.copyTimer)
    if (this.groundTimer) clearTimeout(this.groundTimer)
    for (const release of this.releases.splice(0)) release()
  }

  private follow(): void {
    this.releases.push(this.display.onEvent((event) => {
      if (event.name === 'DamageNotify' && (event.damage === this.damage || this.popups.hold(event.damage as number))) return this.copySoon()
      if (structureEvents.has(event.name)) void this.lookForPopups()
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
    this.prepareSource(pixmap, area, place)
    if (this.groundTimer) clearTimeout(this.groundTimer)
    this.groundTimer = setTimeout(() => {
      this.groundTimer = null
      this.takeGround().catch(() => {})
    }, DRAWN_MS)
    this.copy({ withGround: true })
  }

  /** The ground is taken once for each size: one that followed the window's colours would flicker. */
  private async takeGround(): Promise<void> {
    const { content, display: { client }, extensions: { render } } = this
    if (!content) return
    const { pixmap, area } = content
    const scale = placeWindow(area, this.size).width / area.width
    const [{ borderWidth }, rectangles] = await Promise.all([this.display.geometry(this.window), outlineOf(this.display, this.window)])
    const outline = rectangles.length > 1 ? rectangles.map(([x, y, width, height]) => ({ x: x + borderWidth, y: y + borderWidth, width, height })) : null
    const { colour, corners } = await readGround(this.display, pixmap, area, outline, scale < 1 ? Math.ceil(1 / scale) : 0)
    if (content !== this.content) return
    if (this.corners) render.FreePicture(this.corners.picture)
    this.corners = null
    if (corners) {
      const { reach, pixels } = corners
      const [sheet, context, picture] = [client.AllocID(), client.AllocID(), client.AllocID()]
      client.CreatePixmap(sheet, this.drawable, 32, 2 * reach, 2 * reach)
      client.CreateGC(context, sheet, {})
      client.PutImage(Z_PIXMAP, sheet, context, 2 * reach, 2 * reach, 0, 0, 0, 32, pixels)
      render.CreatePicture(picture, sheet, render.rgba32)
      client.FreeGC(context)
      client.FreePixmap(sheet)
      this.corners = { picture, reach }
    }
    client.ChangeGC(this.context, { foreground: colour })
    this.copy({ withGround: true })
  }

  private letGoOfContent(): void {
    if (this.source !== null) this.extensions.render.FreePicture(this.source)
    this.source = null
    if (this.content) this.display.client.FreePixmap(this.content.pixmap)
    this.content = null
  }

  private prepareSource(pixmap: number, from: Rectangle, to: PictureSize): void {
    const { render } = this.extensions
    const { client } = this.display
    const source = client.AllocID()
    render.CreatePicture(source, pixmap, render.findVisualFormat(this.visual))
    render.SetPictureTransform(source, [
      from.width / to.width, 0, from.x, 0, from.height / to.height, from.y, 0, 0, 1])
    if (to.width < from.width) render.SetPictureFilter(source, 'good', [])
    this.source = source
  }

  private copySoon(): void {
    if (this.copyTimer) return
    const wait = this.lastCopyAt + SHORTEST_COPY_INTERVAL_MS - performance.now()
    if (wait <= 0) return this.copy()
    this.copyTimer = setTimeout(() => this.copy(), wait)
  }

  private copy({ withGround = false } = {}): void {
    this.copyTimer = null
    if (!this.content || !this.display.isOpen) return
    this.lastCopyAt = performance.now()
    const { pixmap, area } = this.content
    const place = placeWindow(area, this.size)
    const { display: { client }, extensions: { damage, render }, drawable, context, target } = this
    // In one message, and nothing in between: no window is filmed without its corners or its menu.
    client.stream.cork()
    client.GrabServer()
    try {
      if (withGround) client.PolyFillRectangle(drawable, context, [0, 0, this.size.width, this.size.height])
      // First ask for the next change, then copy: nothing drawn in between is missed.
      damage.Subtract(this.damage, 0, 0)
      // Where a window has drawn nothing yet it is see-through, and the ground is seen.
      const operation = this.groundTimer ? render.PictOp.Over : render.PictOp.Src
      if (this.groundTimer || place.width < area.width) {
        render.Composite(operation, this.source, 0, target, 0, 0, 0, 0, place.x, place.y, place.width, place.height)
      } else client.CopyArea(pixmap, drawable, context, area.x, area.y, place.x, place.y, place.width, place.height)
      this.drawCorners(place, place.width / area.width)
      this.popups.draw(target, { ...area, ...this.corner }, place, place.width / area.width)
    } finally {
      client.UngrabServer()
      client.stream.uncork()
    }
  }

  private drawCorners(place: Rectangle, scale: number): void {
    if (!this.corners) return
    const { extensions: { render }, corners: { picture, reach } } = this
    const side = Math.round(reach * scale)
    render.SetPictureTransform(picture, [1 / scale, 0, 0, 0, 1 / scale, 0, 0, 0, 1])
    for (const right of [0, 1]) {
      for (const low of [0, 1]) {
        const [x, y] = [place.x + right * (place.width - side), place.y + low * (place.height - side)]
        render.Composite(render.PictOp.Over, picture, 0, this.target, right * side, low * side, 0, 0, x, y, side, side)
      }
    }
  }
}
