import type { Desktop, DesktopWindow, MenuEntry, OutlineShape, Point, Rectangle, Release, Size, WindowEvents, WindowOptions } from '../desktop'
import { EnginePage } from './engine-page'
import type { EnginePipe } from './engine-pipe'
import type { HostChannels, PageWishes } from './page-channels'
import { PageInput } from './page-input'
import type { XDisplay } from './x-display'
import { toLogical } from './x-displays'
import { windowIcon } from './window-icon'
import { XWindow } from './x-window'

type Listeners = { [Name in keyof WindowEvents]?: Set<(...values: WindowEvents[Name]) => void> }

export interface Surroundings {
  pipe: EnginePipe
  x: XDisplay
  name: string
  channels: HostChannels
  scaleFactor: number
  isWayland: boolean
  hasManager(): boolean
  /** Whether a window that appears now comes to the front without the keyboard. */
  leavesKeyboard(): boolean
  /** To the user's other program that had it last. */
  giveKeyboardBack(): void
  displays: Desktop['displays']
  openOutside(url: string): void
  /** `at`: in physical pixels. Settles when the menu has gone and its entry has run. */
  showMenu(entries: MenuEntry[], at: Point): Promise<void>
  onGone(window: PageWindow): void
  /** The engine is not ended before this has settled. */
  beforeEnd(parting: Promise<void>): void
}

/** The engine learns of the focus a little later than this side. */
const FOCUS_ON_ITS_WAY_MS = 50
/** By then what the page shows is no longer waited for. */
const LONGEST_FIRST_PICTURES_MS = 1000

let lastId = 0

/** A page of the engine together with its window on the display. */
export class PageWindow implements DesktopWindow, PageWishes {
  readonly id = ++lastId
  readonly url: string
  title: string
  readonly input = new PageInput(
    (method, values) => this.page.callUntilGone(method, values),
    (press) => this.window ? this.window.pressUnasked(press) : press(),
  )
  private readonly listeners: Listeners = {}
  private readonly releases: Release[] = []
  /** What the page needs for as long as it puts down what it holds. */
  private readonly lastReleases: Release[] = []
  /** Events that came before the window was handed over. */
  private early: (() => void)[] | null = []
  private readonly page: EnginePage
  private window: XWindow | null = null
  private gone = false
  private wantsVisible = false
  /** Whether somebody has chosen its place; until then the window manager may. */
  private hasPlace = false
  private listening = false
  private wasMinimized = false
  /** Minimised since it last had the keyboard. */
  private lostKeys = false
  private wasFullScreen = false
  /** When its dialog came over it. */
  private hadKeyboard = false
  private guard: (() => boolean | Promise<boolean>) | null = null
  private asking = false
  private closeAllowed = false
  private dragFrom: { x: number; y: number } | null = null
  private hasBeenSeen = false
  private readonly boxes: PageWindow[] = []

  constructor(private readonly options: WindowOptions, private readonly around: Surroundings) {
    this.url = options.url
    this.title = options.title
    this.page = new EnginePage(around.pipe, {
      painted: () => this.emit('ready-to-show'),
      loaded: () => {
        if (this.guard) this.page.askBeforeClosing()
        this.emit('loaded')
      },
      failed: (reason) => this.emit('load-failed', reason),
      crashed: (reason) => this.emit('crashed', reason),
      closing: () => {
        if (!this.closeAllowed) void this.askGuard()
        return this.closeAllowed
      },
      opening: (url) => this.leave(url),
    })
  }

  // Birth: first the page, which starts to load at once, then the window.

  adoptPage(session: string, target: string, script: string): Promise<void> {
    return this.page.adopt(session, target, { script, background: this.options.background })
  }

  async adoptWindow(systemId: number): Promise<void> {
    const { x, hasManager } = this.around
    const window: XWindow = new XWindow(x, systemId, hasManager, {
      moved: () => this.listening && this.emit('moved'),
      resized: () => this.listening && this.emit('resized'),
      focusChanged: (focused) => {
        if (!this.listening) return
        if (focused) this.giveBackKeys().catch(() => {})
        this.emit(focused ? 'focus' : 'blur')
      },
      stateChanged: () => this.listening && this.reportStates(),
      renamed: () => void this.takePagesTitle().catch(() => {}),
    })
    this.window = window
    // Wayland desktops give a window the clicks on its whole area, also on what is cut away.
    await window.catch(this.options.transparent ? { closely: this.around.isWayland } : null)
    this.applyLooks()
    await window.measureFrame()
    this.setBounds(this.options.bounds)
    this.listening = true
    if (this.wantsVisible) this.show()
    this.showIcon()
    void this.takePagesTitle().catch(() => {})
  }

  private async takePagesTitle(): Promise<void> {
    if (!this.options.namedByPage) return
    const title = await this.page.read<string>('document.title')
    if (!title) return
    this.title = title
    this.window?.setTitle(title)
  }

  /** For whoever set something up for this window; unlike 'closed' it does not wait for the window to be handed over. */
  onceGone(release: Release): void {
    this.releases.push(release)
  }

  /** The same for what the page itself still needs after its window has gone. */
  oncePageIsGone(release: Release): void {
    this.lastReleases.push(release)
  }

  /** Called when whoever asked for the window has it and could subscribe. */
  handOver(): void {
    const early = this.early ?? []
    this.early = null
    for (const emit of early) emit()
  }

  private applyLooks(): void {
    const { options, window } = this
    if (!window) return
    window.setClass(this.around.name)
    if (options.background) window.setBackground(options.background)
    window.setTitle(options.title)
    window.setFrame(options.frame !== false, options.resizable !== false)
    window.setFocusable(options.focusable !== false)
    if (options.alwaysOnTop) window.setState(['_NET_WM_STATE_ABOVE'], true)
    if (options.inTaskbar === false) this.setInTaskbar(false)
    if (options.onAllWorkspaces) window.setEveryWorkspace()
  }

  private showIcon(): void {
    const { icon } = this.options
    if (!icon) return
    // Reading and scaling it keeps the host busy, which has the page to serve until then.
    this.on('ready-to-show', () => {
      try {
        this.window?.setIcon(windowIcon(icon))
      } catch (error) {
        console.error('[desktop] The window icon could not be read:', error)
      }
    })
  }

  belongsTo(session: string): boolean {
    return this.page.belongsTo(session)
  }

  // State.

  get systemId(): number | null {
    return this.window?.id ?? null
  }

  isGone(): boolean {
    return this.gone
  }

  isLoading(): boolean {
    return this.page.isLoading
  }

  whenLoaded(): Promise<void> {
    if (this.gone) return Promise.reject(new Error('The window is gone'))
    if (this.page.failure) return Promise.reject(new Error(this.page.failure))
    if (!this.page.isLoading) return Promise.resolve()
    return new Promise((resolve, reject) => {
      const releases = [
        this.on('loaded', () => settle(resolve)),
        this.on('load-failed', (reason) => settle(() => reject(new Error(reason)))),
        this.on('closed', () => settle(() => reject(new Error('The window was closed before its page had loaded')))),
      ]
      const settle = (finish: () => void) => {
        for (const release of releases) release()
        finish()
      }
    })
  }

  isVisible(): boolean {
    return !this.gone && this.wantsVisible && !this.isMinimized()
  }

  isFocused(): boolean {
    return !this.gone && (this.window?.focused ?? false)
  }

  isMinimized(): boolean {
    return this.window?.minimized ?? false
  }

  isMaximized(): boolean {
    return this.window?.states.has('_NET_WM_STATE_MAXIMIZED_VERT') ?? false
  }

  isFullScreen(): boolean {
    return this.window?.states.has('_NET_WM_STATE_FULLSCREEN') ?? false
  }

  bounds(): Rectangle {
    return toLogical(this.window?.outer ?? { x: 0, y: 0, width: 0, height: 0 }, this.around.scaleFactor)
  }

  // Orders. A window that is gone takes none.

  show({ focus }: { focus?: boolean } = {}): void {
    const leavesKeyboard = focus === undefined && this.around.leavesKeyboard()
    this.wantsVisible = true
    if (!this.window) return
    // Where it was before it was hidden; the window manager has forgotten it.
    if (!this.window.shown && !this.isMaximized() && !this.isFullScreen()) this.setBounds({})
    this.hasPlace = true
    if (!this.hasBeenSeen) this.hideFirstPictures(this.window)
    this.window.show(focus ?? (this.options.focusable !== false && !leavesKeyboard))
    if (leavesKeyboard) this.raise()
    // A window manager keeps a box over a window only when it knew that window first.
    for (const box of this.boxes) box.comeOver(this)
  }

  /** However long its page has been painted, the engine first shows a white picture of its own, which flashes in dark windows. */
  private hideFirstPictures(window: XWindow): void {
    this.hasBeenSeen = true
    const { background, transparent } = this.options
    if (!background || transparent) return
    const uncover = window.cover(background)
    const expression = 'new Promise((seen) => requestAnimationFrame(() => requestAnimationFrame(() => requestAnimationFrame(seen))))'
    const impatient = new Promise((resolve) => setTimeout(resolve, LONGEST_FIRST_PICTURES_MS).unref())
    void Promise.race([this.page.read(expression), impatient]).catch(() => {}).finally(uncover)
  }

  hide(): void {
    this.wantsVisible = false
    this.window?.hide()
  }

  /** While a box stands over this window, the keyboard is the box's. */
  focus(): void {
    const box = this.boxes.at(-1)
    if (box) box.focus()
    else this.window?.activate()
  }

  raise(): void {
    this.window?.raise()
    for (const box of this.boxes) box.raise()
  }

  minimize(): void {
    this.window?.minimize()
  }

  restore(): void {
    if (this.isMinimized()) this.show()
    else if (this.isMaximized()) this.window?.setMaximized(false, this.physicalArea('workArea'))
  }

  maximize(): void {
    this.window?.setMaximized(true, this.physicalArea('workArea'))
  }

  setFullScreen(full: boolean): void {
    this.window?.setFullScreen(full, this.physicalArea('bounds'))
  }

  setBounds(bounds: Partial<Rectangle>): void {
    if (!this.window) return
    this.hasPlace ||= bounds.x !== undefined || bounds.y !== undefined
    const area = this.toPhysical({ ...this.bounds(), ...bounds })
    const { resizable = true, minimumSize, maximumSize } = this.options
    const inner = {
      width: area.width - this.window.frame.left - this.window.frame.right,
      height: area.height - this.window.frame.top - this.window.frame.bottom,
    }
    this.window.setSizeLimits({
      minimum: resizable ? minimumSize && this.toPhysical({ x: 0, y: 0, ...minimumSize }) : inner,
      maximum: resizable ? maximumSize && this.toPhysical({ x: 0, y: 0, ...maximumSize }) : inner,
      place: this.hasPlace ? area : null,
    })
    this.window.setOuter(area)
  }

  setFocusable(focusable: boolean): void {
    this.window?.setFocusable(focusable)
    if (!focusable && this.isFocused()) this.around.giveKeyboardBack()
  }

  setInTaskbar(inTaskbar: boolean): void {
    this.window?.setState(['_NET_WM_STATE_SKIP_TASKBAR', '_NET_WM_STATE_SKIP_PAGER'], !inTaskbar)
  }

  setUnderDialog(isUnder: boolean): void {
    if (!this.options.alwaysOnTop) return
    this.window?.setState(['_NET_WM_STATE_ABOVE'], !isUnder)
    // Window managers give the keyboard to any other window after the dialog.
    if (isUnder) this.hadKeyboard = this.isFocused()
    else if (this.hadKeyboard) this.focus()
  }

  setOutline(shapes: OutlineShape[] | null): void {
    const { scaleFactor } = this.around
    this.window?.setOutline(shapes && shapes.map((shape) => ({ ...this.toPhysical(shape), radius: shape.radius * scaleFactor })))
  }

  setIgnoreMouse(): void {
    // X11 has nothing for it that works with every window manager; see Desktop.abilities.
  }

  setHiddenFromCapture(): void {
    // X11 shows every window to every program; see Desktop.abilities.
  }

  reload(): void {
    this.page.reload(this.url)
  }

  awaitAnswer(): Promise<string> {
    return this.page.awaitAnswer()
  }

  /** Stays above another window, which takes no clicks and keys until this one has gone. */
  standOver(parent: PageWindow): void {
    this.setParent(parent)
    const ignore = (on: boolean) => void parent.page.call('Input.setIgnoreInputEvents', { ignore: on }).catch(() => {})
    ignore(true)
    parent.boxes.push(this)
    this.on('closed', () => {
      parent.boxes.splice(parent.boxes.indexOf(this), 1)
      ignore(false)
      if (parent.isVisible()) parent.focus()
    })
  }

  private setParent(parent: PageWindow): void {
    if (parent.window) this.window?.setParent(parent.window.id)
  }

  private comeOver(parent: PageWindow): void {
    this.setParent(parent)
    this.raise()
    this.focus()
  }

  get heldBy(): DesktopWindow | null {
    return this.boxes.at(-1) ?? null
  }

  /** How much room the page's body takes. */
  async measurePage(): Promise<Size> {
    await this.whenLoaded()
    return this.page.measure()
  }

  /** Gives the page this much room inside the frame, in the middle of an area. */
  centre(size: Size, { x, y, width, height }: Rectangle): void {
    if (!this.window) return
    const { left, right, top, bottom } = this.window.frame
    const edges = toLogical({ x: 0, y: 0, width: left + right, height: top + bottom }, this.around.scaleFactor)
    const next = { width: size.width + edges.width, height: size.height + edges.height }
    this.setBounds({ ...next, x: Math.round(x + (width - next.width) / 2), y: Math.round(y + (height - next.height) / 2) })
  }

  // The end.

  guardClose(guard: () => boolean | Promise<boolean>): void {
    this.guard = guard
    if (!this.page.isLoading && !this.gone) this.page.askBeforeClosing()
  }

  close(): void {
    void this.askGuard()
  }

  destroy({ hangs = false } = {}): void {
    if (this.gone) return
    this.closeAllowed = true
    // Compositors let closed windows fade away.
    if (this.options.transparent) this.window?.setOutline([])
    this.window?.hide()
    const lastReleases = this.lastReleases.splice(0)
    this.around.beforeEnd(this.page.close({ hangs }).finally(() => lastReleases.forEach((release) => release())))
    this.die()
  }

  /** The page or its engine has gone. */
  die(): void {
    if (this.gone) return
    this.gone = true
    for (const release of [...this.releases.splice(0), ...this.lastReleases.splice(0)]) release()
    this.page.end()
    this.window?.forget()
    this.window = null
    this.around.onGone(this)
    this.emit('closed')
  }

  // Page.

  send(channel: string, ...values: unknown[]): void {
    this.around.channels.send(this, channel, values)
  }

  capture({ widest }: { widest?: number } = {}): Promise<Buffer> {
    return this.page.capture({ widest, scaleFactor: this.around.scaleFactor })
  }

  evaluate(code: string): Promise<unknown> {
    return this.page.evaluate(code)
  }

  whenResponsive(): Promise<void> {
    return this.page.whenResponsive()
  }

  on<Name extends keyof WindowEvents>(event: Name, listener: (...values: WindowEvents[Name]) => void): Release {
    const known = (this.listeners[event] ??= new Set() as never) as Set<(...values: WindowEvents[Name]) => void>
    const entry = (...values: WindowEvents[Name]) => listener(...values)
    known.add(entry)
    return () => { known.delete(entry) }
  }

  drag(phase: 'start' | 'move' | 'end', x: number, y: number): void {
    const { x: left, y: top } = this.bounds()
    if (phase === 'start') this.dragFrom = { x: x - left, y: y - top }
    else if (this.dragFrom) {
      const next = { x: Math.round(x - this.dragFrom.x), y: Math.round(y - this.dragFrom.y) }
      if (phase === 'end') this.dragFrom = null
      this.setBounds(next)
      // The window system reports only moves that this side has not ordered.
      this.emit('moved')
    }
  }

  /** In place of the engine's own menu, which is a browser's. */
  offerEditing(at: Point, hasSelection: boolean): void {
    const entry = (label: string, command: string, enabled = true) => ({
      label,
      enabled,
      run: () => {
        this.focus()
        void this.page.call('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }).catch(() => {})
      },
    })
    this.around.showMenu([
      entry('Cut', 'cut', hasSelection), entry('Copy', 'copy', hasSelection), entry('Paste', 'paste'), 'separator', entry('Select All', 'selectAll'),
    ], this.toPhysical({ ...at, width: 0, height: 0 })).catch((error) => console.error('[desktop] The menu of a text field failed:', error))
  }

  leave(url: string): void {
    this.around.openOutside(url)
  }

  private emit<Name extends keyof WindowEvents>(event: Name, ...values: WindowEvents[Name]): void {
    const tell = () => {
      for (const listener of [...(this.listeners[event] ?? [])] as ((...values: WindowEvents[Name]) => void)[]) listener(...values)
    }
    if (this.early) this.early.push(tell)
    else tell()
  }

  private async askGuard(): Promise<void> {
    if (this.gone || this.asking || this.closeAllowed) return
    this.asking = true
    let agreed = false
    try {
      agreed = this.guard ? await this.guard() : true
    } catch (error) {
      console.error('[desktop] The question before closing failed; the window stays:', error)
    }
    this.asking = false
    if (!agreed || this.gone) return
    this.closeAllowed = true
    await this.page.close()
    // A page that hangs does not get to keep its window.
    const impatient = setTimeout(() => this.destroy({ hangs: true }), 5000)
    this.onceGone(() => clearTimeout(impatient))
  }

  private reportStates(): void {
    const minimized = this.isMinimized()
    const full = this.isFullScreen()
    if (minimized !== this.wasMinimized) this.emit(minimized ? 'minimized' : 'restored')
    if (full !== this.wasFullScreen) this.emit('full-screen', full)
    this.wasMinimized = minimized
    this.wasFullScreen = full
    this.lostKeys ||= minimized
  }

  /**
   * The engine forgets that a page had the keyboard when its window is minimised; some versions now and then also when a box
   * over it closes. It hears no key then until somebody clicks.
   */
  private async giveBackKeys(): Promise<void> {
    if (!this.lostKeys) {
      await new Promise((resolve) => setTimeout(resolve, FOCUS_ON_ITS_WAY_MS))
      if (await this.page.read('document.hasFocus()') || !this.isFocused()) return
    }
    this.lostKeys = false
    await this.page.call('Page.bringToFront')
  }

  private toPhysical(area: Rectangle): Rectangle {
    return toLogical(area, 1 / this.around.scaleFactor)
  }

  private physicalArea(part: 'bounds' | 'workArea'): Rectangle {
    return this.toPhysical(this.around.displays.matching(this.bounds())[part])
  }
}
