/*
 * Runs all of Home in a browser page over a fake host, and drives it by pointer, keyboard and
 * window events. Each test gives showHome only the host functions it is about. What they check is
 * where the keyboard stands after an action, and whether the page notices what has changed on
 * disk.
 */
import { Toaster } from 'sonner'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { pageRoot } from '../../testing/page-root'
import '../shell/theme.css'
import { HomeScreen } from './home-screen'

/** Home asks for more than each test is about. */
function showHome(host: object): void {
  // A name that the host lacks gets a harmless default: those that begin with "on" become
  // subscriptions that return an unsubscribe function, the others resolve to undefined.
  const others = { get: (known: object, name: string) => Reflect.get(known, name) ?? (name.startsWith('on') ? () => () => {} : async () => undefined) }
  Object.assign(window, { appApi: new Proxy(host, others), wrenlow: undefined })
  pageRoot().render(<><HomeScreen /><Toaster /></>)
}

const recording = { path: '/r/Offer.mp4', name: 'Offer.mp4', sizeBytes: 1, mtimeMs: 0 }

test('what is pressed while a recording opens is not meant for Home, which goes on when it fails', async () => {
  // Set to the promise's reject once the editor is asked for, so opening hangs until the test lets
  // it fail.
  let fail = (_reason: Error) => {}
  showHome({
    listProjectFiles: async () => ({ success: true, entries: [] }),
    listRecordings: async () => ({ success: true, entries: [recording] }),
    setCurrentVideoPath: async () => ({ success: true }),
    switchToEditor: () => new Promise((_, reject) => { fail = reject }),
  })
  const card = page.getByRole('button', { name: 'Edit or trim recording Offer' })
  await card.click()
  // If Home were still listening, these keys would move on, press something and ask for a
  // deletion.
  await userEvent.keyboard('{Tab}{Enter}{Delete}')
  await expect.poll(() => document.querySelector('[role=dialog]')).toBeNull()

  fail(new Error('The disk is full.'))
  await expect.element(page.getByText('The disk is full.')).toBeVisible()
  // The focus has to be back on the card, or the Delete below would reach nothing.
  await expect.element(card).toHaveFocus()
  await userEvent.keyboard('{Delete}')
  await expect.element(page.getByRole('dialog')).toHaveTextContent('Delete this recording?')
})

test('a project that has been saved anew shows its new picture', async () => {
  const project = { path: '/p/Offer.tavrix', name: 'Offer', updatedAt: 1, thumbnailPath: '/p/Offer.png', isCurrent: false, isInProjectsDirectory: true }
  // A copy for each call, so that the change of updatedAt below does not reach into the entry the
  // page already holds.
  showHome({ listProjectFiles: async () => ({ success: true, entries: [{ ...project }] }) })
  const picture = () => document.querySelector<HTMLImageElement>('[aria-label="Open project Offer"] img')?.src
  await expect.poll(picture).toContain('Offer.png')
  const before = picture()
  project.updatedAt = 2
  // Coming back to the window makes Home read its lists again. The picture's path is the same as
  // before, so only updatedAt can change its address.
  window.dispatchEvent(new Event('focus'))
  await expect.poll(picture).not.toBe(before)
})

test('whoever deletes by the keyboard goes on with the next recording', async () => {
  const recordings = ['One', 'Two', 'Three'].map((name) => ({ ...recording, path: `/r/${name}.mp4`, name: `${name}.mp4` }))
  showHome({ listRecordings: async () => ({ success: true, entries: recordings }), deleteRecording: async () => ({ success: true }) })
  const card = (name: string) => page.getByRole('button', { name: `Edit or trim recording ${name}` })
  await expect.element(card('Two')).toBeInTheDocument()
  card('Two').element().focus()
  // Deleting Two moves on to Three. Three is then the last card, so deleting it falls back to the
  // one before, One.
  for (const next of ['Three', 'One']) {
    await userEvent.keyboard('{Delete}')
    await expect.element(page.getByRole('button', { name: 'Delete', exact: true })).toBeEnabled()
    // One Tab reaches the delete button, but only when it is enabled, hence the wait above.
    await userEvent.keyboard('{Tab}{Enter}')
    await expect.element(card(next)).toHaveFocus()
  }
})
