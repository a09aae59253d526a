// Who may close the recording bar, and when: a take that runs or is being stored is never lost, and nothing keeps the
// application alive but what the user sees or still waits for.

import { spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import x11, { type XClient } from 'x11'
import type { RecorderPhase } from '../bridge/records'
import { makePlainBuild, TestApplication } from './support/application'
import { shownDialog } from './support/file-dialog'
import { hostHasHeard } from './support/recording-bar'
import { pause, TestScreen, waitFor } from './support/screen'

let screen: TestScreen
/**
 * One plain build serves all tests here: its page does nothing by itself, so the tests speak for
 * the recorder through setPhase.
 */
let root: string
let application: TestApplication

beforeAll(async () => {
  screen = await TestScreen.open()
  // Notes the stops that the host asks for.
  root = makePlainBuild(`<!doctype html><title>Tavrix</title><style>html, body { height: 100%; margin: 0 }</style><body style="background: teal" data-window-drag>
    <script>window.stops = 0; appApi.onStopRecordingFromTray(() => { window.stops += 1 }); appApi.hudOverlayRendererReady()
    wrenlow.logRecording('loaded ' + location.search)</script>`)
})
afterEach(() => application?.stop())
afterAll(async () => {
  await screen?.close()
  rmSync(root, { recursive: true, force: true })
})

/** Starts the application and opens the bar. */
async function openBar(): Promise<Page> {
  application = await TestApplication.start({ screen, root })
  await newRecording('home')
  const bar = await application.page('hud-overlay')
  // Before that nothing keeps the engine from closing it.
  await bar.waitForLoadState()
  return bar
}

/**
 * The answer to openRecorder is not waited for, because the page that asked closes on the way. Its
 * closing is the sign that the change is done.
 */
async function newRecording(from: 'home' | 'editor'): Promise<void> {
  const page = await application.page(from)
  await page.evaluate(() => void window.appApi!.openRecorder())
  await waitFor(`${from} to close`, async () => !(await application.findPage(from)))
}

const setPhase = (bar: Page, phase: RecorderPhase) => bar.evaluate((value) => window.appApi!.hudOverlaySetRecorderPhase(value), phase)
/** Whatever it kept alive may be gone before its page has answered. */
const finish = (bar: Page) => setPhase(bar, 'idle').catch(() => {})
const openEditor = (from: Page) => from.evaluate(() => window.appApi!.switchToEditor())
/**
 * Counted by the page itself, so this works only while the bar's page is alive.
 */
const stopsAskedOf = (bar: Page) => bar.evaluate(() => (window as unknown as { stops: number }).stops)
/**
 * Counts pages and not windows, so a hidden bar is included.
 */
const bars = async () => (await application.openPages()).filter((page) => page.url().includes('hud-overlay'))
const closeFromOutside = async () => {
  // A page is ready before its window shows.
  const shown = await waitFor('a window on the screen', async () => {
    // Hidden windows are left out. A bar behind the editor is therefore not closed by the test,
    // and has to go by itself where a test expects that.
    const windows = (await screen.findWindows('^Tavrix')).filter(({ visible }) => visible)
    return windows.length > 0 && windows
  })
  for (const { id } of shown) await screen.closeWindow(id)
}

test('the bar shows under a compositor that keeps the picture of each window it has seen', async () => {
  const client = await new Promise<XClient>((resolve, reject) => {
    x11.createClient({ display: screen.display }, (error, display) => error ? reject(error) : resolve(display.client))
  })
  try {
    const composite = await new Promise<{ RedirectWindow(window: number, update: number): void }>((resolve, reject) => {
      client.require('composite', (error, extension) => error ? reject(error) : resolve(extension as never))
    })
    const [{ root: screenRoot }] = client.display.screen as { root: number }[]
    // A window may be gone before the request about it arrives. Without a listener the error would
    // be thrown and end the test.
    client.on('error', () => {})
    // The 1 means manual redirection: the X server draws the window into a picture off the screen
    // and leaves the showing to the compositor.
    client.on('event', ({ name, wid }) => { if (name === 'MapNotify') composite.RedirectWindow(Number(wid), 1) })
    // Reports each top window that is mapped. It has to be set before the bar opens, or its first
    // appearance would be missed.
    client.ChangeWindowAttributes(screenRoot, { eventMask: x11.eventMask.SubstructureNotify })
    await openBar()
    const { id, width, height } = await waitFor('the bar', async () => (await screen.findWindows('^Tavrix$')).find(({ visible }) => visible))
    // Reads a single pixel from the middle, with 2 for the format ZPixmap. A failed request gives
    // an empty string, so the wait below asks again.
    const middle = () => new Promise<string>((resolve) => {
      client.GetImage(2, id, width >> 1, height >> 1, 1, 1, 0xffffffff, (_: unknown, image?: { data: Buffer }) => resolve(image?.data.toString('hex', 0, 3) ?? ''))
    })
    // The page is teal, #008080, and the bytes come as blue, green, red: 80 80 00.
    await waitFor('the bar in its picture', async () => (await middle()) === '808000')
  } finally {
    client.terminate()
  }
})

test('an idle bar closes like any window, and the application ends with it', async () => {
  await openBar()
  await closeFromOutside()
  expect(await application.waitForExit()).toBe(0)
})

test('an idle bar hidden behind the editor does not keep the application alive', async () => {
  const bar = await openBar()
  await openEditor(bar)
  const editor = await application.page('editor')
  // The bar is hidden and not closed, which is the case that this test needs.
  expect(await bars()).toHaveLength(1)
  await editor.evaluate(() => void window.appApi!.openHome())
  await application.page('home')
  // Time for an application that wrongly ends with the editor to do so, before it is asked whether
  // it runs.
  await pause(300)
  expect(application.isRunning).toBe(true)
  await closeFromOutside()
  expect(await application.waitForExit()).toBe(0)
})

test('a running recording holds its bar; a quit stops it and waits until the take is stored', async () => {
  const bar = await openBar()
  await setPhase(bar, 'recording')
  // The phase has to have reached the host before the first attempt to close, or the bar would
  // still count as idle.
  await hostHasHeard(bar)
  await closeFromOutside()
  // After the window manager the page itself asks, then Home is opened: three ways that would
  // otherwise take the bar away.
  await bar.evaluate(() => window.appApi!.hudOverlayClose())
  await bar.evaluate(() => window.appApi!.openHome())
  await pause(500)
  expect(await bars()).toHaveLength(1)

  application.process.kill('SIGTERM')
  await waitFor('the stop', () => stopsAskedOf(bar))
  await setPhase(bar, 'finishing')
  // The recorder goes on to the editor; while the application ends, none opens.
  expect(await openEditor(bar)).toEqual({ ok: false })
  await pause(500)
  // One stop for one quit: the change to "finishing" must not bring a second request, and the
  // process still waits.
  expect([application.isRunning, await stopsAskedOf(bar)]).toEqual([true, 1])
  // Idle is the word that the take is stored, and the quit that was held back goes on.
  await finish(bar)
  expect(await application.waitForExit()).toBe(0)
})

test('a bar that still stores its take finishes out of sight, while the next recording has a bar of its own', async () => {
  const old = await openBar()
  await setPhase(old, 'finishing')
  expect(await openEditor(old)).toEqual({ ok: true })
  await newRecording('editor')
  await waitFor('a second bar', async () => (await bars()).length === 2)
  // Told apart by the page object, since both bars have the same address.
  const next = (await bars()).find((page) => page !== old)!
  await setPhase(next, 'recording')

  // The last steps of the old recording touch neither the new bar nor the screen.
  expect(await openEditor(old)).toEqual({ ok: false })
  // The old bar may close before its page has the answer, so a failed call is no fault here.
  await old.evaluate(() => window.appApi!.hudOverlayClose()).catch(() => {})
  await waitFor('the old bar to go', async () => (await bars()).length === 1)
  expect(await bars()).toEqual([next])
  expect(await application.findPage('editor')).toBe(null)
  // A bar that records would hold up the stop of the application after the test.
  await setPhase(next, 'idle')
})

test('the application outlives its last window until the take is stored', async () => {
  const bar = await openBar()
  await setPhase(bar, 'finishing')
  await openEditor(bar)
  await application.page('editor')
  // The editor is recognised by its width. It has to be on the screen first, or the next line
  // could not close it.
  await waitFor('the editor', async () => (await screen.findWindows('^Tavrix')).some(({ visible, width }) => visible && width > 1500))
  await closeFromOutside()
  await waitFor('the editor to close', async () => !(await application.findPage('editor')))
  // Long enough for an end that comes too early to show itself.
  await pause(600)
  expect(application.isRunning).toBe(true)
  await finish(bar)
  expect(await application.waitForExit()).toBe(0)
})

test('after a crash of its page the bar comes back, and Home when it was recording; a second crash ends the application', async () => {
  const crash = async (page: Page) => {
    const session = await page.context().newCDPSession(page)
    // A crashed page gives no answer, so the call is neither waited for nor allowed to fail the
    // test.
    void session.send('Page.crash').catch(() => {})
  }
  const bar = await openBar()
  await setPhase(bar, 'recording')
  // Whether Home opens depends on the phase that the host knows, so it must have arrived before
  // the crash.
  await hostHasHeard(bar)
  await crash(bar)
  await application.page('home')
  const question = await waitFor('the sentence', async () => (await application.openQuestions())[0])
  expect(await question.textContent('#message')).toBe('A fault ended the recording; Home lists what was kept.')
  await application.answerQuestion('OK')
  await waitFor('the crashed page to go', async () => (await bars()).length === 0)

  await newRecording('home')
  // This bar has not recorded, and it is the second crash in the same process: no new bar is
  // expected but the exit code 1.
  await crash(await application.page('hud-overlay'))
  expect(await application.waitForExit()).toBe(1)
  expect(application.output).toContain('Tavrix ends after a fault: The page ended unexpectedly')
})

test('a bar stays where it was dragged, on each workspace, and the next one comes there too', async () => {
  const bar = await openBar()
  const shownBar = () => waitFor('the bar', async () => (await screen.findWindows('^Tavrix$')).find(({ visible }) => visible))
  const place = async () => {
    const { x, y } = await shownBar()
    return { x, y }
  }
  // 4294967295 is 0xFFFFFFFF, the value by which a window says that it belongs to every desktop.
  const isOnEachWorkspace = async () => (await screen.tell('xprop', '-id', String((await shownBar()).id), '_NET_WM_DESKTOP')).includes('4294967295')
  const from = await place()
  const dragged = { x: from.x - 200, y: from.y - 300 }
  /** As when a notice goes, for longer than the drag lasts. */
  const changeShape = () => bar.evaluate(async () => {
    // Twenty changes, 50 ms apart, last about a second. The height goes back and forth between 96
    // and 95, so that each call brings a shape that differs from the last.
    for (let cut = 0; cut < 20; cut++) {
      window.appApi!.hudOverlaySetShape({ width: 720, height: 96, anchor: { x: 360, y: 88 }, outline: [{ x: 0, y: 0, width: 720, height: 96 - cut % 2, radius: 0 }] })
      await new Promise((next) => setTimeout(next, 50))
    }
  })
  // Both objects have x before y, so equal places give equal text.
  const standsAt = async (spot: typeof from) => JSON.stringify(await place()) === JSON.stringify(spot)
  await waitFor('the bar to follow', async () => {
    // On a busy machine a press in the window's first moments is lost.
    if (await standsAt(from)) {
      // The pointer goes from (300, 40) to (100, -260) relative to the bar, which is the same
      // (-200, -300) that leads to the dragged place.
      await Promise.all([screen.drag({ x: from.x + 300, y: from.y + 40 }, { x: from.x + 100, y: from.y - 260 }), changeShape()])
      // Dragged again before that, it would go too far.
      await hostHasHeard(bar)
    }
    return standsAt(dragged)
  }, { everyMs: 1000 })
  // The last change of shape must not move the bar or take it off the other workspaces a moment
  // later.
  await pause(500)
  expect(await isOnEachWorkspace()).toBe(true)

  await openEditor(bar)
  await application.page('editor')
  await newRecording('editor')
  await waitFor('the bar where it was', () => standsAt(dragged))
  await waitFor('the bar on each workspace', isOnEachWorkspace)

  // A bar that is stored behind the editor makes way for a new one.
  await setPhase(bar, 'finishing')
  await openEditor(bar)
  await application.page('editor')
  await newRecording('editor')
  await waitFor('a second bar', async () => (await bars()).length === 2)
  await waitFor('the new bar where the old one was', () => standsAt(dragged))
  // Lets the old bar go, which would otherwise hold the application at the stop after the test.
  await finish(bar)
})

test('the bar is on top of everything but its own file dialog', async () => {
  const bar = await openBar()
  const { id } = await waitFor('the bar', async () => (await screen.findWindows('^Tavrix$')).find(({ visible }) => visible))
  const isOnTop = async () => (await screen.windowProperties(id)).includes('_NET_WM_STATE_ABOVE')
  await waitFor('the bar on top', isOnTop)
  // Not waited for, because the dialog has to stay open while the test looks at the bar.
  await bar.evaluate(() => void window.appApi!.openVideoFilePicker())
  await shownDialog(screen, 'Select Video File')
  expect(await isOnTop()).toBe(false)
  await screen.press('Escape')
  await waitFor('the bar on top again', isOnTop)
})

test('without a tray a hidden bar can be found in the taskbar', async () => {
  const bar = await openBar()
  const { id } = await waitFor('the bar', async () => (await screen.findWindows('^Tavrix$')).find(({ visible }) => visible))
  expect(await screen.windowProperties(id)).toContain('SKIP_TASKBAR')
  await bar.evaluate(() => window.appApi!.hudOverlayHide())
  // The window is hidden but still there, so its number stays valid for the questions below.
  await waitFor('the bar to hide', async () => !(await screen.describeWindow(id)).visible)
  expect(await screen.windowProperties(id)).not.toContain('SKIP_TASKBAR')
  // As a taskbar does it.
  await screen.tell('wmctrl', '-i', '-a', String(id))
  await waitFor('the bar to come back', async () => (await screen.describeWindow(id)).visible)
})

test('the tray brings the bar back and stops a recording from anywhere', async () => {
  const panel = spawn('trayer', ['--edge', 'top', '--align', 'left', '--widthtype', 'request', '--height', '32'], { env: screen.environment, stdio: 'ignore' })
  try {
    const bar = await openBar()
    // The panel is 32 pixels high at the top edge, and an icon bears its tooltip as title. Place
    // and width keep the bar, which is called Tavrix too, from being taken for the idle icon.
    const icon = (tooltip: string) => waitFor(`the icon "${tooltip}"`, async () =>
      (await screen.findWindows(`^${tooltip}$`)).find(({ visible, y, width }) => visible && y < 32 && width < 64))
    // The idle icon has the same title, and its width keeps it out.
    const barWindow = await waitFor('the bar', async () => (await screen.findWindows('^Tavrix$')).find(({ visible, width }) => visible && width > 100))
    await bar.evaluate(() => window.appApi!.hudOverlayHide())
    await waitFor('the bar to hide', async () => !(await screen.describeWindow(barWindow.id)).visible)
    const idle = await icon('Tavrix')
    await screen.click(idle.x + 12, idle.y + 12)
    await waitFor('the bar to come back', async () => (await screen.describeWindow(barWindow.id)).visible)

    await setPhase(bar, 'recording')
    // The phase makes the bar hold its take; this call is what changes the tray's icon and title.
    await bar.evaluate(() => window.appApi!.setRecordingState(true))
    const recording = await icon('Recording: Screen')
    // One call of xdotool moves the pointer and presses the right button after 50 ms, so nothing
    // else comes between the two.
    await screen.tell('xdotool', 'mousemove', String(recording.x + 12), String(recording.y + 12), 'sleep', '0.05', 'click', '3')
    const menu = await waitFor('the menu', async () => {
      // A page may close while it is being asked; that counts as not being the menu, and the
      // search goes on.
      for (const page of await application.openPages()) if (await page.getByText('Stop Recording').count().catch(() => 0)) return page
      return null
    })
    await application.click(menu, 'text="Stop Recording"')
    await waitFor('the stop', () => stopsAskedOf(bar))
    expect(application.debugLog()).toContain('[rec] Stop requested: tray menu')
    // With the recording over, the icon has to go back to its idle title.
    await bar.evaluate(() => window.appApi!.setRecordingState(false))
    await setPhase(bar, 'idle')
    await icon('Tavrix')
  } finally {
    panel.kill()
  }
})

test('Home comes back when its page has crashed', async () => {
  application = await TestApplication.start({ screen, root })
  // Each load of the page writes one such line. Splitting gives one part more than there are
  // lines, so two loads make three parts, and less one is 2.
  const timesLoaded = () => application.debugLog().split('loaded ?windowType=home').length - 1
  const home = await application.page('home')
  // The first load has to be in the log before the crash, or the second could be taken for it.
  await waitFor('the first load', () => timesLoaded() === 1)
  const session = await home.context().newCDPSession(home)
  void session.send('Page.crash').catch(() => {})
  await waitFor('the page to load again', () => timesLoaded() === 2)
  expect(application.isRunning).toBe(true)
})
