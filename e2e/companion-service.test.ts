// Signing in to the companion service, and what it makes of a recording. The service itself is a stand-in.

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { startCompanionService, type CompanionService } from '../testing/companion-service/service'
import { freePort } from '../testing/free-port'
import { makeUserDataDir, TestApplication } from './support/application'
import { NotingBrowser } from './support/noting-browser'
import { button, newRecording, recordButton } from './support/recording-bar'
import { TestScreen, waitFor } from './support/screen'
import { makeNumberedVideo } from './support/test-video'

/**
 * Each test gets its own service, user folder, port and noting browser, and starts the application
 * on them, if need be several times over the same folder. Signing in runs from a page's request
 * through the address the browser was given to a link, which a second launch hands to the running
 * application. The first test follows that sign-in across windows, restarts and refusals. The
 * second plays the part of the browser profile over a WebSocket, so that a recording has steps
 * from which a script can be made.
 */
let screen: TestScreen
let service: CompanionService
let userDataDir: string
let port: number
let browser: NotingBrowser
let application: TestApplication

beforeAll(async () => { screen = await TestScreen.open({ width: 1280, height: 800 }) })
afterAll(() => screen?.close())
beforeEach(async () => {
  service = await startCompanionService()
  userDataDir = makeUserDataDir()
  browser = new NotingBrowser(userDataDir)
  port = await freePort()
})
// The application has to stop before its service and its folder go away, as it uses both.
afterEach(async () => {
  await application?.stop()
  await service.close()
  await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * May be called again within a test once the application has stopped: the folder, port and service
 * stay the same, so what was stored, such as a sign-in, is met again.
 */
async function start(): Promise<Page> {
  application = await TestApplication.start({ screen, userDataDir, environment: {
    WRENLOW_API_URL: service.url, CORVANE_PORT: String(port), CORVANE_MERGE_MS: '1', PATH: browser.path,
    // Nothing shows notices.
    DBUS_SESSION_BUS_ADDRESS: 'unix:path=/none',
  } })
  return application.page('home')
}

/** As the desktop does with a link that the browser gives it. */
async function openLink(link: string): Promise<void> {
  // This launch shares the user folder with the running application and is expected to end by
  // itself with code 0. The effect of the link is then seen in the first one, so that must already
  // be running.
  const second = await TestApplication.launch({ screen, userDataDir, args: [link] })
  expect(await second.waitForExit()).toBe(0)
}

/** Through the service's page in the browser. */
async function signIn(page: Page): Promise<void> {
  await page.evaluate(() => window.wrenlow!.login())
  // The address is known only after login() has made the application open the browser, so this
  // order is fixed.
  const address = await browser.openedAddress()
  // Takes the first href of the page and turns its numeric entities back into characters:
  // "a=1&#38;b=2" becomes "a=1&b=2". Left encoded, the link's parameters would not be separated
  // properly.
  const link = /href="([^"]+)"/.exec(await (await fetch(address)).text())![1].replace(/&#(\d+);/g, (_, code) => String.fromCharCode(code))
  await openLink(link)
}

/** What a window's header shows. */
const signedIn = '[aria-label="Wrenlow account: Ada Park"]'
/**
 * The name is null when nobody is signed in.
 */
const nameIn = (page: Page) => page.evaluate(async () => (await window.wrenlow!.status()).name)
/** The names that a window is told from now on. */
const followNames = (page: Page) => page.evaluate(() => {
  // The listener and the global share one array, so a later toldNames sees what has been added
  // since. Names told before this call are not in it.
  const names = (globalThis as { names?: unknown[] }).names = [] as unknown[]
  window.wrenlow!.onAuthChanged(({ name }) => names.push(name))
})
const toldNames = (page: Page) => page.evaluate(() => (globalThis as { names?: unknown[] }).names)

test('a link signs in for all windows and for later starts, until the service no longer takes it', async () => {
  const home = await start()
  const video = join(userDataDir, 'recordings', 'clip.mp4')
  await makeNumberedVideo(video, { seconds: 1 })
  await home.evaluate(async (path) => {
    await window.appApi!.setCurrentVideoPath(path)
    void window.appApi!.switchToEditor()
  }, video)
  const windows = [home, await application.page('editor')]
  // Has to come before signing in, or the windows could be told before anybody listens.
  await Promise.all(windows.map(followNames))
  await signIn(home)
  // Exactly one name is waited for, so a window that has been told twice does not pass.
  await waitFor('both windows to know', async () => (await Promise.all(windows.map(toldNames))).every((names) => names?.length === 1))
  expect(await Promise.all(windows.map(toldNames))).toEqual([['Ada Park'], ['Ada Park']])
  for (const page of windows) await page.waitForSelector(signedIn)

  // Nobody has begun this one.
  service.accounts.owners.set('eve', { id: 'owner-2', name: 'Eve', repos: [] })
  // The service knows this token, so the sign-in would succeed if the application simply followed
  // the link. What keeps Ada Park signed in is the question and its answer.
  await openLink('tavrix://auth?token=eve&userId=owner-2')
  const question = await waitFor('the question', async () => (await application.openQuestions())[0])
  // The title does not single out the question among the application's windows, so its width is
  // compared as well.
  const width = await question.evaluate(() => outerWidth)
  await waitFor('the keyboard to be in it', async () => {
    const focused = Number(await screen.tell('xdotool', 'getwindowfocus'))
    return (await screen.findWindows('^Tavrix$')).some((window) => window.id === focused && window.width === width)
  })
  // Sent only once the question has the keyboard, since the key goes to whichever window is
  // focused. Return alone must decline, as the log then confirms.
  await screen.press('Return')
  await waitFor('the answer', () => application.debugLog().includes('sign-in link declined'))
  expect(await nameIn(home)).toBe('Ada Park')

  await application.stop()
  // The two restarts differ only in how this request is answered: after "cut" the name is kept,
  // while a 401 ends the sign-in and brings up the notice.
  service.steer('GET /api/v1/me', { answer: 'cut' })
  expect(await nameIn(await start())).toBe('Ada Park')
  await application.stop()
  service.steer('GET /api/v1/me', { answer: { status: 401 } })
  const last = await start()
  const notice = await waitFor('the notice', async () => (await application.openQuestions())[0])
  expect(await notice.textContent('body')).toContain('Your sign-in to Wrenlow has expired.')
  expect(await nameIn(last)).toBeNull()
  expect(application.output + application.debugLog()).not.toContain('owner-token')
})

test('a recording’s steps are uploaded, the editor gets their script, and the next part goes on from it', async () => {
  const home = await start()
  await signIn(home)
  await home.waitForSelector(signedIn)

  // Connects to the port given to the application at its start, so the application must be running
  // by now.
  const profile = new WebSocket(`ws://127.0.0.1:${port}/?role=chrome`)
  const heard: { type: string; sessionId: string; repoName?: string; script?: string }[] = []
  profile.on('message', (text) => {
    const message = JSON.parse(String(text))
    heard.push(message)
    const events = [{ t: 60_000, type: 'navigate', label: 'Orders | Acme' }, { t: 61_000, type: 'click', label: 'Save' }]
    // The steps are sent only when the recording stops, under the session id of that message,
    // which ties them to this recording.
    if (message.type === 'recording:stop') profile.send(JSON.stringify({ type: 'events:upload', sessionId: message.sessionId, events }))
  })
  await home.evaluate(async () => {
    const [whole] = await window.appApi!.getSources({ types: ['screen'] })
    await window.appApi!.selectSource(whole)
  })
  const bar = await newRecording(application, home)
  await application.click(bar, button('Select repo'))
  await bar.waitForSelector('text=docs')
  // Typed keys go to the focused element, so the search field must have the focus first. The
  // capitals also show that the search finds "shop" whatever the case.
  await bar.waitForSelector('[aria-label="Search repos..."]:focus')
  await screen.type('SHOP')
  await screen.press('Down', 'Return')
  await bar.waitForSelector(button('shop'))
  await application.click(bar, recordButton)
  await bar.waitForSelector(button('Pause'))
  await application.click(bar, button('Stop'))

  const editor = await application.page('editor')
  // One line for each step sent: the navigation gives "Here is …" and the click "Now …", each
  // after a time in brackets.
  const script = /^\[@[\d:.]+\] Here is Orders \| Acme\.\n\[@[\d:.]+\] Now Save\.$/
  await editor.waitForSelector('text=Narration')
  await application.click(editor, 'text=Narration')
  await editor.waitForSelector('text=Use AI script')
  await application.click(editor, 'text=Use AI script')
  // The script is looked for in the value of the text areas, as text set there does not show up in
  // the page's text. The pattern has no flags, so its source is enough to rebuild it in the page.
  await waitFor('the script', () => editor.evaluate((text) => [...document.querySelectorAll('textarea')].some(({ value }) => new RegExp(text).test(value)), script.source))
  expect(heard.find(({ type }) => type === 'script:ready')?.script).toMatch(script)
  // The first message is the start of the recording, and it names the repo in full although the
  // bar shows only "shop".
  expect(heard[0]).toMatchObject({ type: 'recording:start', repoName: 'acme/shop' })
  profile.close()

  const written = await editor.evaluate(() => window.wrenlow!.generateScript({ lang: 'en' }))
  // Stricter about the time than the pattern above: "0:03" and "0:03.5" fit, "0:03.25" does not.
  expect(written).toMatchObject({ ok: true, script: expect.stringMatching(/^\[@\d:\d\d(\.\d)?\] Here is Orders/) })
  // Any other recording has no steps of its own.
  const recording = (await editor.evaluate(() => window.appApi!.getCurrentVideoPath())).path!
  const old = join(userDataDir, 'recordings', 'recording-1600000000000.mp4')
  await makeNumberedVideo(old, { seconds: 1 })
  await editor.evaluate((path) => window.appApi!.setCurrentVideoPath(path), old)
  expect(await editor.evaluate(() => window.wrenlow!.generateScript({}))).toEqual({ ok: false, error: 'No captured events yet.' })

  // Goes back to the recording that has steps, since the next part is meant to follow that one and
  // not the old video.
  await editor.evaluate((path) => window.appApi!.setCurrentVideoPath(path), recording)
  await application.click(editor, '[data-testid=wl-editor-next-part]')
  const next = await application.shownBar()
  await application.click(next, recordButton)
  await next.waitForSelector(button('Pause'))
  // The earlier part is titled "Orders", although the step's label was "Orders | Acme".
  expect(await next.evaluate(() => window.wrenlow!.getParts())).toMatchObject({ parts: [{ title: 'Orders' }], continuing: true })
})
