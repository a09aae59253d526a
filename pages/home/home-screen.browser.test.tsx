import { Toaster } from 'sonner'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { pageRoot } from '../../testing/page-root'
import '../shell/theme.css'
import { HomeScreen } from './home-screen'

test('what is pressed while a recording opens is not meant for Home, which goes on when it fails', async () => {
  let fail = (_reason: Error) => {}
  const recording = { path: '/r/Offer.mp4', name: 'Offer.mp4', sizeBytes: 1, mtimeMs: 0 }
  const host = {
    listProjectFiles: async () => ({ success: true, entries: [] }),
    listRecordings: async () => ({ success: true, entries: [recording] }),
    setCurrentVideoPath: async () => ({ success: true }),
    switchToEditor: () => new Promise((_, reject) => { fail = reject }),
  }
  // Home asks for more than this test is about.
  const others = { get: (known: object, name: string) => Reflect.get(known, name) ?? (name.startsWith('on') ? () => () => {} : async () => undefined) }
  Object.assign(window, { appApi: new Proxy(host, others), wrenlow: undefined })
  pageRoot().render(<><HomeScreen /><Toaster /></>)
  const card = page.getByRole('button', { name: 'Edit or trim recording Offer' })
  await card.click()
  await userEvent.keyboard('{Tab}{Enter}{Delete}')
  await expect.poll(() => document.querySelector('[role=dialog]')).toBeNull()

  fail(new Error('The disk is full.'))
  await expect.element(page.getByText('The disk is full.')).toBeVisible()
  await expect.element(card).toHaveFocus()
  await userEvent.keyboard('{Delete}')
  await expect.element(page.getByRole('dialog')).toHaveTextContent('Delete this recording?')
})
