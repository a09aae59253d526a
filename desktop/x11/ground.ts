import { access, constants } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { DesktopOptions } from '../desktop'
import { Engine, type EngineOptions } from './engine'
import { isWaylandSession } from './session-type'
import { startVirtualScreen, type VirtualScreen } from './virtual-screen'
import { isConnectionError, XDisplay } from './x-display'

/**
 * What takes longest at a start: the display and the page engine on it. This file loads quickly, so that the host can
 * begin here and load everything else while the engine starts.
 */
export class Ground {
  private constructor(
    readonly displayName: string,
    /** Our own screen in memory, where the machine has none. */
    readonly screen: VirtualScreen | null,
    readonly x: XDisplay,
    readonly scaleFactor: number,
    readonly isWayland: boolean,
    private readonly engineOptions: EngineOptions,
    private firstEngine: Promise<Engine> | null,
  ) {}

  static async open(
    { userDataDir, debugPort, engineSwitches, startLine }: Pick<DesktopOptions, 'userDataDir' | 'debugPort' | 'engineSwitches' | 'startLine'>,
  ): Promise<Ground> {
    let screen: VirtualScreen | null = null
    if (!process.env.DISPLAY) {
      if (process.env.WAYLAND_DISPLAY && isWaylandSession()) {
        throw new Error('This Wayland session offers no X display. Install and start XWayland (on Debian: apt-get install xwayland)')
      }
      screen = await startVirtualScreen(userDataDir)
      console.log(`No screen here: using a virtual one, display ${screen.name}`)
    }
    try {
      const display = screen?.name ?? process.env.DISPLAY!
      const x = await openDisplay(display, startLine)
      await x.prepareCutting()
      const scaleFactor = await readScaleFactor(x)
      const isWayland = !screen && isWaylandSession()
      const engineOptions = { profileDir: join(userDataDir, 'engine'), display, scaleFactor, isWayland, debugPort, switches: engineSwitches }
      await Engine.prepare(engineOptions)
      const engine = Engine.start(engineOptions)
      // The first window waits for it, and reports what went wrong.
      engine.catch(() => {})
      return new Ground(display, screen, x, scaleFactor, isWayland, engineOptions, engine)
    } catch (error) {
      await screen?.stop()
      throw error
    }
  }

  /** The engine that starts already, and later, when that one has ended unexpectedly, a new one. */
  async nextEngine(): Promise<Engine> {
    const first = this.firstEngine
    this.firstEngine = null
    if (first) return first
    await Engine.prepare(this.engineOptions)
    return Engine.start(this.engineOptions)
  }
}

async function openDisplay(name: string, startLine = 'tavrix'): Promise<XDisplay> {
  const keys = process.env.XAUTHORITY || join(homedir(), '.Xauthority')
  await access(keys, constants.R_OK).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'EACCES') throw Object.assign(new Error(`The key to the screen lies in ${keys}, which this user may not read.`, { cause: error }), { code: 'ENOSCREEN' })
  })
  try {
    return await XDisplay.open(name)
  } catch (error) {
    throw Object.assign(new Error(isConnectionError(error as Error)
      ? `Nobody answers on the screen that DISPLAY names, "${name}". Without it, a virtual screen is used: env -u DISPLAY ${startLine}`
      : `The screen "${name}" lets nobody in: ${(error as Error).message}`, { cause: error }), { code: 'ENOSCREEN' })
  }
}

/** What the user has set for this display, in the two places where desktops keep it. */
async function readScaleFactor(x: XDisplay): Promise<number> {
  const forced = Number(process.env.GDK_SCALE)
  if (forced >= 1) return forced
  const resources = (await x.property(x.root, 'RESOURCE_MANAGER'))?.toString('latin1') ?? ''
  const dpi = Number(/^Xft\.dpi:\s*([\d.]+)/m.exec(resources)?.[1])
  return dpi > 0 ? Math.max(1, Math.round(dpi / 96 * 4) / 4) : 1
}
