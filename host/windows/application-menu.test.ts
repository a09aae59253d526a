/*
 * Builds the application menu on a hand-made desktop that keeps the menus it is given, then runs
 * entries by their label and checks what they call. One test covers the order of the menus, the
 * two actions, a command that must reach the editor while Home has the focus, and a system that
 * takes no menu.
 */
import '../../testing/own-user-data'
import { expect, test, vi } from 'vitest'
import type { ApplicationMenu, Desktop, DesktopWindow } from '../../desktop/desktop'
import { eventually } from '../../testing/eventually'
import { buildApplicationMenu } from './application-menu'
import { useDesktop } from '../running-desktop'
import { keepWindow } from './window-registry'

const window = (name: string) => ({
  name, isGone: () => false, isMinimized: () => false, isVisible: () => true, on: () => () => {}, raise: vi.fn(), focus: vi.fn(), send: vi.fn(),
}) as unknown as DesktopWindow

test('the menu of the whole application leads to the editor, to updates and to a report; other systems have none', async () => {
  let menus: ApplicationMenu[] = []
  let focused: DesktopWindow | null = null
  // `focused` is read at each call, so assigning it later moves the focus without building the
  // menu again.
  const desktop = { focusedWindow: () => focused, windows: () => [], system: { setApplicationMenu: (given: ApplicationMenu[]) => { menus = given } } }
  useDesktop(desktop as unknown as Desktop)
  const actions = { checkForUpdates: vi.fn(), openReportSheet: vi.fn() }
  buildApplicationMenu(actions)
  expect(menus.map(({ label }) => label)).toEqual(['Tavrix', 'File', 'Edit', 'View', 'Window', 'Help'])
  const choose = (label: string) => {
    // Entries without a label are passed over; the first match across the menus is run.
    const entry = menus.flatMap(({ entries }) => entries).find((one) => typeof one === 'object' && 'label' in one && one.label === label)
    ;(entry as { run(): void }).run()
  }
  choose('Check for Updates…')
  choose('Report Bug…')
  expect(actions.checkForUpdates).toHaveBeenCalledOnce()
  expect(actions.openReportSheet).toHaveBeenCalledOnce()

  const [home, editor] = [window('home'), window('editor')]
  keepWindow('home', home)
  keepWindow('editor', editor)
  focused = home
  choose('Save Project…')
  // The message may go out after the entry's run() has returned, so the test waits for it.
  await eventually(() => expect(editor.send).toHaveBeenCalledWith('menu-save-project'))
  expect(editor.focus).toHaveBeenCalled()
  expect(home.send).not.toHaveBeenCalled()

  // Without setApplicationMenu the call must simply not throw.
  useDesktop({ ...desktop, system: {} } as unknown as Desktop)
  buildApplicationMenu(actions)
})
