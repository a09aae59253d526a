import x11, { type XClient, type XDisplayInfo, type XEvent } from 'x11'
import type { Rectangle, Release } from '../desktop'

export type { XEvent }

const mask = x11.eventMask

const atomNames = [
  'UTF8_STRING', 'WM_PROTOCOLS', 'WM_DELETE_WINDOW', 'WM_TAKE_FOCUS', 'WM_STATE', 'WM_CHANGE_STATE', '_MOTIF_WM_HINTS',
  '_GTK_FRAME_EXTENTS', '_NET_ACTIVE_WINDOW', '_NET_CLIENT_LIST', '_NET_CLIENT_LIST_STACKING', '_NET_FRAME_EXTENTS', '_NET_REQUEST_FRAME_EXTENTS', '_NET_RESTACK_WINDOW',
  '_NET_SUPPORTED', '_NET_SUPPORTING_WM_CHECK', '_NET_SYSTEM_TRAY_OPCODE', '_NET_SYSTEM_TRAY_S0', '_NET_SYSTEM_TRAY_VISUAL', '_NET_WM_CM_S0', '_NET_WM_DESKTOP',
  '_NET_WM_ICON', '_NET_WM_NAME', '_NET_WM_STATE', '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_FULLSCREEN', '_NET_WM_STATE_HIDDEN', '_NET_WM_STATE_MAXIMIZED_HORZ', '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WM_STATE_MODAL', '_NET_WM_STATE_SKIP_PAGER', '_NET_WM_STATE_SKIP_TASKBAR', '_NET_WM_STATE_STICKY', '_NET_WM_USER_TIME', '_NET_WM_WINDOW_OPACITY', '_NET_WM_WINDOW_TYPE',
  '_NET_WM_WINDOW_TYPE_DESKTOP', '_NET_WM_WINDOW_TYPE_DIALOG', '_NET_WM_WINDOW_TYPE_DOCK', '_NET_WORKAREA', '_XEMBED_INFO',
  'RESOURCE_MANAGER',
] as const
const predefinedAtoms = {
  CARDINAL: 6, ATOM: 4, STRING: 31, WINDOW: 33, WM_CLASS: 67, WM_HINTS: 35, WM_NAME: 39, WM_NORMAL_HINTS: 40, WM_SIZE_HINTS: 41,
  WM_TRANSIENT_FOR: 68,
}

export type AtomName = (typeof atomNames)[number] | keyof typeof predefinedAtoms

/* The package describes its extensions only in prose. */
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type Extension = any
export type ExtensionName = 'composite' | 'damage' | 'fixes' | 'randr' | 'render' | 'shape' | 'xinput'

export interface DrawableGeometry {
  depth: number
  /** Relative to the parent. */
  xPos: number
  yPos: number
  width: number
  height: number
  borderWidth: number
}

/** Not the server's answer to a request, but the end of what carries them. A name with several addresses gives one error for all. */
export const isConnectionError = (error: NodeJS.ErrnoException) => error.code !== undefined
const ended = () => new Error('The connection to the display has ended')

/** A connection to the X server, with promises for what has an answer. */
export class XDisplay {
  readonly root: number
  readonly size: { width: number; height: number }
  isOpen = true
  private readonly extensions = new Map<ExtensionName, Promise<Extension>>()
  private readonly atomNumbers: Record<string, number> = { ...predefinedAtoms }
  private readonly listeners = new Map<number, Set<(event: XEvent) => void>>()
  /** Questions that wait for an answer. A server that has gone gives none. */
  private readonly waiting = new Set<(error: Error) => void>()
  private shape: Extension = null

  private constructor(readonly name: string, readonly client: XClient, readonly screen: XDisplayInfo['screen'][0]) {
    this.root = screen.root
    this.size = { width: screen.pixel_width, height: screen.pixel_height }
    client.on('event', (event) => {
      // Bytes 4 to 7 of every core event are the window on which it was selected; RANDR has a time there.
      const window = event.name === 'RRScreenChangeNotify' ? event.root as number : event.rawData.readUInt32LE(4)
      for (const listener of [...(this.listeners.get(window) ?? [])]) listener(event)
    })
    client.on('end', () => this.end())
    client.on('error', (error) => { if (isConnectionError(error)) this.end() })
  }

  /** The screen that the environment names, unless another one is given. */
  static async open(name = process.env.DISPLAY): Promise<XDisplay> {
    if (!name) throw new Error('This session has no X display')
    const display = await new Promise<XDisplay>((resolve, reject) => {
      const client = x11.createClient({ display: name, shm: false }, (error, info) =>
        error ? reject(error) : resolve(new XDisplay(name, info.client, info.screen[0])))
      client.on('end', () => reject(ended()))
      // Requests about a window that has just gone are answered with errors; there is nothing left to do for it.
      client.on('error', (error) => { if (isConnectionError(error)) reject(error) })
    })
    await Promise.all(atomNames.map(async (atom) => {
      display.atomNumbers[atom] = await display.ask<number>('InternAtom', false, atom)
    }))
    return display
  }

  close(): void {
    if (!this.isOpen) return
    this.end()
    this.client.terminate()
  }

  private end(): void {
    this.isOpen = false
    for (const reject of this.waiting) reject(ended())
    this.waiting.clear()
  }

  atom(name: AtomName): number {
    return this.atomNumbers[name]
  }

  /** The same for all that a program has made on the display. */
  programOf(made: number): number {
    return (made & ~this.client.display.resource_mask) >>> 0
  }

  get ownProgram(): number {
    return this.client.display.resource_base
  }

  /** A request without an answer. */
  do(request: string, ...args: unknown[]): void {
    if (this.isOpen) this.client[request](...args)
  }

  ask<Answer>(request: string, ...args: unknown[]): Promise<Answer> {
    return this.askExtension(this.client, request, ...args)
  }

  askExtension<Answer>(extension: Extension, request: string, ...args: unknown[]): Promise<Answer> {
    return new Promise((resolve, reject) => {
      if (!this.isOpen) return reject(ended())
      this.waiting.add(reject)
      extension[request](...args, (error: Error | null, answer: Answer) => {
        this.waiting.delete(reject)
        if (error) reject(error)
        else resolve(answer)
        return true
      })
    })
  }

  /** Null when the server lacks it. */
  extension(name: ExtensionName): Promise<Extension> {
    let found = this.extensions.get(name)
    if (!found) {
      found = this.askExtension(this.client, 'require', name).catch(() => null)
      this.extensions.set(name, found)
    }
    return found
  }

  /** Waits until the server has taken in everything sent so far. */
  settled(): Promise<void> {
    return this.ask<unknown>('GetInputFocus').then(() => undefined, () => undefined)
  }

  onEvent(listener: (event: XEvent) => void): Release {
    this.client.on('event', listener)
    return () => this.client.removeListener('event', listener)
  }

  /** Events of one window. Several listeners may watch a window, with the union of their masks. */
  watch(window: number, events: number, listener: (event: XEvent) => void): Release {
    const known = this.listeners.get(window) ?? new Set()
    this.listeners.set(window, known.add(listener))
    this.select(window, events)
    return () => {
      known.delete(listener)
      if (known.size === 0 && this.listeners.get(window) === known) this.listeners.delete(window)
    }
  }

  /** Windows that come, go and change on the whole display; while nobody watches, the server sends none of it. */
  watchChildren(listener: (event: XEvent) => void): Release {
    const release = this.watch(this.root, eventsOf.rootWithChildren, listener)
    return () => {
      release()
      this.select(this.root, eventsOf.root)
    }
  }

  select(window: number, events: number): void {
    this.do('ChangeWindowAttributes', window, { eventMask: events })
  }

  /** Empty when the window has no such property, null when there is no such window. */
  property(window: number, name: AtomName): Promise<Buffer | null> {
    return this.ask<{ data: Buffer }>('GetProperty', 0, window, this.atom(name), 0, 0, 4_000_000).then(({ data }) => data, () => null)
  }

  async numbers(window: number, name: AtomName): Promise<number[]> {
    const data = await this.property(window, name)
    return Array.from({ length: (data?.length ?? 0) >> 2 }, (_, index) => data!.readUInt32LE(index * 4))
  }

  geometry(drawable: number): Promise<DrawableGeometry> {
    return this.ask('GetGeometry', drawable)
  }

  /** The window without the shadow that some toolkits draw around it themselves. */
  async visibleArea(window: number): Promise<Rectangle> {
    const [{ width, height }, [left = 0, right = 0, top = 0, bottom = 0]] =
      await Promise.all([this.geometry(window), this.numbers(window, '_GTK_FRAME_EXTENTS')])
    const isSensible = left + right < width && top + bottom < height
    return isSensible ? { x: left, y: top, width: width - left - right, height: height - top - bottom } : { x: 0, y: 0, width, height }
  }

  setNumbers(window: number, name: AtomName, type: AtomName, values: number[]): void {
    const data = Buffer.alloc(values.length * 4)
    values.forEach((value, index) => data.writeUInt32LE(value >>> 0, index * 4))
    this.do('ChangeProperty', 0, window, this.atom(name), this.atom(type), 32, data)
  }

  setText(window: number, name: AtomName, type: 'STRING' | 'UTF8_STRING', text: string): void {
    this.do('ChangeProperty', 0, window, this.atom(name), this.atom(type), 8, Buffer.from(text, type === 'STRING' ? 'latin1' : 'utf8'))
  }

  deleteProperty(window: number, name: AtomName): void {
    this.do('DeleteProperty', window, this.atom(name))
  }

  /** A message about a window to the window manager. */
  tellManager(window: number, message: AtomName, values: number[]): void {
    const data = [...values, 0, 0, 0, 0, 0].slice(0, 5).map((value) => value >>> 0)
    this.do('SendClientMessage', this.root, window, this.atom(message), 32, data)
  }

  /** To be awaited before any window is cut: each cut then happens at once. */
  async prepareCutting(): Promise<void> {
    this.shape = await this.extension('shape')
  }

  /** Reports changes of a window's outline to those who watch it. */
  watchOutline(window: number): void {
    if (this.isOpen) this.shape?.SelectInput(window, 1)
  }

  /** Cuts a window to rectangles; null makes it whole again. Some Wayland desktops want to be told separately where it takes clicks. */
  cut(window: number, rectangles: Rectangle[] | null, { alsoForClicks = false } = {}): void {
    if (!this.shape || !this.isOpen) return
    const [look, clicks] = [0, 2]
    for (const kind of alsoForClicks ? [look, clicks] : [look]) {
      if (rectangles) {
        this.shape.Rectangles(0, kind, window, 0, 0, rectangles.map((r) => [r.x, r.y, r.width, r.height]))
      } else {
        // An empty mask is the protocol's way to take a shape away.
        this.shape.Mask(0, kind, window, 0, 0, 0)
      }
    }
  }
}

export const eventsOf = {
  window: mask.StructureNotify | mask.PropertyChange | mask.FocusChange,
  properties: mask.PropertyChange,
  root: mask.PropertyChange,
  rootWithChildren: mask.PropertyChange | mask.SubstructureNotify,
}
