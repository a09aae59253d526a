/*
 * Runs the application's windows, boxes and menus on an X server, with Chromium doing the drawing.
 * A window is opened by sending the engine to a one-time address of the page server; the page is
 * then recognised by that address and the X window by the token that belongs to it, and bringUp
 * joins the two. The engine is started on demand through one shared promise, which is emptied when
 * the engine ends, so that a later window starts another. Events of the root window keep displays,
 * window manager and keyboard owner up to date. On stopping, the order matters: windows first,
 * then what their pages still put down, then engine and services, and the X connection and screen
 * last.
 */
import { readFile } from 'node:fs/promises'
import type { Server, ServerResponse } from 'node:http'
import type { Desktop, DesktopAbilities, DesktopOptions, DesktopWindow, Point, Release, Size, Theme, WindowOptions } from '../desktop'
import type { Engine } from './engine'
import type { Ground } from './ground'
import { HostChannels } from './page-channels'
import { PageWindow } from './page-window'
import { createSystem, type DocumentOptions, type DocumentWindows, type OpenDocument } from './system/index'
import { showPopupMenu } from './system/popup-menu'
import { WindowFinder } from './window-finder'
import { eventsOf, type XDisplay } from './x-display'
import { toLogical, XDisplays } from './x-displays'
import type { PageSettings } from '../../bridge/protocol'

/**
 * First value of a _NET_ACTIVE_WINDOW message. By the window manager specification 2 stands for a
 * direct action of the user, which managers follow more readily than the 1 of an ordinary
 * application.
 */
const SOURCE_IS_USER = 2
/**
 * First value of WM_STATE for a window that is neither withdrawn (0) nor minimised (3).
 */
const NORMAL_STATE = 1
/**
 * Limit for the whole of an opening in bringUp, counted from the moment at which the search for
 * the X window is ready.
 */
const patienceMs = 20_000
/** From an order to the last window that follows from it, on a busy machine. */
const orderedWindowMs = 15_000

export interface X11DesktopOptions extends DesktopOptions { theme?: () => Theme }

/** The desktop under X11, with the system's Chromium as page engine. */
export async function startDesktop(options: X11DesktopOptions, ground: Ground): Promise<Desktop> {
  try {
    const [script, displays] = await Promise.all([readFile(options.pageScript, 'utf8'), XDisplays.open(ground.x, ground.scaleFactor)])
    const desktop = new X11Desktop(options, ground, script, displays)
    await desktop.ready()
    return desktop
  } catch (error) {
    // Without a desktop there is nobody whose stop() would end the screen, so a failed start has
    // to do it here.
    await ground.screen?.stop()
    throw error
  }
}

class X11Desktop implements Desktop, DocumentWindows {
  readonly abilities: DesktopAbilities
  readonly pages = new HostChannels()
  private readonly x: XDisplay
  private readonly scaleFactor: number
  private readonly services: ReturnType<typeof createSystem>
  private readonly finder: WindowFinder
  /**
   * Kept in the order of opening. Boxes and menus are kept apart in `documents`, so that they do
   * not count when the last window closes.
   */
  private readonly open: PageWindow[] = []
  private readonly documents = new Set<PageWindow>()
  /** Pages whose windows have gone, and which still put down what they hold. */
  private readonly partings = new Set<Promise<void>>()
  private readonly lastClosed = new Set<() => void>()
  private readonly crashListeners = new Set<(reason: string) => void>()
  /** Pages that are expected, by the address that their window is opened with. */
  private readonly arrivals = new Map<string, (session: string, target: string) => void>()
  /**
   * Null before the first start, after a failed one and after the engine has ended. A promise and
   * not the engine itself, so that callers who come during a start wait for the same one.
   */
  private engine: Promise<Engine> | null = null
  private managed = false
  /**
   * A time on the clock of performance.now(); 0 lies in the past and so leaves nothing in force.
   */
  private leavesKeyboardUntil = 0
  /** The window of another program that had the keyboard last; 0 after one that the X server does not know, as under Wayland. */
  private othersWindow = 0
  private stopped = false

  constructor(
    private readonly options: X11DesktopOptions,
    private readonly ground: Ground,
    private readonly script: string,
    readonly displays: XDisplays,
  ) {
    this.x = ground.x
    this.abilities = { mousePassThrough: false, hideFromCapture: false, asksWhatToRecord: ground.isWayland }
    this.scaleFactor = ground.scaleFactor
    this.finder = new WindowFinder(this.x)
    this.services = createSystem({
      name: options.name, icon: options.icon, theme: options.theme, userDataDir: options.userDataDir, display: ground.displayName,
      isWayland: ground.isWayland, documents: this,
    })
  }

  get dialogs() {
    return this.services.dialogs
  }

  get system() {
    return this.services.system
  }

  async ready(): Promise<void> {
    // The watch is set before the first look at manager and active window, so that a change in
    // between is still noticed.
    this.x.watch(this.x.root, eventsOf.root, (event) => {
      if (event.name === 'RRScreenChangeNotify' || event.atom === this.x.atom('_NET_WORKAREA')) void this.displays.refresh()
      if (event.atom === this.x.atom('_NET_SUPPORTING_WM_CHECK')) void this.lookForManager()
      if (event.atom === this.x.atom('_NET_ACTIVE_WINDOW')) void this.noteOthersWindow()
      if (event.atom === this.x.atom('_NET_CLIENT_LIST') && this.ground.isWayland && this.dialogs.areFilesAskedFor()) void this.handKeyboardToDialog()
    })
    // The engine starts while the host goes on; the first window waits for it, and reports what went wrong.
    this.runningEngine().catch(() => {})
    void this.noteOthersWindow()
    await this.lookForManager()
  }

  usePageServer(server: Server, origin: string): void {
    this.pages.useServer(server, origin)
    // An engine that started before the server was known got no permissions, because there was no
    // origin to give them to. One that starts later gets them in startEngine.
    this.engine?.then((engine) => this.grantMedia(engine)).catch(() => {})
  }

  async openWindow(options: WindowOptions): Promise<DesktopWindow> {
    // The port is part of an origin, so another port on the same host is refused too.
    if (new URL(options.url).origin !== this.pages.origin) throw new Error(`A window shows pages of the page server only, not ${options.url}`)
    const engine = await this.runningEngine()
    const window = this.createWindow(engine, options)
    // Listed before it is brought up, so that stop() also reaches a window that is still opening.
    this.open.push(window)
    const { secret, release } = this.pages.admit(window, window)
    window.oncePageIsGone(release)
    const settings: PageSettings = { secret, origin: this.pages.origin, cut: options.transparent === true }
    // The braces keep pageSettings out of the page's global scope while the script beside it can
    // read it. The line break before the last brace matters where the script ends in a line
    // comment, which would otherwise swallow the brace. The one-time address then merely redirects
    // to the real page.
    await this.bringUp(engine, window, `{const pageSettings=${JSON.stringify(settings)};${this.script}\n}`, (response) =>
      response.writeHead(302, { location: options.url, 'cache-control': 'no-store' }).end())
    // The caller's code after its `await` runs before this, and can add listeners before the
    // window is handed over.
    setImmediate(() => window.handOver())
    return window
  }

  /** A small window with a document of the desktop's own. It has no way to the host but the one answer. */
  async openDocument({ html, title, parent, popupAt }: DocumentOptions): Promise<OpenDocument> {
    const engine = await this.runningEngine()
    // A parent that has gone meanwhile counts as none; the box then stays on top of other windows
    // instead of standing over one.
    const above = parent instanceof PageWindow && !parent.isGone() ? parent : null
    // One by one is a placeholder: the size is known once the document has been laid out, and is
    // measured below, before the window is shown.
    const window = this.createWindow(engine, {
      url: 'about:blank', title, bounds: { width: 1, height: 1 }, frame: !popupAt, inTaskbar: !popupAt, resizable: false, alwaysOnTop: !above,
    })
    this.documents.add(window)
    // Both promises are made before the page loads, so that neither an early answer nor an early
    // end is missed.
    const closed = new Promise<null>((resolve) => window.onceGone(() => resolve(null)))
    const answered = window.awaitAnswer()
    await this.bringUp(engine, window, '', (response) =>
      response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }).end(html))
    window.handOver()
    const size = await window.measurePage()
    if (popupAt) window.setBounds({ ...size, ...this.placeOfMenu(popupAt, size) })
    else window.centre(size, above?.isVisible() ? above.bounds() : this.displays.primary().workArea)
    if (above) window.standOver(above)
    // A menu goes away when the keyboard moves elsewhere, and its answer is then null through
    // `closed`.
    if (popupAt) window.on('blur', () => window.destroy())
    window.show({ focus: true })
    // Whichever comes first: an answer from the page, or null when the window goes without one.
    const answer = Promise.race([answered, closed])
    void answer.then(() => window.destroy())
    return { answer, close: () => window.destroy(), systemId: window.systemId }
  }

  /** Beside the pointer, on the side where the display has room: trays lie at its edges. */
  private placeOfMenu(pointer: Point, { width, height }: Size): Point {
    const { x, y } = toLogical({ ...pointer, width: 1, height: 1 }, this.scaleFactor)
    const { bounds } = this.displays.matching({ x, y, width: 1, height: 1 })
    // On a display of 1920 by 1080 at 0,0, a menu of 200 by 300 for a pointer at 1900,1060 would
    // reach 2100 and 1360, so it opens to the left and upwards, at 1700,760. A menu with no room
    // on either side starts at the display's left or top edge, so that its beginning can be seen.
    return {
      x: Math.max(bounds.x, x + width > bounds.x + bounds.width ? x - width : x),
      y: Math.max(bounds.y, y + height > bounds.y + bounds.height ? y - height : y),
    }
  }

  private createWindow(engine: Engine, options: WindowOptions): PageWindow {
    // An icon among the window's own options replaces the desktop's, since it is spread later. The
    // functions below read the desktop's state when they are called, so a window sees a manager
    // that came or went after it was made.
    return new PageWindow({ icon: this.options.icon, ...options }, {
      pipe: engine.pipe, x: this.x, channels: this.pages, scaleFactor: this.scaleFactor, isWayland: this.ground.isWayland, displays: this.displays,
      name: this.options.name,
      hasManager: () => this.managed,
      // Holds for a limited time after leaveKeyboard(), and not while one of our listed windows
      // has the keyboard anyway.
      leavesKeyboard: () => performance.now() < this.leavesKeyboardUntil && !this.focusedWindow(),
      giveKeyboardBack: () => void this.giveKeyboardBack(),
      openOutside: (url) => this.openOutside(url),
      showMenu: (entries, at) => showPopupMenu(entries, at, { ...this.options, documents: this }),
      onGone: (gone) => this.forget(gone),
      beforeEnd: (parting) => {
        // stop() waits for these before it ends the engine, which the pages still need.
        this.partings.add(parting)
        void parting.then(() => this.partings.delete(parting))
      },
    })
  }

  /** Opens the engine's window and finds its page and its place on the display. */
  private async bringUp(engine: Engine, window: PageWindow, script: string, serve: (response: ServerResponse) => void): Promise<void> {
    // Replaced at once, because a promise runs its function while it is being made.
    let prepared = () => {}
    const pagePrepared = new Promise<void>((resolve) => { prepared = resolve })
    // The engine asks before its page is ready to take our script, and would otherwise sometimes load without it.
    const arrival = this.pages.expectArrival((response) => void pagePrepared.then(() => serve(response)))
    window.onceGone(arrival.release)
    const search = this.finder.expect(arrival.token)
    let impatient: NodeJS.Timeout | undefined
    try {
      // The engine may open its window as soon as it is told to, so the search has to be listening
      // by then.
      await search.ready
      // Entered before engine.openWindow is called below, so that handleEngine finds the address
      // when the page is attached. The chain is: page attached, script installed, `prepared`
      // called, response served.
      const page = new Promise<void>((resolve, reject) => this.arrivals.set(arrival.url, (session, target) =>
        window.adoptPage(session, target, script).then(prepared).then(resolve, reject)))
      const tooLate = new Promise<never>((_, reject) => {
        impatient = setTimeout(() => reject(new Error('The page engine opened no window')), patienceMs)
      })
      const gone = new Promise<never>((_, reject) => window.onceGone(() => reject(new Error('The window was closed while it opened'))))
      // All three have to succeed, and the first failure ends the wait. The race also takes in
      // later rejections of the losers: `gone` rejects whenever the window closes, even long after
      // a good opening, and would otherwise count as unhandled.
      await Promise.race([
        Promise.all([engine.openWindow(arrival.url), page, search.found.then((id) => window.adoptWindow(id))]),
        tooLate, gone,
      ])
    } catch (error) {
      window.destroy()
      throw error
    } finally {
      // Runs after success as well as failure. A timer left running would hold the process for up
      // to 20 seconds.
      clearTimeout(impatient)
      search.stop()
      this.arrivals.delete(arrival.url)
    }
  }

  windows(): DesktopWindow[] {
    // A copy, so that a caller can close windows while going through the list.
    return [...this.open]
  }

  boxes(): DesktopWindow[] {
    return [...this.documents]
  }

  focusedWindow(): DesktopWindow | null {
    return this.open.find((window) => window.isFocused()) ?? null
  }

  leaveKeyboard(): void {
    // Ordered at 1000 ms, it holds until 16000 ms. Another call starts the time anew.
    this.leavesKeyboardUntil = performance.now() + orderedWindowMs
  }

  onLastWindowClosed(listener: () => void): Release {
    // Wrapped so that the same function can be added twice and each release takes out its own
    // entry.
    const entry = () => listener()
    this.lastClosed.add(entry)
    return () => { this.lastClosed.delete(entry) }
  }

  async describeGraphics(): Promise<{ features: unknown; info: unknown }> {
    // Starts the engine if none is running.
    const { pipe } = await this.runningEngine()
    const { gpu: { featureStatus, devices } } = await pipe.call<{ gpu: Record<string, unknown> }>('SystemInfo.getInfo')
    return { features: featureStatus, info: { devices } }
  }

  onCrash(listener: (reason: string) => void): Release {
    this.crashListeners.add(listener)
    return () => { this.crashListeners.delete(listener) }
  }

  async stop(): Promise<void> {
    if (this.stopped) return
    // Set before the first wait: from here on no engine is started, its end is not reported as a
    // crash, and the last window is not announced.
    this.stopped = true
    // An engine that is still starting is waited for, or it would outlive the desktop. A failed
    // start leaves nothing to stop.
    const engine = await this.engine?.catch(() => null)
    // Copies, because forget() takes windows out of both collections.
    for (const window of [...this.documents, ...this.open]) window.destroy()
    await Promise.all(this.partings)
    await Promise.all([engine?.stop(), this.services.stop()])
    this.pages.close()
    this.x.close()
    await this.ground.screen?.stop()
  }

  /** Starts the engine, also after it has ended unexpectedly. */
  private runningEngine(): Promise<Engine> {
    if (this.stopped) return Promise.reject(new Error('The desktop has been stopped'))
    if (!this.x.isOpen) return Promise.reject(new Error('The screen has gone'))
    // A failed start empties the field before the error goes on, so that the next call tries again
    // instead of getting the old failure.
    this.engine ??= this.startEngine().catch((error) => {
      this.engine = null
      throw error
    })
    return this.engine
  }

  private async startEngine(): Promise<Engine> {
    const engine = await this.ground.nextEngine()
    engine.process.once('exit', (code, signal) => {
      // Emptied before the listeners are told, so that one of them can open a window and get a new
      // engine.
      this.engine = null
      // A process killed by a signal has no exit code: the text ends in "(SIGKILL)" for one that
      // was killed, and in "(1)" for one that left with code 1.
      if (!this.stopped) for (const listener of [...this.crashListeners]) listener(`The page engine ended unexpectedly (${signal ?? code})`)
      for (const window of [...this.documents, ...this.open]) window.die()
    })
    engine.pipe.on('', (event, values) => this.handleEngine(engine, event, values))
    // New pages are held until they are told to go on, which gives time to install the script.
    // With `flatten` their sessions share this pipe, told apart by session id. The filter's first
    // match decides: pages are attached, workers and the rest are not.
    await engine.pipe.call('Target.setAutoAttach', {
      autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }, { exclude: true }],
    })
    await this.grantMedia(engine)
    return engine
  }

  /** Camera and microphone without a question for our own pages; everything else stays refused. */
  private async grantMedia(engine: Engine): Promise<void> {
    let origin: string
    // The origin cannot be read before there is a page server; usePageServer() makes up for it
    // then.
    try {
      origin = this.pages.origin
    } catch {
      return
    }
    await engine.pipe.call('Browser.grantPermissions', { origin, permissions: ['audioCapture', 'videoCapture'] })
  }

  private handleEngine(engine: Engine, event: string, values: Record<string, unknown>): void {
    if (event === 'Target.attachedToTarget') {
      const { targetId, url } = values.targetInfo as { targetId: string; url: string }
      const arrival = this.arrivals.get(url)
      if (arrival) arrival(values.sessionId as string, targetId)
      // Whatever else opens was not asked for by the host.
      else void engine.pipe.call('Target.closeTarget', { targetId }).catch(() => {})
    } else if (event === 'Target.detachedFromTarget') {
      // A page that crashed or was closed by the engine takes its window along. A session without
      // an owner here is passed over.
      [...this.open, ...this.documents].find((window) => window.belongsTo(values.sessionId as string))?.die()
    }
  }

  private forget(window: PageWindow): void {
    this.documents.delete(window)
    const place = this.open.indexOf(window)
    // Boxes and menus end here, so closing one does not count as closing the last window.
    if (place < 0) return
    this.open.splice(place, 1)
    if (this.open.length > 0 || this.stopped) return
    // After the window's own listeners, which may open the next one.
    setImmediate(() => {
      // Counted again, since a window opened meanwhile calls the announcement off. Listeners added
      // during the round are left for the next one, thanks to the copy.
      if (this.open.length === 0) for (const listener of [...this.lastClosed]) listener()
    })
  }

  private openOutside(address: string): void {
    const url = URL.canParse(address) ? new URL(address) : null
    // Other schemes, such as file: or mailto:, are dropped without a word, and so are pages of our
    // own server.
    if (!url || (url.protocol !== 'http:' && url.protocol !== 'https:') || url.origin === this.pages.origin) return
    this.system.openUrl(url.href).catch((error) => console.error('[desktop] An address could not be opened:', error))
  }

  /** Dialogs of the desktop's portal come over our windows without the keyboard where one of these was pressed last. */
  private async handKeyboardToDialog(): Promise<void> {
    // Window managers list their windows from oldest to newest, so the last one is the dialog that
    // has just appeared.
    const newest = (await this.x.numbers(this.x.root, '_NET_CLIENT_LIST')).at(-1)
    const [parent] = newest ? await this.x.numbers(newest, 'WM_TRANSIENT_FOR') : []
    // The keyboard is passed on just for a dialog that names one of our windows as its parent;
    // other programs' new windows are left alone.
    if (parent && this.open.some(({ systemId }) => systemId === parent)) this.x.tellManager(newest!, '_NET_ACTIVE_WINDOW', [SOURCE_IS_USER, 0, 0])
  }

  private async noteOthersWindow(): Promise<void> {
    const [active = 0] = await this.x.numbers(this.x.root, '_NET_ACTIVE_WINDOW')
    // Under X there is none for a moment while the keyboard goes from one to the next.
    if (active === 0 && !this.ground.isWayland) return
    // Our own windows leave the field as it was. When the keyboard goes from window 7 of another
    // program to ours, 7 stays noted and can get it back.
    if (![...this.open, ...this.documents].some(({ systemId }) => systemId === active)) this.othersWindow = active
  }

  private async giveKeyboardBack(): Promise<void> {
    // Held here because the field may change during the wait below. With 0 there is no state to
    // read, and nothing is sent.
    const window = this.othersWindow
    // One that has been minimised since is to stay so.
    const [state] = window ? await this.x.numbers(window, 'WM_STATE') : []
    if (state === NORMAL_STATE) this.x.tellManager(window, '_NET_ACTIVE_WINDOW', [SOURCE_IS_USER, 0, 0])
  }

  private async lookForManager(): Promise<void> {
    const [check] = await this.x.numbers(this.x.root, '_NET_SUPPORTING_WM_CHECK')
    // A window manager that has gone leaves the number of a window that is no more.
    this.managed = !!check && (await this.x.numbers(check, '_NET_SUPPORTING_WM_CHECK'))[0] === check
  }
}
