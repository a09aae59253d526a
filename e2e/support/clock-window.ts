// A window that shows the time as black and white squares and lights up when it is clicked, and the way to read both
// back from a recording of it.

import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import x11, { type XClient } from 'x11'
import type { TestScreen } from './screen'

const run = promisify(execFile)
const SQUARE = 16
const BITS = 24
const LIT_MS = 200
const LAMP = { x: 0, y: 32, size: 48 }

export interface ClockWindowOptions {
  x: number
  y: number
  width: number
  height: number
  title: string
  colour?: number
  /** Drawings in a second. */
  fps?: number
  /** False: only the colour. */
  clock?: boolean
  /** Another window of the same program, which closes both. */
  beside?: ClockWindow
  /** The window whose dialog this is. */
  owner?: ClockWindow
}

export class ClockWindow {
  /** When the window was told of each press, by the wall clock. */
  readonly pressedAt: number[] = []
  private timer: NodeJS.Timeout | null = null

  private constructor(private readonly client: XClient, readonly id: number) {}

  static async open(screen: Pick<TestScreen, 'display'>, options: ClockWindowOptions): Promise<ClockWindow> {
    const client = options.beside?.client ?? await new Promise<XClient>((resolve, reject) => {
      x11.createClient({ display: screen.display, shm: false }, (error, display) => error ? reject(error) : resolve(display.client))
    })
    const [{ root }] = client.display.screen as { root: number }[]
    client.on('error', () => {})
    const { x, y, width, height, title, colour = 0x306090, fps = 60, clock = true } = options
    const [id, context, sheet] = [client.AllocID(), client.AllocID(), client.AllocID()]
    const { ButtonPress, StructureNotify } = x11.eventMask
    client.CreateWindow(id, root, x, y, width, height, 0, 0, 0, 0, {
      backgroundPixel: colour, eventMask: ButtonPress | StructureNotify,
    })
    client.ChangeProperty(0, id, client.atoms.WM_NAME, client.atoms.STRING, 8, Buffer.from(title))
    if (options.owner) {
      const owner = Buffer.alloc(4)
      owner.writeUInt32LE(options.owner.id, 0)
      client.ChangeProperty(0, id, client.atoms.WM_TRANSIENT_FOR, client.atoms.WINDOW, 32, owner)
    }
    // Program-specified place, which the window manager then keeps.
    const hints = Buffer.alloc(72)
    hints.writeUInt32LE(1 << 2 | 1 << 0, 0)
    client.ChangeProperty(0, id, client.atoms.WM_NORMAL_HINTS, client.atoms.WM_SIZE_HINTS, 32, hints)
    client.CreateGC(context, id, { graphicsExposures: 0 })
    const [clockWidth, clockHeight] = [BITS * SQUARE, LAMP.y + LAMP.size]
    client.CreatePixmap(sheet, id, 24, clockWidth, clockHeight)
    client.MapWindow(id)

    const window = new ClockWindow(client, id)
    client.on('event', (event) => {
      if (event.name !== 'ButtonPress') return
      window.pressedAt.push(Date.now())
      draw()
    })
    const fill = (foreground: number, rectangles: number[]) => {
      if (rectangles.length === 0) return
      client.ChangeGC(context, { foreground })
      client.PolyFillRectangle(sheet, context, rectangles)
    }
    // Shown in one step: a picture taken in the middle of drawing would show no time at all.
    const draw = () => {
      const time = Date.now() % 2 ** BITS
      fill(0x000000, [0, 0, clockWidth, clockHeight])
      fill(0xffffff, Array.from({ length: BITS }, (_, bit) => bit)
        .filter((bit) => Math.floor(time / 2 ** bit) % 2 === 1).flatMap((bit) => [bit * SQUARE, 0, SQUARE, SQUARE]))
      fill(Date.now() - (window.pressedAt.at(-1) ?? 0) < LIT_MS ? 0xffffff : 0x000000, [LAMP.x, LAMP.y, LAMP.size, LAMP.size])
      client.CopyArea(sheet, id, context, 0, 0, 0, 0, clockWidth, clockHeight)
    }
    if (clock) window.timer = setInterval(draw, 1000 / fps)
    // A window manager that has only just started may miss the request.
    const again = setInterval(() => client.MapWindow(id), 1000)
    await new Promise<void>((resolve) => client.on('event', (event) => { if (event.name === 'MapNotify' && event.wid === id) resolve() }))
    clearInterval(again)
    return window
  }

  /** As a program shows its menus: without the window manager, placed on the screen. `shownPart` is all that is not cut away. */
  openMenu(x: number, y: number, width: number, height: number, colour: number, shownPart?: [x: number, y: number, width: number, height: number]): () => void {
    const id = this.client.AllocID()
    const [{ root }] = this.client.display.screen as { root: number }[]
    this.client.CreateWindow(id, root, x, y, width, height, 0, 0, 0, 0, { backgroundPixel: colour, overrideRedirect: 1 })
    const show = () => this.client.MapWindow(id)
    if (shownPart) {
      this.client.require('shape', (_error, shape) => {
        (shape as XClient).Rectangles(0, 0, id, 0, 0, [shownPart])
        show()
      })
    } else show()
    return () => this.client.DestroyWindow(id)
  }

  close(): void {
    if (this.timer) clearInterval(this.timer)
    this.timer = null
    this.client.terminate()
  }
}

export interface ClockPicture {
  /** Place in the video. */
  timeMs: number
  /** What the window's clock showed, by the wall clock. */
  clock: number
  isLit: boolean
}

/** `near`: a moment near the recording, which tells the days that the squares do not show. */
export async function readClock(video: string, near: number, origin = { x: 0, y: 0 }): Promise<ClockPicture[]> {
  const [width, height] = [BITS * SQUARE, LAMP.y + LAMP.size]
  const { stdout: times } = await run('ffprobe', [
    '-v', 'error', '-select_streams', 'v:0', '-show_entries', 'frame=pts_time', '-of', 'csv=p=0', video], { maxBuffer: 1 << 26 })
  const { stdout: pixels } = await run('ffmpeg', [
    '-v', 'error', '-i', video, '-vf', `crop=${width}:${height}:${origin.x}:${origin.y}`, '-vsync', 'passthrough',
    '-f', 'rawvideo', '-pix_fmt', 'gray', '-'], { maxBuffer: 1 << 30, encoding: 'buffer' })
  const isWhite = (picture: number, x: number, y: number) => pixels[picture * width * height + y * width + x] > 128
  return times.split('\n').filter(Boolean).map((time, picture) => {
    let shown = 0
    for (let bit = 0; bit < BITS; bit++) if (isWhite(picture, bit * SQUARE + SQUARE / 2, SQUARE / 2)) shown += 2 ** bit
    const base = near - near % 2 ** BITS
    const clock = [base - 2 ** BITS, base, base + 2 ** BITS].map((start) => start + shown)
      .reduce((best, moment) => Math.abs(moment - near) < Math.abs(best - near) ? moment : best)
    return { timeMs: parseFloat(time) * 1000, clock, isLit: isWhite(picture, LAMP.x + LAMP.size / 2, LAMP.y + LAMP.size / 2) }
  })
}
