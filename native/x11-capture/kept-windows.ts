import type { Point, Rectangle } from '../../desktop/desktop'
import type { Extension, XDisplay } from '../../desktop/x11/x-display'
import { common, overlap, type ShownWindow } from './shown-windows'

interface KeptWindow extends ShownWindow { picture: number; pixmap: number; damage: number }

export interface PictureExtensions { composite: Extension; damage: Extension; render: Extension }

/** Null where the server lacks one of them. */
export async function pictureExtensions(display: XDisplay): Promise<PictureExtensions | null> {
  const [composite, damage, render] = await Promise.all((['composite', 'damage', 'render'] as const).map((name) => display.extension(name)))
  return composite && damage && render ? { composite, damage, render } : null
}

/** Windows of others whose content the server keeps, so that it can be drawn into a film. */
export class KeptWindows {
  /** From the lowest to the highest. */
  private windows: KeptWindow[] = []

  constructor(private readonly display: XDisplay, private readonly extensions: PictureExtensions) {}

  get count(): number {
    return this.windows.length
  }

  /** Whether this report of a change is about one of them. */
  hold(damage: number): boolean {
    return this.windows.some((each) => each.damage === damage)
  }

  /** Whether a change of one of these windows is to be seen in this area of the screen. Other changes are let pass, as drawing is dear. */
  isChangedIn(area: Rectangle, change: { damage: number; area: { x: number; y: number; w: number; h: number } }): boolean {
    const changed = this.windows.find(({ damage }) => damage === change.damage)
    if (!changed) return false
    const { x, y, w, h } = change.area
    if (overlap(area, { x: changed.x - changed.offset.x + x, y: changed.y - changed.offset.y + y, width: w, height: h })) return true
    this.extensions.damage.Subtract(change.damage, 0, 0)
    return false
  }

  replace(next: ShownWindow[]): void {
    const known = this.windows
    // The server notes each order to keep a window, and at the end walks all of them for each.
    const isKept = new Set(known.map(({ id }) => id))
    this.windows = next.map((each) => this.keep(each, isKept.has(each.id)))
    this.letGo(known)
  }

  /** Takes note of a window's next place, before all windows are read anew. */
  move(id: number, x: number, y: number): void {
    const moved = this.windows.find((each) => each.id === id)
    if (!moved) return
    const [dx, dy] = [x + moved.offset.x - moved.x, y + moved.offset.y - moved.y]
    moved.x += dx
    moved.y += dy
    moved.outline = moved.outline.map((part) => ({ ...part, x: part.x + dx, y: part.y + dy }))
  }

  /** Draws what lies in this area of the screen; its top left comes to `at` in the target. */
  draw(target: number, area: Rectangle, at: Point = { x: 0, y: 0 }, scale = 1): void {
    const { damage, render } = this.extensions
    for (const each of this.windows) {
      damage.Subtract(each.damage, 0, 0)
      if (!overlap(each, area)) continue
      if (scale !== 1) render.SetPictureTransform(each.picture, [1 / scale, 0, 0, 0, 1 / scale, 0, 0, 0, 1])
      const scaled = (length: number) => Math.round(length * scale)
      const [fromX, fromY] = [scaled(each.offset.x + area.x - each.x), scaled(each.offset.y + area.y - each.y)]
      for (const part of each.outline) {
        const seen = common(part, area)
        if (seen.width <= 0 || seen.height <= 0) continue
        const [left, top] = [scaled(seen.x - area.x), scaled(seen.y - area.y)]
        const [right, bottom] = [scaled(seen.x + seen.width - area.x), scaled(seen.y + seen.height - area.y)]
        render.Composite(render.PictOp.Over, each.picture, 0, target, fromX + left, fromY + top, 0, 0, at.x + left, at.y + top, right - left, bottom - top)
      }
    }
  }

  letGo(windows = this.windows): void {
    if (!this.display.isOpen) return
    for (const { picture, pixmap, damage } of windows) {
      this.extensions.damage.Destroy(damage)
      this.extensions.render.FreePicture(picture)
      this.display.client.FreePixmap(pixmap)
    }
  }

  private keep(shown: ShownWindow, isKept: boolean): KeptWindow {
    const { client } = this.display
    const { composite, damage, render } = this.extensions
    const kept = { picture: client.AllocID(), pixmap: client.AllocID(), damage: client.AllocID(), ...shown }
    if (!isKept) composite.RedirectWindow(shown.id, composite.Redirect.Automatic)
    composite.NameWindowPixmap(shown.id, kept.pixmap)
    render.CreatePicture(kept.picture, kept.pixmap, render.findVisualFormat(shown.visual))
    damage.Create(kept.damage, shown.id, damage.ReportLevel.BoundingBox)
    return kept
  }
}
