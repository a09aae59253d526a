// The desktop's file dialogs, answered by real keys.

import type { Page } from 'playwright-core'
import type { TestApplication } from './application'
import { waitFor, type ScreenWindow, type TestScreen } from './screen'

/** Fails while no window has it. */
export const windowWithKeyboard = async (screen: TestScreen) => (await screen.tell('xdotool', 'getactivewindow', 'getwindowname')).trim()

/** One that is open or will soon be. Keys that are pressed before it has them go to the window behind it. */
export async function shownDialog(screen: TestScreen, title: string): Promise<ScreenWindow> {
  const dialog = await waitFor(title, async () => (await screen.findWindows(title)).find(({ visible }) => visible))
  await screen.tell('xdotool', 'windowactivate', '--sync', String(dialog.id))
  return dialog
}

/** The window behind it has the keyboard again. */
export const dialogCloses = (screen: TestScreen, title: string) =>
  waitFor(`the end of "${title}"`, async () => (await windowWithKeyboard(screen)) !== title)

export async function pickPath(application: TestApplication, page: Page, screen: TestScreen, title: string, path: string): Promise<void> {
  await application.copy(page, path)
  await shownDialog(screen, title)
  // Where a file is opened, the first key opens the field for a path, and those right behind it may be lost.
  if (title.startsWith('Select')) await screen.type('/')
  while (await windowWithKeyboard(screen).catch(() => '') === title) {
    await screen.press('ctrl+a')
    await screen.press('ctrl+v', 'Delete')
    await screen.press('Return')
    await waitFor('the choice', async () => (await windowWithKeyboard(screen)) !== title, { timeoutMs: 3000 }).catch(() => {})
  }
  await dialogCloses(screen, title)
}
