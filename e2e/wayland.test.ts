// A recording in a GNOME session on Wayland, with the desktop's own dialog.

import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestApplication } from './support/application'
import { GnomeSession, missingForGnome } from './support/gnome-session'
import { pauseTake } from './support/recording-bar'
import { pause, waitFor } from './support/screen'

const missing = missingForGnome()
if (missing.length > 0) console.log(`Recording under Wayland is left out: this machine lacks ${missing.join(', ')}.`)

let session: GnomeSession
let application: TestApplication

beforeAll(async () => {
  if (missing.length > 0) return
  session = await GnomeSession.open()
  application = await TestApplication.start({ screen: session })
})
afterAll(async () => {
  await application?.stop()
  await session?.close()
})

test.skipIf(missing.length > 0)('what the user shares is recorded, without the pointer and with its way beside it', async () => {
  const home = await application.page('home')
  await home.evaluate(async () => {
    await window.appApi!.setCountdownDelay(0)
    void window.appApi!.openRecorder()
  })
  const bar = await application.shownBar()
  // Only as large as what is seen of it: beside it clicks reach the windows below.
  await waitFor('a window as large as the bar', async () => {
    const piece = await bar.evaluate(() => document.querySelector('[data-hud-piece]')!.getBoundingClientRect().toJSON() as DOMRect)
    // Home has the same title, and may still be closing.
    return (await session.findWindows('^Tavrix$')).some(({ width, height }) => width === Math.round(piece.width) && height === Math.round(piece.height))
  })

  const record = () => application.click(bar, 'button:text-is("Record")')
  await record()
  await session.answerScreenShare('Cancel')
  await waitFor('the bar to be idle', () => bar.locator('button:text-is("Record")').isEnabled())
  await record()
  await session.answerScreenShare('Share')
  await bar.waitForSelector('button[aria-label="Pause"]')
  await session.movePointer(960, 270)
  await pause(1500)
  await pauseTake(application, bar, () => pause(1500))
  await session.movePointer(480, 540)
  await pause(1000)
  await application.click(bar, 'button[aria-label="Stop"]')
  const editor = await application.shownEditor()

  const folder = join(application.userDataDir, 'recordings')
  const video = readdirSync(folder).find((name) => name.endsWith('.mp4'))!
  const size = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'stream=width,height', '-of', 'csv=p=0', join(folder, video)], { encoding: 'utf8' })
  expect(size.trim()).toBe('1920,1080')
  const { samples } = await editor.evaluate(() => window.appApi!.getCursorTelemetry())
  for (const point of [[0.5, 0.25], [0.25, 0.5]]) expect(samples!.map(({ cx, cy }) => [cx, cy])).toContainEqual(point)

  // A dialog of the desktop's over the editor has the keyboard at once, also after the editor was pressed.
  const place = await waitFor('the editor', async () => (await session.findWindows('^Tavrix')).find(({ width }) => width > 1500))
  for (let time = 1; time <= 2; time++) {
    await session.click(place.x + place.width / 2, place.y + place.height / 3)
    // The last answer may come when the application ends already.
    editor.evaluate(() => window.appApi!.openVideoFilePicker()).catch(() => {})
    await waitFor('the dialog with the keyboard', async () => (await session.tell('global.display.focus_window?.get_title()')) === 'Select Video File')
    await session.press('Escape')
    await waitFor('its end', async () => (await session.findWindows('^Select Video File$')).length === 0)
  }
})
