/*
 * Asks the report handlers the way a page does, against a companion service started for these
 * tests, and compares what the page is told with what the service received. The service and the
 * user data folder are shared by all tests, while the host's modules are loaded anew for each.
 * Before each test the steered routes are reset, the received requests emptied, and owner and
 * tester signed out. A test then signs somebody in, steers a route to fail where it needs to, and
 * looks at the answer. Uploads outlast the answer to a submission, so they are awaited before
 * their requests are read.
 */
import { userDataDir } from '../../testing/own-user-data'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { FiledReport, PendingReport, ReportFile, ReportSessionInfo, ReportSubmission } from '../../bridge/report-records'
import type { DesktopWindow } from '../../desktop/desktop'
import { startCompanionService, type CompanionService } from '../../testing/companion-service/service'
import type { HostDesktop } from '../../testing/host-desktop'
import { writeShortVideo } from '../../testing/short-video'

const recordings = join(userDataDir, 'recordings')
const repos = 'GET /api/v1/extension/repos'
const session = 'POST /api/v1/tavrix/session'
const filing = 'POST /api/v1/extension/report'
const attaching = 'POST /api/v1/extension/report/:id/media'

let service: CompanionService
let desktop: HostDesktop
let signIn: typeof import('../service/sign-in')
let uploads: typeof import('./media-upload')

beforeAll(async () => {
  service = await startCompanionService()
  // Set before the host's modules are imported, which happens only in beforeEach.
  vi.stubEnv('WRENLOW_API_URL', service.url)
  mkdirSync(recordings, { recursive: true })
})
afterAll(() => service.close())
beforeEach(async () => {
  // Steering without an answer takes back what an earlier test had set for the route.
  for (const route of [repos, session, filing]) service.steer(route)
  // Empties the list in place, so the service goes on adding to the same array.
  service.received.splice(0)
  // Has to come before the imports below. They then give fresh modules, and state such as a
  // pending report does not pass from one test to the next.
  vi.resetModules()
  desktop = (await import('../../testing/host-desktop')).useHostDesktop(userDataDir)
  signIn = await import('../service/sign-in')
  uploads = await import('./media-upload')
  ;(await import('./report-ipc')).registerReportIpc()
  await signIn.signOwnerOut()
  await signIn.signTesterOut()
})

const owner = () => signIn.signOwnerIn({ token: 'owner-token', userId: 'owner-1', name: 'Ada Park' })
const tester = (sessionId = 'tester-session') => signIn.signTesterIn({ sessionId, name: 'Tom Quist', email: '' })
const payload = () => desktop.ask<ReportSessionInfo>('wrenlow:report-payload')
const report: ReportSubmission = { repoId: 'repo-tavrix', type: 'BUG', description: 'It stops', metadata: { product: 'tavrix' } }
const submit = (more: Partial<ReportSubmission> = {}) => desktop.ask<FiledReport>('wrenlow:submit-report', { ...report, ...more })

test('who may report is told from who is signed out, expired, ended or cut off', async () => {
  expect(await payload()).toMatchObject({ sessionId: null, authExpired: false, repos: [] })
  expect(await submit()).toEqual({ ok: false, error: 'Not signed in' })

  await owner()
  // Kept because its session id is what the steered route below turns away.
  const first = await payload()
  expect(first).toMatchObject({ reporterName: 'Ada Park', repos: expect.arrayContaining([expect.objectContaining({ fullName: 'Wrenlow/Tavrix' })]) })
  // The service has forgotten the session, but takes the sign-in.
  service.steer(repos, { answer: ({ query }) => (query.get('sessionId') === first.sessionId ? { status: 404 } : { data: [] }) })
  expect((await payload()).sessionId).not.toBe(first.sessionId)
  // Now the lookup of repos breaks off while a session is at hand, so the name is still known and
  // only the reach is lost.
  service.steer(repos, { answer: 'cut' })
  expect(await payload()).toMatchObject({ reporterName: 'Ada Park', unreachable: true })

  await owner()
  // Here no session can be had at all: the same broken connection leaves no reporter, and a
  // submission names the reach as its reason instead of "Not signed in".
  service.steer(session, { answer: 'cut' })
  expect(await payload()).toMatchObject({ sessionId: null, unreachable: true })
  expect(await submit()).toEqual({ ok: false, error: expect.stringMatching(/^Wrenlow cannot be reached/) })
  // Signed in while the session route is still cut. Once the routes answer again, the service
  // turns this token down, which has to read as expired and not as out of reach.
  await signIn.signOwnerIn({ token: 'forgotten', userId: 'owner-1', name: 'Ada Park' })
  service.steer(session)
  service.steer(repos)
  expect(await payload()).toMatchObject({ sessionId: null, authExpired: true })
  await tester('ended')
  expect(await payload()).toMatchObject({ sessionId: null })
  // An ended tester session is an answer from the service, so it must not be shown as a lost
  // connection.
  expect((await payload()).unreachable).toBeUndefined()
})

test('a report takes the host’s files along, and its media follow; what cannot be sent is named', async () => {
  const [video, voice] = [join(recordings, 'take.mp4'), join(recordings, 'voice.m4a')]
  await writeShortVideo(video)
  // Written with spaces on purpose: the compact text expected further down shows that the file was
  // parsed and written anew.
  writeFileSync(`${video}.cursor.json`, '{ "samples": [] }')
  writeFileSync(voice, 'voice')
  await tester()
  const filed = await submit({
    appFiles: [{ name: 'project.json', text: '{}' }],
    media: [{ path: voice, kind: 'narration' }, { path: '/etc/passwd', kind: 'recording' }, { path: video, kind: 'recording-proxy' }, { path: video, kind: 'recording' }],
  })
  expect(filed).toMatchObject({ ok: true, issueNumber: expect.any(Number) })
  // The submission has been answered, yet its media are still on their way.
  expect(uploads.isUploadingMedia()).toBe(true)
  await uploads.mediaUploaded()

  const { sessionId, metadata } = service.to(filing)[0].body as { sessionId: string; metadata: Record<string, string> }
  expect([sessionId, metadata.product]).toEqual(['tester-session', 'tavrix'])
  // The first that is no voice is not for the page to read, so there is no cursor.
  expect((JSON.parse(metadata.appFiles) as ReportFile[]).map(({ name }) => name)).toEqual(['project.json', 'debug.log'])
  const { media } = service.to(attaching)[0].body as { media: string }
  // The entries keep the order in which they were submitted. One that cannot be sent carries an
  // error in place of url and bytes, and does not hold up those after it. The proxy arrives as the
  // smaller replay copy, the recording under its own name.
  expect(JSON.parse(media)).toEqual([
    { name: 'voice.m4a', kind: 'narration', error: 'unsupported file type' },
    { name: 'passwd', kind: 'recording', error: 'file not readable' },
    { name: 'take.replay.mp4', kind: 'replay-video', url: expect.any(String), bytes: expect.any(Number) },
    { name: 'take.mp4', kind: 'recording', url: expect.any(String), bytes: expect.any(Number) },
  ])

  // Not awaited yet, so that the next check falls in the time before the report is filed.
  const sending = submit({ media: [{ path: video, kind: 'recording-proxy' }] })
  // Whoever closes the application meanwhile still means it.
  expect(uploads.isUploadingMedia()).toBe(true)
  await sending
  await uploads.mediaUploaded()
  const last = service.to(filing)[1].body as { metadata: Record<string, string> }
  // The telemetry stands first because this submission brings no files of its own, and the log
  // comes after it.
  expect(JSON.parse(last.metadata.appFiles)[0]).toEqual({ name: 'cursor-telemetry.json', text: '{"samples":[]}' })

  service.steer(filing, { answer: { status: 403, error: 'You may not file there.' } })
  expect(await submit({ media: [{ path: video, kind: 'recording' }] })).toEqual({ ok: false, error: 'You may not file there.' })
  // With the filing refused, the video is never begun, so there is nothing to wait for.
  expect(uploads.isUploadingMedia()).toBe(false)
})

test('a report is filed once, also where the service has refused to look for similar ones', async () => {
  await owner()
  const similar = 'POST /api/v1/reports/similar'
  service.steer(similar, { answer: { status: 404 } })
  expect(await desktop.ask('wrenlow:find-similar-issues', { repoId: 'repo-tavrix', text: 'It stops' })).toBeNull()
  service.steer(similar)
  expect(await submit()).toMatchObject({ ok: true })
  // The refused search must leave nothing behind that would make the submission file twice.
  expect(service.to(filing)).toHaveLength(1)
})

test('the menu’s report opens in the window in front, or in Home with that window’s picture', async () => {
  const { openReportSheet, takePendingReport } = await import('./report-command')
  const { keepWindow } = await import('../windows/window-registry')
  const { getDesktop } = await import('../running-desktop')
  // The windows read this variable at each call, so changing it later turns Home into a page that
  // still loads.
  let isLoading = false
  const window = (title: string, capture: () => Promise<Buffer>) => ({
    title, capture, isGone: () => false, isVisible: () => true, isMinimized: () => false, isLoading: () => isLoading,
    on: () => () => {}, raise() {}, focus() {}, send: vi.fn(),
  }) as unknown as DesktopWindow
  // Only the bar gives a picture with content.
  const [home, editor, bar] = [window('Home', async () => Buffer.from('')), window('Editor', async () => Buffer.from('')), window('Bar', async () => Buffer.from('png'))]
  keepWindow('home', home)
  keepWindow('editor', editor)
  keepWindow('hud-overlay', bar)
  // Replaces the method on the running desktop itself, where openReportSheet looks for the focused
  // window.
  const inFront = (focused: DesktopWindow | null) => Object.assign(getDesktop(), { focusedWindow: () => focused })
  const opened = (page: DesktopWindow) => vi.mocked(page.send).mock.lastCall

  inFront(editor)
  await openReportSheet()
  expect(opened(editor)).toEqual(['wrenlow:open-report-inline', {}])
  inFront(bar)
  await openReportSheet()
  // The three bytes of 'png' become 'cG5n' in base64.
  const fromBar: PendingReport = { screenshot: `data:image/png;base64,${btoa('png')}`, source: 'Recorder HUD' }
  expect(opened(home)).toEqual(['wrenlow:open-report-inline', fromBar])
  // Home was listening and has been sent the report, so none may be left for it to take a second
  // time.
  expect(takePendingReport(home)).toBeNull()

  // A page that loads asks for it.
  isLoading = true
  inFront(null)
  await openReportSheet()
  // The one call is the earlier report from the bar. While Home loads, nothing is sent to it.
  expect(home.send).toHaveBeenCalledOnce()
  // The order matters: the editor gets null without using the report up, Home then takes it, and
  // the second time Home finds none.
  expect([takePendingReport(editor), takePendingReport(home), takePendingReport(home)]).toEqual([null, { screenshot: null, source: 'Tavrix' }, null])
})
