// From the steps of a recording to its script, in the real application beside the companion service's stand-in.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startCompanionService, type CompanionService } from '../testing/companion-service/service'
import { writeShortVideo } from '../testing/short-video'
import { makeUserDataDir, TestApplication } from './support/application'
import { TestScreen, waitFor } from './support/screen'

const recordedAt = 1_700_000_000_000
/**
 * The times are milliseconds: 1000 becomes the mark 0:01 in the script, and 3000 the 0:03 in the
 * issue.
 */
const steps = [
  { t: 1000, type: 'click', label: 'New order' },
  // Without a name the service has to see it.
  { t: 2000, type: 'note' },
  { t: 3000, type: 'input', label: 'Customer', preview: 'Ada' },
]

let screen: TestScreen
let service: CompanionService
let userDataDir: string
let application: TestApplication
let recording: string
let older: string

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1440, height: 900 })
  service = await startCompanionService()
  userDataDir = makeUserDataDir()
  const folder = join(userDataDir, 'recordings')
  mkdirSync(folder)
  recording = join(folder, `recording-${recordedAt}.mp4`)
  older = join(folder, `recording-${recordedAt - 3_600_000}.mp4`)
  await Promise.all([recording, older].map((path) => writeShortVideo(path, 12, ['-pix_fmt', 'yuv420p'])))
  // The session starts 0.7 seconds after the time in the recording's name and still belongs to it.
  // The older recording is an hour away, and the editor shows it no steps.
  writeFileSync(join(userDataDir, 'wrenlow-last-session.json'), JSON.stringify({ events: steps, sessionId: 'one', videoStartedAt: recordedAt + 700 }))
  await start()
})
afterAll(async () => {
  await application?.stop()
  await service?.close()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * Also used for the restart at the end: the same user data folder is opened again, so what comes
 * back was on disk.
 */
async function start(): Promise<void> {
  application = await TestApplication.start({ screen, userDataDir, environment: { WRENLOW_API_URL: service.url } })
}

/** Opens a recording as Home does, also in an editor that shows another one. */
async function open(path: string): Promise<Page> {
  const home = await application.page('home')
  await home.evaluate(async (chosen) => {
    await window.appApi!.setCurrentVideoPath(chosen)
    void window.appApi!.switchToEditor()
  }, path)
  const page = await application.page('editor')
  // Both conditions are needed. An editor that is ready may still show the recording before, and a
  // video with the new address may not be ready yet.
  await waitFor('the recording', () => page.evaluate(async (chosen) => {
    const { url } = await window.appApi!.getLocalMediaUrl(chosen)
    return document.querySelector('[data-ready=true]') !== null && [...document.querySelectorAll('video')].some(({ src }) => src === url)
  }, path))
  return page
}

const narration = '[data-testid=rail-section-wrenlow]'
const scriptIn = (page: Page) => page.getByRole('textbox', { name: 'Script', exact: true }).inputValue()

test('the steps of a recording become its script, which keeps every word typed into it', async () => {
  const page = await open(recording)
  await application.click(page, narration)
  await page.getByText('AI script, voice and issues need a login.').waitFor()
  // A second start with the same user data, as the desktop does with a link. It hands the link
  // over and ends, and the question appears in the application that was already running.
  const link = await TestApplication.launch({ screen, userDataDir, args: ['tavrix://auth?token=owner-token&userId=owner-1'] })
  await link.waitForExit()
  await application.answerQuestion('Sign in as Ada Park')
  await page.getByText('AI script, voice and issues need a login.').waitFor({ state: 'hidden' })
  await application.click(page, '[role=combobox][aria-label=Repo]')
  // The click has opened the list, and Return takes the entry that is marked in it. The wait below
  // confirms which one that was.
  await screen.press('Return')
  await page.getByRole('combobox', { name: 'Repo' }).getByText('acme/shop').waitFor()

  await application.click(page, 'button:text-is("Generate script from events")')
  await waitFor('the script', async () => (await scriptIn(page)).startsWith('[@0:01] Now New order.'))
  // The second request is the one that asks about pictures. It carries a single frame, for the one
  // step that has no label.
  const [, looked] = service.to('POST /api/v1/capture-sessions/:id/note-questions')
  // At least a hundred characters of data have to follow the prefix, so an empty picture does not
  // pass.
  const picture = expect.stringMatching(/^data:image\/jpeg;base64,.{100}/)
  expect(looked.body).toEqual({ frames: [{ id: 'note-0', dataUrl: picture }] })
  // The last step is at 3000 ms and the video ends at about 12000. The trailing picture is from
  // half way between them, (3000 + 12000) / 2 = 7500.
  expect(service.to('POST /api/v1/capture-sessions/:id')[0].body).toMatchObject({
    lang: 'hi', gender: 'female', style: 'demo', durationSec: expect.closeTo(12, 0), visualContext: [{ tMs: 7500, kind: 'trailing', dataUrl: picture }],
  })

  await application.click(page, 'button:text-is("Create GitHub issue")')
  await page.getByText('Issue created — view on GitHub').waitFor()
  expect(service.to('POST /api/v1/tavrix/issue')[0].body).toMatchObject({ body: expect.stringContaining('3. `0:03` Typed "Ada" into "Customer"') })

  // Another recording is opened while the service writes: it gets nothing of it.
  let write = () => {}
  // The service holds its answer until this promise is settled, so the test decides when the late
  // script arrives.
  const after = new Promise<void>((done) => { write = done })
  service.steer('POST /api/v1/capture-sessions/:id', { after, answer: { data: { script: 'Written late.', model: null } } })
  await application.click(page, 'button:text-is("Rewrite from steps")')
  // The first generation made one request, so this is the rewrite. Opening the other recording
  // before it is sent would leave no answer to come late.
  await waitFor('the request', () => service.to('POST /api/v1/capture-sessions/:id').length === 2)
  await open(older)
  await page.getByText('Steps are kept for the last recording only.').waitFor()
  write()
  // The draft lies beside the recording it belongs to. It may not exist yet, hence the look before
  // reading.
  await waitFor('the script in its own draft', () => existsSync(`${recording}.narration.json`) && readFileSync(`${recording}.narration.json`, 'utf8').includes('Written late.'))
  // The editor shows the older recording now, and the late answer must not have reached its field.
  expect(await scriptIn(page)).toBe('')
  await open(recording)
  expect(await scriptIn(page)).toBe('Written late.')

  await application.click(page, 'textarea')
  // A click puts the caret wherever it lands in the text, so it is moved to the end before typing.
  await screen.press('ctrl+End')
  await screen.type(' Mine')
  await application.click(page, '[data-testid=rail-section-scene]')
  // The field has to be really gone, as its words could otherwise just have stayed in it and not
  // been kept elsewhere.
  await page.getByRole('textbox', { name: 'Script', exact: true }).waitFor({ state: 'hidden' })
  await application.click(page, narration)
  expect(await scriptIn(page)).toBe('Written late. Mine')

  // The application ends while the page is busy, as on a slow machine.
  await application.click(page, 'textarea')
  await screen.press('ctrl+End')
  await screen.type(' Too')
  await waitFor('the words', async () => (await scriptIn(page)).endsWith(' Too'))
  // The timer lets evaluate return first. Then the page is blocked for 1.5 seconds and can answer
  // nothing, just when the application is told to end.
  await page.evaluate(() => void setTimeout(() => {
    const endMs = performance.now() + 1500
    while (performance.now() < endMs);
  }))
  // With all the time that this takes: the test's own end is less patient.
  application.process.kill('SIGTERM')
  // An orderly end is expected, code 0, and not one by the signal. The words typed last have to be
  // saved before it, which the next start checks.
  expect(await application.waitForExit()).toBe(0)
  await application.stop()
  await start()
  expect(await scriptIn(await open(recording))).toBe('Written late. Mine Too')
})
