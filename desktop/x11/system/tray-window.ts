import x11, { type XClient, type XDisplayInfo, type XEvent } from 'x11'
import type { Size } from '../../desktop'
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

interface Screen {
  root: number
  root_depth: number
  depths: Record<number, Record<number, unknown>>
}

type Render = Record<string, (...args: unknown[]) => void> & { rgba32: number; rgb24: number }

/**
 * The tray icon of panels that take in small windows. The panel says who it is by owning a selection, and announces
 * itself on the root window; with it the icon's window goes, and a new one is made for the next panel.
 */
export class TrayWindow {
  private client: XClient | null = null
  private screen!: Screen
  private render: Render | null = null
  private atoms: Record<string, number> = {}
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
    const info = await new Promise<XDisplayInfo>((resolve, reject) => {
      x11.createClient({ display: this.display, shm: false }, (error, found) => error ? reject(error) : resolve(found))
        // Requests about a panel that has just gone fail; its end is reported as well.
        .on('error', () => {})
    })
    this.client = info.client
    this.screen = info.screen[0] as unknown as Screen
    if (this.removed) return this.remove()
    this.render = await new Promise((resolve) => this.client!.require('render', (error, found) => resolve(error ? null : found as Render)))
    for (const name of ['_NET_SYSTEM_TRAY_S0', '_NET_SYSTEM_TRAY_OPCODE', '_NET_SYSTEM_TRAY_VISUAL', '_XEMBED_INFO', '_NET_WM_NAME', 'UTF8_STRING', 'MANAGER']) {
      this.atoms[name] = await this.ask<number>('InternAtom', false, name)
    }
    this.client.on('event', (event) => this.receive(event))
    this.client.ChangeWindowAttributes(this.screen.root, { eventMask: mask.StructureNotify })
    await this.dock()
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
    if (iconChanged) this.client!.ClearArea(this.window, 0, 0, 0, 0, 1)
  }

  remove(): void {
    this.removed = true
    this.destroyWindow()
    this.client?.terminate()
    this.client = null
  }

  private ask<Answer>(request: string, ...args: unknown[]): Promise<Answer> {
    return new Promise((resolve, reject) => {
      if (!this.client) return reject(new Error('The tray has been removed.'))
      this.client[request](...args, (error: Error | null, answer: Answer) => {
        if (error) reject(error)
        else resolve(answer)
        return true
      })
    })
  }

  private async dock(): Promise<void> {
    if (!this.client || !this.wanted || this.window) return
    const panel = await this.ask<number>('GetSelectionOwner', this.atoms._NET_SYSTEM_TRAY_S0)
    if (!panel || !this.client || !this.wanted || this.window) return
    const visual = await this.panelVisual(panel)
    if (!this.client || !this.wanted || this.window) return
    const X = this.client
    this.panel = panel
    X.ChangeWindowAttributes(panel, { eventMask: mask.StructureNotify })
    this.window = X.AllocID()
    const eventMask = mask.Exposure | mask.StructureNotify | mask.ButtonPress
    if (visual) {
      const colormap = X.AllocID()
      X.CreateColormap(colormap, this.screen.root, visual, 0)
      X.CreateWindow(this.window, this.screen.root, 0, 0, EDGE, EDGE, 0, 32, 1, visual, { eventMask, colormap, backgroundPixel: 0, borderPixel: 0 })
    } else {
      X.CreateWindow(this.window, this.screen.root, 0, 0, EDGE, EDGE, 0, COPY_FROM_PARENT, 1, COPY_FROM_PARENT, { eventMask, backgroundPixmap: PARENT_RELATIVE })
    }
    this.windowDepth = visual ? 32 : this.screen.root_depth
    this.size = { width: EDGE, height: EDGE }
    X.ChangeProperty(0, this.window, this.atoms._XEMBED_INFO, this.atoms._XEMBED_INFO, 32, cardinals([0, XEMBED_MAPPED]))
    // Some panels give an icon without a wish of its own a single pixel.
    const sizeHints = new Array<number>(18).fill(0)
    sizeHints[0] = HAS_MINIMUM_SIZE
    sizeHints[5] = sizeHints[6] = EDGE
    X.ChangeProperty(0, this.window, X.atoms.WM_NORMAL_HINTS, X.atoms.WM_SIZE_HINTS, 32, cardinals(sizeHints))
    X.ChangeProperty(0, this.window, X.atoms.WM_CLASS, X.atoms.STRING, 8, Buffer.from(`${this.name.toLowerCase()}\0${this.name}\0`))
    this.setTitle()
    X.SendClientMessage(panel, panel, this.atoms._NET_SYSTEM_TRAY_OPCODE, 32, [0, REQUEST_DOCK, this.window, 0, 0], 0)
  }

  /** The panel's visual with an alpha channel, or null when its icons lie on its own background. */
  private async panelVisual(panel: number): Promise<number | null> {
    const property = await this.ask<{ data: Buffer }>('GetProperty', 0, panel, this.atoms._NET_SYSTEM_TRAY_VISUAL, 0, 0, 1)
    const visual = property.data.length >= 4 ? property.data.readUInt32LE(0) : 0
    return visual && visual in (this.screen.depths[32] ?? {}) ? visual : null
  }

  private setTitle(): void {
    const X = this.client!
    const title = Buffer.from(this.content?.tooltip || this.name)
    for (const property of [this.atoms._NET_WM_NAME, X.atoms.WM_NAME]) X.ChangeProperty(0, this.window, property, this.atoms.UTF8_STRING, 8, title)
  }

  private receive(event: XEvent): void {
    const window = event.name === 'ButtonPress' ? event.wid : event.rawData.readUInt32LE(4)
    if (event.name === 'ClientMessage' && window === this.screen.root) {
      // A panel has taken the selection.
      void this.dock().catch(() => {})
    } else if (event.name === 'DestroyNotify' && window === this.panel) {
      this.destroyWindow()
      void this.dock().catch(() => {})
    } else if (window !== this.window) {
      return
    } else if (event.name === 'DestroyNotify') {
      this.window = 0
    } else if (event.name === 'ConfigureNotify') {
      this.size = { width: event.width as number, height: event.height as number }
      this.client!.ClearArea(this.window, 0, 0, 0, 0, 1)
    } else if (event.name === 'Expose') {
      this.paint()
    } else if (event.name === 'ButtonPress') {
      this.press(event)
    }
  }

  private press(event: XEvent): void {
    const button = event.keycode as number
    if (button === RIGHT) this.events.menu({ x: event.rootx as number, y: event.rooty as number })
    else if (button === LEFT || button === MIDDLE) this.events.click()
  }

  /** Lays the icon over what the panel shows beneath it. */
  private paint(): void {
    if (!this.picture || !this.render) return
    const X = this.client!
    const { size, render } = this
    const edge = Math.max(1, Math.min(size.width, size.height))
    const pixmap = X.AllocID()
    const context = X.AllocID()
    const source = X.AllocID()
    const target = X.AllocID()
    X.CreatePixmap(pixmap, this.screen.root, 32, edge, edge)
    X.CreateGC(context, pixmap, {})
    X.PutImage(2, pixmap, context, edge, edge, 0, 0, 0, 32, premultipliedBgra(scalePicture(this.picture, edge).pixels))
    render.CreatePicture(source, pixmap, render.rgba32)
    render.CreatePicture(target, this.window, this.windowDepth === 32 ? render.rgba32 : render.rgb24)
    render.Composite(OVER, source, 0, target, 0, 0, 0, 0, (size.width - edge) >> 1, (size.height - edge) >> 1, edge, edge)
    render.FreePicture(source)
    render.FreePicture(target)
    X.FreeGC(context)
    X.FreePixmap(pixmap)
  }

  private destroyWindow(): void {
    if (this.window) this.client?.DestroyWindow(this.window)
    this.window = 0
    this.panel = 0
  }
}

const cardinals = (values: number[]) => Buffer.from(new Uint32Array(values).buffer)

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
