// A take with a voice and a webcam, cut and sped up: captions and bubble keep the recording's time, in preview and film. The
// speech program's stand-in hears tones as words.

import { execFile } from 'node:child_process'
import { copyFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readFrameNumber } from '../testing/frame-number'
import { makeNumberedVideo } from '../testing/numbered-video'
import { makeUserDataDir, TestApplication } from './support/application'
import { picturesOfExport } from './support/film'
import { lookOutFor } from './support/passing-words'
import { plainLook, writeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'

const run = promisify(execFile)

let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page
let video: string
let project: string

/** When the words begin in the recording. Its microphone began 0.4 s late. */
const toneSec = [0.7, 1.3, 1.9, 2.5, 3.1]
/**
 * A word at 0.7 s of the recording therefore lies at 0.3 s in the microphone's file, and the note
 * beside that file tells the delay.
 */
const microphoneDelaySec = 0.4

/** The second half plays twice as fast, and what the fourth word is said over has been cut out. */
const clips = [
  { id: 'clip-1', sourceStartMs: 0, startMs: 0, endMs: 2300, speed: 1 },
  { id: 'clip-2', sourceStartMs: 2900, startMs: 2300, endMs: 2850, speed: 2 },
]
/**
 * The first three lie before the cut and keep their times. 2.5 falls into the gap from 2.3 to 2.9
 * and is gone; 3.1 becomes 2.3 + (3.1 - 2.9) / 2 = 2.4.
 */
const playedSec = [0.7, 1.3, 1.9, 2.4]
/**
 * The way back from film to recording: 2.4 gives 2.9 + 2 × 0.1 = 3.1. It must agree with the two
 * clips above.
 */
const recordedSec = (atSec: number) => (atSec < 2.3 ? atSec : 2.9 + 2 * (atSec - 2.3))

/** The webcam began this much later than the recording. */
const webcamOffsetSec = 0.5

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
  const folder = join(userDataDir, 'recordings')
  mkdirSync(folder)
  video = join(folder, 'take.mp4')
  project = `${video}.project.json`
  // Black throughout, so that any magenta found later comes from the captions.
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'color=black:s=640x360:r=30:d=4', '-c:v', 'libx264', '-pix_fmt', 'yuv420p', video])
  // Each between() is 1 for 0.3 s and 0 otherwise. The windows do not overlap, so their sum
  // switches the tone on for each word and leaves silence in between.
  const tones = toneSec.map((start) => `between(t,${start - microphoneDelaySec},${start - microphoneDelaySec + 0.3})`).join('+')
  // 3.6 s long, which with the delay of 0.4 s ends together with the picture.
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `aevalsrc='0.5*sin(2*PI*500*t)*(${tones})':d=3.6:s=48000`, join(folder, 'take.mic.wav')])
  writeFileSync(join(folder, 'take.mic.wav.json'), JSON.stringify({ startDelayMs: microphoneDelaySec * 1000 }))

  const webcamPath = join(folder, 'take-webcam.mp4')
  copyFileSync(await makeNumberedVideo('numbered-14s.mp4', { seconds: 14 }), webcamPath)
  writeFileSync(join(folder, 'take.tavrix-session.json'), JSON.stringify({ version: 2, webcamFileName: 'take-webcam.mp4', timeOffsetMs: webcamOffsetSec * 1000 }))

  const model = join(userDataDir, 'model.bin')
  writeFileSync(model, 'a model')
  const program = resolve(import.meta.dirname, '../testing/stand-in-whisper.mjs')
  writeFileSync(join(userDataDir, 'speech-program.json'), JSON.stringify({ path: program }))
  const preferences = { whisperModelPath: model, whisperExecutablePath: program }
  writeFileSync(join(userDataDir, 'app-settings.json'), JSON.stringify({ 'tavrix.editor.preferences': preferences }))
  // Words still to be said are magenta and said ones white, on an opaque ground. Counting magenta
  // pixels thus tells how far the speech has come; isMagenta depends on these colours.
  const autoCaptionSettings = { fontSize: 72, maxWidth: 95, animationStyle: 'none', backgroundOpacity: 1, textColor: '#FFFFFF', inactiveTextColor: '#FF00FF' }
  // Its left half, which holds the lower digits of the number, as high as the frame.
  const webcam = {
    enabled: true, sourcePath: webcamPath, mirror: false, cropRegion: { x: 0, y: 0, width: 0.5625, height: 1 },
    positionPreset: 'top-left', size: 100, margin: 0, cornerRadius: 0, shadow: 0,
  }
  writeProject(project, video, { ...plainLook, wallpaper: '#000000', clipRegions: clips, autoCaptionSettings, webcam })

  application = await TestApplication.start({ screen, userDataDir })
  page = await application.openRecording(video)
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * Takes the index of a pixel's red byte. White fails by its green, and the limits leave room for
 * soft edges and for what the encoder changes.
 */
const isMagenta = (pixels: Uint8Array | number[], at: number) => pixels[at]! > 120 && pixels[at + 1]! < 90 && pixels[at + 2]! > 120

/** How much of the captions' words is still to be said, as the preview paints it. */
const unsaidInPreview = async () => {
  const pixels = await page.getByTestId('preview-box').evaluate((box) => {
    // Only canvases with an opacity of their own are considered, and the last of them is taken.
    // Without one the answer is an empty list and the count 0, just as when all words have been
    // said.
    const caption = [...box.querySelectorAll('canvas')].filter(({ style }) => style.opacity !== '').at(-1)
    return caption ? [...caption.getContext('2d')!.getImageData(0, 0, caption.width, caption.height).data] : []
  })
  // Four bytes make a pixel, so only each fourth index, a red one, is tested.
  return pixels.filter((_, at) => at % 4 === 0 && isMagenta(pixels, at)).length
}

async function goTo(timeSec: number): Promise<void> {
  const { x } = await application.placeOnScreen(page, '[data-lane]')
  const { y } = await application.placeOnScreen(page, '[data-track-header]')
  const width = await page.locator('[data-lane]').evaluate(({ clientWidth }) => clientWidth)
  // x is the middle of the lane, hence the 0.5 taken off. The film lasts 2.85 s: 1.425 s is a
  // click in the very middle, and 0.78 s one about 0.226 widths left of it.
  await screen.click(x + (timeSec / (clips[1]!.endMs / 1000) - 0.5) * width, y)
}

test('the speech of a take lights up word by word in its own time, also after a cut and at double speed', async () => {
  await application.click(page, '[data-testid=rail-section-captions]')
  // The look-out is set up before the click, since the message may be gone again by the time one
  // starts to search for it.
  const generated = await lookOutFor(page, 'Generated 2 caption cues from the microphone recording.')
  await application.click(page, 'button:text-is("Generate Captions")')
  await generated()
  await waitFor('the captions in the file', () => readFileSync(project, 'utf8').includes('"three"'))

  let before = Infinity
  for (const saidSec of playedSec) {
    await goTo(saidSec + 0.08)
    // The count has to fall with each word. It is handed on inside an object because the last one
    // is 0, which waitFor would take for not yet.
    const unsaid = await waitFor(`the word at ${saidSec} s`, async () => {
      const now = await unsaidInPreview()
      // Until the preview has gone to the first word there is no caption at all.
      return now < before && (now > 0 || before < Infinity) && { now }
    })
    // Until just before the next one nothing changes; the fourth word is the one that was cut out.
    before = unsaid.now
  }
  expect(before).toBe(0)
  await goTo(playedSec[1]! - 0.08)
  // The count stood at 0 after the last word, so any other number shows that the preview has
  // really gone back.
  const beforeSecond = await waitFor('the first word alone', unsaidInPreview)
  await goTo(playedSec[1]! + 0.08)
  await waitFor('the second word', async () => (await unsaidInPreview()) < beforeSecond)

  const unsaid = (await exportedFrames()).map((pixels) => {
    let count = 0
    for (let at = 0; at < pixels.length; at += 4) if (isMagenta(pixels, at)) count++
    return count
  })
  // A word begins where the count jumps by more than 50 pixels between neighbouring frames; less
  // is put down to the encoder. Frame 57 of 30 a second means 1.9 s. The first frame has none
  // before it to compare with.
  const changes = unsaid.flatMap((count, frame) => (frame > 0 && Math.abs(count - unsaid[frame - 1]!) > 50 ? [frame / 30] : []))
  // The word that was cut out is not among them.
  expect(changes).toEqual(playedSec.map((sec) => expect.closeTo(sec, 1)))
})

test('the webcam shows the moment of its own film, also after a cut and at double speed', async () => {
  // Before the webcam began, its first picture stands. At 2.5 s of the film the recording is at
  // 3.3 s and the webcam at 2.8 s.
  const webcamSec = (atSec: number) => Math.max(0, recordedSec(atSec) - webcamOffsetSec)
  // One moment before the webcam began, one before the cut and one in the fast half.
  for (const atSec of [0.3, 1.5, 2.5]) {
    await goTo(atSec)
    await waitFor(`the webcam at ${atSec} s`, async () => {
      const shownSec = await page.locator('[data-testid=webcam-bubble] video').evaluate((film) => (film as HTMLVideoElement).currentTime)
      // A little more than one frame, which lasts 0.033 s.
      return Math.abs(shownSec - webcamSec(atSec)) < 0.04
    })
  }
  // The bubble shows only the left 9/16 of the webcam's picture, so the reader is given the place
  // the whole picture would take, 640 × 360. The digits beyond the crop are not to be seen; the
  // remainder by 512 keeps the lower nine.
  const numbers = (await exportedFrames()).map((pixels) => readFrameNumber(pixels, WIDTH, HEIGHT, { x: 0, y: 0, width: HEIGHT * (16 / 9), height: HEIGHT }) % 512)
  const astray = numbers.filter((number, frame) => Math.abs(number - 30 * webcamSec(frame / 30)) > 2)
  // 2.85 s at 30 a second are about 85 frames. Without this check an empty film would have nothing
  // astray and pass.
  expect(numbers.length).toBeGreaterThan(80)
  expect(astray).toEqual([])
})

/**
 * Declared below the tests that use them, which works because the tests run only after the whole
 * module has been read.
 */
const [WIDTH, HEIGHT] = [640, 360]
/**
 * Holds the promise and not its result, so both tests share one export. It shows the project as it
 * was at the first call; later changes do not reach it.
 */
let frames: Promise<Uint8Array[]> | undefined

/** The frames of the exported film. */
const exportedFrames = () => (frames ??= picturesOfExport(screen, project, { width: WIDTH, height: HEIGHT }))

test('a model that has gone is told in plain words, and what is being made goes on in Home and can be cancelled', async () => {
  rmSync(join(userDataDir, 'model.bin'))
  await application.click(page, 'button:text-is("Regenerate Captions")')
  await page.getByText('The Whisper model is not there any more').waitFor()

  writeFileSync(join(userDataDir, 'model.bin'), 'slow')
  await application.click(page, 'button:text-is("Regenerate Captions")')
  const halfHeard = () => page.getByRole('progressbar', { name: 'Generating...' }).and(page.locator('[aria-valuenow="50"]')).waitFor()
  await halfHeard()
  await page.evaluate(() => void window.appApi!.openHome())
  await waitFor('the editor to close', () => page.isClosed())
  page = await application.openRecording(video)
  await application.click(page, '[data-testid=rail-section-captions]')
  // The same progress in a newly opened editor shows that the work did not end with the page that
  // began it.
  await halfHeard()
  await application.click(page, 'button:text-is("Cancel")')
  await page.getByRole('button', { name: 'Regenerate Captions' }).waitFor()
  // The cancelled run has left the two earlier captions in the project.
  expect((JSON.parse(readFileSync(project, 'utf8')) as { editor: { autoCaptions: unknown[] } }).editor.autoCaptions).toHaveLength(2)
})
