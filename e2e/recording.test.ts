/*
 * Drives the running application through its page bridge, films the test screen or single windows,
 * and compares film and cursor samples with windows the tests control themselves. A take goes
 * through record, which selects and starts a source and hands back the path of the growing film;
 * that path then leads to pictures and cursor samples, during the take and after it is stopped or
 * recovered. Screen, application and user data folder are shared by the tests, so a take must not
 * outlive its test. The last test kills the application and starts another in the same folder,
 * which replaces the shared page as well.
 */
import { execFile } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import type { CaptureSource } from '../bridge/records'
import type { CursorTelemetrySample } from '../pages/model/cursor'
import { normalizeCaptureSource } from '../pages/recorder/source/capture-source'
import { makePlainBuild, makeUserDataDir, TestApplication } from './support/application'
import { ClockWindow, readClock, type ClockPicture } from './support/clock-window'
import { lengthSecOf } from './support/film'
import { whenWritten } from './support/growing-film'
import { pause, TestScreen, waitFor } from './support/screen'

const run = promisify(execFile)

let screen: TestScreen
let root: string
let userDataDir: string
let application: TestApplication
let page: Page
const windows: ClockWindow[] = []

const openWindow = async (options: Parameters<typeof ClockWindow.open>[1]) => {
  const window = await ClockWindow.open(screen, options)
  windows.push(window)
  return window
}

/**
 * Sets the shared application and page, so after a second call the helpers below talk to the new
 * process. Root and user data folder stay the same, which lets a restarted application find the
 * earlier recordings.
 */
async function startApplication(): Promise<void> {
  application = await TestApplication.start({ screen, root, userDataDir })
  page = await application.page('home')
}

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  root = makePlainBuild('<!doctype html><title>Tavrix</title>')
  userDataDir = makeUserDataDir()
  await startApplication()
})
afterEach(async () => {
  // Taking the windows out with splice empties the list as well, so the next test does not close
  // them again. A window that its test closed itself gets a second close here.
  for (const window of windows.splice(0)) window.close()
  // Ends a take left running by a test that failed halfway. A rejected call is swallowed, so that
  // cleaning up does not fail a test of its own.
  await page.evaluate(() => window.appApi!.stopNativeScreenRecording()).catch(() => {})
})
afterAll(async () => {
  // The optional calls cover a setup that broke off before the application or the screen was
  // there. The application goes first, since it uses both the screen and the folders.
  await application?.stop()
  await screen?.close()
  for (const folder of [root, userDataDir]) if (folder) await rm(folder, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * A new window may not be listed at once: find gives undefined until a source has exactly this
 * name, and waitFor asks again.
 */
const findSource = (name: string) => waitFor(`the source "${name}"`, async () => {
  const sources: CaptureSource[] = await page.evaluate(() => window.appApi!.getSources())
  return sources.find((source) => source.name === name)
})

/** Answers where the film grows. */
async function record(source: CaptureSource): Promise<string> {
  // The function runs inside the page and sees nothing of this module, so the source travels as
  // its argument. The recording state is set only after the start has answered.
  const started = await page.evaluate(async (picked) => {
    await window.appApi!.selectSource(picked)
    const answer = await window.appApi!.startNativeScreenRecording(picked)
    await window.appApi!.setRecordingState(true)
    return answer
  }, source)
  expect(started).toMatchObject({ success: true })
  const path = started.path as string
  // The pointer is watched from a little later on.
  await waitFor('the first place of the pointer', async () => (await cursorSamples(path)).length > 0)
  return path
}

/**
 * Film and pointer are held by separate calls. The pointer's moment is read from the clock after
 * the film's call has returned, so the two pauses begin slightly apart; resuming has the same
 * order.
 */
const pauseRecording = () => page.evaluate(async () => {
  await window.appApi!.pauseNativeScreenRecording()
  await window.appApi!.pauseCursorCapture(Date.now())
})
const resumeRecording = () => page.evaluate(async () => {
  await window.appApi!.resumeNativeScreenRecording()
  await window.appApi!.resumeCursorCapture(Date.now())
})
const stopRecording = () => page.evaluate(async () => {
  const stored = await window.appApi!.stopNativeScreenRecording()
  await window.appApi!.setRecordingState(false)
  return stored as { success: boolean; path: string; error?: string }
})
/** From the moment on in which this settles. */
async function listenForInterruption(): Promise<() => Promise<unknown>> {
  // The promise is wrapped in an object because evaluateHandle would wait for a bare one and
  // return only after the interruption. This way the listener is in place at once, and the
  // returned function waits for the promise later.
  const heard = await page.evaluateHandle(() => ({ interruption: new Promise((resolve) => window.appApi!.onRecordingInterrupted(resolve)) }))
  return () => heard.evaluate(({ interruption }) => interruption)
}
/**
 * Works for a film that is still growing as well as for a stored one, so the tests also ask it
 * repeatedly during a take.
 */
const cursorSamples = async (path: string): Promise<CursorTelemetrySample[]> =>
  (await page.evaluate((video) => window.appApi!.getCursorTelemetry(video), path)).samples!

/** The lamp goes on between two pictures, which lie further apart on a busy machine. */
const flashes = (pictures: ClockPicture[]) => pictures.flatMap((picture, index) =>
  picture.isLit && !pictures[index - 1]?.isLit ? [{ after: pictures[index - 1].timeMs, until: picture.timeMs }] : [])
/**
 * Zero inside the interval, otherwise the gap to its nearer end. For a lamp that went on between
 * 1000 and 1040, a click at 1020 gives 0, one at 1100 gives 60 and one at 950 gives 50.
 */
const distance = (moment: number, { after, until }: { after: number; until: number }) =>
  Math.max(0, after - moment, moment - until)

describe('sources', () => {
  test('are the screen and the windows of others, each with its picture, also when covered', async () => {
    // The second window lies over the middle of this one, at 350, 250. A thumbnail cut out of the
    // screen would therefore show green in its middle instead of red.
    await openWindow({ x: 100, y: 100, width: 500, height: 300, title: 'Lower', colour: 0xc02020 })
    const upper = await openWindow({ x: 120, y: 120, width: 500, height: 300, title: 'Upper', colour: 0x20c020 })
    await findSource('Upper')
    const sources: CaptureSource[] = await page.evaluate(() => window.appApi!.getSources({ thumbnailSize: { width: 200, height: 200 } }))
    expect(sources.map(({ name, sourceType }) => [name, sourceType])).toEqual([
      ['Screen 1', 'screen'], ['Lower', 'window'], ['Upper', 'window']])
    // The page decodes the thumbnails, since it has an image decoder and a canvas. Each answer is
    // width, height and the four colour bytes of the middle pixel.
    const colours = await page.evaluate((thumbnails) => Promise.all(thumbnails.map(async (thumbnail) => {
      const picture = new Image()
      picture.src = thumbnail!
      await picture.decode()
      const canvas = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!
      canvas.drawImage(picture, 0, 0)
      return [picture.width, picture.height, ...canvas.getImageData(picture.width / 2, picture.height / 2, 1, 1).data]
    })), sources.map(({ thumbnail }) => thumbnail))
    // The pictures keep their proportions within 200 by 200: a window of 500 by 300 becomes 200 by
    // 120, and the screen of 1280 by 800 becomes 200 by 125.
    expect(colours.slice(1)).toEqual([[200, 120, 0xc0, 0x20, 0x20, 255], [200, 120, 0x20, 0xc0, 0x20, 255]])
    expect(colours[0].slice(0, 2)).toEqual([200, 125])
    // A size of zero asks for the list without pictures, and each thumbnail is then null.
    const names: CaptureSource[] = await page.evaluate(() => window.appApi!.getSources({ thumbnailSize: { width: 0, height: 0 } }))
    expect(names.map(({ thumbnail }) => thumbnail)).toEqual([null, null, null])

    // Two windows of one browser are told apart by what stands before its name.
    await screen.tell('xdotool', 'set_window', '--name', 'Shopping list — Browser', String(upper.id))
    expect(normalizeCaptureSource(await findSource('Shopping list — Browser')).name).toBe('Shopping list — Browser')
  })
})

describe('a window', () => {
  // The filmed window and the clicking hand run on this machine too: when it is busy, they are late themselves.
  test('is filmed whole while covered, moved and paused, in time with its cursor', { retry: 3 }, async () => {
    const target = await openWindow({ x: 200, y: 150, width: 600, height: 400, title: 'Target' })
    await pause(200)
    await record(await findSource('Target'))
    await pause(600)
    // The place is asked for again, because a window manager may put the window elsewhere than
    // requested. The clicks are counted from this corner.
    const { x, y } = await screen.describeWindow(target.id)
    await screen.click(x + 150, y + 300)
    await pause(500)

    await pauseRecording()
    // A click during the pause must leave no trace: further down exactly two clicks are expected,
    // the one before and the one after.
    await screen.click(x + 50, y + 200)
    await pause(2000)
    await resumeRecording()
    await pause(600)

    await screen.tell('xdotool', 'windowmove', String(target.id), '400', '300')
    // The window moves some time after the command returns. The callback gives false until x has
    // changed, then the new place itself.
    const moved = await waitFor('the window in its new place', async () => {
      const now = await screen.describeWindow(target.id)
      return now.x !== x && now
    })
    await pause(300)
    await screen.click(moved.x + 450, moved.y + 100)
    // Opened only after the last click, which would otherwise land on the cover. What is filmed
    // from here on shows whether a covered window still comes out whole.
    await openWindow({ x: moved.x, y: moved.y, width: 600, height: 400, title: 'Cover', colour: 0xffffff })
    await pause(700)
    const { success, path, error } = await stopRecording()
    expect({ success, error }).toEqual({ success: true, error: undefined })

    const pictures = await readClock(path, target.pressedAt[0])
    const clicks = (await cursorSamples(path)).filter((sample) => sample.interactionType === 'click')
    // Cursor places are fractions of the window, so 0.25 and 0.75 come back as 150 and 300. The
    // second click is right only if the window's new place was followed.
    expect(clicks.map(({ cx, cy }) => [Math.round(cx * 600), Math.round(cy * 400)])).toEqual([[150, 300], [450, 100]])
    const lit = flashes(pictures)
    expect(lit).toHaveLength(2)
    for (const [index, click] of clicks.entries()) expect(distance(click.timeMs, lit[index])).toBeLessThan(100)

    // The clock jumps by the pause and is right on both sides of it, also under the covering window.
    const jump = pictures.findIndex((picture, index) => index > 0 && picture.clock - pictures[index - 1].clock > 1500)
    // Clock minus film time stays level while filming runs and rises by the length of a pause. A
    // clock of 5000 at film time 1000 gives 4000; after a pause of 2100 it shows 7140 at 1040,
    // which gives 6100.
    const offsets = pictures.map((picture) => picture.clock - picture.timeMs)
    const middle = (values: number[]) => values.toSorted((one, other) => one - other)[values.length >> 1]
    // A busy machine takes fewer pictures.
    const last = offsets.slice(Math.max(jump, offsets.length - 40))
    // Medians, so that a few late pictures do not shift the result. The second group holds at most
    // the last 40 pictures and does not reach back before the jump.
    const [before, after] = [offsets.slice(0, jump), last].map(middle)
    expect(after - before).toBeGreaterThan(2000)
    // On a busy machine the clock itself is sometimes drawn late.
    const right = last.filter((offset) => Math.abs(offset - after) < 50)
    expect(right.length).toBeGreaterThan(last.length * 0.75)
    // The pause must be cut out of the film's time, not kept as a long standing picture.
    expect(pictures[jump].timeMs - pictures[jump - 1].timeMs).toBeLessThan(100)
  })

  test('may change its size, and ends the take when it closes', async () => {
    const target = await openWindow({ x: 100, y: 100, width: 600, height: 400, title: 'Changing' })
    await pause(200)
    const interruption = await listenForInterruption()
    const film = await record(await findSource('Changing'))
    // Reduces each picture to 12 by 8 grey bytes, 96 in all. Neighbour scaling picks single pixels
    // instead of mixing them, and passthrough neither repeats nor drops pictures. The output has
    // to stay a buffer, since decoding it as text would spoil the bytes.
    const picturesOf = async (path: string) => {
      const { stdout } = await run('ffmpeg', ['-v', 'error', '-i', path, '-vf', 'scale=12:8:flags=neighbor,format=gray', '-vsync', 'passthrough',
        '-f', 'rawvideo', '-'], { encoding: 'buffer', maxBuffer: 1 << 26 })
      return Array.from({ length: stdout.length / 96 }, (_, index) => stdout.subarray(index * 96, (index + 1) * 96))
    }
    // Rows and columns of 50 pixels each. The lower part of the window's clock is black, and nothing else.
    const black = (picture: Buffer) => Array.from({ length: 8 }, (_, y) => Array.from({ length: 12 }, (_, x) => picture[y * 12 + x] > 40 ? '.' : '#').join(''))
    const none = '............'
    // A window of 400 by 200 centred in a film of 600 by 400 begins at 100, 100, hence two empty
    // columns and two empty rows.
    const small = String([none, none, '..########..', '..########..', none, none, none, none])
    // A window of 1200 by 600 is halved to 600 by 300, which leaves 50 pixels or one row free
    // above. The black part shrinks from eight columns to four.
    const large = String([none, '####........', none, none, none, none, none, none])
    // Smaller: in the middle with its own pixels. Larger: whole, made smaller.
    await screen.tell('xdotool', 'windowsize', String(target.id), '400', '200')
    // Each attempt decodes the whole film so far, so the attempts are spaced further apart.
    await waitFor('the small window in the film', async () => (await picturesOf(film)).some((picture) => String(black(picture)) === small), { everyMs: 300 })
    await screen.tell('xdotool', 'windowsize', String(target.id), '1200', '600')
    await waitFor('the large window in the film', async () => String(black((await picturesOf(film)).at(-1)!)) === large, { everyMs: 300 })
    // The middle of the enlarged window, which must come out as the middle of the film, 300, 200.
    await screen.click((await screen.describeWindow(target.id)).x + 600, (await screen.describeWindow(target.id)).y + 300)
    await waitFor('the click', async () => (await cursorSamples(film)).some((sample) => sample.interactionType === 'click'))
    target.close()
    expect(await interruption()).toEqual({
      reason: 'window-unavailable', message: 'The selected window is no longer capturable. Please reselect a window.',
    })
    // After an interruption the take is fetched by recovering it, not by the usual stop.
    const { path } = await page.evaluate(() => window.appApi!.recoverNativeScreenRecording()) as unknown as { path: string }
    await page.evaluate(() => window.appApi!.setRecordingState(false))

    const pictures = await picturesOf(path)
    expect(pictures.map((picture) => String(black(picture)))).toContain(small)
    expect(String(black(pictures.at(-1)!))).toBe(large)
    const click = (await cursorSamples(path)).find((sample) => sample.interactionType === 'click')!
    expect([click.cx * 600, click.cy * 400].map(Math.round)).toEqual([300, 200])
  })
})

describe('a take that breaks off', () => {
  // Matching the user data folder as well keeps capture programs of other applications on this
  // machine out of the list.
  const capturePrograms = async () =>
    (await run('ps', ['-eo', 'pid,args'])).stdout.split('\n').filter((line) => line.includes('x11-capture.js') && line.includes(userDataDir))

  test('is kept when the capture program is killed', async () => {
    const film = await record(await findSource('Screen 1'))
    await screen.movePointer(640, 400)
    await waitFor('the pointer in the middle', async () => (await cursorSamples(film)).at(-1)?.cx === 0.5)
    await whenWritten(2, film)
    // Listening has to begin before the kill, or the message could pass unheard.
    const interruption = await listenForInterruption()
    const [program] = await capturePrograms()
    // Each line of ps begins with the process number, perhaps after spaces; parseInt skips those
    // and stops at the next word. SIGKILL cannot be caught, so the program gets no chance to
    // finish its file.
    process.kill(parseInt(program), 'SIGKILL')
    expect(await interruption()).toMatchObject({ reason: 'capture-stopped' })
    const stored = await page.evaluate(() => window.appApi!.recoverNativeScreenRecording()) as { success: boolean; path: string }
    await page.evaluate(() => window.appApi!.setRecordingState(false))
    expect(stored.success).toBe(true)
    expect(await lengthSecOf(stored.path)).toBeGreaterThan(1.5)
    expect((await cursorSamples(stored.path)).at(-1)).toMatchObject({ cx: 0.5, cy: 0.5 })
  })

  test('is kept, with its cursor, when the whole application is killed', async () => {
    const folder = join(userDataDir, 'recordings')
    // Earlier tests leave films in this folder, so the new one is found by what was not there
    // before.
    const before = readdirSync(folder)
    const film = await record(await findSource('Screen 1'))
    await whenWritten(3, film)
    await waitFor('the way of the pointer', async () => (await cursorSamples(film)).at(-1)!.timeMs > 1500)
    // Shows that the pattern finds the running program; otherwise the empty list awaited below
    // would prove nothing.
    expect(await capturePrograms()).toHaveLength(1)
    application.process.kill('SIGKILL')
    // Only the application was killed, so the capture program has to end by itself. The film is
    // read after that, when this program no longer writes to it.
    await waitFor('the capture program to end', async () => (await capturePrograms()).length === 0)
    const video = readdirSync(folder).find((name) => name.endsWith('.mp4') && !before.includes(name))!
    expect(await lengthSecOf(join(folder, video))).toBeGreaterThan(3)
    // The killed application could not save anything at the end, so these samples must have
    // reached the disk during the take.
    expect(existsSync(join(folder, `${video}.cursor.json`))).toBe(true)
    const { samples } = JSON.parse(readFileSync(join(folder, `${video}.cursor.json`), 'utf8'))
    expect(samples.at(-1).timeMs).toBeGreaterThan(1500)

    await startApplication()
    const list = await page.evaluate(() => window.appApi!.listRecordings()) as { recordings?: { name: string }[] }
    expect(JSON.stringify(list)).toContain(video)
  })
})
