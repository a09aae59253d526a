/*
 * Runs the pointer recording from its start to the stored file and checks the samples that come
 * out. The X11 watcher is replaced by one that reads its place from `mouse` and hands over its
 * listeners, so that tests press and release by calling them. A typical test starts the telemetry,
 * lets fake time pass, stops, persists under a video path and reads the samples back. The selected
 * source, the running capture, `mouse` and `abilities` are shared between the tests and set anew
 * before each.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import type { CaptureSource } from '../../bridge/records'
import type { Desktop } from '../../desktop/desktop'
import { eventually } from '../../testing/eventually'
import { useDesktop } from '../running-desktop'
import { keepSelectedSource } from './captured-source'
import {
  endCursorSamples, getCursorTelemetry, pauseCursorCapture, persistPendingCursorTelemetry, resumeCursorCapture, setCursorTelemetry,
  startCursorTelemetry, stopCursorTelemetry, takeCursorTelemetry,
} from './cursor-telemetry'
import type { PointerListeners, PointerPlace } from './pointer'
import { setRunningCapture } from './running-capture'

/**
 * Vitest lifts vi.mock above the imports, so what its factory uses has to be made in vi.hoisted.
 * Imported functions such as join are not there yet, which is why the path is put together by
 * hand. The process id keeps runs at the same time apart.
 */
const { folder, mouse } = vi.hoisted(() => ({
  folder: `${process.env.TMPDIR ?? '/tmp'}/tavrix-cursor-${process.pid}`,
  mouse: { place: { x: 0, y: 0 } as PointerPlace, trembles: false, listeners: null as PointerListeners | null },
}))
vi.mock('./x11/x11-pointer', () => ({
  watchX11Pointer: async (_window: number | null, listeners: PointerListeners) => {
    mouse.listeners = listeners
    let shakes = 0
    // A trembling mouse moves one pixel down and back with each look, so that no two samples in a
    // row are equal and none can be dropped as rest.
    return { locate: async () => ({ ...mouse.place, y: mouse.place.y + (mouse.trembles ? shakes++ % 2 : 0) }), stop: () => {} }
  },
}))

const abilities = { asksWhatToRecord: false }
/**
 * With 1000 by 500 pixels at scale 1, shares are easy to read off: the starting place 250,125 is
 * 0.25 both ways.
 */
const display = { id: '7', bounds: { x: 0, y: 0, width: 1000, height: 500 }, physicalBounds: { x: 0, y: 0, width: 1000, height: 500 }, primary: true, scaleFactor: 1 }
const press = async (button: 'left' | 'right', x = 500, y = 250) => {
  mouse.listeners!.onPress(button, Promise.resolve({ x, y }))
  // The place of a press comes as a promise. Advancing by 0 ms lets it settle, so that the press
  // is recorded before the test goes on.
  await vi.advanceTimersByTimeAsync(0)
}
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const video = join(folder, 'recording-1.mp4')
const storedSamples = async () => (await getCursorTelemetry(video)).samples

beforeEach(() => {
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder)
  // A round starting time lets tests name moments outright: 1_005_000 is five seconds after the
  // start.
  vi.useFakeTimers({ now: 1_000_000 })
  useDesktop({ windows: () => [], abilities, displays: { all: () => [display], primary: () => display, matching: () => display } } as unknown as Desktop)
  keepSelectedSource({ id: 'screen:7:0', display_id: '7', name: 'Screen', sourceType: 'screen' } as CaptureSource)
  setRunningCapture(null)
  mouse.place = { x: 250, y: 125 }
  mouse.trembles = false
  abilities.asksWhatToRecord = false
  // Vitest runs the returned function after the test, also after a failed one, so that no sampling
  // goes on into the next.
  return () => {
    stopCursorTelemetry()
    vi.useRealTimers()
  }
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

// The left presses come at 0, 350, 650 and 950 ms. The second and third follow closely enough, the
// third 5 pixels aside; the last is just as quick but 395 pixels away, and so a single click.
test('presses close in time and place are double clicks, also after a right one between them', async () => {
  await startCursorTelemetry()
  await press('left')
  await pass(200)
  await press('right')
  await pass(150)
  await press('left')
  await pass(300)
  await press('left', 505)
  await pass(300)
  await press('left', 900)
  stopCursorTelemetry()
  await persistPendingCursorTelemetry(video)
  expect((await storedSamples()).filter(({ interactionType }) => interactionType !== 'move').map(({ interactionType }) => interactionType))
    .toEqual(['click', 'right-click', 'double-click', 'double-click', 'click'])
})

test("a take that is still being written keeps its pointer's way, whatever the next one records meanwhile", async () => {
  const next = join(folder, 'recording-2.mp4')
  const clicks = async (path: string) => (await getCursorTelemetry(path)).samples!.filter(({ interactionType }) => interactionType === 'click').map(({ cx }) => cx)
  await startCursorTelemetry()
  await press('left', 100)
  // Takes the first take's samples out before the next start, and stores them only after the
  // second take has its own click. Were both to share one list, 0.1 and 0.2 would mix.
  const storeLate = takeCursorTelemetry()
  await startCursorTelemetry()
  await press('left', 200)
  await storeLate(video)
  await persistPendingCursorTelemetry(next)
  expect([await clicks(video), await clicks(next)]).toEqual([[0.1], [0.2]])
})

test('a pause leaves no samples and no time, from whichever clock it is told', async () => {
  mouse.trembles = true
  await startCursorTelemetry()
  await pass(5100)
  // The pause is told 100 ms late, so samples already taken after that moment have to go again.
  pauseCursorCapture(1_005_000)
  await pass(10_000)
  await press('left')
  // A moment that lies in the future counts as now; otherwise the next 5 seconds would be lost.
  await resumeCursorCapture(Date.now() + 5000)
  const resumedAt = Date.now()
  await pass(1000)

  // A capture program's own moments go before those of the page.
  setRunningCapture({ videoPath: video, startedAtMs: 0, windowPicture: null, pausedAtMs: resumedAt + 500 })
  pauseCursorCapture(Date.now())
  await pass(2000)
  setRunningCapture({ videoPath: video, startedAtMs: 0, windowPicture: null, resumedAtMs: Date.now() - 10 })
  await resumeCursorCapture(Date.now())
  stopCursorTelemetry()
  await persistPendingCursorTelemetry(video)

  const samples = await storedSamples()
  expect(samples.every(({ interactionType, cx, cy }) => interactionType === 'move' && cx === 0.25 && cy <= 0.252)).toBe(true)
  const times = samples.map(({ timeMs }) => timeMs)
  expect(times).toEqual([...times].sort((one, other) => one - other))
  // The first time is measured against 0. A pause that had left its time in would show as a gap of
  // thousands of milliseconds.
  expect(Math.max(...times.map((time, index) => time - (times[index - 1] ?? 0)))).toBeLessThanOrEqual(43)
  // 5000 ms up to the first pause, 500 from resuming to the program's own pause, and 10 from its
  // own resuming to the end.
  expect(times.at(-1)).toBe(5510)
})

test('only what is pressed in the film is a click there; a drag may end beside it', async () => {
  await startCursorTelemetry()
  const release = async (x: number, y: number) => {
    mouse.listeners!.onRelease(Promise.resolve({ x, y }))
    await pass(100)
  }
  // A release with no press before it leaves nothing, and neither does the pair at 1500, which
  // lies beside the 1000 pixel wide display. The press at 500 counts, and its release outside is
  // held at the edge, as 1.
  await release(500, 250)
  await press('left', 1500)
  await release(1500, 250)
  await press('left', 500)
  await release(1500, 250)
  // A press without a place is no click, so the release that follows is no mouseup either, though
  // it lies in the picture.
  mouse.listeners!.onPress('left', Promise.resolve(null))
  await release(400, 250)
  stopCursorTelemetry()
  await persistPendingCursorTelemetry(video)
  expect((await storedSamples()).filter(({ interactionType }) => interactionType !== 'move').map(({ interactionType, cx }) => [interactionType, cx]))
    .toEqual([['click', 0.5], ['mouseup', 1]])
})

test("the pointer keeps its time when the machine's clock is put back or forward", async () => {
  await startCursorTelemetry()
  for (const setMs of [-20_000, 3_600_000]) {
    await pass(2000)
    // setSystemTime changes what Date tells but lets no time pass for the timers, as when a user
    // sets the clock.
    vi.setSystemTime(Date.now() + setMs)
    await press('left')
  }
  await pass(1000)
  pauseCursorCapture(Date.now())
  await pass(2000)
  await resumeCursorCapture(Date.now())
  await pass(1000)
  await press('left')
  stopCursorTelemetry()
  await persistPendingCursorTelemetry(video)
  // The first two clicks come after 2000 ms each. The third adds 1000 before the pause and 1000
  // after it; the 2000 of the pause do not count.
  expect((await storedSamples()).flatMap(({ interactionType, timeMs }) => (interactionType === 'click' ? [timeMs] : []))).toEqual([2000, 4000, 6000])
})

test('of a rest the first and the last sample are kept, however long it is', async () => {
  setRunningCapture({ videoPath: video, startedAtMs: Date.now(), windowPicture: null })
  await startCursorTelemetry()
  await pass(60_000)
  mouse.place = { x: 750, y: 125 }
  await pass(60_000)
  stopCursorTelemetry()
  await persistPendingCursorTelemetry(video)
  const samples = await storedSamples()
  // Two for each second, as they are on disk by then.
  expect(samples.length).toBeLessThan(250)
  const moved = samples.findIndex(({ cx }) => cx === 0.75)
  expect([samples[0]!.timeMs, samples.at(-1)!.timeMs > 119_900]).toEqual([0, true])
  // The last sample of the rest has to stand right before the move. Without it the pointer would
  // seem to glide slowly from the older sample to its new place.
  expect(samples[moved]!.timeMs - samples[moved - 1]!.timeMs).toBeLessThan(40)
})

// The twenty steps lead from 250,125 to 500,480. A press there keeps the way, which ends at 0.5. A
// press with no place takes the way out, so that all samples stay at 0.25.
test.each([['the bar, which ends the take', null, 0.25], ['a button in the picture', { x: 500, y: 480 }, 0.5]])('the way to %s', async (_, pressed, endsAt) => {
  await startCursorTelemetry()
  await pass(1000)
  for (let step = 1; step <= 20; step++) {
    mouse.place = { x: 250 + 12.5 * step, y: 125 + 17.75 * step }
    await pass(33)
  }
  await pass(300)
  mouse.listeners!.onPress('left', Promise.resolve(pressed))
  await pass(200)
  stopCursorTelemetry()
  await persistPendingCursorTelemetry(video)
  const samples = await storedSamples()
  expect([samples.at(-1)!.cx, new Set(samples.map(({ cx }) => cx)).size > 1]).toEqual([endsAt, pressed !== null])
  // The run lasts 1000 + 660 + 300 + 200 = 2160 ms, and the samples reach to its end even where
  // the way is taken out.
  expect(samples.at(-1)!.timeMs).toBeGreaterThan(2100)
})

test('beside a filmed window the pointer is held at its edge, and known to be elsewhere', async () => {
  keepSelectedSource({ id: 'window:42:0', display_id: '', name: 'Window', sourceType: 'window' } as CaptureSource)
  const window = { x: 100, y: 100, width: 200, height: 100 }
  mouse.place = { x: 100, y: 150, window }
  await startCursorTelemetry()
  await pass(200)
  // Ten pixels left of the window gives the same cx of 0 as its very edge; only isOutside tells
  // the two apart.
  mouse.place = { x: 90, y: 150, window }
  await pass(200)
  stopCursorTelemetry()
  await persistPendingCursorTelemetry(video)
  const [first, ...more] = await storedSamples()
  expect([first, more.at(-1)]).toMatchObject([{ cx: 0, cy: 0.5 }, { cx: 0, cy: 0.5, isOutside: true }])
  expect(first).not.toHaveProperty('isOutside')
})

test('the samples belong to the screen recording, whichever file is stored first', async () => {
  await startCursorTelemetry()
  mouse.trembles = true
  await pass(500)
  // Storing the webcam's file must not use up the samples, which the screen recording stored next
  // still needs. Once that has them, a later recording gets none.
  await persistPendingCursorTelemetry(join(folder, 'recording-1-webcam.mp4'))
  await persistPendingCursorTelemetry(video)
  const count = (await storedSamples()).length
  expect(count).toBeGreaterThan(10)
  stopCursorTelemetry()
  await persistPendingCursorTelemetry(join(folder, 'recording-2.mp4'))
  expect((await getCursorTelemetry(join(folder, 'recording-2.mp4'))).samples).toEqual([])
})

test('where the desktop asks what to record, only what comes with the pictures is believed', async () => {
  abilities.asksWhatToRecord = true
  await startCursorTelemetry()
  await pass(100)
  stopCursorTelemetry()
  await persistPendingCursorTelemetry(video)
  expect(await storedSamples()).toEqual([])

  // The window was twice as high at first.
  const place = { x: 60, y: 10, window: { x: 0, y: 0, width: 80, height: 40 } }
  setRunningCapture({ videoPath: video, startedAtMs: Date.now(), windowPicture: { width: 80, height: 80 }, locatePointer: () => place })
  await startCursorTelemetry()
  stopCursorTelemetry()
  await persistPendingCursorTelemetry(video)
  // The window of 80 by 40 lies in the middle of the 80 by 80 picture, 20 below its top: 60 / 80
  // is 0.75 and (20 + 10) / 80 is 0.375.
  expect(await storedSamples()).toMatchObject([{ cx: 0.75, cy: 0.375 }])
})

test('a running take has its samples on disk as whole JSON', async () => {
  mouse.trembles = true
  // The film began 100 ms before the pointer was watched, yet its first sample has to stand at 0.
  setRunningCapture({ videoPath: video, startedAtMs: Date.now() - 100, windowPicture: null })
  await startCursorTelemetry()
  for (let second = 0; second < 3; second++) {
    await pass(1000)
    // Fake time sets off the writes, but the disk works in real time, so the file is read until it
    // parses.
    await eventually(() => JSON.parse(readFileSync(`${video}.cursor.json`, 'utf8')))
  }
  vi.useRealTimers()
  await eventually(() => {
    const { version, samples } = JSON.parse(readFileSync(`${video}.cursor.json`, 'utf8'))
    expect([version, samples[0].timeMs]).toEqual([2, 0])
    expect(samples.at(-1).timeMs).toBeGreaterThan(2500)
  })
})

test('the samples of a take that ended before the first write are not overwritten by it', async () => {
  setRunningCapture({ videoPath: video, startedAtMs: Date.now(), windowPicture: null })
  await startCursorTelemetry()
  await pass(900)
  endCursorSamples(Date.now())
  await persistPendingCursorTelemetry(video)
  const stored = await storedSamples()
  // Lets the moment of the first write go by after the take has been stored. The real 100 ms below
  // give a late write the time to reach the disk, where it would show.
  await pass(1000)
  stopCursorTelemetry()
  vi.useRealTimers()
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(await storedSamples()).toEqual(stored)
  expect(stored.at(-1)!.timeMs).toBeGreaterThan(800)
})

test('stored samples are repaired, and an empty list takes the file away', async () => {
  vi.useRealTimers()
  const { samples } = await setCursorTelemetry(video, [
    { timeMs: 20, cx: 3, cy: -1, interactionType: 'click', cursorType: 'text' }, null, { timeMs: 'x', interactionType: 'wave' },
  ])
  // Places are held between 0 and 1, and null is dropped. The broken sample gets time 0 and the
  // middle of the picture, loses its unknown type, and comes first because the list is sorted by
  // time.
  expect(samples).toEqual([
    { timeMs: 0, cx: 0.5, cy: 0.5 }, { timeMs: 20, cx: 1, cy: 0, interactionType: 'click', cursorType: 'text' },
  ])
  expect(await storedSamples()).toEqual(samples)
  // With the file gone, reading answers an empty list and success, not an error.
  expect(await setCursorTelemetry(video, [])).toEqual({ success: true, samples: [] })
  expect(await getCursorTelemetry(video)).toEqual({ success: true, samples: [] })
})

test('a long take keeps its pointer from the beginning to the end, and every click', async () => {
  vi.useRealTimers()
  // One click in each 5000 samples, so 40 in 200,000. They have to outlive the thinning to at most
  // 108,000.
  const isClick = (index: number) => index % 5000 === 2500
  const moved = Array.from({ length: 200_000 }, (_, index) => ({ timeMs: index * 33, cx: (index % 1000) / 1000, cy: 0.5, interactionType: isClick(index) ? 'click' : 'move' }))
  await setCursorTelemetry(video, moved)
  const samples = await storedSamples()
  expect([samples[0]!.timeMs, samples.at(-1)!.timeMs, samples.filter(({ interactionType }) => interactionType === 'click').length]).toEqual([0, 199_999 * 33, 40])
  expect(samples.length).toBeLessThanOrEqual(108_000)
  // The longest gap shows that samples were thinned out along the whole take and not cut off in
  // one stretch.
  expect(samples.reduce((longest, { timeMs }, index) => Math.max(longest, timeMs - (samples[index - 1]?.timeMs ?? 0)), 0)).toBeLessThan(200)
})

test('a list that broke off gives its whole samples', async () => {
  vi.useRealTimers()
  await setCursorTelemetry(video, Array.from({ length: 20 }, (_, index) => ({ timeMs: index * 33, cx: 0.5, cy: 0.5 })))
  const text = readFileSync(`${video}.cursor.json`, 'utf8')
  // Cuts inside the last of 20 samples, before its cy. Its brace never closes, so the 19 before it
  // are what can be read.
  writeFileSync(`${video}.cursor.json`, text.slice(0, text.lastIndexOf('"cy"')))
  expect((await storedSamples()).map(({ timeMs }) => timeMs)).toEqual(Array.from({ length: 19 }, (_, index) => index * 33))
})
