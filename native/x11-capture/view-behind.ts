// What a screen would show without one of our own windows: its place on the screen, with what lies behind it and what has
// opened over it. Laid over the film of the screen, it takes the recording bar out of the picture while the user still
// sees it.

import x11 from 'x11'
import type { Rectangle } from '../../desktop/desktop'
import type { XDisplay } from '../../desktop/x11/x-display'
import { KeptWindows, pictureExtensions, type PictureExtensions } from './kept-windows'
import type { PaintedGround } from './painted-ground'
import { common, holds, overlap, placeOnScreen, shownWindows, structureEvents } from './shown-windows'
import { openUnseenWindow } from './unseen-window'

const { StructureNotify, SubstructureNotify } = x11.eventMask
const SHORTEST_DRAW_INTERVAL_MS = 12
/** A window that is dragged reports every step of its way. */
const SETTLED_MS = 150
/** Compositors let closed windows fade. */
const FADED_MS = 400
/** They also draw a shadow around each. */
const SHADOW_PX = 24

export interface ViewOptions {
  screen: Rectangle
  /** Where the window will stand next; without it, where it is. */
  place?: Rectangle
  ground: PaintedGround | null
  /** The view is of the wrong place now. */
  onMoved: () => void
  /** Until it is asked to be current. */
  isBeforeFilm: boolean
}

export class ViewBehind {
  /** All others here. */
  private readonly others: KeptWindows
  private groundTimer: NodeJS.Timeout | null = null
  private renewing: Promise<void> | null = null
  private drawTimer: NodeJS.Timeout | null = null
  private moveTimer: NodeJS.Timeout | null = null
  private looking: Promise<void> = Promise.resolve()
  private lookAgain = false
  private isRetired = false
  /** What was there before the countdown. */
  private early: Set<number> | null = null
  private readonly release: () => void

  private constructor(
    private readonly display: XDisplay,
    extensions: PictureExtensions,
    private readonly window: number,
    private readonly screen: Rectangle,
    /** On the screen, with even sides and place, as video wants them. */
    readonly area: Rectangle,
    /** The window to film. */
    readonly drawable: number,
    private readonly sheet: { window: number; picture: number; context: number },
    private readonly ground: PaintedGround | null,
    private readonly onMoved: () => void,
    private isBeforeFilm: boolean,
  ) {
    this.others = new KeptWindows(display, extensions)
    this.release = display.onEvent((event) => {
      if (event.name === 'DamageNotify') {
        if (this.others.isChangedIn(area, event as never)) this.drawSoon()
      } else if (structureEvents.has(event.name)) this.look()
    })
  }

  /** Null when the window is gone. */
  static async open(display: XDisplay, window: number, { screen, place, ground, onMoved, isBeforeFilm }: ViewOptions): Promise<ViewBehind | null> {
    // All of it, however little it shows: what the bar opens later must not come into the film before it is covered.
    const whole = place ?? (await placeOnScreen(display, window))?.whole
    if (!whole) return null
    const area = partOf(screen, whole, ground ? SHADOW_PX : 0)
    const { client, root } = display
    const extensions = await pictureExtensions(display)
    if (!extensions) throw new Error('The display cannot show what lies behind a window')
    const [{ visual }, { depth }] = await Promise.all([
      display.ask<{ visual: number }>('GetWindowAttributes', root), display.geometry(root),
    ])
    const options = { ...area, depth, visual }
    const drawable = await openUnseenWindow(display, options)
    // Drawn aside and shown in one step, so that no half-finished view is ever filmed.
    const sheet = await openUnseenWindow(display, { ...options, background: 'of the screen' })
    const [picture, context] = [client.AllocID(), client.AllocID()]
    const { render } = extensions
    render.CreatePicture(picture, sheet, render.findVisualFormat(visual))
    client.CreateGC(context, drawable, { graphicsExposures: 0 })
    client.ChangeWindowAttributes(root, { eventMask: SubstructureNotify })
    client.ChangeWindowAttributes(window, { eventMask: StructureNotify })
    ;(await display.extension('shape'))?.SelectInput(window, 1)

    const view = new ViewBehind(display, extensions, window, screen, area, drawable, { window: sheet, picture, context }, ground, onMoved, isBeforeFilm)
    await view.readOthers()
    return view
  }

  /** Settles when nothing that has closed by now is in the view any more: on a busy machine it would be for a while. */
  async whenCurrent(): Promise<void> {
    this.isBeforeFilm = false
    this.look()
    await this.looking
    // Only windows of others may fade, and they have no reason to close right now.
    if (this.groundTimer) this.renewGround()
    await this.renewing
    await this.display.settled()
  }

  /** Another view takes over, and tells of moves from now on. */
  retire(): void {
    this.isRetired = true
    if (this.moveTimer) clearTimeout(this.moveTimer)
  }

  close(): void {
    this.release()
    if (this.drawTimer) clearTimeout(this.drawTimer)
    if (this.moveTimer) clearTimeout(this.moveTimer)
    if (this.groundTimer) clearTimeout(this.groundTimer)
    this.others.letGo()
  }

  /** Windows moved, opened or closed. */
  private look(): void {
    if (this.lookAgain) return
    this.lookAgain = true
    this.looking = this.looking.then(async () => {
      this.lookAgain = false
      await this.readOthers()
    }).catch(() => {})
  }

  private async readOthers(): Promise<void> {
    const { display, area } = this
    const place = await placeOnScreen(display, this.window)
    if (!place) return
    // One that shows more or less of itself needs no other view.
    const shown = common(place.shown, this.screen)
    if (shown.width > 0 && shown.height > 0 && !holds(area, shown)) this.tellMoved()
    const windows = (await shownWindows(display)).filter(({ id }) => id !== place.top)
    // When the countdown goes, the owner of what it has covered may draw that late. The server keeps it, too.
    const early = this.early ??= new Set(windows.map(({ id }) => id))
    const covering = [area, ...windows.filter(({ id }) => this.isBeforeFilm && !early.has(id))]
    this.others.replace(windows.filter((each) => covering.some((over) => over !== each && overlap(each, over))))
    this.draw()
    if (!this.renewing && this.ground?.isOutdated(area, windows)) this.groundTimer ??= setTimeout(() => this.renewGround(), FADED_MS)
  }

  private renewGround(): void {
    if (this.groundTimer) clearTimeout(this.groundTimer)
    this.groundTimer = null
    this.renewing ??= this.ground!.takePicture(this.window).catch(() => {}).then(() => {
      this.renewing = null
      this.draw()
    })
  }

  private tellMoved(): void {
    if (this.isRetired) return
    if (this.moveTimer) clearTimeout(this.moveTimer)
    this.moveTimer = setTimeout(this.onMoved, SETTLED_MS)
  }

  private drawSoon(): void {
    this.drawTimer ??= setTimeout(() => this.draw(), SHORTEST_DRAW_INTERVAL_MS)
  }

  private draw(): void {
    if (this.drawTimer) clearTimeout(this.drawTimer)
    this.drawTimer = null
    if (!this.display.isOpen) return
    const { display: { client }, area, sheet } = this
    if (this.ground) client.CopyArea(this.ground.pixmap, sheet.window, sheet.context, area.x, area.y, 0, 0, area.width, area.height)
    else client.ClearArea(sheet.window, 0, 0, 0, 0, 0)
    this.others.draw(sheet.picture, area)
    client.CopyArea(sheet.window, this.drawable, sheet.context, 0, 0, 0, 0, area.width, area.height)
  }
}

/** A window's place within the film, `margin` included. */
function partOf(screen: Rectangle, { x, y, width: fullWidth, height: fullHeight }: Rectangle, margin: number): Rectangle {
  const shown = { x: x - margin, y: y - margin, width: fullWidth + 2 * margin, height: fullHeight + 2 * margin }
  // From the film's own corner on, an even place is one that the video can name.
  const start = (from: number, to: number) => Math.max(0, Math.floor((from - to) / 2) * 2)
  const end = (from: number, to: number, most: number) => Math.min(Math.floor(most / 2) * 2, Math.ceil((from - to) / 2) * 2)
  const [left, top] = [start(shown.x, screen.x), start(shown.y, screen.y)]
  const width = end(shown.x + shown.width, screen.x, screen.width) - left
  const height = end(shown.y + shown.height, screen.y, screen.height) - top
  // One on another screen may come over; until then a corner is enough.
  if (width <= 0 || height <= 0) return { x: screen.x, y: screen.y, width: 2, height: 2 }
  return { x: screen.x + left, y: screen.y + top, width, height }
}
