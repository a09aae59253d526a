import type { OutlineShape, Point, Rectangle, Release, Size } from '../desktop'
import { HoldingWindow } from './holding-window'
import type { IconPicture } from './window-icon'
import { eventsOf, type AtomName, type XDisplay, type XEvent } from './x-display'

export interface XWindowEvents {
  moved(): void
  resized(): void
  /** Also called when the focus has not changed. */
  focusChanged(focused: boolean): void
  stateChanged(): void
  /** The page has another title. */
  renamed(): void
}

interface Edges { left: number; right: number; top: number; bottom: number }

interface SizeLimits { minimum?: Size; maximum?: Size; place: Rectangle | null }

const none: Edges = { left: 0, right: 0, top: 0, bottom: 0 }
const sourceIsUser = 2
const [remove, add] = [0, 1]
const everyWorkspace = 0xffffffff
const iconic = 3
const toTop = 0
const REQUEST_ON_ITS_WAY_MS = 100
const LONGEST_ANSWER_MS = 5000
const LATE_ANSWER_MS = 1000

/** The largest that a window can be, in either direction. */
const LARGEST_SIZE = 32_767

/** One top-level window on an X display, with or without a window manager. Sizes are physical pixels. */
export class XWindow {
  /** Without the frame that the window manager draws. */
  inner: Rectangle = { x: 0, y: 0, width: 0, height: 0 }
  focused = false
  states = new Set<AtomName>()
  /** Whether the window is meant to be seen; a minimised one still is. */
  shown = false
  private edges: Edges = none
  private framed = true
  private focusable = true
  private onEveryWorkspace = false
  /** Presses under way that no hand has made. */
  private unasked = 0
  private title = ''
  private icon: IconPicture[] | null = null
  private iconified = false
  private frameMeasured: (() => void) | null = null
  private release: Release
  private holder: HoldingWindow | null = null
  private heldClosely = false
  /** The part of the window that is inside its holder. */
  private seen: Rectangle = { x: 0, y: 0, width: 0, height: 0 }
  /** The places that the holder was asked to take, from the last one on that the window manager has answered for. */
  private asked: Rectangle[] = []
  private answerTimer: NodeJS.Timeout | undefined
  private parent: number
  private outline: Rectangle[] | null = null
  /** Where the window was before it filled the screen, when no window manager remembers it. */
  private before: Rectangle | null = null

  constructor(
    private readonly x: XDisplay,
    /** The engine's own. */
    private readonly content: number,
    private readonly hasManager: () => boolean,
    private readonly events: XWindowEvents,
  ) {
    this.parent = x.root
    this.release = x.watch(content, eventsOf.window, (event) => this.handle(event))
    x.watchOutline(content)
  }

  /** The one that the window manager knows. */
  get id(): number {
    return this.holder?.id ?? this.content
  }

  /**
   * The engine shows its windows by itself. This lets it do so where nobody sees it and the window manager does not
   * look, and takes the window away again.
   *
   * `held`: the outline is that of a window around it, which the engine leaves alone. `closely`: that is only as large as what is seen.
   */
  async catch(held: { closely: boolean } | null = null): Promise<void> {
    this.x.do('ChangeWindowAttributes', this.content, { overrideRedirect: 1 })
    this.x.do('ConfigureWindow', this.content, { x: -30_000, y: -30_000 })
    if (held) await this.hold(held)
    else this.x.cut(this.content, [])
    await this.whenMapped()
    if (!held) {
      this.hide()
      this.x.do('ChangeWindowAttributes', this.content, { overrideRedirect: 0 })
    }
    const { width, height } = await this.x.ask<Size>('GetGeometry', this.content)
    this.inner = { ...this.inner, width, height }
    this.setOutline(null)
  }

  /**
   * Before the engine shows it: a compositor that has seen it on the screen keeps its picture to itself, for good, and the window
   * around it stays empty. The window manager would learn late of it on a busy machine, and frame it where it is by then.
   */
  private async hold({ closely }: { closely: boolean }): Promise<void> {
    this.release()
    this.heldClosely = closely
    this.holder = await HoldingWindow.around(this.x, this.content)
    this.parent = this.x.root
    this.release = this.x.watch(this.id, eventsOf.window, (event) => this.handle(event))
  }

  private async whenMapped(): Promise<void> {
    const { x, content } = this
    let stop = () => {}
    const appeared = new Promise<void>((resolve) => {
      stop = x.watch(content, eventsOf.window, ({ name }) => { if (name === 'MapNotify') resolve() })
    })
    const { mapState } = await x.ask<{ mapState: number }>('GetWindowAttributes', content)
    // A window manager that had just been asked to show it has dropped that request by now; so it is made once more.
    const again = setTimeout(() => x.do('MapWindow', content), 1000)
    if (mapState === 0) await appeared
    clearTimeout(again)
    stop()
  }

  /** Asks the window manager how large the frame will be, so that the first size is right. */
  async measureFrame(): Promise<void> {
    if (!this.framed || !this.hasManager()) return
    const measured = new Promise<void>((resolve) => { this.frameMeasured = resolve })
    this.x.tellManager(this.id, '_NET_REQUEST_FRAME_EXTENTS', [])
    const promised = (await this.x.numbers(this.x.root, '_NET_SUPPORTED')).includes(this.x.atom('_NET_REQUEST_FRAME_EXTENTS'))
    // Some window managers have no answer; then the frame comes on top of the size. One that promises it may be late on a busy machine.
    let impatient: NodeJS.Timeout | undefined
    await Promise.race([measured, new Promise((resolve) => { impatient = setTimeout(resolve, promised ? LONGEST_ANSWER_MS : 200) })])
    clearTimeout(impatient)
    this.frameMeasured = null
  }

  forget(): void {
    clearTimeout(this.answerTimer)
    this.release()
  }

  get frame(): Edges {
    return this.framed ? this.edges : none
  }

  get outer(): Rectangle {
    const { left, right, top, bottom } = this.frame
    const { x, y, width, height } = this.inner
    return { x: x - left, y: y - top, width: width + left + right, height: height + top + bottom }
  }

  get minimized(): boolean {
    return this.iconified || this.states.has('_NET_WM_STATE_HIDDEN')
  }

  // Looks. The window manager reads these when the window appears and most of them also later.

  setFrame(frame: boolean, resizable: boolean): void {
    this.framed = frame
    // Functions first: either all of them, or moving, minimising and closing.
    const functions = resizable ? 1 : 4 | 8 | 32
    this.x.setNumbers(this.id, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [1 | 2, functions, frame ? 1 : 0, 0, 0])
  }

  /** What the display shows in the moments before the engine's first picture; where that is see-through, what it has shown until then. */
  setBackground(color: string): void {
    const look = /^#.{6}00$/.test(color) ? { backgroundPixmap: 0 } : { backgroundPixel: opaque(color) }
    this.x.do('ChangeWindowAttributes', this.content, look)
  }

  /** Lies over what the engine shows; clicks pass through. Answers how to take it away. */
  cover(color: string): Release {
    const cover: number = this.x.client.AllocID()
    this.x.do('CreateWindow', cover, this.content, 0, 0, LARGEST_SIZE, LARGEST_SIZE, 0, 0, 0, 0, { backgroundPixel: opaque(color) })
    this.x.do('MapWindow', cover)
    return () => this.x.do('DestroyWindow', cover)
  }

  setTitle(title: string): void {
    this.title = title
    this.x.setText(this.id, 'WM_NAME', /^[ -ÿ]*$/.test(title) ? 'STRING' : 'UTF8_STRING', title)
    this.x.setText(this.id, '_NET_WM_NAME', 'UTF8_STRING', title)
  }

  setClass(name: string): void {
    this.x.setText(this.id, 'WM_CLASS', 'STRING', `${name.toLowerCase()}\0${name}\0`)
  }

  setIcon(pictures: IconPicture[]): void {
    this.icon = pictures
    this.x.setNumbers(this.id, '_NET_WM_ICON', 'CARDINAL', pictures.flatMap(({ width, height, argb }) => [width, height, ...argb]))
  }

  setFocusable(focusable: boolean): void {
    this.focusable = focusable
    this.writeFocusable()
  }

  private writeFocusable(): void {
    const focusable = this.focusable && this.unasked === 0
    // A holder hands the keyboard on by itself; given to both, menus would close as they open.
    const takesKeyboard = focusable && !this.holder
    // Flags: the input field is given, and the state in which the window first appears.
    this.x.setNumbers(this.id, 'WM_HINTS', 'WM_HINTS', [3, takesKeyboard ? 1 : 0, 1, 0, 0, 0, 0, 0, 0])
    const protocols: AtomName[] = focusable ? ['WM_DELETE_WINDOW', 'WM_TAKE_FOCUS'] : ['WM_DELETE_WINDOW']
    this.x.setNumbers(this.id, 'WM_PROTOCOLS', 'ATOM', protocols.map((name) => this.x.atom(name)))
  }

  /** Makes this a dialog of another window. */
  setParent(parent: number): void {
    this.x.setNumbers(this.id, 'WM_TRANSIENT_FOR', 'WINDOW', [parent])
    this.x.setNumbers(this.id, '_NET_WM_WINDOW_TYPE', 'ATOM', [this.x.atom('_NET_WM_WINDOW_TYPE_DIALOG')])
    this.setState(['_NET_WM_STATE_MODAL', '_NET_WM_STATE_SKIP_TASKBAR'], true)
  }

  setSizeLimits(limits: SizeLimits): void {
    // A holder's size follows from what is seen.
    if (!this.holder) this.writeSizeLimits(limits)
  }

  private writeSizeLimits({ minimum, maximum, place }: SizeLimits): void {
    const flags = (place ? 1 | 2 : 0) | (minimum ? 16 : 0) | (maximum ? 32 : 0) | 512
    const at = place ?? { x: 0, y: 0, width: 0, height: 0 }
    const northWest = 1
    this.x.setNumbers(this.id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', [
      flags, at.x, at.y, at.width, at.height, minimum?.width ?? 0, minimum?.height ?? 0, maximum?.width ?? 0, maximum?.height ?? 0,
      0, 0, 0, 0, 0, 0, 0, 0, northWest,
    ])
  }

  setState(names: AtomName[], on: boolean): void {
    for (const name of names) {
      if (on) this.states.add(name)
      else this.states.delete(name)
    }
    if (this.shown && this.hasManager()) {
      const [first, second] = names.map((name) => this.x.atom(name))
      this.x.tellManager(this.id, '_NET_WM_STATE', [on ? add : remove, first, second ?? 0, sourceIsUser])
    } else {
      this.writeStates()
    }
  }

  setEveryWorkspace(): void {
    this.onEveryWorkspace = true
    this.setState(['_NET_WM_STATE_STICKY'], true)
  }

  /** The window manager's frame window is cut as well, or it would show where the window does not. */
  setOutline(shapes: OutlineShape[] | null): void {
    this.outline = shapes && shapes.flatMap(roundedRows)
    this.applyOutline()
  }

  // What a window does.

  show(focus: boolean): void {
    if (this.shown && !this.minimized) {
      if (focus) this.activate()
      return
    }
    // A moment of 0 tells the window manager that nobody asked for the keyboard.
    if (focus) this.x.deleteProperty(this.id, '_NET_WM_USER_TIME')
    else this.x.setNumbers(this.id, '_NET_WM_USER_TIME', 'CARDINAL', [0])
    this.iconified = false
    this.states.delete('_NET_WM_STATE_HIDDEN')
    if (!this.shown) this.writeStates()
    this.shown = true
    this.x.do('MapWindow', this.id)
    if (focus) this.activate()
  }

  hide(): void {
    this.shown = false
    this.x.do('UnmapWindow', this.id)
    if (!this.hasManager()) return
    // The window manager lets go of the window when it reads this, also when it was minimised.
    this.x.do('SendEvent', this.x.root, 0, 0x180000, { name: 'UnmapNotify', event: this.x.root, wid: this.id, fromConfigure: false })
  }

  activate(): void {
    if (this.hasManager()) this.x.tellManager(this.id, '_NET_ACTIVE_WINDOW', [sourceIsUser, 0, 0])
    else {
      this.raise()
      this.x.do('SetInputFocus', this.content, 1)
    }
  }

  raise(): void {
    this.x.do('RaiseWindow', this.id)
  }

  /**
   * At each press in its page the engine asks the window manager for the keyboard and the front. When no hand has
   * pressed, whoever works in another window keeps both.
   */
  async pressUnasked(press: () => Promise<void>): Promise<void> {
    if (this.focused || !this.hasManager()) return press()
    const stack = await this.x.numbers(this.x.root, '_NET_CLIENT_LIST_STACKING')
    const goBack = () => {
      for (const above of stack.slice(stack.indexOf(this.id) + 1)) this.x.tellManager(above, '_NET_RESTACK_WINDOW', [sourceIsUser, 0, toTop])
    }
    this.unasked++
    this.writeFocusable()
    await this.x.settled()
    try {
      await press()
      goBack()
      // The engine's request takes its own way, which may be longer.
      await new Promise((resolve) => setTimeout(resolve, REQUEST_ON_ITS_WAY_MS))
    } finally {
      this.unasked--
      this.writeFocusable()
      goBack()
    }
  }

  minimize(): void {
    if (this.hasManager()) this.x.tellManager(this.id, 'WM_CHANGE_STATE', [iconic])
    else {
      this.iconified = true
      this.x.do('UnmapWindow', this.id)
      this.events.stateChanged()
    }
  }

  setMaximized(on: boolean, area: Rectangle): void {
    this.fill(['_NET_WM_STATE_MAXIMIZED_HORZ', '_NET_WM_STATE_MAXIMIZED_VERT'], on, area)
  }

  setFullScreen(on: boolean, area: Rectangle): void {
    this.fill(['_NET_WM_STATE_FULLSCREEN'], on, area)
  }

  /** Place and size with the frame around it. */
  setOuter(area: Rectangle): void {
    const { left, right, top, bottom } = this.frame
    const next = { x: area.x, y: area.y, width: Math.max(1, area.width - left - right), height: Math.max(1, area.height - top - bottom) }
    this.inner = { ...next, x: next.x + left, y: next.y + top }
    if (this.holder) this.applyOutline()
    else this.x.do('ConfigureWindow', this.id, next)
  }

  private fill(names: AtomName[], on: boolean, area: Rectangle): void {
    const was = names.every((name) => this.states.has(name))
    this.setState(names, on)
    if (this.hasManager() || was === on) return
    if (on) this.before ??= this.outer
    this.setOuter(on ? area : this.before ?? area)
    if (!on) this.before = null
    this.events.stateChanged()
  }

  private writeStates(): void {
    this.x.setNumbers(this.id, '_NET_WM_STATE', 'ATOM', [...this.states].map((name) => this.x.atom(name)))
    // Window managers forget it with a window that is hidden.
    if (this.onEveryWorkspace) this.x.setNumbers(this.id, '_NET_WM_DESKTOP', 'CARDINAL', [everyWorkspace])
  }

  private applyOutline(): void {
    if (this.holder) return this.fitHolder(this.holder)
    this.x.cut(this.id, this.outline)
    if (this.parent !== this.x.root) this.x.cut(this.parent, this.outline)
  }

  private fitHolder(holder: HoldingWindow): void {
    const { inner, outline } = this
    this.seen = this.heldClosely && outline?.length ? around(outline) : { x: 0, y: 0, width: inner.width, height: inner.height }
    const place = { ...this.seen, x: inner.x + this.seen.x, y: inner.y + this.seen.y }
    const last = this.asked.at(-1)
    if (!last || !isAt(last, place) || last.width !== place.width || last.height !== place.height) this.asked.push(place)
    this.writeSizeLimits({ minimum: place, maximum: place, place })
    holder.fit(place, inner, this.seen, outline)
    if (this.parent !== this.x.root) this.x.cut(this.parent, outline)
  }

  /** The engine takes the outline away whenever it learns of a new size. */
  private keepOutline(event: XEvent): void {
    const bounding = 0
    if (!this.outline || event.kind !== bounding) return
    const whole = around(this.outline)
    const same = event.shaped && event.x === whole.x && event.y === whole.y && event.width === whole.width && event.height === whole.height
    if (!same) this.applyOutline()
  }

  private handle(event: XEvent): void {
    const sentByManager = (event.rawData[0] & 0x80) !== 0
    switch (event.name) {
      case 'ConfigureNotify': {
        const size = this.holder ? this.inner : { width: event.width as number, height: event.height as number }
        const resized = size.width !== this.inner.width || size.height !== this.inner.height
        this.inner = { ...this.inner, width: size.width, height: size.height }
        if (resized) this.events.resized()
        // The window manager reports places on the screen, the server those inside the frame window.
        if (sentByManager || this.parent === this.x.root) this.moveTo(event.x as number, event.y as number)
        else this.readPlace()
        return
      }
      case 'ReparentNotify':
        this.parent = event.parent as number
        if (this.outline) this.applyOutline()
        return
      case 'MapNotify':
        if (this.shown) this.readPlace()
        else this.hide()
        return
      case 'FocusIn':
      case 'FocusOut': {
        const [inferior, pointer] = [2, 5]
        if (event.detail === inferior || event.detail as number >= pointer) return
        this.focused = event.name === 'FocusIn'
        return this.events.focusChanged(this.focused)
      }
      case 'ClientMessage':
        return this.holder?.passOn(event)
      case 'ShapeNotify':
        return this.keepOutline(event)
      case 'PropertyNotify':
        if (event.atom === this.x.atom('_NET_WM_STATE')) void this.readStates()
        else if (event.atom === this.x.atom('_NET_FRAME_EXTENTS')) void this.readFrame()
        else if (event.atom === this.x.atom('_NET_WM_NAME')) void this.keepTitle()
        else if (event.atom === this.x.atom('_NET_WM_ICON')) void this.keepIcon()
    }
  }

  /** A hidden window keeps the place where it was; what the window manager does with it meanwhile says nothing. */
  private moveTo(left: number, top: number): void {
    if (this.holder && this.isOnItsWay({ x: left, y: top })) return
    const [x, y] = this.holder ? [left - this.seen.x, top - this.seen.y] : [left, top]
    if (!this.shown || (x === this.inner.x && y === this.inner.y)) return
    this.inner = { ...this.inner, x, y }
    this.events.moved()
  }

  /**
   * The window manager may answer for an earlier place when the holder has been asked to take the next one, and some first fit the new
   * size into the screen. Nobody has moved the window then. Should the last place be refused, the true one is read a little later.
   */
  private isOnItsWay(place: Point): boolean {
    this.asked.splice(0, this.asked.findIndex((each) => isAt(each, place)))
    if (this.asked.length < 2) return false
    clearTimeout(this.answerTimer)
    this.answerTimer = setTimeout(() => {
      this.asked = []
      this.readPlace()
    }, LATE_ANSWER_MS)
    return true
  }

  private readPlace(): void {
    this.x.ask<{ destX: number; destY: number }>('TranslateCoordinates', this.id, this.x.root, 0, 0).then(
      (place) => this.moveTo(place.destX, place.destY),
      () => {},
    )
  }

  private async readFrame(): Promise<void> {
    const [left, right, top, bottom] = await this.x.numbers(this.id, '_NET_FRAME_EXTENTS')
    // Hidden windows have no frame; they get the same one back.
    if (bottom === undefined || !(this.shown || this.frameMeasured)) return
    this.edges = { left, right, top, bottom }
    this.frameMeasured?.()
  }

  private async readStates(): Promise<void> {
    const numbers = new Set(await this.x.numbers(this.id, '_NET_WM_STATE'))
    // The window manager strips hidden windows of their states; they get them back when they are shown.
    if (!this.shown) return
    this.states = new Set(stateNames.filter((name) => numbers.has(this.x.atom(name))))
    this.events.stateChanged()
  }

  /** The engine renames a window whenever the page's own title changes. */
  private async keepTitle(): Promise<void> {
    const title = (await this.x.property(this.id, '_NET_WM_NAME'))?.toString('utf8')
    if (!this.title || title === undefined || title === this.title) return
    this.setTitle(this.title)
    this.events.renamed()
  }

  /** The same with the page's own icon. */
  private async keepIcon(): Promise<void> {
    if (!this.icon) return
    const length = this.icon.reduce((sum, { argb }) => sum + 2 + argb.length, 0)
    const now = await this.x.property(this.id, '_NET_WM_ICON')
    if (this.icon && now && now.length !== length * 4) this.setIcon(this.icon)
  }
}

const stateNames: AtomName[] = [
  '_NET_WM_STATE_ABOVE', '_NET_WM_STATE_FULLSCREEN', '_NET_WM_STATE_HIDDEN', '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT', '_NET_WM_STATE_MODAL', '_NET_WM_STATE_SKIP_PAGER', '_NET_WM_STATE_SKIP_TASKBAR', '_NET_WM_STATE_STICKY',
]

/** Under a compositor the engine's windows have a fourth byte, without which the desktop shines through. */
const opaque = (color: string) => parseInt(`ff${color.slice(1, 7)}`, 16)

const isAt = (one: Point, other: Point) => one.x === other.x && one.y === other.y

function around(rectangles: Rectangle[]): Rectangle {
  if (rectangles.length === 0) return { x: 0, y: 0, width: 0, height: 0 }
  const x = Math.min(...rectangles.map((one) => one.x))
  const y = Math.min(...rectangles.map((one) => one.y))
  return {
    x, y,
    width: Math.max(...rectangles.map((one) => one.x + one.width)) - x,
    height: Math.max(...rectangles.map((one) => one.y + one.height)) - y,
  }
}

/** A rounded rectangle as the rows of pixels that the server's cutting takes. */
function roundedRows(shape: OutlineShape): Rectangle[] {
  const x = Math.round(shape.x)
  const y = Math.round(shape.y)
  const width = Math.round(shape.width)
  const height = Math.round(shape.height)
  const radius = Math.max(0, Math.min(Math.round(shape.radius), Math.floor(width / 2), Math.floor(height / 2)))
  const rows: Rectangle[] = []
  for (let row = 0; row < radius; row++) {
    const inset = Math.round(radius - Math.sqrt(radius ** 2 - (radius - row - 0.5) ** 2))
    const [left, across] = [x + inset, width - 2 * inset]
    if (across <= 0) continue
    rows.push({ x: left, y: y + row, width: across, height: 1 }, { x: left, y: y + height - 1 - row, width: across, height: 1 })
  }
  if (height > 2 * radius) rows.push({ x, y: y + radius, width, height: height - 2 * radius })
  return rows
}
