/*
 * Drives the script operations through `desktop.ask`, as the editor would, against a companion
 * service that notes each request it receives. Every test starts with freshly loaded host modules
 * and without the stored files named below, while the service lives through the whole run. A test
 * that steers one of the service's answers therefore has to steer it back, and one that records
 * has to reckon with the script that is then written by itself. That script causes an upload and a
 * write request of its own, which the helpers wait for so that counts stay exact. The last tests
 * call the title functions directly.
 */
import { eventually } from '../../testing/eventually'
import { userDataDir } from '../../testing/own-user-data'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import type { CapturedEvent } from '../../bridge/records'
import { scriptWishKey, type ScriptParts } from '../../bridge/script-records'
import type { DesktopWindow } from '../../desktop/desktop'
import { startCompanionService, type CompanionService } from '../../testing/companion-service/service'
import type { HostDesktop } from '../../testing/host-desktop'
import { titleFromEvents, titleFromScript } from './script-parts'

/**
 * These keys serve two ends: `service.to` lists the requests that came to one, and `service.steer`
 * changes how it is answered.
 */
const upload = 'POST /api/v1/capture-sessions'
const write = 'POST /api/v1/capture-sessions/:id'
const testerSession = 'GET /api/v1/extension/session/:id'
const steps: CapturedEvent[] = [{ t: 0, type: 'navigate', label: 'Orders | Acme' }, { t: 2000, type: 'click', label: 'Save' }]

/**
 * The service is started once; the desktop and the modules below are replaced before each test.
 * The modules are declared by type only, because a plain import would hold on to an instance from
 * before the reset.
 */
let service: CompanionService
let desktop: HostDesktop
let signIns: typeof import('../service/stored-sign-ins')
let signIn: typeof import('../service/sign-in')
let sessions: typeof import('../steps/capture-session')

beforeAll(async () => {
  service = await startCompanionService()
  // Set before `beforeEach` loads the modules afresh, so what they read from the environment while
  // loading is already in place.
  vi.stubEnv('WRENLOW_API_URL', service.url)
  vi.stubEnv('CORVANE_MERGE_MS', '1')
})
afterAll(() => service.close())
// Order matters: files go first, then the loaded modules, and only then are the new ones imported,
// so none of them can start from what an earlier test stored or remembered. The handlers are
// registered last, once the desktop is there.
beforeEach(async () => {
  for (const name of ['auth', 'tester', 'parts', 'series', 'last-session', 'ready-scripts']) rmSync(join(userDataDir, `wrenlow-${name}.json`), { force: true })
  service.received.splice(0)
  // Gives the later imports new module state; the owner held in `bridge-owner`, for one, is null
  // again.
  vi.resetModules()
  const { useHostDesktop } = await import('../../testing/host-desktop')
  desktop = useHostDesktop(userDataDir)
  signIns = await import('../service/stored-sign-ins')
  signIn = await import('../service/sign-in')
  sessions = await import('../steps/capture-session')
  ;(await import('./scripts-ipc')).registerScriptsIpc()
  // The function returned below runs after the test and waits for pending saves, which could
  // otherwise write a file after the next test has removed it. Both waiting functions are fetched
  // here, so they still belong to these instances when a test resets the modules itself.
  const { whenPartsAreSaved } = await import('./script-parts')
  const { whenLastCaptureSessionIsSaved } = await import('../steps/last-capture-session')
  return async () => void await Promise.all([whenPartsAreSaved(), whenLastCaptureSessionIsSaved()])
})

/**
 * Without an argument the owner has no repository chosen, which is what the refusals below rely
 * on.
 */
const beOwner = (selectedRepoId?: string) => signIn.signOwnerIn({ token: 'owner-token', userId: 'owner-1', name: 'Ada Park', selectedRepoId })
const beTester = (sessionId: string, selectedRepoId?: string) => signIn.signTesterIn({ sessionId, name: 'Tom', email: '', selectedRepoId })

/** A whole recording with these steps. Answers its session. */
async function record(events = steps, takeName: string | null = null): Promise<string> {
  // The session names no repository, so an issue about it falls back to the one chosen at sign-in.
  const id = sessions.startCaptureSession('', '')
  const { createdAt } = sessions.getActiveCaptureSession()!
  sessions.markCaptureVideoStart({ startedAt: Date.now(), at: (moment) => moment - createdAt }, takeName)
  sessions.stopCaptureSession(id)
  // The steps arrive after the stop, and only then is the session finalized. Finalizing also sets
  // off the script that comes by itself, which may still be under way when this returns.
  sessions.takeUpload({ type: 'events:upload', sessionId: id, events })
  await eventually(() => expect(sessions.getActiveCaptureSession()!.finalized).toBe(true))
  return id
}

/** A script comes by itself some time after its recording, and would take the place of what is done to that part meanwhile. */
async function whenWritten(): Promise<void> {
  const { readScriptParts } = await import('./script-parts')
  // An empty list passes at once, so this waits only for parts that are already listed.
  await eventually(async () => expect((await readScriptParts()).every(({ script }) => script)).toBe(true))
}

/** Its steps have been sent by themselves, too: that must not happen in the next test. */
async function recordAndSend(): Promise<void> {
  await record()
  // Exactly one, as the list of requests was emptied before the test; a request made afterwards by
  // the test is the second.
  await eventually(() => expect(service.to(upload)).toHaveLength(1))
}

// Each row signs somebody in and states the whole answer. The two rows with 'repo-old' belong
// together: when the service answers, a choice it no longer lists gives way to 'repo-shop'; when
// the connection is cut, the stored choice stands and access is still granted.
test.each<[who: string, prepare: () => unknown, answer: object]>([
  ['nobody', () => {}, { ok: false, reason: 'signed-out', error: 'Sign in to Wrenlow first.' }],
  ['an owner', () => beOwner('repo-docs'), { ok: true, as: 'owner', repoId: 'repo-docs' }],
  ['a tester who has chosen', () => beTester('tester-session', 'repo-shop'), { ok: true, as: 'tester', repoId: 'repo-shop' }],
  ['a tester whose choice is gone', () => beTester('tester-session', 'repo-old'), { ok: true, as: 'tester', repoId: 'repo-shop' }],
  ['a tester whose session has ended', () => beTester('old'), { ok: false, reason: 'tester-ended', error: expect.stringContaining('has ended') }],
  ['a tester whose owner does not allow it', () => {
    service.accounts.testers.set('quiet', { testerName: 'Q', testerEmail: '', tavrixEnabled: false, repos: [] })
    return beTester('quiet')
  }, { ok: false, reason: 'tester-off', error: expect.stringContaining('Members → Testers') }],
  ['a tester while nobody answers', () => {
    service.steer(testerSession, { answer: 'cut' })
    return beTester('tester-session', 'repo-old')
  }, { ok: true, as: 'tester', repoId: 'repo-old' }],
])('the AI writes for %s as the service says', async (_who, prepare, answer) => {
  await prepare()
  expect(await desktop.ask('corvane:ai-access')).toEqual(answer)
  // Takes back the cut connection of the last row. The rows that steered nothing are not affected.
  service.steer(testerSession)
})

test('a tester’s new repository is kept, and windows hear of it', async () => {
  await beTester('tester-session')
  // Drops what signing in has announced by itself, so the exact comparison below sees only what
  // the access question sends.
  desktop.sent.length = 0
  await desktop.ask('corvane:ai-access')
  expect(desktop.sent).toEqual([['wrenlow:auth-changed', await signIns.getAuthStatus()]])
  expect(await signIns.getAuthStatus()).toMatchObject({ selectedRepoId: 'repo-shop', selectedRepoName: 'acme/shop' })
})

describe('what stops a request before the AI', () => {
  // Returns a function, so that the request is made after the row's `prepare` and not while the
  // table is built.
  const asking = (channel: string, ...args: unknown[]) => () => desktop.ask(channel, ...args)
  const script = asking('corvane:generate-script', {})
  // The rows also fix the order of the checks: an issue without a title and a next part after
  // nothing are refused with nobody signed in, and an empty chat is refused without a repository.
  test.each<[what: string, prepare: () => unknown, ask: () => Promise<unknown>, error: string]>([
    ['an issue without a title', () => {}, asking('corvane:create-issue', { title: ' ', body: '' }), 'Title required.'],
    ['an issue for nowhere', () => beOwner(), asking('corvane:create-issue', { title: 'T', body: '' }), 'No repo selected for this recording.'],
    ['a script without a repository', () => beOwner(), script, 'Select a repo first — the script is written from its QUENBY.md.'],
    ['a script without steps', () => beOwner('repo-shop'), script, 'No captured events yet.'],
    ['a chat that says nothing', () => beOwner(), asking('corvane:refine-script', { messages: [], currentScript: '' }), 'No message to send.'],
    ['steps that the service does not take', async () => {
      await beOwner('repo-shop')
      service.steer(upload, { answer: { status: 500 } })
      // The upload that follows the recording by itself is steered as well. Waiting for it here
      // keeps it from arriving after the steering has ended, or in the next test.
      await recordAndSend()
    }, script, 'Failed to save capture session (Wrenlow answered 500). Try again in a moment.'],
    ['steps while nobody answers', async () => {
      await beOwner('repo-shop')
      service.steer(upload, { answer: 'cut' })
      await recordAndSend()
    }, script, 'Failed to save capture session. Wrenlow cannot be reached. Check your connection, then try again.'],
    ['a next part after nothing', () => {}, asking('corvane:start-next-part', {}), "Nothing to continue from yet. Write this recording's script first, then record the next part."],
  ])('%s', async (_what, prepare, ask, error) => {
    await prepare()
    expect(await ask()).toEqual({ ok: false, error })
    // No row may reach the AI, neither by the question asked nor by the script that follows a
    // recording.
    expect(service.to(write)).toEqual([])
    service.steer(upload)
  })
})

test('an owner whose sign-in ends meanwhile is signed out at the next refusal', async () => {
  service.accounts.owners.set('short', { id: 'owner-3', name: 'Sam', repos: [] })
  await signIn.signOwnerIn({ token: 'short', userId: 'owner-3', name: 'Sam', selectedRepoId: 'repo-shop' })
  await record()
  // The automatic script has to be through before the write request is steered, or it would meet
  // the 500 too.
  await whenWritten()
  service.steer(write, { answer: { status: 500 } })
  expect(await desktop.ask('corvane:generate-script', {})).toEqual({ ok: false, error: 'Script API 500' })
  service.steer(write)
  // The refusal made the host ask once who the owner is. The token still holds, so a failure of
  // the service alone signs nobody out.
  await eventually(() => expect(service.to('GET /api/v1/me')).toHaveLength(1))
  expect((await signIns.getAuthStatus()).loggedIn).toBe(true)
  service.accounts.owners.delete('short')
  expect(await desktop.ask('corvane:generate-script', {})).toMatchObject({ ok: false })
  // The sign-out comes after the refusal has been answered, so it has to be awaited separately.
  await eventually(async () => expect((await signIns.getAuthStatus()).loggedIn).toBe(false))
})

test('an extension’s owner whose sign-in has ended gives way to whoever is signed in here', async () => {
  await beOwner('repo-shop')
  await record()
  await whenWritten()
  const { useExtensionOwner } = await import('../service/bridge-owner')
  // From here on this owner is used in place of Ada Park, whose sign-in remains stored.
  useExtensionOwner({ id: 'owner-3', name: 'Sam', token: 'ended' })
  expect(await desktop.ask('corvane:generate-script', {})).toMatchObject({ ok: false })
  // The whole question is repeated: the first refusal only starts the check that puts the stored
  // owner back, and until that is done further questions may fail too.
  await eventually(async () => expect(await desktop.ask('corvane:generate-script', {})).toMatchObject({ ok: true }))
  expect((await signIns.getAuthStatus()).name).toBe('Ada Park')
})

// Follows one walkthrough from six recordings to clearing, using the same handlers throughout. The
// request counts run on: six automatic scripts, then a seventh for the recording made after the
// next part was announced.
test('a walkthrough in parts: the next script knows the last ones, and five are kept', async () => {
  await beOwner('repo-shop')
  const parts = () => desktop.ask<ScriptParts>('corvane:get-parts')
  for (let part = 1; part <= 6; part++) {
    await record([{ t: 0, type: 'page', label: `Page ${part} – Acme` }])
    // Waits for the script request of this part before the next recording begins, so the parts
    // follow one another in a known order.
    await eventually(() => expect(service.to(write)).toHaveLength(part))
  }
  // Five of six are kept, which drops Page 1. Page 6 is the open recording and no earlier part of
  // itself, so pages 2 to 5 remain, each with a script of 30 characters.
  await eventually(async () => expect((await parts()).parts.map(({ title, chars }) => `${title} ${chars}`))
    .toEqual(['Page 2 30', 'Page 3 30', 'Page 4 30', 'Page 5 30']))
  await whenWritten()

  expect(await desktop.ask('corvane:start-next-part', { script: ' Said by me. ' })).toEqual({ ok: true })
  // The open recording is still Page 6; announcing a next part does not turn it into one.
  expect((await parts()).continuing).toBe(false)
  await record()
  await eventually(() => expect(service.to(write)).toHaveLength(7))
  // The script that came by itself did not end the series; only the one asked for with a mode
  // does, below.
  expect((await parts()).continuing).toBe(true)
  await desktop.ask('corvane:generate-script', { partsMode: 'continue' })
  // With the seventh recording kept, Page 2 has dropped out and 3 to 6 precede it. Page 6 carries
  // the text handed over when the next part was announced, without its outer spaces.
  expect(service.to(write).at(-1)!.body).toMatchObject({
    partsMode: 'continue', timed: true, repoId: 'repo-shop',
    previousParts: [{ title: 'Page 3' }, { title: 'Page 4' }, { title: 'Page 5' }, { title: 'Page 6', script: 'Said by me.', events: [{ type: 'page' }] }],
  })
  expect((await parts()).continuing).toBe(false)

  // Only the first recording after it is the next part.
  await desktop.ask('corvane:start-next-part', {})
  await record()
  expect((await parts()).continuing).toBe(true)
  await record()
  expect((await parts()).continuing).toBe(false)

  // It is called off by leaving the bar before it is recorded, and not afterwards.
  const { callOffNextPart } = await import('./script-parts')
  // Makes the same call that `registerScriptsIpc` hooks to leaving the bar.
  const leaveBar = () => callOffNextPart(sessions.getActiveCaptureSession())
  await desktop.ask('corvane:start-next-part', {})
  await leaveBar()
  await record()
  expect((await parts()).continuing).toBe(false)
  await desktop.ask('corvane:start-next-part', {})
  await record()
  await leaveBar()
  expect((await parts()).continuing).toBe(true)
  // A script still under way could save its part again after the clearing.
  await whenWritten()
  await desktop.ask('corvane:clear-parts')
  expect((await parts()).parts).toEqual([])
})

test('the script that comes by itself is asked for like any other, and not without steps', async () => {
  const { appSettings } = await import('../settings-ipc')
  appSettings.set(scriptWishKey, { lang: 'en', style: 'tour', gender: 'male' })
  await beOwner('repo-shop')
  // This recording has no steps and must leave no trace at the service: the counts below allow one
  // upload and one script for two recordings.
  await record([])
  await record()
  await eventually(() => expect(service.to(write)).toHaveLength(1))
  expect(service.to(upload)).toHaveLength(1)
  // Compares the whole body, so the wish from the settings arrives complete and no parts mode or
  // earlier parts are sent along.
  expect(service.to(write)[0]!.body).toEqual({ timed: true, lang: 'en', style: 'tour', gender: 'male', repoId: 'repo-shop', durationSec: expect.any(Number) })
})

test('each script waits for its own recording, also while a retake is open and through a restart', async () => {
  await beOwner('repo-shop')
  const { currentRecording } = await import('../library/current-recording')
  const { keepWindow } = await import('../windows/window-registry')
  // Just enough of a window to be registered and told something; `send` notes what the editor
  // would hear.
  const editor = { on() {}, isGone: () => false, send: vi.fn() }
  keepWindow('editor', editor as unknown as DesktopWindow)
  // Acts as the editor opening a video: asking for the parts is what makes the host offer waiting
  // scripts. Clearing first limits `told` to this opening.
  const open = async (path: string) => {
    currentRecording.videoPath = path
    editor.send.mockClear()
    await desktop.ask('corvane:get-parts')
  }
  const told = () => editor.send.mock.calls.map(([, { sessionId }]) => sessionId)
  // Reads the file itself, since that is what a restart has to go by. While it does not exist yet,
  // the read throws and `eventually` tries again.
  const written = (count: number) => eventually(() => expect(Object.keys(JSON.parse(readFileSync(waiting, 'utf8')))).toHaveLength(count))
  const waiting = join(userDataDir, 'wrenlow-ready-scripts.json')

  await open('/r/recording-1700000010000.mp4')
  // Two takes within ten seconds.
  const [first, retake] = [await record(steps, 'recording-1700000000000'), await record(steps, 'recording-1700000010000')]
  await written(2)
  // Both scripts are kept, but the editor shows the video named like the second take and hears
  // only of that one.
  expect(told()).toEqual([retake])
  await open('/r/holiday.mp4')
  expect(told()).toEqual([])
  // Stands for a restart: all module state is gone and only the stored file remains. The window
  // and the open video have to be set again on the new instances.
  vi.resetModules()
  const { offerReadyScripts } = await import('./first-script')
  ;(await import('../windows/window-registry')).keepWindow('editor', editor as unknown as DesktopWindow)
  ;(await import('../library/current-recording')).currentRecording.videoPath = '/moved/recording-1700000000000.mp4'
  await (await import('../../testing/host-desktop')).useHostDesktop(userDataDir)
  // Called directly, because the handlers have not been registered on the new instances.
  await offerReadyScripts()
  // The video lies in another folder now; its file name still leads to the first take's session.
  expect(told()).toEqual([first])
  await written(1)
})

test('a script that was asked for waits when the editor was left before it came', async () => {
  await beOwner('repo-shop')
  const sessionId = await record(steps, 'recording-1700000000000')
  // The automatic script is done before the editor is registered, so `send` can only hear of the
  // scripts asked for below.
  await whenWritten()
  const { currentRecording } = await import('../library/current-recording')
  const { keepWindow } = await import('../windows/window-registry')
  const editor = { on() {}, isGone: () => false, send: vi.fn() }
  keepWindow('editor', editor as unknown as DesktopWindow)
  currentRecording.videoPath = '/r/recording-1700000000000.mp4'
  await desktop.ask('corvane:generate-script', {})
  // While the page is there it gets the script as the answer to its question, and nothing is
  // announced.
  expect(editor.send).not.toHaveBeenCalled()
  // Now `page.isGone()` holds when the script arrives, so it is kept, and the editor showing this
  // take is told of it.
  desktop.isPageGone = true
  await desktop.ask('corvane:generate-script', {})
  expect(editor.send).toHaveBeenCalledExactlyOnceWith('corvane:script-ready', expect.objectContaining({ sessionId, script: expect.any(String), takeName: 'recording-1700000000000' }))
})

test('parts that cannot be read are none', async () => {
  // One usable entry, one whose id is a number and one null. Only the first survives, and its
  // missing fields become null, 0 or an empty script of 0 characters.
  writeFileSync(join(userDataDir, 'wrenlow-parts.json'), '[{"sessionId":"a","events":[]},{"sessionId":7},null]')
  writeFileSync(join(userDataDir, 'wrenlow-series.json'), '{"continueNext":"yes"}')
  expect(await desktop.ask('corvane:get-parts')).toEqual({ parts: [{ sessionId: 'a', title: null, durationSec: null, chars: 0, finishedAt: 0 }], continuing: false })
})

test('an issue says how its recording was made', async () => {
  sessions.setBridgeTester({ name: 'Tom', email: 'tom@example.com', sessionId: 'tester-session' })
  const id = sessions.startCaptureSession('repo-shop', 'acme/shop')
  sessions.markCaptureVideoStart({ startedAt: Date.now(), at: () => 0 })
  // The cut takes 4,600 ms off 65,000, which leaves 60,400. Times are shown to the nearest second:
  // 60.4 becomes 1:00, and the cut's end at 5.6 becomes 0:06.
  sessions.stopCaptureSession(id, { originalDurationMs: 65_000, finalDurationMs: 60_400, cutRanges: [{ startMs: 1000, endMs: 5600 }] })
  // Two uploads for one session under different client ids are what the details count as two
  // profiles.
  for (const clientId of ['a', 'b']) sessions.takeUpload({ type: 'events:upload', sessionId: id, clientId, events: [{ t: 0, type: 'click', client: clientId }] })
  expect(await desktop.ask('corvane:issue-context')).toMatchObject({ details: [
    expect.stringMatching(/^app: Tavrix \d.* · linux /), `session: ${id}`, 'repo: acme/shop', expect.stringMatching(/^recorded at: \d{4}-.*Z$/),
    'tester: Tom <tom@example.com>', 'chrome profiles: 2', 'length: 1:05 recorded → 1:00 after cuts', 'cuts: 0:01–0:06',
  ] })
})

// A title ends before a separator with spaces around it, so the hyphen inside "Sign-in" stays.
// When nothing is left in front of the separator there is no title, and 70 letters are cut to 60.
test.each([
  ['Billing | Acme', 'Billing'], ['Sign-in - Portal', 'Sign-in'], ['  ', undefined], ['| Acme', undefined], ['x'.repeat(70), 'x'.repeat(60)],
])('a page called %j gives a part the title %j', (label, title) => {
  // The click comes first and has a label too, but only the page may give the title.
  expect(titleFromEvents([{ t: 0, type: 'click', label: 'No page' }, { t: 1, type: 'page', label }])).toBe(title)
})

// Cues in brackets are skipped and the first sentence is taken. The danda ends a sentence as a
// full stop does, while the point in "1.5" does not. The long row has 63 characters: 57 are kept
// and the ellipsis follows.
test.each([
  ['[@0:03] Welcome back. Today we look at exports.', 'Welcome back.'], ['[Smile] नमस्ते। आज', 'नमस्ते।'], ['Version 1.5 is here', 'Version 1.5 is here'],
  [`${'word '.repeat(11)}and more`, `${'word '.repeat(11)}an…`], ['[@1:02.5]', undefined],
])('a script that begins %j gives the title %j', (script, title) => {
  expect(titleFromScript(script)).toBe(title)
})

// Guards the running time more than the result: work that grows with the square of the length
// would not finish here in reasonable time.
test('no title holds up the host, however long the text is that it comes from', () => {
  // To look at each beginning in these takes minutes.
  expect(titleFromEvents([{ t: 0, type: 'page', label: `a${'\u00a0'.repeat(400_000)}b` }])).toBe('a')
  // No bracket is ever closed, so there is no cue to skip, and the text is cut like any long one:
  // 28 pairs and one more bracket make 57 characters before the ellipsis.
  expect(titleFromScript('[A'.repeat(400_000))).toBe(`${'[A'.repeat(28)}[…`)
})
