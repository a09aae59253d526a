import type { Point, Rectangle, Size } from '../desktop'
import { eventsOf, type XDisplay, type XEvent } from './x-display'

const inputOutput = 1

/**
 * A window of ours around one of the engine's. The engine takes its own windows' outlines away whenever they move; this one keeps
 * its own. It may be only as large as what is seen: the engine's keeps its size, so that nothing in its page jumps.
 */
export class HoldingWindow {
  /** Where the engine's window lies in this one. */
  private inside: Point = { x: 0, y: 0 }

  private constructor(private readonly x: XDisplay, readonly id: number, private readonly content: number, colours: number) {
    const release = x.watch(content, eventsOf.window, (event) => {
      // On a busy machine the engine's window is taken away once more after it has got here, and the holder stays black.
      if (event.name === 'UnmapNotify') x.do('MapWindow', content)
      // A window manager that had begun to frame it puts it back on the screen when it lets go of it.
      if (event.name === 'ReparentNotify' && event.parent !== id) x.do('ReparentWindow', content, id, this.inside.x, this.inside.y)
      // It goes with the one that it holds.
      if (event.name !== 'DestroyNotify') return
      release()
      x.do('DestroyWindow', id)
      x.do('FreeColormap', colours)
    })
  }

  static async around(x: XDisplay, content: number): Promise<HoldingWindow> {
    const [{ depth }, { visual }] = await Promise.all([x.geometry(content), x.ask<{ visual: number }>('GetWindowAttributes', content)])
    const [id, colours]: number[] = [x.client.AllocID(), x.client.AllocID()]
    x.do('CreateColormap', colours, x.root, visual, 0)
    // Without a background it shows what was seen last in the moments without the engine's window. A colour would flash.
    x.do('CreateWindow', id, x.root, 0, 0, 1, 1, 0, depth, inputOutput, visual, { colormap: colours, borderPixel: 0, backgroundPixmap: 0 })
    x.do('ReparentWindow', content, id, 0, 0)
    return new HoldingWindow(x, id, content, colours)
  }

  /** `seen` and `outline` lie in the held window. */
  fit(place: Rectangle, { width, height }: Size, seen: Rectangle, outline: Rectangle[] | null): void {
    this.x.do('ConfigureWindow', this.id, place)
    this.inside = { x: -seen.x, y: -seen.y }
    this.x.do('ConfigureWindow', this.content, { ...this.inside, width, height })
    this.x.cut(this.id, outline && outline.map((row) => ({ ...row, x: row.x - seen.x, y: row.y - seen.y })), { alsoForClicks: true })
  }

  /** What the window manager asks of the window is for the engine. */
  passOn(event: XEvent): void {
    const [type, protocol, time] = [8, 12, 16].map((place) => event.rawData.readUInt32LE(place))
    if (type !== this.x.atom('WM_PROTOCOLS')) return
    if (protocol === this.x.atom('WM_TAKE_FOCUS')) this.x.do('SetInputFocus', this.content, 1)
    else this.x.do('SendClientMessage', this.content, this.content, type, 32, [protocol, time, 0, 0, 0], 0)
  }
}
