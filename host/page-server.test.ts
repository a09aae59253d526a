/*
 * Runs the page server on the loopback address over a small bundle in a temporary folder and
 * checks its answers over HTTP. Each test gets a new folder with its own ports file, and a desktop
 * that only tells whether a connection is the user's own. Page servers are started through
 * start(), which remembers them, so that they are closed before the folder is removed.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type OutgoingHttpHeaders } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Desktop } from '../desktop/desktop'
import { askAlone } from '../testing/ask-alone'
import { startPageServer, type PageServer } from './page-server'
import { useDesktop } from './running-desktop'

let folder = ''
/**
 * The desktop's check reads this at each call, so a test can change it while its server runs.
 */
let isOwnUser: boolean
let portsPath = ''
const running: PageServer['server'][] = []

beforeEach(() => {
  isOwnUser = true
  useDesktop({ system: { isOwnConnection: async () => isOwnUser } } as unknown as Desktop)
  folder = mkdtempSync(join(tmpdir(), 'tavrix-pages-'))
  portsPath = join(folder, 'ports.json')
  const root = join(folder, 'dist')
  mkdirSync(join(root, 'assets'), { recursive: true })
  writeFileSync(join(root, 'index.html'), '<!doctype html>')
  writeFileSync(join(root, 'assets', 'app.JS'), 'run()')
  writeFileSync(join(root, 'assets', 'model.bin'), 'x')
  writeFileSync(join(folder, 'secret.txt'), 'secret')
  for (const place of [root, join(root, 'assets')]) writeFileSync(join(place, '.env'), 'KEY=secret')
})

const start = async () => {
  const pages = await startPageServer(join(folder, 'dist'), portsPath)
  running.push(pages.server)
  return pages
}
const stop = (server: PageServer['server']) => new Promise((done) => {
  // close() waits for open connections, so these are cut first. On a server that is already
  // stopped its callback gets an error, which still resolves the promise: afterEach may stop one
  // again.
  server.closeAllConnections()
  server.close(done)
})

afterEach(async () => {
  await Promise.all(running.splice(0).map(stop))
  rmSync(folder, { recursive: true, force: true })
})

const get = async (origin: string, path: string, method = 'GET', headers: OutgoingHttpHeaders = {}) => {
  const { status, headers: { 'content-type': type }, body } = await askAlone(origin, { path, method, headers })
  return `${status} ${type}: ${body}`
}

test('serves the bundle and nothing else', async () => {
  const { origin } = await start()
  const text = 'text/plain; charset=utf-8'
  // URL resolves `..` and `%2e%2e` itself, so both paths become /secret.txt inside dist, which is
  // missing: 404. `..%2f` passes URL but is normalized to the same. Dot names answer 403 although
  // the files exist. A folder cannot be read as a file, and `%zz` cannot be decoded: 500.
  const answers: Record<string, string> = {
    '/': '200 text/html; charset=utf-8: <!doctype html>',
    '/?windowType=home': '200 text/html; charset=utf-8: <!doctype html>',
    '/assets/app.JS': '200 text/javascript; charset=utf-8: run()',
    '/assets/model.bin': '200 application/octet-stream: x',
    '/missing.js': `404 ${text}: Not Found`,
    '/../secret.txt': `404 ${text}: Not Found`,
    '/%2e%2e/secret.txt': `404 ${text}: Not Found`,
    '/..%2f..%2fsecret.txt': `404 ${text}: Not Found`,
    '/.env': `403 ${text}: Forbidden`,
    '/assets/%2eenv': `403 ${text}: Forbidden`,
    '/x/..%2fassets%2f.env': `403 ${text}: Forbidden`,
    '/assets/': `500 ${text}: Internal Server Error`,
    '/%zz': `500 ${text}: Internal Server Error`,
  }
  for (const [path, answer] of Object.entries(answers)) expect(await get(origin, path), path).toBe(answer)
  expect(await get(origin, '/', 'HEAD')).toBe('200 text/html; charset=utf-8: ')
})

test('serves this user under this machine’s names only, behind whatever port', async () => {
  const { origin } = await start()
  const statusFor = async (headers: OutgoingHttpHeaders) => (await askAlone(origin, { headers })).status
  const hosts = ['127.0.0.1', 'localhost:9000', '[::1]:80', 'any.example', 'localhost.any.example', '127.0.0.1.any.example:80', 'any.example:127.0.0.1']
  expect(await Promise.all(hosts.map((host) => statusFor({ host })))).toEqual([200, 200, 200, 403, 403, 403, 403])
  expect([await statusFor({ origin }), await statusFor({ origin: 'https://any.example' })]).toEqual([200, 403])
  isOwnUser = false
  expect(await statusFor({})).toBe(403)
})

test('comes back on the same port, makes way when it is taken, and returns to it later', async () => {
  const first = await start()
  await stop(first.server)

  const intruder = createServer()
  // With the first port taken, the second start moves on to a new one and appends it to the ports
  // file.
  await new Promise<void>((done) => intruder.listen(Number(new URL(first.origin).port), '127.0.0.1', done))
  const second = await start()
  expect(second.origin).not.toBe(first.origin)
  await stop(second.server)

  const third = await start()
  expect(third.origin).toBe(second.origin)
  await stop(third.server)
  await stop(intruder)
  // The port that was taken kept its first place in the list, so it is tried first again.
  expect((await start()).origin).toBe(first.origin)
})
