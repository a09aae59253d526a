import { spawn, type ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import { readFile, mkdir, readlink, rename, rm, writeFile } from 'node:fs/promises'
import { createConnection } from 'node:net'
import { basename, dirname, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { desktopLanguages } from './desktop-languages'
import { EnginePipe } from './engine-pipe'
import { followSoundServer, renewEngineSound } from './sound-server'

const programs = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome']

const LAST_WORDS_MS = 100

export interface EngineOptions {
  profileDir: string
  display: string
  scaleFactor: number
  isWayland: boolean
  debugPort?: number
  switches?: string[]
}

/** The one process of the page engine, with a profile of its own and no window until one is asked for. */
export class Engine {
  private constructor(
    readonly pipe: EnginePipe,
    readonly process: ChildProcess,
    private readonly program: string,
    private readonly options: EngineOptions,
  ) {
    const ended = new AbortController()
    process.once('exit', () => ended.abort())
    void followSoundServer(ended.signal, () => void renewEngineSound(options.profileDir))
  }

  /** Puts the profile in order; to be awaited before each start. */
  static async prepare({ profileDir }: EngineOptions): Promise<void> {
    await endLeftover(profileDir)
    await prepareProfile(profileDir)
  }

  /** The process runs when this returns; the promise waits until it answers. */
  static async start(options: EngineOptions): Promise<Engine> {
    const reasons = new Set<string>()
    for (const program of programs) {
      try {
        return await Engine.startProgram(program, options)
      } catch (error) {
        // One that ends at once, as Ubuntu's launcher of a snap that is not there, may have a sound one beside it.
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') reasons.add((error as Error).message)
      }
    }
    throw new Error([...reasons].join('\n') || 'Chromium is not installed. On Debian: apt-get install chromium')
  }

  private static async startProgram(program: string, options: EngineOptions): Promise<Engine> {
    const child = spawn(program, ['--no-startup-window', ...engineArguments(options)], {
      env: { ...process.env, DISPLAY: options.display },
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    })
    let complaints = ''
    child.stderr!.setEncoding('utf8').on('data', (text: string) => { complaints = (complaints + text).slice(-8000) })
    const pipe = new EnginePipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
    const failed = new Promise<never>((_, reject) => {
      child.once('error', reject)
      // Its last words may still be on their way.
      child.once('exit', (code, signal) => setTimeout(() =>
        reject(new Error(`The page engine ended at once: ${lastWords(complaints) ?? signal ?? `exit code ${code}`}`)), LAST_WORDS_MS))
    })
    failed.catch(() => {})
    // A pipe that closes says less than the process that goes with it.
    await Promise.race([pipe.call('Browser.getVersion').catch(() => failed), failed])
    return new Engine(pipe, child, program, options)
  }

  /** Asks the running engine for a further window with this address and neither tabs nor address bar. */
  async openWindow(url: string): Promise<void> {
    const args = [...engineArguments(this.options), `--app=${url}`]
    if (await handOver(this.options.profileDir, [this.program, ...args])) return
    await new Promise<void>((resolve, reject) => {
      const second = spawn(this.program, args, { env: { ...process.env, DISPLAY: this.options.display }, stdio: 'ignore' })
      second.once('error', reject)
      second.once('exit', (code) => code === 0 ? resolve() : reject(new Error(`The page engine refused a window (${code})`)))
    })
  }

  async stop(): Promise<void> {
    if (this.process.exitCode !== null || this.process.signalCode !== null) return
    const ended = new Promise<void>((resolve) => this.process.once('exit', () => resolve()))
    this.pipe.call('Browser.close').catch(() => {})
    const impatient = setTimeout(() => this.process.kill('SIGKILL'), 4000)
    await ended
    clearTimeout(impatient)
    this.pipe.end()
  }
}

/**
 * What the engine itself gives as the reason, without the place in its source and its usual noise. What ended before it
 * was one, such as a launcher, speaks plainly.
 */
export function lastWords(complaints: string): string | null {
  const lines = complaints.split('\n').map((line) => line.trim()).filter(Boolean)
  const isOwn = (line: string) => /^\[[^\]]*:[A-Z]+:[^\]]*\] /.test(line)
  const errors = lines.flatMap((line) => {
    const [, severity, place, text] = /^\[[^\]]*:(FATAL|ERROR):([^\]]*)\] (.+)$/.exec(line) ?? []
    return text && !place.includes('dbus/') ? [{ severity, text }] : []
  })
  return (errors.findLast(({ severity }) => severity === 'FATAL') ?? errors.at(-1))?.text
    ?? (lines.filter((line) => !isOwn(line)).slice(-3).join(' ') || null)
}

function engineArguments(options: EngineOptions): string[] {
  const isRoot = process.getuid?.() === 0
  return [
    `--user-data-dir=${options.profileDir}`,
    '--remote-debugging-pipe',
    ...(options.debugPort ? [`--remote-debugging-port=${options.debugPort}`] : []),
    // The sandbox cannot start for root; for everybody else it stays.
    ...(isRoot ? ['--no-sandbox'] : []),
    // Without it a bar at the top of each window warns of the unusual switches below.
    '--test-type',
    '--ozone-platform=x11',
    '--class=Tavrix',
    `--force-device-scale-factor=${options.scaleFactor}`,
    // Given at every start: the profile keeps the last ones.
    `--accept-lang=${desktopLanguages(process.env).join()}`,
    '--no-first-run', '--no-default-browser-check', '--disable-background-networking', '--disable-component-update',
    '--disable-sync', '--disable-pinch', '--disable-quic', '--disable-default-apps', '--disable-extensions', '--password-store=basic',
    '--disable-session-crashed-bubble', '--hide-crash-restore-bubble', '--noerrdialogs', '--disable-breakpad',
    '--block-new-web-contents',
    // Hidden and covered windows go on recording and exporting at full speed.
    '--disable-backgrounding-occluded-windows', '--disable-renderer-backgrounding', '--disable-background-timer-throttling',
    '--autoplay-policy=no-user-gesture-required',
    '--enable-unsafe-webgpu',
    // Where there is no graphics card, pages are drawn faster by the processor itself than through its emulation.
    ...(existsSync('/dev/dri') ? ['--ignore-gpu-blocklist', '--enable-gpu-rasterization']
      : ['--enable-unsafe-swiftshader', '--disable-gpu-rasterization', '--disable-gpu-compositing']),
    // Played frames stay in ordinary memory, where the preview reads them 200 times as fast without a graphics card.
    '--disable-gpu-memory-buffer-video-frames',
    // Versions around 150 drop the keys that arrive before a window's first picture, and those of half a second after it.
    '--allow-pre-commit-input',
    ...joinFeatures([
      '--disable-features=DropInputEventsWhilePaintHolding,VaapiVideoDecoder,VaapiVideoEncoder,CalculateNativeWinOcclusion,Translate,MediaRouter,GlobalMediaControls,HardwareMediaKeyHandling',
      ...screenSharing(options),
      ...(options.switches ?? []),
    ]),
  ]
}

/**
 * A page may film the screen without a click and without the engine's picker, which would open inside the asking window.
 * Under Wayland the system's own portal asks. There the engine's picker is left out by the "fake" answer, which finds no
 * screen on an X server; the switch for that one would put the engine's own bar into the film.
 */
function screenSharing({ isWayland }: EngineOptions): string[] {
  const freely = '--disable-features=GetDisplayMediaRequiresUserActivation'
  return isWayland ? [freely, '--use-fake-ui-for-media-stream'] : [`${freely},WebRTCPipeWireCapturer`, '--auto-select-desktop-capture-source=Entire screen']
}

/** The engine takes only the last of several lists of features, so they become one. */
export function joinFeatures(switches: string[]): string[] {
  const lists = new Map<string, string[]>()
  const others = switches.filter((text) => {
    const [, name, features] = /^(--(?:en|dis)able-(?:blink-)?features)=(.*)$/.exec(text) ?? []
    if (!name) return true
    lists.set(name, [...(lists.get(name) ?? []), ...features.split(',')])
    return false
  })
  return [...others, ...[...lists].map(([name, features]) => `${name}=${[...new Set(features)].join(',')}`)]
}

/**
 * An engine whose host was killed is about to end by itself; starting beside it would hand the command line over to it.
 * Locks that nobody holds any more go too, or the engine asks about them in a window of its own.
 */
async function endLeftover(profileDir: string): Promise<void> {
  const holder = await readlink(join(profileDir, 'SingletonLock')).catch(() => null)
  if (!holder) return
  const pid = Number(/-(\d+)$/.exec(holder)?.[1])
  const isEngine = async () => (await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')).includes(profileDir)
  for (let waitedMs = 0; await isEngine(); waitedMs += 50) {
    if (waitedMs === 3000) process.kill(pid, 'SIGKILL')
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  // Its socket lies in a temporary folder of its own.
  const socket = await readlink(join(profileDir, 'SingletonSocket')).catch(() => '')
  const leftovers = ['SingletonLock', 'SingletonSocket', 'SingletonCookie'].map((name) => join(profileDir, name))
  if (/^\.?org\.chromium\./.test(basename(dirname(socket)))) leftovers.push(dirname(socket))
  await Promise.all(leftovers.map((path) => rm(path, { recursive: true, force: true })))
}

const wantedPreferences = {
  // The window manager draws the frames.
  browser: { custom_chrome_frame: false },
  // What a crash left behind is not offered again.
  profile: { exit_type: 'Normal' },
  // No bubbles about passwords, addresses and languages over the application.
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // Pages as large as they are meant to be.
  partition: { per_host_zoom_levels: {} },
}

async function prepareProfile(profileDir: string): Promise<void> {
  const folder = join(profileDir, 'Default')
  const path = join(folder, 'Preferences')
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch(() => {})
  let preferences: Record<string, unknown> = {}
  try {
    preferences = JSON.parse(await readFile(path, 'utf8'))
  } catch {
    // A new profile, or one that the engine would replace as well.
  }
  const known = JSON.stringify(preferences)
  for (const [name, values] of Object.entries(wantedPreferences)) {
    preferences[name] = typeof values === 'object' ? { ...preferences[name] as object, ...values } : values
  }
  const wanted = JSON.stringify(preferences)
  if (wanted === known) return
  try {
    await writeFile(`${path}.new`, wanted)
    await rename(`${path}.new`, path)
  } catch (error) {
    // On a full disk the user wants to get in and make room.
    console.warn(`[desktop] The page engine keeps its old preferences: ${(error as Error).message}`)
    await rm(`${path}.new`, { force: true }).catch(() => {})
  }
}

/**
 * Gives the command line to the running engine the way that a second start of its program would, without the third of a
 * second that the program takes for it. False when the engine does not listen there; the caller then starts the program.
 */
async function handOver(profileDir: string, commandLine: string[]): Promise<boolean> {
  let path: string
  try {
    path = await readlink(join(profileDir, 'SingletonSocket'))
  } catch {
    return false
  }
  return new Promise((resolve) => {
    const socket = createConnection({ path, allowHalfOpen: true })
    let answer = ''
    socket.setTimeout(2000, () => socket.destroy())
    socket.on('connect', () => socket.end(['START', profileDir, ...commandLine].join('\0')))
    socket.on('data', (data) => { answer += data.toString('latin1') })
    socket.on('end', () => socket.destroy())
    socket.on('error', () => {})
    socket.on('close', () => resolve(answer.startsWith('ACK')))
  })
}
