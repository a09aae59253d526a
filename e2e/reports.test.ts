// Reports about the application, from the button to what the companion service has received. The service itself is a stand-in.

import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import type { ReportFile } from '../bridge/report-records'
import { tavrixRepo } from '../testing/companion-service/accounts'
import { startCompanionService, type CompanionService } from '../testing/companion-service/service'
import { makeUserDataDir, TestApplication } from './support/application'
import { lookOutFor } from './support/passing-words'
import { pause, TestScreen, waitFor } from './support/screen'
import { makeNumberedVideo } from './support/test-video'

/**
 * The screen is shared by the whole run of tests, while the service, the data directory and the
 * application are replaced for each one, so nothing filed in one test can be read in the next.
 */
let screen: TestScreen
let service: CompanionService
let userDataDir: string
let application: TestApplication

beforeAll(async () => { screen = await TestScreen.open({ width: 1280, height: 800 }) })
afterAll(() => screen?.close())
beforeEach(async () => {
  service = await startCompanionService()
  // By hand alone.
  service.steer('GET /api/v1/extension/repos', { answer: { data: [{ ...tavrixRepo, aiAssistEnabled: false }] } })
  userDataDir = makeUserDataDir()
})
afterEach(async () => {
  // The application goes first, since it still talks to the service and writes into the directory.
  // The question mark covers a test that failed before start() had set anything.
  await application?.stop()
  await service.close()
  await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * Sets the shared application, which the other helpers act on. Called twice in one test, it starts
 * anew on the same userDataDir, so what the first run left there is found again.
 */
async function start(): Promise<Page> {
  application = await TestApplication.start({ screen, userDataDir, environment: { WRENLOW_API_URL: service.url } })
  return application.page('home')
}

/**
 * The link is handed to a second launch on the same data directory. That process ends by itself,
 * and the question then appears in the application that already runs, so start() must come first.
 */
async function signIn(): Promise<void> {
  const link = await TestApplication.launch({ screen, userDataDir, args: ['tavrix://tester-auth?sessionId=tester-session'] })
  await link.waitForExit()
  // Until a question is open the first element is undefined, which keeps waitFor asking.
  const question = await waitFor('the question', async () => (await application.openQuestions())[0])
  await question.click('button:text-is("Sign in as Tom Quist")')
  await waitFor('the sign-in', () => application.debugLog().includes('tester signed in'))
}

async function openEditor(): Promise<Page> {
  const video = join(userDataDir, 'recordings', 'clip.mp4')
  await makeNumberedVideo(video, { seconds: 1, width: 1920, height: 1080 })
  return application.openRecording(video)
}

/** By keys alone once the sheet is open. */
async function report(page: Page): Promise<void> {
  await application.click(page, '[aria-label^="Report issue"]')
  await page.waitForSelector('text=Screenshot attached')
  // The kind of report is picked by arrow keys and Return. It is the one named again in the thanks
  // further down, and picking it brings the focus to the text field.
  await screen.press('Right', 'Down', 'Return')
  await page.waitForSelector('textarea:focus')
  await screen.type('The preview stands still after a cut')
  await application.focusByKey(page, 'Tab', 'Send Report')
  // The watch is set up before Return is pressed and only awaited afterwards, so that words which
  // show briefly are not missed.
  const thanked = await lookOutFor(page, 'Performance sent. Thank you!')
  await screen.press('Return')
  await thanked()
}

interface Received { metadata: Record<string, string> }
const received = () => service.to('POST /api/v1/extension/report').at(-1)!.body as Received
/**
 * The files travel as a JSON string inside the metadata, so they are parsed a second time after
 * the body. A name that is not among them throws here.
 */
const fileOf = ({ metadata }: Received, name: string) => (JSON.parse(metadata.appFiles) as ReportFile[]).find((file) => file.name === name)!.text

/** The greatest difference of any colour where the sheet lies, beside the header with its hovered buttons. */
const differenceUnderSheet = (page: Page, pictures: string[]) => page.evaluate(async (urls) => {
  const [one, other] = await Promise.all(urls.map(async (url) => {
    const picture = await createImageBitmap(await (await fetch(url)).blob())
    const canvas = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!
    canvas.drawImage(picture, 0, 0)
    // Only the rightmost 440 columns below the top 60 rows are compared: in a picture of 1280 by
    // 800 that is x from 840 and y from 60.
    return canvas.getImageData(picture.width - 440, 60, 440, picture.height - 60).data
  }))
  // Bytes are paired by their index, so both pictures must have the same size. Bytes of 10 and 49
  // differ by 39 and pass a limit of 40, while 10 and 50 do not.
  return one.reduce((most, value, at) => Math.max(most, Math.abs(value - other[at])), 0)
}, pictures)

/** What has arrived at the address that the report names. */
async function arrivedVideo(): Promise<string> {
  // The list of media is itself a JSON string in the body. The first entry gives the address, and
  // the length fetched from there must be the one the report stated.
  const { media } = service.to('POST /api/v1/extension/report/:id/media')[0].body as { media: string }
  const [{ kind, url, bytes }] = JSON.parse(media)
  expect(kind).toBe('replay-video')
  const file = join(userDataDir, 'arrived.mp4')
  const content = Buffer.from(await (await fetch(url)).arrayBuffer())
  expect(content.length).toBe(bytes)
  writeFileSync(file, content)
  // Frames are counted by decoding them, so a file that was cut short gives a smaller number. The
  // result is one line such as h264,1280,720,30.
  return execFileSync('ffprobe', ['-v', 'error', '-count_frames', '-show_entries', 'stream=codec_name,width,height,nb_read_frames', '-of', 'csv=p=0', file], { encoding: 'utf8' }).trim()
}

test('the editor’s picture, its project and its recording arrive, although the application is quit at "Thank you!"', async () => {
  await start()
  await signIn()
  const editor = await openEditor()
  await application.click(editor, '[aria-label="Aspect ratio: 16:9"]')
  await application.click(editor, '[role^=menuitem]:has-text("1:1")')
  await editor.waitForSelector('[aria-label="Aspect ratio: 1:1"]')
  await waitFor('the preview', () => editor.locator('[data-ready=true]').count())
  // With the pointer in the corner no control under it is drawn as hovered, which would make the
  // two pictures differ.
  await screen.movePointer(2, 2)
  let before = ''
  await waitFor('an editor at rest', async () => {
    // Two captures in a row must be equal. The first round compares with the empty string and so
    // cannot pass, and a capture that gives nothing counts as empty too.
    const earlier = before
    before = await editor.evaluate(() => window.wrenlow!.captureSelf()) ?? ''
    return before !== '' && before === earlier
  }, { everyMs: 300 })

  // The delay keeps the upload under way when SIGTERM arrives just after the thanks. The exit is
  // awaited before the video is looked at, so it must have been delivered by the process that was
  // told to quit.
  service.steer('PUT /uploads/:id', { delayMs: 1500 })
  await report(editor)
  application.process.kill('SIGTERM')
  expect(await application.waitForExit()).toBe(0)
  expect(await arrivedVideo()).toBe('h264,1280,720,30')

  const filed = received()
  const [picture] = JSON.parse(filed.metadata.screenshots)
  const project = join(userDataDir, 'reported.tavrix')
  writeFileSync(project, fileOf(filed, 'project.json'))
  // The comma makes start() finish first, so that openProject is called on the new application and
  // not on the one that has ended.
  const opened = await (await start(), application.openProject(project))
  expect(await opened.locator('[aria-label="Aspect ratio: 1:1"]').count()).toBe(1)
  expect(await differenceUnderSheet(opened, [before, picture])).toBeLessThan(40)
})

test('over an open dialog the report takes keys and clicks, and leaves the dialog as it was', async () => {
  await start()
  await signIn()
  const editor = await openEditor()
  const dialog = editor.locator('[role=dialog]:has-text("Keyboard Shortcuts")')
  await application.click(editor, 'text=Settings')
  await application.click(editor, '[aria-label="Shortcuts"]')
  await dialog.waitFor()
  // What the menu's command comes to, where there is such a menu.
  await editor.evaluate(() => window.dispatchEvent(new Event('wl:report-bug')))
  await editor.waitForSelector('text=Screenshot attached')
  await application.click(editor, '[data-wl-type=QUESTION]')
  await editor.waitForSelector('textarea:focus')
  await screen.type('Can I change these keys')
  await waitFor('the text', async () => await editor.locator('textarea:focus').inputValue() === 'Can I change these keys')
  // The first Escape may close the report only. Were it to reach the dialog as well, the wait for
  // the focus inside the dialog would fail; the second Escape then closes the dialog itself.
  await screen.press('Escape')
  await editor.waitForSelector('[aria-label="Report an issue"]', { state: 'detached' })
  await waitFor('the dialog to have the keyboard', () => dialog.evaluate((element) => element.contains(document.activeElement)))
  await screen.press('Escape')
  await dialog.waitFor({ state: 'detached' })
})

test('while the recording of a report still goes its way, the application comes back when it is wanted, and ends when it is not', async () => {
  await start()
  await signIn()
  const editor = await openEditor()
  // The executor of a promise runs at once, so arrive already releases the upload by the time the
  // service is steered.
  let arrive = () => {}
  const after = new Promise<void>((done) => { arrive = done })
  service.steer('PUT /uploads/:id', { after })
  await report(editor)
  application.process.kill('SIGTERM')
  await waitFor('the end of the editor', async () => !await application.findPage('editor'))
  // This launch ends with 0 because the process still busy with the upload takes over and shows
  // Home.
  const again = await TestApplication.launch({ screen, userDataDir })
  expect(await again.waitForExit()).toBe(0)
  const shown = await application.page('home')
  await waitFor('Home on the screen', async () => (await screen.findWindows('Tavrix')).some(({ visible }) => visible))

  // Closing with runBeforeUnload does not wait for the window to go, so the pause gives the
  // application time to end, which it must not do while the upload is held back.
  await shown.close({ runBeforeUnload: true })
  await pause(1000)
  expect(application.isRunning).toBe(true)
  arrive()
  expect(await application.waitForExit()).toBe(0)
  expect(await arrivedVideo()).toBe('h264,1280,720,30')
})
