/*
 * Drives the mounted widget in a real browser by clicks, keys, paste and drop, and checks what the
 * user sees and what the host's callbacks receive. The mocks are shared, so each test starts from
 * a reset in which sending succeeds, and overrides only the answers it needs. To act while a
 * report is under way, a test keeps the promise's resolver and calls it later.
 */
import { Dialog } from 'radix-ui'
import type { Root } from 'react-dom/client'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { eventually } from '../../testing/eventually'
import { pageRoot } from '../../testing/page-root'
import '../shell/theme.css'
import { DialogContent, DialogTitle } from '../shell/ui/dialog'
import type { ReportOptions, ReportSendResult } from './report-options'
import type { ReportPrefill } from './report-sheet'
import { openReportEvent, ReportWidget } from './report-widget'

const failed = 'Could not send — please try again.'
const sent: ReportSendResult = { success: true, issueNumber: 13 }

let root: Root
const report = vi.fn<ReportOptions['report']>()
const onClose = vi.fn()

beforeEach(async () => {
  // The reset drops recorded calls and answers still queued by an earlier test, and the
  // implementation with them. The default success therefore has to be set after it.
  vi.resetAllMocks()
  report.mockResolvedValue(sent)
  await page.viewport(720, 480)
  root = pageRoot()
})

/**
 * Without exact, a name also matches as part of a longer one in any case: 'Add to #2' would find
 * 'Related request — add to #2' as well.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Locators look the page up anew at each use, so these constants serve every test, whichever sheet
 * is open.
 */
const sheet = page.getByRole('dialog', { name: 'Report an issue' })
const description = page.getByLabelText('Description')
/**
 * Without a detail the event carries null, which the widget treats as no prefill.
 */
const open = (detail?: ReportPrefill) => window.dispatchEvent(new CustomEvent(openReportEvent, { detail }))

async function show(options: Partial<ReportOptions> = {}, detail?: ReportPrefill) {
  root.render(<ReportWidget report={report} onClose={onClose} {...options} />)
  // The listener is added in an effect, which may run after render returns, and an event sent
  // before that is lost. So the event is repeated until a sheet shows. Repeats do no harm, because
  // the widget ignores them while it has a report open.
  await eventually(() => {
    open(detail)
    expect(sheet.elements()).toHaveLength(1)
  })
}
/**
 * A question goes out without a further choice, whereas a bug is held back until its severity is
 * picked.
 */
const question: ReportPrefill = { type: 'QUESTION', description: 'How do I cut out a part?' }
/** They are gone after two seconds, and the hand may be slow to tell of its click. */
const clickForThanks = (name: string, thanks: string) => Promise.all([expect.element(sheet).toHaveTextContent(thanks), button(name).click()])

test('a dialog below rests while the report is open: typing works, and afterwards the dialog is alive again', async () => {
  const typed = vi.fn()
  root.render(
    <>
      <Dialog.Root defaultOpen>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Shortcuts</DialogTitle>
          <input aria-label="Below" onChange={(event) => typed(event.target.value)} />
        </DialogContent>
      </Dialog.Root>
      <ReportWidget report={report} onClose={onClose} />
    </>,
  )
  const below = page.getByLabelText('Below')
  // Puts the focus in the lower dialog first, so that there is a place for it to return to when
  // the report closes.
  await below.click()
  open()
  await expect.element(sheet).toBeVisible()
  // This key has to be taken as a command and not as text: the description is expected to hold
  // just the sentence typed after it.
  await userEvent.keyboard('q')
  await userEvent.keyboard('How do I cut?')
  await expect.element(description).toHaveValue('How do I cut?')
  await sheet.click({ position: { x: 200, y: 300 } })
  for (let press = 0; press < 12; press++) {
    await userEvent.tab()
    // A dialog named through its title has no aria-label, so getAttribute gives null there. Should
    // Tab lead into the dialog below on one of the twelve presses, the test fails.
    expect(document.activeElement?.closest('[role=dialog]')?.getAttribute('aria-label')).not.toBeNull()
  }
  // One Escape may close one layer only. Had it reached the lower dialog too, its field would be
  // gone and could not take the focus back.
  await userEvent.keyboard('{Escape}')
  await expect.element(sheet).not.toBeInTheDocument()
  await expect.element(below).toHaveFocus()
  await userEvent.keyboard('alive')
  // The value also shows that no earlier key leaked into this field: with the first one it would
  // be 'qalive'.
  expect(typed).toHaveBeenLastCalledWith('alive')
  await userEvent.keyboard('{Escape}')
  await expect.element(below).not.toBeInTheDocument()
})

test('when the sheet closes by itself under a picture that is looked at, the keyboard goes back to the page', async () => {
  const before = document.body.appendChild(document.createElement('button'))
  before.focus()
  // An empty canvas gives a valid picture without a file to load.
  const picture = Object.assign(document.createElement('canvas'), { width: 40, height: 30 }).toDataURL()
  await show({ captureScreenshot: async () => picture }, question)
  let answer = () => {}
  // The answer is held until the test calls it. The resolver exists only once report has been
  // called, so answer does nothing before the send.
  report.mockImplementation(() => new Promise((done) => { answer = () => done(sent) }))
  await button('Send Report').click()
  await button('View screenshot 1').click()
  await expect.element(page.getByRole('dialog', { name: 'Screenshot' })).toBeVisible()
  // The send succeeds while the preview lies on top, so the sheet goes away with a layer above it
  // still open. The focus must then land on the button from before, not on the body.
  answer()
  await eventually(() => expect(onClose).toHaveBeenCalled())
  await eventually(() => expect(document.activeElement).toBe(before))
})

test('a report that cannot be sent stays as it is, and says why', async () => {
  await show({}, { description: 'It stops after a cut', type: 'BUG' })
  await button('Send Report').click()
  await expect.element(sheet).toHaveTextContent('Pick how bad it is before sending.')
  expect(report).not.toHaveBeenCalled()
  await page.getByRole('radio', { name: 'High' }).click()
  // Three ways to fail, used up in this order: a rejection, a refusal with a message and one
  // without. The reasons in the loop follow the same order, so the text of the thrown error,
  // 'gone', is not what the user reads.
  report.mockRejectedValueOnce(new Error('gone')).mockResolvedValueOnce({ success: false, message: 'Not signed in' }).mockResolvedValueOnce({ success: false })
  for (const reason of [failed, 'Not signed in', failed]) {
    await button('Send Report').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent(reason)
    await expect.element(description).toHaveValue('It stops after a cut')
    // Any edit takes the alert away. The second fill restores the text, so that the next round and
    // the final call see the same description.
    await description.fill('It stops after a cut!')
    await description.fill('It stops after a cut')
    await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  }
  // The queued failures are used up by now, so report falls back to the success set before each
  // test.
  await clickForThanks('Send Report', 'Bug Report sent. Thank you!')
  expect(report).toHaveBeenLastCalledWith('BUG', 'It stops after a cut', { severity: 'high' })
  await eventually(() => expect(onClose).toHaveBeenCalledOnce())
})

test('an issue like it takes the report; what could not be added to it is sent as new', async () => {
  // One match more than the sheet offers: three radios are expected.
  const matches = [1, 2, 3, 4].map((number) => ({ number, title: `Issue ${number}` }))
  await show({ findSimilarIssues: async () => matches }, question)
  await button('Send Report').click()
  const issues = page.getByRole('radiogroup', { name: 'Existing issues' })
  await expect.element(issues.getByRole('radio')).toHaveLength(3)
  await expect.element(button('Pick the matching issue')).toBeDisabled()
  // Tab leads into the group only once it knows of its radios.
  await expect.element(issues).toHaveAttribute('tabindex', '0')
  await userEvent.tab()
  await expect.element(page.getByRole('radio', { name: 'Issue 1' })).toHaveFocus()
  await page.getByRole('radio', { name: 'Issue 2' }).click()
  report.mockResolvedValueOnce({ success: false })
  await button('Add to #2').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent(failed)
  // The second send fails too, so the sheet stays open and the third way of answering can be tried
  // on the same report.
  report.mockResolvedValueOnce({ success: false })
  await button('No, mine is different — send as new').click()
  // The alert would read the same as after the first failure, so the number of calls is what tells
  // that the second send went out.
  await eventually(() => expect(report).toHaveBeenCalledTimes(2))
  report.mockResolvedValueOnce({ success: true, issueNumber: 2 })
  await clickForThanks('Related request — add to #2', 'Added to #2 as a related request. Thank you!')
  // In order of the clicks: added to the issue, sent as new without metadata, added as related.
  // The chosen number outlives both failures and travels as text.
  expect(report.mock.calls.map(([, , metadata]) => metadata)).toEqual([
    { duplicateIssueNumber: '2' }, undefined, { duplicateIssueNumber: '2', duplicateKind: 'related' },
  ])
})

test('files that cannot be read or are too large are named and left out; the others are sent, however long they take to read', async () => {
  await show({}, question)
  const paste = new DataTransfer()
  const broken = new File(['gone'], 'broken.pdf')
  // Taken before the spy is in place; read later, it would be the mock, which would then call
  // itself.
  const read = FileReader.prototype.readAsDataURL
  const reader = vi.spyOn(FileReader.prototype, 'readAsDataURL').mockImplementation(function (this: FileReader, file) {
    // The broken file is known by its size of 4 bytes; 'notes.txt' has 6. Good files take 300 ms,
    // so that the send is clicked while one is still being read.
    if (file.size === broken.size) setTimeout(() => this.onerror?.call(this, new ProgressEvent('error') as ProgressEvent<FileReader>))
    else setTimeout(() => read.call(this, file), 300)
  })
  paste.items.add(broken)
  // 101 pieces of 1 MiB, which is 105,906,176 bytes.
  paste.items.add(new File(Array(101).fill(new Uint8Array(1024 * 1024)), 'film.mp4'))
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData: paste, bubbles: true, cancelable: true }))
  await expect.element(page.getByRole('alert')).toHaveTextContent('Could not read broken.pdf.')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Left out film.mp4:')
  // What misses the place for files must not be opened in place of the page.
  for (const place of [description, page.getByText('Add screenshots or files')]) {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['a line'], 'notes.txt', { type: 'text/plain' }))
    const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true })
    place.element().dispatchEvent(drop)
    // Dispatching is synchronous, so the verdict is there at once. A file drop that nobody
    // prevents makes the browser leave the page for the file.
    expect(drop.defaultPrevented).toBe(true)
  }
  await clickForThanks('Send Report', 'Thank you!')
  // Both drops are claimed, yet one file is expected. Attachments travel as JSON text inside the
  // metadata.
  expect(JSON.parse(report.mock.calls[0][2]!.attachments)).toEqual([{ name: 'notes.txt', size: 6, dataUrl: `data:text/plain;base64,${btoa('a line')}` }])
  reader.mockRestore()
})

// The last column lists the expected calls of onReturned: none, or one with the description as its
// only argument.
test.each([
  ['is forgotten once it is filed', sent, []], ['comes back when it could not be', { success: false } as const, [[question.description]]],
])('what is still being sent as its sheet closes %s, and does not touch the next one', async (_, result, returned) => {
  let answer = (_: ReportSendResult) => {}
  const onReturned = vi.fn()
  report.mockImplementation(() => new Promise((done) => { answer = done }))
  await show({ onReturned }, question)
  await button('Send Report').click()
  // Escape has to come after the send has begun; before it, the text would count as unsent.
  await eventually(() => expect(report).toHaveBeenCalledOnce())
  await userEvent.keyboard('{Escape}')
  await expect.element(sheet).not.toBeInTheDocument()
  // Text on its way is not handed back at closing, hence the empty string. If the send fails, it
  // comes through onReturned instead.
  expect(onClose.mock.calls).toEqual([['']])
  open({ type: 'SECURITY', description: 'Something else' })
  await expect.element(description).toHaveValue('Something else')
  answer(result)
  // Longer than the two seconds of thanks, so a timer left over from the first sheet would have
  // closed or changed the second by now.
  await new Promise((done) => setTimeout(done, 2200))
  await expect.element(description).toHaveValue('Something else')
  expect(onReturned.mock.calls).toEqual(returned)
})
