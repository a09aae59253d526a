// A recordings folder in the network that takes less than the film gives, and then nothing at all for a while.

import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { mountSlowFolder } from '../testing/small-disk'
import { makeUserDataDir, TestApplication } from './support/application'
import { ClockWindow } from './support/clock-window'
import { lengthSecOf } from './support/film'
import { makeProject } from './support/project-file'
import { button, newRecording, recordAtOnce } from './support/recording-bar'
import { pause, TestScreen, waitFor } from './support/screen'

/** Longer than a program that says nothing is waited for. */
const SILENT_MS = 50_000

// The share is held from the middle of the recording until well after Stop. In that time the user
// goes Home, edits another project and sees the edit stored. Only then is the share let go, and
// the take has to arrive complete.
test('a take arrives whole in a folder that is slow, and silent at Stop; all else opens, is stored and ends meanwhile', async ({ skip }) => {
  const userDataDir = makeUserDataDir()
  onTestFinished(() => rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 }))
  const folder = join(userDataDir, 'share')
  const share = await mountSlowFolder(folder, 10_000)
  // Where no such folder can be mounted the test is skipped, not failed.
  if (!share) return skip()
  // This project lies in the user data, outside the share, so storing its edits does not depend on
  // the silent folder.
  const { project } = await makeProject(userDataDir, 2)
  writeFileSync(join(userDataDir, 'recordings-settings.json'), JSON.stringify({ recordingsDir: folder }))
  const screen = await TestScreen.open({ width: 1280, height: 800 })
  onTestFinished(() => screen.close())
  const clock = await ClockWindow.open(screen, { title: 'Clock', x: 0, y: 0, width: 640, height: 400 })
  onTestFinished(() => clock.close())
  const application = await TestApplication.start({ screen, userDataDir })
  onTestFinished(() => application.stop())

  const bar = await newRecording(application, await application.page('home'))
  await recordAtOnce(application, bar)
  await pause(3000)
  // The next three seconds are recorded while the folder accepts nothing, and Stop comes in the
  // same silence.
  share.hold()
  await pause(3000)
  const stoppedAt = Date.now()
  await application.click(bar, button('Stop'))
  await bar.waitForSelector('text=The recordings folder takes nothing')

  await application.click(bar, button('Back to Home'))
  await application.page('home')
  const editor = await application.openProject(project)
  await application.click(editor, '[aria-label="Aspect ratio: 16:9"]')
  await application.click(editor, '[role^=menuitem]:has-text("1:1")')
  await waitFor('the stored edit', () => readFileSync(project, 'utf8').includes('"aspectRatio": "1:1"'))
  // Counts from Stop, not from here: if the steps since took 12 seconds, this waits the other 38.
  await pause(stoppedAt + SILENT_MS - Date.now())
  share.letGo()

  const take = await waitFor('the stored take', () => {
    // Done means that the .unfinished mark has gone and the cursor file is there; the value of the
    // last term, the path, is then what waitFor returns. While there is no video yet, the name is
    // undefined, no cursor file matches it, and the wait goes on.
    const names = readdirSync(folder)
    const video = names.find((name) => name.endsWith('.mp4'))!
    return !names.includes(`${video}.unfinished`) && existsSync(join(folder, `${video}.cursor.json`)) && join(folder, video)
  }, { timeoutMs: 120_000 })
  // About six seconds were recorded, half of them during the silence. A film that lacked that half
  // would be near three.
  expect(await lengthSecOf(take)).toBeGreaterThan(5.5)
  // The editor goes on with what the user has opened since.
  expect((await editor.evaluate(() => window.appApi!.loadCurrentProjectFile())).path).toBe(project)

  // Silent once more, now with the take already stored: the folder must not keep the application
  // from ending with code 0.
  share.hold()
  application.process.kill('SIGTERM')
  expect(await application.waitForExit()).toBe(0)
})
