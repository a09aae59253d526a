// A virtual screen with a window manager, and a user's hands and eyes on it.

import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { promisify } from 'node:util'
import x11, { type XClient } from 'x11'

const run = promisify(execFile)

export interface ScreenWindow {
  /** The window's number in the window system. */
  id: number
  title: string
  /** Without the frame that the window manager draws. */
  x: number
  y: number
  width: number
  height: number
  visible: boolean
}

export interface PointWatch {
  /** Each colour that the point has had, in order; the first is the one at the beginning. */
  colours: string[]
  stop(): Promise<string[]>
}

export interface ScreenOptions {
  width?: number
  height?: number
  /** False: nothing places, frames or raises windows. */
  windowManager?: boolean
}

function readColours(client: XClient, root: number, x: number, y: number, width: number): Promise<string[]> {
  const colourOf = (data: Buffer, place: number) => `#${Buffer.from(data.subarray(place * 4, place * 4 + 3)).reverse().toString('hex')}`
  return new Promise((done, fail) => {
    client.GetImage(2, root, x, y, width, 1, 0xffffffff, (error: Error | null, image: { data: Buffer }) =>
      error ? fail(error) : done(Array.from({ length: width }, (_, place) => colourOf(image.data, place))))
  })
}

export class TestScreen {
  private manager: ChildProcess | null = null

  private constructor(
    /** For the `DISPLAY` of programs on this screen. */
    readonly display: string,
    private readonly processes: ChildProcess[],
  ) {}

  static async open({ width = 1600, height = 900, windowManager = true }: ScreenOptions = {}): Promise<TestScreen> {
    const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp', '-dpi', '96'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    })
    const display = await new Promise<string>((done, fail) => {
      server.once('error', fail)
      server.once('exit', () => fail(new Error('Xvfb ended at once')))
      server.stdio[3]!.once('data', (number) => done(`:${String(number).trim()}`))
    })
    const screen = new TestScreen(display, [server])
    if (windowManager) await screen.startWindowManager()
    return screen
  }

  /** On a busy machine openbox now and then gives up on a screen that has only just started. */
  private async startWindowManager(): Promise<void> {
    await waitFor('the window manager', async () => {
      if (!this.manager || this.manager.exitCode !== null || this.manager.signalCode !== null) {
        this.manager = spawn('openbox', [], { env: this.environment, stdio: 'ignore' })
        this.processes.push(this.manager)
      }
      return (await this.tell('xprop', '-root', '_NET_SUPPORTING_WM_CHECK')).includes('window id')
    }, { timeoutMs: 60_000, everyMs: 100 })
  }

  /** As on a busy machine, the window manager hears of nothing for as long as this takes. */
  async withoutWindowManager(act: () => unknown): Promise<void> {
    this.manager!.kill('SIGSTOP')
    try {
      await act()
    } finally {
      this.manager!.kill('SIGCONT')
    }
  }

  get environment(): NodeJS.ProcessEnv {
    const { WAYLAND_DISPLAY: _, ...environment } = process.env
    // Whatever session the tests were started in, this screen is none of Wayland's.
    return { ...environment, DISPLAY: this.display, XDG_SESSION_TYPE: 'x11' }
  }

  /** What a program on this screen prints. */
  async tell(program: string, ...args: string[]): Promise<string> {
    return (await run(program, args, { env: this.environment, maxBuffer: 1 << 26 })).stdout
  }

  async movePointer(x: number, y: number): Promise<void> {
    await this.tell('xdotool', 'mousemove', String(Math.round(x)), String(Math.round(y)))
  }

  async click(x: number, y: number): Promise<void> {
    await this.tell('xdotool', 'mousemove', String(Math.round(x)), String(Math.round(y)), 'sleep', '0.05', 'click', '1')
  }

  async drag(from: { x: number; y: number }, to: { x: number; y: number }): Promise<void> {
    const steps = Array.from({ length: 10 }, (_, index) => (index + 1) / 10).flatMap((share) => [
      'mousemove', String(Math.round(from.x + (to.x - from.x) * share)), String(Math.round(from.y + (to.y - from.y) * share)), 'sleep', '0.03',
    ])
    await this.tell('xdotool', 'mousemove', String(from.x), String(from.y), 'sleep', '0.05', 'mousedown', '1', 'sleep', '0.05', ...steps, 'mouseup', '1')
  }

  async press(...keys: string[]): Promise<void> {
    await this.tell('xdotool', 'key', ...keys)
  }

  async type(text: string): Promise<void> {
    await this.tell('xdotool', 'type', '--delay', '20', text)
  }

  /** The colour of one point, such as "#0b0b0d". */
  async colourAt(x: number, y: number): Promise<string> {
    return (await this.coloursAlong({ x, y, width: 1 }))[0]
  }

  /** The colours of a line of points, from left to right. */
  async coloursAlong({ x, y, width }: { x: number; y: number; width: number }): Promise<string[]> {
    const { client, root } = await this.connect()
    try {
      return await readColours(client, root, Math.round(x), Math.round(y), width)
    } finally {
      client.terminate()
    }
  }

  /** Looks at one point every few milliseconds, so that no colour goes by unseen; or at a line of them from there on. */
  async watchPoint(x: number, y: number, width = 1): Promise<PointWatch> {
    const { client, root } = await this.connect()
    const look = async () => (await readColours(client, root, x, y, width)).join()
    const colours = [await look()]
    let watching = true
    const watched = (async () => {
      while (watching) {
        const colour = await look()
        if (colour !== colours.at(-1)) colours.push(colour)
        await pause(4)
      }
      client.terminate()
    })()
    return {
      colours,
      stop: async () => {
        watching = false
        await watched
        return colours
      },
    }
  }

  private connect(): Promise<{ client: XClient; root: number }> {
    return new Promise((done, fail) => {
      x11.createClient({ display: this.display, shm: false }, (error, info) =>
        error ? fail(error) : done({ client: info.client, root: info.screen[0].root }))
    })
  }

  /** Asks a window to close, as its cross or the window manager's key does. */
  async closeWindow(id: number): Promise<void> {
    await this.tell('wmctrl', '-i', '-c', String(id))
  }

  async describeWindow(id: number): Promise<ScreenWindow> {
    const text = await this.tell('xwininfo', '-id', String(id))
    const number = (label: string) => Number(new RegExp(`${label}:\\s+(-?\\d+)`).exec(text)![1])
    return {
      id,
      title: /"(.*)"/.exec(text)?.[1] ?? '',
      x: number('Absolute upper-left X'),
      y: number('Absolute upper-left Y'),
      width: number('Width'),
      height: number('Height'),
      visible: text.includes('IsViewable'),
    }
  }

  /** The properties by which a window tells the window manager what it wants to be. */
  windowProperties(id: number): Promise<string> {
    return this.tell('xprop', '-id', String(id), '_NET_WM_STATE', '_NET_WM_WINDOW_TYPE', '_MOTIF_WM_HINTS', '_NET_FRAME_EXTENTS', 'WM_HINTS', 'WM_NORMAL_HINTS')
  }

  /** Top-level windows whose title matches, whether they are shown or not. */
  async findWindows(title: string): Promise<ScreenWindow[]> {
    const ids = (await this.tell('xdotool', 'search', '--name', title).catch(() => '')).split('\n').filter(Boolean).map(Number)
    // The page engine's own windows bear the name too, inside of those that hold them.
    const found = await Promise.all(ids.map(async (id) => {
      try {
        const parent = Number(/Parent window id: (\S+)/.exec(await this.tell('xwininfo', '-children', '-id', String(id)))?.[1])
        return ids.includes(parent) ? null : await this.describeWindow(id)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') throw error
        // It has gone since the search.
        return null
      }
    }))
    return found.filter((window) => window !== null)
  }

  async close(): Promise<void> {
    for (const child of this.processes.reverse()) {
      if (child.exitCode !== null || child.signalCode !== null) continue
      const ended = new Promise((done) => child.once('exit', done))
      child.kill()
      await ended
    }
  }
}

/** The limit is for what hangs, not for a busy machine. */
export const LONGEST_WAIT_MS = 90_000

/** Waits until the condition holds, and names it when it does not. */
export async function waitFor<Value>(
  what: string,
  condition: () => Value | Promise<Value>,
  { timeoutMs = LONGEST_WAIT_MS, everyMs = 50 } = {},
): Promise<Exclude<Value, false | null | undefined>> {
  const endMs = Date.now() + timeoutMs
  let lastError: unknown = null
  for (;;) {
    try {
      const value = await condition()
      if (value) return value as Exclude<Value, false | null | undefined>
      lastError = null
    } catch (error) {
      lastError = error
    }
    if (Date.now() > endMs) throw new Error(`Waited ${timeoutMs} ms for ${what}`, { cause: lastError })
    await new Promise((done) => setTimeout(done, everyMs))
  }
}

export const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))
