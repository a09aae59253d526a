// One running application for each user-data folder, and what it remembers from window to window and start to start.

import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { BUILD_ROOT, makeUserDataDir, TestApplication } from './support/application'
import { pause, TestScreen, waitFor } from './support/screen'

let screen: TestScreen
let userDataDir: string
let application: TestApplication

beforeAll(async () => { screen = await TestScreen.open() })
afterAll(() => screen?.close())
beforeEach(() => { userDataDir = makeUserDataDir() })
afterEach(async () => {
  await application?.stop()
  await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

const start = async (...args: string[]) => {
  application = await TestApplication.start({ screen, userDataDir, args })
  return application.page('home')
}
/** With all the time that it takes on a busy machine to store everything. */
const end = async () => {
  application.process.kill('SIGTERM')
  expect(await application.waitForExit()).toBe(0)
  await application.stop()
}
const settingsFile = () => JSON.parse(readFileSync(join(userDataDir, 'app-settings.json'), 'utf8')) as Record<string, unknown>
const brightness = (colour: string) => Math.max(...[1, 3, 5].map((place) => parseInt(colour.slice(place, place + 2), 16)))

test('a second start passes its link on, shows the window and ends', async () => {
  await start('tavrix://nowhere?token=secret')
  // Every user of the machine may read it.
  expect(readFileSync(`/proc/${application.process.pid}/cmdline`, 'utf8')).not.toContain('secret')
  const home = await waitFor('Home', async () => (await screen.findWindows('^Tavrix$')).find(({ visible }) => visible))
  await screen.tell('xdotool', 'windowminimize', String(home.id))
  await waitFor('Home to be minimised', async () => !(await screen.describeWindow(home.id)).visible)

  const second = await TestApplication.launch({ screen, userDataDir, args: ['tavrix://auth?token=secret&userId=7'] })
  expect(await second.waitForExit()).toBe(0)
  await waitFor('Home to come back', async () => (await screen.describeWindow(home.id)).visible)
  await waitFor('the link', () => application.debugLog().includes('Link received: tavrix://auth\n'))
  expect(application.debugLog()).not.toContain('secret')
  expect(application.isRunning).toBe(true)
})

test('without a screen it starts one, and offers what is on it for recording', async () => {
  application = await TestApplication.start({ screen, userDataDir, environment: { DISPLAY: undefined, XAUTHORITY: undefined } })
  const home = await application.page('home')
  // Home is light and lies in the corner of a black screen.
  const colours = () => home.evaluate(async () => {
    const [source] = await window.appApi!.getSources({ types: ['screen'] })
    const picture = new Image()
    picture.src = source.thumbnail!
    await picture.decode()
    const canvas = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!
    canvas.drawImage(picture, 0, 0)
    return [0.1, 0.9].map((share) => canvas.getImageData(picture.width * share, picture.height * share, 1, 1).data[0])
  })
  await waitFor('the picture of the screen', async () => {
    const [home, beside] = await colours()
    return home > 200 && beside === 0
  })
  // Somebody at the desktop, who would wait for a window.
  const second = await TestApplication.launch({ screen, userDataDir })
  expect(await second.waitForExit()).toBe(0)
  expect(second.output.trim()).toBe('Tavrix is running already, on a virtual screen; end it there to see it here.')
})

test.each([
  ['the screen has gone', { DISPLAY: ':4711' }, 'Nobody answers on the screen that DISPLAY names, ":4711".'],
  ['its folder cannot be made', { TAVRIX_USER_DATA_DIR: '/dev/null/folder' }, 'Tavrix cannot write to /dev/null/folder. Another folder: TAVRIX_USER_DATA_DIR=... npm start'],
])('says what to do when %s', async (_, environment, sentence) => {
  application = await TestApplication.launch({ screen, userDataDir, environment })
  // No fault of this version: a release does not go back to the one before it.
  expect(await application.waitForExit()).toBe(75)
  expect(application.output).toContain(sentence)
  expect(application.output.trim().split('\n')).toHaveLength(1)
})

test('goes on in peace when the terminal that it was started in shows nothing more, and when that has closed', async () => {
  // This is the terminal, in a folder that has been removed. What has a session of its own outlives it.
  const command = `cd "$(mktemp -d)" && rmdir "$PWD" && setsid --wait "${process.execPath}" "${join(BUILD_ROOT, 'dist-host', 'main.js')}"`
  application = await TestApplication.start({ screen, userDataDir, program: 'script', args: ['--quiet', '--command', command, '/dev/null'] })
  const home = await application.page('home')
  /** The host writes a line about it. */
  const ask = (path: string) => home.evaluate((nowhere) => window.appApi!.getLocalMediaUrl(nowhere), path)
  // As after Ctrl+S there, once it can take no more.
  application.process.kill('SIGSTOP')
  for (let line = 0; line < 20; line += 1) await ask(`/${'x'.repeat(10_000)}`)
  application.process.kill('SIGKILL')
  await application.waitForExit()
  await ask('/nowhere')
  await pause(500)
  await application.endWithWindow(home)
  expect(application.debugLog()).not.toContain('UNCAUGHT EXCEPTION')
})

test('theme and language hold in the first frame of the next window, and after a restart', async () => {
  let home = await start()
  const homeOnScreen = () => waitFor('Home', async () => (await screen.findWindows('^Tavrix$')).some(({ visible }) => visible))
  await homeOnScreen()
  await home.evaluate(() => {
    window.appApi!.setAppSetting('tavrix.theme', 'dark')
    window.appApi!.setAppSetting('tavrix.locale', 'es')
    localStorage.setItem('kept', 'in the page')
  })
  const look = () => ({ theme: document.documentElement.dataset.theme, lang: document.documentElement.lang, kept: localStorage.getItem('kept') })
  const expected = { theme: 'dark', lang: 'es', kept: 'in the page' }

  const watch = await screen.watchPoint(800, 300)
  await home.evaluate(() => window.appApi!.switchToEditor())
  const editor = await application.page('editor')
  await waitFor('the editor', async () => (await screen.findWindows('Tavrix')).some(({ visible, width }) => visible && width > 1500))
  // Home was still light. From the first dark colour on nothing may flash.
  const firstDark = () => watch.colours.findIndex((colour, index) => index > 0 && brightness(colour) < 80)
  await waitFor('the first dark colour', () => firstDark() > 0)
  await pause(500)
  const colours = await watch.stop()
  expect(await editor.evaluate(look)).toEqual(expected)
  expect(colours.slice(firstDark()).filter((colour) => brightness(colour) > 200)).toEqual([])

  await end()
  const restart = await screen.watchPoint(800, 300)
  home = await start()
  await homeOnScreen()
  await pause(500)
  expect(await home.evaluate(look)).toEqual(expected)
  expect((await restart.stop()).filter((colour) => brightness(colour) > 200)).toEqual([])
})

test('a slider that writes 60 times a second stalls nothing while the settings hold 30 MB', async () => {
  const home = await start()
  await home.evaluate(() => {
    for (let picture = 0; picture < 6; picture += 1) window.appApi!.setAppSetting(`wallpaper ${picture}`, 'w'.repeat(5_000_000))
  })
  // A neighbour's work may fall into one of the two; what stalls by itself does so each time.
  await waitFor('writes that take no longer', () => home.evaluate(async () => {
    const typicalMs = async (callHost: (value: number) => void) => {
      const times: number[] = []
      for (let value = 1; value <= 100; value += 1) {
        const startMs = performance.now()
        callHost(value)
        await window.appApi!.getPlatform()
        times.push(performance.now() - startMs)
        await new Promise((next) => setTimeout(next, 1000 / 60))
      }
      return times.sort((a, b) => a - b)[times.length / 2]!
    }
    // What a call takes that changes nothing tells how busy this machine is.
    const readMs = await typicalMs(() => window.appApi!.getAppSetting('slider'))
    return await typicalMs((value) => window.appApi!.setAppSetting('slider', value)) < 4 * readMs
  }))
  // Ended right after the last write, which must not be lost.
  await home.evaluate(() => { window.appApi!.setAppSetting('slider', 'last') })
  await end()
  expect(settingsFile().slider).toBe('last')
  expect(String(settingsFile()['wallpaper 5'])).toHaveLength(5_000_000)
})

test('two windows that write 50 settings at once lose none; a broken file is kept aside', async () => {
  writeFileSync(join(userDataDir, 'app-settings.json'), '{"tavrix.theme": "dark", ')
  const home = await start()
  await home.evaluate(() => window.appApi!.switchToEditor())
  const editor = await application.page('editor')
  const write = (from: string) => {
    for (let index = 0; index < 25; index += 1) window.appApi!.setAppSetting(`${from} ${index}`, { index })
  }
  await Promise.all([home.evaluate(write, 'home'), editor.evaluate(write, 'editor')])
  await end()
  const settings = settingsFile()
  for (const from of ['home', 'editor']) {
    for (let index = 0; index < 25; index += 1) expect(settings[`${from} ${index}`]).toEqual({ index })
  }
  const aside = readdirSync(userDataDir).find((name) => name.startsWith('app-settings.json.broken'))
  expect(readFileSync(join(userDataDir, aside!), 'utf8')).toBe('{"tavrix.theme": "dark", ')
})

test('an idle host uses no processor time', async () => {
  await start()
  await pause(3000)
  const ticks = () => {
    const fields = readFileSync(`/proc/${application.process.pid}/stat`, 'utf8').split(') ')[1].split(' ')
    return Number(fields[11]) + Number(fields[12])
  }
  // What follows a start may take a while on a busy machine; regular work would show in every stretch.
  await waitFor('five seconds without work', async () => {
    const before = ticks()
    await pause(5000)
    // A tick is a hundredth of a second.
    return ticks() - before <= 1
  })
})
