/*
 * Runs the three client modules over HTTP against a companion service started for this suite, so
 * that paths, headers, statuses and broken connections are tested along with the parsing. A table
 * covers the answers: each row steers one route, makes one call, compares the result and puts the
 * route back. The tests after it look the other way, at the requests that the service received.
 * All of them share one service and one merged client, and the record of requests is emptied
 * before each test.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { startCompanionService, type CompanionService } from '../../testing/companion-service/service'
import type { Steering } from '../../testing/stand-in-service'

let service: CompanionService
/**
 * The typeof imports are types alone and load nothing; the modules themselves are loaded in
 * beforeAll.
 */
let client: typeof import('./service-client') & typeof import('./script-client') & typeof import('./report-client')

// The order matters. The service must run before its address is known, and the address must be in
// the environment before the clients are loaded. A static import at the top would load them ahead
// of both steps.
beforeAll(async () => {
  service = await startCompanionService()
  vi.stubEnv('WRENLOW_API_URL', service.url)
  client = { ...await import('./service-client'), ...await import('./script-client'), ...await import('./report-client') }
})
afterAll(() => service.close())
// splice(0) empties the array in place, so the service goes on recording into the same one.
// Without this, service.to(script)[0] could be a request from an earlier row.
beforeEach(() => void service.received.splice(0))

const owner = { token: 'owner-token' }
const tester = { testerSessionId: 'tester-session' }
/**
 * The 1500 milliseconds come back as 0:01.5 in the script that the service writes for this step.
 */
const step = { t: 1500, type: 'click', label: 'Save' }
const report = { sessionId: 'tester-session', repoId: 'repo-shop', type: 'BUG' as const, description: 'It stops', metadata: {} }
const turn = { sessionId: 'tester-session', repoId: 'repo-shop', messages: [], conversationId: null, screenshots: [], context: null }
const search = { sessionId: 'tester-session', repoId: 'repo-shop', text: 'the export stops at the last second' }

const dead: Steering = { answer: 'cut' }
/**
 * Promises 1000 bytes and delivers 60. The status and headers arrive intact, so fetch succeeds and
 * the failure comes while the body is read. Since 60 is more than the 44 bytes of a WAV header,
 * the length check cannot be what turns the voice away.
 */
const cutShort: Steering = { answer: { content: Buffer.alloc(60), headers: { 'content-length': '1000' } } }
/**
 * Without an error text the client has to build its own sentence from the status, which is how
 * rows come to expect "Script API 502".
 */
const says = (status: number, error?: string): Steering => ({ answer: { status, error } })
const data = (data: unknown): Steering => ({ answer: { data } })
/**
 * Matches a part of the sentence, so the advice that follows it can change without touching the
 * rows.
 */
const unreachable = expect.stringContaining('Wrenlow cannot be reached')

const repos = 'GET /api/v1/repos'
const me = 'GET /api/v1/me'
const testerSession = 'GET /api/v1/extension/session/:id'
const script = 'POST /api/v1/capture-sessions/:id'
const questions = 'POST /api/v1/capture-sessions/:id/note-questions'
const narrate = 'POST /api/v1/tavrix/narrate'
const chat = 'POST /api/v1/ai/report-chat'
const similar = 'POST /api/v1/reports/similar'
const filing = 'POST /api/v1/extension/report'
const issue = 'POST /api/v1/tavrix/issue'

/**
 * These calls are wrapped in functions because the table below is built while tests are being
 * collected, before beforeAll has filled client. Reading client.checkServiceToken directly in a
 * row would fail on undefined.
 */
const checkToken = () => client.checkServiceToken('owner-token')
const isEnded = () => client.isTesterSessionEnded('tester-session')
const writeScript = () => client.requestCaptureScript(owner, 'steps', {})
const askQuestions = () => client.requestNoteQuestions(owner, 'steps')
const refine = () => client.requestScriptRefinement(owner, 'steps', { messages: [], currentScript: '' })
const fileIssue = () => client.createServiceIssue(owner, { repoId: '1', title: 'T', body: '' })
const speak = () => client.requestServiceNarration('tester-session', { text: 'Hello' })
const talk = () => client.requestReportChat(turn)
/**
 * 44 bytes is the shortest answer that requestServiceNarration accepts as a voice. Leaving out
 * segments leaves out the header, which is not the same as sending an empty one.
 */
const wav = (segments?: string): Steering =>
  ({ answer: { content: Buffer.alloc(44), headers: segments === undefined ? {} : { 'x-narration-segments': segments } } })

// Each row holds a name, the route to steer, the steering, the call and the expected result. An
// empty steering leaves the service to its usual answer. A route is written with :id where the
// client puts an id, so it must match the service's pattern and not the address that was called.
test.each<[what: string, route: string, steering: Steering, call: () => Promise<unknown>, answer: unknown]>([
  ['a token', me, {}, checkToken, 'valid'],
  ['a refused token', me, says(401), checkToken, 'expired'],
  ['a forbidden token', me, says(403), checkToken, 'expired'],
  ['a token while the service fails', me, says(500), checkToken, 'unreachable'],
  ['a token while nobody answers', me, dead, checkToken, 'unreachable'],
  ['a user who is none', me, data('nobody'), () => client.fetchServiceUser('owner-token'), null],

  ['a tester’s session', testerSession, {}, isEnded, false],
  ['one that has ended', testerSession, says(404), isEnded, true],
  ['one while the service fails', testerSession, says(500), isEnded, false],
  ['one while nobody answers', testerSession, dead, isEnded, false],

  ['an owner who has a repository twice', repos, data({ ownRepos: [{ id: '1', fullName: 'a/b' }, { id: '2', fullName: 'a/b' }] }),
    () => client.listOwnerRepos('owner-token'), [{ id: '1', name: 'a/b', fullName: 'a/b' }]],
  ['repositories for nobody', repos, {}, () => client.listOwnerRepos('old'), []],
  ['a tester’s repositories', 'GET /api/v1/extension/repos', data([{ id: '1', fullName: 'a/b', aiAssistEnabled: 'yes' }, { id: '2', fullName: 'a/c', aiAssistEnabled: true }]),
    () => client.fetchTesterRepos('tester-session'), [{ id: '1', name: 'a/b', fullName: 'a/b', aiAssistEnabled: false }, { id: '2', name: 'a/c', fullName: 'a/c', aiAssistEnabled: true }]],

  ['a script', script, data({ script: 'Hello', model: 'm' }), writeScript, { script: 'Hello', model: 'm' }],
  ['an empty script', script, data({ script: '' }), writeScript, { error: 'Script API 200' }],
  ['a refused script', script, says(402, 'No credit left.'), writeScript, { error: 'No credit left.' }],
  ['a script while the service fails', script, says(502), writeScript, { error: 'Script API 502' }],
  ['a script while nobody answers', script, dead, writeScript, { error: unreachable }],
  ['a script that breaks off', script, cutShort, writeScript, { error: unreachable }],
  ['questions that were given up', questions, data({ degraded: 'timeout' }), askQuestions, { questions: [], degraded: 'timeout' }],
  ['questions while the service fails', questions, says(500), askQuestions, { error: 'Note questions API 500' }],
  ['a refinement while the service fails', 'POST /api/v1/capture-sessions/:id/refine', says(500), refine, { error: 'Refine API 500' }],
  ['an issue', issue, data({ issueUrl: 'https://issues.example.com/7', issueNumber: 7 }), fileIssue, { issueUrl: 'https://issues.example.com/7', issueNumber: 7 }],
  ['an issue while nobody answers', issue, dead, fileIssue, { error: 'Failed to create issue.' }],

  ['a voice', narrate, wav('[{"atSec":1,"spokenSec":0}]'), speak, { wav: Buffer.alloc(44), segments: [{ atSec: 1, spokenSec: 0 }] }],
  ['a voice whose places are unreadable', narrate, wav('[{'), speak, { wav: Buffer.alloc(44) }],
  ['a voice that says nothing', narrate, { answer: { content: Buffer.alloc(40), headers: {} } }, speak, { error: 'Narration server returned no audio' }],
  ['a voice that breaks off', narrate, cutShort, speak, { error: unreachable }],
  ['a voice for nobody', narrate, says(401, 'Sign in.'), speak, { error: 'Sign in.' }],
  ['a voice while the service fails', narrate, says(500), speak, { error: 'Narration server returned 500' }],

  ['the assistant', chat, data({ question: 'When?', options: [1, 'Always', 'Never'] }), talk,
    { conversationId: null, question: 'When?', options: ['Always', 'Never'], report: null, duplicate: null, related: null, solved: null, aboutWrenlow: false, degraded: null }],
  ['an assistant that is busy', chat, { answer: { status: 429, error: 'Too many at once.', retryable: true } }, talk,
    { conversationId: null, question: null, report: null, degraded: 'Too many at once.', retryable: true }],
  ['an assistant that fails', chat, says(500), talk, expect.objectContaining({ degraded: expect.stringContaining('The assistant is unavailable'), retryable: false })],
  ['an assistant that nobody can reach', chat, dead, talk, { conversationId: null, question: null, report: null, degraded: expect.stringContaining('The assistant is unavailable') }],
  ['similar reports', similar, {}, () => client.findSimilarReports(search), [{ number: 12, title: 'Export stops at the last second', status: 'Open' }]],
  ['similar reports of which some make no sense', similar, data({ enabled: true, matches: [{ number: 1, title: { text: 'odd' } }, null, { number: 2, title: 'Even' }] }),
    () => client.findSimilarReports(search), [{ number: 2, title: 'Even' }]],
  ['similar reports where nobody looks', similar, data({ enabled: false, matches: [{}] }), () => client.findSimilarReports(search), []],
  ['similar reports that are refused', similar, says(401), () => client.findSimilarReports(search), null],
  ['a report', filing, {}, () => client.submitExtensionReport(report), { ok: true, reportId: expect.any(String), issueNumber: 13, issueUrl: expect.any(String), title: 'It stops' }],
  ['a report while the service fails', filing, says(500), () => client.submitExtensionReport(report), { ok: false, error: 'Report API 500' }],
  ['a report while nobody answers', filing, dead, () => client.submitExtensionReport(report), { ok: false, error: unreachable }],
])('%s', async (_what, route, steering, call, answer) => {
  service.steer(route, steering)
  // toEqual treats a key holding undefined like a missing one. That is why the match "Even" can be
  // expected without its status, which the schema may set to undefined.
  expect(await call()).toEqual(answer)
  service.steer(route)
})

describe('what the service is sent', () => {
  // Uses unsteered answers, so the steps uploaded first are the ones that the script is then
  // written from.
  test('owners show their token, testers their session, and lists that hold nothing stay away', async () => {
    // The cast picks the successful half of the result. Had the upload failed, the id would be
    // undefined and the script request would go to the wrong address.
    const steps = (await client.uploadCaptureSession([step], null) as { id: string }).id
    expect(await client.requestCaptureScript(tester, steps, { previousParts: [] })).toEqual({ script: '[@0:01.5] Now Save.', model: 'stand-in' })
    await client.requestNoteQuestions(owner, steps, [])
    const [written] = service.to(script)
    expect(written).toMatchObject({ body: { timed: true }, headers: { 'x-extension-session': 'tester-session' } })
    // toMatchObject overlooks extra keys, so what must not be sent needs checks of its own. An
    // empty previousParts is left out, and a tester's request carries no bearer token.
    expect(written.body).not.toHaveProperty('previousParts')
    expect(written.headers).not.toHaveProperty('authorization')
    // The empty list of frames was turned into no body at all, and the owner is shown by token
    // instead of by session header.
    expect(service.to(questions)[0]).toMatchObject({ body: undefined, headers: { authorization: 'Bearer owner-token' } })
  })

  // The ids contain characters that would otherwise start a new path segment, a query or a
  // fragment. In the first, / ? = # become %2F %3F %3D %23, so the whole id stays one segment. In
  // the second, the & is escaped and the query is read back as one sessionId, "a&b=1", with no
  // parameter b beside it. The results of the calls do not matter here; awaiting them one by one
  // fixes the order of the record.
  test('an id reaches no other address than its own', async () => {
    await client.isTesterSessionEnded('a/repo?x=1#y')
    await client.fetchTesterRepos('a&b=1')
    expect(service.received.map(({ path, query }) => [path, Object.fromEntries(query)]))
      .toEqual([['/api/v1/extension/session/a%2Frepo%3Fx%3D1%23y', {}], ['/api/v1/extension/repos', { sessionId: 'a&b=1' }]])
  })
})
