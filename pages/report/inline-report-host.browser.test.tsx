import { flushSync } from 'react-dom'
import type { Root } from 'react-dom/client'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { FiledReport, PendingReport, ReportSessionInfo, ReportSubmission } from '../../bridge/report-records'
import { eventually } from '../../testing/eventually'
import { pageRoot } from '../../testing/page-root'
import '../shell/theme.css'
import { InlineReportHost } from './inline-report-host'
import { requestBugReport } from './report-request'

const app = { version: '1.2.3', platform: 'linux', window: 'Tavrix' }
const signedOut: ReportSessionInfo = { sessionId: null, reporterName: null, authExpired: false, repos: [], app }
const signedIn: ReportSessionInfo = { sessionId: 's', reporterName: 'Tom', repos: [{ id: 'r', name: 'W', fullName: 'WRENLOW/tavrix' }], app }

/** Pictures of one colour. */
const picture = (colour: string) => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 4, height: 4 })
  const context = canvas.getContext('2d')!
  context.fillStyle = colour
  context.fillRect(0, 0, 4, 4)
  return canvas.toDataURL()
}

/**
 * Both this and `ask` are filled when the component subscribes, so they work only after
 * `beforeEach` has mounted it.
 */
let signIn: () => void
let root: Root
let ask: ((request: Partial<PendingReport>) => void) | null
/**
 * `reportPayload` has no answer of its own, so a test must give one before it asks for a report.
 * Clearing the mocks forgets their calls but leaves the implementations given here.
 */
const host = {
  reportPayload: vi.fn<() => Promise<ReportSessionInfo>>(),
  captureSelf: vi.fn(async () => picture('blue')),
  submitReport: vi.fn<(submission: ReportSubmission) => Promise<FiledReport>>(async () => ({ ok: true, reportId: 'i', issueNumber: 7, issueUrl: '', title: '' })),
  takePendingReport: async () => null,
  login: vi.fn(async () => ({ ok: true })),
  onAuthChanged: (listener: (status: { loggedIn: boolean }) => void) => {
    signIn = () => listener({ loggedIn: true })
    return () => {}
  },
  onOpenReport: (listener: typeof ask) => {
    ask = listener
    return () => {}
  },
}

beforeEach(async () => {
  vi.clearAllMocks()
  ask = null
  await page.viewport(720, 480)
  Object.assign(window, { wrenlow: host })
  root = pageRoot()
  root.render(<InlineReportHost />)
  // Subscribing happens in an effect, after the first render. A test that called `ask!` sooner
  // would call null.
  await eventually(() => expect(ask).not.toBeNull())
})

/**
 * This name belongs to the dialog both while it loads and when it says why nobody can report; the
 * form has the other name.
 */
const gate = page.getByRole('dialog', { name: 'Report a bug' })
const sheet = page.getByRole('dialog', { name: 'Report an issue' })

// The texts are parts of the messages, since a string given to `toHaveTextContent` need only occur
// in the element. The last two cases share one text: an unreachable service and a rejected call
// end at the same gate.
test.each<[name: string, answer: ReportSessionInfo | Error, text: string, buttons: string[]]>([
  ['signed out', signedOut, 'Sign in to Wrenlow to report a bug in Tavrix', ['Connect Wrenlow', 'Close']],
  ['expired', { ...signedOut, authExpired: true } as ReportSessionInfo, 'Your Tavrix sign-in expired.', ['Connect Wrenlow', 'Close']],
  ['without a place to file', { ...signedIn, repos: [] }, "this Wrenlow account can't file there yet", ['Close']],
  ['cut off', { ...signedIn, repos: [], unreachable: true }, "Couldn't load your repos — check your connection.", ['Close']],
  ['failing', new Error('gone'), "Couldn't load your repos — check your connection.", ['Close']],
])('whoever is %s learns why there is no report, and leaves by Escape', async (_name, answer, text, buttons) => {
  host.reportPayload.mockImplementation(async () => {
    if (answer instanceof Error) throw answer
    return answer
  })
  requestBugReport()
  // The second request finds the host loading already and is ignored, so the session is asked for
  // just once.
  requestBugReport()
  await expect.element(gate).toHaveTextContent(text)
  expect(host.reportPayload).toHaveBeenCalledOnce()
  expect(gate.getByRole('button').elements().map(({ textContent }) => textContent)).toEqual(buttons)
  await userEvent.keyboard('{Escape}')
  await expect.element(gate).not.toBeInTheDocument()
})

test('what was asked for before this code had come opens the form then, once', async () => {
  host.reportPayload.mockResolvedValue(signedOut)
  // Unmounts at once, so that the listener is gone before the request goes out and the request has
  // to wait for the next mount.
  flushSync(() => root.render(null))
  requestBugReport()
  root.render(<InlineReportHost />)
  await expect.element(gate).toHaveTextContent('Sign in')
  await userEvent.keyboard('{Escape}')
  // Another key makes React mount a new host. It must find no request waiting, as the one before
  // has taken it.
  root.render(<InlineReportHost key="anew" />)
  await expect.element(gate).not.toBeInTheDocument()
  expect(host.reportPayload).toHaveBeenCalledOnce()
})

test('after signing in the same report opens, with the picture of the window where it was asked for', async () => {
  // The first answer leads to the gate. Signing in there asks for the session again, and the
  // second answer opens the form.
  host.reportPayload.mockResolvedValueOnce(signedOut).mockResolvedValue(signedIn)
  ask!({ screenshot: picture('red'), source: 'Recorder HUD' })
  await expect.element(gate).toHaveTextContent('Sign in')
  signIn()
  await expect.element(sheet).toHaveTextContent('Screenshot attached')
  // This key chooses the kind of report and is not written: the report below is a QUESTION, and
  // its text begins with "How".
  await userEvent.keyboard('q')
  await userEvent.keyboard('How do I cut out')
  // A slip of the finger costs no words.
  await userEvent.keyboard('{Escape}')
  await expect.element(sheet).not.toBeInTheDocument()
  ask!({ screenshot: picture('red'), source: 'Recorder HUD' })
  await expect.element(sheet).toHaveTextContent('Screenshot attached')
  await userEvent.keyboard('q')
  await userEvent.keyboard(' a part?')
  // The thanks are gone after two seconds, and the hand may be slow to tell of its click.
  await Promise.all([expect.element(sheet).toHaveTextContent('Question sent. Thank you!'), page.getByRole('button', { name: 'Send Report' }).click()])
  // Both requests brought a picture of their own, so this window never had to be photographed.
  expect(host.captureSelf).not.toHaveBeenCalled()
  const [{ metadata, ...report }] = host.submitReport.mock.calls[0]
  // The description joins what was typed before Escape with what was typed after the form opened
  // again.
  expect(report).toEqual({ repoId: 'r', type: 'QUESTION', description: 'How do I cut out a part?', media: [] })
  expect(metadata).toMatchObject({ screenshots: JSON.stringify([picture('red')]), product: 'tavrix', appVersion: '1.2.3', platform: 'linux', appWindow: 'Recorder HUD' })
})

test('closed while it still loads, it stays closed', async () => {
  // Does nothing until the host asks for the session; from then on it settles that very call, at
  // the moment the test chooses.
  let answer = (_: ReportSessionInfo) => {}
  host.reportPayload.mockImplementation(() => new Promise((done) => { answer = done }))
  requestBugReport()
  await gate.getByRole('button', { name: 'Close' }).click()
  answer(signedIn)
  // That nothing appears can only be seen after a while: a late answer that did open the form
  // would have done so by now.
  await new Promise((done) => setTimeout(done, 100))
  expect(document.querySelectorAll('[data-wrenlow-layer]')).toHaveLength(0)
})
