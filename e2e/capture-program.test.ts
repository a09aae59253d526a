/*
 * Runs the built capture program against real X screens and checks the films it writes.
 * startCapture hands over the order as JSON, waits until the program says that it records, and
 * returns the means to send it lines such as stop and to read what it told. The tests then move,
 * cover or close windows, pull raw pixels out of the film with ffmpeg and compare them at known
 * places. Most share one screen and all share one folder, while those that need a compositor or
 * another screen size open a screen of their own. Children are listed as they start, and the hook
 * after each test kills those still running.
 */
import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import x11, { type XClient, type XDisplayInfo } from 'x11'
import { BUILD_ROOT } from './support/application'
import { ClockWindow, readClock } from './support/clock-window'
import { lengthSecOf } from './support/film'
import { pause, TestScreen, waitFor } from './support/screen'
import { loudness, SoundServer } from './support/sound-server'

const run = promisify(execFile)

let screen: TestScreen
let folder: string
const started: ChildProcess[] = []

beforeAll(async () => {
  screen = await TestScreen.open({ width: 640, height: 480 })
  folder = mkdtempSync(join(tmpdir(), 'tavrix-capture-'))
})
afterEach(async () => {
  // splice empties the list for the next test, and reverse ends the youngest first, so a take goes
  // before the compositor it was started under.
  for (const child of started.splice(0).reverse()) {
    // A child that has ended has already sent its exit event; waiting for another would hang the
    // hook.
    if (child.exitCode !== null || child.signalCode !== null) continue
    const ended = new Promise((resolve) => child.once('exit', resolve))
    child.kill('SIGKILL')
    await ended
  }
})
afterAll(async () => {
  await screen?.close()
  if (folder) rmSync(folder, { recursive: true, force: true })
})

function start(program: string, args: string[], environment: NodeJS.ProcessEnv = {}): ChildProcess {
  // The second environment wins, which is how a take is sent to another screen than the shared
  // one. Standard input stays a pipe, as the program gets its commands through it.
  const child = spawn(program, args, { env: { ...screen.environment, ...environment }, stdio: ['pipe', 'pipe', 'pipe'] })
  started.push(child)
  return child
}

/** `whenLoaded`: what happens between its loading and its start, which it is then told. */
async function startCapture(order: object, environment?: NodeJS.ProcessEnv, whenLoaded?: () => Promise<void>) {
  // The number tells the takes of one test apart, and the time those of different tests, since the
  // list of children is emptied in between.
  const outputPath = join(folder, `take-${started.length}-${Date.now()}.mp4`)
  // The test's order is spread last and can replace any default, such as the path of ffmpeg. Only
  // when something has to happen after loading is the program told to wait for its start.
  const program = start(process.execPath, [
    join(BUILD_ROOT, 'dist-host', 'x11-capture.js'),
    JSON.stringify({ fps: 60, ffmpegPath: 'ffmpeg', outputPath, startsWhenTold: Boolean(whenLoaded), ...order }),
  ], environment)
  let output = ''
  // Both streams go into one text. Reading them also keeps the pipes from filling up, which would
  // bring the program to a halt.
  for (const stream of [program.stdout!, program.stderr!]) stream.on('data', (text) => { output += text })
  // close comes after the streams have ended, unlike exit, so the text is complete once this has
  // settled. After a kill by signal the value is null.
  const ended = new Promise<number | null>((resolve) => program.once('close', resolve))
  if (whenLoaded) {
    // The kernel lists the children of the program's main thread here. The text is empty, and so
    // false, until the first child exists.
    await waitFor('its grabber', () => readFileSync(`/proc/${program.pid}/task/${program.pid}/children`, 'utf8'))
    await whenLoaded()
    program.stdin!.write('start\n')
  }
  await waitFor('the recording', () => output.includes('Recording started'))
  // told is a function because the output goes on growing after this returns.
  return { program, outputPath, ended, say: (line: string) => program.stdin!.write(`${line}\n`), told: () => output }
}

test('the pointer is in no picture, and the file can be searched when the take has ended', async () => {
  await screen.tell('xsetroot', '-solid', '#303030').catch(() => {})
  const take = await startCapture({})
  // Ten places from 100 to 460, so the pointer is seen to move while the pictures are taken.
  for (let x = 100; x < 500; x += 40) {
    await screen.movePointer(x, 200)
    await pause(50)
  }
  // The packets are counted while the take still runs, so the file has to be readable before it is
  // finished.
  await waitFor('pictures', async () => {
    const { stdout } = await run('ffprobe', ['-v', 'error', '-count_packets', '-show_entries', 'stream=nb_read_packets', '-of', 'csv=p=0', take.outputPath])
    return parseInt(stdout, 10) > 10
  })
  take.say('stop')
  expect(await take.ended).toBe(0)
  expect(take.told()).toContain(`Recording stopped. Output path: ${take.outputPath}\n`)
  // A pointer would make some pixel of the even ground lighter or darker.
  const { stderr } = await run('ffmpeg', ['-v', 'info', '-i', take.outputPath, '-vf', 'signalstats,metadata=print', '-f', 'null', '-'], { maxBuffer: 1 << 26 })
  // signalstats reports the darkest and lightest value of each picture, and ffmpeg prints them
  // among its messages on standard error.
  const values = (name: string) => [...stderr.matchAll(new RegExp(`signalstats\\.${name}=(\\d+)`, 'g'))].map((match) => Number(match[1]))
  expect(values('YMAX').length).toBeGreaterThan(10)
  // The lightest of all pictures against the darkest of all: the ground must stay even within each
  // picture and over the whole take.
  expect(Math.max(...values('YMAX')) - Math.min(...values('YMIN'))).toBeLessThan(4)
  // At this level ffprobe names each box of the file, on standard error. A moof box belongs to a
  // file in fragments; the finished one must have been rewritten without them.
  const { stdout } = await run('ffprobe', ['-v', 'trace', take.outputPath], { maxBuffer: 1 << 26 }).then((result) => ({ stdout: result.stderr }))
  expect(stdout).not.toContain("type:'moof'")
})

test('lines of one pixel are as sharp at the right edge as at the left', async () => {
  // A white line one pixel wide every 16 pixels, in both directions, on black.
  await screen.tell('xsetroot', '-mod', '16', '16', '-fg', 'white', '-bg', 'black')
  const take = await startCapture({})
  await pause(200)
  take.say('stop')
  await take.ended
  const { stdout: picture } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-frames:v', '1', '-f', 'rawvideo', '-pix_fmt', 'gray', '-'],
    { encoding: 'buffer', maxBuffer: 1 << 24 })
  // Sixteen pixels of row 8 as signs: light, dark, or a question mark for anything between. A line
  // blurred over two pixels shows as question marks and fails the pattern.
  const cell = (x: number) => [...picture.subarray(8 * 640 + x, 8 * 640 + x + 16)].map((light) => (light > 200 ? '#' : light < 40 ? '.' : '?')).join('')
  expect(cell(0)).toMatch(/^\.*#\.*$/)
  // 624 is 640 - 16, the last whole cell. Any shift or scaling that grows towards the right would
  // show there first.
  expect([cell(320), cell(624)]).toEqual([cell(0), cell(0)])
})

test('the take ends by itself when the host is gone, also during a pause', async () => {
  const take = await startCapture({})
  await pause(1000)
  take.say('pause')
  await pause(500)
  // The program sees its input end, just as when the process that started it has died. It is
  // paused at that moment and must notice all the same.
  take.program.stdin!.destroy()
  await take.ended
  // About one second was filmed before the pause, and it has to be readable although nobody said
  // stop.
  expect(await lengthSecOf(take.outputPath)).toBeGreaterThan(0.9)
  // What is killed takes a moment to go.
  await waitFor('the end of all that films', async () =>
    !(await run('ps', ['-eo', 'args'])).stdout.split('\n').some((line) => line.includes('x11grab') && line.includes(` ${screen.display} `)))
})

test("a take keeps its time when the machine's clock is put back or forward", async () => {
  const clock = await ClockWindow.open(screen, { x: 0, y: 0, width: 400, height: 100, title: 'Clock' })
  const { x, y } = await screen.describeWindow(clock.id)
  const set = join(folder, 'clock')
  // Written beside and then renamed, so that a reader finds either the old offset or the new one
  // and no half-written file.
  const setClock = (offset: string) => {
    writeFileSync(`${set}.new`, offset)
    renameSync(`${set}.new`, set)
  }
  // The file must exist before the program starts, as the library reads it from the first question
  // for the time.
  setClock('+0')
  // The library is loaded into the program and what it starts, and shifts only the wall clock; the
  // monotonic one stays true. Without a cache it reads the file again at each question, so a
  // change takes effect at once.
  const take = await startCapture({}, {
    LD_PRELOAD: '/usr/$LIB/faketime/libfaketimeMT.so.1', FAKETIME_TIMESTAMP_FILE: set, FAKETIME_NO_CACHE: '1', FAKETIME_DONT_FAKE_MONOTONIC: '1',
  })
  // Each offset counts from the true time and not from the one before: the last step is a leap of
  // two hours back.
  for (const offset of ['-20', '+3600', '-3600']) {
    await pause(2000)
    setClock(offset)
  }
  await pause(3000)
  take.say('stop')
  // The test's own clock is not shifted, and neither is the one painted in the window, so these
  // times can be compared.
  const stoppedAt = Date.now()
  expect(await take.ended).toBe(0)
  clock.close()
  const pictures = await readClock(take.outputPath, stoppedAt, { x, y })
  expect(stoppedAt - pictures.at(-1)!.clock, 'missing at the end').toBeLessThan(2000)
  // The window's clock, less the place in the film, must stay at the first picture's clock. A
  // picture that shows five seconds later has to lie at about 5000 ms.
  const offsets = pictures.map((picture) => Math.abs(picture.clock - picture.timeMs - pictures[0].clock))
  expect(Math.max(...offsets)).toBeLessThan(1000)
})

test('what happened last is in the film of an encoder that cannot keep up', async () => {
  const clock = await ClockWindow.open(screen, { x: 0, y: 0, width: 400, height: 100, title: 'Clock' })
  const { x, y } = await screen.describeWindow(clock.id)
  // 20 pictures a second, on any machine.
  const ffmpegPath = join(folder, 'slow-ffmpeg')
  // The replacement is applied to each argument and lengthens the filter chain: picture N gets the
  // time N / 20 s, and realtime holds it back until then. At 60 pictures a second asked for, the
  // encoder falls behind by two thirds.
  writeFileSync(ffmpegPath, '#!/bin/bash\nexec ffmpeg "${@/format=yuv420p/format=yuv420p,setpts=N/20/TB,realtime}"\n', { mode: 0o755 })
  const take = await startCapture({ ffmpegPath })
  await pause(4000)
  take.say('stop')
  const stoppedAt = Date.now()
  await take.ended
  clock.close()
  // The last picture must show a clock from within a second of the stop, so the backlog may
  // neither be cut off nor push the newest pictures out.
  expect(stoppedAt - (await readClock(take.outputPath, stoppedAt, { x, y })).at(-1)!.clock).toBeLessThan(1000)
})

test('our own bar is not in the film of a screen, but what lies behind it, wherever it is moved', async () => {
  const behind = await ClockWindow.open(screen, { x: 50, y: 40, width: 400, height: 300, title: 'Behind', colour: 0x20a020 })
  // Odd in width and height, so its edges fall inside the pairs of pixels that share one colour in
  // the film.
  const bar = await ClockWindow.open(screen, { x: 300, y: 200, width: 201, height: 101, title: 'Bar', colour: 0xff0000, clock: false })
  // Another program's window may lie over all of it and show only a strip elsewhere.
  const closeStrip = behind.openMenu(0, 0, 640, 480, 0x2020c0, [0, 440, 640, 20])
  await waitFor('the strip', async () => (await screen.colourAt(320, 450)) === '#2020c0')
  const take = await startCapture({ hiddenWindow: bar.id })
  await pause(1000)
  // Asked before the move. Where the window manager puts the bar may differ a little from what is
  // requested, so only a change of place is awaited.
  const { x } = await screen.describeWindow(bar.id)
  await screen.tell('xdotool', 'windowmove', String(bar.id), '120', '150')
  await waitFor('the bar to move', async () => (await screen.describeWindow(bar.id)).x !== x)
  const movedAt = Date.now()

  const pictureSize = 640 * 480 * 3
  const firstAndLast = async () => {
    const { stdout: film } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-vf', 'fps=4', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'],
      { encoding: 'buffer', maxBuffer: 1 << 30 })
    // Three bytes a pixel, without any header, so the first and the last picture can be cut out by
    // size alone.
    return [film.subarray(0, pictureSize), film.subarray(-pictureSize)]
  }
  const count = (pixels: Buffer, matches: (red: number, green: number) => boolean) =>
    Array.from({ length: pixels.length / 3 }, (_, pixel) => matches(pixels[pixel * 3], pixels[pixel * 3 + 1])).filter(Boolean).length
  // The window manager's frame around the bar stays; the bar of the application has none.
  const ofBar = (pixels: Buffer) => count(pixels, (red, green) => red > 180 && green < 80)
  const clockPlace = await screen.describeWindow(behind.id)
  // The film is written with a delay. Its last picture counts only once the clock in it is later
  // than the move; an older one says nothing about the new place.
  await waitFor('the film to follow the bar', async () => {
    const { clock } = (await readClock(take.outputPath, Date.now(), clockPlace)).at(-1)!
    return clock > movedAt && ofBar((await firstAndLast())[1]) === 0
  }, { timeoutMs: 120_000, everyMs: 2000 })
  take.say('stop')
  expect(await take.ended).toBe(0)
  for (const pixels of await firstAndLast()) {
    expect(ofBar(pixels)).toBe(0)
    // Green must fill at least 72,000 of the window's 120,000 pixels. The rest leaves room for the
    // clock's digits and the frame around the bar.
    expect(count(pixels, (red, green) => green > 130 && red < 80)).toBeGreaterThan(400 * 300 * 0.6)
  }
  closeStrip()
  behind.close()
  bar.close()
})

test('what moves behind our own bar is of the same moment in the film as all around it', async () => {
  const client = await new Promise<XClient>((resolve, reject) => {
    x11.createClient({ display: screen.display, shm: false }, (error, display) => error ? reject(error) : resolve(display.client))
  })
  const [page, context] = [client.AllocID(), client.AllocID()]
  // It covers the whole screen, and overrideRedirect keeps the window manager from framing or
  // moving it.
  client.CreateWindow(page, client.display.screen[0].root, 0, 0, 640, 480, 0, 0, 0, 0, { overrideRedirect: 1 })
  client.CreateGC(context, page, {})
  client.MapWindow(page)
  const bar = await ClockWindow.open(screen, { x: 300, y: 200, width: 200, height: 100, title: 'Bar', colour: 0xff0000, clock: false })
  // The page was mapped over everything, and the bar has to lie above it for there to be something
  // behind.
  await screen.tell('xdotool', 'windowraise', String(bar.id))
  // Each time all of it has another grey.
  let step = 0
  const drawing = setInterval(() => {
    // Eight greys in turn, 40, 64 and so on up to 208; the factor puts the same value into red,
    // green and blue.
    client.ChangeGC(context, { foreground: (40 + (step++ % 8) * 24) * 0x010101 })
    client.PolyFillRectangle(page, context, [0, 0, 640, 480])
  }, 1000 / 60)
  const take = await startCapture({ hiddenWindow: bar.id })
  await pause(2000)
  take.say('stop')
  expect(await take.ended).toBe(0)
  // The drawing stops before the connection is closed, as the timer would otherwise go on sending
  // to it.
  clearInterval(drawing)
  client.terminate()
  bar.close()
  // passthrough keeps the pictures as they were filmed, with none doubled or left out to even the
  // rate.
  const { stdout: film } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-vsync', 'passthrough', '-f', 'rawvideo', '-pix_fmt', 'gray', '-'],
    { encoding: 'buffer', maxBuffer: 1 << 30 })
  const pictures = Array.from({ length: film.length / (640 * 480) }, (_, picture) => {
    const at = (x: number, y: number) => film[(picture * 480 + y) * 640 + x]
    // The bar covers 300 to 500 by 200 to 300, so the second point lies within it and the first
    // far outside.
    return { beside: at(40, 440), behind: at(400, 250) }
  })
  // Buckets of 12 are half a step of grey wide, so more than five of them prove that the film
  // caught the changes. A film of one still picture would pass the next check for nothing.
  expect(new Set(pictures.map(({ beside }) => Math.round(beside / 12))).size).toBeGreaterThan(5)
  // Neighbouring greys are 24 apart. A difference above 8 thus means that the two points come from
  // different moments, and not just from the encoder.
  expect(pictures.filter(({ beside, behind }) => Math.abs(beside - behind) > 8)).toEqual([])
})

test('what comes behind our own bar is in the film of a screen with a compositor, however many windows have come and gone', async () => {
  // A screen of its own, as the compositor would change the shared one for the other tests.
  const other = await TestScreen.open({ width: 640, height: 480 })
  start('xcompmgr', [], other.environment)
  const bar = await ClockWindow.open(other, { x: 300, y: 200, width: 200, height: 100, title: 'Bar', colour: 0xff0000, clock: false })
  try {
    // Forty windows beside and under the bar before the take begins, which stay open to the end.
    for (let place = 0; place < 40; place++) bar.openMenu(20 + place, 20 + place, 200, 100, 0x202020)
    // Three strips that reach above and below the bar, at 280, 360 and 440. They are closed one by
    // one while the take runs.
    const closers = [280, 360, 440].map((x) => bar.openMenu(x, 180, 60, 140, 0x20a020))
    await other.tell('xdotool', 'windowraise', String(bar.id))
    const take = await startCapture({ hiddenWindow: bar.id }, other.environment)
    for (const close of closers) {
      close()
      await pause(1500)
    }
    // Blue and large enough to lie behind the whole bar. It opens on top, so the bar is raised
    // again afterwards.
    bar.openMenu(260, 160, 300, 200, 0x2020c0)
    await other.tell('xdotool', 'windowraise', String(bar.id))
    await pause(1000)
    take.say('stop')
    expect(await take.ended).toBe(0)
    // One pixel inside the bar for each picture. The change to rgb24 comes before the crop, since
    // colours shared by pairs of pixels do not allow a cut of a single one.
    const { stdout: points } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-vf', 'format=rgb24,crop=1:1:400:250', '-f', 'rawvideo', '-'], { encoding: 'buffer' })
    // The last byte is the blue of the last picture. The window behind has 0xc0 = 192, while the
    // red bar has none.
    expect(points.at(-1)).toBeGreaterThan(150)
  } finally {
    bar.close()
    await other.close()
  }
})

test('the take ends when the screen gets smaller than its film', async () => {
  const other = await TestScreen.open({ width: 640, height: 480 })
  const bar = await ClockWindow.open(other, { x: 20, y: 20, width: 200, height: 100, title: 'Bar', colour: 0xff0000, clock: false })
  try {
    const take = await startCapture({ hiddenWindow: bar.id }, other.environment)
    await pause(1000)
    await other.tell('xrandr', '--newmode', 'small', '10', '320', '320', '320', '320', '240', '240', '240', '240')
    await other.tell('xrandr', '--addmode', 'screen', 'small')
    // From 640 × 480 to 320 × 240, less than the film's size, which cannot change once it has
    // begun.
    await other.tell('xrandr', '--output', 'screen', '--mode', 'small')
    await waitFor('the end', () => take.told().includes('SCREEN_CHANGED'))
    await take.ended
    // What was filmed before the change must remain a whole, playable take.
    expect(await lengthSecOf(take.outputPath)).toBeGreaterThan(0.9)
  } finally {
    bar.close()
    await other.close()
  }
})

/** A window whose owner draws it only half a second after it was told to; until then it shows what covered it. Answers whether it is drawn at a point. */
async function openLateWindow(display: string, [x, y, width, height]: number[]): Promise<(x: number, y: number) => Promise<boolean>> {
  const client = await new Promise<XClient>((done, fail) => {
    x11.createClient({ display, shm: false }, (error, info) => error ? fail(error) : done(info.client))
  })
  // An error event that nobody listens to would be thrown and end the test run.
  client.on('error', () => {})
  const [window, context] = [client.AllocID(), client.AllocID()]
  // Without a background the server paints nothing when the window is uncovered, so the old pixels
  // stay until the owner draws. Exposure is the event that tells the owner to do so.
  client.CreateWindow(window, client.display.screen[0].root, x, y, width, height, 0, 0, 0, 0, {
    backgroundPixmap: 0, overrideRedirect: 1, eventMask: x11.eventMask.Exposure,
  })
  client.CreateGC(context, window, { foreground: 0x20a020 })
  client.on('event', ({ name }) => {
    if (name === 'Expose') setTimeout(() => client.PolyFillRectangle(window, context, [0, 0, width, height]), 500)
  })
  client.MapWindow(window)
  return (left, top) => new Promise((done) => {
    // The point is given in places of the screen and turned into those of the window. Of the
    // pixel's bytes the second is green, 0xa0 in the colour drawn above. A failed request counts
    // as not drawn.
    client.GetImage(2, window, left - x, top - y, 1, 1, 0xffffffff, (error: Error | null, image: { data: Buffer }) => done(!error && image.data[1] === 0xa0))
  })
}

test.each(['no compositor', 'a compositor'])('what closes right before the start, as the countdown does, is in no picture: %s', async (kind) => {
  const other = await TestScreen.open({ width: 640, height: 480 })
  if (kind === 'a compositor') start('xcompmgr', [], other.environment)
  const bar = await ClockWindow.open(other, { x: 300, y: 200, width: 201, height: 101, title: 'Bar', colour: 0x20a020, clock: false })
  // With so many others the program takes as long to look around as on a busy machine.
  for (let place = 0; place < 1000; place++) bar.openMenu(place % 600, 0, 2, 2, 0x202020)
  const isDrawn = await openLateWindow(other.display, [20, 20, 200, 100])
  await waitFor('the late window', () => isDrawn(100, 60))
  // Gives back a question for waitFor to repeat, not an answer.
  const isRedAt = (x: number, y: number) => async () => (await other.colourAt(x, y)) === '#ff0000'
  // Covers only the upper left part of the bar; the point 350, 240 lies in both.
  const closers = [bar.openMenu(250, 150, 200, 100, 0xff0000)]
  await waitFor('what covers the bar', isRedAt(350, 240))
  try {
    // Runs after the program has loaded and before it is told to start. Both covers are closed in
    // here, so the start follows at once, while the late window still shows the red of what
    // covered it.
    const take = await startCapture({ hiddenWindow: bar.id }, other.environment, async () => {
      closers.push(bar.openMenu(60, 40, 100, 60, 0xff0000))
      await waitFor('what covers the late window', isRedAt(100, 60))
      await waitFor('the late window below', () => isDrawn(100, 60))
      for (const close of closers) close()
    })
    await pause(500)
    take.say('stop')
    expect(await take.ended).toBe(0)
    for (const place of ['350:240', '100:60']) {
      const { stdout: points } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-vf', `format=rgb24,crop=1:1:${place}`, '-f', 'rawvideo', '-'], { encoding: 'buffer' })
      // Three bytes for each picture's single pixel. Red leads green by 255 in the covers, while
      // in the green windows below it is the smaller of the two.
      const isRed = Array.from({ length: points.length / 3 }, (_, picture) => points[picture * 3] - points[picture * 3 + 1] > 100)
      // With no picture at all the next check would pass without having looked at anything.
      expect(isRed.length).toBeGreaterThan(0)
      expect(isRed, place).not.toContain(true)
    }
  } finally {
    bar.close()
    await other.close()
  }
})

test("a window's menus are in its film, and none of other windows, also of the same program", async () => {
  const window = await ClockWindow.open(screen, { x: 100, y: 100, width: 300, height: 200, title: 'Window', colour: 0x2020c0, clock: false })
  const other = await ClockWindow.open(screen, { x: 500, y: 20, width: 40, height: 40, title: 'Other', clock: false })
  const { x, y } = await screen.describeWindow(window.id)
  const second = await ClockWindow.open(screen, { x: 420, y: 320, width: 200, height: 100, title: 'Second', clock: false, beside: window })
  // Asking for the keyboard does not mean having it yet. The tests depend on who holds it, so this
  // waits until the window is named as its holder.
  const use = async ({ id }: ClockWindow) => {
    await screen.tell('wmctrl', '-i', '-a', String(id))
    await waitFor('the keyboard', async () => Number(await screen.tell('xdotool', 'getwindowfocus')) === id)
  }
  const take = await startCapture({ windowId: window.id })
  const size = 300 * 200 * 3
  /** One after another, at a place of the film as far as it is written. */
  const colours = async (px: number, py: number) => {
    const { stdout: film } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-vf', 'fps=4', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'],
      { encoding: 'buffer', maxBuffer: 1 << 28 })
    return Array.from({ length: film.length / size }, (_, picture) => {
      // Takes the three bytes of one pixel, 300 to a row, and names it by its strongest colour:
      // green for the menu, red for what does not belong, blue for the window itself.
      const [red, green, blue] = film.subarray(picture * size + (py * 300 + px) * 3)
      // Repeated names are folded together, so window, window, menu, window becomes window, menu,
      // window, and the length of each stretch does not matter.
      return green > 120 ? 'menu' : red > 120 ? 'other' : blue > 120 ? 'window' : 'none'
    }).filter((colour, index, all) => colour !== all[index - 1])
  }
  const filmShows = (colour: string) => waitFor(`the ${colour} in the film`, async () => (await colours(60, 50)).at(-1) === colour)
  await use(second)
  // It lies at 20 to 120 by 120 to 180 of the film, around the point 60, 150, and opens while its
  // own window holds the keyboard.
  const closeTip = second.openMenu(x + 20, y + 120, 100, 60, 0xc02020)
  await pause(1500)
  closeTip()
  await use(window)
  const closeMenu = window.openMenu(x + 20, y + 20, 100, 60, 0x20c020)
  // A foreign menu over the filmed window, around the point 200, 50, at the same time as its own
  // menu around 60, 50. Only the latter may be seen.
  other.openMenu(x + 150, y + 20, 100, 60, 0xc02020)
  await filmShows('menu')
  await pause(1000)
  closeMenu()
  await filmShows('window')
  take.say('stop')
  await take.ended
  window.close()
  other.close()
  expect((await colours(60, 50)).join()).toMatch(/^(window,)?menu,window$/)
  // A single entry means that the place showed the window from the first picture to the last.
  expect([await colours(200, 50), await colours(60, 150)]).toEqual([['window'], ['window']])
})

test("a window's dialog and that one's menu are in its film, whichever window has the keyboard", async () => {
  const window = await ClockWindow.open(screen, { x: 100, y: 100, width: 300, height: 200, title: 'Window', colour: 0x2020c0, clock: false })
  const { x, y } = await screen.describeWindow(window.id)
  const dialog = await ClockWindow.open(screen, { x: x + 60, y: y + 60, width: 200, height: 80, title: 'Dialog', colour: 0x20c020, clock: false, owner: window, beside: window })
  const other = await ClockWindow.open(screen, { x: 420, y: 320, width: 200, height: 100, title: 'Other', clock: false, beside: window })
  const take = await startCapture({ windowId: window.id })
  const colourAt = async (px: number, py: number) => {
    const { stdout } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-vf', `format=rgb24,crop=1:1:${px}:${py}`, '-f', 'rawvideo', '-'], { encoding: 'buffer' })
    // The last three bytes are the pixel of the newest picture written so far, so this can be
    // asked during the take as well.
    const [red, green, blue] = stdout.subarray(-3)
    return green > 120 ? 'dialog' : red > 120 ? 'menu' : blue > 120 ? 'window' : 'none'
  }
  await screen.tell('wmctrl', '-i', '-a', String(dialog.id))
  // Opened by the dialog and not by the filmed window. It lies at 200 to 240 by 100 to 130 of the
  // film, with 220, 115 in its middle.
  dialog.openMenu(x + 200, y + 100, 40, 30, 0xc02020)
  await waitFor('the menu in the film', async () => (await colourAt(220, 115)) === 'menu')
  // The keyboard goes to a window outside the take for a second, and the dialog must still be
  // there in the last picture.
  await screen.tell('wmctrl', '-i', '-a', String(other.id))
  await waitFor('the keyboard', async () => Number(await screen.tell('xdotool', 'getwindowfocus')) === other.id)
  await pause(1000)
  take.say('stop')
  await take.ended
  window.close()
  expect([await colourAt(120, 100), await colourAt(20, 20)]).toEqual(['dialog', 'window'])
})

test.each(['see-through', 'cut off'])("a window's round corners are not black in its film where they are %s", async (kind) => {
  const { client, screen: [{ root, depths }] } = await new Promise<XDisplayInfo>((resolve, reject) => {
    x11.createClient({ display: screen.display, shm: false }, (error, display) => error ? reject(error) : resolve(display))
  })
  const [window, colours, context] = [client.AllocID(), client.AllocID(), client.AllocID()]
  // At 32 bits a pixel has a share of transparency; at 24 it has none, and the corners are cut
  // from the window's shape instead.
  const depth = kind === 'see-through' ? 32 : 24
  const visual = Number(Object.keys(depths[depth])[0])
  // A window whose depth differs from its parent's needs a colour map and a border colour of its
  // own, or the server refuses it.
  client.CreateColormap(colours, root, visual, 0)
  client.CreateWindow(window, root, 40, 40, 200, 120, 0, depth, 1, visual, { backgroundPixel: 0xff20a020, borderPixel: 0, colormap: colours, overrideRedirect: 1 })
  client.CreateGC(context, window, {})
  if (kind === 'cut off') {
    const shape = await new Promise<{ Op: { Set: number }; Kind: { Bounding: number }; Rectangles(...request: unknown[]): void }>((resolve, reject) =>
      client.require('shape', (error, extension) => error ? reject(error) : resolve(extension as never)))
    // Three rectangles make up 200 × 120 without the four corners of 8 × 8: the rows 0 to 7 and
    // 112 to 119 are shortened by 8 at each end.
    shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, window, 0, 0, [[8, 0, 184, 8], [0, 8, 200, 104], [8, 112, 184, 8]])
  }
  client.MapWindow(window)
  const draw = () => {
    // Each entry is a colour followed by its areas. The light one paints a title 30 rows high; the
    // colour 0 then fills the corners, and at 32 bits that means fully transparent.
    for (const [foreground, ...areas] of [[0xffe0e0e0, [8, 0, 184, 8], [0, 8, 200, 22]], [0, [0, 0, 8, 8], [192, 0, 8, 8], [0, 112, 8, 8], [192, 112, 8, 8]]] as const) {
      client.ChangeGC(context, { foreground })
      for (const area of areas) client.PolyFillRectangle(window, context, [...area])
    }
  }
  draw()
  const take = await startCapture({ windowId: window })
  await pause(700)
  // Drawn again during the take, so that its last pictures come after a change of the window.
  draw()
  await pause(300)
  take.say('stop')
  await take.ended
  client.terminate()
  const { stdout: picture } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-f', 'rawvideo', '-pix_fmt', 'gray', '-'], { encoding: 'buffer', maxBuffer: 1 << 26 })
  // The title's colour above, and the content's below.
  const last = picture.subarray(-200 * 120)
  const rows = Array.from({ length: 120 }, (_, row) => last.subarray(row * 200, (row + 1) * 200))
  // Within a row all pixels must be nearly alike, so a corner has to take the colour beside it:
  // the title's above, the content's below. The answer lists the rows that fail.
  expect(rows.flatMap((row, index) => Math.max(...row) - Math.min(...row) > 12 ? [index] : [])).toEqual([])
})

test("a window is filmed without the shadow that its toolkit draws around it, and the film names its colours", async () => {
  const window = await ClockWindow.open(screen, { x: 20, y: 20, width: 300, height: 200, title: 'Shadow' })
  // The four numbers are left, right, top and bottom. The film must be 300 - 10 - 20 = 270 wide
  // and 200 - 30 - 40 = 130 high.
  await screen.tell('xprop', '-id', String(window.id), '-f', '_GTK_FRAME_EXTENTS', '32c', '-set', '_GTK_FRAME_EXTENTS', '10, 20, 30, 40')
  const take = await startCapture({ windowId: window.id })
  await pause(300)
  take.say('stop')
  await take.ended
  window.close()
  const { stdout } = await run('ffprobe', ['-v', 'error', '-show_entries', 'stream=width,height,color_range,color_space,color_transfer,color_primaries', '-of', 'csv=p=0', take.outputPath])
  expect(stdout.trim()).toBe('270,130,tv,bt709,bt709,bt709')
})

test('a minimised window comes back for its take', async () => {
  const window = await ClockWindow.open(screen, { x: 20, y: 20, width: 300, height: 200, title: 'Minimised', colour: 0x20c020, clock: false })
  // --sync waits until the window has really gone, since otherwise the take could begin while it
  // is still shown.
  await screen.tell('xdotool', 'windowminimize', '--sync', String(window.id))
  const take = await startCapture({ windowId: window.id })
  await pause(300)
  take.say('stop')
  await take.ended
  window.close()
  // The whole picture is averaged into one pixel. Its green is near 192 if the window was shown,
  // and near 0 if the film is black.
  const { stdout: pixel } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-frames:v', '1', '-vf', 'scale=1:1:flags=area', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'],
    { encoding: 'buffer' })
  expect(pixel[1]).toBeGreaterThan(150)
})

test('a window that is gone is told as such', async () => {
  // Started directly, since startCapture waits for a recording to begin, and here none does.
  const program = start(process.execPath, [join(BUILD_ROOT, 'dist-host', 'x11-capture.js'),
    JSON.stringify({ fps: 60, ffmpegPath: 'ffmpeg', outputPath: join(folder, 'none.mp4'), windowId: 0x7654321 })])
  let output = ''
  program.stdout!.on('data', (text) => { output += text })
  // An exit code other than 0 and the word on its output both belong to the answer: one tells that
  // it failed, the other why.
  expect(await new Promise((resolve) => program.once('close', resolve))).not.toBe(0)
  expect(output).toContain('WINDOW_UNAVAILABLE')
})

test("the system's sound lies beside the video, as long as it and without its pauses, on whichever output it plays", async () => {
  const sound = await SoundServer.start()
  try {
    const systemAudioOutputPath = join(folder, 'take.system.m4a')
    const take = await startCapture({ systemAudioOutputPath }, sound.environment)
    await pause(1500)
    take.say('pause')
    await pause(2000)
    take.say('resume')
    // Resuming takes a moment, and the next part should be heard in full before the output
    // changes.
    await waitFor('the take to go on', () => take.told().includes('Resumed at'))
    await pause(1500)
    // As when a headset is plugged in.
    await sound.tell('load-module', 'module-null-sink', 'sink_name=second')
    await sound.tell('set-default-sink', 'second')
    // The sound must follow the new default output within the same take; the end of the file is
    // later checked for being loud.
    await waitFor('the new output', () => take.told().includes('SYSTEM_AUDIO_CONNECTED_AGAIN'))
    await pause(1500)
    const stoppedAt = Date.now()
    take.say('stop')
    expect(await take.ended).toBe(0)
    const [video, audio] = [await lengthSecOf(take.outputPath), await lengthSecOf(systemAudioOutputPath)]
    // The program tells when it heard what it was asked; a slow machine takes its time over that.
    const [began, paused, resumed] = ['First picture', 'Paused', 'Resumed'].map((event) => Number(new RegExp(`${event} at: ([\\d.]+)`).exec(take.told())![1]))
    // The program's times are in milliseconds. Begun at 1000, paused at 2500, resumed at 4500 and
    // ended at 7500 makes (6500 - 2000) / 1000 = 4.5 s.
    const withoutPause = (endedAt: number) => (endedAt - began - (resumed - paused)) / 1000
    // The film may end anywhere between the moment stop was said and now. Both limits are needed,
    // as the program may take a while to hear it.
    expect(video).toBeGreaterThan(withoutPause(stoppedAt) - 0.2)
    expect(video).toBeLessThan(withoutPause(Date.now()) + 0.2)
    expect(Math.abs(video - audio), `video ${video} s, sound ${audio} s`).toBeLessThan(0.1)
    // The first half second, the whole, and the last half second, which was played on the second
    // output. A mean over the whole alone could hide silence at either end.
    for (const part of [{ seconds: 0.5 }, {}, { fromSec: audio - 0.5 }]) {
      expect(await loudness(systemAudioOutputPath, part), JSON.stringify(part)).toBeGreaterThan(-30)
    }
    // As when another program takes the output for itself.
    const silenced = await startCapture({ systemAudioOutputPath: join(folder, 'silenced.system.m4a') }, sound.environment)
    // A suspended output gives no more sound. The take must still end by itself and with success,
    // not wait for samples that do not come.
    await sound.tell('suspend-sink', 'second', '1')
    silenced.say('stop')
    expect(await silenced.ended).toBe(0)
  } finally {
    await sound.stop()
  }
})

test('under a compositor the film shows the desktop where our own bar is, and what opens over it', async () => {
  const other = await TestScreen.open({ width: 640, height: 480 })
  // It paints a ground of its own, whatever the screen's is.
  await other.tell('xsetroot', '-solid', '#2040c0')
  start('xcompmgr', [], other.environment)
  const behind = await ClockWindow.open(other, { x: 60, y: 60, width: 200, height: 100, title: 'Behind', colour: 0x20a020, clock: false })
  const bar = await ClockWindow.open(other, { x: 40, y: 200, width: 400, height: 200, title: 'Bar', colour: 0xff0000, clock: false })
  const covered = await ClockWindow.open(other, { x: 60, y: 220, width: 100, height: 100, title: 'Covered', colour: 0x20a020, clock: false })
  let over: ClockWindow | undefined
  try {
    await other.tell('wmctrl', '-i', '-r', String(bar.id), '-b', 'add,above')
    // The point lies within both the bar and the covered window, so red proves that the bar is the
    // upper one.
    await waitFor('the bar above all', async () => (await other.colourAt(100, 280)) === '#ff0000')
    // Any colour but the one set above must come from the compositor. The condition hands on the
    // colour itself, to be looked for in the film.
    const ground = await waitFor('its ground', async () => {
      const colour = await other.colourAt(600, 440)
      return colour !== '#2040c0' && colour
    })
    const take = await startCapture({ hiddenWindow: bar.id }, other.environment)
    const [green, yellow] = ['#20a020', '#ffff00']
    // The film can be read while it grows.
    const filmShows = (colours: string[]) => waitFor(`a film that shows ${colours}`, async () => {
      const { stdout: film } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-vf', 'fps=10', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'],
        { encoding: 'buffer', maxBuffer: 1 << 30 })
      const last = film.subarray(-640 * 480 * 3)
      // Colours and places go together by their order: the bar's empty part, the covered window,
      // and the one opened over the bar. Two colours check only the first two places.
      return colours.every((colour, place) => {
        const [x, y] = [[400, 380], [100, 280], [290, 280]][place]
        // The digits 1, 3 and 5 begin red, green and blue in a text like #20a020. Up to 23 of 255
        // may be lost in the encoder.
        return [1, 3, 5].every((digit, part) => Math.abs(last[(y * 640 + x) * 3 + part] - parseInt(colour.slice(digit, digit + 2), 16)) < 24)
      })
    })
    await filmShows([ground, green])
    covered.close()
    // Once the covered window has closed, the ground must appear in its place and not the window's
    // last picture.
    await filmShows([ground, ground])
    over = await ClockWindow.open(other, { x: 240, y: 230, width: 100, height: 80, title: 'Over', colour: 0xffff00, clock: false })
    await other.tell('wmctrl', '-i', '-r', String(over.id), '-b', 'add,above')
    await other.tell('wmctrl', '-i', '-a', String(over.id))
    await filmShows([ground, ground, yellow])
    take.say('stop')
    await take.ended
  } finally {
    // The last one is undefined if the test failed before opening it; the covered window has been
    // closed on the way.
    for (const window of [behind, bar, over]) window?.close()
    await other.close()
  }
})

test('windows that are raised in turn lie so behind our own bar, too', async () => {
  // A light and a dark page at the same place and of the same size, so which of them lies on top
  // shows in every pixel, behind the bar too.
  const pages = await Promise.all([0xe0e0e0, 0x202020].map((colour) =>
    ClockWindow.open(screen, { x: 0, y: 0, width: 620, height: 440, title: 'Page', colour, clock: false })))
  const bar = await ClockWindow.open(screen, { x: 300, y: 200, width: 200, height: 100, title: 'Bar', colour: 0xff0000, clock: false })
  await screen.tell('wmctrl', '-i', '-r', String(bar.id), '-b', 'add,above')
  const take = await startCapture({ hiddenWindow: bar.id })
  // Six raises, each of them with half a second to be filmed.
  for (const page of [...pages, ...pages, ...pages]) {
    await screen.tell('xdotool', 'windowraise', String(page.id))
    await pause(500)
  }
  take.say('stop')
  expect(await take.ended).toBe(0)
  for (const window of [...pages, bar]) window.close()
  const { stdout: film } = await run('ffmpeg', ['-v', 'error', '-i', take.outputPath, '-vsync', 'passthrough', '-f', 'rawvideo', '-pix_fmt', 'gray', '-'],
    { encoding: 'buffer', maxBuffer: 1 << 30 })
  const isLight = (picture: number, x: number, y: number) => film[(picture * 480 + y) * 640 + x] > 128
  // The first point is on the page beside the bar, the second within the bar at 300 to 500 by 200
  // to 300. Light or dark must agree in both.
  const shown = Array.from({ length: film.length / (640 * 480) }, (_, picture) => ({ beside: isLight(picture, 100, 400), behind: isLight(picture, 400, 260) }))
  // Each page as it was last seen before the next one came.
  const settled = shown.filter(({ beside }, picture) => shown[picture + 1]?.beside !== beside)
  // Each raise of the other page ends a stretch, and the last picture counts as the end of one
  // too. Fewer than five would mean that the film missed changes.
  expect(settled.length).toBeGreaterThan(4)
  expect(settled.filter(({ beside, behind }) => beside !== behind)).toEqual([])
})
