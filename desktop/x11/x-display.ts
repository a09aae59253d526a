import x11, { type XClient, type XEvent } from 'x11'
import type { Rectangle, Release } from '../desktop'

export type { XEvent }

const mask = x11.eventMask

const atomNames = [
  'UTF8_STRING', 'WM_PROTOCOLS', 'WM_DELETE_WINDOW', 'WM_TAKE_FOCUS', 'WM_STATE', 'WM_CHANGE_STATE', '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW', '_NET_CURRENT_DESKTOP', '_NET_FRAME_EXTENTS', '_NET_REQUEST_FRAME_EXTENTS', '_NET_SUPPORTING_WM_CHECK', '_NET_WM_DESKTOP',
  '_NET_WM_ICON', '_NET_WM_ICON_NAME', '_NET_WM_NAME', '_NET_WM_PID', '_NET_WM_STATE', '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_FULLSCREEN', '_NET_WM_STATE_HIDDEN', '_NET_WM_STATE_MAXIMIZED_HORZ', '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WM_STATE_MODAL', '_NET_WM_STATE_SKIP_PAGER', '_NET_WM_STATE_SKIP_TASKBAR', '_NET_WM_STATE_STICKY', '_NET_WM_USER_TIME', '_NET_WM_WINDOW_TYPE',
  '_NET_WM_WINDOW_TYPE_DIALOG', '_NET_WORKAREA',
  'RESOURCE_MANAGER',
] as const
const predefinedAtoms = {
  CARDINAL: 6, ATOM: 4, STRING: 31, WINDOW: 33, WM_CLASS: 67, WM_HINTS: 35, WM_NAME: 39, WM_NORMAL_HINTS: 40, WM_SIZE_HINTS: 41,
  WM_TRANSIENT_FOR: 68,
}

export type AtomName = (typeof atomNames)[number] | keyof typeof predefinedAtoms

interface Property { type: number; format: number; data: Buffer }

type Extension = Record<string, (...args: unknown[]) => unknown> & { [group: string]: unknown }

/** A connection to the X server with the few requests that the desktop layer needs, as promises. */
export class XDisplay {
  readonly root: number
  readonly size: { width: number; height: number }
  private readonly listeners = new Map<number, Set<(event: XEvent) => void>>()
  private ended = false

  private constructor(
    private readonly client: XClient,
    screen: { root: number; pixel_width: number; pixel_height: number },
    private readonly atomNumbers: Record<string, number>,
    private readonly shape: Extension | null,
    readonly randr: Extension | null,
  ) {
    this.root = screen.root
    this.size = { width: screen.pixel_width, height: screen.pixel_height }
    client.on('event', (event) => {
      // Bytes 4 to 7 of every core event are the window on which it was selected; RANDR has a time there.
      const window = event.name === 'RRScreenChangeNotify' ? event.root as number : event.rawData.readUInt32LE(4)
      for (const listener of [...(this.listeners.get(window) ?? [])]) listener(event)
    })
    client.on('end', () => { this.ended = true })
  }

  static async open(name: string): Promise<XDisplay> {
    const info = await new Promise<{ client: XClient; screen: { root: number; pixel_width: number; pixel_height: number }[] }>(
      (resolve, reject) => {
        const client = x11.createClient({ display: name, shm: false }, (error, display) => error ? reject(error) : resolve(display))
        // Requests about a window that has just gone are answered with errors; there is nothing left to do for it.
        client.on('error', () => {})
      })
    const { client } = info
    const atoms: Record<string, number> = { ...predefinedAtoms }
    await Promise.all(atomNames.map((atom) => new Promise<void>((resolve, reject) =>
      client.InternAtom(false, atom, (error, number) => {
        if (error) return reject(error)
        atoms[atom] = number
        resolve()
      }))))
    const extension = (extensionName: string) => new Promise<Extension | null>((resolve) =>
      client.require(extensionName, (error, found) => resolve(error ? null : found as Extension)))
    return new XDisplay(client, info.screen[0], atoms, await extension('shape'), await extension('randr'))
  }

  close(): void {
    if (this.ended) return
    this.ended = true
    this.client.terminate()
  }

  atom(name: AtomName): number {
    return this.atomNumbers[name]
  }

  /** A request without an answer. */
  do(request: string, ...args: unknown[]): void {
    if (!this.ended) this.client[request](...args)
  }

  ask<Answer>(request: string, ...args: unknown[]): Promise<Answer> {
    return new Promise((resolve, reject) => {
      if (this.ended) return reject(new Error('The connection to the display has ended'))
      this.client[request](...args, (error: Error | null, answer: Answer) => {
        if (error) reject(error)
        else resolve(answer)
        return true
      })
    })
  }

  askRandr<Answer>(request: string, ...args: unknown[]): Promise<Answer> {
    return new Promise((resolve, reject) => {
      if (!this.randr || this.ended) return reject(new Error('The display has no RANDR extension'))
      this.randr[request](...args, (error: Error | null, answer: Answer) => error ? reject(error) : resolve(answer))
    })
  }

  /** Waits until the server has taken in everything sent so far. */
  settled(): Promise<void> {
    return this.ask<unknown>('GetInputFocus').then(() => undefined, () => undefined)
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

  async property(window: number, name: AtomName): Promise<Property | null> {
    const found = await this.ask<{ type: number; bytesAfter: number; data: Buffer; format?: number }>(
      'GetProperty', 0, window, this.atom(name), 0, 0, 1_000_000).catch(() => null)
    return found && found.type !== 0 ? { type: found.type, format: found.format ?? 32, data: found.data } : null
  }

  async numbers(window: number, name: AtomName): Promise<number[]> {
    const data = (await this.property(window, name))?.data
    if (!data) return []
    return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4))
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

  /** Reports changes of a window's outline to those who watch it. */
  watchOutline(window: number): void {
    if (!this.ended) this.shape?.SelectInput(window, 1)
  }

  /** Cuts a window to rectangles; null makes it whole again. */
  cut(window: number, rectangles: Rectangle[] | null): void {
    if (!this.shape || this.ended) return
    if (rectangles) {
      this.shape.Rectangles(0, 0, window, 0, 0, rectangles.map((r) => [r.x, r.y, r.width, r.height]))
    } else {
      // An empty mask is the protocol's way to take a shape away.
      this.shape.Mask(0, 0, window, 0, 0, 0)
    }
  }
}

export const eventsOf = {
  window: mask.StructureNotify | mask.PropertyChange | mask.FocusChange,
  properties: mask.PropertyChange,
  root: mask.PropertyChange,
  rootWithChildren: mask.PropertyChange | mask.SubstructureNotify,
}
