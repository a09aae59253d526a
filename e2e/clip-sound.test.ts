// The tracks of a recording's own sound, set for one clip: what the preview plays is what the film holds.

import { execFile, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { makeUserDataDir, TestApplication } from './support/application'
import { pickPath } from './support/file-dialog'
import { writeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'
import { SoundServer } from './support/sound-server'

/**
 * Builds a four-second recording with one tone in its video and another in its microphone file,
 * splits it into two clips and changes the sound settings of the second clip alone. The preview is
 * then played while ffmpeg records the speakers, and the same project is exported as a film. Both
 * results take one measuring path: they are decoded to samples, cut into short parts and reduced
 * to a single ratio of the two tones for each clip.
 */
const run = promisify(execFile)
const RATE = 48_000
/** In the video, and in the file of the microphone. */
const [OWN, MICROPHONE] = [400, 2500] as const
const CLIP_SEC = 2

async function readSound(file: string): Promise<Float32Array> {
  // The samples arrive on stdout as raw mono 32-bit floats, so the output must stay a buffer;
  // decoding it as text would spoil it. The limit is raised because Node stops at 1 MiB by
  // default, and four seconds already take 4 × 48,000 × 4 = 768,000 bytes.
  const { stdout } = await run('ffmpeg', ['-v', 'error', '-i', file, '-ac', '1', '-ar', String(RATE), '-f', 'f32le', '-'], { encoding: 'buffer', maxBuffer: 1 << 28 })
  // The bytes are copied because a Buffer may begin anywhere in its memory, while a Float32Array
  // needs an offset divisible by four.
  return new Float32Array(stdout.buffer.slice(stdout.byteOffset, stdout.byteOffset + stdout.length))
}

/** Whole waves of both tones. */
const PART_SEC = 0.05

/** How high the wave of one tone is in a part of a sound. */
function toneLevel(part: Float32Array, hertz: number): number {
  // Summing against both a cosine and a sine makes the result independent of where in its wave the
  // tone begins. A part of 2,400 samples holds 20 waves of 400 Hz and 125 of 2500 Hz, so neither
  // tone adds to the other's sums.
  let [real, imaginary] = [0, 0]
  part.forEach((sample, at) => {
    real += sample * Math.cos((2 * Math.PI * hertz * at) / RATE)
    imaginary += sample * Math.sin((2 * Math.PI * hertz * at) / RATE)
  })
  // A wave of height 0.25 sums to 0.25 × length / 2, so this scaling gives 0.25 back.
  return (2 * Math.hypot(real, imaginary)) / part.length
}

/**
 * How loud the microphone is beside the video's own sound, in the middle of each clip. Only parts in which both are heard
 * count: on a busy machine the preview begins late and has gaps.
 */
function balance(samples: Float32Array): number[] {
  const length = PART_SEC * RATE
  const parts = Array.from({ length: Math.floor(samples.length / length) }, (_, index) => samples.subarray(index * length, (index + 1) * length))
  const shares = parts.map((part) => [MICROPHONE, OWN].map((hertz) => toneLevel(part, hertz)))
    .filter((levels) => Math.min(...levels) > 0.01).map(([microphone, own]) => microphone / own)
  return [0.25, 0.75].map((middle) => {
    // Places are shares of the parts that were kept, not of time. With 80 kept, the first clip is
    // the median of parts 8 to 31 and the second that of parts 48 to 71, well away from the cut
    // between them. With none kept the median is undefined, which fails the comparison.
    const [from, to] = [middle - 0.15, middle + 0.15].map((place) => Math.round(place * shares.length))
    return shares.slice(from, to).sort((one, other) => one - other)[Math.floor((to - from) / 2)]
  })
}

/** Writes what the speakers play meanwhile. */
async function record(file: string, sound: SoundServer, meanwhile: () => Promise<void>): Promise<void> {
  const recorder = spawn('ffmpeg', ['-v', 'error', '-f', 'pulse', '-i', 'first.monitor', file], { env: { ...process.env, ...sound.environment }, stdio: ['pipe', 'ignore', 'inherit'] })
  // The listener is attached before anything is awaited, since an exit that came earlier would be
  // missed.
  const ended = new Promise((done) => recorder.once('exit', done))
  await waitFor('the recorder', () => sound.tell('list', 'short', 'source-outputs'))
  await meanwhile()
  // On "q" ffmpeg completes the file and exits; reading it before that could find it unfinished.
  recorder.stdin.end('q')
  await ended
}

test("a clip's tracks are as loud beside each other in the preview as in the film", async () => {
  const screen = await TestScreen.open({ width: 1280, height: 800 })
  onTestFinished(() => screen.close())
  const sound = await SoundServer.start()
  onTestFinished(() => sound.stop())
  const userDataDir = makeUserDataDir()
  // Vitest runs these in reverse order, so the application stops before its folder is removed, and
  // the sound server and the screen go last.
  onTestFinished(() => rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 }))

  const recording = join(userDataDir, 'recordings', 'recording-1700000000001.mp4')
  const film = join(userDataDir, 'film.mp4')
  mkdirSync(join(userDataDir, 'recordings'))
  const tone = (hertz: number) => ['-f', 'lavfi', '-i', `aevalsrc=0.25*sin(2*PI*${hertz}*t):s=${RATE}:d=${2 * CLIP_SEC}`]
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `color=gray:s=320x180:r=10:d=${2 * CLIP_SEC}`, ...tone(OWN), '-pix_fmt', 'yuv420p', recording])
  await run('ffmpeg', ['-v', 'error', ...tone(MICROPHONE), recording.replace('.mp4', '.mic.wav')])
  // Each clip starts at the same time in the timeline as in the source (0 and 2000 ms), so the two
  // play the recording straight through.
  const clipRegions = [0, 1].map((clip) => ({ id: `clip-${clip + 1}`, startMs: clip * CLIP_SEC * 1000, endMs: (clip + 1) * CLIP_SEC * 1000, sourceStartMs: clip * CLIP_SEC * 1000 }))
  writeProject(`${recording}.project.json`, recording, { clipRegions })

  const application = await TestApplication.start({ screen, userDataDir, environment: sound.environment })
  onTestFinished(() => application.stop())
  const page = await application.openRecording(recording)

  await application.click(page, '[data-kind=clip] >> nth=1')
  const card = (track: string, control: string) => `section[aria-label="Source ${track}"] [role=${control}]`
  await page.locator(card('System', 'switch')).scrollIntoViewIfNeeded()
  await application.click(page, card('System', 'switch'))
  await page.locator(`${card('System', 'switch')}[aria-checked=true]`).waitFor()
  await page.locator(card('Mic', 'slider')).scrollIntoViewIfNeeded()
  const readVolume = async () => Number(await page.locator(card('Mic', 'slider')).getAttribute('aria-valuenow'))
  const before = await readVolume()
  await application.click(page, card('Mic', 'slider'))
  const volume = await waitFor('another volume', async () => {
    const now = await readVolume()
    // False keeps the wait going; a volume of 0 would do so too.
    return now !== before && now
  })
  expect(volume).toBeCloseTo(0.5, 1)

  await application.click(page, '[aria-label="Skip Back"]')
  const heard = join(userDataDir, 'heard.wav')
  await record(heard, sound, async () => {
    const offers = (name: string) => page.waitForFunction((label) => document.querySelector('[data-testid=editor-play]')?.getAttribute('aria-label') === label, name)
    // Before playback begins the button still offers Play, so waiting for that alone would return
    // at once. Seeing Pause first proves that it has started.
    await Promise.all([offers('Pause'), screen.press('space')])
    await offers('Play')
  })

  // Without a pointer.
  await application.focusByKey(page, 'F6', 'Back to Home')
  await application.focusByKey(page, 'Tab', 'Export')
  await screen.press('Return')
  await page.locator('button:text-is("Export Video")').waitFor()
  await application.focusByKey(page, 'Tab', 'Export Video')
  await screen.press('Return')
  await pickPath(application, page, screen, 'Save Exported Video', film)
  await page.getByText('Exported successfully').waitFor()

  // The first clip is untouched, so its equal tones give 1. In the second, a volume of 0.5 gives
  // 0.5 / 1.35, about 0.37, and each ratio may be off by less than 0.05.
  const wanted = [1, volume / 1.35].map((share) => expect.closeTo(share, 1))
  expect({ preview: balance(await readSound(heard)), film: balance(await readSound(film)) }).toEqual({ preview: wanted, film: wanted })
})
