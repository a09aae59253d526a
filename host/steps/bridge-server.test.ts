import { userDataDir } from '../../testing/own-user-data'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { Desktop } from '../../desktop/desktop'
import { startCompanionService, type CompanionService } from '../../testing/companion-service/service'
import { eventually } from '../../testing/eventually'
import { freePort } from '../../testing/free-port'

const occupy = (port: number) => new Promise<Server>((done) => {
  const server = createServer().listen(port, '127.0.0.1', () => done(server))
})
const free = (server: Server) => new Promise((done) => server.close(done))

let service: CompanionService
let port: number
let isOwn: boolean
let bridge: typeof import('./bridge-server')
let sessions: typeof import('./capture-session')
let connections: typeof import('./browser-extension-connections')

beforeAll(async () => {
  service = await startCompanionService()
  vi.stubEnv('WRENLOW_API_URL', service.url)
})
afterAll(() => service.close())
beforeEach(async () => {
  port = await freePort()
  vi.stubEnv('CORVANE_PORT', String(port))
  vi.resetModules()
  isOwn = true
  const { useDesktop: use } = await import('../running-desktop')
  use({ windows: () => [], system: { isOwnConnection: async () => isOwn } } as unknown as Desktop)
  bridge = await import('./bridge-server')
  sessions = await import('./capture-session')
  connections = await import('./browser-extension-connections')
})
afterEach(() => bridge.stopBridgeServer())

const listening = () => eventually(() => expect(bridge.getBridgeStatus().listening).toBe(true))

function connect(role: string, origin?: string): { socket: WebSocket; answer: Promise<number>; heard: unknown[] } {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/?role=${role}`, { origin })
  const heard: unknown[] = []
  socket.on('message', (text) => heard.push(JSON.parse(String(text))))
  const answer = new Promise<number>((done) => {
    socket.on('open', () => done(101))
    socket.on('unexpected-response', (_request, { statusCode }) => done(statusCode!))
  })
  return { socket, answer, heard }
}

test('lets in this user’s programs and browser extensions, and no web page', async () => {
  bridge.startBridgeServer()
  await listening()
  const origins = [undefined, 'chrome-extension://abcdefghijklmnop', 'moz-extension://1b2c', 'https://example.com', 'http://localhost:3000', 'null']
  expect(await Promise.all(origins.map((origin) => connect('chrome', origin).answer))).toEqual([101, 101, 101, 403, 403, 403])
  isOwn = false
  expect(await connect('chrome').answer).toBe(403)
})

test('an extension that comes late learns of the recording first; it is listed with what it says of itself', async () => {
  bridge.startBridgeServer()
  await listening()
  const id = sessions.startCaptureSession('', '')
  const { socket, answer, heard } = connect('chrome')
  const other = connect('unknown')
  await Promise.all([answer, other.answer])
  for (const frame of [
    'not JSON', '{"type":"something else"}', '{"type":"event:live","event":{"t":"now"}}',
    '{"type":"extension:hello","extensionId":"abc","buildId":"7","profileEmail":"ada@example.com"}', '{"type":"tester:identity","name":"Ada","email":"","sessionId":"1"}',
    '{"type":"auth","token":"x"}',
  ]) socket.send(frame)
  await eventually(() => expect(heard).toHaveLength(2))
  expect(heard).toEqual([
    { type: 'recording:start', sessionId: id, repoId: '', repoName: '', startedAt: expect.any(Number) }, { type: 'auth:fail', reason: 'Invalid token' },
  ])
  expect(other.heard).toEqual([])
  expect(await connections.listConnectedExtensions())
    .toEqual([{ extensionId: 'abc', buildId: '7', profileEmail: 'ada@example.com', kind: 'unpacked', tester: 'Ada' }])
  socket.terminate()
  await eventually(async () => expect(await connections.listConnectedExtensions()).toEqual([]))
})

test('whoever has signed in to the extension is the owner here, until somebody signs in or out in the application', async () => {
  const { getBridgeOwner, refreshBridgeOwner } = await import('../service/bridge-owner')
  bridge.startBridgeServer()
  await listening()
  const { socket, answer, heard } = connect('chrome')
  await answer
  socket.send('{"type":"auth","token":"owner-token"}')
  await eventually(() => expect(heard).toEqual([
    { type: 'auth:ok', userId: 'owner-1', name: 'Ada Park' },
    { type: 'repos', repos: [{ id: 'repo-shop', name: 'acme/shop', fullName: 'acme/shop' }, { id: 'repo-docs', name: 'acme/docs', fullName: 'acme/docs' }] },
  ]))
  expect(getBridgeOwner()).toMatchObject({ name: 'Ada Park', token: 'owner-token' })
  await refreshBridgeOwner()
  expect(getBridgeOwner()).toBeNull()
})

test('only an old build of the downloaded copy is asked to load itself anew', async () => {
  const folder = join(userDataDir, 'wrenlow-extension')
  mkdirSync(folder)
  writeFileSync(join(folder, 'wl-build.json'), '{"buildId":"new"}')
  vi.stubEnv('TAVRIX_DOWNLOADS_DIR', userDataDir)
  bridge.startBridgeServer()
  await listening()
  const copy = connections.extensionIdForPath(folder)
  const extensions = [[copy, 'old'], [copy, 'new'], ['elsewhere', 'old']].map(([extensionId, buildId]) => ({ ...connect('chrome'), extensionId, buildId }))
  await Promise.all(extensions.map(({ answer }) => answer))
  for (const { socket, extensionId, buildId } of extensions) socket.send(JSON.stringify({ type: 'extension:hello', extensionId, buildId }))
  await eventually(async () => {
    expect((await connections.listConnectedExtensions()).map(({ kind }) => kind).sort()).toEqual(['downloads', 'downloads', 'unpacked'])
    expect(extensions[0].heard).toEqual([{ type: 'extension:reload', buildId: 'new' }])
  })
  await connections.requestExtensionReloads()
  await eventually(() => expect(extensions.map(({ heard }) => heard.length)).toEqual([2, 0, 0]))
})

test('a port that stays busy is given up after five more tries, and the status says why', async () => {
  const other = await occupy(port)
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  bridge.startBridgeServer()
  await vi.waitFor(() => {
    vi.advanceTimersByTime(1000)
    expect(bridge.getBridgeStatus().failure).toContain(`Another program uses port ${port}`)
  }, { timeout: 60_000, interval: 20 })
  vi.useRealTimers()
  expect(warn.mock.calls.map(([text]) => text)).toEqual([1, 2, 3, 4, 5].map((n) => `[Corvane] Port ${port} busy, retry ${n}/5 in 1s...`))
  expect(error).toHaveBeenCalledTimes(1)
  vi.restoreAllMocks()
  await free(other)
})
