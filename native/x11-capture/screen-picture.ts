// A picture of a screen without one of our own windows, always up to date. The screen is copied into it at each change,
// but for what our window covers: there goes what lies behind, in the same moment. The user goes on seeing the window.

import x11 from 'x11'
import type { Point, Rectangle } from '../../desktop/desktop'
import type { Extension, XDisplay } from '../../desktop/x11/x-display'
import { KeptWindows, pictureExtensions, type PictureExtensions } from './kept-windows'
import type { PaintedGround } from './painted-ground'
import { sharedRun } from './shared-run'
import { overlap, placeOnScreen, shownWindows, structureEvents, widened } from './shown-windows'
import { openUnseenWindow } from './unseen-window'

const { StructureNotify, SubstructureNotify } = x11.eventMask
const INCLUDE_INFERIORS = 1
/** Programs may draw far more often than the screen is copied. */
const SHORTEST_COPY_INTERVAL_MS = 4
/** Compositors go on showing for this long what has closed or moved. */
const FADED_MS = 400
/** Compositors draw a shadow around each window. */
const SHADOW_PX = 24
/** A window in a quick hand may be this much further than its last report says. */
const LONGEST_STEP_PX = 200
/** A compositor shows a window's change a little later, and the screen's own change tells when. A change out of sight never gets that far. */
const HIDDEN_CHANGE_MS = 40

interface Moved { wid: number; wid1: number; aboveSibling: number; x: number; y: number; width: number; height: number }

interface Tools {
  /** These four are the server's own lists of rectangles: what has changed, what our window covers, what it covered in the last copy, and its outline. */
  changed: number
  covered: number
  before: number
  outline: number
  damage: number
  /** These two copy from the screen, and from the ground. */
  fromScreen: number
  fromGround: number
  picture: number
  /** This unseen window shows the root window's own background. */
  background: number
}

export class ScreenPicture {
  /** The windows of others that lie where ours is. */
  private readonly others: KeptWindows
  private readonly look = sharedRun(() => this.readOthers())
  private readonly rest = sharedRun(() => this.tidy())
  private restTimer: NodeJS.Timeout | null = null
  private copyTimer: NodeJS.Timeout | undefined
  /** The next copy is due at this time. */
  private copyAt = Infinity
  private lastCopyAt = 0
  private isPaused = false
  private place: Rectangle | null = null
  /** All that our window may have covered since the screen was last at rest, with the menus that it may open. */
  private reach: Rectangle | null = null
  /** The window right below the root in which ours lies, and the place of ours in it. */
  private top = 0
  private inTop: Point = { x: 0, y: 0 }
  /** The window that was the last to move, with its size and what it lies above. */
  private lastMoved = ''
  /** The moves that were told since the windows were last read. */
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
    /** The windows that were there before the countdown; null once the film begins. */
    private early: Set<number> | null,
  ) {
    this.others = new KeptWindows(display, extensions)
    display.onEvent((event) => {
      if (event.name === 'DamageNotify') {
        if (event.damage === tools.damage) this.copySoon()
        else if (this.reach && this.others.isChangedIn(this.reach, event as never)) this.copySoon(this.patienceMs)
      } else if (structureEvents.has(event.name)) {
        if (event.name !== 'ConfigureNotify' || !this.follow(event as never)) void this.look()
        this.restLater([event.wid, event.wid1, event.window].some((each) => each === window || each === this.top))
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
    // The first copy is one of the whole screen.
    fixes.CreateRegion(tools.before, [{ x, y, width, height }])
    client.CreateGC(tools.fromScreen, drawable, { subwindowMode: INCLUDE_INFERIORS, graphicsExposures: 0 })
    client.CreateGC(tools.fromGround, drawable, { graphicsExposures: 0 })
    render.CreatePicture(tools.picture, drawable, render.findVisualFormat(visual))
    client.ChangeWindowAttributes(root, { eventMask: SubstructureNotify })
    client.ChangeWindowAttributes(window, { eventMask: StructureNotify })
    shape.SelectInput(window, 1)
    damage.Create(tools.damage, root, damage.ReportLevel.NonEmpty)
    const early = new Set((await shownWindows(display)).map(({ id }) => id))
    const picture = new ScreenPicture(display, extensions, fixes, window, { x, y, width, height }, drawable, tools, ground, early)
    await picture.readOthers()
    if (!picture.place) throw new Error('It has gone')
    return picture
  }

  /** Settles when nothing that has closed by now is in the picture any more. */
  async whenCurrent(): Promise<void> {
    this.early = null
    await this.rest()
    this.copy()
    await this.display.settled()
  }

  /** The picture stands still until `resume`, however the screen changes. */
  pause(): void {
    this.isPaused = true
  }

  resume(): void {
    this.isPaused = false
    this.copy()
  }

  private get patienceMs(): number {
    return this.ground ? HIDDEN_CHANGE_MS : 0
  }

  /** The picture may show what lies behind also this far around our window. Without a compositor that looks the same as the screen. */
  private get marginPx(): number {
    return this.ground ? SHADOW_PX : LONGEST_STEP_PX
  }

  /** Takes note of a window's new place. Answers whether nothing else has changed. */
  private follow(moved: Moved): boolean {
    const { wid: parent, wid1: id, aboveSibling, x, y, width, height } = moved
    if (parent !== this.display.root) return id !== this.window
    const look = `${id} ${width} ${height} ${aboveSibling}`
    const isSame = this.lastMoved === look
    this.lastMoved = look
    this.moved.set(id, moved)
    this.others.move(id, x, y)
    if (id !== this.top) return isSame
    this.moveTo({ ...this.place!, x: x + this.inTop.x, y: y + this.inTop.y })
    return false
  }

  private moveTo(place: Rectangle): void {
    this.place = place
    // A compositor may still show the window in this place when it has gone on to the next one.
    this.addOutline(place)
    this.copySoon()
    const reach = widened(place, this.marginPx)
    this.reach = this.reach ? around(this.reach, reach) : reach
  }

  private async readOthers(): Promise<void> {
    const { display, area } = this
    this.moved.clear()
    const found = await placeOnScreen(display, this.window)
    if (!found) return
    const { whole, top } = found
    const { xPos, yPos } = await display.geometry(top)
    // What was told meanwhile is newer.
    if (!this.place || !this.moved.has(top)) {
      this.top = top
      this.inTop = { x: whole.x - xPos, y: whole.y - yPos }
      this.moveTo(whole)
    }
    const windows = (await shownWindows(display)).filter(({ id }) => id !== top)
    const { early, reach } = this
    // When the countdown goes, the owner of what it has covered may draw that late. The server keeps it, too.
    const covering = [reach!, ...windows.filter(({ id }) => early && !early.has(id))]
    this.others.replace(windows.filter((each) => overlap(each, area) && covering.some((over) => over !== each && overlap(each, over))))
    for (const [id, { x, y }] of this.moved) this.others.move(id, x, y)
    this.copySoon(this.patienceMs)
  }

  /** What our window has covered stays covered until it has been still for a moment. */
  private restLater(isOurs: boolean): void {
    if (isOurs && this.restTimer) {
      clearTimeout(this.restTimer)
      this.restTimer = null
    }
    this.restTimer ??= setTimeout(() => {
      this.restTimer = null
      void this.rest()
    }, FADED_MS)
  }

  private async tidy(): Promise<void> {
    if (!this.display.isOpen || !this.place) return
    this.reach = widened(this.place, this.marginPx)
    this.fixes.SetRegion(this.tools.covered, [])
    await this.look()
    await this.ground?.renew(this.window)
    this.copy()
  }

  private copySoon(withinMs = 0): void {
    const now = performance.now()
    const at = Math.max(now + withinMs, this.lastCopyAt + SHORTEST_COPY_INTERVAL_MS)
    if (at >= this.copyAt) return
    this.copyAt = at
    clearTimeout(this.copyTimer)
    this.copyTimer = setTimeout(() => this.copy(), at - now)
  }

  private copy(): void {
    clearTimeout(this.copyTimer)
    this.copyAt = Infinity
    if (!this.display.isOpen || !this.place || !this.reach || this.isPaused) return
    this.lastCopyAt = performance.now()
    const { display: { client, root }, fixes, extensions: { damage }, area, tools, drawable, reach } = this
    const { changed, covered, before } = tools
    const size = [area.width, area.height] as const
    // In one message, and nothing in between: the window opens no menu meanwhile, and no half picture is filmed.
    client.stream.cork()
    client.GrabServer()
    try {
      // What the server keeps of windows it shows at its leisure, but at the latest when the screen is read.
      client.CopyArea(root, tools.background, tools.fromScreen, area.x, area.y, 0, 0, 1, 1)
      damage.Subtract(tools.damage, 0, changed)
      this.addOutline(this.place)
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

  /** Adds what our window covers to that which is covered. The server takes the outline as it is now: it knows of a menu before that is seen. */
  private addOutline({ x, y }: Rectangle): void {
    const { fixes, tools: { outline, covered } } = this
    fixes.DestroyRegion(outline)
    fixes.CreateRegionFromWindow(outline, this.window, fixes.WindowRegionKind.Bounding)
    fixes.TranslateRegion(outline, x, y)
    expandRegion(this.display.client, fixes, outline, this.restTimer ? this.marginPx : SHADOW_PX)
    fixes.UnionRegion(covered, outline, covered)
  }
}

function around(one: Rectangle, other: Rectangle): Rectangle {
  const [x, y] = [Math.min(one.x, other.x), Math.min(one.y, other.y)]
  return {
    x, y,
    width: Math.max(one.x + one.width, other.x + other.width) - x,
    height: Math.max(one.y + one.height, other.y + other.height) - y,
  }
}

/** Widens a region on all sides. The package lacks this request. */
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
