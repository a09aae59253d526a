// Films that the host makes alone, as the page describes them: with a stand-in for the compositors of Windows, beside the page's own.

import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { makeNumberedVideo } from '../testing/numbered-video'
import { TestApplication } from './support/application'
import { picturesOf } from './support/film'
import { writeProject } from './support/project-file'
import { TestScreen } from './support/screen'

const testing = resolve(import.meta.dirname, '../testing')
const FPS = 30
const WIDTH = 640
const HEIGHT = 360

let screen: TestScreen
let folder: string
let video: string
let application: TestApplication | null = null

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1440, height: 900 })
  folder = mkdtempSync(join(tmpdir(), 'tavrix-static-layout-test-'))
  for (const name of ['temp', 'tools']) mkdirSync(join(folder, name))
  // Windows' way to look a program up.
  writeFileSync(join(folder, 'tools', 'where'), '#!/bin/sh\nexec which "$@"\n', { mode: 0o755 })
  video = join(folder, 'recording.mp4')
  // A copy, because the cursor track is written beside the video under the same name.
  copyFileSync(await makeNumberedVideo('numbered-wide-3s.mp4', { seconds: 3, width: WIDTH, height: HEIGHT }), video)
  copyFileSync(await makeNumberedVideo('numbered-3s.mp4', { seconds: 3 }), join(folder, 'webcam.mp4'))
  // It runs along the upper edge, where the recording is black.
  const samples = Array.from({ length: 91 }, (_, index) => ({ timeMs: index * 33.333, cx: 0.1 + index * 0.004, cy: 0.1, cursorType: 'arrow' }))
  // 91 samples cover the three seconds, moving right by 0.004 of the width each: from 0.1 at the
  // start to 0.46, which stays inside the left half that the crop keeps.
  writeFileSync(`${video}.cursor.json`, JSON.stringify({ version: 2, samples }))
})
afterEach(async () => {
  await application?.stop()
  // Forgotten once stopped, so that a later test which starts nothing does not stop it again.
  application = null
})
afterAll(async () => {
  await screen?.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * A function, since folder has no value until beforeAll has run. The tools folder stands first in
 * PATH, so its where script is found before any other.
 */
const onWindows = () => ({
  NODE_OPTIONS: `--import ${pathToFileURL(join(testing, 'on-windows.mjs'))}`,
  PATH: `${join(folder, 'tools')}${delimiter}${process.env.PATH}`,
  TEMP: join(folder, 'temp'),
  TAVRIX_WINDOWS_GPU_EXPORT_EXE: join(testing, 'stand-in-compositor.mjs'),
})

/** The second second is cut out of the left half; then the camera comes close. */
function writeEdited(): string {
  const path = join(folder, 'edited.wrenlow')
  // Two clips of a second each: film time 1000 to 2000 shows the recording from 2000 to 3000. The
  // film is thus two seconds long, 60 frames at 30 a second, and the zoom from 1400 ms starts at
  // frame 42.
  const clip = { speed: 1, muted: false, showSourceAudio: false }
  const editor = {
    clipRegions: [{ ...clip, id: 'clip-1', startMs: 0, endMs: 1000, sourceStartMs: 0 }, { ...clip, id: 'clip-2', startMs: 1000, endMs: 2000, sourceStartMs: 2000 }],
    cropRegion: { x: 0, y: 0, width: 0.5, height: 1 },
    zoomRegions: [{ id: 'zoom-1', startMs: 1400, endMs: 2000, depth: 2, focus: { cx: 0.3, cy: 0.4 }, mode: 'manual' }],
    webcam: {
      enabled: true, sourcePath: join(folder, 'webcam.mp4'), size: 40, margin: 24, positionPreset: 'bottom-right', mirror: true, timeOffsetMs: 400,
      cornerRadius: 0, shadow: 0, reactToZoom: false,
    },
    aspectRatio: '16:9', wallpaper: 'linear-gradient(90deg, #ff0000, #0000ff)', backgroundBlur: 0, borderRadius: 20, shadowIntensity: 0,
    // A compositor draws neither.
    cursorMotionBlur: 0, cursorSway: 0, zoomMotionBlur: 0,
  }
  writeProject(path, video, editor)
  return path
}

/**
 * The given environment is spread last and so wins over the settings here. The project is written
 * anew for each run, so that all films start from the same edits. The application ends by itself
 * after the export; its output is the message if the exit code is not 0.
 */
async function exportFilm(name: string, environment: NodeJS.ProcessEnv) {
  const output = join(folder, `${name}.mp4`)
  application = await TestApplication.launch({
    screen,
    environment: {
      TMPDIR: join(folder, 'temp'), TAVRIX_SMOKE_EXPORT: '1', TAVRIX_SMOKE_EXPORT_PROJECT: writeEdited(), TAVRIX_SMOKE_EXPORT_OUTPUT: output,
      TAVRIX_SMOKE_EXPORT_QUALITY: 'source', TAVRIX_SMOKE_EXPORT_FPS: String(FPS), ...environment,
    },
  })
  expect(await application.waitForExit(), application.output).toBe(0)
  return {
    report: JSON.parse(readFileSync(`${output}.report.json`, 'utf8')),
    frames: await picturesOf(output, { width: WIDTH, height: HEIGHT }, ['-fps_mode', 'passthrough']),
  }
}

/** Pixels that anybody would see to be another colour, as a share of the picture. */
function difference(one: Uint8Array, other: Uint8Array): number {
  // Four bytes a pixel, the fourth ignored. One colour part off by more than 80 is enough to count
  // the pixel, so small differences from encoding do not. In a picture of 230,400 pixels, 2,304
  // such pixels make 0.01.
  let pixels = 0
  for (let at = 0; at < one.length; at += 4) {
    if ([0, 1, 2].some((part) => Math.abs(one[at + part]! - other[at + part]!) > 80)) pixels += 1
  }
  return pixels / (WIDTH * HEIGHT)
}

/** Where the cursor stands on the black upper edge, from the left. */
function cursorPlace(frame: Uint8Array): number {
  // Averages the columns of bright pixels in a strip near the top. It looks at green, which the
  // red-to-blue wallpaper lacks and the black recording does too. If no pixel is found the result
  // is NaN, and the comparisons in the test fail on it.
  const columns: number[] = []
  for (let y = 20; y < 80; y += 1) {
    for (let x = 180; x < 460; x += 1) if (frame[(y * WIDTH + x) * 4 + 1]! > 150) columns.push(x)
  }
  return columns.reduce((sum, x) => sum + x, 0) / columns.length
}

test('the host alone makes the film that the page would make, and the page makes it where the host cannot', async () => {
  // Comes first, as both later films are held against its frames.
  const page = await exportFilm('page', {})
  expect(page.report.metrics.encodeBackend).toBe('webcodecs')
  const { report, frames } = await exportFilm('host', { ...onWindows(), TAVRIX_SMOKE_EXPORT_USE_NATIVE: '1' })
  expect(report).toMatchObject({ success: true, metrics: { encodeBackend: 'ffmpeg', encoderName: 'windows-d3d11-compositor', frameCount: 2 * FPS } })
  // Asks only that these phases occur, in whatever order and among others.
  expect(report.progressSamples.map(({ phase }: { phase: string }) => phase)).toEqual(expect.arrayContaining(['preparing', 'extracting', 'finalizing']))
  // /bin/false ends with a failure at once, so the host cannot make this film. The export must
  // still succeed, and the other encoder name shows that another way was taken.
  const failing = { ...onWindows(), TAVRIX_WINDOWS_GPU_EXPORT_EXE: '/bin/false', TAVRIX_SMOKE_EXPORT_USE_NATIVE: '1' }
  const declined = await exportFilm('declined', failing)
  expect(declined.report).toMatchObject({ success: true, metrics: { encodeBackend: 'ffmpeg', encoderName: 'h264-stream-copy' } })

  // The counts are checked before the frames are compared by index, so that each frame has its
  // partner.
  expect([page, { frames }, declined].map((film) => film.frames.length)).toEqual([2 * FPS, 2 * FPS, 2 * FPS])
  // A frame too early or too late differs by more than 0.025.
  for (const film of [frames, declined.frames]) {
    // Collects the numbers of the frames that differ, so a failure names them all instead of
    // stopping at the first.
    expect(film.flatMap((frame, index) => (difference(frame, page.frames[index]!) > 0.01 ? [index] : []))).toEqual([])
  }
  // The first frame, both sides of the cut, and one shortly after it; all lie before the zoom.
  for (const index of [0, 29, 30, 32]) {
    expect(Math.abs(cursorPlace(frames[index]!) - cursorPlace(page.frames[index]!)), `the cursor in frame ${index}`).toBeLessThan(2)
  }
  // At the cut the recording jumps from sample 29 to sample 60. That is 31 steps of 0.004, or
  // 0.124 of its width and about a quarter of the cropped half, far more than one ordinary step.
  expect(cursorPlace(frames[30]!) - cursorPlace(frames[29]!)).toBeGreaterThan(50)
  // The failed run counts here too: neither way may leave its working files behind.
  expect(readdirSync(join(folder, 'temp')).filter((name) => name.startsWith('tavrix-export'))).toEqual([])
})
