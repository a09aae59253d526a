// A report written with the service's assistant, and marks on its pictures. The service itself is a stand-in.

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import type { AssistTurn } from '../bridge/report-records'
import { startCompanionService, type CompanionService } from '../testing/companion-service/service'
import { makeUserDataDir, TestApplication } from './support/application'
import { NotingBrowser } from './support/noting-browser'
import { lookOutFor } from './support/passing-words'
import { pause, TestScreen, waitFor } from './support/screen'

let screen: TestScreen
let service: CompanionService
let userDataDir: string
let application: TestApplication
let browser: NotingBrowser

beforeAll(async () => { screen = await TestScreen.open({ width: 1280, height: 900 }) })
afterAll(() => screen?.close())
// Only the screen outlives a test. With a new service each time, the lists of received requests
// start empty, and a new folder means nobody is signed in yet.
beforeEach(async () => {
  service = await startCompanionService()
  userDataDir = makeUserDataDir()
  browser = new NotingBrowser(userDataDir)
})
afterEach(async () => {
  // The application stops before its service closes and its folder is deleted, so it does not lose
  // either while running.
  await application?.stop()
  await service.close()
  await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * The bodies of the reports the service received, in order of arrival; an empty list means that
 * nothing was filed.
 */
const reports = () => service.to('POST /api/v1/extension/report').map(({ body }) => body as { type: string; description: string; metadata: Record<string, string> })
/**
 * Flattens the events of all turns into lines such as "draft_sent auto-filed". An event without a
 * detail leaves a space at the end, which trim removes.
 */
const events = () => service.to('POST /api/v1/ai/report-chat').flatMap(({ body }) => (body as AssistTurn).events ?? []).map(({ type, detail }) => [type, detail].join(' ').trim())

/** Home at this size with the assistant's sheet, opened by its button. */
async function openSheet(width: number, height: number): Promise<Page> {
  // The environment points the application at the service of this test, and PATH leads to the
  // browser that notes addresses instead of showing them.
  application = await TestApplication.start({ screen, userDataDir, environment: { WRENLOW_API_URL: service.url, PATH: browser.path } })
  const home = await application.page('home')
  await home.evaluate(() => window.wrenlow!.login())
  await browser.openedAddress()
  // Signing in ends with a link that starts the application a second time. That process exits, and
  // the account must then appear in the first one.
  const link = await TestApplication.launch({ screen, userDataDir, args: ['tavrix://auth?token=owner-token&userId=owner-1'] })
  await link.waitForExit()
  await home.waitForSelector('[aria-label="Wrenlow account: Ada Park"]')
  const { id } = await waitFor('Home', async () => (await screen.findWindows('^Tavrix$')).find(({ visible }) => visible))
  // The numbers for wmctrl are gravity, x, y, width and height. The change arrives in the page
  // later, so the next step waits for the inner width.
  await screen.tell('wmctrl', '-i', '-r', String(id), '-e', `0,20,30,${width},${height}`)
  await waitFor('the size', () => home.evaluate((wanted) => innerWidth === wanted, width))
  await application.click(home, '[aria-label="Report Bug"]')
  // The sheet counts as open once the type has the focus, because the keys that follow are counted
  // from there.
  await home.waitForSelector('[aria-label=Type]:focus')
  return home
}

/**
 * Matches only while the field has the focus, so waiting for it also makes sure that typed text
 * lands in it.
 */
const composer = '[aria-label=Message]:focus'

/** By keys alone, from the type to the assistant's last question. */
async function talk(home: Page): Promise<void> {
  // The keys go to whatever has the focus, so each pair waits until the sheet has moved the focus
  // on. In the finished report these two choices appear as BUG and low.
  await screen.press('Tab', 'Return')
  await home.waitForSelector('[aria-label=Severity]:focus')
  await screen.press('Tab', 'Return')
  await home.waitForSelector(composer)
  await screen.type('The export stops.')
  await screen.press('Return')
  await home.waitForSelector('text=When does it happen?')
  await home.waitForSelector(composer)
  // Back to the ready answers.
  await application.focusByKey(home, 'shift+Tab', 'Always')
  await screen.press('Return')
  await home.waitForSelector('text=Is that right?')
  await home.waitForSelector(composer)
}

/** The seconds of the countdown pass only once the answered function is called: on a busy machine they may be over before a key arrives. */
const holdCountdown = (page: Page) => page.evaluateHandle(() => {
  // The page's own functions are kept here, both for passing other timers through and for putting
  // them back at the end.
  const { setTimeout, clearTimeout } = window
  const held = new Map<number, () => void>()
  Object.assign(window, {
    setTimeout: (run: () => void, ms?: number, ...given: unknown[]) => {
      // Only timers of exactly one second are held; everything else on the page runs as usual.
      if (ms !== 1000) return setTimeout(run, ms, ...given)
      // An empty real timer supplies a number that no other timer has, so held and ordinary timers
      // can be cleared in the same way.
      const timer = setTimeout(() => {})
      held.set(timer, run)
      return timer
    },
    clearTimeout: (timer: number) => {
      // A timer cleared while held must be forgotten, or letting go would still run it. This is
      // how a cancelled countdown shows itself.
      held.delete(timer)
      clearTimeout(timer)
    },
  })
  // The real functions are put back before the held ones run, so any further seconds they start
  // pass in real time and are not held again.
  return () => {
    Object.assign(window, { setTimeout, clearTimeout })
    for (const run of held.values()) run()
  }
})

test('a chat by keyboard alone files its report three seconds after the last yes', async () => {
  const home = await openSheet(720, 500)
  await talk(home)
  await screen.type('yep!')
  // The look-out begins before the key is pressed, since the words may be gone again before a
  // later search finds them.
  const thanked = await lookOutFor(home, 'Bug Report sent. Thank you!')
  // Taken before the key, so the measured time includes the whole countdown.
  const confirmedAt = performance.now()
  await screen.press('Return')
  await thanked()
  expect(performance.now() - confirmedAt).toBeGreaterThan(3000)
  // Matching against an array also checks its length, so the report was sent exactly once.
  expect(reports()).toMatchObject([{ type: 'BUG', description: 'The export stops. It happens: Always.', metadata: { severity: 'low' } }])
  await waitFor('the last events', () => events().includes('draft_sent auto-filed'))
  await home.waitForSelector('[role=dialog]', { state: 'detached' })
})

test('one key keeps a draft back until it is sent by hand, and links lead to the browser', async () => {
  const home = await openSheet(1200, 780)
  await talk(home)
  await screen.type('yep!')
  // Has to be in place before Return starts the countdown, because timers set earlier are not
  // held.
  const countdown = await holdCountdown(home)
  await screen.press('Return')
  await home.waitForSelector('text=Filing in')
  // The key stops the countdown and also stays in the message, which is why the final description
  // contains "Always.x".
  await screen.type('x')
  await home.waitForSelector('text=Send Report')
  await countdown.evaluate((goOn) => goOn())
  // Longer than the full three seconds: a countdown that was still alive after being let go would
  // have filed its report by now.
  await pause(3300)
  expect(reports()).toEqual([])

  const pages = (await application.openPages()).length
  // The answer mixes a link with raw HTML. The link must work, while the tags must appear as plain
  // text, which the wait for "<b>No</b>" checks.
  service.steer('POST /api/v1/ai/report-chat', { answer: { data: { question: 'Is it [this](https://example.com/known)? <b>No</b>' } } })
  await application.focusByKey(home, 'Tab', 'Message')
  await screen.type('One more thing')
  await screen.press('Return')
  await home.waitForSelector('text=<b>No</b>')
  // Left and middle button: both must lead to the browser and open no further page in the
  // application.
  for (const button of ['1', '2']) {
    // Without forgetting, the address from the first click would also satisfy the check of the
    // second.
    browser.forget()
    const { x, y } = await application.placeOnScreen(home, 'a:text-is("this")')
    await screen.tell('xdotool', 'mousemove', String(x), String(y), 'sleep', '0.1', 'click', button)
    expect(await browser.openedAddress()).toBe('https://example.com/known')
  }
  expect((await application.openPages()).length).toBe(pages)

  // A talk that breaks off leaves everything in the form.
  service.steer('POST /api/v1/ai/report-chat', { answer: 'cut' })
  await application.click(home, '[aria-label=Message]')
  await screen.type('Not this.')
  await screen.press('Return')
  await home.waitForSelector('[aria-label=Description]:focus')
  await application.focusByKey(home, 'Tab', 'Send Report')
  const thanked = await lookOutFor(home, 'Thank you!')
  await screen.press('Return')
  await thanked()
  // The draft, the key that stopped it and both later messages are all in the one report,
  // including the message whose answer was cut off.
  expect(reports()).toMatchObject([{ description: 'The export stops. It happens: Always.x\nOne more thing\nNot this.' }])
})

test('a circle drawn on a large picture is at its place in the picture that is sent', async () => {
  const home = await openSheet(1132, 800)
  const picture = join(userDataDir, 'large.png')
  // Makes a single white picture of 3840 by 2160, more than three times as wide as the canvas that
  // shows it. Drawn places therefore have to be converted.
  await screen.tell('ffmpeg', '-v', 'error', '-f', 'lavfi', '-i', 'color=white:s=3840x2160', '-frames:v', '1', picture)
  await screen.press('Tab', 'Return')
  await home.waitForSelector('[aria-label=Severity]:focus')
  await screen.press('Tab', 'Return')
  await home.setInputFiles('input[type=file]', picture)
  await home.waitForSelector('[aria-label="Remove image 2"]')
  await application.click(home, '[aria-label="Write it myself instead"]')
  await application.click(home, '[aria-label="Annotate screenshot 2"]')
  await home.waitForSelector('canvas')
  expect((await home.locator('canvas').boundingBox())!.width).toBe(1100)

  await application.click(home, '[aria-label="Circle tool"]')
  await application.click(home, '[aria-label="Color #3b82f6"]')
  const middle = await application.placeOnScreen(home, 'canvas')
  // A circle is drawn from its centre outwards: the drag starts in the middle of the picture, and
  // its length of 110 becomes the radius.
  await screen.drag(middle, { x: middle.x + 110, y: middle.y })
  // One that is let go of beside the picture closes nothing.
  await screen.drag({ x: middle.x - 400, y: middle.y }, { x: middle.x - 400, y: 60 })
  // Takes back only the last drag. If the first circle went with it, the blue points looked for
  // below would be missing.
  await application.click(home, '[aria-label=Undo]')
  await application.click(home, 'text=Save annotation')
  await home.waitForSelector('canvas', { state: 'detached' })
  await application.click(home, '[aria-label=Description]')
  await screen.type('The circle shows the place')
  await application.click(home, 'text=Send Report')
  await waitFor('the report', () => reports().length)

  // The chosen file is the second image, so the first entry is skipped.
  const [, sent] = JSON.parse(reports()[0].metadata.screenshots) as string[]
  const colours = await home.evaluate(async (url) => {
    const bitmap = await createImageBitmap(await (await fetch(url)).blob())
    const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!
    context.drawImage(bitmap, 0, 0)
    // The circle is 110 of 1,100 pixels wide on the screen.
    const radius = bitmap.width / 10
    // Three points on the line, to the right, below and to the left, then one 12 pixels inside it
    // and one 12 outside. In a picture 3840 wide the radius is 384, so these two lie at 372 and
    // 396.
    return [[radius, 0], [0, radius], [-radius, 0], [radius - 12, 0], [radius + 12, 0]].map(([x, y]) =>
      [...context.getImageData(bitmap.width / 2 + x, bitmap.height / 2 + y, 1, 1).data.subarray(0, 3)])
  }, sent)
  // JPEG alters colours slightly, so only the lead of blue over red counts: 246 - 59 = 187 for the
  // chosen colour, and about 0 for white.
  const isBlue = ([red, , blue]: number[]) => blue - red > 100
  expect(sent).toMatch(/^data:image\/jpeg/)
  expect(colours.map(isBlue)).toEqual([true, true, true, false, false])
})
