/*
 * Mounts the update prompt in a browser page over a fake host and leads it through the phases of
 * an update, checking the texts shown and the host calls that each button makes. `show` hands a
 * notice over on both ways that the component listens to: the value it polls and the listener it
 * registered. Before each test the recorded calls are cleared and the prompt is rendered with no
 * notice.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { UpdateToastPayload } from '../../bridge/update-records'
import { eventually } from '../../testing/eventually'
import { pageRoot } from '../../testing/page-root'
import '../shell/theme.css'
import { UpdatePrompt } from './update-prompt'
import { formatUpdateBytes } from './update-prompt-texts'

const MIB = 1_048_576
const HOUR_MS = 3_600_000

let notice: UpdateToastPayload | null
/**
 * The component's own listener, caught when it subscribes.
 */
let tell: (notice: UpdateToastPayload | null) => void
const host = {
  getCurrentUpdateToastPayload: async () => notice,
  onUpdateToastStateChanged: (listener: typeof tell) => {
    tell = listener
    return () => {}
  },
  checkForAppUpdates: vi.fn(async () => ({ success: true })),
  downloadAvailableUpdate: vi.fn(async () => ({ success: true })),
  installDownloadedUpdate: vi.fn(async () => ({ success: true })),
  deferDownloadedUpdate: vi.fn(async () => ({ success: true })),
  dismissUpdateToast: vi.fn(async () => ({ success: true })),
  openExternalUrl: vi.fn(async () => ({ success: true })),
}
const show = (phase: UpdateToastPayload['phase'], rest: Partial<UpdateToastPayload> = {}) => {
  // `notice` has to change along with the telling: the component keeps polling, and an old value
  // would soon replace the one just told.
  notice = { version: '1.2.0', currentVersion: '1.1.0', phase, detail: 'What there is to say.', delayMs: 3 * HOUR_MS, primaryAction: 'install-and-restart', ...rest }
  tell?.(notice)
}

beforeEach(async () => {
  vi.clearAllMocks()
  await page.viewport(456, 252)
  Object.assign(window, { appApi: host })
  notice = null
  pageRoot({ height: '100%' }).render(<UpdatePrompt />)
  await eventually(() => expect(tell).toBeDefined())
})

const press = (name: string) => page.getByRole('button', { name }).click()

test('shows how far a download is, and then installs it', async () => {
  show('available')
  await expect.element(page.getByText('1.1.0  →  1.2.0')).toBeVisible()
  // It says so for four seconds, and the hand may be slow to tell of its click.
  await Promise.all([expect.element(page.getByRole('button', { name: 'Starting…' })).toBeDisabled(), press('Install & Restart')])
  // The button reads 'Install & Restart' in this phase as well, but what it starts here is the
  // download.
  expect(host.downloadAvailableUpdate).toHaveBeenCalledWith(true)
  // The figures need not add up. They are picked to reach each form of a size: below 100 MB with a
  // decimal, from 100 MB without, and in GB.
  show('downloading', { progressPercent: 40, transferredBytes: 1.5 * MIB, totalBytes: 2 * 1024 * MIB, remainingBytes: 150 * MIB, bytesPerSecond: 5 * MIB })
  for (const text of ['40% complete', 'Downloaded: 1.5 MB / 2.0 GB', 'Left: 150 MB', 'Speed: 5.0 MB/s']) await expect.element(page.getByText(text)).toBeVisible()
  // While a download runs there is no button at all, 'Later' included.
  await expect.element(page.getByRole('button')).not.toBeInTheDocument()
  // The new phase ends 'Starting…' at once, without waiting for the four seconds, so the button
  // can be pressed again.
  show('ready')
  await press('Install & Restart')
  expect(host.installDownloadedUpdate).toHaveBeenCalledOnce()
})

test('a chosen reminder stays while the same notice is told again', async () => {
  show('ready')
  await page.getByLabelText('Remind me in').click()
  await page.getByRole('option', { name: 'Tomorrow' }).click()
  // Long enough for two polls at 750 ms, each of which answers with the notice again. If that
  // reset the choice, 'Later' would send the three hours of the notice.
  await new Promise((done) => setTimeout(done, 1600))
  await press('Later')
  expect(host.deferDownloadedUpdate).toHaveBeenCalledWith(24 * HOUR_MS)
})

test('after a failure it leads to the installer or tries again; a preview is put away', async () => {
  show('error', { primaryAction: 'download-installer', installerUrl: 'https://example.com/installer' })
  await expect.element(page.getByText("Couldn't install Tavrix 1.2.0")).toBeVisible()
  // A notice that leads to the installer offers no choice of reminder.
  expect(page.getByLabelText('Remind me in').elements()).toEqual([])
  await press('Download installer')
  expect(host.openExternalUrl).toHaveBeenCalledWith('https://example.com/installer')
  show('error', { primaryAction: 'retry-check' })
  await press('Try Again')
  expect(host.checkForAppUpdates).toHaveBeenCalledOnce()
  // For a preview 'Later' dismisses the notice instead of deferring an update.
  show('available', { isPreview: true })
  // The badge sits inside the heading, so the element found by the title holds 'Dev' as well.
  await expect.element(page.getByText('Update Prompt Preview')).toHaveTextContent('Dev')
  await press('Later')
  expect(host.dismissUpdateToast).toHaveBeenCalledOnce()
})

// Missing, zero, negative and non-numeric sizes all read as null; 150.4 shows the rounding from
// 100 MB up, and 2048 the step to GB.
test.each([[undefined, null], [0, null], [NaN, null], [-1, null], [1.5 * MIB, '1.5 MB'], [150.4 * MIB, '150 MB'], [2048 * MIB, '2.0 GB']])('%s bytes read %s', (bytes, text) => {
  expect(formatUpdateBytes(bytes)).toBe(text)
})
