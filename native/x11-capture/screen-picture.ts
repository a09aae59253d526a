// A picture of a screen without one of our own windows, always up to date. The screen is copied into it at each change,
// but for what our window covers: there goes what lies behind, in the same moment. The user goes on seeing the window.

import x11 from 'x11'
import type { Point, Rectangle } from '../../desktop/desktop'
import type { Extension, XDisplay } from '../../desktop/x11/x-display'
import { KeptWindows, pictureExtensions, type PictureExtensions } from './kept-windows'
import type { PaintedGround } from './painted-ground'
import { overlap, placeOnScreen, shownWindows, structureEvents, widened } from './shown-windows'
import { openUnseenWindow } from './unseen-window'

const { StructureNotify, SubstructureNotify } = x11.eventMask
const INCLUDE_INFERIORS = 1
/** At most this often is the screen copied; programs may draw far more often. */
const SHORTEST_COPY_INTERVAL_MS = 4
/** Compositors let what has closed fade. */
const FADED_MS = 400
/** They also draw a shadow around each window; and one that is dragged may be a step further than is known here. */
const MARGIN_PX = 24
/** A window that is dragged reports every step of its way. */
const SETTLED_MS = 100
/** What changes out of sight behind our window changes nothing on the screen. */
const HIDDEN_CHANGE_MS = 40

interface Moved { wid: number; wid1: number; aboveSibling: number; x: number; y: number; width: number; height: number }

interface Tools {
  /** The server's own lists of rectangles: what has changed, what our window covers, and did in the last copy; one for sums. */
  changed: number
  covered: number
  before: number
  outline: number
  damage: number
  /** To copy from the screen, and from the ground. */
  fromScreen: number
  fromGround: number
  picture: number
  /** Shows the root window's own background. */
  background: number
}

export class ScreenPicture {
  /** All others here. */
  private readonly others: KeptWindows
  private copyTimer: NodeJS.Timeout | null = null
  private isCopyDue = false
  private isPatient = false
  private lastCopyAt = 0
  private groundTimer: NodeJS.Timeout | null = null
  private calmTimer: NodeJS.Timeout | null = null
  private renewing: Promise<void> | null = null
  private looking: Promise<void> = Promise.resolve()
  private lookAgain = false
  private restTimer: NodeJS.Timeout | null = null
  private place: Rectangle | null = null
  /** Around all places of a moment ago. */
  private trail: Rectangle | null = null
  /** Where it will be. */
  private next: Rectangle | null = null
  /** What was there before the countdown. */
  private early: Set<number> | null = null
  private isBeforeFilm = true
  private isPaused = false
  private top = 0
  private topAt: Point = { x: 0, y: 0 }
  /** Sizes, and what lies below each. */
  private readonly looks = new Map<number, string>()
  /** Since the windows were last read. */
  private readonly moved = new Map<number, Moved>()

  private constructor(
    private readonly display: XDisplay,
    private readonly extensions: PictureExtensions,
    private readonly fixes: Extension,
    private readonly window: number,
    private readonly area: Rectangle,
    /** The window to film. */
    readonly drawable: number,
    private readonly tools: Tools,
    private readonly ground: PaintedGround | null,
  ) {
    this.others = new KeptWindows(display, extensions)
    display.onEvent((event) => {
      if (event.name === 'DamageNotify') {
        if (event.damage === tools.damage) this.copySoon()
        else if (this.others.isChangedIn(this.reach, event as never)) this.copySoon(this.patienceMs)
      } else if (structureEvents.has(event.name)) {
        if ([event.wid, event.wid1].some((each) => each === window || each === this.top)) this.waitForCalm()
        if (event.name !== 'ConfigureNotify' || !this.follow(event as never)) this.look()
        // What a window has uncovered of the ground may not be known yet.
        else if (ground) this.restTimer ??= setTimeout(() => this.look(), SETTLED_MS)
      }
    })
  }

  static async open(display: XDisplay, window: number, area: Rectangle, ground: PaintedGround | null): Promise<ScreenPicture> {
    const { client, root } = display
    const [extensions, fixes, shape] = await Promise.all([pictureExtensions(display), display.extension('fixes'), display.extension('shape')])
    if (!extensions || !fixes) throw new Error('The display cannot show what lies behind a window')
    const { damage, render } = extensions
    const [{ visual }, { depth }] = await Promise.all([display.ask<{ visual: number }>('GetWindowAttributes', root), display.geometry(root)])
    const { x, y, width, height } = area
    const options = { x, y, width, height, depth, visual }
    const drawable = await openUnseenWindow(display, options)
    const background = await openUnseenWindow(display, { ...options, background: 'of the screen' })
    const tools = { background } as Tools
    for (const name of ['changed', 'covered', 'before', 'outline', 'damage', 'fromScreen', 'fromGround', 'picture'] as const) tools[name] = client.AllocID()
    for (const region of [tools.changed, tools.covered, tools.outline]) fixes.CreateRegion(region, [])
    // All of it, once.
    fixes.CreateRegion(tools.before, [{ x, y, width, height }])
    client.CreateGC(tools.fromScreen, drawable, { subwindowMode: INCLUDE_INFERIORS, graphicsExposures: 0 })
    client.CreateGC(tools.fromGround, drawable, { graphicsExposures: 0 })
    render.CreatePicture(tools.picture, drawable, render.findVisualFormat(visual))
    client.ChangeWindowAttributes(root, { eventMask: SubstructureNotify })
    client.ChangeWindowAttributes(window, { eventMask: StructureNotify })
    shape.SelectInput(window, 1)
    damage.Create(tools.damage, root, damage.ReportLevel.NonEmpty)
    const picture = new ScreenPicture(display, extensions, fixes, window, { x, y, width, height }, drawable, tools, ground)
    await picture.readOthers()
    if (!picture.place) throw new Error('It has gone')
    return picture
  }

  /** Settles when nothing that has closed by now is in the picture any more. */
  async whenCurrent(): Promise<void> {
    this.isBeforeFilm = false
    this.look()
    await this.looking
    if (this.groundTimer) this.renewGround()
    await this.renewing
    this.copy()
    await this.display.settled()
  }

  /** The screen may change as it likes meanwhile. */
  pause(): void {
    this.isPaused = true
  }

  resume(): void {
    this.isPaused = false
    this.copy()
  }

  /** Settles when our window can come there unseen. */
  async cover(place: Rectangle): Promise<void> {
    this.next = place
    this.waitForCalm()
    this.look()
    await this.looking
    await this.display.settled()
  }

  /** A compositor shows a window's change later, and the screen's own change tells when. */
  private get patienceMs(): number {
    return this.ground ? HIDDEN_CHANGE_MS : 0
  }

  /** All that our window may cover in the picture, with the menus that it may open. */
  private get reach(): Rectangle {
    const places = [this.place, this.trail, this.next].filter((each) => each !== null)
    return widened(around(places), MARGIN_PX)
  }

  /** Whether nothing but the place of a window has changed, and is known with this. */
  private follow(moved: Moved): boolean {
    const { wid: parent, wid1: id, aboveSibling, x, y, width, height } = moved
    if (parent !== this.display.root) return id !== this.window
    const look = `${width} ${height} ${aboveSibling}`
    const isSame = this.looks.get(id) === look
    // Others have been raised or lowered against each other: what is known of them no longer holds.
    if (!isSame) this.looks.clear()
    this.looks.set(id, look)
    this.moved.set(id, moved)
    this.others.move(id, x, y)
    if (id === this.top) {
      const now = this.place!
      this.moveTo({ ...now, x: now.x + x - this.topAt.x, y: now.y + y - this.topAt.y }, { x, y })
      return false
    }
    return isSame
  }

  private moveTo(place: Rectangle, topAt: Point): void {
    if (this.place) this.trail = around([this.place, ...(this.trail ? [this.trail] : [])])
    this.place = place
    this.topAt = topAt
  }

  private look(): void {
    if (this.restTimer) clearTimeout(this.restTimer)
    this.restTimer = null
    if (this.lookAgain) return
    this.lookAgain = true
    this.looking = this.looking.then(async () => {
      this.lookAgain = false
      await this.readOthers()
    }).catch(() => {})
  }

  private async readOthers(): Promise<void> {
    const { display, area } = this
    this.moved.clear()
    const found = await placeOnScreen(display, this.window)
    if (!found) return
    const { xPos, yPos } = await display.geometry(found.top)
    this.top = found.top
    // What was told meanwhile is newer.
    if (!this.place || !this.moved.has(found.top)) this.moveTo(found.whole, { x: xPos, y: yPos })
    const windows = (await shownWindows(display)).filter(({ id }) => id !== found.top)
    // When the countdown goes, the owner of what it has covered may draw that late. The server keeps it, too.
    const early = this.early ??= new Set(windows.map(({ id }) => id))
    const covering = [this.reach, ...windows.filter(({ id }) => this.isBeforeFilm && !early.has(id))]
    this.others.replace(windows.filter((each) => overlap(each, area) && covering.some((over) => over !== each && overlap(each, over))))
    for (const [id, place] of this.moved) this.others.move(id, place.x, place.y)
    this.copySoon(this.patienceMs)
    if (!this.renewing && this.ground?.isOutdated(widened(found.shown, MARGIN_PX), windows)) this.groundTimer ??= setTimeout(() => this.renewGround(), FADED_MS)
  }

  private renewGround(): void {
    if (this.groundTimer) clearTimeout(this.groundTimer)
    this.groundTimer = null
    this.renewing ??= this.ground!.takePicture(this.window).catch(() => {}).then(() => {
      this.renewing = null
      this.copy()
    })
  }

  /** What our window covers stays covered until it has not changed for a moment. */
  private waitForCalm(): void {
    if (this.calmTimer) clearTimeout(this.calmTimer)
    this.calmTimer = setTimeout(() => {
      if (!this.display.isOpen) return
      this.trail = null
      // A busy window manager may still be about to move it.
      if (this.next?.x === this.place?.x && this.next?.y === this.place?.y) this.next = null
      this.fixes.SetRegion(this.tools.covered, [])
      this.look()
    }, FADED_MS)
  }

  private copySoon(atMostMs = 0): void {
    if (this.isCopyDue || (atMostMs > 0 && this.copyTimer)) return
    if (this.copyTimer && !this.isPatient) return
    if (this.copyTimer) clearTimeout(this.copyTimer)
    this.copyTimer = null
    this.isPatient = atMostMs > 0
    const wait = Math.max(atMostMs, this.lastCopyAt + SHORTEST_COPY_INTERVAL_MS - performance.now())
    if (wait > 0) this.copyTimer = setTimeout(() => this.copy(), wait)
    else {
      // The server tells of one change several times at once.
      this.isCopyDue = true
      setImmediate(() => this.copy())
    }
  }

  private copy(): void {
    if (this.copyTimer) clearTimeout(this.copyTimer)
    this.copyTimer = null
    this.isCopyDue = false
    if (!this.display.isOpen || !this.place || this.isPaused) return
    this.lastCopyAt = performance.now()
    const { display: { client, root }, fixes, extensions: { damage }, area, tools, drawable, reach, place, next } = this
    const { changed, covered, before } = tools
    const size = [area.width, area.height] as const
    // In one message, and nothing in between: the window opens no menu meanwhile, and no half picture is filmed.
    client.stream.cork()
    client.GrabServer()
    try {
      // What the server keeps of windows it shows at its leisure, but at the latest when the screen is read.
      client.CopyArea(root, tools.background, tools.fromScreen, area.x, area.y, 0, 0, 1, 1)
      damage.Subtract(tools.damage, 0, changed)
      // As it is now: the server knows of a menu before it is seen.
      this.addOutline(place)
      if (next) this.addOutline(next)
      fixes.UnionRegion(changed, before, changed)
      fixes.SubtractRegion(changed, covered, changed)
      fixes.CopyRegion(covered, before)
      fixes.SetGCClipRegion(tools.fromScreen, changed, -area.x, -area.y)
      client.CopyArea(root, drawable, tools.fromScreen, area.x, area.y, 0, 0, ...size)
      fixes.SetGCClipRegion(tools.fromScreen, 0, 0, 0)
      fixes.SetGCClipRegion(tools.fromGround, covered, -area.x, -area.y)
      if (this.ground) client.CopyArea(this.ground.pixmap, drawable, tools.fromGround, area.x, area.y, 0, 0, ...size)
      else {
        client.ClearArea(tools.background, Math.max(0, reach.x - area.x), Math.max(0, reach.y - area.y), reach.width, reach.height, 0)
        client.CopyArea(tools.background, drawable, tools.fromGround, 0, 0, 0, 0, ...size)
      }
      fixes.SetPictureClipRegion(tools.picture, covered, -area.x, -area.y)
      this.others.draw(tools.picture, reach, { x: reach.x - area.x, y: reach.y - area.y })
    } finally {
      client.UngrabServer()
      client.stream.uncork()
    }
    // On a slow server a copy takes a while, and others want it, too.
    void this.display.settled().then(() => { this.lastCopyAt = performance.now() })
  }

  private addOutline({ x, y }: Rectangle): void {
    const { fixes, tools: { outline, covered } } = this
    fixes.DestroyRegion(outline)
    fixes.CreateRegionFromWindow(outline, this.window, fixes.WindowRegionKind.Bounding)
    fixes.TranslateRegion(outline, x, y)
    expandRegion(this.display.client, fixes, outline, MARGIN_PX)
    fixes.UnionRegion(covered, outline, covered)
  }
}

function around(areas: Rectangle[]): Rectangle {
  const [x, y] = [Math.min(...areas.map((each) => each.x)), Math.min(...areas.map((each) => each.y))]
  return { x, y, width: Math.max(...areas.map((each) => each.x + each.width)) - x, height: Math.max(...areas.map((each) => each.y + each.height)) - y }
}

/** The package lacks this request. */
function expandRegion(client: XDisplay['client'], fixes: Extension, region: number, by: number): void {
  const request = Buffer.alloc(20)
  request.writeUInt8(fixes.majorOpcode, 0)
  request.writeUInt8(28, 1)
  request.writeUInt16LE(5, 2)
  request.writeUInt32LE(region, 4)
  request.writeUInt32LE(region, 8)
  for (let side = 0; side < 4; side++) request.writeUInt16LE(by, 12 + 2 * side)
  client.seq_num++
  client.pack_stream.put(request)
  client.pack_stream.submit()
}
