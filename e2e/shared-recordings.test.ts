// A recordings folder that others use too: a second Tavrix, and the user with films of their own.

import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { makeUserDataDir, TestApplication } from './support/application'
import { lengthSecOf } from './support/film'
import { button, newRecording, recordAtOnce, recordButton } from './support/recording-bar'
import { pause, TestScreen, waitFor } from './support/screen'
import { makeNumberedVideo } from './support/test-video'

/**
 * Checks what an application may touch in a recordings folder that it does not have to itself. The
 * folder is made once and serves both tests, while startOnFolder gives each application a screen
 * and user data of its own. What the applications differ in is therefore the list in
 * stored-takes.json, not the films that they see. A test notes takes() before it calls startTake,
 * and finds the new film as the name that was not there. Applications run until afterAll, so those
 * of the first test are still there during the second.
 */
let root: string
let folder: string
const screens: TestScreen[] = []
const applications: TestApplication[] = []

/** `stored`: the takes that this user's Tavrix has made before. */
async function startOnFolder(stored: string[] = []): Promise<TestApplication> {
  const screen = await TestScreen.open({ width: 1280, height: 800 })
  // Noted before the application starts, so that afterAll closes the screen even when the start
  // fails.
  screens.push(screen)
  const userDataDir = makeUserDataDir()
  writeFileSync(join(userDataDir, 'recordings-settings.json'), JSON.stringify({ recordingsDir: folder }))
  // Keys are the names without their ending: recording-1700000000000.mp4 becomes
  // recording-1700000000000. With no names the list is empty, and this user has made none of the
  // films in the folder.
  writeFileSync(join(userDataDir, 'stored-takes.json'), JSON.stringify({ takes: Object.fromEntries(stored.map((name) => [basename(name, '.mp4'), 0])) }))
  const application = await TestApplication.start({ screen, userDataDir })
  applications.push(application)
  return application
}

beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'tavrix-shared-'))
  folder = join(root, 'Videos')
  mkdirSync(folder)
})
afterAll(async () => {
  // Each application ends before its user data goes, and the screens close only after the last one
  // has ended.
  for (const application of applications) {
    await application.stop()
    await rm(application.userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
  }
  for (const screen of screens) await screen.close()
  rmSync(root, { recursive: true, force: true })
})

async function startTake(application: TestApplication): Promise<Page> {
  const home = await application.page('home')
  // Chooses the first screen as the source before the bar opens, so that no test has to pick one
  // by hand.
  await home.evaluate(async () => {
    const [display] = await window.appApi!.getSources({ types: ['screen'] })
    await window.appApi!.selectSource(display)
  })
  const bar = await newRecording(application, home)
  await recordAtOnce(application, bar)
  return bar
}

/**
 * Exactly thirteen digits count. recording-20240512.mp4 has eight and stays out, as do the project
 * files beside the takes, which end in .json.
 */
const takes = () => readdirSync(folder).filter((name) => /^recording-\d{13}\.mp4$/.test(name))

test('a paused take outlives the start of another Tavrix; the clean-up after it leaves takes that are edited or open, and the user’s films', async () => {
  const film = join(root, 'film.mp4')
  await makeNumberedVideo(film, { seconds: 2 })
  const old = Array.from({ length: 23 }, (_each, number) => `recording-${1_700_000_000_000 + number}.mp4`)
  // Names close to those of takes, each failing the pattern in its own way: too few digits,
  // another ending, capitals, or no number at all.
  const own = ['recording-20240512.mp4', 'recording-7.mov', 'Recording-2.MP4', 'holiday.mp4']
  for (const [age, name] of [...old, ...own].entries()) {
    copyFileSync(film, join(folder, name))
    // Each file is a day older than the one before: the first old take is 30 days old, the last
    // 52, and holiday.mp4 is 56. The user's films are thus older than all 23 takes, and a clean-up
    // that went by age alone would reach them first.
    const changed = new Date(Date.now() - (30 + age) * 86_400_000)
    utimesSync(join(folder, name), changed, changed)
  }
  // The two newest of the old takes. One is kept for the edits in its project file, the other for
  // being open in the second application later on.
  const [edited, opened] = old
  writeFileSync(join(folder, `${edited}.project.json`), JSON.stringify({ version: 1, videoPath: join(folder, edited), editor: {}, edited: true }))

  const others = 'recording-1700000001000.mp4'
  copyFileSync(film, join(folder, others))
  // Dated 1970, the oldest file of all. It is missing from the list given to the first
  // application, and that alone sets it apart from the takes that go.
  utimesSync(join(folder, others), 0, 0)

  const first = await startOnFolder(old)
  const before = takes()
  const bar = await startTake(first)
  await pause(3000)
  await first.click(bar, button('Pause'))
  await bar.waitForSelector('text=PAUSED')
  await pause(6000)

  const second = await startOnFolder()
  const home = await second.page('home')
  const listed = () => home.evaluate(async () => (await window.appApi!.listRecordings()).entries.map((entry) => entry.name))
  // The paused take is in the folder by now but not in this list, and neither are the user's
  // films. Both sides are sorted because the order is not what is tested.
  expect((await listed()).sort()).toEqual([...old, others].sort())
  await home.evaluate(async (path) => {
    await window.appApi!.setCurrentVideoPath(path)
    void window.appApi!.switchToEditor()
  }, join(folder, opened))
  await waitFor('the edits beside the opened take', () => readdirSync(folder).includes(`${opened}.project.json`))
  // Longer than it would wait before it mends a take that broke off.
  await pause(7000)

  await first.click(bar, button('Resume'))
  await bar.waitForSelector(button('Pause'))
  await pause(3000)
  await first.click(bar, button('Stop'))
  await first.page('editor')
  // Found by its absence from the earlier list, since its name is known only once it has been
  // recorded.
  const [take] = takes().filter((name) => !before.includes(name))
  // About three seconds were recorded on each side of the pause, so more than five proves that
  // both parts are in the film.
  expect(await lengthSecOf(join(folder, take))).toBeGreaterThan(5)
  // Decodes the whole film. With -xerror an error ends ffmpeg with a failure, on which
  // execFileSync throws.
  expect(execFileSync('ffmpeg', ['-v', 'error', '-xerror', '-i', join(folder, take), '-f', 'null', '-'], { encoding: 'utf8' })).toBe('')
  // 23 old takes, the foreign one and the new one make 25; without the 21 that are neither edited
  // nor open, 4 remain.
  await waitFor('the clean-up', () => takes().length === 4)
  expect(takes().sort()).toEqual([edited, opened, others, take].sort())
  for (const name of own) expect(readdirSync(folder)).toContain(name)
})

test('the bar’s cross asks before it throws away more than a few seconds, while the take waits', async () => {
  const application = await startOnFolder()
  const before = takes()
  const bar = await startTake(application)
  // Looks into the folder anew at each call, so the same function shows that the take is there and
  // later that it is gone.
  const take = () => takes().find((name) => !before.includes(name))
  // Comparing as text works because the digits are padded with zeros: '00:06' sorts before
  // '00:07'.
  await waitFor('seven seconds', async () => (await bar.locator('time').first().textContent())! >= '00:07')
  await application.click(bar, button('Cancel'))
  const question = bar.getByRole('alertdialog', { name: 'Delete this recording?' })
  await question.waitFor()
  let shown: string | null = null
  // The question is there a moment before the take waits.
  await waitFor('the time to stand still', async () => {
    // Two looks must agree, and the first has only null to compare with. They lie 2.5 seconds
    // apart, in which a clock that still ran would have moved on.
    const before = shown
    shown = await question.locator('time').textContent()
    return shown === before
  }, { everyMs: 2500 })
  if (process.env.TAVRIX_TEST_PICTURES) await bar.screenshot({ path: join(process.env.TAVRIX_TEST_PICTURES, 'question.png') })

  await application.click(bar, button('Keep recording'))
  await bar.waitForSelector(button('Pause'))
  expect(take()).toBeDefined()
  await application.click(bar, button('Cancel'))
  await application.click(bar, button('Delete'))
  await bar.waitForSelector(recordButton)
  // The bar may offer the next recording before the file has left the folder, hence the wait.
  await waitFor('the end of the take', () => take() === undefined)
})
