// Captions from the sound of a take to its film. The speech program's stand-in hears tones as words.

import { execFile } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeUserDataDir, TestApplication } from './support/application'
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
const microphoneDelaySec = 0.4

/** The second half plays twice as fast, and what the fourth word is said over has been cut out. */
const clips = [
  { id: 'clip-1', sourceStartMs: 0, startMs: 0, endMs: 2300, speed: 1 },
  { id: 'clip-2', sourceStartMs: 2900, startMs: 2300, endMs: 2850, speed: 2 },
]
const playedSec = [0.7, 1.3, 1.9, 2.4]

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
  const folder = join(userDataDir, 'recordings')
  mkdirSync(folder)
  video = join(folder, 'take.mp4')
  project = `${video}.project.json`
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'color=black:s=640x360:r=30:d=4', '-c:v', 'libx264', '-pix_fmt', 'yuv420p', video])
  const tones = toneSec.map((start) => `between(t,${start - microphoneDelaySec},${start - microphoneDelaySec + 0.3})`).join('+')
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `aevalsrc='0.5*sin(2*PI*500*t)*(${tones})':d=3.6:s=48000`, join(folder, 'take.mic.wav')])
  writeFileSync(join(folder, 'take.mic.wav.json'), JSON.stringify({ startDelayMs: microphoneDelaySec * 1000 }))

  const model = join(userDataDir, 'model.bin')
  writeFileSync(model, 'a model')
  const preferences = { whisperModelPath: model, whisperExecutablePath: resolve(import.meta.dirname, '../testing/stand-in-whisper.mjs') }
  writeFileSync(join(userDataDir, 'app-settings.json'), JSON.stringify({ 'tavrix.editor.preferences': preferences }))
  const plain = { padding: { top: 0, right: 0, bottom: 0, left: 0, linked: true }, borderRadius: 0, shadowIntensity: 0, showCursor: false, aspectRatio: 'native', wallpaper: '#000000' }
  const autoCaptionSettings = { fontSize: 72, maxWidth: 95, animationStyle: 'none', backgroundOpacity: 1, textColor: '#FFFFFF', inactiveTextColor: '#FF00FF' }
  writeFileSync(project, JSON.stringify({ version: 1, videoPath: video, editor: { ...plain, clipRegions: clips, autoCaptionSettings } }))

  application = await TestApplication.start({ screen, userDataDir })
  await (await application.page('home')).evaluate(async (path) => {
    await window.appApi!.setCurrentVideoPath(path)
    void window.appApi!.switchToEditor()
  }, video)
  page = await application.page('editor')
  await waitFor('the preview', () => page.locator('[data-ready=true]').count(), { timeoutMs: 30_000 })
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) rmSync(userDataDir, { recursive: true, force: true })
})

const isMagenta = (pixels: Uint8Array | number[], at: number) => pixels[at]! > 120 && pixels[at + 1]! < 90 && pixels[at + 2]! > 120

/** How much of the captions' words is still to be said, as the preview paints it. */
const unsaidInPreview = async () => {
  const pixels = await page.getByTestId('preview-box').evaluate((box) => {
    const caption = [...box.querySelectorAll('canvas')].filter(({ style }) => style.opacity !== '').at(-1)
    return caption ? [...caption.getContext('2d')!.getImageData(0, 0, caption.width, caption.height).data] : []
  })
  return pixels.filter((_, at) => at % 4 === 0 && isMagenta(pixels, at)).length
}

async function goTo(timeSec: number): Promise<void> {
  const { x } = await application.placeOnScreen(page, '[data-lane]')
  const { y } = await application.placeOnScreen(page, '[data-track-header]')
  const width = await page.locator('[data-lane]').evaluate(({ clientWidth }) => clientWidth)
  await screen.click(x + (timeSec / (clips[1]!.endMs / 1000) - 0.5) * width, y)
}

test('the speech of a take lights up word by word in its own time, also after a cut and at double speed', async () => {
  await application.click(page, '[data-testid=rail-section-captions]')
  await application.click(page, 'button:text-is("Generate Captions")')
  await page.getByText('Generated 2 caption cues from the microphone recording.').waitFor()
  await waitFor('the captions in the file', () => readFileSync(project, 'utf8').includes('"three"'))

  let before = Infinity
  for (const saidSec of playedSec) {
    await goTo(saidSec + 0.08)
    const unsaid = await waitFor(`the word at ${saidSec} s`, async () => {
      const now = await unsaidInPreview()
      return now < before && { now }
    })
    // Until just before the next one nothing changes; the fourth word is the one that was cut out.
    before = unsaid.now
  }
  expect(before).toBe(0)
  await goTo(playedSec[1]! - 0.08)
  const beforeSecond = await waitFor('the first word alone', unsaidInPreview)
  await goTo(playedSec[1]! + 0.08)
  await waitFor('the second word', async () => (await unsaidInPreview()) < beforeSecond)

  expect(await changesInFilm()).toEqual([playedSec[0], playedSec[1], playedSec[2], 2.3, playedSec[3]].map((sec) => expect.closeTo(sec!, 1)))
})

/** When the words of the exported film change, in seconds. */
async function changesInFilm(): Promise<number[]> {
  const [edited, film] = [join(userDataDir, 'recordings', 'take.tavrix'), join(userDataDir, 'film.mp4')]
  copyFileSync(project, edited)
  const exporting = await TestApplication.launch({
    screen,
    environment: { TAVRIX_SMOKE_EXPORT: '1', TAVRIX_SMOKE_EXPORT_PROJECT: edited, TAVRIX_SMOKE_EXPORT_OUTPUT: film, TAVRIX_SMOKE_EXPORT_QUALITY: 'source', TAVRIX_SMOKE_EXPORT_FPS: '30' },
  })
  try {
    await waitFor('the film', () => existsSync(`${film}.report.json`), { timeoutMs: 60_000 })
  } finally {
    await exporting.stop()
  }
  const { stdout } = await run('ffmpeg', ['-v', 'error', '-i', film, '-vf', 'scale=640:360', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'], { encoding: 'buffer', maxBuffer: 1 << 30 })
  const size = 640 * 360 * 3
  const unsaid = Array.from({ length: stdout.length / size }, (_, frame) => {
    const pixels = stdout.subarray(frame * size, (frame + 1) * size)
    let count = 0
    for (let at = 0; at < size; at += 3) if (isMagenta(pixels, at)) count++
    return count
  })
  return unsaid.flatMap((count, frame) => (frame > 0 && Math.abs(count - unsaid[frame - 1]!) > 50 ? [frame / 30] : []))
}

test('a model that has gone is told in plain words, and what is being made can be cancelled', async () => {
  rmSync(join(userDataDir, 'model.bin'))
  await application.click(page, 'button:text-is("Regenerate Captions")')
  await page.getByText('The Whisper model is not there any more').waitFor()

  writeFileSync(join(userDataDir, 'model.bin'), 'slow')
  await application.click(page, 'button:text-is("Regenerate Captions")')
  await page.getByRole('progressbar', { name: 'Generating...' }).and(page.locator('[aria-valuenow="50"]')).waitFor()
  await application.click(page, 'button:text-is("Cancel")')
  await page.getByRole('button', { name: 'Regenerate Captions' }).waitFor()
  expect((JSON.parse(readFileSync(project, 'utf8')) as { editor: { autoCaptions: unknown[] } }).editor.autoCaptions).toHaveLength(2)
})
