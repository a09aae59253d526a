// What the browser's extension captures beside a recording, with a real browser.

import { rm } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import type { CapturedEvent } from '../bridge/records'
import { startDownloadServer } from '../testing/download-server'
import { freePort } from '../testing/free-port'
import { makeUserDataDir, TestApplication } from './support/application'
import { openBrowserWithExtension, stepEveryMs, type BrowserWithExtension } from './support/browser-with-extension'
import { ClockWindow, readClock } from './support/clock-window'
import { button, chooseSource, newRecording, pauseTake, recordButton } from './support/recording-bar'
import { TestScreen, waitFor } from './support/screen'

let screen: TestScreen
let clock: ClockWindow
let userDataDir: string
let port: number
let application: TestApplication
let browser: BrowserWithExtension | null = null

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  clock = await ClockWindow.open(screen, { title: 'Clock', x: 40, y: 40, width: 640, height: 400 })
})
afterEach(async () => {
  await browser?.close()
  // Forgotten once closed, so that a test that fails before it opens a browser does not close the
  // last one again.
  browser = null
  await application?.stop()
  await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})
afterAll(async () => {
  clock?.close()
  await screen?.close()
})

async function start() {
  // A fresh port for each test; the application listens there, and both the extension and the
  // quiet profile are given the same one.
  port = await freePort()
  userDataDir = makeUserDataDir()
  // The list of the one profile that hands it over is the last.
  application = await TestApplication.start({ screen, userDataDir, environment: { CORVANE_PORT: String(port), CORVANE_MERGE_MS: '1' } })
  return application.page('home')
}

/** With the clock as the source; the bar counts down then. */
async function pressRecord(home: Page): Promise<Page> {
  const bar = await newRecording(application, home)
  await chooseSource(application, bar, 'Clock')
  await application.click(bar, recordButton)
  return bar
}

/** A second profile, which only tells its steps as they happen. */
function openQuietProfile(): WebSocket {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/?role=chrome`)
  let timer: NodeJS.Timeout
  socket.on('message', (text) => {
    const { type, startedAt } = JSON.parse(String(text)) as { type: string; startedAt: number }
    // Whatever message comes ends the running timer, a repeated start too, so there is at most
    // one. Before the first start the timer is undefined, which clearInterval accepts.
    clearInterval(timer)
    if (type !== 'recording:start') return
    timer = setInterval(() => {
      const now = Date.now()
      // The step tells its time twice: t counts from the start that the host announced, and the
      // label is the wall clock, by which the test later finds the true place.
      socket.send(JSON.stringify({ type: 'event:live', event: { t: now - startedAt, type: 'click', label: String(now), client: 'bob' } }))
    }, stepEveryMs)
  })
  socket.on('close', () => clearInterval(timer))
  return socket
}

/** Settles when each profile has told seven steps again, on a quiet machine after a second and a half. */
const stepsGoOn = (bar: Page) => bar.evaluate(() => new Promise<void>((done) => {
  const told: Record<string, number> = { input: 0, click: 0 }
  const release = window.wrenlow!.onLiveEvent(({ type }) => {
    // Steps of another type make NaN under a key of their own and leave the two counts alone.
    told[type] += 1
    // The slower of the two profiles decides. Seven are awaited because the check at the end wants
    // more than three in each stretch, and some may fall beyond its borders.
    if (Math.min(told.input, told.click) < 7) return
    release()
    done()
  })
}))

/**
 * Sorts a copy and takes the upper of two middle values: of 1, 2, 3, 4 it gives 3. An empty list
 * gives undefined, so the caller checks the length first.
 */
const median = (values: number[]) => values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)]

test('the steps of two profiles lie in the film where they happened, past countdown and pause', async () => {
  const home = await start()
  const quiet = openQuietProfile()
  browser = await openBrowserWithExtension(port)
  // Both profiles have to be connected before the take, or the steps of one would be missing from
  // the countdown.
  await home.waitForSelector('[aria-label="Chrome extension: 2 profiles connected"]')
  const bar = await pressRecord(home)
  await bar.waitForSelector(button('Pause'))
  await stepsGoOn(bar)
  await pauseTake(application, bar, () => stepsGoOn(bar))
  await stepsGoOn(bar)
  await application.click(bar, button('Stop'))

  const editor = await application.page('editor')
  const path = (await editor.evaluate(() => window.appApi!.getCurrentVideoPath())).path!
  // Events are read only after the log says that those of both profiles have come in.
  await waitFor('the steps', () => application.debugLog().includes('events from 2 profile(s)'))
  const { events } = await editor.evaluate(() => window.wrenlow!.getEvents())
  quiet.close()

  const near = Date.now()
  // A clock that was misread from a picture would be far from now; those more than a minute off
  // are dropped, as they would make a false largest gap.
  const pictures = (await readClock(path, near)).filter(({ clock: time }) => Math.abs(time - near) < 60_000)
  // slice(1) shifts the places by one, so gap n lies between pictures n and n + 1. Clocks of 100,
  // 200, 2700 and 2800 give 100, 2500 and 100: the pause lasts from 200 to 2700.
  const gaps = pictures.slice(1).map(({ clock: time }, place) => time - pictures[place].clock)
  const pausedFrom = pictures[gaps.indexOf(Math.max(...gaps))].clock
  const pausedUntil = pausedFrom + Math.max(...gaps)
  const happenedAt = ({ label, preview }: CapturedEvent) => Number(label ?? preview)
  /** How far a step lies from the last picture that was taken before it happened. */
  const offBy = (event: CapturedEvent) =>
    Math.abs(event.t - (pictures.findLast(({ clock: time }) => time <= happenedAt(event))?.timeMs ?? 0))
  // Borders are wall-clock times. A step of the countdown has no picture before it and must lie
  // near 0 in the film; one from the pause must lie near the last picture before it.
  const stretches = { countdown: [0, pictures[0].clock], before: [pictures[0].clock, pausedFrom], pause: [pausedFrom, pausedUntil], after: [pausedUntil, near] }
  for (const type of ['input', 'click']) {
    for (const [name, [from, until]] of Object.entries(stretches)) {
      // Each stretch includes its beginning and not its end, so no step counts in two of them.
      const steps = events.filter((event) => event.type === type && happenedAt(event) >= from && happenedAt(event) < until)
      expect(steps.length, `${type} ${name}`).toBeGreaterThan(3)
      // The median lets a few steps come late on a busy machine without failing the test.
      expect(median(steps.map(offBy)), `${type} ${name}`).toBeLessThan(300)
    }
  }
})

test('a web page is refused, and a countdown that is called off leaves nothing', async () => {
  const home = await start()
  browser = await openBrowserWithExtension(port)
  await home.waitForSelector('[aria-label="Chrome extension: 1 profile connected"]')
  const page = await browser.context.newPage()
  // From this machine too: the browser itself keeps those of other places away.
  const site = await startDownloadServer()
  site.files.set('/', 'A page')
  await page.goto(site.url)
  // Listening begins before the page opens its socket, since the refusal could otherwise pass
  // unheard.
  const refusal = page.waitForEvent('websocket').then((socket) => socket.waitForEvent('socketerror'))
  // The same address and role as the quiet profile uses, but a browser adds the page's origin to
  // the request. void keeps the socket itself from being the answer, as it cannot be handed over.
  await page.evaluate((address) => void new globalThis.WebSocket(address), `ws://127.0.0.1:${port}/?role=chrome`)
  expect(await refusal).toContain('403')
  site.close()

  await application.countLong()
  const bar = await pressRecord(home)
  const countdown = await application.page('countdown')
  await application.click(countdown, 'button')
  // The session has to be over before its events are asked for; an earlier look could find them
  // empty for the wrong reason.
  await waitFor('the end of the session', () => application.debugLog().includes('Recording stopped'))
  expect(await bar.evaluate(() => window.wrenlow!.getEvents())).toEqual({ events: [], sessionId: null, videoStartedAt: null })
})
