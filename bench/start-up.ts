// From start to a visible Home, against the barest road to any window: the page engine by its pipe, then a window
// with an empty page. Both take turns in one run on one screen. `npx tsx bench/start-up.ts` after `npm run build`.

import { spawn, type ChildProcess } from 'node:child_process'
import type { AddressInfo } from 'node:net'
import { createServer } from 'node:http'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BUILD_ROOT } from '../e2e/support/application'
import { pause, TestScreen, waitFor } from '../e2e/support/screen'

/**
 * Counted rounds; the loop makes one more. An odd number gives the median a true middle.
 */
const ROUNDS = 7
const LIMIT = 1.5

/**
 * Sorts a copy, so the caller's order stays. Of seven values it takes the one at index 3.
 */
const median = (values: number[]) => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)]

/**
 * A process that has already exited sends no second event, so its exit code is looked at before
 * listening.
 */
const ended = (child: ChildProcess) => new Promise((done) => child.exitCode !== null ? done(null) : child.once('exit', done))

const screen = await TestScreen.open({ width: 1600, height: 900 })
const eye = await screen.watchPoint(800, 450)
/**
 * Has to be read before a window opens: both waits below compare with this colour.
 */
const empty = eye.colours[0]
/**
 * Whatever differs from the empty screen counts as visible. Looking every 2 ms keeps the error of
 * the wait small beside the times measured.
 */
const untilVisible = () => waitFor('a window', () => eye.colours.at(-1) !== empty, { timeoutMs: 60_000, everyMs: 2 })
const untilGone = () => waitFor('the empty screen', () => eye.colours.at(-1) === empty)
const folder = mkdtempSync(join(tmpdir(), 'tavrix-start-'))
const emptyPage = createServer((_request, response) => {
  response.setHeader('content-type', 'text/html').end('<!doctype html><body style="background: teal">')
}).listen(0, '127.0.0.1')

async function startApplication(): Promise<number> {
  const startedAt = performance.now()
  const child = spawn(process.execPath, [join(BUILD_ROOT, 'dist-host', 'main.js')], {
    env: { ...screen.environment, TAVRIX_USER_DATA_DIR: join(folder, 'application') }, stdio: 'ignore',
  })
  await untilVisible()
  const tookMs = performance.now() - startedAt
  await pause(500)
  child.kill('SIGTERM')
  // The profile folder is used again in the next round, so this process has to be gone first.
  await ended(child)
  return tookMs
}

async function startBareWindow(): Promise<number> {
  // Both commands name the same profile, by which the second finds the running engine and hands
  // its page over. The window spans x 280 to 1320 and y 90 to 792, so it covers the watched point
  // at 800, 450.
  const switches = [
    `--user-data-dir=${join(folder, 'bare')}`, '--remote-debugging-pipe', '--no-first-run', '--disable-background-networking',
    '--disable-component-update', '--disable-sync', '--disable-quic', '--window-size=1040,702', '--window-position=280,90',
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ]
  const startedAt = performance.now()
  // With the pipe switch Chromium reads commands from descriptor 3 and answers on 4; a zero byte
  // ends each message.
  const engine = spawn('chromium', ['--no-startup-window', ...switches], {
    env: screen.environment, stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  const answered = new Promise((done) => engine.stdio[4]!.once('data', done))
  ;(engine.stdio[3] as NodeJS.WritableStream).write('{"id":1,"method":"Browser.getVersion"}\0')
  await answered
  // The server listens on port 0, which lets the system choose, so the real port is asked for
  // here.
  const { port } = emptyPage.address() as AddressInfo
  const second = spawn('chromium', [...switches.filter((text) => text !== '--remote-debugging-pipe'), `--app=http://127.0.0.1:${port}/`], { env: screen.environment, stdio: 'ignore' })
  await untilVisible()
  const tookMs = performance.now() - startedAt
  // This command ends once the engine has taken over its page; the engine itself is closed by the
  // message below.
  await ended(second)
  ;(engine.stdio[3] as NodeJS.WritableStream).write('{"id":2,"method":"Browser.close"}\0')
  await ended(engine)
  return tookMs
}

try {
  const application: number[] = []
  const bare: number[] = []
  // The first start of each makes its profile and does not count.
  for (let round = 0; round <= ROUNDS; round += 1) {
    // The elements are awaited in order, so the two starts never overlap.
    const times = [await startApplication(), await startBareWindow()]
    // A window still standing would end the next round's wait at once.
    await untilGone()
    if (round === 0) continue
    application.push(times[0])
    bare.push(times[1])
    console.log(`application ${Math.round(times[0])} ms, bare window ${Math.round(times[1])} ms`)
  }
  const ratio = median(application) / median(bare)
  console.log(`Start to visible Home: ${Math.round(median(application))} ms, ${ratio.toFixed(2)} times the bare road (${Math.round(median(bare))} ms); at most ${LIMIT}`)
  // 900 ms against 600 gives 1.5 and still passes.
  process.exitCode = ratio <= LIMIT ? 0 : 1
} finally {
  await eye.stop()
  emptyPage.close()
  await screen.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
}
