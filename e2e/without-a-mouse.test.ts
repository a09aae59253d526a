// The whole road by keys alone, as somebody walks it who has no pointer.

import { rm } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, test } from 'vitest'
import { makeUserDataDir, TestApplication } from './support/application'
import { ClockWindow } from './support/clock-window'
import { windowWithKeyboard } from './support/file-dialog'
import { button, recordButton } from './support/recording-bar'
import { pause, TestScreen, waitFor } from './support/screen'

/**
 * The clock is the window that gets filmed and that owns the keyboard before the application
 * comes.
 */
let screen: TestScreen
let userDataDir: string
let clock: ClockWindow
let application: TestApplication

// The clock must have the keyboard before the application starts, as the take later has to give it
// back to that very window.
beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 720 })
  userDataDir = makeUserDataDir()
  clock = await ClockWindow.open(screen, { title: 'Clock', x: 40, y: 40, width: 640, height: 400 })
  await waitFor('its keyboard', async () => (await windowWithKeyboard(screen)) === 'Clock')
  application = await TestApplication.start({ screen, userDataDir })
})
// The application goes before the windows and the screen it uses, and its folder last. What was
// never opened is passed over.
afterAll(async () => {
  await application?.stop()
  clock?.close()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/** Keys are lost until the page has heard that its window has the keyboard. */
async function hearsKeys(page: Page): Promise<void> {
  await page.evaluate(() => {
    // A mark left by an earlier call would pass for a key that was heard just now.
    delete document.body.dataset.heard
    // Listens in the capture phase, ahead of handlers further down that might stop the event, and
    // once, so that no listener stays behind.
    window.addEventListener('keydown', () => { document.body.dataset.heard = '' }, { capture: true, once: true })
  })
  await waitFor('the keyboard in the page', async () => {
    // Shift alone types nothing and presses no button, so it can be sent until one arrives. A
    // count of 0 makes waitFor go on.
    await screen.press('Shift_L')
    return page.locator('body[data-heard]').count()
  })
}

async function pressByKey(page: Page, walk: string, name: string): Promise<void> {
  // Walks with the given key until the named control has the keyboard; only then does Return reach
  // it.
  await application.focusByKey(page, walk, name)
  await screen.press('Return')
}

/** What is typed during the take belongs to the filmed window. */
async function recordTake(): Promise<Page> {
  const home = await application.page('home')
  await hearsKeys(home)
  await pressByKey(home, 'Tab', 'New Recording')
  const bar = await application.shownBar()
  await bar.waitForSelector(recordButton)
  await hearsKeys(bar)
  // The label carries more than its beginning, so the whole of it is read from the page before
  // walking there.
  await pressByKey(bar, 'Tab', (await bar.locator('[aria-label^="Countdown delay"]').getAttribute('aria-label'))!)
  await bar.getByText('No delay').waitFor()
  await pressByKey(bar, 'Tab', 'No delay')
  // Recording starts only after the menu has closed, else the walk to "Record" could still run
  // through its entries.
  await bar.getByText('No delay').waitFor({ state: 'detached' })
  // By then a closed menu has told the host that it needs the keyboard no more.
  await pause(600)
  await pressByKey(bar, 'Tab', 'Record')
  await bar.waitForSelector(button('Stop'))
  // Recording must hand the keyboard back to the filmed window, without anybody clicking on it.
  await waitFor('the keyboard where it was', async () => (await windowWithKeyboard(screen)) === 'Clock')
  // Makes the take long enough for the cut at its first second.
  await pause(4000)

  // A second start hands the bar its buttons back.
  await (await TestApplication.launch({ screen, userDataDir })).waitForExit()
  // The keyboard was with the clock during the take, so the bar has to be heard from anew before
  // "Stop" is walked to.
  await hearsKeys(bar)
  await pressByKey(bar, 'Tab', 'Stop')
  return application.shownEditor()
}

async function cutOutPiece(page: Page): Promise<void> {
  const clips = () => page.locator('[data-item-kind=clip]').count()
  const playhead = page.getByRole('slider', { name: 'Playhead' })
  // F6 leads to a control in the timeline's part of the page, and Tab goes on from there to the
  // playhead.
  await application.focusByKey(page, 'F6', 'Add background music')
  await application.focusByKey(page, 'Tab', 'Playhead')
  await application.pressHeard(page, 'shift+Right')
  // The cut falls where the playhead stands, so "c" has to wait until it has arrived. At the very
  // start there would be nothing to cut off.
  await waitFor('the first second', async () => (await playhead.getAttribute('aria-valuetext'))!.startsWith('1.0s'))
  await screen.press('c')
  await waitFor('two clips', async () => (await clips()) === 2)
  // Labels are noted in the order of the page, while both clips exist, since the keyboard walk
  // finds its goal by name.
  const [first, second] = await page.locator('[data-item-kind=clip]').evaluateAll((blocks) => blocks.map((block) => block.getAttribute('aria-label')!))
  await pressByKey(page, 'Tab', second!)
  await page.locator('[data-item-kind=clip][data-selected=true]').waitFor()
  // What has the ring goes, and not what was selected before.
  await application.focusByKey(page, 'shift+Tab', first!)
  // At this point the second clip is selected and the first has the keyboard, which sets the two
  // apart.
  await screen.press('Delete')
  await waitFor('one clip', async () => (await clips()) === 1)
  // The clip that had the keyboard is gone. The keyboard must land on the playhead and not get
  // lost, or the next key would have no place to start from.
  await waitFor('the playhead with the keyboard', () => playhead.evaluate((slider) => slider === document.activeElement))
}

async function writeAndMoveText(page: Page): Promise<void> {
  await screen.press('a')
  // Typing before the text field has the keyboard would set off shortcuts, as "a" itself just did.
  await page.locator('[data-note-text]:focus').waitFor()
  await screen.type('By key')
  // Escape leaves the writing, and Tab then puts the keyboard on the text's box, which the arrows
  // move.
  await screen.press('Escape', 'Tab')
  // Looked up anew at each use, so it stands for whichever text has the keyboard at that moment.
  const text = page.locator('[data-annotation]:focus')
  await text.waitFor()
  const left = () => text.evaluate((box) => box.getBoundingClientRect().left)
  const before = await left()
  await screen.press('Right', 'Right')
  // Only the direction is checked, as the length of a step depends on the size of the preview.
  await waitFor('the moved text', async () => (await left()) > before)
}

async function exportAndCancel(page: Page): Promise<void> {
  await application.focusByKey(page, 'F6', 'Back to Home')
  await pressByKey(page, 'Tab', 'Export')
  await page.getByRole('button', { name: 'Export Video' }).waitFor()
  // Only walks there. The press is kept for the next line, where it goes out together with the
  // keys that cancel.
  await application.focusByKey(page, 'Tab', 'Export Video')
  // In one go, as a short film may soon be finished: the button that was pressed has gone, and Tab leads on from its place.
  await screen.press('Return', 'Tab', 'Tab', 'Return')
  await page.getByText('Export canceled').waitFor()
  // Without "exact" the name would also fit "Export Video".
  const export_ = page.getByRole('button', { name: 'Export', exact: true })
  await waitFor('the keyboard on "Export"', () => export_.evaluate((button) => button === document.activeElement))
}

// Each step takes up the keyboard where the one before left it, so their order cannot be changed.
test('a take is begun and stopped, a piece cut out, a text written and moved, and a film exported and cancelled, by keys alone', async () => {
  const editor = await recordTake()
  // The editor is a new window, and the first keys of the cut would be lost without this.
  await hearsKeys(editor)
  await cutOutPiece(editor)
  await writeAndMoveText(editor)
  await exportAndCancel(editor)
})
