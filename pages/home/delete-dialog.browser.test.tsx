/*
 * Takes the delete dialog through one whole deletion in a browser page, with a small fake host in
 * the window. The button has to wait for the answer about uses, the text has to name the projects,
 * and the click has to end in onDeleted with the path of the recording.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { eventually } from '../../testing/eventually'
import { pageRoot } from '../../testing/page-root'
import '../shell/theme.css'
import { DeleteDialog } from './delete-dialog'

test.each([
  [['Film', 'Offer'], 'Used by the projects Film and Offer.'],
  [['Film'], 'Used by the project Film.'],
  [[], null],
])('the question before a recording is deleted names who uses it: %s', async (names, told) => {
  // Becomes the promise's resolver when the dialog asks for the uses, so the test decides when
  // they are known.
  let answer = (_uses: { success: boolean; names: string[] }) => {}
  const host = { getRecordingUses: () => new Promise((done) => { answer = done }), deleteRecording: vi.fn(async () => ({ success: true })) }
  Object.assign(window, { appApi: host })
  const onDeleted = vi.fn()
  const pending = { kind: 'recording', path: '/r/a.mp4', name: 'Today', size: '3 MB' } as const
  pageRoot().render(<DeleteDialog pending={pending} onDismiss={() => {}} onDeleted={onDeleted} onFailed={() => {}} />)
  const button = page.getByRole('button', { name: 'Delete', exact: true })
  await expect.element(button).toBeDisabled()
  answer({ success: true, names })
  await expect.element(button).toBeEnabled()
  if (told) await expect.element(page.getByRole('dialog')).toHaveTextContent(told)
  else await expect.element(page.getByRole('dialog')).not.toHaveTextContent('Used by')
  await button.click()
  await eventually(() => expect(onDeleted).toHaveBeenCalledWith('/r/a.mp4'))
})
