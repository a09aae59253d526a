/*
 * Drives the shortcuts list and the dialog that changes them together in a real browser, against a
 * stubbed `appApi`.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { pageRoot } from '../../testing/page-root'
import { I18nProvider } from '../shell/i18n'
import { ShortcutsConfigDialog } from '../shell/shortcuts-dialog'
import { ShortcutsProvider } from '../shell/shortcuts-provider'
import '../shell/theme.css'
import { TipProvider } from '../shell/ui/tip'
import { KeyboardShortcutsDialog } from './keyboard-shortcuts-dialog'

test('the keys at a glance are those in force, also once they have been changed in front of them', async () => {
  // Set before rendering, so the provider finds it. Linux makes the modifier read Ctrl, and
  // `playPause` is the one saved key.
  Object.assign(window, { appApi: { getPlatform: async () => 'linux', getShortcuts: async () => ({ playPause: { key: 'k' } }), saveShortcuts: async () => ({ success: true }) } })
  pageRoot().render(
    <I18nProvider>
      <ShortcutsProvider>
        <TipProvider>
          <KeyboardShortcutsDialog triggerLabel="Keys" />
        </TipProvider>
        <ShortcutsConfigDialog />
      </ShortcutsProvider>
    </I18nProvider>,
  )
  // Found by its `aria-label`, not by the visible text "Keys".
  await page.getByRole('button', { name: 'Shortcuts' }).click()
  const rows = page.getByRole('dialog', { name: 'Keyboard Shortcuts' })
  // Name and key are neighbouring elements, so their texts join without a space.
  await expect.element(rows).toHaveTextContent(/Delete SelectedCtrl \+ D.*Play \/ PauseK.*Zoom TimelineCtrl \+ Scroll/)

  await page.getByRole('button', { name: 'Customize' }).click()
  await page.getByRole('button', { name: /^Add Zoom/ }).click()
  await userEvent.keyboard('x')
  await page.getByRole('button', { name: 'Save' }).click()
  // The list was never reopened, so it must follow the save by itself.
  await expect.element(rows).toHaveTextContent('Add ZoomX')
})
