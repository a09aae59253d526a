import type { Desktop, DesktopWindow, MenuEntry, OutlineShape, Point, Rectangle, Release, Size, WindowEvents, WindowOptions } from '../desktop'
import type { EnginePipe } from './engine-pipe'
import type { HostChannels, PageWishes } from './page-channels'
import { PageInput } from './page-input'
import type { XDisplay } from './x-display'
import { toLogical } from './x-displays'
import { windowIcon } from './window-icon'
import { XWindow } from './x-window'

type Fields = Record<string, unknown>
interface LayoutMetrics { cssLayoutViewport: { clientWidth: number; clientHeight: number } }
interface Evaluation {
  result: { value: unknown }
  exceptionDetails?: { text: string; exception?: { description?: string; value?: unknown } }
}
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
  displays: Desktop['displays']
  openOutside(url: string): void
  /** `at`: in physical pixels. Settles when the menu has gone and its entry has run. */
  showMenu(entries: MenuEntry[], at: Point): Promise<void>
  onGone(window: PageWindow): void
  /** The engine is not ended before this has settled. */
  beforeEnd(parting: Promise<void>): void
}

/**
 * Ctrl and the wheel would enlarge every page of the engine for good, and tear them from their windows' outlines. A listener
 * that is added with the key comes too late for the first turn.
 */
const KEEP_SIZE = 'addEventListener("wheel", (event) => { if (event.ctrlKey) event.preventDefault() }, { passive: false });'

/** The engine learns of the focus a little later than this side. */
const FOCUS_ON_ITS_WAY_MS = 50
/** A page that hangs is not waited for any longer. */
const LAST_WORDS_MS = 3000
/** By then what the page shows is no longer waited for. */
const LONGEST_FIRST_PICTURES_MS = 1000

let lastId = 0

/** A page of the engine together with its window on the display. */
export class PageWindow implements DesktopWindow, PageWishes {
  readonly id = ++lastId
  readonly url: string
  title: string
  readonly input = new PageInput(
    (method, values) => this.callUntilGone(method, values),
    (press) => this.window ? this.window.pressUnasked(press) : press(),
  )
  private readonly listeners: Listeners = {}
  private readonly releases: Release[] = []
  /** Events that came before the window was handed over. */
  private early: (() => void)[] | null = []
  private session = ''
  private target = ''
  private window: XWindow | null = null
  private gone = false
  private loading = true
  private crashed = false
  private failure: string | null = null
  private painted = false
  private wantsVisible = false
  /** Whether somebody has chosen its place; until then the window manager may. */
  private hasPlace = false
  private listening = false
  private wasMinimized = false
  /** Minimised since it last had the keyboard. */
  private lostKeys = false
  private wasFullScreen = false
  private guard: (() => boolean | Promise<boolean>) | null = null
  private asking = false
  private closeAllowed = false
  private reloading = false
  private answer: ((text: string) => void) | null = null
  private dragFrom: { x: number; y: number } | null = null
  private hasBeenSeen = false
  private preparePlace: ((place: Rectangle) => Promise<unknown>) | null = null
  /** Where a guarded window is to stand; null while it stands there and is seen. */
  private heading: Rectangle | null = null
  private isOnItsWay = false
  private readonly boxes: PageWindow[] = []

  constructor(private readonly options: WindowOptions, private readonly around: Surroundings) {
    this.url = options.url
    this.title = options.title
  }

  // Birth: first the page, which starts to load at once, then the window.

  async adoptPage(session: string, target: string, script: string): Promise<void> {
    const { pipe } = this.around
    this.session = session
    this.target = target
    this.releases.push(pipe.on(session, (event, values) => this.handleEngine(event, values)))
    const { background } = this.options
    await Promise.all([
      this.call('Page.enable'),
      this.call('Inspector.enable'),
      this.call('Page.setLifecycleEventsEnabled', { enabled: true }),
      this.call('Page.addScriptToEvaluateOnNewDocument', { source: KEEP_SIZE + script }),
      this.answer && this.call('Runtime.enable').then(() => this.call('Runtime.addBinding', { name: 'answer' })),
      background && this.call('Emulation.setDefaultBackgroundColorOverride', { color: colorOf(background) }),
    ])
    await this.call('Runtime.runIfWaitingForDebugger')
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
    const { result } = await this.call<{ result: { value: string } }>('Runtime.evaluate', { expression: 'document.title', returnByValue: true })
    if (!result.value) return
    this.title = result.value
    this.window?.setTitle(result.value)
  }

  /** For whoever set something up for this window; unlike 'closed' it does not wait for the window to be handed over. */
  onceGone(release: Release): void {
    this.releases.push(release)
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
    return this.session === session
  }

  // State.

  get systemId(): number | null {
    return this.window?.id ?? null
  }

  isGone(): boolean {
    return this.gone
  }

  isLoading(): boolean {
    return this.loading
  }

  whenLoaded(): Promise<void> {
    if (this.gone) return Promise.reject(new Error('The window is gone'))
    if (this.failure) return Promise.reject(new Error(this.failure))
    if (!this.loading) return Promise.resolve()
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
    return this.heading ?? toLogical(this.window?.outer ?? { x: 0, y: 0, width: 0, height: 0 }, this.around.scaleFactor)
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
    void Promise.race([this.call('Runtime.evaluate', { expression, awaitPromise: true }), impatient]).catch(() => {}).finally(uncover)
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

  guardPlace(prepare: ((place: Rectangle) => Promise<unknown>) | null): void {
    this.preparePlace = prepare
    if (prepare) return
    if (this.heading) this.place(this.heading)
    this.heading = null
    this.window?.setUnseen(false)
  }

  setBounds(bounds: Partial<Rectangle>): void {
    if (!this.window) return
    const now = this.bounds()
    const next = { ...now, ...bounds }
    if (!this.preparePlace || !this.window.shown) return this.place(next, bounds)
    if (isSame(next, now)) return
    this.heading = next
    // Already now: while the next place is prepared, nobody answers for this one any more.
    this.window.setUnseen(true)
    void this.followHeading()
  }

  /** One place after the other: an answer for one must not be taken for another's. Where a dragged window is to stand is known at its end. */
  private async followHeading(): Promise<void> {
    if (this.isOnItsWay) return
    this.isOnItsWay = true
    while (this.heading && this.preparePlace && !this.dragFrom) await this.moveUnseen(this.heading, this.preparePlace)
    this.isOnItsWay = false
  }

  private async moveUnseen(next: Rectangle, preparePlace: (place: Rectangle) => Promise<unknown>): Promise<void> {
    const { window } = this
    if (!window) return
    const prepare = (place: Rectangle) => preparePlace(place).catch((error) => console.warn('[desktop] A window moves unprepared:', error))
    const place = this.toPhysical(next)
    await this.around.x.settled()
    await prepare(place)
    if (next !== this.heading) return
    this.place(next)
    await window.whenPlaced()
    // The window manager may have chosen another one.
    if (next === this.heading && !isSame(window.outer, place)) await prepare(window.outer)
    if (next !== this.heading) return
    this.heading = null
    window.setUnseen(false)
  }

  private place({ x, y, width, height }: Rectangle, asked: Partial<Rectangle> = { x, y }): void {
    if (!this.window) return
    this.hasPlace ||= asked.x !== undefined || asked.y !== undefined
    const area = this.toPhysical({ x, y, width, height })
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
  }

  setInTaskbar(inTaskbar: boolean): void {
    this.window?.setState(['_NET_WM_STATE_SKIP_TASKBAR', '_NET_WM_STATE_SKIP_PAGER'], !inTaskbar)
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
    this.loading = true
    this.crashed = false
    this.failure = null
    void this.call('Page.navigate', { url: this.url }).catch(() => {})
  }

  /** The text that a document of the desktop's own gives to its `answer` function. */
  awaitAnswer(): Promise<string> {
    return new Promise((resolve) => { this.answer = resolve })
  }

  /** Stays above another window, which takes no clicks and keys until this one has gone. */
  standOver(parent: PageWindow): void {
    this.setParent(parent)
    const ignore = (on: boolean) => void parent.call('Input.setIgnoreInputEvents', { ignore: on }).catch(() => {})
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
    const { result } = await this.call<{ result: { value: Size } }>('Runtime.evaluate', {
      expression: `(({ width, height }) => ({ width: Math.ceil(width), height: Math.ceil(height) }))(document.body.getBoundingClientRect())`,
      returnByValue: true,
    })
    return result.value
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
    this.armGuard()
  }

  close(): void {
    void this.askGuard()
  }

  destroy({ hangs = false } = {}): void {
    if (this.gone) return
    this.closeAllowed = true
    // Compositors let closed windows fade away.
    if (this.options.transparent) this.window?.setUnseen(true)
    this.window?.hide()
    this.around.beforeEnd(this.closePage({ hangs }))
    this.die()
  }

  /**
   * Closes the page once it has put down what it still holds. The engine gives a closing page half a second for that, which is too
   * little on a busy machine.
   */
  private async closePage({ hangs = false } = {}): Promise<void> {
    if (!this.loading && !this.crashed && !hangs) {
      let impatient: NodeJS.Timeout | undefined
      await Promise.race([
        this.call('Runtime.evaluate', { expression: 'dispatchEvent(new Event("pagehide")); undefined' }).catch(() => {}),
        new Promise((resolve) => { impatient = setTimeout(resolve, LAST_WORDS_MS) }),
      ])
      clearTimeout(impatient)
    }
    await this.around.pipe.call('Target.closeTarget', { targetId: this.target }).catch(() => {})
  }

  /** The page or its engine has gone. */
  die(): void {
    if (this.gone) return
    this.gone = true
    for (const release of this.releases.splice(0)) release()
    this.window?.forget()
    this.window = null
    this.heading = null
    this.around.onGone(this)
    this.emit('closed')
  }

  // Page.

  send(channel: string, ...values: unknown[]): void {
    this.around.channels.send(this, channel, values)
  }

  async capture({ widest = Infinity } = {}): Promise<Buffer> {
    const { cssLayoutViewport: { clientWidth: width, clientHeight: height } } = await this.call<LayoutMetrics>('Page.getLayoutMetrics')
    const pictureWidth = width * this.around.scaleFactor
    const { data } = await this.call<{ data: string }>('Page.captureScreenshot', {
      format: 'png', ...(pictureWidth > widest && { clip: { x: 0, y: 0, width, height, scale: widest / pictureWidth } }),
    })
    return Buffer.from(data, 'base64')
  }

  async evaluate(code: string): Promise<unknown> {
    const answer = await this.callUntilGone<Evaluation>('Runtime.evaluate', {
      expression: code, userGesture: true, awaitPromise: true, returnByValue: true,
    })
    if (!answer) throw new Error('The window was closed meanwhile')
    const { result, exceptionDetails } = answer
    if (!exceptionDetails) return result.value
    const { text, exception } = exceptionDetails
    throw new Error(exception?.description?.split('\n')[0] ?? String(exception?.value ?? text))
  }

  async whenResponsive(): Promise<void> {
    await this.callUntilGone('Runtime.evaluate', { expression: '0' })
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
      if (phase === 'end') void this.followHeading()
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
        void this.call('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }).catch(() => {})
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

  /** Null when the window closes first: the engine then answers nothing more. */
  private async callUntilGone<Answer = Fields>(method: string, values?: Fields): Promise<Answer | null> {
    if (this.gone) return null
    let release = () => {}
    const gone = new Promise<null>((resolve) => { release = this.on('closed', () => resolve(null)) })
    try {
      return await Promise.race([this.call<Answer>(method, values), gone])
    } catch (error) {
      if (this.gone) return null
      throw error
    } finally {
      release()
    }
  }

  private call<Answer = Fields>(method: string, values?: Fields): Promise<Answer> {
    return this.around.pipe.call<Answer>(method, values, this.session)
  }

  private handleEngine(event: string, values: Fields): void {
    switch (event) {
      case 'Page.lifecycleEvent':
        if (values.name === 'firstPaint' && !this.painted) {
          this.painted = true
          this.emit('ready-to-show')
        }
        return
      case 'Page.frameNavigated': {
        const frame = values.frame as { parentId?: string; unreachableUrl?: string }
        if (!frame.parentId && frame.unreachableUrl) this.fail(`The page could not be loaded: ${frame.unreachableUrl}`)
        return
      }
      case 'Page.loadEventFired':
        if (this.failure) return
        this.loading = false
        this.armGuard()
        return this.emit('loaded')
      case 'Page.javascriptDialogOpening':
        if (values.type === 'beforeunload') {
          // A page that loads itself anew knows what it does; only closing is the guard's matter.
          const allowed = this.closeAllowed || this.loading || this.reloading
          void this.call('Page.handleJavaScriptDialog', { accept: allowed }).catch(() => {})
          if (!allowed) void this.askGuard()
        }
        return
      case 'Page.frameRequestedNavigation':
        this.reloading ||= values.reason === 'reload'
        return
      case 'Page.frameClearedScheduledNavigation':
        this.reloading = false
        return
      case 'Page.windowOpen':
        return this.leave(values.url as string)
      case 'Runtime.bindingCalled':
        return this.answer?.(values.payload as string)
      case 'Inspector.targetCrashed':
        this.loading = false
        this.crashed = true
        return this.emit('crashed', 'The page ended unexpectedly')
    }
  }

  private fail(reason: string): void {
    this.loading = false
    this.failure = reason
    this.emit('load-failed', reason)
  }

  /** The engine asks about closing only when the page wants it to and the user has touched the page; both are arranged here. */
  private armGuard(): void {
    if (!this.guard || this.loading || this.gone) return
    void this.call('Runtime.evaluate', {
      expression: 'addEventListener("beforeunload", (event) => event.preventDefault()); undefined',
      userGesture: true,
    }).catch(() => {})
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
    await this.closePage()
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
      const { result } = await this.call<Evaluation>('Runtime.evaluate', { expression: 'document.hasFocus()' })
      if (result.value || !this.isFocused()) return
    }
    this.lostKeys = false
    await this.call('Page.bringToFront')
  }

  private toPhysical(area: Rectangle): Rectangle {
    return toLogical(area, 1 / this.around.scaleFactor)
  }

  private physicalArea(part: 'bounds' | 'workArea'): Rectangle {
    return this.toPhysical(this.around.displays.matching(this.bounds())[part])
  }
}

const isSame = (one: Rectangle, other: Rectangle) =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height

function colorOf(text: string): { r: number; g: number; b: number; a: number } {
  const [r, g, b, a = 255] = (/^#(..)(..)(..)(..)?$/.exec(text)?.slice(1) ?? ['00', '00', '00']).map((part) => parseInt(part ?? 'ff', 16))
  return { r, g, b, a: a / 255 }
}
