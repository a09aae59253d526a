// What a screen would show without one of our own windows: its place on the screen, filled with what lies behind it.
// Laid over the film of the screen, it takes the recording bar out of the picture while the user still sees it.

import x11 from 'x11'
import type { Rectangle } from '../../desktop/desktop'
import type { Extension, XDisplay } from '../../desktop/x11/x-display'
import { openUnseenWindow } from './unseen-window'

const { StructureNotify, SubstructureNotify } = x11.eventMask
const VIEWABLE = 2
const INPUT_OUTPUT = 1
const SHORTEST_DRAW_INTERVAL_MS = 12
/** A window that is dragged reports every step of its way. */
const SETTLED_MS = 150

interface LowerWindow { picture: number; pixmap: number; damage: number; x: number; y: number; width: number; height: number }

const structureEvents = new Set([
  'ConfigureNotify', 'MapNotify', 'UnmapNotify', 'DestroyNotify', 'CirculateNotify', 'ReparentNotify', 'CreateNotify', 'ShapeNotify',
])

export class ViewBehind {
  private lower: LowerWindow[] = []
  private drawTimer: NodeJS.Timeout | null = null
  private moveTimer: NodeJS.Timeout | null = null
  private looking: Promise<void> = Promise.resolve()
  private lookAgain = false
  private lastShown = ''
  private readonly release: () => void

  private constructor(
    private readonly display: XDisplay,
    private readonly extensions: { composite: Extension; damage: Extension; render: Extension },
    private readonly window: number,
    /** On the screen, with even sides and place, as video wants them. */
    readonly area: Rectangle,
    /** The window to film. */
    readonly drawable: number,
    private readonly sheet: { window: number; picture: number; context: number },
    private readonly onMoved: () => void,
  ) {
    this.release = display.onEvent((event) => {
      if (event.name === 'DamageNotify' && this.lower.some(({ damage }) => damage === event.damage)) this.drawSoon()
      else if (structureEvents.has(event.name)) this.look()
    })
  }

  /** Null when the window shows nothing on this part of the screen. `onMoved`: the view is of the wrong place now. */
  static async open(display: XDisplay, window: number, screen: Rectangle, onMoved: () => void): Promise<ViewBehind | null> {
    const area = await shownArea(display, window, screen)
    if (!area) return null
    const { client, root } = display
    const [composite, damage, render] = await Promise.all(
      (['composite', 'damage', 'render'] as const).map((name) => display.extension(name)))
    if (!composite || !damage || !render) throw new Error('The display cannot show what lies behind a window')
    const [{ visual }, { depth }] = await Promise.all([
      display.ask<{ visual: number }>('GetWindowAttributes', root), display.geometry(root),
    ])
    const options = { ...area, depth, visual }
    const drawable = await openUnseenWindow(display, options)
    // Drawn aside and shown in one step, so that no half-finished view is ever filmed.
    const sheet = await openUnseenWindow(display, { ...options, background: 'of the screen' })
    const [picture, context] = [client.AllocID(), client.AllocID()]
    render.CreatePicture(picture, sheet, render.findVisualFormat(visual))
    client.CreateGC(context, drawable, { graphicsExposures: 0 })
    client.ChangeWindowAttributes(root, { eventMask: SubstructureNotify })
    client.ChangeWindowAttributes(window, { eventMask: StructureNotify })
    ;(await display.extension('shape'))?.SelectInput(window, 1)

    const view = new ViewBehind(display, { composite, damage, render }, window, area, drawable, { window: sheet, picture, context }, onMoved)
    await view.readLowerWindows()
    return view
  }

  close(): void {
    this.release()
    if (this.drawTimer) clearTimeout(this.drawTimer)
    if (this.moveTimer) clearTimeout(this.moveTimer)
    this.letGo()
  }

  /** Windows moved, opened or closed. */
  private look(): void {
    if (this.lookAgain) return
    this.lookAgain = true
    this.looking = this.looking.then(async () => {
      this.lookAgain = false
      await this.readLowerWindows()
    }).catch(() => {})
  }

  private async readLowerWindows(): Promise<void> {
    const { display, area } = this
    const place = await ownPlace(display, this.window)
    if (!place) return
    const shown = JSON.stringify(place.shown)
    if (this.lastShown && shown !== this.lastShown) this.tellMoved()
    this.lastShown = shown
    const { children } = await display.ask<{ children: number[] }>('QueryTree', display.root)
    const below = children.slice(0, Math.max(0, children.indexOf(place.top)))
    const found = await Promise.all(below.map((id) => this.describe(id).catch(() => null)))
    const known = this.lower
    this.lower = []
    for (const each of found) {
      if (each && each.x < area.x + area.width && each.y < area.y + area.height && each.x + each.width > area.x && each.y + each.height > area.y) {
        this.lower.push(this.keep(each))
      }
    }
    this.letGo(known)
    this.draw()
  }

  private tellMoved(): void {
    if (this.moveTimer) clearTimeout(this.moveTimer)
    this.moveTimer = setTimeout(this.onMoved, SETTLED_MS)
  }

  private async describe(id: number) {
    const [{ mapState, klass, visual }, { xPos: x, yPos: y, width, height, borderWidth }] = await Promise.all([
      this.display.ask<{ mapState: number; klass: number; visual: number }>('GetWindowAttributes', id), this.display.geometry(id),
    ])
    // Single pixels are the outer parts of our own unseen windows.
    if (mapState !== VIEWABLE || klass !== INPUT_OUTPUT || (width === 1 && height === 1)) return null
    return { id, visual, x, y, width: width + 2 * borderWidth, height: height + 2 * borderWidth }
  }

  private keep({ id, visual, ...place }: { id: number; visual: number; x: number; y: number; width: number; height: number }): LowerWindow {
    const { client } = this.display
    const { composite, damage, render } = this.extensions
    const lower = { picture: client.AllocID(), pixmap: client.AllocID(), damage: client.AllocID(), ...place }
    composite.RedirectWindow(id, composite.Redirect.Automatic)
    composite.NameWindowPixmap(id, lower.pixmap)
    render.CreatePicture(lower.picture, lower.pixmap, render.findVisualFormat(visual))
    damage.Create(lower.damage, id, damage.ReportLevel.NonEmpty)
    return lower
  }

  private letGo(windows = this.lower): void {
    if (!this.display.isOpen) return
    for (const { picture, pixmap, damage } of windows) {
      this.extensions.damage.Destroy(damage)
      this.extensions.render.FreePicture(picture)
      this.display.client.FreePixmap(pixmap)
    }
  }

  private drawSoon(): void {
    this.drawTimer ??= setTimeout(() => this.draw(), SHORTEST_DRAW_INTERVAL_MS)
  }

  private draw(): void {
    if (this.drawTimer) clearTimeout(this.drawTimer)
    this.drawTimer = null
    if (!this.display.isOpen) return
    const { display: { client }, area, sheet, extensions: { damage, render } } = this
    client.ClearArea(sheet.window, 0, 0, 0, 0, 0)
    for (const lower of this.lower) {
      damage.Subtract(lower.damage, 0, 0)
      render.Composite(render.PictOp.Over, lower.picture, 0, sheet.picture, 0, 0, 0, 0,
        lower.x - area.x, lower.y - area.y, lower.width, lower.height)
    }
    client.CopyArea(sheet.window, this.drawable, sheet.context, 0, 0, 0, 0, area.width, area.height)
  }
}

/** Where on the screen a window's outline is, and the window right below the root in which it lies. */
async function ownPlace(display: XDisplay, window: number): Promise<{ shown: Rectangle; top: number } | null> {
  try {
    const { destX, destY } = await display.ask<{ destX: number; destY: number }>('TranslateCoordinates', window, display.root, 0, 0)
    const { bounding } = await display.askExtension<{ bounding: Rectangle }>(await display.extension('shape'), 'QueryExtents', window)
    const shown = { ...bounding, x: destX + bounding.x, y: destY + bounding.y }
    for (let top = window; ;) {
      const { parent } = await display.ask<{ parent: number }>('QueryTree', top)
      if (parent === display.root) return { shown, top }
      top = parent
    }
  } catch {
    return null
  }
}

async function shownArea(display: XDisplay, window: number, screen: Rectangle): Promise<Rectangle | null> {
  const shown = (await ownPlace(display, window))?.shown
  if (!shown) return null
  // From the film's own corner on, an even place is one that the video can name.
  const start = (from: number, to: number) => Math.max(0, Math.floor((from - to) / 2) * 2)
  const end = (from: number, to: number, most: number) => Math.min(Math.floor(most / 2) * 2, Math.ceil((from - to) / 2) * 2)
  const [left, top] = [start(shown.x, screen.x), start(shown.y, screen.y)]
  const width = end(shown.x + shown.width, screen.x, screen.width) - left
  const height = end(shown.y + shown.height, screen.y, screen.height) - top
  return width > 0 && height > 0 ? { x: screen.x + left, y: screen.y + top, width, height } : null
}
