/*
 * Opens message boxes and a tray menu on a test screen and answers them with real keys and clicks.
 * The promise of a box is kept aside while the test waits for its window, acts on it, and then
 * compares the number of the button that comes back. The cases share one application and find
 * boxes by their title, so a box has to be gone before the next one with that title is looked for.
 */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestScreen, pause, waitFor, type ScreenWindow } from './support/screen'
import { startTestDesktop, type TestDesktop } from './support/test-desktop'

let screen: TestScreen
let application: TestDesktop
beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  application = await startTestDesktop(screen)
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
})

const question = {
  title: 'Unsaved Changes',
  kind: 'warning' as const,
  message: 'You have unsaved changes.',
  detail: 'Do you want to save your project before closing?',
  buttons: ['Save & Close', 'Discard & Close', 'Cancel'],
  cancelButton: 2,
}

/**
 * Without a focused window xdotool may fail. The 0 then matches no window, and a caller that waits
 * simply asks again.
 */
const isFocused = async ({ id }: ScreenWindow) => Number(await screen.tell('xdotool', 'getwindowfocus').catch(() => '0')) === id

/**
 * Waits in three stages, for a visible window, for the keyboard and for a drawn page, since a key
 * pressed earlier could be lost. The title becomes part of a regular expression, so it must not
 * hold characters with a meaning there.
 */
async function boxOpens(title: string): Promise<ScreenWindow> {
  const box = await waitFor('the box', async () => (await screen.findWindows(`^${title}$`)).find(({ visible }) => visible))
  await waitFor('its focus', () => isFocused(box))
  const shown = await screen.describeWindow(box.id)
  // The page takes keys from its first picture on: until then there is a single colour.
  await waitFor('its picture', async () => {
    // Four level lines, at 20, 40, 60 and 80 percent of the height. A bare background gives one
    // colour on each; more than two on one line means that text or buttons are drawn.
    const lines = await Promise.all([0.2, 0.4, 0.6, 0.8].map((share) => screen.coloursAlong({ ...shown, y: shown.y + share * shown.height })))
    return lines.some((colours) => new Set(colours).size > 2)
  })
  return shown
}

// The first button has the focus at the start, so Return and space give 0. It stands at the right
// end: Left goes to button 1 beside it, and Tab goes round to button 2. Escape gives the
// cancelButton, which is 2 as well.
test.each([
  ['Return', 0],
  ['space', 0],
  ['Escape', 2],
  ['Left Return', 1],
  ['Tab Return', 2],
])('%s answers button %i', async (keys, expected) => {
  // Not awaited here, as it settles with the answer, which the keys below have yet to give.
  const answer = application.desktop.dialogs.message(question)
  await boxOpens(question.title)
  for (const key of keys.split(' ')) await screen.press(key)
  expect(await answer).toBe(expected)
  // The next case opens a box with the same title and could otherwise take this one for its own.
  await waitFor('the end of the box', async () => (await screen.findWindows(`^${question.title}$`)).length === 0)
})

test('stands in the middle of its parent, which takes no clicks and keys meanwhile, and counts as no window', async () => {
  const parent = await application.open({ title: 'Parent', bounds: { x: 200, y: 100, width: 800, height: 600 } })
  parent.show()
  await application.run(parent, 'window.clicks = 0; addEventListener("pointerdown", () => window.clicks++)')
  // The parent begins at 200, 100 and measures 800 by 600, so its middle is 200 + 400 and 100 +
  // 300.
  const middle = { x: 600, y: 400 }
  // The point 250, 300 lies near the left edge of the parent, beside the box that comes later. Its
  // colour tells that the page is drawn and can count a click.
  await waitFor('the parent', async () => parent.isFocused() && await screen.colourAt(250, 300) === '#204060')
  await screen.click(250, 300)
  await waitFor('a click in the parent', async () => await application.run(parent, 'window.clicks') === 1)

  const answer = application.desktop.dialogs.message({ ...question, parent })
  const box = await boxOpens(question.title)
  expect(Math.abs(box.x + box.width / 2 - middle.x)).toBeLessThan(30)
  expect(Math.abs(box.y + box.height / 2 - middle.y)).toBeLessThan(30)
  // The box is open at this moment, and still the list holds the parent alone.
  expect(application.desktop.windows()).toEqual([parent])
  await screen.click(250, 300)
  // There is no event to wait for when a click should not arrive, so a wrongly passed one gets a
  // moment to be counted.
  await pause(200)
  expect(await application.run(parent, 'window.clicks')).toBe(1)

  // Its cross is a dismissal.
  await screen.closeWindow(box.id)
  expect(await answer).toBe(2)
  // The engine has been told by now to let clicks through again.
  await parent.whenResponsive()
  await screen.click(250, 300)
  await waitFor('a click in the parent', async () => await application.run(parent, 'window.clicks') === 2)
  parent.destroy()
})

test('stands before a window that comes only after it, and takes the real pointer and keys there', async () => {
  const parent = await application.open({ title: 'Late', bounds: { x: 200, y: 100, width: 800, height: 600 } })
  const answer = application.desktop.dialogs.message({ ...question, parent })
  const box = await boxOpens(question.title)
  parent.show()
  await waitFor('the window', async () => (await screen.findWindows('^Late$')).some(({ visible }) => visible))
  // The new window may take the keyboard a little after it appears. Asked at once, the box could
  // still have it and the check would prove nothing.
  await pause(300)
  await waitFor('the box to have the keyboard', () => isFocused(box))
  // The first button is in the lower right corner, which is why this click answers 0.
  await screen.click(box.x + box.width - 60, box.y + box.height - 36)
  expect(await answer).toBe(0)
  parent.destroy()
})

test('is as large as its text, whatever letters it has', async () => {
  const heights: number[] = []
  for (const letter of ['i', 'W']) {
    // Nine letters and a space, 40 times, are 400 characters for either letter. Only the width of
    // the letters differs, so a height reckoned from the number of characters would be the same
    // twice.
    const detail = `${letter.repeat(9)} `.repeat(40)
    // The message looks like markup and has to be shown as plain text; a closing script tag would
    // otherwise cut into the page.
    const answer = application.desktop.dialogs.message({ title: 'Long', message: '<b>"x" & y</b></script>', detail, buttons: ['OK', 'Cancel'] })
    const box = await boxOpens('Long')
    heights.push(box.height)
    // Text that did not fit would scroll, and a scroller comes first in the way of the keyboard.
    await screen.press('Tab', 'Return')
    expect(await answer).toBe(1)
  }
  expect(heights[1]).toBeGreaterThan(heights[0] + 100)
})

test('the menu of an icon in a corner opens on the screen, takes keys, and goes when something else is clicked', async () => {
  // A panel of 32 pixels in the bottom right corner leaves a menu no room below or to the right of
  // the icon.
  const panel = spawn('trayer', ['--edge', 'bottom', '--align', 'right', '--widthtype', 'request', '--height', '32'], { env: screen.environment, stdio: 'ignore' })
  try {
    const chosen: string[] = []
    const tray = await application.desktop.system.createTray(join(import.meta.dirname, '..', 'public', 'app-icons', 'tavrix-32.png'))
    tray.setTooltip('Corner')
    tray.setMenu([{ label: 'Show Controls', run: () => chosen.push('show') }, 'separator', { label: 'Stop Recording', run: () => chosen.push('stop') }])
    const openMenu = async () => {
      // The panel may still move the icon when it is first seen; a click then goes beside it.
      await waitFor('the menu', async () => {
        const icon = await waitFor('the icon', async () => (await screen.findWindows('^Corner$')).find(({ visible, width }) => visible && width >= 24))
        // The place of the icon is read right before this, and button 3 is the right one. Twelve
        // pixels in is the middle of the smallest icon let through above.
        await screen.tell('xdotool', 'mousemove', String(icon.x + 12), String(icon.y + 12), 'click', '3')
        return waitFor('the click', () => application.desktop.boxes().length > 0, { timeoutMs: 3000 })
      })
      return boxOpens('Tavrix')
    }

    const menu = await openMenu()
    expect(menu.x + menu.width).toBeLessThanOrEqual(1280)
    expect(menu.y + menu.height).toBeLessThanOrEqual(800)
    // The first Down reaches the first entry and the second passes over the separator to 'Stop
    // Recording'.
    await screen.press('Down', 'Down', 'Return')
    await waitFor('the choice', () => chosen.length === 1)
    expect(chosen).toEqual(['stop'])

    const parent = await application.open({ bounds: { x: 100, y: 100, width: 400, height: 300 } })
    parent.show()
    await waitFor('a window', () => parent.isFocused())
    await openMenu()
    // This point is inside the new window, which covers 100 to 500 across and 100 to 400 down. The
    // menu has to go without running an entry, so the one earlier choice stays the only one.
    await screen.click(300, 300)
    await waitFor('no menu', async () => (await screen.findWindows('^Tavrix$')).length === 0)
    expect(chosen).toHaveLength(1)
  } finally {
    panel.kill()
  }
})
