/*
 * Docks a small X window into the panel that owns the tray selection, and paints the icon there.
 * `start` opens the display and listens on the root window; `dock` finds the panel, makes the
 * window and asks the panel to take it in. From then on `receive` drives everything: painting,
 * clicks, and docking again after a panel has gone. `window` is 0 while there is none, and both
 * `dock` and `isDocked` go by that.
 */
import x11 from 'x11'
import type { Size } from '../../desktop'
import { XDisplay, type Extension, type XEvent } from '../x-display'
import { readPng, scalePicture, type Picture } from './png'
import type { TrayContent, TrayEvents } from './tray-content'

const mask = x11.eventMask
const REQUEST_DOCK = 0
const XEMBED_MAPPED = 1
const HAS_MINIMUM_SIZE = 16
const COPY_FROM_PARENT = 0
const PARENT_RELATIVE = 1
const OVER = 3
const EDGE = 24
const LEFT = 1
const MIDDLE = 2
const RIGHT = 3

/**
 * The tray icon of panels that take in small windows. The panel says who it is by owning a selection, and announces
 * itself on the root window; with it the icon's window goes, and a new one is made for the next panel.
 */
export class TrayWindow {
  private x: XDisplay | null = null
  private render: Extension = null
  private panel = 0
  private window = 0
  private windowDepth = 0
  private size: Size = { width: 0, height: 0 }
  private content: TrayContent | null = null
  private picture: Picture | null = null
  private wanted = true
  private removed = false

  constructor(private readonly display: string | undefined, private readonly name: string, private readonly events: TrayEvents) {}

  async start(): Promise<void> {
    if (!this.display || this.removed) return
    const x = await XDisplay.open(this.display)
    this.x = x
    this.render = await x.extension('render')
    // `remove` may have run during the waits above, before or after `x` was set; running it again
    // closes the connection opened here.
    if (this.removed) return this.remove()
    x.onEvent((event) => this.receive(event))
    x.select(x.root, mask.StructureNotify)
    await this.dock()
  }

  /**
   * True as soon as the window is made, before the panel has answered the request.
   */
  get isDocked(): boolean {
    return this.window !== 0
  }

  /** False while the icon is shown in another way. */
  setWanted(wanted: boolean): void {
    this.wanted = wanted
    if (wanted) void this.dock().catch(() => {})
    else this.destroyWindow()
  }

  update(content: TrayContent): void {
    const iconChanged = content.icon !== this.content?.icon
    this.content = content
    if (iconChanged) this.picture = readPng(content.icon)
    if (!this.window) return
    this.setTitle()
    // Zero width and height mean the whole window, and the last 1 asks for an Expose event, which
    // leads to `paint`.
    if (iconChanged) this.x!.do('ClearArea', this.window, 0, 0, 0, 0, 1)
  }

  remove(): void {
    this.removed = true
    this.destroyWindow()
    this.x?.close()
    this.x = null
  }

  private async dock(): Promise<void> {
    const { x } = this
    // Asked again after each wait, since the window may meanwhile be unwanted, or made by another
    // call of `dock`. Between the last check and setting `window` nothing waits, so two calls
    // cannot both make one.
    const canDock = () => x?.isOpen && this.wanted && !this.window
    if (!x || !canDock()) return
    const panel = await x.ask<number>('GetSelectionOwner', x.atom('_NET_SYSTEM_TRAY_S0'))
    if (!panel || !canDock()) return
    const visual = await panelVisual(x, panel)
    if (!canDock()) return
    const X = x.client
    this.panel = panel
    // Brings the DestroyNotify by which `receive` learns that the panel has gone.
    x.select(panel, mask.StructureNotify)
    this.window = X.AllocID()
    const eventMask = mask.Exposure | mask.StructureNotify | mask.ButtonPress
    if (visual) {
      // A window whose visual differs from its parent's needs its own colormap and a border pixel,
      // or the X server refuses it. Background 0 is fully transparent.
      const colormap = X.AllocID()
      X.CreateColormap(colormap, x.root, visual, 0)
      X.CreateWindow(this.window, x.root, 0, 0, EDGE, EDGE, 0, 32, 1, visual, { eventMask, colormap, backgroundPixel: 0, borderPixel: 0 })
    } else {
      X.CreateWindow(this.window, x.root, 0, 0, EDGE, EDGE, 0, COPY_FROM_PARENT, 1, COPY_FROM_PARENT, { eventMask, backgroundPixmap: PARENT_RELATIVE })
    }
    this.windowDepth = visual ? 32 : x.screen.root_depth
    this.size = { width: EDGE, height: EDGE }
    // Version 0 and the flag that asks to be shown: the panel maps the window, nothing here does.
    x.setNumbers(this.window, '_XEMBED_INFO', '_XEMBED_INFO', [0, XEMBED_MAPPED])
    // Some panels give an icon without a wish of its own a single pixel.
    const sizeHints = new Array<number>(18).fill(0)
    // Field 0 says which hints count; fields 5 and 6 are the minimum width and height.
    sizeHints[0] = HAS_MINIMUM_SIZE
    sizeHints[5] = sizeHints[6] = EDGE
    x.setNumbers(this.window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', sizeHints)
    x.setText(this.window, 'WM_CLASS', 'STRING', `${this.name.toLowerCase()}\0${this.name}\0`)
    this.setTitle()
    X.SendClientMessage(panel, panel, x.atom('_NET_SYSTEM_TRAY_OPCODE'), 32, [0, REQUEST_DOCK, this.window, 0, 0], 0)
  }

  private setTitle(): void {
    for (const property of ['_NET_WM_NAME', 'WM_NAME'] as const) {
      this.x!.setText(this.window, property, 'UTF8_STRING', this.content?.tooltip || this.name)
    }
  }

  private receive(event: XEvent): void {
    // The window stands at byte 4 in the other events handled here, but a ButtonPress has its time
    // there.
    const window = event.name === 'ButtonPress' ? event.wid : event.rawData.readUInt32LE(4)
    if (event.name === 'ClientMessage' && window === this.x?.root) {
      // A panel has taken the selection.
      void this.dock().catch(() => {})
    } else if (event.name === 'DestroyNotify' && window === this.panel) {
      // Clears `window` first, as `dock` does nothing while it is set.
      this.destroyWindow()
      void this.dock().catch(() => {})
    } else if (window !== this.window) {
      return
    } else if (event.name === 'DestroyNotify') {
      // The window is gone already, so its number is only forgotten. After `destroyWindow` the
      // number is 0 before this event arrives, which then ends in the branch above.
      this.window = 0
    } else if (event.name === 'ConfigureNotify') {
      this.size = { width: event.width as number, height: event.height as number }
      this.x!.do('ClearArea', this.window, 0, 0, 0, 0, 1)
    } else if (event.name === 'Expose') {
      this.paint()
    } else if (event.name === 'ButtonPress') {
      this.press(event)
    }
  }

  private press(event: XEvent): void {
    // For a ButtonPress this field holds the button's number. The wheel comes as buttons 4 and 5
    // and is ignored.
    const button = event.keycode as number
    if (button === RIGHT) this.events.menu({ x: event.rootx as number, y: event.rooty as number })
    else if (button === LEFT || button === MIDDLE) this.events.click()
  }

  /** Lays the icon over what the panel shows beneath it. */
  private paint(): void {
    if (!this.picture || !this.render || !this.x) return
    const { size, render, x: { client: X, root } } = this
    // The largest square that fits, centred below: a window of 32 by 24 gets an edge of 24 at 4,
    // 0. At least 1, since a pixmap cannot be empty.
    const edge = Math.max(1, Math.min(size.width, size.height))
    const pixmap = X.AllocID()
    const context = X.AllocID()
    const source = X.AllocID()
    const target = X.AllocID()
    X.CreatePixmap(pixmap, root, 32, edge, edge)
    X.CreateGC(context, pixmap, {})
    X.PutImage(2, pixmap, context, edge, edge, 0, 0, 0, 32, premultipliedBgra(scalePicture(this.picture, edge).pixels))
    render.CreatePicture(source, pixmap, render.rgba32)
    // The format must match the window's depth, or the server rejects the picture.
    render.CreatePicture(target, this.window, this.windowDepth === 32 ? render.rgba32 : render.rgb24)
    render.Composite(OVER, source, 0, target, 0, 0, 0, 0, (size.width - edge) >> 1, (size.height - edge) >> 1, edge, edge)
    // Made anew for each painting, so they must be freed here, or the server would pile them up.
    render.FreePicture(source)
    render.FreePicture(target)
    X.FreeGC(context)
    X.FreePixmap(pixmap)
  }

  private destroyWindow(): void {
    if (this.window) this.x?.do('DestroyWindow', this.window)
    this.window = 0
    this.panel = 0
  }
}

/** The panel's visual with an alpha channel, or null when its icons lie on its own background. */
async function panelVisual(x: XDisplay, panel: number): Promise<number | null> {
  const [visual] = await x.numbers(panel, '_NET_SYSTEM_TRAY_VISUAL')
  return visual && visual in (x.screen.depths[32] ?? {}) ? visual : null
}

/**
 * Render's Over expects colours already multiplied by alpha. The bytes are also turned to blue,
 * green, red, alpha: 200, 100, 50, 128 becomes 25, 50, 100, 128.
 */
function premultipliedBgra(rgba: Uint8Array): Buffer {
  const pixels = Buffer.alloc(rgba.length)
  for (let at = 0; at < rgba.length; at += 4) {
    const alpha = rgba[at + 3]
    pixels[at] = Math.round(rgba[at + 2] * alpha / 255)
    pixels[at + 1] = Math.round(rgba[at + 1] * alpha / 255)
    pixels[at + 2] = Math.round(rgba[at] * alpha / 255)
    pixels[at + 3] = alpha
  }
  return pixels
}
