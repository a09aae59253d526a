/*
 * Checks the application's windows from outside, as the window manager sees them, and from inside,
 * through their pages. The tests share one screen and one application and must run in their order:
 * Home opens the recording bar, the bar opens the source selector, the countdown and the editor,
 * and each test starts from the windows that the one before left. Most openings go through
 * openTwice, which asks twice at once, finds the window that is new and hands back its page, its
 * place and its properties.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { TestApplication, type PageKind } from './support/application'
import { pause, TestScreen, waitFor, type ScreenWindow } from './support/screen'

/**
 * One of each for the whole run. Starting the application anew for a test would take away the bar
 * that the later tests ask for.
 */
let screen: TestScreen
let application: TestApplication

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1600, height: 900 })
  application = await TestApplication.start({ screen })
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
})

/**
 * Hidden windows are left out, so a bar that was put away no longer counts.
 */
const shownWindows = async () => (await screen.findWindows('^Tavrix')).filter(({ visible }) => visible)

/** The only window that was not there before. */
async function newWindow(before: ScreenWindow[]): Promise<ScreenWindow> {
  // Compared by id, since titles do not tell the windows apart.
  const known = new Set(before.map(({ id }) => id))
  // What the function returns is falsy until the window is there and has its class, and waitFor
  // then hands on the window itself.
  return waitFor('a further window', async () => {
    const further = (await shownWindows()).find(({ id }) => !known.has(id))
    // The engine's own window, which may be seen before it is taken in, is named after its address.
    return further && (await screen.tell('xprop', '-id', String(further.id), 'WM_CLASS')).includes('"tavrix"') && further
  })
}

/** Opens a window twice at once; one must come. */
async function openTwice(kind: PageKind, open: () => Promise<unknown>): Promise<{ page: Page; opened: ScreenWindow; properties: string }> {
  // Must be taken before anything opens, or the new window would count as known.
  const before = await shownWindows()
  await Promise.all([open(), open()])
  const { id } = await newWindow(before)
  const page = await application.page(kind)
  // Gives a wrong second window the time to show itself before the pages are counted.
  await pause(300)
  // Counted by the address of the page, which names its kind, and not by windows on the screen.
  expect((await application.openPages()).filter((one) => one.url().includes(`windowType=${kind}`))).toHaveLength(1)
  return { page, opened: await screen.describeWindow(id), properties: await screen.windowProperties(id) }
}

/**
 * The four numbers are the frame's left, right, top and bottom. Only the top one has to be above
 * zero: "0, 0, 37, 0" is framed, "0, 0, 0, 0" is not.
 */
const FRAMED = /_NET_FRAME_EXTENTS\(CARDINAL\) = \d+, \d+, [1-9]/
const ON_TOP = /_NET_WM_STATE_ABOVE/
const NOT_IN_TASKBAR = /_NET_WM_STATE_SKIP_TASKBAR/

describe('every kind of window opens once, where and how it should', () => {
  test('Home', async () => {
    const home = await waitFor('Home', async () => (await shownWindows())[0])
    const properties = await screen.windowProperties(home.id)
    // The properties give the frame apart from the window, whose own width and height are those of
    // its content.
    const frame = /_NET_FRAME_EXTENTS\(CARDINAL\) = (\d+), (\d+), (\d+), (\d+)/.exec(properties)!.slice(1).map(Number)
    // Left and right are added to the width, top and bottom to the height, so the size holds
    // whatever frame the window manager draws.
    expect([home.width + frame[0] + frame[1], home.height + frame[2] + frame[3]]).toEqual([1040, 702])
    expect(properties).toMatch(FRAMED)
    expect(properties).not.toMatch(ON_TOP)
  })

  test('the recording bar takes the place of Home', async () => {
    const home = await application.page('home')
    // Home closes while it is being asked, which breaks off the call. That must not fail the test,
    // as the window that comes is what counts.
    const { page, opened, properties } = await openTwice('hud-overlay', () => home.evaluate(() => window.appApi!.openRecorder()).catch(() => 'Home has gone'))
    await waitFor('Home to go', async () => !(await application.findPage('home')))
    expect(properties).not.toMatch(FRAMED)
    expect(properties).toMatch(ON_TOP)
    expect(properties).toMatch(NOT_IN_TASKBAR)

    // The bar is as large as its page says, and its anchor stays where it is on the screen.
    const takesShape = (width: number, height: number, left: number, top: number) => waitFor(`a bar of ${width} x ${height} at ${left}, ${top}`, async () => {
      // Again and again: the page's own word may come after this one.
      await page.evaluate(([w, h]) =>
        window.appApi!.hudOverlaySetShape({ width: w, height: h, anchor: { x: w / 2, y: h - 10 }, outline: [{ x: 0, y: h - 60, width: w, height: 60, radius: 30 }] }), [width, height])
      const seen = await screen.describeWindow(opened.id)
      // All four must fit at the same time. A window that has its new size but not yet its place
      // is asked about again.
      return seen.x === left && seen.y === top && seen.width === width && seen.height === height
    })
    // The anchor is the middle of the width, 10 above the lower edge: 500 + 300 and 810 + 70 give
    // the point 800, 880.
    await takesShape(600, 80, 500, 810)
    // The same point again, from 450 + 350 and 490 + 390. A bar that grew from its upper left
    // corner would miss it.
    await takesShape(700, 400, 450, 490)
  })

  test('the bar may film the screen without a click and without a dialog', async () => {
    const bar = await application.page('hud-overlay')
    expect(await bar.evaluate(async () => {
      const stream = await navigator.mediaDevices.getDisplayMedia({ video: true })
      const { width, height, displaySurface } = stream.getVideoTracks()[0].getSettings()
      // Ends the capture, which would otherwise go on in the bar through the following tests.
      for (const track of stream.getTracks()) track.stop()
      return { width, height, displaySurface }
    })).toEqual({ width: 1600, height: 900, displaySurface: 'monitor' })
  })

  test('the source selector', async () => {
    const bar = await application.page('hud-overlay')
    // A plain colour that is neither black nor likely in a window, so the watched point tells when
    // the screen behind is seen again.
    await screen.tell('xsetroot', '-solid', '#336699')
    // The middle of the screen, which the selector covers: 490 + 620 / 2 is 800 and 240 + 420 / 2
    // is 450. Watching starts before it opens, to catch its coming as well as its going.
    const eye = await screen.watchPoint(800, 450)
    const { opened, properties } = await openTwice('source-selector', () => bar.evaluate(() => window.appApi!.openSourceSelector()))
    expect(opened).toMatchObject({ x: 490, y: 240, width: 620, height: 420 })
    expect(properties).not.toMatch(FRAMED)
    expect(properties).toMatch(ON_TOP)
    await screen.closeWindow(opened.id)
    await waitFor('the selector to close', async () => !(await application.findPage('source-selector')))
    // More than one colour means that the selector was seen at all; the last one means that it has
    // gone from the screen too, and not just from the list of pages.
    await waitFor('the screen behind it', () => eye.colours.length > 1 && eye.colours.at(-1) === '#336699')
    expect(await eye.stop(), 'No black flashes where it comes and goes').not.toContain('#000000')
  })

  test('the countdown', async () => {
    const bar = await application.page('hud-overlay')
    const answers: unknown[] = []
    const { opened, properties } = await openTwice('countdown', async () => {
      // Not awaited, because a countdown of 60 seconds answers only when it ends or is cancelled,
      // and openTwice would wait for that. The answers are gathered for later.
      void bar.evaluate(() => window.appApi!.startCountdown(60)).then((answer) => answers.push(answer))
    })
    expect(opened).toMatchObject({ x: 700, y: 350, width: 200, height: 200 })
    expect(properties).not.toMatch(FRAMED)
    expect(properties).toMatch(ON_TOP)
    expect(properties).toMatch(NOT_IN_TASKBAR)
    await bar.evaluate(() => window.appApi!.cancelCountdown())
    await waitFor('both answers', () => answers.length === 2)
    // Either call may be the one that is refused, and the order of the answers does not matter.
    // Together with the count of two, each answer must come exactly once.
    expect(answers).toEqual(expect.arrayContaining([
      { success: false, error: 'Countdown already in progress' }, { success: false, cancelled: true },
    ]))
    await waitFor('the countdown to close', async () => !(await application.findPage('countdown')))
  })

  test('the editor fills the work area and puts the bar away', async () => {
    const bar = await application.page('hud-overlay')
    // The countdown's page goes before its window.
    const [barWindow] = await waitFor('the bar alone', async () => {
      const shown = await shownWindows()
      // Gives the list itself once the bar is alone, for its window to be taken from, and false
      // until then.
      return shown.length === 1 && shown
    })
    const { opened, properties } = await openTwice('editor', () => bar.evaluate(() => window.appApi!.switchToEditor()))
    // Leaves a few pixels of the 1600 to the window manager.
    expect(opened.width).toBeGreaterThan(1590)
    expect(properties).toMatch(/_NET_WM_STATE_MAXIMIZED_VERT/)
    // Looked up by the id noted before the editor came, since shownWindows would leave it out.
    expect((await screen.describeWindow(barWindow.id)).visible).toBe(false)
  })

  test('a page sees two objects of the host, and what it asks wrongly is refused by name', async () => {
    const editor = await application.page('editor')
    // Settled and not just awaited, so that the refused call comes back as text beside the good
    // answer. The cast lets a number past the compiler, to be refused while running.
    const { answers, webgl } = await editor.evaluate(async () => ({
      answers: await Promise.allSettled([window.appApi!.getAppVersion(), window.appApi!.listGroupLooks(5 as never)])
        .then((results) => results.map((result) => result.status === 'fulfilled' ? result.value : String(result.reason))),
      webgl: document.createElement('canvas').getContext('webgl2') !== null,
    }))
    expect(answers).toEqual([expect.stringMatching(/^\d+\.\d+\.\d+$/), expect.stringContaining('At avatarGroupId: expected string, got a number')])
    expect(webgl).toBe(true)
  })
})
