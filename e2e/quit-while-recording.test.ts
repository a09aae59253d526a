/*
 * Drives one scenario on the real application: a take is recorded, SIGTERM comes while the capture
 * program is held, and a second start brings a link before the first process can end. Both starts
 * share one user data directory. It holds the stored take, and its path in the environment is how
 * the last process is found, since the test has no handle on that one. Screen and directory are
 * released after the test, the application first.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeUserDataDir, TestApplication } from './support/application'
import { lengthSecOf } from './support/film'
import { pause, TestScreen, waitFor } from './support/screen'

let screen: TestScreen
let application: TestApplication
const userDataDir = makeUserDataDir()

beforeAll(async () => { screen = await TestScreen.open({ width: 1280, height: 800 }) })
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/** The application's arguments are seen by nobody, but its own user may read what it was started in. */
const isRunning = () => readdirSync('/proc').some((pid) => {
  try {
    // NUL separates the entries, and whole entries are compared, so a longer path with the same
    // beginning does not match.
    return /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(`TAVRIX_USER_DATA_DIR=${userDataDir}`)
  } catch {
    // A process may end between the listing and the reading, or belong to another user; neither
    // counts as a match.
    return false
  }
})

test('quitting in the middle of a recording stores the take first; who starts it again meanwhile gets it back', async () => {
  application = await TestApplication.start({ screen, userDataDir })
  const home = await application.page('home')
  await home.evaluate(async () => {
    await window.appApi!.setCountdownDelay(0)
    const [display] = await window.appApi!.getSources({ types: ['screen'] })
    await window.appApi!.selectSource(display)
    void window.appApi!.openRecorder()
  })
  const bar = await application.page('hud-overlay')
  await bar.waitForSelector('button:text-is("Record")')
  await application.click(bar, 'button:text-is("Record")')
  await bar.waitForSelector('button[aria-label="Pause"]')
  await pause(3000)

  // Held, the capture program keeps the application from ending before the second start has come.
  const programs = execFileSync('ps', ['-o', 'pid=,args=', '--ppid', String(application.process.pid)], { encoding: 'utf8' })
  // parseInt skips the blanks before the number and stops after it: "  4242 node x11-capture.js"
  // gives 4242.
  const recorder = parseInt(programs.split('\n').find((line) => line.includes('x11-capture.js'))!)
  process.kill(recorder, 'SIGSTOP')
  const link = `tavrix://again/${basename(userDataDir)}`
  try {
    application.process.kill('SIGTERM')
    await waitFor('the bar to hide', async () => !(await screen.findWindows('^Tavrix$')).some(({ visible }) => visible))
    const second = await TestApplication.launch({ screen, userDataDir, args: [link] })
    expect(await second.waitForExit()).toBe(0)
  } finally {
    // Also after a failure above, or the held program would stay stopped and the application could
    // not end.
    process.kill(recorder, 'SIGCONT')
  }
  expect(await application.waitForExit()).toBe(0)
  const files = readdirSync(join(userDataDir, 'recordings'))
  const [video] = files.filter((name) => name.endsWith('.mp4'))
  expect(await lengthSecOf(join(userDataDir, 'recordings', video))).toBeGreaterThan(2)
  expect(files).toContain(`${video}.cursor.json`)
  expect(application.output).not.toContain('Opening editor window\n[PERF:MAIN] createEditorWindow')

  // It runs in a process of its own and ends with its last window.
  const homeAgain = await application.page('home')
  await waitFor('the link', () => application.debugLog().includes(`Link received: ${link}`))
  expect(isRunning()).toBe(true)
  await homeAgain.close()
  await waitFor('its end', () => !isRunning())
})
