/*
 * Works the shortcuts dialog in a browser page by clicks and key presses, with a fake host in
 * window.appApi. Two states are told apart throughout: the dialog's buttons show the bindings
 * being edited, while the label of OpenButton shows the one in force. The first test goes from
 * stored bindings through conflicts to a successful save, the second through a save that the host
 * refuses.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { pageRoot } from '../../testing/page-root'
import { CutPartHint } from './cut-hint'
import { I18nProvider } from './i18n'
import { ThemeProvider } from './theme'
import './theme.css'
import { ShortcutsConfigDialog } from './shortcuts-dialog'
import { ShortcutsProvider, useShortcuts } from './shortcuts-provider'
import { Toaster } from './ui/toaster'

/**
 * Shared by both tests and reset after each. Since show() sets it to succeed, a test that wants a
 * failure has to say so after show().
 */
const saveShortcuts = vi.fn()

function OpenButton() {
  const { openConfig, shortcuts } = useShortcuts()
  // Changes only when the provider takes over new shortcuts, not while the dialog edits its own
  // copy.
  return <button onClick={openConfig}>Open, add zoom is {shortcuts.addZoom.key}</button>
}

async function show(stored: unknown) {
  saveShortcuts.mockResolvedValue({ success: true })
  Object.assign(window, { appApi: { getPlatform: async () => 'linux', getShortcuts: async () => stored, saveShortcuts } })
  pageRoot().render(
    <ThemeProvider>
      <I18nProvider>
        <ShortcutsProvider>
          <OpenButton />
          <CutPartHint hasCut={false} />
          <ShortcutsConfigDialog />
        </ShortcutsProvider>
        <Toaster />
      </I18nProvider>
    </ThemeProvider>,
  )
  await page.getByRole('button', { name: /Open/ }).click()
}

/**
 * The text becomes part of a regular expression, so a plus sign in it must be escaped. It is bound
 * to the start of the name only: "Add Zoom" finds the button whatever its binding is.
 */
const bindingButton = (action: string) => page.getByRole('button', { name: new RegExp(`^${action}`) })

/**
 * The click starts the capture, so the keys that follow go to the binding and not to the dialog.
 */
async function rebind(action: string, keys: string) {
  await bindingButton(action).click()
  await userEvent.keyboard(keys)
}

beforeEach(() => localStorage.clear())
afterEach(() => saveShortcuts.mockReset())

test('an action takes a new key, swaps one that is in use, and is refused a reserved one', async () => {
  // The key 7 is not text, so Mute / Unmute Clip is expected at M in spite of it, while the K for
  // Play / Pause is taken over.
  await show({ playPause: { key: 'k' }, muteClip: { key: 7 }, other: { key: 'x' } })
  await expect.element(bindingButton('Play / Pause: K')).toBeVisible()
  await expect.element(bindingButton('Mute / Unmute Clip: M')).toBeVisible()

  // Control and Shift go down before the X and must not end the capture by themselves.
  await rebind('Add Zoom', '{Control>}{Shift>}x{/Shift}{/Control}')
  await expect.element(bindingButton('Add Zoom: Ctrl \\+ Shift \\+ X')).toBeVisible()

  // C belongs to Split Clip. The swap hands that action what Add Zoom had until then, Ctrl + Shift
  // + X.
  await rebind('Add Zoom', 'c')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Already used by Split Clip')
  await page.getByRole('button', { name: 'Swap' }).click()
  await expect.element(bindingButton('Split Clip: Ctrl \\+ Shift \\+ X')).toBeVisible()

  // Tab is refused without an offer to swap, as it belongs to a fixed shortcut.
  await rebind('Add Zoom', '{Tab}')
  await expect.element(page.getByText(/reserved for "Cycle Annotations Forward"/)).toBeVisible()
  // Escape ends the capture alone: the dialog stays open, and Add Zoom keeps the C from the swap.
  await rebind('Add Zoom', '{Escape}')
  await expect.element(bindingButton('Add Zoom: C')).toBeVisible()

  // The notice is gone after three seconds, and the hand may be slow to tell of its click.
  await Promise.all([expect.element(page.getByText('Keyboard shortcuts saved')).toBeVisible(), page.getByRole('button', { name: 'Save' }).click()])
  // Keys are stored in lower case with the modifiers as flags, though the buttons show them as
  // capitals.
  expect(saveShortcuts).toHaveBeenCalledWith(expect.objectContaining({ addZoom: { key: 'c' }, splitClip: { key: 'x', ctrl: true, shift: true } }))
  await expect.element(page.getByText('add zoom is c')).toBeInTheDocument()
})

test('when the host cannot store them, the dialog says so and keeps the changes', async () => {
  // With nothing stored, Add Zoom starts at its default, Z.
  await show(null)
  saveShortcuts.mockResolvedValue({ success: false, error: 'disk full' })
  await rebind('Add Zoom', 'x')
  await page.getByRole('button', { name: 'Save' }).click()
  await expect.element(page.getByText(/could not be saved/)).toBeVisible()
  await expect.element(bindingButton('Add Zoom: X')).toBeVisible()
  // The refused save has left Z in force, although the dialog still shows X.
  await expect.element(page.getByText('add zoom is z')).toBeInTheDocument()
})
