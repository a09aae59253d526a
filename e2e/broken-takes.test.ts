// Takes whose end went wrong, on their way to a film: sound and pointer must be in it.

import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { makePlainBuild, makeUserDataDir, TestApplication } from './support/application'
import { whenWritten } from './support/growing-film'
import { pause, TestScreen, waitFor } from './support/screen'
import { loudness, SoundServer } from './support/sound-server'

let screen: TestScreen
let sound: SoundServer
let root: string
let userDataDir: string
let recordings: string
let application: TestApplication

beforeAll(async () => {
  screen = await TestScreen.open({ width: 640, height: 480 })
  // One even grey, so the last check can take a spread of light in the film's middle as proof of
  // the pointer.
  await screen.tell('xsetroot', '-solid', '#505050')
  sound = await SoundServer.start()
  root = makePlainBuild('<!doctype html><title>Tavrix</title>')
})
afterEach(async () => {
  await application?.stop()
  // Runs after both cases. Where nothing was mounted, umount only exits with an error, which
  // spawnSync does not throw. It must come before the removal, since a mount point cannot be
  // deleted.
  spawnSync('umount', ['-l', recordings])
  await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})
afterAll(async () => {
  await sound?.stop()
  await screen?.close()
  if (root) rmSync(root, { recursive: true, force: true })
})

function descendants(pid: number): number[] {
  // Asks ps for the direct children and descends into each, so a parent stands before its
  // children. A process without children yields an empty text; filter(Boolean) drops it, as
  // Number('') would be 0 and a signal to pid 0 goes to the test's own process group.
  const children = spawnSync('ps', ['-o', 'pid=', '--ppid', String(pid)], { encoding: 'utf8' }).stdout.split('\n').filter(Boolean).map(Number)
  return [pid, ...children.flatMap(descendants)]
}

async function killEverythingAtOnce(): Promise<void> {
  // The list is taken once, before the first signal. Children of a dead parent are handed to
  // another one, and a walk by parent would no longer find them.
  const all = descendants(application.process.pid!)
  // Held first, so that none has the time to notice the end of another.
  for (const signal of ['SIGSTOP', 'SIGKILL'] as const) {
    for (const pid of all) {
      try {
        process.kill(pid, signal)
      } catch {
        // Gone with its parent.
      }
    }
  }
  await waitFor('the end', () => !application.isRunning)
}

async function fillTheDisk(page: Page): Promise<void> {
  // The promise is wrapped in an object because a bare one would be awaited right here, before the
  // disk is filled. The handle keeps it pending, and the listener is in place before dd starts.
  const heard = await page.evaluateHandle(() => ({ interruption: new Promise((resolve) => window.appApi!.onRecordingInterrupted(resolve)) }))
  // Without a count dd writes until the 80 MB file system mounted on the folder has no room left.
  // Its failing end is expected and ignored.
  spawnSync('dd', ['if=/dev/zero', `of=${join(recordings, 'rubbish')}`, 'bs=1k'])
  expect(await heard.evaluate(({ interruption }) => interruption)).toMatchObject({ reason: 'disk-full' })
  await page.evaluate(async () => {
    await window.appApi!.setRecordingState(false)
    await window.appApi!.recoverNativeScreenRecording()
  })
  // The next one does not even begin.
  const files = () => readdirSync(recordings).filter((name) => !name.startsWith('.'))
  const before = files()
  expect(await page.evaluate(async () => window.appApi!.startNativeScreenRecording((await window.appApi!.getSelectedSource())!)))
    .toMatchObject({ success: false, isFinal: true, message: expect.stringMatching(/^The disk is full/) })
  // The same names as before the refused start: it has left no visible file behind.
  expect(files()).toEqual(before)
  // The launch that mends the take uses the same user data, so this case, like the killing one,
  // returns only when the application is gone.
  await application.stop()
}

test.for([
  ['whose programs were all killed at once', killEverythingAtOnce],
  ['that met a full disk', fillTheDisk],
] as const)('a take %s becomes a film with sound and pointer', async ([, breakOff], { skip }) => {
  userDataDir = makeUserDataDir()
  recordings = join(userDataDir, 'recordings')
  mkdirSync(recordings)
  // Only root may do this; without it the other case is tried all the same.
  if (breakOff === fillTheDisk && spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=80m', 'tmpfs', recordings]).status !== 0) return skip()
  application = await TestApplication.start({ screen, root, userDataDir, environment: sound.environment })
  const page = await application.page('home')
  const started = await page.evaluate(async () => {
    const [source] = await window.appApi!.getSources({ types: ['screen'] })
    await window.appApi!.selectSource(source)
    const answer = await window.appApi!.startNativeScreenRecording(source, { capturesSystemAudio: true, capturesMicrophone: false })
    await window.appApi!.setRecordingState(true)
    return answer
  })
  expect(started).toMatchObject({ success: true, systemAudioMissing: false })
  // The pointer goes to and fro between x 310 and 330, around the middle of a screen 640 wide, for
  // at least 40 × 80 ms = 3.2 s.
  for (let step = 0; step < 40; step++) {
    await screen.movePointer(310 + (step % 2) * 20, 240)
    await pause(80)
  }
  const take = started.path as string
  await whenWritten(2, take, take.replace('.mp4', '.system.m4a'))
  // The film is looked at 1.5 s in, so the stored way of the pointer has to reach beyond that
  // before the take is broken off.
  await waitFor('the way of the pointer', async () => {
    const { samples } = await page.evaluate((path) => window.appApi!.getCursorTelemetry(path), take)
    return samples!.at(-1)!.timeMs > 2000
  })
  await breakOff(page)

  // The next start mends what it finds.
  const film = join(userDataDir, 'film.mp4')
  application = await TestApplication.launch({
    screen, userDataDir,
    environment: { TAVRIX_SMOKE_EXPORT: '1', TAVRIX_SMOKE_EXPORT_INPUT: take, TAVRIX_SMOKE_EXPORT_OUTPUT: film, TAVRIX_SMOKE_EXPORT_QUALITY: 'source' },
  })
  expect(await application.waitForExit(), application.output).toBe(0)
  expect(statSync(film).size).toBeGreaterThan(10_000)
  expect(existsSync(`${take}.cursor.json`)).toBe(true)
  expect(await loudness(film)).toBeGreaterThan(-40)
  // One grey byte per pixel of the middle sixth, 1.5 s into the film. The ground's 0x50 is 80, so
  // a spread above 80 needs pixels clearly lighter than it, not just dark ones.
  const middle = execFileSync('ffmpeg', ['-v', 'error', '-ss', '1.5', '-i', film, '-frames:v', '1', '-vf', 'crop=iw/6:ih/6', '-f', 'rawvideo', '-pix_fmt', 'gray', '-'])
  // Nothing but the pointer lies on the even ground.
  expect(Math.max(...middle) - Math.min(...middle)).toBeGreaterThan(80)
})
