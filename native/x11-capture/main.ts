// The capture program for X11. The host starts it with one JSON argument, sends "start", "pause", "resume" and
// "stop" on standard input and reads the markers below from standard output. When the host goes away, the take ends as if stopped.

import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'
import { steadyNow, toClockTime } from '../../bridge/steady-time'
import { XDisplay } from '../../desktop/x11/x-display'
import { isOnDisplay, whenPlaceIsLost } from './filmed-place'
import { Grabber, takePrecedence, type GrabbedArea } from './grabber'
import { PaintedGround } from './painted-ground'
import { restoreWindow } from './restore-window'
import { ScreenTake } from './screen-take'
import { ScreenPicture } from './screen-picture'
import { SharedGrabber } from './shared-grabber'
import type { SharedScreen, SharedScreenEvents } from './shared-screen'
import { SystemSound } from './system-sound'
import { bytesStillToWrite } from './take-file'
import { evenSize } from './window-fit'
import { WindowPicture } from './window-picture'

interface Order {
  fps: number
  outputPath: string
  ffmpegPath: string
  /** Only when the system's sound is wanted. */
  systemAudioOutputPath?: string
  /** Either a window or an area of the screen, in the X server's pixels. */
  windowId?: number
  area?: { x: number; y: number; width: number; height: number }
  /** In place of both, what the user shares on a Wayland desktop. */
  sharedStream?: number
  /** How many of its pictures' pixels are one step of the pointer over a Wayland program's window. */
  pointerScale?: number
  /** A window to leave out of the film of a screen. */
  hiddenWindow?: number
  /** Load everything and wait for "start". */
  startsWhenTold?: boolean
}

const LONGEST_SILENCE_MS = 2500
/** Wayland desktops let a window that closes fade away, and the last one was the countdown. */
const FADING_MS = 250
const LONGEST_CLOSING_MS = 1000
const [UNMAPPED, MINIMISED] = [0, 3]
/** The host waits for a slow disk as long as it hears of that. */
const TELL_REST_MS = 3000

const say = (line: string) => process.stdout.write(`${line}\n`)

async function main(): Promise<void> {
  const order = JSON.parse(process.argv[2]) as Order
  const display = await XDisplay.open()
  const ending = new AbortController()
  const end = (marker?: string) => {
    if (ending.signal.aborted) return
    if (marker) say(marker)
    ending.abort(marker)
  }

  // Before the film, so that a host without sound is told by "Recording started" that none will come.
  let recordedMs: (moment: number) => number | null = () => null
  const sound = order.systemAudioOutputPath === undefined ? null : new SystemSound(
    order.ffmpegPath, order.systemAudioOutputPath, (moment) => recordedMs(moment), {
      onUnavailable: (reason) => say(`SYSTEM_AUDIO_UNAVAILABLE ${reason}`),
      onMissing: (reason) => say(`SYSTEM_AUDIO_INTERRUPTED ${reason}`),
      onConnectedAgain: () => say('SYSTEM_AUDIO_CONNECTED_AGAIN'),
    })

  let followSize = () => {}
  const shared = order.sharedStream === undefined ? null : await openShared(order.sharedStream, {
    // The host has a channel of its own for it: this program's output is kept for the log.
    onPointer: (place) => process.send?.(place),
    onResize: () => followSize(),
    onBroken: (reason) => {
      process.exitCode = 1
      end(reason)
    },
  })
  if (shared && order.pointerScale && order.pointerScale !== 1 && !await isX11Window(display, shared.last)) shared.scalePointer(order.pointerScale)
  const area = shared ? { display: display.name, x: 0, y: 0, ...evenSize(shared.last) } : await chooseArea(order, display, () => end('WINDOW_UNAVAILABLE'))
  const picture = order.hiddenWindow && !order.windowId && !shared ? await leaveOut(display, order.hiddenWindow, area) : null
  const isScreen = !order.windowId && !shared
  say(`Picture size: ${area.width}x${area.height}`)
  const take: ScreenTake = new ScreenTake({
    ...order,
    openGrabber: (grabbed, fps, events) => shared
      ? new SharedGrabber(order.ffmpegPath, shared, grabbed, fps, events) : new Grabber(order.ffmpegPath, grabbed, fps, events),
    // Its own corner is the picture's.
    area: picture ? { ...area, drawable: picture.drawable, x: 0, y: 0 } : area,
    onStart(firstPictureAtMs) {
      say(`First picture at: ${toClockTime(firstPictureAtMs).toFixed(3)}`)
      say('Recording started')
    },
    onResume: (firstPictureAtMs) => say(`Resumed at: ${toClockTime(firstPictureAtMs).toFixed(3)}`),
    onBroken(reason) {
      process.exitCode = 1
      void Promise.resolve(!isScreen || isOnDisplay(display, area)).then((isThere) => end(isThere ? reason || 'The grabber ended' : `SCREEN_CHANGED ${reason}`))
    },
  })
  recordedMs = (moment) => take.recordedMs(moment)
  followSize = () => void take.changeArea(area)
  if (isScreen) void whenPlaceIsLost(display, area).then(() => end('SCREEN_CHANGED'))
  let tellStart = () => {}
  const isTold = order.startsWhenTold && new Promise<void>((resolve) => { tellStart = resolve })
  // A sound server may have prepared its next seconds already, and gives only what comes after them.
  void Promise.all([isTold, Promise.race([sound?.whenHeard, pause(LONGEST_SILENCE_MS)])])
    .then(() => shared || ground ? whenClosedAreGone(display) : undefined).then(() => picture?.whenCurrent()).then(() => take.start())

  const commands = createInterface({ input: process.stdin })
  commands.on('line', (line) => {
    if (line === 'start') tellStart()
    else if (line === 'pause') {
      const now = steadyNow()
      take.pause(now)
      picture?.pause()
      say(`Paused at: ${toClockTime(now).toFixed(3)}`)
    } else if (line === 'resume') {
      picture?.resume()
      take.resume()
    }
    else if (line === 'stop') end()
  })
  // The host has gone, or has nothing more to say.
  commands.on('close', () => end())
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => end())

  await new Promise((resolve) => ending.signal.addEventListener('abort', resolve))
  setInterval(() => {
    const rest = bytesStillToWrite()
    if (rest !== null) say(`Still to write: ${rest}`)
  }, TELL_REST_MS)
  const lengthMs = await take.finish(steadyNow())
  await sound?.finish(lengthMs ?? 0)
  ground?.showAgain()
  display.close()
  if (lengthMs !== null) say(`Recording stopped. Output path: ${order.outputPath}`)
  else process.exitCode = 1
}

/** Over an X11 program's window the pointer counts in pixels on every screen. A stream does not say whose window it shows, but its size does. */
async function isX11Window(display: XDisplay, { width, height }: { width: number; height: number }): Promise<boolean> {
  const windows = await display.numbers(display.root, '_NET_CLIENT_LIST')
  const sizes = await Promise.all(windows.map(async (id) => {
    const [inner, [left = 0, right = 0, top = 0, bottom = 0]] = await Promise.all([display.visibleArea(id), display.numbers(id, '_NET_FRAME_EXTENTS')])
    return { width: inner.width + left + right, height: inner.height + top + bottom }
  }))
  return sizes.some((size) => Math.abs(size.width - width) < 3 && Math.abs(size.height - height) < 3)
}

/** What reads the stream is loaded for such a take only: it may be absent, and no other take needs it. */
async function openShared(stream: number, events: SharedScreenEvents): Promise<SharedScreen> {
  const { SharedScreen } = await import('./shared-screen')
  return SharedScreen.open(stream, events)
}

/** Waits until the desktop has let go of each window that was closed, the countdown's above all. A busy one shows it on for a while. */
async function whenClosedAreGone(display: XDisplay): Promise<void> {
  const isLeaving = async (window: number) => {
    const [attributes, [state]] = await Promise.all([
      display.ask<{ mapState: number }>('GetWindowAttributes', window).catch(() => null), display.numbers(window, 'WM_STATE'),
    ])
    return !attributes || (attributes.mapState === UNMAPPED && state !== MINIMISED)
  }
  for (const end = steadyNow() + LONGEST_CLOSING_MS; steadyNow() < end; await pause(20)) {
    const windows = await display.numbers(display.root, '_NET_CLIENT_LIST')
    if (!(await Promise.all(windows.map(isLeaving))).includes(true)) break
  }
  await pause(FADING_MS)
}

async function chooseArea(order: Order, display: XDisplay, onWindowGone: () => void): Promise<GrabbedArea> {
  const { windowId } = order
  if (windowId) {
    const unavailable = (error: Error) => {
      say('WINDOW_UNAVAILABLE')
      throw error
    }
    if (!await restoreWindow(display, windowId).catch(unavailable)) {
      say('WINDOW_MINIMISED')
      throw new Error('The window manager did not bring the window back')
    }
    const picture = await WindowPicture.open(display, windowId, onWindowGone).catch(unavailable)
    return { display: display.name, drawable: picture.drawable, x: 0, y: 0, ...picture.size }
  }
  const { x, y, width, height } = order.area ?? { x: 0, y: 0, ...display.size }
  return { display: display.name, x, y, ...evenSize({ width, height }) }
}

let ground: PaintedGround | null = null

/** A film with the window in it is better than none. */
async function leaveOut(display: XDisplay, window: number, area: GrabbedArea): Promise<ScreenPicture | null> {
  try {
    ground = await PaintedGround.open(display, window)
    // Each picture goes through this program.
    takePrecedence(process.pid)
    return await ScreenPicture.open(display, window, area, ground)
  } catch (error) {
    say(`The window stays in the film: ${(error as Error).message}`)
    return null
  }
}

// Nobody may be left to read.
process.stdout.on('error', () => {})
process.stderr.on('error', () => {})
main().catch((error) => {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}).finally(() => process.exit())
