// The interface in the user's language: the desktop's at a first start, and from then on the chosen one, in every window.

import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { makeUserDataDir, TestApplication } from './support/application'
import { TestScreen, waitFor } from './support/screen'

let screen: TestScreen
let application: TestApplication
const userDataDir = makeUserDataDir()
const film = join(userDataDir, 'recordings', 'recording-1700000000000.mp4')

beforeAll(async () => {
  mkdirSync(join(userDataDir, 'recordings'))
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'color=0x907060:s=320x180:r=10:d=1', '-pix_fmt', 'yuv420p', film])
  screen = await TestScreen.open({ width: 1280, height: 800 })
  // The two variables disagree on purpose: LANGUAGE is a list that begins with Swedish, and LC_ALL
  // names French with a region.
  application = await TestApplication.start({ screen, userDataDir, environment: { LANGUAGE: 'sv:fr', LC_ALL: 'fr_CA.UTF-8' } })
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * The titles come from the window manager, not from the pages, so they show what the desktop was
 * told. The u asks for UTF-8, without which the Korean title could not be compared.
 */
const titles = () => screen.tell('wmctrl', '-lu')
const languageOf = (page: Page) => page.evaluate(() => document.documentElement.lang)

test('a first start speaks the desktop’s language; a chosen one reaches every window at once, also a bar that was put away', async () => {
  const home = await application.page('home')
  // Swedish stays first in the list that pages see, and yet the bar below speaks French, the next
  // one.
  expect(await home.evaluate(() => [...navigator.languages])).toEqual(['sv', 'fr-CA'])
  await application.click(home, 'text=New Recording')
  const bar = await application.page('hud-overlay')
  await bar.waitForSelector('button:text-is("Enregistrer")')

  await bar.evaluate(async (video) => {
    // The path has to be set before the editor opens, as that is the recording it is to show. The
    // switch is not waited for, so evaluate returns at once.
    await window.appApi!.setCurrentVideoPath(video)
    void window.appApi!.switchToEditor()
  }, film)
  const editor = await application.page('editor')
  await waitFor('its title', async () => (await titles()).includes('Éditeur Tavrix'))
  await application.click(editor, '[data-testid=rail-section-settings]')
  await application.click(editor, '[role=combobox][aria-label="Langue"]')
  await application.click(editor, '[role=option]:has-text("한국어")')
  // The label of the field is itself translated, so finding it in Korean shows that the open page
  // has changged without a reload by the test.
  await editor.waitForSelector('[role=combobox][aria-label="언어"]')
  await waitFor('its new title', async () => (await titles()).includes('Tavrix 편집기'))

  await editor.evaluate(() => void window.appApi!.openRecorder())
  await waitFor('the bar', async () => (await screen.findWindows('^Tavrix$')).some(({ visible }) => visible))
  // This looks once and does not wait: the bar must already be Korean when it comes back, although
  // it was away when the language was chosen.
  expect(await bar.locator('button:text-is("녹화")').isVisible()).toBe(true)
  await application.click(bar, 'button[title="더 보기"]')
  await application.click(bar, 'text=Español')
  await bar.waitForSelector('button:text-is("Grabar")')
  // The lang attribute has to follow the choice too, not just the words.
  expect(await languageOf(bar)).toBe('es')
})
