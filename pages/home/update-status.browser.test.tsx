/*
 * Runs useUpdateStatus in a real browser page against a fake host and follows whole courses: offer
 * to installation, failure to installer, and a check asked for in the panel. The fake host answers
 * with whatever the shared summary holds at that moment, so a test moves the story on by calling
 * say and the hook learns of it at its next load. The first say must come before open, because the
 * hook loads on mount.
 */
import type { Root } from 'react-dom/client'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { UpdateStatusSummary } from '../../bridge/update-records'
import { pageRoot } from '../../testing/page-root'
import '../shell/theme.css'
import { ThemeProvider } from '../shell/theme'
import { Toaster } from '../shell/ui/toaster'
import { useUpdateStatus } from './update-status'

let summary: UpdateStatusSummary
/**
 * Replaces the whole summary rather than merging, so a detail or percentage from an earlier step
 * does not linger.
 */
const say = (status: UpdateStatusSummary['status'], rest: Partial<UpdateStatusSummary> = {}) => {
  summary = { status, currentVersion: '1.1.0', availableVersion: '1.2.0', ...rest }
}
const host = {
  // Without this answer the hook returns null for both parts and no button would appear; its
  // appVersion makes the label "v1.1.0".
  testerSetupInfo: async () => ({ appVersion: '1.1.0', platform: 'linux', arch: 'x64', installerUrl: 'https://example.com/installer' }),
  getUpdateStatusSummary: vi.fn(async () => summary),
  checkForAppUpdates: vi.fn(async () => ({ success: true })),
  downloadAvailableUpdate: vi.fn(async () => ({ success: true }) as { success: boolean; message?: string }),
  installDownloadedUpdate: vi.fn(async () => ({ success: true })),
  openExternalUrl: vi.fn(async () => ({ success: true })),
}

/**
 * The plain text gives the tests a place to press outside the panel, and the Toaster is needed for
 * the refusal's toast to appear.
 */
function Header() {
  const { version, pill } = useUpdateStatus()
  return <header className="flex gap-2 p-4">{version}{pill}<p>Elsewhere</p><Toaster /></header>
}

let root: Root
const open = () => root.render(<ThemeProvider><Header /></ThemeProvider>)
// The calls are cleared because the mocks are shared by the tests and their counts are checked.
// The host goes onto window before anything renders.
beforeEach(() => {
  vi.clearAllMocks()
  Object.assign(window, { appApi: host })
  root = pageRoot()
})

const button = (name: string | RegExp) => page.getByRole('button', { name })
const panel = () => page.getByRole('region', { name: 'Version and updates' })

test('an update is followed from its offer to its installation', async () => {
  say('available')
  open()
  // The status changes inside the call, so the load that follows the download already finds it
  // running.
  host.downloadAvailableUpdate.mockImplementationOnce(async () => {
    say('downloading', { progressPercent: 42.6 })
    return { success: true }
  })
  await button('Update to 1.2.0').click()
  expect(host.downloadAvailableUpdate).toHaveBeenCalledWith(true)
  await expect.element(page.getByText('Updating · 43%')).toBeVisible()
  // No click leads to this step: the poll that runs while downloading has to pick it up.
  say('ready')
  await button('Restart to update').click()
  expect(host.installDownloadedUpdate).toHaveBeenCalledOnce()
  // "ready" is not a busy status, so polling must have ended. The wait of 1500 ms outlasts one
  // interval of 1000 ms, and a timer still running would add a call.
  const calls = host.getUpdateStatusSummary.mock.calls.length
  await new Promise((done) => setTimeout(done, 1500))
  expect(host.getUpdateStatusSummary).toHaveBeenCalledTimes(calls)
})

test('a refusal is told, a failed download is loaded again, and after a failed installation the installer is offered', async () => {
  say('available')
  open()
  // The message in the refusal feeds the toast, while canRetry in the summary makes the pill load
  // again when clicked.
  host.downloadAvailableUpdate.mockImplementationOnce(async () => {
    say('error', { detail: 'The disk is full.', canRetry: 'download' })
    return { success: false, message: 'The disk is full.' }
  })
  await button('Update to 1.2.0').click()
  await expect.element(page.getByText("Couldn't start the update")).toBeVisible()
  // This time the error carries no canRetry, which turns the same pill into the way to the
  // installer.
  host.downloadAvailableUpdate.mockImplementationOnce(async () => {
    say('error', { detail: 'It cannot start here.' })
    return { success: true }
  })
  await button('Update failed').click()
  expect(host.downloadAvailableUpdate).toHaveBeenCalledTimes(2)
  // Waits for the new tooltip, since the label is the same before and after; a click too early
  // would still start a download.
  await expect.element(button('Update failed')).toHaveAttribute('title', expect.stringContaining('Download the installer instead.'))
  await button('Update failed').click()
  expect(host.openExternalUrl).toHaveBeenCalledWith('https://example.com/installer')
})

test('the panel checks on request, and closes by a press elsewhere and by Escape', async () => {
  say('idle', { availableVersion: null })
  open()
  await button('v1.1.0').click()
  await expect.element(panel()).toHaveTextContent('Check whether a newer version is out.')
  // Holds the check open until the test lets it end, so that the passing "Checking" text can be
  // observed.
  let finish = () => {}
  host.checkForAppUpdates.mockReturnValueOnce(new Promise((resolve) => { finish = () => resolve({ success: true }) }))
  await button('Check for updates').click()
  await expect.element(panel()).toHaveTextContent('Checking for updates…')
  expect(host.checkForAppUpdates).toHaveBeenCalledWith({ inline: true })
  finish()
  await expect.element(panel()).toHaveTextContent('Updates only work in an installed build.')
  await page.getByText('Elsewhere').click()
  await expect.element(panel()).not.toBeInTheDocument()
  await button('v1.1.0').click()
  await expect.element(panel()).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(panel()).not.toBeInTheDocument()
})
