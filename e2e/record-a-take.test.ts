// The road of a take as a user walks it: Home, the recording bar, a chosen source, countdown, pause, Stop, the editor.

import { execFile } from 'node:child_process'
import { chmodSync, cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import type { RecordingSession } from '../bridge/records'
import type { CursorTelemetrySample } from '../pages/model/cursor'
import { BUILD_ROOT, makeUserDataDir, TestApplication, type ApplicationOptions } from './support/application'
import { ClockWindow, readClock } from './support/clock-window'
import { lengthSecOf } from './support/film'
import { whenWritten } from './support/growing-film'
import { button, chooseSource, hostHasHeard, newRecording, pauseTake, recordAtOnce, recordButton } from './support/recording-bar'
import { pause, TestScreen, waitFor } from './support/screen'

const run = promisify(execFile)

let screen: TestScreen
let clock: ClockWindow
/**
 * This and the application are set anew by each test, mostly through openBar. The helpers and the
 * clean-up read them, so two tests of this file cannot run at once.
 */
let userDataDir: string
let application: TestApplication

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  clock = await ClockWindow.open(screen, { title: 'Clock', x: 40, y: 40, width: 640, height: 400 })
})
afterEach(async () => {
  await application?.stop()
  // A test that fails before it has a directory leaves the previous path here; force lets a
  // missing directory pass. The retries are for files that ending processes still write while the
  // folder is being emptied.
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})
afterAll(async () => {
  clock?.close()
  await screen?.close()
})

/**
 * Each call takes a new directory, so Home starts empty and takeBase has one recording to find.
 * Pass no userDataDir in the options: it would win over the one that takeBase and the clean-up
 * read. countsLong is taken out first, because it is no option of the start but a step before the
 * bar opens.
 */
async function openBar({ countsLong, ...options }: Partial<ApplicationOptions> & { countsLong?: boolean } = {}): Promise<Page> {
  userDataDir = makeUserDataDir()
  application = await TestApplication.start({ screen, userDataDir, ...options })
  const home = await application.page('home')
  await home.waitForSelector('text=No recordings yet')
  if (countsLong) await application.countLong()
  return newRecording(application, home)
}

/** The path of the only take, without the endings of its files. */
function takeBase(): string {
  const folder = join(userDataDir, 'recordings')
  // Which of the take's files comes first does not matter, as the ending is cut off next.
  const name = readdirSync(folder).find((each) => each.startsWith('recording-'))
  // Both recording-1700000000000.mp4 and recording-1700000000000-webcam.mp4 give
  // recording-1700000000000, to which the tests add the ending they want. Without any file yet
  // this throws, so call it once the take runs.
  return join(folder, /^recording-\d+/.exec(name!)![0])
}

/**
 * The pattern fits any title that begins with Tavrix, so the width picks out the editor. It is
 * asked every 20 ms because a test measures how long the window takes to show.
 */
const editorShows = () => waitFor('the editor’s window', async () =>
  (await screen.findWindows('^Tavrix')).some(({ visible, width }) => visible && width > 1000), { everyMs: 20 })

test('the bar stays out of the way; a chosen window is recorded without the pause, and the editor opens on the take', async () => {
  const bar = await openBar()
  // The page may not know yet where its window stands.
  const grip = await waitFor('the grip under the pointer', async () => {
    const place = await application.placeOnScreen(bar, '[data-window-drag]')
    await screen.movePointer(place.x, place.y)
    // The page itself has to say that the pointer is over the grip; then the place is handed on,
    // otherwise false, and the place is asked for again.
    return await bar.evaluate(() => document.querySelector('[data-window-drag]:hover') !== null) && place
  })
  // Counted before the click, so that an earlier press cannot end the wait below.
  const pressed = clock.pressedAt.length
  // Inside the bar's window, above the bar.
  await screen.click(grip.x + 100, grip.y - 350)
  // The press has to arrive in the clock's window beneath: the empty part of the bar's window must
  // let it through.
  await waitFor('the click beside the bar', () => clock.pressedAt.length > pressed)

  // At the top of the screen its popovers open downwards.
  await screen.drag({ x: Math.round(grip.x), y: Math.round(grip.y) }, { x: Math.round(grip.x), y: 40 })
  await screen.movePointer(grip.x + 30, 40)
  // The rectangle is measured within the page, so a top of 0 means that the piece now hangs from
  // the upper edge of its own window.
  await waitFor('the bar to turn over', () => bar.evaluate(() => document.querySelector('[data-hud-piece]')!.getBoundingClientRect().top === 0))
  // Its window moves with that, and the page learns of it later.
  await waitFor('the bar in its place', async () => (await application.placeOnScreen(bar, '[data-window-drag]')).y > 0)
  await chooseSource(application, bar, 'Clock')
  // Taken before the click, so the three seconds checked below include the whole countdown, and no
  // time that the film shows can be earlier.
  const askedAt = Date.now()
  await application.click(bar, recordButton)
  await bar.waitForSelector(button('Pause'))
  // Who looks for the countdown's window may come when it has gone.
  expect(Date.now() - askedAt).toBeGreaterThanOrEqual(3000)
  // Two seconds filmed, two paused, then twice one second filmed around the clicks: the clock in
  // the film runs on evenly but for one jump of about two seconds.
  await pause(2000)
  await pauseTake(application, bar, () => pause(2000))
  await pause(1000)
  // In front of the filmed window, and no part of it.
  const over = await ClockWindow.open(screen, { title: 'Over', x: 500, y: 300, width: 100, height: 60, clock: false })
  // Hits the small window, which covers 500 to 600 across and 300 to 360 down. The next click, at
  // 300 and 200, hits the clock alone, which begins at 40 and 40 and is 640 by 400.
  await screen.click(550, 340)
  // Beside it.
  await screen.click(300, 200)
  await pause(1000)
  const stoppedAt = Date.now()
  await application.click(bar, button('Stop'))
  await editorShows()
  // Used twice: as the upper limit for times read from the film, and as the wait that is judged at
  // the end.
  const untilEditorMs = Date.now() - stoppedAt
  // Not before: the host looks for the window under the pointer.
  over.close()

  const editor = await application.page('editor')
  const path = (await editor.evaluate(() => window.appApi!.getCurrentVideoPath())).path!
  // The window's own clock tells what the take holds, and how long it was paused.
  // A picture taken while the clock was being drawn shows any time.
  const shown = (await readClock(path, stoppedAt)).map(({ clock: time }) => time).filter((time) => time > askedAt && time < stoppedAt + untilEditorMs)
  // Compares each time with the one before it, as slice(1) shifts the list by one place. For 0,
  // 100, 2200 and 2300 the steps are 100, 2100 and 100, so the pause is 2100.
  const pausedMs = Math.max(...shown.slice(1).map((time, place) => time - shown[place]))
  expect(pausedMs).toBeGreaterThan(1900)
  // What the clock ran through less the pause: with the same numbers 2300 - 0 - 2100 leaves 200 ms
  // of film.
  const recordedMs = shown.at(-1)! - shown[0] - pausedMs
  // The length of the file may differ by a tenth: for 4500 ms recorded, by less than 450 ms. A
  // film that kept its pause would be some two seconds too long.
  expect(Math.abs((await lengthSecOf(path)) * 1000 - recordedMs)).toBeLessThan(recordedMs / 10)
  // Neither Pause nor Stop is something that happens in the film.
  const { samples } = JSON.parse(readFileSync(`${path}.cursor.json`, 'utf8')) as { samples: CursorTelemetrySample[] }
  // One press and its release beside the small window make up this pair. The press on the window
  // in front would add a second pair if it were counted.
  expect(samples.filter(({ interactionType }) => interactionType !== 'move').map(({ interactionType }) => interactionType)).toEqual(['click', 'mouseup'])
  await waitFor('the bar to close', async () => !(await application.findPage('hud-overlay')))

  await editor.evaluate(() => {
    // No question about the zooms that the editor has suggested meanwhile.
    window.appApi!.setHasUnsavedChanges(false)
    void window.appApi!.openHome()
  })
  const home = await application.page('home')
  const card = '[aria-label^="Edit or trim recording"]'
  await home.waitForSelector(card)
  // Opening the stored take once more shows how fast the machine is just now. If that takes 2 s,
  // the editor may have taken up to 15 + 5 = 20 s after Stop.
  const openedAt = Date.now()
  await application.click(home, card)
  await editorShows()
  // Both on a machine that may be busy for a moment.
  expect(untilEditorMs).toBeLessThan(15_000 + 2.5 * (Date.now() - openedAt))
})

test('nothing of the bar is in the film of a screen: no tip, no piece that opens, and not the bar when it is dragged', async () => {
  const bar = await openBar()
  await chooseSource(application, bar, 'Screen 1')
  await recordAtOnce(application, bar)
  const stop = await application.placeOnScreen(bar, button('Stop'))
  await screen.movePointer(stop.x, stop.y)
  // The pointer rests on Stop long enough for its tip to appear while the film runs.
  await pause(1500)
  // As large as the list of what the browser's extension tells.
  await bar.evaluate(() => {
    // The attribute data-hud-piece makes the box count as a piece of the bar. It is white so that
    // it would stand out in a film of a black screen.
    const piece = document.createElement('div')
    piece.dataset.hudPiece = ''
    piece.style.cssText = 'position: fixed; left: 270px; top: 100px; width: 340px; height: 310px; background: white'
    document.body.append(piece)
  })
  await pause(1500)
  const grip = await application.placeOnScreen(bar, '[data-window-drag]')
  // Its menus change sides on the way, and each time it is taken again as soon as it is seen.
  let from = { x: Math.round(grip.x), y: Math.round(grip.y) }
  // Looks 40 pixels to the right of the grip. Any colour but black counts as the bar, so the
  // places on the way must lie outside the clock's window.
  const isSeenAt = async ({ x, y }: typeof from) => (await screen.colourAt(x + 40, y)) !== '#000000'
  // Each step starts where the last one ended: seen from the first place, the bar goes to (320,
  // -600), (300, -100) and (320, -620).
  for (const [x, y] of [[320, -600], [-20, 500], [20, -520]]) {
    const to = { x: from.x + x, y: from.y + y }
    // A drag that has not moved the bar is repeated, but only while the bar is still seen at the
    // old place. Once it has left, nothing but the look at the new place counts.
    await waitFor('the bar in its new place', async () => {
      if (await isSeenAt(from)) {
        await screen.drag(from, to)
        // Dragged again before that, it would go too far.
        await hostHasHeard(bar)
      }
      return isSeenAt(to)
    }, { everyMs: 20 })
    from = to
  }
  await pause(1000)
  await application.click(bar, button('Stop'))
  const editor = await application.page('editor')
  const path = (await editor.evaluate(() => window.appApi!.getCurrentVideoPath())).path!
  // The clock's window lies at the top left; all else of the screen is black.
  const { stderr } = await run('ffmpeg', ['-v', 'info', '-i', path, '-vf', 'drawbox=w=720:h=480:c=black:t=fill,signalstats,metadata=print', '-f', 'null', '-'], { maxBuffer: 1 << 26 })
  // The filters print one YMAX, the lightest point, for each picture. The black box of 720 by 480
  // has covered the clock, which ends at 680 and 440, so any light left comes from something else.
  const brightest = [...stderr.matchAll(/signalstats\.YMAX=(\d+)/g)].map(([, light]) => Number(light))
  // Math.max of an empty list is -Infinity and would pass the next check, so a film without
  // pictures has to fail here.
  expect(brightest.length).toBeGreaterThan(30)
  // Black is 16 in video of limited range, and compression adds a little to it; white lies far
  // above 40. On a failure the message lists the pictures that were too light.
  expect(Math.max(...brightest), `in pictures ${brightest.flatMap((light, picture) => (light > 40 ? [picture] : []))} of ${brightest.length}`).toBeLessThan(40)
})

/** An engine with a camera that flashes white every two seconds, and a microphone that beeps. */
async function installFlashingCamera(): Promise<{ folder: string; environment: NodeJS.ProcessEnv }> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrix-camera-'))
  const film = join(folder, 'flashes.mjpeg')
  // White while t modulo 2 is below 0.3, that is from 0, 2, 4 and 6 s for 0.3 s each. Eight
  // seconds are a multiple of two, so the rhythm holds when the film starts over.
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'color=black:s=640x360:r=30:d=8',
    '-vf', "drawbox=c=white:t=fill:enable='lt(mod(t,2),0.3)'", '-c:v', 'mjpeg', '-q:v', '5', film])
  const engine = join(folder, 'chromium')
  // Passes on its own arguments and adds Chromium's switches for made-up devices and for the film
  // as camera. Because of exec the engine takes the place of the shell, so signals and the exit
  // code are its own.
  writeFileSync(engine, `#!/bin/sh\nexec /usr/bin/chromium "$@" --use-fake-device-for-media-stream --use-file-for-fake-video-capture=${film}\n`)
  chmodSync(engine, 0o755)
  // With the folder first in PATH, a start by the bare name "chromium" finds the script. The
  // script names the real engine by its full path, or it would call itself. The caller has to
  // remove the folder.
  return { folder, environment: { PATH: `${folder}:${process.env.PATH}` } }
}

async function enableCamera(bar: Page): Promise<void> {
  await application.click(bar, button('Enable webcam overlay'))
  // The microphone's may still be open.
  await application.click(bar, '[data-slot="popover-content"][aria-label="Webcam"] [aria-pressed]')
  // The picture element shows that the camera is open. Only then is the popover closed, so that it
  // does not lie over the buttons that the tests use next.
  await bar.waitForSelector('[data-hud-piece] video')
  await screen.press('Escape')
}

/** When the picture turns white, in milliseconds from the start of the film. */
async function flashesIn(path: string): Promise<number[]> {
  // One picture stands for 10 ms, which is the finest difference that the result can show.
  const fps = 100
  // Each picture is averaged down to one grey point and written raw, so the output has one byte
  // per picture, and byte 230 belongs to 2300 ms.
  const { stdout } = await run('ffmpeg', ['-v', 'error', '-i', path, '-vf', `fps=${fps},scale=1:1:flags=area,format=gray`, '-f', 'rawvideo', '-'], {
    encoding: 'buffer', maxBuffer: 1 << 24,
  })
  // Only the step from dark to light counts: the bytes 0, 255, 255, 0, 255 give 10 and 40 ms. A
  // film that begins white has no flash at 0, because nobody knows when that one began.
  return [...stdout].flatMap((light, frame) => (frame > 0 && light > 128 && stdout[frame - 1] <= 128 ? [(frame * 1000) / fps] : []))
}

/** Notes in the page when its camera turns white, by the wall clock. A busy page sees each picture late, but it tells when it was taken. */
async function watchFlashes(page: Page): Promise<() => Promise<number[]>> {
  await page.evaluate(async () => {
    const seen: number[] = []
    // Kept on the window, because the later evaluate that reads the list cannot reach the
    // variables of this one.
    Object.assign(window, { flashesSeen: seen })
    const [track] = (await navigator.mediaDevices.getUserMedia({ video: true })).getVideoTracks()
    // Holds up to ten pictures for a page that is busy, so that a short delay does not lose the
    // moment of a flash.
    const pictures = new MediaStreamTrackProcessor({ track, maxBufferSize: 10 }).readable.getReader() as ReadableStreamDefaultReader<VideoFrame>
    const dot = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!
    // Calls itself for each picture and hands on whether the last one was lit, which is how a
    // flash that lasts several pictures is noted once.
    const watch = async (wasLit: boolean): Promise<void> => {
      const { value } = await pictures.read()
      // The reader gives no value when the track has ended, and the watch ends with it.
      if (!value) return
      dot.drawImage(value, 0, 0, 1, 1)
      // A picture that is not closed keeps its memory, and the camera would soon have none left to
      // deliver into.
      value.close()
      const isLit = dot.getImageData(0, 0, 1, 1).data[0] > 128
      // The timestamp counts microseconds; the list holds milliseconds.
      if (isLit && !wasLit) seen.push(value.timestamp / 1000)
      return watch(isLit)
    }
    // Starting as if lit leaves out a flash that is already under way, since its beginning was not
    // seen.
    void watch(true)
  })
  // Wall clock less the monotonic clock, which the times of the pictures count on too. With
  // 1,000,000 on the one and 400,000 on the other the zero point is 600,000, and a flash at
  // 399,000 happened at 999,000.
  const machineStartedAt = Date.now() - Number(process.hrtime.bigint()) / 1e6
  return async () => (await page.evaluate(() => (window as unknown as { flashesSeen: number[] }).flashesSeen)).map((at) => machineStartedAt + at)
}

test('camera and microphone lie beside the screen, in step with it', async () => {
  const camera = await installFlashingCamera()
  try {
    const bar = await openBar({ environment: camera.environment })
    await chooseSource(application, bar, 'Screen 1')
    await application.click(bar, button('Enable microphone'))
    await application.click(bar, 'button:has-text("Fake Audio Input 1")')
    await enableCamera(bar)

    const flashesSeen = await watchFlashes(bar)
    await application.click(bar, recordButton)
    await bar.waitForSelector(button('Stop'))
    // Two flashes at least.
    await whenWritten(5, `${takeBase()}-webcam.mp4`)
    // Read while the bar is still there. A flash between this and Stop is in the film but not in
    // the list, and its nearest neighbour is then about two seconds away.
    const seen = await flashesSeen()
    await application.click(bar, button('Stop'))

    const editor = await application.page('editor')
    // The editor may be open before the session names its camera, so an answer without one means
    // asking again.
    const session = await waitFor('the session with the camera', async () => {
      const answer = await editor.evaluate(() => window.appApi!.getCurrentRecordingSession())
      return answer.session?.webcamPath ? (answer.session as Required<RecordingSession>) : null
    })
    await waitFor('the stored camera film', () => !existsSync(`${session.webcamPath}.unfinished`))
    // The clock on the recorded screen tells when the screen's film began, on a busy machine some pictures too early and some too late.
    // The search fails when another window closes meanwhile.
    const { x, y } = await waitFor('the clock', async () => (await screen.findWindows('^Clock$'))[0])
    // The time on the clock less the place in the film is when the film began: a picture at 1500
    // ms that shows 101,500 gives 100,000.
    const moments = (await readClock(session.videoPath, seen[0], { x, y })).map(({ clock: time, timeMs }) => time - timeMs)
    // A clock that was misread can be far off. What lies more than 30 s from the first flash is
    // dropped, and the rest is sorted for the middle value.
    const began = moments.filter((moment) => Math.abs(moment - seen[0]) < 30_000).sort((one, other) => one - other)
    // The middle of the sorted list, place 2 of 5, is hardly moved by single pictures that came
    // early or late. The session's offset leads from the start of the screen's film to that of the
    // camera's.
    const cameraBegan = began[began.length >> 1] + session.timeOffsetMs
    // For each flash in the camera's film the signed distance to the nearest one that the page
    // saw: 10,050 beside 8,000 and 10,000 gives 50.
    const late = (await flashesIn(session.webcamPath!)).map((flash) => cameraBegan + flash).map((flash) =>
      seen.map((other) => flash - other).sort((one, other) => Math.abs(one) - Math.abs(other))[0])
    expect(late.length).toBeGreaterThanOrEqual(2)
    // A busy machine takes pictures late by up to a tenth of a second; a camera that is out of step is off by more than two.
    expect(Math.min(...late.map(Math.abs))).toBeLessThan(200)

    const { paths } = await editor.evaluate((path) => window.appApi!.getVideoAudioFallbackPaths(path), session.videoPath)
    expect(paths).toHaveLength(1)
  } finally {
    rmSync(camera.folder, { recursive: true, force: true })
  }
})

test('an application that is killed in the middle of a take leaves picture, narration and camera', async () => {
  const camera = await installFlashingCamera()
  try {
    const bar = await openBar({ environment: camera.environment })
    await chooseSource(application, bar, 'Screen 1')
    await application.click(bar, button('Enable microphone'))
    await application.click(bar, 'button:has-text("Fake Audio Input 1")')
    await enableCamera(bar)
    await recordAtOnce(application, bar)
    // On a busy machine a camera starts seconds later than the screen.
    await whenWritten(4, `${takeBase()}.mic.source.webm.tmp`, `${takeBase()}-webcam.mp4`)
    // SIGKILL cannot be caught, so the host closes and renames nothing. The files stay as they
    // were at that moment.
    application.process.kill('SIGKILL')
    await waitFor('the host to end', () => !application.isRunning)
    // Belongs to the first application and has to come before the variable is given the second, as
    // the clean-up stops only the one it finds there.
    await application.stop()

    // The same directory as before, so this start finds what the killed one left.
    application = await TestApplication.start({ screen, userDataDir })
    const home = await application.page('home')
    const { path, paths } = await waitFor('the narration beside its take', () => home.evaluate(async () => {
      const [take, ...others] = (await window.appApi!.listRecordings()).entries
      // Exactly one entry is accepted. An empty list, or one with a second recording, is asked for
      // again until the wait gives up.
      if (!take || others.length) return null
      const found = await window.appApi!.getVideoAudioFallbackPaths(take.path)
      return found.paths.length ? { path: take.path, paths: found.paths } : null
    }))
    // The narration was being written as .mic.source.webm.tmp, so the name .mic.webm shows that it
    // was brought to its final form after the new start.
    expect(paths).toEqual([path.replace('.mp4', '.mic.webm')])
    const secondsHeard = await home.evaluate(async (track) => {
      const { url } = await window.appApi!.getLocalMediaUrl(track)
      const sound = await (await fetch(url!)).arrayBuffer()
      // Decoding takes in the whole file whatever the size of the context, so one channel and one
      // sample are enough to learn the duration.
      return (await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(sound)).duration
    }, paths[0])
    expect(secondsHeard).toBeGreaterThan(3)

    const session = await home.evaluate(async (video) => {
      // Has to come first, because the session asked for next is that of the current video.
      await window.appApi!.setCurrentVideoPath(video)
      return (await window.appApi!.getCurrentRecordingSession()).session
    }, path)
    // The camera starts after the screen, so the offset has to be above zero; a session put
    // together without it would fail here.
    expect(session).toMatchObject({ webcamPath: path.replace('.mp4', '-webcam.mp4'), timeOffsetMs: expect.toSatisfy((offset: number) => offset > 0) })
    await waitFor('the mended camera film', () => !existsSync(`${session!.webcamPath}.unfinished`))
    expect(await lengthSecOf(session!.webcamPath!)).toBeGreaterThan(3)
  } finally {
    rmSync(camera.folder, { recursive: true, force: true })
  }
})

test('a countdown that is called off leaves no file and nothing that records', async () => {
  const camera = await installFlashingCamera()
  try {
    // The countdown has to be still running when the recorders have loaded, or there would be
    // nothing left to call off.
    const bar = await openBar({ environment: camera.environment, countsLong: true })
    await chooseSource(application, bar, 'Screen 1')
    await application.click(bar, button('Enable microphone'))
    await application.click(bar, 'button:has-text("Fake Audio Input 1")')
    await enableCamera(bar)
    const recorders = async () => (await run('ps', ['-o', 'args=', '--ppid', String(application.process.pid)])).stdout.split('\n').filter((args) => args.includes('x11-capture.js'))
    const files = () => readdirSync(join(userDataDir, 'recordings')).filter((name) => name.startsWith('recording-'))
    await application.click(bar, recordButton)
    // Capture program and camera film are there before the countdown ends. Without this wait the
    // check for their end could pass before either had begun.
    await waitFor('the loaded recorders', async () => (await recorders()).length === 1 && files().some((name) => name.endsWith('-webcam.mp4')))
    const countdown = await application.page('countdown')
    await countdown.waitForSelector('[role="timer"]')
    await application.click(countdown, 'button')
    await waitFor('the end of all', async () => (await recorders()).length === 0 && files().length === 0)
    // The button can be used again, so the bar is ready for another recording.
    await bar.waitForSelector(`${recordButton}:enabled`)
  } finally {
    rmSync(camera.folder, { recursive: true, force: true })
  }
})

test('the editor opens while the camera is still being stored; the export waits for it', async () => {
  const camera = await installFlashingCamera()
  // While this file exists, the ffmpeg script below waits, but only for a call that names
  // -webcam.webm and later "copy"; other calls go straight on. Deleting it lets the copy run, and
  // so does the removal of the whole folder after a failure.
  const held = join(camera.folder, 'held')
  writeFileSync(held, '')
  // So long takes the copy of a long film that is without its pauses.
  writeFileSync(join(camera.folder, 'ffmpeg'),
    `#!/bin/sh\ncase "$*" in *-webcam.webm*copy*) while [ -e ${held} ]; do sleep 0.1; done;; esac\nexec /usr/bin/ffmpeg "$@"\n`, { mode: 0o755 })
  try {
    const bar = await openBar({ environment: camera.environment })
    await chooseSource(application, bar, 'Clock')
    await enableCamera(bar)
    // An MP4 is closed in place.
    await bar.evaluate(() => { MediaRecorder.isTypeSupported = (type) => type.startsWith('video/webm') })
    await recordAtOnce(application, bar)
    await whenWritten(1, `${takeBase()}-webcam.webm`)
    // The pause is what makes the copy necessary, and so the call that is held.
    await pauseTake(application, bar, () => pause(500))
    await whenWritten(2, `${takeBase()}-webcam.webm`)
    await application.click(bar, button('Stop'))
    const editor = await application.page('editor')
    await editor.waitForSelector('text=The camera of this recording is still being stored.')
    await editor.waitForSelector('[data-testid="editor-preview-frame"] [data-ready="true"]', { state: 'attached' })
    const waiting = 'text=Waiting until the whole recording is stored...'
    const startButton = 'button:has-text("Export Video")'
    // Goes as far as the line that says the export is waiting, so it can be used only while the
    // copy is held.
    const startExport = async () => {
      await application.click(editor, 'button:has-text("Export")')
      await editor.waitForSelector(startButton)
      await application.click(editor, startButton)
      await editor.waitForSelector(waiting)
    }
    await startExport()
    // Calling off a waiting export closes its panel: both the line and the start button have to
    // go. The second start then shows that a new export is still possible.
    await application.click(editor, 'button:text-is("Cancel")')
    await editor.waitForSelector(waiting, { state: 'detached' })
    await editor.waitForSelector(startButton, { state: 'detached' })
    await startExport()
    // The held copy goes on from here, and everything below follows without another click.
    rmSync(held)
    await editor.waitForSelector(waiting, { state: 'detached' })
    await editor.waitForSelector('text=The camera of this recording is still being stored.', { state: 'detached' })
    // One video element is the screen's; a second one appears when the camera can be played.
    await waitFor('the camera in the preview', () => editor.evaluate(() => document.querySelectorAll('video').length > 1))
  } finally {
    rmSync(camera.folder, { recursive: true, force: true })
  }
})

test('a take that its closed window has ended opens in the editor, which says why', async () => {
  const closing = await ClockWindow.open(screen, { title: 'Closing', x: 700, y: 40, width: 320, height: 200 })
  const bar = await openBar()
  await chooseSource(application, bar, 'Closing')
  await recordAtOnce(application, bar)
  await pause(1500)
  closing.close()
  const editor = await application.page('editor')
  await editor.waitForSelector('text=The recorded window was closed, so the recording ended.')
  // The loss of the window must lead to the editor, not to a new choice of source.
  expect(await application.findPage('source-selector')).toBeFalsy()
})

test('a window that has the number of the chosen one, which has closed, is not filmed in its place', async () => {
  const options = { x: 700, y: 40, width: 320, height: 200, clock: false }
  const chosen = await ClockWindow.open(screen, { title: 'Chosen', ...options })
  const bar = await openBar()
  await chooseSource(application, bar, 'Chosen')
  chosen.close()
  // The numbers of a program that has ended go to one of the next.
  const others: ClockWindow[] = []
  try {
    // With an empty list the id is undefined, so at least one window opens. They all stay open
    // meanwhile, because a closed one would give its number back and the search could go round in
    // circles.
    while (others.at(-1)?.id !== chosen.id) others.push(await ClockWindow.open(screen, { title: 'Private', ...options }))
    // Without a countdown the click on Record goes straight to the chosen window, whose number now
    // belongs to another.
    await application.click(bar, '[aria-label^="Countdown delay"]')
    await application.click(bar, 'text=No delay')
    await application.click(bar, recordButton)
    await bar.waitForSelector('text=Please choose the window again.')
  } finally {
    for (const other of others) other.close()
  }
})

test('without its capture program the page films the screen itself', async () => {
  // A build of its own, so that the capture program can be missing here without being taken from
  // the build that the other tests use.
  const root = mkdtempSync(join(tmpdir(), 'tavrix-plain-'))
  cpSync(join(BUILD_ROOT, 'dist-host'), join(root, 'dist-host'), { recursive: true })
  rmSync(join(root, 'dist-host', 'x11-capture.js'))
  // Only dist-host is changed and needs a real copy; links are enough for the rest.
  for (const name of ['dist', 'node_modules', 'package.json']) symlinkSync(join(BUILD_ROOT, name), join(root, name))
  try {
    const bar = await openBar({ root })
    await chooseSource(application, bar, 'Screen 1')
    await recordAtOnce(application, bar)
    await whenWritten(2.5, `${takeBase()}.webm`)
    await application.click(bar, button('Stop'))
    const editor = await application.page('editor')
    const { path } = await editor.evaluate(() => window.appApi!.getCurrentVideoPath())
    // The ending tells who made the film: .webm comes from the page, while the capture program's
    // takes end in .mp4.
    expect(path).toMatch(/recording-\d{13}\.webm$/)
    expect(await lengthSecOf(path!)).toBeGreaterThan(2.5)
  } finally {
    rmSync(root, { recursive: true, force: true })
  }
})

test('Home deletes a recording with all that belongs to it; a quit in the middle of the next one stores that first', async () => {
  // openBar is of no use here: the files have to lie there before the start, and it expects an
  // empty Home.
  userDataDir = makeUserDataDir()
  const recordings = join(userDataDir, 'recordings')
  mkdirSync(recordings)
  // The two recordings differ in the last digit alone, so a deletion that goes by too short a
  // piece of the name would take these files along.
  const kept = ['recording-1700000000001.mp4', 'recording-1700000000001.mp4.cursor.json']
  const gone = ['.mp4', '.mp4.cursor.json', '.thumb.jpg', '.mp4.project.json'].map((ending) => `recording-1700000000000${ending}`)
  for (const name of [...kept, ...gone]) writeFileSync(join(recordings, name), '{}')
  application = await TestApplication.start({ screen, userDataDir })
  const home = await application.page('home')
  await waitFor('the keyboard in Home', async () => {
    // Keys go to the window that holds the X focus, so Home has to have it before Delete is
    // pressed.
    const focused = Number(await screen.tell('xdotool', 'getwindowfocus'))
    return (await screen.findWindows('^Tavrix$')).some(({ id }) => id === focused)
  })
  // The second card is the older recording, the one that ends in 0; the newer one stands before
  // it.
  const card = home.locator('[aria-label^="Edit or trim recording"]').nth(1)
  await card.focus()
  await screen.press('Delete')
  await home.waitForSelector('text=Delete this recording?')
  // Who thinks again is back on the same card.
  await screen.press('Escape')
  await home.waitForSelector('text=Delete this recording?', { state: 'detached' })
  // Without the focus back on the card, the next Delete would reach nothing.
  await waitFor('the keyboard on the card', () => card.evaluate((element) => element === document.activeElement))
  await screen.press('Delete')
  await home.waitForSelector('text=Delete this recording?')
  // Not before it is known what else uses the recording.
  await application.click(home, 'button:text-is("Delete"):enabled')
  await waitFor('one card', async () => (await home.locator('[aria-label^="Edit or trim recording"]').count()) === 1)
  expect(readdirSync(recordings).filter((name) => gone.includes(name))).toEqual([])
  expect(readdirSync(recordings)).toEqual(expect.arrayContaining(kept))

  const bar = await newRecording(application, home)
  await chooseSource(application, bar, 'Clock')
  await recordAtOnce(application, bar)
  await pause(2000)
  application.process.kill('SIGTERM')
  expect(await application.waitForExit()).toBe(0)
  // One of the kept files is an .mp4 as well, so it is left out by name and the new take remains.
  const [take] = readdirSync(recordings).filter((name) => name.endsWith('.mp4') && !kept.includes(name))
  expect(await lengthSecOf(join(recordings, take))).toBeGreaterThan(1.5)
})
