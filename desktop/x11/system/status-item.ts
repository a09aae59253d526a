/*
 * Shows a tray icon and its menu through two objects on the session bus, which panels read and
 * call back on clicks. `StatusItem` exports both, takes a bus name and registers it with the
 * watcher, again when the watcher gets a new owner, and reports the outcome through `onShown`.
 * `update` writes the fields that the panel reads and then emits the change signals. A click on
 * the icon ends in `TrayEvents`, one on a menu entry in that entry's `run`.
 */
import { interface as service, Variant, type MessageBus } from 'dbus-next'
import type { MenuEntry, Release } from '../../desktop'
import { readPng, scalePicture } from './png'
import type { BusTarget, SessionBus } from './session-bus'
import type { TrayContent, TrayEvents } from './tray-content'

const WATCHER: BusTarget = {
  service: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
}
const ITEM_PATH = '/StatusNotifierItem'
const MENU_PATH = '/StatusNotifierMenu'
const ICON_EDGES = [24, 48]

type Pixmap = [width: number, height: number, pixels: Buffer]

/** Panels that show items of the session bus ask this object for everything. */
class ItemInterface extends service.Interface {
  Category = 'ApplicationStatus'
  Status = 'Active'
  IconName = ''
  ItemIsMenu = false
  Menu = MENU_PATH
  WindowId = 0
  pixmaps: Pixmap[] = []
  tooltip = ''

  constructor(readonly Id: string, private readonly events: TrayEvents) {
    super('org.kde.StatusNotifierItem')
  }

  /**
   * Getters, so that a read gives the present value and `update` only has to assign and signal.
   * The tooltip's four parts are icon name, pictures, title and text; only the title is filled.
   */
  get Title() { return this.tooltip }
  get IconPixmap() { return this.pixmaps }
  get ToolTip() { return ['', [], this.tooltip, ''] }
  Activate(_x: number, _y: number) { this.events.click() }
  SecondaryActivate(_x: number, _y: number) { this.events.click() }
  /**
   * Empty because the panel draws the menu itself, from the object that `Menu` names.
   */
  ContextMenu(_x: number, _y: number) {}
  Scroll(_delta: number, _orientation: string) {}
  /**
   * Configured as signals below, these emit when called, with what they return as the body:
   * nothing here, so the panel has to read the property anew.
   */
  NewIcon() {}
  NewTitle() {}
  NewToolTip() {}
}
const read = (signature: string) => ({ signature, access: service.ACCESS_READ as 'read' })
ItemInterface.configureMembers({
  properties: {
    Category: read('s'), Id: read('s'), Title: read('s'), Status: read('s'), WindowId: read('i'), IconName: read('s'),
    IconPixmap: read('a(iiay)'), ToolTip: read('(sa(iiay)ss)'), ItemIsMenu: read('b'), Menu: read('o'),
  },
  methods: {
    Activate: { inSignature: 'ii' }, SecondaryActivate: { inSignature: 'ii' }, ContextMenu: { inSignature: 'ii' }, Scroll: { inSignature: 'is' },
  },
  signals: { NewIcon: { signature: '' }, NewTitle: { signature: '' }, NewToolTip: { signature: '' } },
})

type Properties = Record<string, Variant>
type MenuNode = [id: number, properties: Properties, children: Variant<MenuNode>[]]

/** The menu, which the panel draws. Entries are numbered from 1; 0 is the menu itself. */
class MenuInterface extends service.Interface {
  Version = 3
  TextDirection = 'ltr'
  Status = 'normal'
  IconThemePath: string[] = []
  private entries: MenuEntry[] = []
  private revision = 1

  constructor() {
    super('com.canonical.dbusmenu')
  }

  replace(entries: MenuEntry[]): void {
    this.entries = entries
    // Must grow before the signal, which carries it: by this number a panel tells a new layout
    // from the one it has.
    this.revision++
    this.LayoutUpdated()
  }

  private properties(id: number): Properties {
    if (id === 0) return { 'children-display': new Variant('s', 'submenu') }
    const entry = this.entries[id - 1]
    // A panel may still ask for an id that a shorter menu no longer has; it gets no properties
    // instead of an error.
    if (!entry) return {}
    if (entry === 'separator') return { type: new Variant('s', 'separator') }
    // A single underscore would mark the next letter as the entry's key.
    return { label: new Variant('s', entry.label.replaceAll('_', '__')), enabled: new Variant('b', entry.enabled ?? true) }
  }

  /**
   * The menu is flat, so only parent 0 has children, and depth 0 asks for the node alone. With two
   * entries, parent 0 and depth -1 give the children 1 and 2, each with an empty list of its own.
   */
  GetLayout(parent: number, depth: number, _names: string[]): [number, MenuNode] {
    const children = parent === 0 && depth !== 0
      ? this.entries.map((_, index) => new Variant<MenuNode>('(ia{sv}av)', [index + 1, this.properties(index + 1), []]))
      : []
    return [this.revision, [parent, this.properties(parent), children]]
  }
  GetGroupProperties(ids: number[], _names: string[]) {
    const wanted = ids.length ? ids : [0, ...this.entries.map((_, index) => index + 1)]
    return wanted.map((id) => [id, this.properties(id)])
  }
  GetProperty(id: number, name: string) { return this.properties(id)[name] ?? new Variant('s', '') }
  Event(id: number, kind: string, _data: unknown, _time: number) {
    const entry = this.entries[id - 1]
    // Other kinds of event, such as hovering, are ignored, and so is id 0, which finds no entry. A
    // disabled entry doesn't run even if the panel reports a click on it.
    if (kind === 'clicked' && entry && entry !== 'separator' && entry.enabled !== false) entry.run()
  }
  EventGroup(events: [number, string, unknown, number][]) {
    for (const event of events) this.Event(...event)
    return []
  }
  AboutToShow(_id: number) { return false }
  AboutToShowGroup(_ids: number[]) { return [[], []] }
  LayoutUpdated() { return [this.revision, 0] }
}
MenuInterface.configureMembers({
  properties: { Version: read('u'), TextDirection: read('s'), Status: read('s'), IconThemePath: read('as') },
  methods: {
    GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
    GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
    GetProperty: { inSignature: 'is', outSignature: 'v' },
    Event: { inSignature: 'isvu' },
    EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
    AboutToShow: { inSignature: 'i', outSignature: 'b' },
    AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
  },
  signals: { LayoutUpdated: { signature: 'ui' } },
})

/**
 * Keeps the bus names within one process apart: the second item of process 4242 is
 * `org.kde.StatusNotifierItem-4242-2`.
 */
let items = 0

/** The tray icon of desktops whose panel watches the session bus. It comes and goes with that panel. */
export class StatusItem {
  private readonly item: ItemInterface
  private readonly menu = new MenuInterface()
  private readonly name = `org.kde.StatusNotifierItem-${process.pid}-${++items}`
  private connection: MessageBus | null = null
  private removed = false
  private stopWatching: Release = () => {}

  constructor(private readonly bus: SessionBus, id: string, events: TrayEvents, private readonly onShown: (shown: boolean) => void) {
    this.item = new ItemInterface(id, events)
  }

  async start(): Promise<void> {
    const bus = await this.bus.connect()
    if (!bus || this.removed) return
    this.connection = bus
    // Both objects must stand before the item is registered, as the panel may read them at once.
    bus.export(ITEM_PATH, this.item)
    bus.export(MENU_PATH, this.menu)
    await bus.requestName(this.name, 0)
    // Watched before the first registration, so that a watcher which starts in between isn't
    // missed. The signal carries name, old owner and new owner; the last is empty when the watcher
    // has gone.
    this.stopWatching = await this.bus.onSignal({ service: 'org.freedesktop.DBus', interface: 'org.freedesktop.DBus' }, 'NameOwnerChanged', ([name, , owner]) => {
      if (name !== WATCHER.service || this.removed) return
      if (owner) void this.register()
      else this.onShown(false)
    })
    await this.register()
  }

  update({ icon, tooltip, menu }: TrayContent): void {
    const picture = readPng(icon)
    this.item.pixmaps = ICON_EDGES.map((edge) => [edge, edge, argb(scalePicture(picture, edge).pixels)])
    this.item.tooltip = tooltip
    this.menu.replace(menu)
    this.item.NewIcon()
    this.item.NewTitle()
    this.item.NewToolTip()
  }

  remove(): void {
    this.removed = true
    const connection = this.connection
    this.connection = null
    this.stopWatching()
    if (!connection) return
    connection.unexport(ITEM_PATH, this.item)
    connection.unexport(MENU_PATH, this.menu)
    connection.releaseName(this.name).catch(() => {})
  }

  /**
   * The call fails when no watcher runs. That is reported as not shown instead of thrown, and the
   * next owner of the watcher's name brings another try.
   */
  private async register(): Promise<void> {
    try {
      await this.bus.call(WATCHER, 'RegisterStatusNotifierItem', { signature: 's', body: [this.name] })
      this.onShown(true)
    } catch {
      this.onShown(false)
    }
  }
}

/** Alpha first, as these panels read it. */
function argb(rgba: Uint8Array): Buffer {
  const pixels = Buffer.alloc(rgba.length)
  for (let at = 0; at < rgba.length; at += 4) {
    // Alpha moves from last to first: 10, 20, 30, 255 becomes 255, 10, 20, 30.
    pixels[at] = rgba[at + 3]
    pixels.set(rgba.subarray(at, at + 3), at + 1)
  }
  return pixels
}
