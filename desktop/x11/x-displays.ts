/*
 * Keeps a list of the screens in logical and physical pixels and tells listeners how it has
 * changed. A refresh reads the work area and the RANDR outputs, falls back to one screen of the
 * root's size, converts to logical pixels, then swaps the list and reports the differences.
 * Lookups use the last list read and ask the server nothing, so after opening, refresh has to be
 * called at each change.
 */
import type { Display, Displays, Rectangle, Release } from '../desktop'
import type { XDisplay } from './x-display'

interface Resources { config_timestamp: number; outputs: number[] }
interface Output { crtc: number; connection: number; name: string }
interface Crtc extends Rectangle { mode: number }
type Monitor = Omit<Display, 'bounds' | 'workArea' | 'scaleFactor'>

const connected = 0

/** The screens of an X display, read once and again whenever the server or the window manager reports a change. */
export class XDisplays implements Displays {
  private list: Display[] = []
  private readonly listeners = new Set<(change: 'added' | 'removed' | 'metrics') => void>()
  private reading: Promise<void> | null = null
  private stale = false

  private constructor(private readonly x: XDisplay, private readonly scaleFactor: number) {}

  static async open(x: XDisplay, scaleFactor: number): Promise<XDisplays> {
    const displays = new XDisplays(x, scaleFactor)
    ;(await x.extension('randr'))?.SelectInput(x.root, 1)
    await displays.refresh()
    return displays
  }

  all(): Display[] {
    return this.list
  }

  primary(): Display {
    return this.list.find((display) => display.primary) ?? this.list[0]
  }

  matching(area: Rectangle): Display {
    // The area has to be in logical pixels, like the bounds. The largest shared area wins, the
    // earlier screen at a tie.
    const shared = this.list.map((display) => overlap(display.bounds, area))
    const best = Math.max(...shared)
    return best > 0 ? this.list[shared.indexOf(best)] : nearest(this.list, area)
  }

  onChange(listener: (change: 'added' | 'removed' | 'metrics') => void): Release {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  /** Changes come in bursts; one more reading follows the one that is under way. */
  refresh(): Promise<void> {
    if (this.reading) {
      // The reading under way may have asked before this change. The promise it returns settles
      // only after the extra reading, however many calls came in between.
      this.stale = true
      return this.reading
    }
    this.reading = (async () => {
      do {
        // Cleared before reading; cleared afterwards, it would lose a change that came meanwhile.
        this.stale = false
        this.accept(await this.read())
      } while (this.stale)
    })().finally(() => { this.reading = null })
    return this.reading
  }

  private accept(next: Display[]): void {
    const before = this.list
    this.list = next
    // The first reading has nothing to be compared with, so it is not reported.
    if (before.length === 0 || JSON.stringify(before) === JSON.stringify(next)) return
    const ids = (list: Display[]) => new Set(list.map((display) => display.id))
    const [old, now] = [ids(before), ids(next)]
    const changes: ('added' | 'removed' | 'metrics')[] = []
    if ([...now].some((id) => !old.has(id))) changes.push('added')
    if ([...old].some((id) => !now.has(id))) changes.push('removed')
    // One reading can bring several kinds: when outputs 0 and 1 become 0 and 2, that is an
    // addition and a removal, and also metrics if 0 has become primary.
    if (next.some((display) => old.has(display.id) &&
      JSON.stringify(display) !== JSON.stringify(before.find(({ id }) => id === display.id)))) changes.push('metrics')
    for (const change of changes) for (const listener of [...this.listeners]) listener(change)
  }

  private async read(): Promise<Display[]> {
    const [x, y, width, height] = await this.x.numbers(this.x.root, '_NET_WORKAREA')
    // Without the property all four are undefined, and the comparisons fail.
    const desk = width > 0 && height > 0 ? { x, y, width, height } : null
    // One failed request discards all outputs, which leads to the single screen below.
    const monitors = await this.readMonitors().catch((): Monitor[] => [])
    if (monitors.length === 0) {
      const root = await this.x.ask<Rectangle>('GetGeometry', this.x.root).catch(() => this.x.size)
      monitors.push({ id: 'screen', name: 'Screen', physicalBounds: { x: 0, y: 0, width: root.width, height: root.height }, primary: true })
    }
    if (!monitors.some(({ primary }) => primary)) monitors[0].primary = true
    // The work area spans all screens, so each gets its share: one that starts at row 30 leaves
    // 738 rows of a screen 768 high. A screen outside it counts as free throughout.
    return monitors.map((monitor) => ({
      ...monitor,
      bounds: toLogical(monitor.physicalBounds, this.scaleFactor),
      workArea: toLogical((desk && cross(desk, monitor.physicalBounds)) ?? monitor.physicalBounds, this.scaleFactor),
      scaleFactor: this.scaleFactor,
    }))
  }

  private async readMonitors(): Promise<Monitor[]> {
    const randr = await this.x.extension('randr')
    if (!randr) return []
    const [resources, primary] = await Promise.all([
      this.x.askExtension<Resources>(randr, 'GetScreenResourcesCurrent', this.x.root),
      this.x.askExtension<number>(randr, 'GetOutputPrimary', this.x.root),
    ])
    const found = await Promise.all(resources.outputs.map(async (output) => {
      const info = await this.x.askExtension<Output>(randr, 'GetOutputInfo', output, resources.config_timestamp)
      if (info.connection !== connected || !info.crtc) return null
      const { x, y, width, height, mode } = await this.x.askExtension<Crtc>(randr, 'GetCrtcInfo', info.crtc, resources.config_timestamp)
      // A CRTC without a mode shows nothing. The output's number serves as id, by which accept
      // recognises a screen between readings.
      return mode ? { id: String(output), name: info.name, physicalBounds: { x, y, width, height }, primary: output === primary } : null
    }))
    return found.filter((monitor) => monitor !== null)
  }
}

export function toLogical(area: Rectangle, scale: number): Rectangle {
  // Place and size are rounded separately, so exact pixels have to come from physicalBounds, not
  // from scaling back.
  return { x: Math.round(area.x / scale), y: Math.round(area.y / scale), width: Math.round(area.width / scale), height: Math.round(area.height / scale) }
}

function cross(a: Rectangle, b: Rectangle): Rectangle | null {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)]
  const [width, height] = [Math.min(a.x + a.width, b.x + b.width) - x, Math.min(a.y + a.height, b.y + b.height) - y]
  // Areas that merely touch share nothing.
  return width > 0 && height > 0 ? { x, y, width, height } : null
}

function overlap(a: Rectangle, b: Rectangle): number {
  const shared = cross(a, b)
  return shared ? shared.width * shared.height : 0
}

function nearest(displays: Display[], area: Rectangle): Display {
  const [x, y] = [area.x + area.width / 2, area.y + area.height / 2]
  // Measured from the area's centre to the closest edge, zero along an axis where it lies within:
  // 2000 is 634 away from a screen that ends at 1366.
  const distance = ({ bounds }: Display) => Math.hypot(
    Math.max(bounds.x - x, 0, x - bounds.x - bounds.width), Math.max(bounds.y - y, 0, y - bounds.y - bounds.height))
  return displays.reduce((best, display) => distance(display) < distance(best) ? display : best)
}
