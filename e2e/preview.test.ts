/*
 * Drives the preview player in a real browser page and checks what it shows, from skipped cuts to
 * single pixels, against expected numbers and against stills and film frames rendered from the
 * same state. One temporary folder, one numbered video and one page are set up once and shared;
 * the tests at the end start browsers of their own with other switches. A test mounts a preview
 * through open(), steers it with seek() and play(), and waits on the log that the page keeps of
 * frames, times, play states and errors. Screenshots and stills are then decoded by picture() and
 * measured with distance() or brightness(). As the page is shared, a test that patches it has to
 * reload it before the next one runs.
 */
import { execFile } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { PNG } from 'pngjs'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { defaultAvatarOverlay } from '../pages/model/bubble'
import type { PreviewRequest } from './support/scene/page'
import type { ScenePictures } from './support/scene-pictures'
import { openScenePictures, softwareWebGpu } from './support/scene-pictures'
import { LONGEST_WAIT_MS } from './support/screen'
import { makeNumberedVideo } from './support/test-video'

/** For what reaches the screen a moment later. */
const patience = { timeout: LONGEST_WAIT_MS, interval: 500 }

/**
 * These are filled by beforeAll, so test bodies may read them, but the body of a describe may not:
 * it runs earlier, while the tests are still being collected.
 */
let folder: string
let video: string
let pictures: ScenePictures

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'preview-'))
  video = join(folder, 'numbered.mp4')
  await makeNumberedVideo(video)
  pictures = await openScenePictures()
})

// The pictures are closed before the folder goes, as the page may still have a video from it open.
// The optional call covers a setup that failed before the pictures were opened.
afterAll(async () => {
  await pictures?.close()
  await rm(folder, { recursive: true, force: true })
})

/**
 * startMs and endMs lie on the edited timeline, sourceStartMs in the recording. A clip from 0 to
 * 2000 at speed 4 therefore plays the recording from 0 to 8000.
 */
const clip = (id: string, startMs: number, endMs: number, sourceStartMs: number, speed = 1) => ({ id, startMs, endMs, sourceStartMs, speed })
/**
 * Trims are given in the recording's own time. The id is built from the start, so two trims of one
 * state must not start at the same moment.
 */
const trim = (startMs: number, endMs: number) => ({ id: `trim-gap-${startMs}`, startMs, endMs })

/**
 * Stills and films are rendered at this size, and previews that are compared with them are opened
 * at its width, so one pair of coordinates means the same pixel in both. The rectangle below
 * leaves 4 percent free on each side: 0.04 × 640 = 25.6 and 0.04 × 360 = 14.4.
 */
const canvas = { width: 640, height: 360 }
/** The video's rectangle with the default padding of 20 percent. */
const mask = { x: 25.6, y: 14.4, width: 588.8, height: 331.2 }

/**
 * Mounts a preview in the shared page, with the numbered video unless the request names another.
 * The request is spread last and not merged deeply, so a given state replaces the empty one as a
 * whole.
 */
async function open(request: Partial<PreviewRequest>) {
  const { page } = pictures
  await page.evaluate((preview) => window.scenePictures.mountPreview(preview), {
    videoUrl: pictures.urlOf(video),
    cursorTelemetry: [],
    width: 320,
    readNumbers: true,
    state: {},
    ...request,
  } as PreviewRequest)
  // A caller may seek and read the last frame at once, because this returns only when the preview
  // is ready and has drawn something. The log is absent until a preview has been mounted, hence
  // the optional access.
  await page.waitForFunction(() => window.scenePictures.log?.ready && window.scenePictures.log.frames.length > 0)
  return page
}

/**
 * The log crosses from the page as a copy. It does not grow afterwards, so a test has to call this
 * again to see later frames.
 */
const log = () => pictures.page.evaluate(() => window.scenePictures.log!)
const play = () => pictures.page.evaluate(() => window.scenePictures.preview!.play())
/**
 * The target is in seconds of the recording, not of the edited timeline: with 1 s to 4 s cut out,
 * seek(0.5) shows picture 15 and seek(9) lies behind the end.
 */
const seek = (seconds: number) => pictures.page.evaluate((to) => window.scenePictures.preview!.seek(to), seconds)
/**
 * Resolves once the last logged play state is false. An empty list gives undefined, which keeps it
 * waiting.
 */
const stopped = () => pictures.page.waitForFunction(() => window.scenePictures.log!.playing.at(-1) === false)

describe('playing the edited video', { timeout: 300_000 }, () => {
  it.each([
    ['at its own speed', 1],
    ['twice as fast', 2],
    ['faster than the engine can', 24],
  ])('%s shows nothing of the removed footage and stops at the end', async (_, speed) => {
    // Pictures 31 and 121 begin a third of a millisecond after the full one: cuts that are made there lie on the next.
    const state = {
      clipRegions: [clip('clip-1', 0, 1034, 0), clip('clip-2', 1034, 1034 + Math.round(2966 / speed), 4034, speed)],
      trimRegions: [trim(1034, 4034), trim(7000, 10_000)],
    }
    await open({
      state,
      props: {
        playbackEndSourceMs: 7000,
        speedRegions: speed === 1 ? [] : [{ id: 'clip-speed-clip-2', startMs: 4034, endMs: 7000, speed }],
      } as never,
    })
    await seek(0)
    await play()
    await stopped()
    // The last picture is drawn a moment after the stop.
    await pictures.page.waitForFunction(() => window.scenePictures.log!.frames.at(-1)!.number === 209)
    const { frames, times, playing } = await log()
    const numbers = frames.map(({ number }) => number)
    // At 30 pictures a second, number 31 starts at 1033.3 ms and would show for less than a
    // millisecond before the cut at 1034; it counts as removed. Number 121 starts at 4033.3 ms and
    // is already showing at 4034, so it is allowed. Number 210 starts exactly at the end, 7000 ms.
    expect(numbers.filter((number) => (number > 30 && number < 121) || number >= 210)).toEqual([])
    // The check above would also pass on an empty list, so pictures from both sides of the cut
    // must have been seen.
    expect(numbers.some((number) => number <= 30) && numbers.some((number) => number >= 121)).toBe(true)
    // The recording's time is logged, so the end is 7 at each of the speeds, although the timeline
    // is shorter.
    expect(times.at(-1)).toBe(7)
    expect(playing.at(-1)).toBe(false)
  })

  it('leads from a gap to its end, and from behind the end to the last picture', async () => {
    const page = await open({ state: { trimRegions: [trim(1000, 4000), trim(7000, 10_000)] }, props: { playbackEndSourceMs: 7000 } })
    // Waits for the number read from the last drawn picture, not for the time asked for, since a
    // seek into removed footage ends elsewhere.
    const shown = async (seconds: number, expected: number) => {
      await seek(seconds)
      await page.waitForFunction((number) => window.scenePictures.log!.frames.at(-1)!.number === number, expected)
    }
    // The gap ends at 4 s, and 4 × 30 = 120. Half a second gives 15, and the last picture before 7
    // s is 7 × 30 - 1 = 209.
    await shown(2.5, 120)
    await shown(0.5, 15)
    await shown(9, 209)
  })
})

it('a file of which only the sound can be played is told of, and not waited for', async () => {
  // The picture track is MPEG-4 Part 2 and the sound AAC, so the file has a sound track to play
  // even though its pictures can't be decoded.
  const soundOnly = join(folder, 'sound-only.mp4')
  await promisify(execFile)('ffmpeg', [
    '-v', 'error', '-f', 'lavfi', '-i', 'color=red:s=64x64:r=10:d=1', '-f', 'lavfi', '-i', 'sine=d=1', '-c:v', 'mpeg4', '-c:a', 'aac', soundOnly,
  ])
  const { page } = pictures
  // open() is of no use here: it waits for a first frame, and this file brings none. The wait is
  // for an error instead.
  await page.evaluate((preview) => window.scenePictures.mountPreview(preview), { videoUrl: pictures.urlOf(soundOnly), cursorTelemetry: [], width: 320, state: {} } as PreviewRequest)
  await page.waitForFunction(() => window.scenePictures.log?.errors.length)
  expect((await log()).errors).toEqual(['Failed to load video (format not supported). Convert it to an MP4 with H.264 first.'])
})

describe('while the video brings few pictures or none', { timeout: 300_000 }, () => {
  const seconds = 60
  // A zoom runs for four seconds out of every eight: 1 to 5 s, 9 to 13 s, and so on up to 49 to 53
  // s. With a picture every four seconds, those at 4, 12 and 20 s fall inside a zoom and those at
  // 0, 8 and 16 s outside.
  const moving = {
    showCursor: true, cursorSmoothing: 0, clipRegions: [clip('clip-1', 0, seconds * 1000, 0)],
    zoomRegions: Array.from({ length: 7 }, (_, index) => (
      { id: `zoom-${index}`, startMs: 1000 + index * 8000, endMs: 5000 + index * 8000, depth: 3, focus: { cx: 0.3, cy: 0.4 }, mode: 'manual' })),
  }

  it('cursor and zooms go on', async () => {
    const still = join(folder, 'still.mp4')
    // A picture every four seconds, as recorders of still screens write them.
    await makeNumberedVideo(still, { seconds, fps: 0.25 })
    // 300 samples at 33 ms reach to 9867 ms, so the cursor walks through about the first ten
    // seconds.
    const cursor = Array.from({ length: 300 }, (_, index) => ({ timeMs: index * 33, cx: 0.1 + index * 0.0027, cy: 0.5 }))
    const page = await open({ videoUrl: pictures.urlOf(still), state: moving, cursorTelemetry: cursor as never, readNumbers: false })
    await seek(0)
    await play()
    // However slowly this machine draws: each of the recording's pictures alone would show one of two scales.
    await page.waitForFunction(() => {
      const { frames, playing } = window.scenePictures.log!
      return new Set(frames.map(({ scale }) => scale)).size > 10 || playing.at(-1) === false
    })
    const { frames } = await log()
    expect(new Set(frames.map(({ scale }) => scale)).size).toBeGreaterThan(10)
    // A picture that comes late is drawn for the moment that shows already.
    const running = frames.filter(({ timeMs }) => timeMs > 200)
    // Equal times are allowed, steps back are not. The first 200 ms, which include what was drawn
    // around the seek to 0, are left out.
    expect(running.every(({ timeMs }, index) => index === 0 || timeMs >= running[index - 1]!.timeMs)).toBe(true)
  })

  it('nothing is drawn while nothing moves', async () => {
    // The file is made by the test before this one, so their order counts. Without zooms and
    // without cursor samples, nothing but a new picture of the recording gives a reason to draw.
    const page = await open({ videoUrl: pictures.urlOf(join(folder, 'still.mp4')), state: { ...moving, zoomRegions: [] }, readNumbers: false })
    await seek(0)
    await play()
    // On a busy machine the first picture comes when the video runs already.
    await page.waitForFunction(() => {
      const { frames, times } = window.scenePictures.log!
      // Pictures are 4000 ms apart, so a quiet stretch of 2800 ms still fits when the first one is
      // drawn up to 1200 ms late. Should that be missed, the next gap gives another chance.
      return times.at(-1)! * 1000 - frames.at(-1)!.timeMs > 2800
    })
  })
})

/**
 * Decodes a PNG once and hands out single pixels from it.
 */
const picture = (png: Buffer) => {
  const { width, height, data } = PNG.sync.read(png)
  return {
    width,
    height,
    // Four bytes belong to a pixel, of which the first three are returned and the alpha is
    // dropped. Fractional places, as the zoom calculations give them, are rounded to the nearest
    // pixel.
    at: (x: number, y: number) => [...data.subarray((Math.round(y) * width + Math.round(x)) * 4, (Math.round(y) * width + Math.round(x)) * 4 + 3)],
  }
}
/**
 * The largest difference in any one channel, not a sum: red [254, 0, 0] against grey [126, 126,
 * 126] gives 128. It also serves for pairs of coordinates.
 */
const distance = (a: number[], b: number[]) => Math.max(...a.map((value, index) => Math.abs(value - b[index]!)))
/** Films and the preview share one colour among four pixels, but keep the brightness of each. */
const brightness = ([red, green, blue]: number[]) => 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
/**
 * The first two are colours of the numbered video, red along its border and grey inside. The third
 * is the wallpaper #80c0ff from the state below, and has to change with it.
 */
const red = [254, 0, 0]
const grey = [126, 126, 126]
const sky = [0x80, 0xc0, 0xff]

/** A cursor that walks along the middle from left to right. */
const walk = Array.from({ length: 300 }, (_, index) => ({ timeMs: index * 33, cx: 0.1 + index * 0.0027, cy: 0.5, interactionType: 'move', cursorType: 'closed-hand' }))
/**
 * Smoothing, sway and motion blur are off, so the cursor's place follows from the samples by plain
 * arithmetic. The zoom covers 3 to 7 s, which leaves 2 s and 9.5 s for checks on the unzoomed
 * picture.
 */
const look = {
  wallpaper: '#80c0ff',
  borderRadius: 60,
  shadowIntensity: 1,
  showCursor: true,
  cursorSmoothing: 0,
  cursorSway: 0,
  cursorMotionBlur: 0,
  zoomMotionBlur: 0,
  clipRegions: [clip('clip-1', 0, 10_000, 0)],
  zoomRegions: [{ id: 'zoom-1', startMs: 3000, endMs: 7000, depth: 2, focus: { cx: 0.5, cy: 0.5 }, mode: 'manual' }],
}
describe('over the picture', { timeout: 300_000 }, () => {
  it('a manual zoom is moved to where the user points, its window never leaving the video', async () => {
    const zoomRegions = [{ id: 'zoom-1', startMs: 2000, endMs: 6000, depth: 6, focus: { cx: 0.5, cy: 0.5 }, mode: 'manual' }]
    const page = await open({ state: { zoomRegions }, width: canvas.width, props: { selectedZoomId: 'zoom-1' } })
    await seek(4)
    await page.waitForFunction(() => window.scenePictures.log!.frames.at(-1)!.timeMs === 4000)
    // While a zoom is edited the whole frame shows.
    expect((await log()).frames.at(-1)!.scale).toBe(1)
    const indicator = await page.getByTestId('zoom-focus-indicator').boundingBox()
    // At this depth the window is a fifth of the video's width, 588.8 / 5 = 117.8 pixels. Half of
    // it is 0.1 of the video, the nearest its middle may come to a border.
    expect(indicator!.width).toBeCloseTo(mask.width / 5, 0)

    // The preview is as wide as the canvas, so the video's rectangle can be used directly as mouse
    // coordinates. Pressing the button is enough to move the focus, without a drag.
    await page.mouse.move(mask.x + mask.width * 0.7, mask.y + mask.height * 0.5)
    await page.mouse.down()
    expect((await log()).focus).toEqual({ id: 'zoom-1', cx: expect.closeTo(0.7, 2), cy: expect.closeTo(0.5, 2) })
    // The pointer leaves the video at the top left. The focus stops at 0.1 in both directions,
    // where the window touches the borders.
    await page.mouse.move(1, 1, { steps: 3 })
    await page.mouse.up()
    expect((await log()).focus).toEqual({ id: 'zoom-1', cx: 0.1, cy: 0.1 })
  })

  it('behind a clip that plays fast, a moving wallpaper keeps its own pace, as it does in the film', async () => {
    const state = { wallpaper: pictures.urlOf(video), clipRegions: [clip('clip-1', 0, 2000, 0, 4)] }
    const page = await open({ state, readNumbers: false })
    await seek(6)
    // Six seconds of the recording at speed 4 are 6 / 4 = 1.5 s on the timeline, and the wallpaper
    // follows the timeline.
    await page.waitForFunction(() => document.querySelector<HTMLVideoElement>('video[loop]')?.currentTime === 1.5)
  })

  it('the webcam sits in its corner, in time with the recording', async () => {
    const webcam = { enabled: true, sourcePath: video, size: 40, margin: 24, timeOffsetMs: 500 }
    const page = await open({ state: { webcam }, width: canvas.width, props: { webcamVideoPath: pictures.urlOf(video) } })
    await seek(3)
    const bubble = page.getByTestId('webcam-bubble')
    // The offset of 500 ms is taken off the recording's time: 3 - 0.5 = 2.5 s.
    await page.waitForFunction(() => document.querySelector<HTMLVideoElement>('[data-testid=webcam-bubble] video')!.currentTime === 2.5)
    await bubble.waitFor()
    const box = await bubble.boundingBox()
    // The width is 40 percent of the height, 0.4 × 360 = 144. It leaves 640 - 488 - 144 = 8 pixels
    // at the right and 360 - 208 - 144 = 8 below.
    expect([box!.x, box!.y, box!.width].map(Math.round)).toEqual([488, 208, 144])
  })
})

describe('pictures of a project', { timeout: 300_000 }, () => {
  it('show background, corners, shadow, zoom and cursor where they belong', async () => {
    const timesMs = [500, 2000, 5000, 6000, 9500]
    const stills = await pictures.renderStills({ video, state: look, cursorTelemetry: walk as never, ...canvas, timesMs })
    for (const [index, still] of stills.entries()) {
      const { at } = picture(still)
      const timeMs = timesMs[index]!
      const zoom = timeMs === 5000 || timeMs === 6000 ? 1.5 : 1
      // Where the camera shows a place of the video, given as fractions of it.
      const place = (x: number, y: number): [number, number] => [
        320 + (mask.x + x * mask.width - 320) * zoom,
        180 + (mask.y + y * mask.height - 180) * zoom,
      ]
      // The same line as in the walk, read between samples: at 2000 ms it gives 0.1 + 60.6 ×
      // 0.0027 = 0.264.
      const cursorX = 0.1 + (timeMs / 33) * 0.0027
      expect(distance(at(...place(cursorX, 0.5)), grey), `cursor at ${timeMs} ms`).toBeGreaterThan(60)
      // The neighbouring place lies towards the middle, so that it stays inside the video: 0.29 at
      // 500 ms and 0.73 at 9500 ms.
      expect(distance(at(...place(cursorX + (cursorX < 0.5 ? 0.15 : -0.15), 0.5)), grey), `video beside the cursor at ${timeMs} ms`).toBeLessThan(4)
      // What follows looks at the video's edges. When zoomed, the left one lies at 320 - 294.4 ×
      // 1.5 = -121.6, outside the picture.
      if (zoom > 1) continue
      expect(distance(at(2, 2), sky)).toBeLessThan(12)
      expect(distance(at(mask.x + 3, 180), red)).toBeLessThan(20)
      // Cut off by the corner, darkened by the shadow.
      expect(distance(at(mask.x + 1, mask.y + 1), red)).toBeGreaterThan(100)
      // The wallpaper's blue is 255, so a value under 200 just below the video shows that the
      // shadow falls there.
      expect(at(320, mask.y + mask.height + 3)[2]).toBeLessThan(200)
    }
  })

  it('keep the direction of a gradient, and its colours up to the border when blurred', async () => {
    const state = { ...look, wallpaper: 'linear-gradient(to right, #ff8080 0%, #8080ff 100%)', backgroundBlur: 8, shadowIntensity: 0 }
    const [still] = await pictures.renderStills({ video, state, cursorTelemetry: [], ...canvas, timesMs: [1000] })
    const { at } = picture(still!)
    for (const y of [1, 180, 358]) {
      expect(distance(at(1, y), [0xff, 0x80, 0x80])).toBeLessThan(12)
      expect(distance(at(638, y), [0x80, 0x80, 0xff])).toBeLessThan(12)
    }
  })

  it('let no background in at the borders of a blurred video that covers it', async () => {
    const blurred = { effect: { preset: 'none', brightness: 0, contrast: 0, saturation: 0, blur: 1 } }
    // The two moments meet two kinds of blur: 1000 ms lies in the clip with the effect, 6000 ms at
    // the start of the transition into the third clip.
    const clips = [{ ...clip('clip-1', 0, 4000, 0), ...blurred }, clip('clip-2', 4000, 6000, 4000), clip('clip-3', 6000, 10_000, 6000)]
    const clipTransitions = [{ id: 'transition-1', atClipId: 'clip-3', kind: 'blur', durationMs: 1000 }]
    const state = { ...look, wallpaper: '#00ff00', padding: 0, borderRadius: 0, shadowIntensity: 0, zoomRegions: [], clipRegions: clips, clipTransitions }
    const timesMs = [1000, 6000]
    const sharp = { ...state, clipRegions: look.clipRegions, clipTransitions: [] }
    const [plain] = await pictures.renderStills({ video, state: sharp, cursorTelemetry: [], ...canvas, timesMs: [1000] })
    for (const [index, still] of (await pictures.renderStills({ video, state, cursorTelemetry: [], ...canvas, timesMs })).entries()) {
      const { at } = picture(still)
      // It is blurred indeed: the sharp border's inner edge has gone soft.
      expect(distance(at(9, 180), picture(plain!).at(9, 180)), `at ${timesMs[index]} ms`).toBeGreaterThan(20)
      // The wallpaper's green is 255, while red and grey blurred together stay at 126 or less. A
      // value of 128 or more therefore means that background has come through.
      for (const [x, y] of [[0, 180], [639, 180], [320, 0], [320, 359], [0, 0], [639, 359]] as const) expect(at(x, y)[1], `${x}, ${y} at ${timesMs[index]} ms`).toBeLessThan(128)
    }
  })

  it('fit the video into the device frame of an extension', async () => {
    await pictures.page.evaluate(() => window.scenePictures.contributeFrame('phones/plain', '#00a000'))
    const state = { ...look, padding: 0, borderRadius: 0, shadowIntensity: 0, frame: 'phones/plain' }
    const [still] = await pictures.renderStills({ video, state, cursorTelemetry: [], ...canvas, timesMs: [1000] })
    const { at } = picture(still!)
    expect(distance(at(32, 180), [0, 0xa0, 0])).toBeLessThan(6)
    expect(distance(at(320, 18), [0, 0xa0, 0])).toBeLessThan(6)
    expect(distance(at(67, 180), red)).toBeLessThan(20)
    expect(distance(at(320, 300), grey)).toBeLessThan(4)
  })

  it.each([
    { painter: 'the processor', hasCard: false },
    { painter: 'a graphics card', hasCard: true },
  ])('are what the preview shows when $painter draws it', async ({ hasCard }) => {
    // The patch has to be in place before open() mounts the preview. The tag name checked below
    // shows which of the two painters was taken.
    if (hasCard) await pictures.page.evaluate(pretendGraphicsCard)
    try {
      const page = await open({ state: look, cursorTelemetry: walk as never, width: canvas.width, readNumbers: false })
      expect(await page.evaluate(() => window.scenePictures.preview!.picture!.tagName)).toBe(hasCard ? 'CANVAS' : 'VIDEO')
      await seek(2)
      await page.waitForFunction(() => window.scenePictures.log!.frames.at(-1)!.timeMs === 2000)
      const [still] = await pictures.renderStills({ video, state: look, cursorTelemetry: walk as never, ...canvas, timesMs: [2000] })
      const drawn = picture(still!)
      // The drawn frame reaches the screen a moment later.
      await vi.waitFor(
        async () => {
          const live = picture(await page.screenshot({ clip: { x: 0, y: 0, ...canvas } }))
          let different = 0
          for (let y = 14; y < 346; y++) {
            // About 203,000 pixels are compared and fewer than 20 may be off. The cursor's
            // surroundings are left out here and judged by the cursor's middle instead.
            for (let x = 14; x < 626; x++) if (!isAtCursor(x, y) && Math.abs(brightness(live.at(x, y)) - brightness(drawn.at(x, y))) > 6) different++
          }
          expect(different).toBeLessThan(20)
          for (const [x, y] of [[30, 100], [320, 250], [14, 14], [320, 352]] as const) expect(distance(live.at(x, y), drawn.at(x, y))).toBeLessThan(8)
          // Each painter shrinks its picture in another way.
          const [shown, wanted] = [live, drawn].map(middleOfCursor) as [number[], number[]]
          expect(distance(shown, wanted), `cursor at ${shown}, not ${wanted}`).toBeLessThan(0.4)
        },
        patience,
      )
    } finally {
      // Reloading takes the patched WebGL prototype away, along with the mounted preview. The wait
      // makes the page usable again for the next test.
      await pictures.page.reload()
      await pictures.page.waitForFunction(() => document.body.dataset.ready)
    }
  })
})

/** Makes the preview take the scene library, as it does with a real one. */
function pretendGraphicsCard() {
  const { getParameter } = WebGL2RenderingContext.prototype
  WebGL2RenderingContext.prototype.getParameter = function (name) {
    const value: unknown = getParameter.call(this, name)
    return typeof value === 'string' ? 'A card' : value
  }
}

/** Where the walking cursor's picture lies after two seconds. */
const isAtCursor = (x: number, y: number) => x >= 164 && x < 200 && y >= 164 && y < 198

/** The middle of what is darker than the recording there. */
function middleOfCursor({ at }: ReturnType<typeof picture>): number[] {
  let [sum, sumX, sumY] = [0, 0, 0]
  for (let y = 164; y < 198; y++) {
    for (let x = 164; x < 200; x++) {
      const dark = Math.max(0, grey[1]! - at(x, y)[1]!)
      sum += dark
      sumX += dark * x
      sumY += dark * y
    }
  }
  return [sumX / sum, sumY / sum]
}

/** Whether pages of this engine can draw a canvas with WebGPU and read it back, tried without any code of ours. */
const drawsWithWebGpu = async () => {
  const adapter = await navigator.gpu?.requestAdapter()
  const device = await adapter?.requestDevice()
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('webgpu')
  if (!device || !context) return false
  context.configure({ device, format: navigator.gpu.getPreferredCanvasFormat() })
  const commands = device.createCommandEncoder()
  const view = context.getCurrentTexture().createView()
  commands.beginRenderPass({ colorAttachments: [{ view, loadOp: 'clear', storeOp: 'store', clearValue: [0, 1, 0, 1] }] }).end()
  device.queue.submit([commands.finish()])
  const copy = new OffscreenCanvas(1, 1).getContext('2d')!
  // Nothing is awaited between taking the canvas's texture and this copy, because the texture
  // lasts only for the current task.
  copy.drawImage(canvas, 0, 0)
  return copy.getImageData(0, 0, 1, 1).data[1] === 255
}

describe('what lies over the picture', { timeout: 300_000 }, () => {
  const text = {
    id: 'note', type: 'text', startMs: 1000, endMs: 2000, zIndex: 1,
    content: 'Press here to go on, then wait.\n\nAnunbrokenwordthatislongerthanitsbox',
    position: { x: 6, y: 8 }, size: { width: 34, height: 60 },
    style: { fontSize: 60, fontFamily: 'sans-serif', fontWeight: 'normal', textAlign: 'left', textDecoration: 'underline', color: '#ffffff', backgroundColor: '#202060' },
  }
  /** Four coloured quarters, twice as wide as high. */
  const quarters = new PNG({ width: 40, height: 20 })
  // Pixels are counted row by row: at % 40 < 20 is the left half and at < 400 the upper ten rows.
  // The upper left quarter becomes [255, 255, 64].
  for (let at = 0; at < 800; at++) quarters.data.set([at % 40 < 20 ? 255 : 0, at < 400 ? 255 : 0, 64, 255], 4 * at)
  const others = [
    { type: 'figure', position: { x: 46, y: 12 }, size: { width: 18, height: 26 }, figureData: { arrowDirection: 'up-left', color: '#ffffff', strokeWidth: 6 } },
    { type: 'image', content: `data:image/png;base64,${PNG.sync.write(quarters).toString('base64')}`, position: { x: 68, y: 12 }, size: { width: 12, height: 30 } },
    // In the frame's corner, over the video's border and a part of the text.
    { type: 'blur', position: { x: 0, y: 56 }, size: { width: 38, height: 44 }, blurIntensity: 30 },
    { type: 'blur', position: { x: 46, y: 60.3 }, size: { width: 20.1, height: 20 }, blurColor: '#ffd700', style: { borderRadius: 40 } },
  ].map((annotation, index) => ({ id: `other-${index}`, startMs: 1000, endMs: 2500, zIndex: 2 + index, ...annotation }))
  const state = {
    ...look, showCursor: false, zoomRegions: [], annotationRegions: [text, ...others],
    webcam: { enabled: true, size: 40, margin: 24, mirror: true, cropRegion: { x: 0.3, y: 0, width: 0.7, height: 1 } },
    autoCaptionSettings: { enabled: true, fontSize: 72, animationStyle: 'none', backgroundOpacity: 0.8 },
    autoCaptions: [{
      id: 'caption', startMs: 0, endMs: 4000, text: 'Said now',
      words: [{ text: 'Said', startMs: 0, endMs: 1200 }, { text: 'now', startMs: 1200, endMs: 4000, leadingSpace: true }],
    }],
  }
  /** The layers' own boxes, without the video's number. */
  const boxes = {
    text: { x: 38, y: 54, width: 218, height: 146 },
    arrow: { x: 294, y: 43, width: 116, height: 94 },
    image: { x: 435, y: 43, width: 77, height: 108 },
    blur: { x: 0, y: 201, width: 243, height: 159 },
    cover: { x: 294, y: 217, width: 129, height: 72 },
    webcam: { x: 480, y: 200, width: 160, height: 160 },
    avatar: { x: 538, y: 8, width: 94, height: 94 },
    captions: { x: 230, y: 270, width: 180, height: 80 },
  }
  // The share of a box's pixels, from 0 to 1, whose brightness differs by more than 25. Smaller
  // differences, such as those of smoothed edges, don't count.
  const shareThatDiffers = (a: ReturnType<typeof picture>, b: ReturnType<typeof picture>, box: typeof boxes.text) => {
    let different = 0
    for (let y = box.y; y < box.y + box.height; y++) {
      for (let x = box.x; x < box.x + box.width; x++) if (Math.abs(brightness(a.at(x, y)) - brightness(b.at(x, y))) > 25) different++
    }
    return different / (box.width * box.height)
  }
  const decode = (url: string) => picture(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64'))

  it('is the same in preview, film and the project\'s picture, while annotations come and go', async () => {
    // The webcam's source is added here and not in the shared state, because the page that gives
    // the address doesn't exist yet when that state is built.
    const withWebcam = { ...state, webcam: { ...state.webcam, sourcePath: pictures.urlOf(video) } }
    const avatar = { ...defaultAvatarOverlay, enabled: true, sourcePath: pictures.urlOf(video), positionPreset: 'top-right' } as const
    const page = await open({
      state: withWebcam, avatar, width: canvas.width, readNumbers: false,
      props: { webcamVideoPath: pictures.urlOf(video), avatar: { videoPath: pictures.urlOf(video), previewUrl: null } },
    })
    const timesMs = [500, 1000, 1500, 2200, 3000]
    const film = await page.evaluate((request) => window.scenePictures.renderFilm(request), {
      videoUrl: pictures.urlOf(video), state: withWebcam, avatar, cursorTelemetry: [], ...canvas, timesMs,
    })
    for (const [index, timeMs] of timesMs.entries()) {
      await seek(timeMs / 1000)
      await page.waitForFunction((at) => window.scenePictures.log!.frames.at(-1)!.timeMs === at, timeMs)
      const exported = decode(film[index]!)
      // The drawn frame and the webcam's picture reach the screen a moment later.
      await vi.waitFor(async () => {
        const live = picture(await page.screenshot({ clip: { x: 0, y: 0, ...canvas } }))
        // Both pictures are taken anew on each attempt, so a preview that was late the first time
        // can still match.
        const stored = decode(await page.evaluate((size) => window.scenePictures.projectPicture!(size), canvas))
        for (const [name, box] of Object.entries(boxes)) {
          // The avatar's film is shrunk to a quarter, which pages smooth more than the renderer does.
          const most = name === 'avatar' ? 0.02 : 0.004
          expect(shareThatDiffers(live, exported, box), `${name}, preview and film at ${timeMs} ms`).toBeLessThan(most)
          expect(shareThatDiffers(live, stored, box), `${name}, preview and project picture at ${timeMs} ms`).toBeLessThan(most)
        }
      }, patience)
    }
    // Agreement alone would also hold if no layer were ever drawn. These checks compare film
    // frames with each other: at 500 ms nothing has come yet, at 1000 ms all is there, at 2200 ms
    // the text has gone and at 3000 ms the rest too.
    const [before, first, , without, after] = film.map(decode)
    expect(shareThatDiffers(before!, first!, boxes.text)).toBeGreaterThan(0.3)
    // The second word has been said.
    expect(shareThatDiffers(first!, after!, boxes.captions)).toBeGreaterThan(0.01)
    expect(shareThatDiffers(before!, without!, boxes.text)).toBeLessThan(0.01)
    for (const box of [boxes.arrow, boxes.image, boxes.blur, boxes.cover]) {
      expect(shareThatDiffers(before!, without!, box)).toBeGreaterThan(0.015)
      expect(shareThatDiffers(before!, after!, box)).toBeLessThan(0.01)
    }
  })
})

it('is drawn anew after a crash of the engine\'s drawing process', { timeout: 300_000 }, async () => {
  const page = await open({ state: { ...look, zoomRegions: [] } })
  const box = page.locator('[data-testid="preview-box"]')
  // The drawn frame reaches the screen a moment later.
  const before = await vi.waitFor(async () => {
    const shown = picture(await box.screenshot())
    expect(distance(shown.at(160, 90), grey)).toBeLessThan(12)
    return shown
  }, patience)
  const session = await pictures.browser.newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  // Only the drawing process is killed, so the page and its mounted preview live on and have to
  // recover by themselves.
  process.kill(processInfo.find(({ type }) => type === 'GPU')!.id, 'SIGKILL')
  await vi.waitFor(async () => {
    const after = picture(await box.screenshot())
    for (const [x, y] of [[3, 3], [100, 20], [160, 90]] as const) expect(distance(after.at(x, y), before.at(x, y))).toBeLessThan(8)
  }, patience)
  // Recovery must do more than bring back the old picture: a seek to one second has to draw and
  // log number 30.
  await seek(1)
  await page.waitForFunction(() => window.scenePictures.log!.frames.at(-1)!.number === 30)
})

describe('without WebGL', { timeout: 300_000 }, () => {
  // The engine's software driver for WebGPU once gave no answer at all: only then is it started again.
  it('draws the same with WebGPU, and refuses one that shows nothing', { retry: { count: 1, condition: /timed out/ } }, async () => {
    const request = { video, state: { ...look, showCursor: false }, cursorTelemetry: [], ...canvas, timesMs: [2000, 5000] }
    const expected = (await pictures.renderStills(request)).map(picture)
    const other = await openScenePictures(softwareWebGpu)
    try {
      const render = () => other.renderStills({ ...request, backends: ['webgpu'] })
      // The answer decides which behaviour is right. Where the page can't show WebGPU, the
      // renderer has to refuse and name the attempt; otherwise its stills must match those of the
      // default renderer, one unzoomed and one zoomed.
      if (!await other.page.evaluate(drawsWithWebGpu)) {
        await expect(render()).rejects.toThrow(/Attempted: webgpu: /)
        return
      }
      for (const [index, still] of (await render()).entries()) {
        const drawn = picture(still)
        for (const [x, y] of [[2, 2], [320, 180], [30, 180], [100, 340], [320, 350], [60, 30]] as const) {
          expect(distance(drawn.at(x, y), expected[index]!.at(x, y)), `pixel ${x}, ${y}`).toBeLessThan(12)
        }
      }
    } finally {
      await other.close()
    }
  })

  // Together these take away the graphics card, the software that stands in for it and the 3D
  // interfaces offered to pages.
  const nothingDraws = ['--disable-gpu', '--disable-software-rasterizer', '--disable-3d-apis']

  it('previews all the same, even where there is no WebGPU either', async () => {
    const bare = await openScenePictures({ switches: nothingDraws })
    try {
      await bare.page.evaluate((preview) => window.scenePictures.mountPreview(preview), { videoUrl: bare.urlOf(video), cursorTelemetry: [], width: canvas.width, state: look } as never)
      await bare.page.waitForFunction(() => window.scenePictures.log?.frames.length)
      // With padding and wallpaper in the state, red three pixels inside the video's rectangle and
      // the wallpaper's colour near the corner show that the whole scene is composed, not just the
      // recording.
      await vi.waitFor(async () => expect(distance(picture(await bare.page.screenshot()).at(mask.x + 3, 180), red)).toBeLessThan(20), patience)
      expect(distance(picture(await bare.page.screenshot()).at(12, 6), sky)).toBeLessThan(12)
      expect(await bare.page.evaluate(() => window.scenePictures.log!.errors)).toEqual([])
    } finally {
      await bare.close()
    }
  })

  it('says so plainly when nothing else draws either, and shows the recording itself', async () => {
    const bare = await openScenePictures({ switches: nothingDraws })
    try {
      // This has to come before the preview is mounted, so that the worker's script is refused
      // when it is first asked for.
      await bare.page.route('**/*scene-track.worker*', (route) => route.abort())
      await bare.page.evaluate((preview) => window.scenePictures.mountPreview(preview), { videoUrl: bare.urlOf(video), cursorTelemetry: [], width: 640, state: {} } as PreviewRequest)
      await bare.page.getByText('Fallback to 2D native preview').waitFor()
      const errors = await bare.page.evaluate(() => window.scenePictures.log!.errors)
      expect(errors).toEqual([expect.stringMatching(/^No supported preview renderer was available\. Attempted: webgl: .+ \| webgpu: .+/)])
      // The renderer may be given up before the recording has its first picture.
      await vi.waitFor(async () => expect(distance(picture(await bare.page.screenshot()).at(3, 180), red)).toBeLessThan(20), patience)
    } finally {
      await bare.close()
    }
  })
})
