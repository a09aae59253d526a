// Extensions under a real pointer: installed from a folder, drawn, renewed, switched and removed.

import { copyFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeUserDataDir, TestApplication } from './support/application'
import { pickPath } from './support/file-dialog'
import { lookOutFor } from './support/passing-words'
import { makeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'

/**
 * The second test goes on with what the first one leaves: version 2 installed and green, its
 * background chosen and the page in the editor.
 */
let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
  // The project names the extension's cursor before the extension exists. Its picture therefore
  // appears as soon as it is installed, without being chosen by hand.
  const { project, video } = await makeProject(userDataDir, 2, { showCursor: true, cursorStyle: 'painter/dot', cursorSize: 8 })
  // The cursor rests in the lower right.
  const samples = [0, 1900].map((timeMs) => ({ timeMs, cx: 0.7, cy: 0.7, cursorType: 'arrow', interactionType: 'move' }))
  // The samples are read from a file beside the video, so they have to be there before the project
  // is opened.
  writeFileSync(`${video}.cursor.json`, JSON.stringify({ version: 2, samples }))
  application = await TestApplication.start({ screen, userDataDir })
  page = await application.openProject(project)
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

const click = (selector: string) => application.click(page, selector)
/** The rail's entries move as extensions come and go, perhaps under the pointer. */
const openSection = (id: string) => waitFor(`the section ${id}`, async () => {
  const entry = `[data-testid="rail-section-${id}"]`
  // The click is repeated every 500 ms until the entry is marked as pressed, so one that misses a
  // moving entry does no harm. A count of 0 means to try again.
  await click(entry)
  return page.locator(`${entry}[aria-pressed=true]`).count()
}, { everyMs: 500 })

/** A folder with an extension that paints the left half of the picture and brings a background, a frame and settings. */
function writeExtension(version: string, colour: string, main = 'main.js'): string {
  // Each version gets its own source folder, and using a version twice fails at mkdirSync. The id
  // in the manifest stays the same, which makes the next install a renewal and not a second
  // extension.
  const folder = join(userDataDir, `painter ${version}`)
  mkdirSync(folder)
  writeFileSync(join(folder, 'tavrix-extension.json'), JSON.stringify({
    id: 'painter', name: 'Painter', version, author: 'Ada', main, icon: 'Palette', description: 'Paints half of the picture.',
    permissions: ['render', 'ui', 'assets', 'audio'],
  }))
  writeFileSync(join(folder, 'paper.svg'), `<svg xmlns="http://www.w3.org/2000/svg" width="320" height="180"><rect width="320" height="180" fill="${colour}"/></svg>`)
  copyFileSync(join(userDataDir, 'recordings', 'film.mp4'), join(folder, 'ping.mp4'))
  // In two files: the second is loaded anew, too.
  writeFileSync(join(folder, 'colour.js'), `export const colour = '${colour}'`)
  // The hook fills the picture from 25 to 50 percent of its width and from 25 to 75 percent of its
  // height. The places where the tests look for the cursor and the background lie outside, so each
  // colour found there has its own source.
  writeFileSync(join(folder, 'main.js'), `
    import { colour } from './colour.js'
    export function activate(api) {
      api.registerRenderHook('final', ({ ctx, width, height }) => {
        if (api.getSetting('isOff')) return
        ctx.fillStyle = colour
        ctx.fillRect(width * 0.25, height * 0.25, width * 0.25, height * 0.5)
      })
      api.playSound('ping.mp4')
      api.registerWallpaper({ id: 'paper', label: 'Painted paper', file: 'paper.svg' })
      api.registerFrame({ id: 'edge', label: 'Edge', file: 'paper.svg', screenInsets: { top: 0.1, right: 0.1, bottom: 0.1, left: 0.1 } })
      api.registerCursorStyle({ id: 'dot', label: 'Painted dot', defaultImage: 'paper.svg' })
      api.registerSettingsPanel({ id: 'look', label: 'Painter', icon: 'Palette', fields: [
        { id: 'isOff', type: 'toggle', label: 'Paint nothing', defaultValue: false },
        { id: 'size', type: 'slider', label: 'Size', defaultValue: 0.5 },
        { id: 'kind', type: 'select', label: 'Kind', defaultValue: 'a', options: [{ value: 'a', label: 'Plain' }, { value: 'b', label: 'Rich' }] },
        { id: 'colour', type: 'color', label: 'Colour', defaultValue: '#ff8800' },
        { id: 'words', type: 'text', label: 'Words', defaultValue: 'Hello' },
      ] })
      api.registerSettingsPanel({ id: 'nested', label: 'Painter on the frame', parentSection: 'frame', fields: [
        { id: 'isOff', type: 'toggle', label: 'Paint nothing', defaultValue: false },
      ] })
    }
  `)
  return folder
}

async function install(folder: string): Promise<void> {
  await click('button:text-is("Add"), button:text-is("Install")')
  await pickPath(application, page, screen, 'Select Extension Folder', folder)
}

/** What the screen shows at a place of the preview, as fractions of it. */
async function shownColour(x: number, y: number): Promise<string> {
  // The box gives the size in the page, the middle its place on the screen. In a preview 800 wide,
  // x = 0.3 lies 0.2 * 800 = 160 to the left of the middle.
  const box = (await page.getByTestId('editor-preview-frame').boundingBox())!
  const middle = await application.placeOnScreen(page, '[data-testid=editor-preview-frame]')
  return screen.colourAt(middle.x + (x - 0.5) * box.width, middle.y + (y - 0.5) * box.height)
}
/** Where the extension's picture of the cursor shows, and nothing else of it. */
const cursor = [0.72, 0.72] as const
/**
 * Red, green and blue as numbers: '#ff8800' gives 255, 136 and 0.
 */
const channels = (colour: string) => [1, 3, 5].map((at) => parseInt(colour.slice(at, at + 2), 16))
/** The picture has the colours of a video, which are a little off. */
const isLike = (one: string, other: string) => channels(one).every((value, at) => Math.abs(value - channels(other)[at]!) < 20)
/**
 * The place looked at by default lies within the block that the hook paints. The look is repeated
 * until the colour fits, since drawing follows the install with a delay.
 */
const shows = (what: string, colour: string, x = 0.3, y = 0.5) => waitFor(what, async () => isLike(await shownColour(x, y), colour))

test('a new version of a running extension draws at once, and a useless one leaves it as it was', async () => {
  // The promise is kept and awaited only near the end, as it settles once a sound really plays.
  // The replaced method has to be in place before the install, because the extension plays its
  // sound on activation.
  const heard = page.evaluate(() => new Promise<string>((hear) => {
    const { play } = HTMLMediaElement.prototype
    Audio.prototype.play = function (this: HTMLAudioElement) {
      this.addEventListener('playing', () => hear(this.currentSrc))
      return play.call(this)
    }
  }))
  await openSection('extensions')
  // The watch for the message begins before the install, so one that shows only briefly is not
  // missed. The same order is kept for the refusal and the removal below.
  const installed = await lookOutFor(page, 'Extension installed and enabled')
  await install(writeExtension('1', '#ff0000'))
  await installed()
  await shows('the first version', '#ff0000')
  await shows('its cursor', '#ff0000', ...cursor)
  expect(await heard).toContain('ping.mp4')

  await openSection('scene')
  // The background is chosen once, in version 1. That it turns green later shows that a chosen
  // picture is renewed along with its extension.
  await click('[aria-label="Painted paper"]')
  await shows('its background', '#ff0000', 0.02, 0.02)

  await openSection('extensions')
  await install(writeExtension('2', '#00ff00'))
  await shows('the second version', '#00ff00')
  await shows('its cursor', '#00ff00', ...cursor)
  await shows('its background', '#00ff00', 0.02, 0.02)

  const refused = await lookOutFor(page, 'Entry file not found: gone.js')
  // The manifest names gone.js, which is not among the files written, so the install is refused.
  // The green of version 2 must still be there afterwards, without a blue picture or an empty one.
  await install(writeExtension('3', '#0000ff', 'gone.js'))
  await refused()
  expect(isLike(await shownColour(0.3, 0.5), '#00ff00')).toBe(true)
})

test('its settings stand in the rail, and it goes when it is switched off or removed', async () => {
  await openSection('ext:painter/look')
  // This sets `isOff`, which the hook asks for on every picture, so the paint goes and comes back
  // without a new install.
  await click('role=switch[name="Paint nothing"]')
  await waitFor('nothing painted', async () => !isLike(await shownColour(0.3, 0.5), '#00ff00'))
  await click('role=switch[name="Paint nothing"]')
  await shows('it painted again', '#00ff00')

  await openSection('extensions')
  await click('role=switch[name="Painter"]')
  await waitFor('it gone', async () => !isLike(await shownColour(0.3, 0.5), '#00ff00'))
  await page.getByTestId('rail-section-ext:painter/look').waitFor({ state: 'detached' })
  const stored = () => JSON.parse(readFileSync(join(userDataDir, 'extension-state.json'), 'utf8'))
  // The file may be written later than the switch moves, so it is read until the choice is in it.
  await waitFor('the choice stored', () => stored().painter === 'disabled')
  await click('role=switch[name="Painter"]')
  await shows('it back', '#00ff00')

  // This is the installed copy, not the source folder "painter 2" that it came from. The question
  // has to name it, and it has to be gone in the end.
  const folder = join(userDataDir, 'extensions', 'painter')
  await click('[aria-label="Uninstall Painter"]')
  const question = await waitFor('the question', async () => (await application.openQuestions())[0])
  expect(await question.textContent('body')).toContain(folder)
  // A cancelled question must leave the extension in place; otherwise the button clicked next
  // would no longer be there.
  await application.answerQuestion('Cancel')
  await click('[aria-label="Uninstall Painter"]')
  const uninstalled = await lookOutFor(page, 'Uninstalled Painter')
  await application.answerQuestion('Uninstall')
  await uninstalled()
  await waitFor('nothing painted', async () => !isLike(await shownColour(0.3, 0.5), '#00ff00'))
  expect(existsSync(folder)).toBe(false)
  await waitFor('no cursor of its own', async () => !isLike(await shownColour(...cursor), '#00ff00'))
  // The project still refers to the removed picture, and black shows in its place.
  await shows('that its background is lost', '#000000', 0.02, 0.02)
})
