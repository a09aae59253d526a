// The page engine is killed under the user's hands, as by a crash or for want of memory.

import { readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { makeUserDataDir, TestApplication } from './support/application'
import { lengthSecOf } from './support/film'
import { pause, TestScreen, waitFor } from './support/screen'
import { makeNumberedVideo } from './support/test-video'

let screen: TestScreen
let userDataDir: string
let application: TestApplication

beforeAll(async () => { screen = await TestScreen.open({ width: 1280, height: 800 }) })
afterAll(() => screen?.close())
// Each test runs in a data directory of its own, which must exist before the application starts.
// The same path is what killEngine looks for among the running processes.
beforeEach(async () => {
  userDataDir = makeUserDataDir()
  application = await TestApplication.start({ screen, userDataDir })
})
afterEach(async () => {
  await application?.stop()
  await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * Finds the engine by its command line in /proc. Chromium's child processes carry a --type=
 * argument, so the match without one is the main process, and the data directory tells this test's
 * engine from others. If nothing matches, Number(undefined) is NaN and process.kill throws.
 */
function killEngine(): void {
  const engine = readdirSync('/proc').filter((name) => /^\d+$/.test(name)).find((pid) => {
    // A process can end between the listing and this read, which then throws. Such an entry counts
    // as no match.
    try {
      const args = readFileSync(`/proc/${pid}/cmdline`, 'utf8')
      return args.includes(`--user-data-dir=${userDataDir}`) && !args.includes('--type=')
    } catch {
      return false
    }
  })
  process.kill(Number(engine), 'SIGKILL')
}

const sentence = async () => {
  const question = await waitFor('the sentence', async () => (await application.openQuestions())[0])
  return question.textContent('#message')
}

test('the editor comes back on its recording; a second crash within a minute ends the application with its reason', async () => {
  const video = join(userDataDir, 'recordings', 'recording-1000000000001.mp4')
  await makeNumberedVideo(video, { seconds: 2 })
  const home = await application.page('home')
  await home.evaluate(async (path) => {
    await window.appApi!.setCurrentVideoPath(path)
    await window.appApi!.switchToEditor()
  }, video)
  await application.page('editor')
  killEngine()
  expect(await sentence()).toBe('Tavrix had to open its windows again after a fault.')
  const editor = await application.page('editor')
  expect(await editor.evaluate(async () => (await window.appApi!.getCurrentRecordingSession()).session?.videoPath)).toBe(video)
  await application.answerQuestion('OK')

  // The first crash was a moment ago, so this one falls within the minute and leads to exit code
  // 1.
  killEngine()
  expect(await application.waitForExit()).toBe(1)
  expect(application.output).toContain('Tavrix ends after a fault: The page engine ended unexpectedly (SIGKILL)')
})

test('a page that dies during an export comes back and says so', async () => {
  const home = await application.page('home')
  // The inner void keeps evaluate from waiting for the switch, the outer one keeps the test from
  // waiting for evaluate. The editor's page is awaited instead.
  void home.evaluate(() => void window.appApi!.switchToEditor())
  const editor = await application.page('editor')
  await editor.evaluate(() => window.appApi!.openExportStream())
  const engine = await editor.context().newCDPSession(editor)
  // A page that has crashed may fail this command, so the result is not awaited and a rejection is
  // swallowed.
  void engine.send('Page.crash').catch(() => {})
  expect(await sentence()).toBe('A fault has ended the export.')
  await application.answerQuestion('OK')
  // A page that is loaded anew gets its title last.
  await waitFor('the editor', async () => (await screen.findWindows('^Tavrix Editor$')).some(({ visible }) => visible))
})

test('a recording is stored and named, and Home opens', async () => {
  const home = await application.page('home')
  const source = await home.evaluate(async () => {
    await window.appApi!.setCountdownDelay(0)
    const [display] = await window.appApi!.getSources({ types: ['screen'] })
    await window.appApi!.selectSource(display)
    void window.appApi!.openRecorder()
    return display.name
  })
  const bar = await application.shownBar()
  // Before the bar knows its source, Record asks for one.
  await bar.waitForSelector(`button[title="${source}"]`)
  await application.click(bar, 'button:text-is("Record")')
  await bar.waitForSelector('button[aria-label="Pause"]')
  await pause(2000)
  killEngine()
  // The file's name is taken out of the message. Any other sentence makes exec return null, and
  // taking it apart throws.
  const [, name] = /^A fault ended the recording; what was recorded until then is kept as "(.*)"\.$/.exec((await sentence())!)!
  await application.page('home')
  // About two seconds were recorded before the kill. The limit of 1.5 leaves room for an end that
  // had not been written yet.
  expect(await lengthSecOf(join(userDataDir, 'recordings', name))).toBeGreaterThan(1.5)
  await application.answerQuestion('OK')
})
