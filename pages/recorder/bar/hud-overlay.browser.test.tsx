import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { pageRoot } from '../../../testing/page-root'
import { I18nProvider } from '../../shell/i18n'
import { ThemeProvider } from '../../shell/theme'
import '../../shell/theme.css'
import { HudOverlay } from './hud-overlay'

/** Has nothing to say to most questions. */
const host = {
  getPlatform: async () => 'linux',
  getAppVersion: async () => '1.0.0',
  getSources: async () => [],
  getSelectedSource: async () => null,
  getHudOverlayMousePassthroughSupported: async () => ({ success: true, supported: false }),
  chooseRecordingsDirectory: async () => ({ success: false, message: 'Failed to set recordings folder', error: 'Permission denied' }),
}
const others = { get: (known: object, name: string) => Reflect.get(known, name) ?? (name.startsWith('on') ? () => () => {} : async () => ({ success: false })) }

beforeEach(async () => {
  await page.viewport(900, 600)
  Object.assign(window, { appApi: new Proxy(host, others), wrenlow: undefined })
  pageRoot().render(<I18nProvider><ThemeProvider><HudOverlay /></ThemeProvider></I18nProvider>)
})

test('a folder that cannot take recordings is told, as they go on into the other one', async () => {
  await page.getByTitle('More').click()
  await page.getByRole('button', { name: 'Recordings Path' }).click()
  await expect.element(page.getByText('Failed to set recordings folder. Permission denied')).toBeVisible()
})
