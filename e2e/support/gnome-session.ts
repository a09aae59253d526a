// A GNOME session on Wayland without a screen or a graphics card, and a user's hands and eyes in it. Nothing of it goes on
// running afterwards.

import { execFile, execFileSync, spawn, type ChildProcess } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { createConnection } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
// @ts-expect-error The scripts are plain JavaScript.
import { missingPrograms, waylandDesktop } from '../../scripts/debian-packages.mjs'
import { pause, waitFor } from './screen'

/**
 * Starts a headless GNOME Shell with its own buses, sound services and home in a temporary folder,
 * and works it through the shell's `Eval` method on the session bus. One environment ties the
 * parts together: child processes and bus calls are started with it, and `start` adds the
 * display's values once the shell has named them. Pointer and keyboard act through virtual devices
 * that `start` leaves in the shell's `global`, so they need a started session, which `open` gives.
 * `close` ends the processes and removes the folder.
 */
const run = promisify(execFile)

export interface GnomeWindow { title: string; x: number; y: number; width: number; height: number; visible: boolean }

/** The one whose dialogs are known here. */
const GNOME = 43

/** What this machine lacks; empty where a session can be opened. */
export function missingForGnome(): string[] {
  // Packages come first, as asking the version throws where there is no `gnome-shell`.
  const missing = (missingPrograms(waylandDesktop) as { package: string }[]).map((row) => row.package)
  if (missing.length > 0) return missing
  const version = execFileSync('gnome-shell', ['--version'], { encoding: 'utf8' })
  // Space and dot bound the major number: "GNOME Shell 43.9" matches, "GNOME Shell 3.43.1"
  // doesn't.
  return version.includes(` ${GNOME}.`) ? [] : [`GNOME ${GNOME}`]
}

export class GnomeSession {
  private readonly folder = mkdtempSync(join(tmpdir(), 'gnome-'))
  private readonly processes: ChildProcess[] = []
  /**
   * Programs get it as it stands when they start, so those started before the shell is up don't
   * know the display.
   */
  environment: NodeJS.ProcessEnv

  private constructor() {
    // Left in, these would lead programs to the desktop that the tests were started from.
    const { DISPLAY: _, WAYLAND_DISPLAY: __, XAUTHORITY: ___, ...environment } = process.env
    const home = join(this.folder, 'home')
    mkdirSync(home)
    this.environment = {
      ...environment, HOME: home, XDG_RUNTIME_DIR: this.folder, XDG_SESSION_TYPE: 'wayland', XDG_CURRENT_DESKTOP: 'GNOME',
      DBUS_SESSION_BUS_ADDRESS: `unix:path=${this.folder}/bus`,
      // An empty one: the shell only looks for services there.
      DBUS_SYSTEM_BUS_ADDRESS: `unix:path=${this.folder}/system`,
    }
  }

  /** Where it starts programs while its own threads are at work, its shell sometimes waits for ever: then anew. */
  static open = () => GnomeSession.begin().catch(() => GnomeSession.begin())

  private static async begin(): Promise<GnomeSession> {
    const session = new GnomeSession()
    try {
      await session.start()
    } catch (error) {
      // Ends a half-started session before the error goes on, so that the second try in `open`
      // begins with a new folder and new processes.
      await session.close()
      throw error
    }
    return session
  }

  private async start(): Promise<void> {
    const { DBUS_SESSION_BUS_ADDRESS: bus, DBUS_SYSTEM_BUS_ADDRESS: system } = this.environment
    mkdirSync('/tmp/.X11-unix', { recursive: true, mode: 0o1777 })
    // `--nofork` keeps each daemon a direct child, which `close` can end.
    for (const address of [system, bus]) this.spawn('dbus-daemon', '--session', `--address=${address}`, '--nofork')
    await waitFor('both buses', async () => await this.listens('system') && await this.listens('bus'))
    this.spawn('pipewire')
    await waitFor('PipeWire', () => this.listens('pipewire-0'))
    this.spawn('wireplumber')
    const shell = this.spawn('gnome-shell', '--headless', '--unsafe-mode', '--virtual-monitor', '1920x1080')
    let said = ''
    for (const stream of [shell.stdout!, shell.stderr!]) stream.on('data', (text) => { said += text })
    // Both texts must have come; until then the answer is false or undefined and the wait goes on.
    // From "public X11 display :0" it takes "0", which as a text counts as found.
    const display = await waitFor('GNOME', () => {
      if (shell.exitCode !== null) throw new Error(`GNOME ended at once:\n${said}`)
      return said.includes('GNOME Shell started') && /public X11 display :(\d+)/.exec(said)?.[1]
    })
    // The end of the file's name differs each time, so it is sought by its beginning.
    const key = readdirSync(this.folder).find((name) => name.startsWith('.mutter-Xwaylandauth.'))!
    Object.assign(this.environment, {
      DISPLAY: `:${display}`, WAYLAND_DISPLAY: 'wayland-0', XAUTHORITY: join(this.folder, key),
    })
    // The bus was started before the display was known; this tells it, for the services that it
    // starts itself.
    await run('dbus-update-activation-environment', ['--all'], { env: this.environment })
    // It covers the desktop after the start.
    await this.tell('Main.overview.hide()')
    // The constants end with this call, but what hangs on `global` stays for later ones.
    await this.tell(`const { Clutter } = imports.gi; const seat = Clutter.get_default_backend().get_default_seat()
      global.hand = seat.create_virtual_device(Clutter.InputDeviceType.POINTER_DEVICE)
      global.keys = seat.create_virtual_device(Clutter.InputDeviceType.KEYBOARD_DEVICE)`)
    await waitFor('the desktop', () => this.tell('!Main.overview.visible'))
  }

  private listens(socket: string): Promise<boolean> {
    // A failed connection answers false instead of rejecting, so that `waitFor` simply asks again.
    return new Promise((done) => {
      const connection = createConnection(join(this.folder, socket))
      connection.once('error', () => done(false)).once('connect', () => {
        connection.destroy()
        done(true)
      })
    })
  }

  private spawn(program: string, ...args: string[]): ChildProcess {
    const child = spawn(program, args, { env: this.environment, stdio: ['ignore', 'pipe', 'pipe'] })
    // Without a listener, a program that cannot be started would bring down the whole test
    // process.
    child.on('error', () => {})
    // An unread pipe fills up and then blocks the program that writes to it.
    for (const stream of [child.stdout, child.stderr]) stream.resume()
    this.processes.push(child)
    return child
  }

  /** Runs code in the shell. */
  async tell(code: string): Promise<unknown> {
    const { stdout } = await run('gdbus', [
      'call', '--session', '--dest', 'org.gnome.Shell', '--object-path', '/org/gnome/Shell', '--method', 'org.gnome.Shell.Eval',
      `{ ${code} }`,
    ], { env: this.environment })
    // Splits what gdbus prints: "(true, 'false')" gives the answer "false", which parses to the
    // boolean. Either kind of quote may enclose it.
    const [, succeeded, answer] = /^\((true|false), ['"](.*)['"]\)\n$/s.exec(stdout)!
    if (succeeded === 'false') throw new Error(answer)
    // Code without a value answers with nothing, on which `JSON.parse` would throw.
    return answer && JSON.parse(answer)
  }

  async movePointer(x: number, y: number): Promise<void> {
    await this.tell(`global.hand.notify_absolute_motion(imports.gi.GLib.get_monotonic_time(), ${x}, ${y})`)
  }

  async click(x: number, y: number): Promise<void> {
    await this.movePointer(x, y)
    await pause(200)
    for (const pressed of [1, 0]) {
      await this.tell(`global.hand.notify_button(imports.gi.GLib.get_monotonic_time(), 1, ${pressed})`)
      await pause(50)
    }
  }

  /** Keys by their names in the window system, such as "Tab" or "space". */
  async press(...keys: string[]): Promise<void> {
    // Each key is released before the next goes down, so several keys make a sequence and no
    // combination.
    for (const key of keys) {
      for (const pressed of [1, 0]) {
        await this.tell(`const { Clutter, GLib } = imports.gi; global.keys.notify_keyval(GLib.get_monotonic_time(), Clutter.KEY_${key}, ${pressed})`)
        await pause(50)
      }
    }
  }

  /** What is on the desktop, from below to above. */
  async findWindows(title: string): Promise<GnomeWindow[]> {
    const windows = await this.tell(`global.get_window_actors().map(({ meta_window: window }) => {
      const { x, y, width, height } = window.get_frame_rect()
      return { title: window.get_title(), x, y, width, height, visible: window.showing_on_its_workspace() }
    })`) as GnomeWindow[]
    // The title is a regular expression; a window without one is matched as empty text.
    return windows.filter((window) => new RegExp(title).test(window.title ?? ''))
  }

  /** Answers the desktop's question what to record: the only screen, which is chosen already where no window can be. */
  async answerScreenShare(answer: 'Cancel' | 'Share'): Promise<void> {
    const dialog = async () => (await this.findWindows('^Screen Share$')).find(({ x }) => x > 0)
    await waitFor('the question', dialog)
    // It grows into its place.
    await pause(1000)
    // Read again, as place and size have changed while it grew.
    const { x, y, width } = (await dialog())!
    // The buttons sit in the top corners: for a dialog at x 700 and 500 wide, Cancel is clicked at
    // 748 and Share at 1152.
    const press = () => this.click(answer === 'Cancel' ? x + 48 : x + width - 48, y + 22)
    await press()
    await pause(1000)
    // Still open, it wants a choice first: a click on the entry in its middle, then the button
    // again.
    if (await dialog()) {
      await this.click(x + width / 2, y + 178)
      await press()
    }
    await waitFor('its end', async () => !await dialog())
  }

  /** A PNG of the whole desktop with the pointer in it. */
  async picture(): Promise<Buffer> {
    // Each call writes to this same file, so pictures must be taken one after another.
    const path = join(this.folder, 'picture.png')
    await run('gdbus', [
      'call', '--session', '--dest', 'org.gnome.Shell.Screenshot', '--object-path', '/org/gnome/Shell/Screenshot',
      '--method', 'org.gnome.Shell.Screenshot.Screenshot', 'true', 'false', path,
    ], { env: this.environment })
    return readFileSync(path)
  }

  async close(): Promise<void> {
    // Latest first, so that the shell goes before the buses it talks to.
    for (const child of this.processes.reverse()) {
      // One that has ended emits no further `exit`, and waiting for it would use up the five
      // seconds.
      if (child.exitCode !== null || child.signalCode !== null) continue
      const ended = new Promise((done) => child.once('exit', done))
      // Its own children go first, while they can still be found by their parent. pkill fails
      // where there are none.
      await run('pkill', ['-KILL', '--parent', String(child.pid)]).catch(() => {})
      child.kill()
      await Promise.race([ended, pause(5000).then(() => child.kill('SIGKILL'))])
    }
    // Retries, as processes that are just ending may still hold or write files here.
    await rm(this.folder, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
  }
}
