import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, delimiter, join } from 'node:path'
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { CaptureSource, StoredRecordingResult } from '../../bridge/records'
import type { Desktop } from '../../desktop/desktop'
import { eventually } from '../../testing/eventually'
import { currentRecording } from '../library/current-recording'
import { listRecordings } from '../library/recording-library'
import { useDesktop } from '../running-desktop'
import { CaptureProgram } from './capture-program'
import { lastNativeCaptureDiagnostics } from './native-diagnostics'
import {
  pauseNativeRecording, recoverNativeScreenRecording, resumeNativeRecording, startNativeRecording, stopNativeRecording,
} from './native-recorder'
import { muxNativeWindowsRecording } from './windows-mux'

const { folder, standIn } = vi.hoisted(() => {
  const base = `${process.env.TMPDIR ?? '/tmp'}/tavrix-native-recorder-${process.pid}`
  process.env.TAVRIX_USER_DATA_DIR = base
  return { folder: base, standIn: `${import.meta.dirname}/../../testing/stand-in-recorder.mjs` }
})
// Only the two lookups of a recorder change; whatever else the module exports stays real.
vi.mock('../media/native-programs', async (original) => ({
  ...await original<object>(), ensureScreenCaptureHelper: async () => standIn, getWgcCaptureExePath: () => standIn,
}))
// Pretending a platform does not change what node:os tells, so the Windows tests get a release
// number of that system from here.
vi.mock('node:os', async (original) => ({ ...await original<object>(), release: () => '10.0.22631' }))

const events: unknown[][] = []
/**
 * Not emptied between tests: the permission test expects exactly one box from all tests up to
 * then.
 */
const messageBoxes: unknown[] = []
/**
 * Its id is the display_id of the source below, which ties the two together.
 */
const display = { id: '7', name: 'Screen', bounds: { x: 0, y: 0, width: 320, height: 240 }, physicalBounds: { x: 0, y: 0, width: 320, height: 240 }, primary: true, scaleFactor: 1 }
const source: CaptureSource = { id: 'screen:7:0', name: 'Screen 1', display_id: '7', thumbnail: null, appIcon: null, sourceType: 'screen' }
const recordings = join(folder, 'recordings')
const realPlatform = process.platform

/**
 * A plain assignment does not change process.platform. The property stays configurable, so it can
 * be set again and again.
 */
function runOn(platform: NodeJS.Platform): void {
  Object.defineProperty(process, 'platform', { value: platform })
}

beforeEach(() => {
  // Emptied in place, because the window's send function holds on to this very array.
  events.length = 0
  mkdirSync(folder, { recursive: true })
  // Holds just the parts of the desktop that these tests reach, hence the cast.
  useDesktop({
    windows: () => [{ isGone: () => false, send: (...event: unknown[]) => events.push(event) }],
    displays: { all: () => [display], primary: () => display },
    dialogs: { message: async (box: unknown) => { messageBoxes.push(box); return 1 } },
    system: { keepAwake: () => () => {} },
  } as unknown as Desktop)
  // Windows' way to look a program up.
  const tools = join(folder, 'tools')
  mkdirSync(tools, { recursive: true })
  // The tests do not run on Windows itself, so a script of that name passes the question on to
  // "which".
  writeFileSync(join(tools, 'where'), '#!/bin/sh\nexec which "$@"\n')
  chmodSync(join(tools, 'where'), 0o755)
  // This runs before each test; without the check the path would grow by one entry every time.
  if (!process.env.PATH!.includes(tools)) process.env.PATH = `${tools}${delimiter}${process.env.PATH}`
})
// Also runs after a failed test, so that a pretended platform does not reach the next one.
afterEach(() => runOn(realPlatform))
// A program that is just ending may still write here, and deleting is then tried again.
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }))

describe('on macOS', () => {
  test('a take is paused, stopped and stored with its sound beside it', async () => {
    runOn('darwin')
    expect(await startNativeRecording(source, { capturesSystemAudio: true })).toMatchObject({ success: true, microphoneFallbackRequired: false })
    expect(await startNativeRecording(source)).toEqual({ success: false, message: 'A native screen recording is already active.' })
    // Each command comes twice. The second finds the take already in that state and succeeds
    // without asking the program.
    for (const step of [pauseNativeRecording, pauseNativeRecording, resumeNativeRecording, resumeNativeRecording]) {
      expect(await step()).toEqual({ success: true })
    }
    const stored = await stopNativeRecording()
    expect(stored).toMatchObject({ success: true, path: expect.stringMatching(/recording-\d+\.mp4$/) })
    expect(existsSync(stored.path!.replace('.mp4', '.system.m4a'))).toBe(true)
    const { processOutput } = lastNativeCaptureDiagnostics()!
    // Four calls and a stop, but three commands heard: proof that the repeated ones never reached
    // the program.
    expect(processOutput!.match(/heard \w+/g)).toEqual(['heard pause', 'heard resume', 'heard stop'])
  })

  test.each([
    ['reports another path, repeats itself and fails after that', 'other path'],
    ['ends well without a report', 'no report'],
  ])('a program that %s still gives its take', async (_what, fault) => {
    // The first text of each row only completes the test's name; the second is the fault.
    runOn('darwin')
    await startNativeRecording(source, { microphoneLabel: fault })
    expect(await stopNativeRecording()).toMatchObject({ success: true, path: expect.stringMatching(/recording-\d+\.mp4$/) })
  })

  test('a cancelled take has no older one cleaned up in its favour', async () => {
    runOn('darwin')
    const paths: string[] = []
    // The cancelled take comes first, so the clean-up after the second has the chance to show up
    // wrongly for both.
    for (const isCancelled of [true, false]) {
      await startNativeRecording(source)
      paths.push((await stopNativeRecording(isCancelled)).path!)
    }
    // Each clean-up notes the take that it follows.
    const cleanedUpFor = () => {
      const noted = readFileSync(join(folder, 'stored-takes.json'), 'utf8')
      return paths.map((path) => noted.includes(basename(path, '.mp4')))
    }
    // Reading throws until the file exists, and that too is tried again. Waiting for the second
    // take's note gives a wrong note for the first time to appear.
    await eventually(() => expect(cleanedUpFor()).toEqual([false, true]))
  })

  test('a take whose disk is slow is waited for, and the next one can be recorded meanwhile', async () => {
    runOn('darwin')
    // The declared result of a start knows no path, so the cast makes it readable.
    const { path } = await startNativeRecording(source, { microphoneLabel: 'slow disk' }) as StoredRecordingResult
    const rests: number[] = []
    // Not awaited: this stop stays open until the file ending in ".taken" is written further down.
    const first = stopNativeRecording(false, (restBytes) => rests.push(restBytes))
    await eventually(() => expect(rests).toContain(7))
    // The take that is being stopped no longer counts as running, so a second stop finds nothing.
    expect(await stopNativeRecording()).toMatchObject({ success: false })
    await startNativeRecording(source)
    const second = await stopNativeRecording()
    expect(second).toMatchObject({ success: true, path: expect.not.stringContaining(path!) })
    // A take that is still being written must not show up in the library.
    expect((await listRecordings()).entries.map((entry) => entry.path)).toEqual(expect.not.arrayContaining([path]))
    writeFileSync(`${path}.taken`, '')
    expect(await first).toMatchObject({ success: true, path })
    // The slow take ends last, yet the newer one stays the current recording.
    expect(currentRecording.videoPath).toBe(second.path)
  })

  test('the page records a microphone that the program cannot', async () => {
    runOn('darwin')
    expect(await startNativeRecording(source, { capturesMicrophone: true, microphoneLabel: 'no microphone' }))
      .toMatchObject({ success: true, microphoneFallbackRequired: true })
    expect(lastNativeCaptureDiagnostics()!.microphonePath).toBeNull()
    await stopNativeRecording()
  })

  test('a missing permission is explained once, in a dialog', async () => {
    runOn('darwin')
    expect(await startNativeRecording(source, { microphoneLabel: 'denied' })).toMatchObject({ success: false, userNotified: true })
    expect(messageBoxes).toMatchObject([{ title: 'Screen Recording Permission Required' }])
  })

  test('a program that does not start is ended, or it would film the screen until the application closes', async () => {
    runOn('darwin')
    // Taken before the spy replaces it, so that the real method can still be called with a shorter
    // limit.
    const { whenStarted } = CaptureProgram.prototype
    let pid = 0
    // A function instead of an arrow, because it needs the program as "this" to note its process
    // id.
    vi.spyOn(CaptureProgram.prototype, 'whenStarted').mockImplementationOnce(function (this: CaptureProgram) {
      pid = this.pid!
      return whenStarted.call(this, 500)
    })
    expect(await startNativeRecording(source, { microphoneLabel: 'silent' })).toMatchObject({ success: false })
    // Signal 0 sends nothing and only asks whether the process exists; ESRCH means that it does
    // not.
    await eventually(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'))
  })

  test('a stop also ends a program that is still starting: nobody would be there to stop its take', async () => {
    runOn('darwin')
    // The method may still carry the spy of the test before. Without clearing its calls, the wait
    // below would end before this program has been started.
    const whenStarted = vi.spyOn(CaptureProgram.prototype, 'whenStarted').mockClear()
    const starting = startNativeRecording(source)
    await eventually(() => expect(whenStarted).toHaveBeenCalled())
    await stopNativeRecording()
    // The start that was called off answers with a failure; it does not reject.
    expect(await starting).toMatchObject({ success: false })
  })

  test.each([
    ['window closes', 'window-unavailable', 'The selected window is no longer capturable. Please reselect a window.'],
    ['disk full', 'disk-full', 'The disk is full. Free some space or choose another recordings folder.'],
  ])('a take that breaks off (%s) tells why and can still be recovered', async (fault, reason, message) => {
    runOn('darwin')
    await startNativeRecording(source, { microphoneLabel: fault })
    // Exactly two events: the start sends none, and the state changes before the reason is told.
    await eventually(() => expect(events).toHaveLength(2))
    expect(events).toEqual([
      ['recording-state-changed', { recording: false, sourceName: 'Screen' }],
      ['recording-interrupted', { reason, message }],
    ])
    expect(await recoverNativeScreenRecording()).toMatchObject({ success: true })
    // The next start begins clean.
    expect(await startNativeRecording(source)).toMatchObject({ success: true })
    await stopNativeRecording()
  })
})

describe('on Windows', () => {
  test('a take moves from the temporary folder to the others and waits there for its sound', async () => {
    runOn('win32')
    // By default the page has to record the microphone on Windows, even if the program could.
    expect(await startNativeRecording(source, { capturesSystemAudio: true, capturesMicrophone: true }))
      .toMatchObject({ success: true, microphoneFallbackRequired: true })
    const stopped = await stopNativeRecording()
    expect(stopped).toMatchObject({ success: true })
    const name = /recording-\d+/.exec(stopped.path!)![0]
    // The system sound still lies beside the picture as a file of its own: stopping does not join
    // them.
    expect(readdirSync(recordings).filter((file) => file.startsWith(name)).sort())
      .toEqual([`${name}.mp4`, `${name}.recording-diagnostics.json`, `${name}.system.wav`])
    // Joining keeps the path that the stop had given.
    expect(await muxNativeWindowsRecording(700)).toMatchObject({ success: true, path: stopped.path })
    expect(await stopNativeRecording()).toEqual({ success: false, message: 'No native Windows screen recording is active.' })
  })

  test('a failed start leaves nothing behind', async () => {
    runOn('win32')
    // Lets the program itself open the microphone. It is removed again before the first check, so
    // that a failing one cannot leave it set for others.
    process.env.TAVRIX_WINDOWS_MIC_CAPTURE = 'native'
    const failed = await startNativeRecording(source, { capturesMicrophone: true, microphoneLabel: 'denied' })
    delete process.env.TAVRIX_WINDOWS_MIC_CAPTURE
    expect(failed).toEqual({
      success: false, message: 'Failed to start native Windows capture', error: 'Error: The user declined TCCs for application',
    })
    // Pausing fails only if no program is left behind as the running one.
    expect(await pauseNativeRecording()).toMatchObject({ success: false })
  })
})

describe('a program that does not answer', () => {
  const names = { recorder: 'the recorder', program: 'The recorder' }
  // The names go into the messages, as in "Timed out waiting for the recorder to start".
  const start = (fault: string) => new CaptureProgram({
    program: standIn, args: [JSON.stringify({ outputPath: join(folder, `${fault}.mp4`), microphoneLabel: fault })], folder,
  }, names)

  test('has not started when it says so on the wrong stream', async () => {
    const program = start('silent')
    await expect(program.whenStarted(1000)).rejects.toThrow('Timed out waiting for the recorder to start')
    // The rejected start is not relied upon to end the program, so the test does it.
    program.kill()
  })

  test('has as long again as often as it tells that its disk is slow', async () => {
    const program = start('slow disk')
    await program.whenStarted()
    let told = 0
    // The first 40 questions are answered with true and each buys more time. Question 41 gets
    // false, after which the limit runs out with the counter above 40.
    await expect(program.stop('unused', 1000, () => told++ < 40)).rejects.toThrow('Timed out')
    // By then it has been waited for twice as long.
    expect(told).toBeGreaterThan(40)
  })

  test('is ended when it does not stop', async () => {
    const program = start('deaf')
    await program.whenStarted()
    await expect(program.stop('unused', 500)).rejects.toThrow('Timed out waiting for the recorder to stop')
    // Settles only once the process has closed; if the failed stop left it running, the test would
    // time out here.
    await new Promise<void>((resolve) => program.onClose(resolve))
  })
})
