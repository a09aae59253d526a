/*
 * Drives the account menu in a real browser page against a fake host placed on the window. Each
 * test chooses what the host answers when asked for the status, renders the menu, then clicks,
 * types or pushes a new status through the captured listener. The variables for the answer and the
 * listener are shared by all tests, so a test sets its answer before it renders. The last test
 * checks the splitting of repository names without rendering anything.
 */
import type { Root } from 'react-dom/client'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AuthStatus } from '../../bridge/service-records'
import { pageRoot } from '../../testing/page-root'
import '../shell/theme.css'
import { TipProvider } from '../shell/ui/tip'
import { AccountMenu, type AccountMenuProps } from './account-menu'
import { repoOwnerName, repoShortName } from './repository-name'

const nobody: AuthStatus = { loggedIn: false, name: null, userId: null, selectedRepoId: null, selectedRepoName: null, tester: null }
const owner: AuthStatus = { ...nobody, loggedIn: true, name: 'Ada Lovelace', userId: 'u1', selectedRepoId: 'r1', selectedRepoName: 'acme/webapp' }
const tester = { name: 'Tess', email: 'tess@example.com' }

let root: Root
let status: () => Promise<AuthStatus>
let tell: (status: AuthStatus) => void
/**
 * Status and listener go through variables, so a test can swap the answer after the menu is on the
 * page.
 */
const host = {
  status: () => status(),
  // Keeps one listener, the latest. Once that has unsubscribed, telling throws, so a test cannot
  // push a status to nobody unnoticed.
  onAuthChanged: (listener: typeof tell) => {
    tell = listener
    return () => { tell = () => { throw new Error('Nobody listens') } }
  },
  login: vi.fn(async () => ({ ok: true })),
  logout: vi.fn(async () => ({ ok: true })),
  testerLogout: vi.fn(async () => ({ ok: true })),
}

// The mocks outlive a test, so their call counts are cleared for the checks that expect exactly
// one call. The host must be in place before rendering, as the menu shows nothing without a
// bridge.
beforeEach(async () => {
  vi.clearAllMocks()
  await page.viewport(720, 480)
  Object.assign(window, { wrenlow: host })
  root = pageRoot()
})

/**
 * An Error given as the first status becomes a rejected promise, as from a host that fails to
 * answer.
 */
function show(size: AccountMenuProps['size'], first: AuthStatus | Error = nobody) {
  status = async () => {
    if (first instanceof Error) throw first
    return first
  }
  root.render(<TipProvider><AccountMenu size={size} /></TipProvider>)
}
const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * A locator looks its element up at each use, so it can be made before any menu exists.
 */
const menu = page.getByRole('dialog')

test.each([
  { who: { ...owner, tester }, name: 'Tess', lines: ['tess@example.com', 'QA tester · bugs you report are filed under your name'], buttons: ['Log out owner (Ada Lovelace)', 'Sign out'] },
  { who: { ...owner, name: null, tester }, name: 'Tess', lines: [], buttons: ['Log out owner (Owner)', 'Sign out'] },
  { who: { ...nobody, tester }, name: 'Tess', lines: ['tess@example.com'], buttons: ['Sign out'] },
  { who: owner, name: 'Ada Lovelace', lines: ['webapp'], buttons: ['Logout'] },
  { who: { ...owner, name: null, selectedRepoName: null }, name: 'Account', lines: ['No repo selected'], buttons: ['Logout'] },
])('$name can sign out by $buttons', async ({ who, name, lines, buttons }) => {
  show('sm', who)
  const trigger = button(`Wrenlow account: ${name}`)
  // The initial in the round badge comes first in the text, so "Tess" reads as "TTess".
  await expect.element(trigger).toHaveTextContent(name[0] + name)
  await trigger.click()
  for (const line of lines) await expect.element(menu).toHaveTextContent(line)
  expect(menu.getByRole('button').elements().map((element) => element.textContent)).toEqual(buttons)
  // The last signs out whoever is named above.
  await menu.getByRole('button').last().click()
  await expect.element(menu).not.toBeInTheDocument()
  expect([host.testerLogout.mock.calls.length, host.logout.mock.calls.length]).toEqual(who.tester ? [1, 0] : [0, 1])
})

test('by keyboard from signed out to signed in and out again, without losing the place', async () => {
  show('icon', new Error('The host is busy'))
  await expect.element(button('Not signed in')).toBeVisible()
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  await expect.element(menu).toHaveTextContent('Recording and editing work without an account.')
  // The opened menu has moved the focus to its sign-in button, so a second Enter presses that.
  await userEvent.keyboard('{Enter}')
  expect(host.login).toHaveBeenCalledOnce()
  await expect.element(menu).not.toBeInTheDocument()
  // The fake login changes no status by itself; the sign-in arrives as a pushed change, and the
  // same button must still have the focus.
  tell(owner)
  await expect.element(button('Wrenlow account: Ada Lovelace')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await userEvent.keyboard('{Enter}')
  expect(host.logout).toHaveBeenCalledOnce()
  tell(nobody)
  await expect.element(button('Not signed in')).toHaveFocus()
})

test('with words it leads to the sign-in at once', async () => {
  show('sm')
  await button('Connect Wrenlow').click()
  expect(host.login).toHaveBeenCalledOnce()
  expect(menu.elements()).toEqual([])
})

test('a first answer that comes late takes back no change', async () => {
  let answer = (_: AuthStatus) => {}
  status = () => new Promise((done) => { answer = done })
  root.render(<TipProvider><AccountMenu /></TipProvider>)
  await expect.element(button('Connect Wrenlow')).toBeVisible()
  tell(owner)
  // The answer to the first question arrives after the pushed change and must not overwrite it.
  answer(nobody)
  await expect.element(button('Wrenlow account: Ada Lovelace')).toBeVisible()
})

test('whoever comes back sees a sign-in that could not be read before', async () => {
  show('icon')
  await expect.element(button('Not signed in')).toBeVisible()
  // No change is pushed here: the focus event alone must make the menu ask again.
  status = async () => owner
  window.dispatchEvent(new Event('focus'))
  await expect.element(button('Wrenlow account: Ada Lovelace')).toBeVisible()
})

test.each([['acme/tools/app', 'app', 'acme/tools'], ['app', 'app', ''], [null, '', '']])('%s is %s of "%s"', (slug, name, of) => {
  expect([repoShortName(slug), repoOwnerName(slug)]).toEqual([name, of])
})
