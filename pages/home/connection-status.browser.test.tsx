/*
 * Tests the connection status in a real browser against a host made of plain functions, set on the
 * window before each rendering. The host hands its listener and the end of a download to variables
 * of this module, so a test decides when a change arrives or a download finishes and can look at
 * the states between. These variables are filled only once the page has subscribed or begun a
 * download, so calling them earlier fails. The table at the end checks the naming of profiles
 * without the page.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ConnectedBrowserExtension, ExtensionDownload } from '../../bridge/records'
import { pageRoot } from '../../testing/page-root'
import '../shell/theme.css'
import { ConnectionStatus } from './connection-status'
import { profileInitials, profileLabel } from './profile-badge'

/**
 * A profile without address or tester, unless the facts say otherwise.
 */
const profile = (facts: Partial<ConnectedBrowserExtension>): ConnectedBrowserExtension =>
  ({ extensionId: 'id', buildId: '20260301-abcdef', profileEmail: null, kind: 'unpacked', tester: null, ...facts })

/**
 * Matches the beginning alone, because the rest of the name changes with the number of profiles.
 */
const extensionButton = () => page.getByRole('button', { name: /^Chrome extension:/ })
const mcpButton = () => page.getByRole('button', { name: 'MCP server on' })

let tellChange: (list: ConnectedBrowserExtension[]) => void
let finishDownload: (answer: ExtensionDownload) => void
const host = {
  connectedExtensions: vi.fn(async () => [] as ConnectedBrowserExtension[]),
  bridgeStatus: async () => ({ listening: true, failure: null }),
  onExtensionsChanged: (listener: typeof tellChange) => {
    tellChange = listener
    return () => {}
  },
  mcpStatus: async () => ({ listening: true, url: 'http://127.0.0.1:9999/mcp' }),
  writeClipboard: vi.fn(async () => ({ ok: true })),
  testerSetupInfo: async () => ({ appVersion: '1', platform: 'linux', arch: 'x64', installerUrl: '' }),
  // Without an installed version the setup offers “Download”, and it does so again after a
  // download, since this answer stays the same.
  testerExtensionState: async () => ({ installedPath: null, installedVersion: null, availableVersion: null }),
  // Stays pending until a test calls `finishDownload`, which keeps “Downloading…” on the page long
  // enough to be seen.
  testerDownloadExtension: () => new Promise<ExtensionDownload>((done) => { finishDownload = done }),
  testerRevealExtension: async () => ({ success: true }),
}

beforeEach(async () => {
  await page.viewport(1000, 700)
  Object.assign(window, { appApi: host })
  pageRoot({ display: 'flex' }).render(<ConnectionStatus />)
  // The button has this name only after the host's answer has come in, so each test starts on a
  // page that has settled.
  await expect.element(mcpButton()).toBeVisible()
})

test('shows who connects; the profile with an address stands for all', async () => {
  await expect.element(extensionButton()).toHaveTextContent('Off')
  tellChange([profile({ tester: 'Test User' }), profile({ profileEmail: 'ada@example.com', tester: 'Ada' })])
  // AE are the initials of the address and 2 is the count. Had the profile without an address been
  // chosen, it would read TU2.
  await expect.element(extensionButton()).toHaveTextContent('AE2')
  await extensionButton().hover()
  const panel = page.getByRole('region', { name: 'Chrome extension: 2 profiles connected' })
  await expect.element(panel).toHaveTextContent('tester Ada · Unpacked · built 20260301-a')
  await expect.element(panel).toHaveTextContent('All of them capture during a recording.')
  let answer = (_list: ConnectedBrowserExtension[]) => {}
  // Holds back the next answer alone, so that “checking…” can be seen. The promise sets `answer`
  // at once, before the click; later calls get the empty list again.
  host.connectedExtensions.mockReturnValueOnce(new Promise((done) => { answer = done }))
  await page.getByLabelText('Check extension connection again').click()
  await expect.element(page.getByText('checking…')).toBeVisible()
  answer([profile({})])
  await expect.element(page.getByText('1 profile connected')).toBeVisible()
})

test('a panel stays while its button works, and goes with the keyboard', async () => {
  // Focus by keyboard opens the panel just as hovering does.
  await userEvent.tab()
  const download = page.getByRole('button', { name: 'Download' })
  await expect.element(download).toBeVisible()
  // Tabs on until the button has the focus, whatever stands before it. The limit of five makes a
  // button out of reach fail the test further down instead of looping forever.
  for (let place = 0; document.activeElement !== download.element() && place < 5; place++) await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Downloading…')).toBeVisible()
  // The move brings up the note, and the success unfolds the steps, which is why “Developer mode”
  // is expected next.
  finishDownload({ ok: true, path: '/folder', version: '2', movedFromLegacy: true })
  await expect.element(page.getByText('The extension moved to your Downloads folder.')).toBeVisible()
  await expect.element(page.getByText('Developer mode')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // Polls for an empty list, as the panel may take a moment to go.
  await expect.poll(() => page.getByText('Developer mode').elements()).toEqual([])
  await mcpButton().click()
  // It says so for a moment only, and the hand may be slow to tell of its click.
  await Promise.all([expect.element(page.getByText('Copied')).toBeVisible(), page.getByText('Copy command').click()])
  expect(host.writeClipboard).toHaveBeenCalledWith(expect.stringContaining('http://127.0.0.1:9999/mcp'))
})

// An empty address and a missing one differ: the first means not signed in, the second unknown.
// `@.` has no letters to take initials from, so it gets the question mark.
test.each([
  [{ profileEmail: 'ada.lovelace@example.com' }, 'ada.lovelace@example.com', 'AL'],
  [{ profileEmail: null, tester: 'Test User' }, 'Test User', 'TU'],
  [{ profileEmail: '' }, 'Not signed in', '?'],
  [{ profileEmail: null }, 'Unknown profile', '?'],
  [{ profileEmail: '@.' }, '@.', '?'],
])('%o is called %s, for short %s', (facts, label, initials) => {
  expect(profileLabel(profile(facts))).toBe(label)
  expect(profileInitials(label)).toBe(initials)
})
