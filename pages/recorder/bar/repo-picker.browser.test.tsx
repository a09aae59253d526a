/*
 * Runs the repository picker in a real browser page, with the host's side played by a plain object
 * on window. Before each test the picker is rendered in its coordinator and opened by a click, so
 * every test begins with the list on screen. The tests then type, click, or announce another
 * account, and compare the texts of the listed buttons.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AuthStatus, ServiceAnswer, ServiceRepo } from '../../../bridge/service-records'
import { pageRoot } from '../../../testing/page-root'
import '../../shell/theme.css'
import { LaunchPopoverCoordinatorProvider } from './popover-coordinator'
import { HudRepoPicker } from './repo-picker'

/**
 * With no repository selected the trigger reads "Select repo", the title by which beforeEach finds
 * it.
 */
const ada: AuthStatus = { loggedIn: true, name: 'Ada', userId: 'u1', selectedRepoId: null, selectedRepoName: null, tester: null }
/**
 * Id, name and full name are one string, which is why setRepo is later expected to get
 * "acme/webapp" twice.
 */
const reposNamed = (...names: string[]): ServiceRepo[] => names.map((fullName) => ({ id: fullName, name: fullName, fullName }))

/**
 * The listener the page registers through onAuthChanged. A test calls it to announce another
 * account, which works only once the picker has subscribed.
 */
let tell: (status: AuthStatus) => void
const host = {
  status: async () => ada,
  onAuthChanged: (listener: typeof tell) => {
    tell = listener
    return () => {}
  },
  getRepos: vi.fn(async () => reposNamed('acme/webapp', 'web/tools', 'acme/api')),
  setRepo: vi.fn(async (): Promise<ServiceAnswer> => ({ ok: true })),
  // The coordinator calls this when a popover opens; without it that call would throw.
  setHudFocusable: () => {},
}

beforeEach(async () => {
  await page.viewport(800, 600)
  Object.assign(window, { wrenlow: host })
  pageRoot({ position: 'absolute', bottom: '0', left: '300px' }).render(<LaunchPopoverCoordinatorProvider><HudRepoPicker /></LaunchPopoverCoordinatorProvider>)
  await page.getByTitle('Select repo').click()
})

/**
 * A locator searches anew at each use, so it can be made before anything is rendered.
 */
const list = page.getByRole('dialog')
/**
 * Short name and owner stand in two spans with nothing between them: "acme/webapp" reads
 * "webappacme".
 */
const listed = () => list.getByRole('button').elements().map((element) => element.textContent)

test('finds a repository by any part of its name, and stays open until the choice is kept', async () => {
  await expect.poll(listed).toEqual(['webappacme', 'toolsweb', 'apiacme'])
  // Trimmed and in lower case this is "web", found in the name of acme/webapp and in the owner of
  // web/tools. The x typed next makes it "web x", which matches nothing.
  await userEvent.keyboard(' Web ')
  await expect.poll(listed).toEqual(['webappacme', 'toolsweb'])
  await userEvent.keyboard('x')
  await expect.element(list).toHaveTextContent('No repos match')
  await userEvent.clear(list.getByRole('textbox'))

  // Only the first choice fails. The three rows must still be there for a second press, which
  // succeeds, renames the trigger and closes the list.
  host.setRepo.mockRejectedValueOnce(new Error('The disk is full'))
  await list.getByText('webapp').click()
  expect(listed()).toHaveLength(3)
  await list.getByText('webapp').click()
  await expect.element(page.getByTitle('webapp')).toBeVisible()
  await expect.element(list).not.toBeInTheDocument()
  expect(host.setRepo).toHaveBeenLastCalledWith('acme/webapp', 'acme/webapp')
})

test('shows nobody the repositories of whoever was signed in before', async () => {
  // Holds back the answer for u2, so that it can be given after u3's list is already shown.
  let answer = (_: ServiceRepo[]) => {}
  host.getRepos.mockReturnValueOnce(new Promise((done) => { answer = done }))
  tell({ ...ada, userId: 'u2' })
  await expect.element(list).toHaveTextContent('Loading repos...')
  host.getRepos.mockResolvedValueOnce(reposNamed('eve/own'))
  tell({ ...ada, userId: 'u3' })
  await expect.poll(listed).toEqual(['owneve'])
  answer(reposNamed('bob/secret'))
  // A late list would need a moment to appear. Polling for the right rows would pass at once and
  // prove nothing.
  await new Promise((done) => setTimeout(done, 50))
  expect(listed()).toEqual(['owneve'])
})
