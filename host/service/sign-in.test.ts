/*
 * Drives the host's sign-in through its IPC channels and deep links, against a companion service
 * started once for all tests and a test desktop that records boxes, notices, opened addresses and
 * broadcasts. Before each test both stored sign-ins are deleted, two routes of the service are put
 * back to normal and the modules are loaded anew, so neither disk nor module state carries over.
 * Tests act by wrenlow:login and openLink, then read wrenlow:status, the desktop's lists, the two
 * files and the requests that the service has received. Other routes that a test steers stay
 * steered in the shared service until it puts them back.
 */
import { eventually } from '../../testing/eventually'
import { userDataDir } from '../../testing/own-user-data'
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { AuthStatus } from '../../bridge/service-records'
import { startCompanionService, type CompanionService } from '../../testing/companion-service/service'
import type { HostDesktop } from '../../testing/host-desktop'

const ownerFile = join(userDataDir, 'wrenlow-auth.json')
const testerFile = join(userDataDir, 'wrenlow-tester.json')
/**
 * The token is the key under which the service's accounts hold Ada: the test of an expired sign-in
 * deletes that key to make the service forget her.
 */
const ownerLink = 'tavrix://auth?token=owner-token&userId=owner-1'
const testerLink = 'tavrix://tester-auth?sessionId=tester-session'
const me = 'GET /api/v1/me'
const testerSession = 'GET /api/v1/extension/session/:id'

let service: CompanionService
let desktop: HostDesktop
let openLink: (link: string) => Promise<void>
let signIn: typeof import('./sign-in')

/** A start of the host on what the last one left. */
async function start(): Promise<void> {
  // Drops the module cache, so that the imports below make new instances which know only what the
  // disk holds, as after a restart. A static import would keep the old instance with its reporter
  // session, hence the variables that are filled here and the type-only imports above.
  vi.resetModules()
  const { useHostDesktop } = await import('../../testing/host-desktop')
  desktop = useHostDesktop(userDataDir)
  signIn = await import('./sign-in')
  openLink = (await import('./deep-link')).handleDeepLink
  ;(await import('./service-ipc')).registerServiceIpc()
}

const status = () => desktop.ask<AuthStatus>('wrenlow:status')
/**
 * Counts the broadcasts since the last start, because each start brings a new desktop with an
 * empty list. One sign-in or sign-out makes one.
 */
const told = () => desktop.sent.filter(([channel]) => channel === 'wrenlow:auth-changed').length
const ada = { loggedIn: true, name: 'Ada Park', userId: 'owner-1', selectedRepoId: null, selectedRepoName: null, tester: null }
/**
 * The nulls matter: toEqual tells null from undefined, and getAuthStatus promises null for
 * whatever is absent.
 */
const nobody = { loggedIn: false, name: null, userId: null, selectedRepoId: null, selectedRepoName: null, tester: null }

beforeAll(async () => {
  service = await startCompanionService()
  // The address is known only once the service runs, and has to be set before the first start of
  // the host.
  vi.stubEnv('WRENLOW_API_URL', service.url)
})
afterAll(() => service.close())
beforeEach(async () => {
  // The files go before the start, which checks stored sign-ins by itself and would otherwise find
  // those of the test before. With force a file that is not there is no error.
  for (const file of [ownerFile, testerFile]) rmSync(file, { force: true })
  for (const route of [me, testerSession]) service.steer(route)
  await start()
})

test('the link that answers a sign-in begun here signs in; any other is asked about', async () => {
  // Asking to log in makes the next owner's link the awaited one, so it signs in without a box and
  // with a single broadcast.
  await desktop.ask('wrenlow:login')
  expect(desktop.openedUrls).toEqual([`${service.url}/api/auth/tavrix?redirect=tavrix%3A%2F%2Fauth`])
  await openLink(ownerLink)
  expect([await status(), desktop.boxes, told()]).toEqual([ada, [], 1])

  service.accounts.owners.set('other', { id: 'owner-2', name: 'Eve', repos: [] })
  const other = 'tavrix://auth?token=other&userId=owner-2'
  // The first link has used up the login, so this one is asked about. No button has been chosen
  // for the desktop yet, and Ada stays signed in.
  await openLink(other)
  // Button 0 is Cancel, so confirming the box by habit keeps the present account.
  expect(desktop.boxes).toMatchObject([{ message: 'Sign in to Tavrix as Eve?', detail: expect.stringContaining('signed in as Ada Park'), defaultButton: 0, buttons: ['Cancel', 'Sign in as Eve'] }])
  expect(await status()).toEqual(ada)
  desktop.pressed = 'Sign in as Eve'
  await openLink(other)
  expect((await status()).name).toBe('Eve')
})

test('of links that come without end one is asked about, and the awaited answer needs no box', async () => {
  // Holds the resolver of each box that opens. A box stays open until the test calls its resolver
  // with the index of a button.
  const answers: ((button: number) => void)[] = []
  const { getDesktop } = await import('../running-desktop')
  const { isLinkDropped } = await import('./deep-link')
  getDesktop().dialogs.message = () => new Promise((answer) => answers.push(answer))
  // Gives owner, tester, owner, tester. The first opens a box that nobody answers; the other three
  // end at once without one, which makes the expected pair one box and three finished links.
  const links = Array.from({ length: 4 }, (_, index) => openLink(index % 2 ? testerLink : ownerLink))
  let dropped = 0
  for (const link of links) void link.then(() => dropped++)
  await eventually(() => expect([answers.length, dropped]).toEqual([1, 3]))
  expect(isLinkDropped()).toBe(true)
  // This can be awaited although the first box is still open, because a link that is not awaited
  // is dropped rather than queued. The login after it then clears the mark of dropped links.
  await openLink(ownerLink)
  await desktop.ask('wrenlow:login')
  expect(isLinkDropped()).toBe(false)
  await openLink(ownerLink)
  expect((await status()).name).toBe('Ada Park')
  // Cancels the first box, without which the first of the links would never settle and Promise.all
  // would hang. Still only one box has been opened by then.
  answers[0]!(0)
  await Promise.all(links)
  expect([answers.length, isLinkDropped()]).toEqual([1, false])
})

// The last column is the message of the one box that is expected, or null where the link is
// ignored without a word. A lookup that is cut off must be told apart from a session that has
// ended, as only the latter makes the link invalid.
test.each([
  ['a token that the service does not take', 'tavrix://auth?token=old&userId=1', () => {}, 'That sign-in link is no longer valid.'],
  ['a tester’s session that has ended', 'tavrix://tester-auth?sessionId=old', () => {}, 'That sign-in link is no longer valid.'],
  ['a tester’s session that nobody can look up', testerLink, () => service.steer(testerSession, { answer: 'cut' }), 'Wrenlow cannot be reached.'],
  ['a link without a user', 'tavrix://auth?token=owner-token', () => {}, null],
  ['a tester’s link without a session', 'tavrix://tester-auth', () => {}, null],
  ['a link that is none', 'tavrix://[token=owner-token', () => {}, null],
])('%s signs nobody in', async (_what, link, prepare, message) => {
  prepare()
  const printed = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Would agree to a tester's box if one came, so that nobody being signed in is due to the link
  // and not to a refusal.
  desktop.pressed = 'Sign in as Tom Quist'
  await openLink(link)
  expect([await status(), told(), desktop.boxes.map((box) => box.message)]).toEqual([nobody, 0, message ? [message] : []])
  // Several of these links contain the word token, so a log line that quoted such a link would be
  // caught here.
  expect(JSON.stringify(printed.mock.calls)).not.toContain('token')
  printed.mockRestore()
})

test('a sign-in is a secret on the disk, and one in plain text of an earlier release becomes one', async () => {
  // No login was begun, so the link is asked about and the box needs this answer.
  desktop.pressed = 'Sign in as Ada Park'
  await openLink(ownerLink)
  // Read as latin1 each byte becomes one character, so encrypted content can be searched as text.
  // The mask keeps the rights of group and others: mode 0o600 gives 0, while 0o644 gives 0o044 and
  // fails.
  const isSecret = (file: string) => !readFileSync(file, 'latin1').includes('token') && (statSync(file).mode & 0o077) === 0
  expect(isSecret(ownerFile)).toBe(true)
  // The name differs from the one the service knows, so the status below proves that the sign-in
  // was read from this file.
  writeFileSync(ownerFile, JSON.stringify({ token: 'owner-token', userId: 'owner-1', name: 'Ada of old', selectedRepoId: 'repo-shop' }), { mode: 0o644 })
  // Needed because the running modules hold the sign-in in memory and would not look at the file
  // again.
  await start()
  expect(await status()).toMatchObject({ name: 'Ada of old', selectedRepoId: 'repo-shop' })
  expect(isSecret(ownerFile)).toBe(true)
})

test('only the service’s own word ends a sign-in at the next start', async () => {
  desktop.pressed = 'Sign in as Ada Park'
  await openLink(ownerLink)
  desktop.pressed = 'Sign in as Tom Quist'
  await openLink(testerLink)
  const both = { ...ada, tester: { name: 'Tom Quist', email: 'tom@example.com' } }
  // A cut connection and a server error both leave the question open, so both sign-ins stay and
  // nothing is broadcast.
  for (const answer of ['cut', { status: 500 }] as const) {
    service.steer(me, { answer })
    service.steer(testerSession, { answer })
    const before = service.to(testerSession).length
    await start()
    await signIn.validateStoredSignIns()
    // The start has asked by itself as well, and must not hear the next answer.
    await eventually(() => expect(service.to(testerSession)).toHaveLength(before + 2))
    expect([await status(), told()]).toEqual([both, 0])
  }
  // Here the service does answer: 401 ends the owner's sign-in and 404 the tester's session.
  service.steer(me, { answer: { status: 401 } })
  service.steer(testerSession, { answer: { status: 404 } })
  await start()
  // Nothing calls the check here, as the start runs it. The owner's notice comes first because
  // validateStoredSignIns finishes with the owner before it turns to the tester.
  await eventually(() => expect(desktop.notices).toEqual([expect.stringContaining('has expired'), expect.stringContaining('Your QA sign-in has ended.')]))
  expect([await status(), existsSync(ownerFile), existsSync(testerFile)]).toEqual([nobody, false, false])
})

test('reports go out for the tester, else for the owner of now', async () => {
  expect(await signIn.ensureReporterSession()).toBeNull()
  await desktop.ask('wrenlow:login')
  await openLink(ownerLink)
  const first = await signIn.ensureReporterSession()
  expect(first).toMatchObject({ name: 'Ada Park', isTester: false })
  // The very same object, so the session is kept and not opened again. askAsReporter relies on
  // this identity to see whether somebody else has renewed it.
  expect(await signIn.ensureReporterSession()).toBe(first)

  service.accounts.owners.set('other', { id: 'owner-2', name: 'Eve', repos: [] })
  await desktop.ask('wrenlow:login')
  await openLink('tavrix://auth?token=other&userId=owner-2')
  // Ada's session was still held; the sign-in of Eve has to drop it, or reports would go out as
  // Ada.
  expect(await signIn.ensureReporterSession()).toMatchObject({ name: 'Eve' })

  desktop.pressed = 'Sign in as Tom Quist'
  await openLink(testerLink)
  const tester = { sessionId: 'tester-session', name: 'Tom Quist', isTester: true }
  // The session id is the one from the link: a tester brings a session, and none is opened for
  // them.
  expect(await signIn.ensureReporterSession()).toEqual(tester)
  // Signing the owner out leaves a tester's session alone, so the same one is expected afterwards.
  await desktop.ask('wrenlow:logout')
  expect([await signIn.ensureReporterSession(), await status()]).toEqual([tester, { ...nobody, tester: { name: 'Tom Quist', email: 'tom@example.com' } }])
  await desktop.ask('wrenlow:tester-logout')
  expect(await signIn.ensureReporterSession()).toBeNull()
})

test('who signs in while a session is opened for somebody else reports under the new name', async () => {
  await desktop.ask('wrenlow:login')
  await openLink(ownerLink)
  service.accounts.owners.set('other', { id: 'owner-2', name: 'Eve', repos: [] })
  const session = 'POST /api/v1/tavrix/session'
  const before = service.to(session).length
  // Keeps the request for Ada's session under way long enough for Eve to sign in during it.
  service.steer(session, { delayMs: 200 })
  const opened = signIn.ensureReporterSession()
  // Without this wait Eve might be stored before the owner is read, and the change in the middle
  // would not be tested.
  await eventually(() => expect(service.to(session)).toHaveLength(before + 1))
  await desktop.ask('wrenlow:login')
  await openLink('tavrix://auth?token=other&userId=owner-2')
  // Ada's session does arrive, but the stored token is now other and no longer owner-token, so it
  // is thrown away and one is opened for Eve.
  expect(await opened).toMatchObject({ name: 'Eve' })
  // beforeEach does not reset this route, so the delay would reach later tests.
  service.steer(session)
})

test('an owner whose session the service has ended gets a new one', async () => {
  await desktop.ask('wrenlow:login')
  await openLink(ownerLink)
  // Imported after the start, so that it belongs to the same set of module instances as signIn.
  const { requestServiceNarration } = await import('./script-client')
  const speak = () => signIn.askAsReporter(({ sessionId }) => requestServiceNarration(sessionId, { text: 'Hello' }))
  const spoken = await speak()
  expect(spoken).toHaveProperty('wav')
  // The host is not told. It learns of the end from the refusal of its next request, renews the
  // session and asks again, so the caller sees the usual answer.
  service.accounts.endReporting()
  expect(await speak()).toEqual(spoken)
  const narrate = 'POST /api/v1/tavrix/narrate'
  service.steer(narrate, { answer: { status: 401 } })
  const before = service.to(narrate).length
  // Two requests: the first, and one more under a new session. A second refusal is handed back, so
  // a service that keeps refusing is not asked for ever. The count is right because array elements
  // are evaluated in order, after speak has ended.
  expect([await speak(), service.to(narrate).length - before]).toEqual([{ error: 'Narration server returned 401' }, 2])
  service.steer(narrate)
  expect([await speak(), service.to(narrate).length - before]).toEqual([spoken, 3])
})

test('an owner whose sign-in has expired cannot report, and is told apart from one without a connection', async () => {
  await desktop.ask('wrenlow:login')
  await openLink(ownerLink)
  const session = 'POST /api/v1/tavrix/session'
  service.steer(session, { answer: 'cut' })
  // A cut connection gives no session either, but it is no expiry and the owner stays signed in.
  expect([await signIn.ensureReporterSession(), signIn.isReporterAuthExpired(), (await status()).loggedIn]).toEqual([null, false, true])
  service.steer(session)
  // Now the service answers and does not know the token, so the sign-in is cleared and marked as
  // expired.
  service.accounts.owners.delete('owner-token')
  expect([await signIn.ensureReporterSession(), signIn.isReporterAuthExpired(), (await status()).loggedIn]).toEqual([null, true, false])
  service.accounts.owners.set('owner-token', { id: 'owner-1', name: 'Ada Park', repos: [] })
})

test('without the service’s address, signing in says so', async () => {
  vi.stubEnv('WRENLOW_API_URL', '')
  await start()
  await desktop.ask('wrenlow:login')
  await openLink(ownerLink)
  // Both ways are tried, the login and the link. Each shows a box that names the missing variable,
  // hence two details, and no page is opened.
  expect([desktop.boxes.map(({ detail }) => detail), desktop.openedUrls, await status()])
    .toEqual([[expect.stringContaining('WRENLOW_API_URL'), expect.stringContaining('WRENLOW_API_URL')], [], nobody])
  vi.stubEnv('WRENLOW_API_URL', service.url)
})
