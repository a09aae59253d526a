// An edited recording becomes a file: the application renders it by itself, and a user does it with the pointer.

import { execFile } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { eventually } from '../testing/eventually'
import { readFrameNumber } from '../testing/frame-number'
import { makeNumberedVideo } from '../testing/numbered-video'
import { mountSmallDisk } from '../testing/small-disk'
import { TestApplication } from './support/application'
import { dialogCloses, pickPath, shownDialog } from './support/file-dialog'
import { picturesOf } from './support/film'
import { plainLook, writeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'

/**
 * A program that exits with an error rejects the promise, so a failing FFmpeg fails the test that
 * called it.
 */
const run = promisify(execFile)
/**
 * The export is asked for this rate, and the same number converts times of the recording to the
 * frame numbers painted in it. Both have to agree, or the expected frames drift away from the
 * shown ones.
 */
const FPS = 30
const RATE = 48_000

/**
 * The screen, the folder and the recordings are made once for all tests. The application belongs
 * to a single test and is stopped after it.
 */
let screen: TestScreen
let folder: string
let video: string
/** With its microphone in a file beside it, so that the sound has to be mixed. */
let shortVideo: string
let application: TestApplication | null = null

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1440, height: 900 })
  folder = mkdtempSync(join(tmpdir(), 'tavrix-export-test-'))
  // A temporary folder of their own lets the tests look for leftovers of exports without finding
  // those of other programs.
  mkdirSync(join(folder, 'temp'))
  video = join(folder, 'recording.mp4')
  // The recordings are copied into the test's folder so that files which belong to them, such as
  // short.mic.m4a, can lie beside them.
  copyFileSync(await makeNumberedVideo('numbered-14s.mp4', { seconds: 14 }), video)
  shortVideo = join(folder, 'short.mp4')
  copyFileSync(await makeNumberedVideo('numbered-3s.mp4', { seconds: 3 }), shortVideo)
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'sine=frequency=300:duration=3', join(folder, 'short.mic.m4a')])
  // A tone of 300 ms, exactly as long as the audio region that plays it, and as high as
  // TONE_LEVEL.
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'aevalsrc=0.6*sin(2*PI*1000*t):s=48000:d=0.3', join(folder, 'added.wav')])
})
afterEach(async () => {
  await application?.stop()
  // Without the reset, a test that fails before it has an application would have the previous one
  // stopped a second time.
  application = null
})
afterAll(async () => {
  await screen?.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/** Everything that exports write on their way, apart from what other programs leave in the system's folder. */
const environment = () => ({ TMPDIR: join(folder, 'temp') })

interface Piece {
  fromMs: number
  toMs: number
  speed?: number
  muted?: boolean
}

/** Thirty cuts, every other one slow, a fast second, a slow one, a muted clip, and footage as it is. */
const pieces: Piece[] = [
  ...Array.from({ length: 30 }, (_, index) => (index % 2 ? { fromMs: index * 300, toMs: index * 300 + 225, speed: 0.75 } : { fromMs: index * 300, toMs: index * 300 + 200 })),
  { fromMs: 9000, toMs: 10_000, speed: 2 },
  { fromMs: 10_000, toMs: 11_000, speed: 0.5 },
  { fromMs: 11_000, toMs: 12_000, muted: true },
  { fromMs: 12_000, toMs: 13_500 },
]

/** Each piece with its place in the finished video. */
const place = (list: Piece[]) => list.map((piece, index) => {
  // Length in the finished video, in milliseconds. The second piece runs from 300 to 525 at a
  // speed of 0.75 and so takes 225 / 0.75 = 300 ms; after a first piece of 200 ms it lies from 200
  // to 500.
  const lengthOf = ({ fromMs, toMs, speed = 1 }: Piece) => (toMs - fromMs) / speed
  const startMs = list.slice(0, index).reduce((sum, earlier) => sum + lengthOf(earlier), 0)
  // The defaults stand before the spread, so a piece's own speed and muting win over them.
  return { speed: 1, muted: false, ...piece, startMs, endMs: startMs + lengthOf(piece) }
})
type Placed = ReturnType<typeof place>

/**
 * Each call overwrites the same project file. Clips are numbered from 1 in the order of the
 * pieces, and the sound settings refer to them by these ids. What is in `sound` is spread last and
 * so wins over the settings before it.
 */
function writeEdited(placed: Placed, sound: object = {}): string {
  const path = join(folder, 'edited.wrenlow')
  const clipRegions = placed.map(({ startMs, endMs, fromMs, speed, muted }, index) => ({
    id: `clip-${index + 1}`, startMs, endMs, sourceStartMs: fromMs, speed, muted, showSourceAudio: false,
  }))
  writeProject(path, video, { clipRegions, ...plainLook, zoomRegions: [], ...sound })
  return path
}

async function frameNumbers(file: string): Promise<number[]> {
  // With passthrough, FFmpeg neither repeats nor drops pictures to even out the rate, so the
  // length of the list is the number of frames really in the file.
  const pictures = await picturesOf(file, { width: 320, height: 180 }, ['-fps_mode', 'passthrough'])
  return pictures.map((picture) => readFrameNumber(picture, 320, 180))
}

interface Tone {
  atSec: number
  /** The height of its wave where it is loudest. */
  level: number
}

/** Sounds that begin after silence. */
async function tonesIn(file: string): Promise<Tone[]> {
  // Gaps are filled with silence, and so is a late beginning, because the first sample is placed
  // at time 0. A sample's index divided by RATE is therefore its time in the file. Only the first
  // channel is kept, and the large buffer leaves room for raw samples.
  const { stdout } = await run('ffmpeg', ['-v', 'error', '-i', file, '-af', 'aresample=async=1:first_pts=0,pan=mono|c0=c0', '-ar', String(RATE), '-f', 'f32le', '-'], { encoding: 'buffer', maxBuffer: 1 << 30 })
  // The slice copies the bytes to a buffer that starts at 0. A Float32Array needs an offset that
  // is a multiple of four, which a Node buffer does not promise.
  const samples = new Float32Array(stdout.buffer.slice(stdout.byteOffset, stdout.byteOffset + stdout.length))
  // The height of a sine is the root of twice its mean square. It is taken over four windows of 10
  // ms each, and the largest counts, so a tone that swells at its beginning is still measured at
  // its full height. A window holds 480 samples: three whole waves at 300 Hz, ten at 1000 Hz.
  const heightAt = (at: number) => Math.max(...[0, 0.01, 0.02, 0.03].map((sec) => {
    const wave = samples.subarray(at + sec * RATE, at + (sec + 0.01) * RATE)
    return Math.sqrt((2 * wave.reduce((sum, sample) => sum + sample ** 2, 0)) / wave.length)
  }))
  const found: Tone[] = []
  // One second before the beginning, so that a tone at the very first sample also counts as coming
  // after silence.
  let lastLoud = -RATE
  samples.forEach((sample, at) => {
    if (Math.abs(sample) < 0.15) return
    // A wave passes through zero again and again, but those pauses are far shorter than 30 ms,
    // which are 1440 samples. One tone is therefore found once, and a sound without a pause gives
    // a single entry.
    if (at - lastLoud > 0.03 * RATE) found.push({ atSec: at / RATE, level: heightAt(at) })
    lastLoud = at
  })
  return found
}

/** As loud as the recording has them. */
const TONE_LEVEL = 0.6

/** The tones of the recording's full seconds, wherever a piece plays one. */
const expectedTones = (placed: Placed): Tone[] => placed.flatMap(({ fromMs, toMs, startMs, speed, muted }) => {
  // A tone counts if the piece starts no later than its full second and goes on for more than 50
  // ms after it. The piece from 900 to 1125 has the one at 1000. It starts at 700 in the finished
  // video with a speed of 0.75, so the tone is expected at (700 + 100 / 0.75) / 1000, about 0.833
  // s.
  const seconds = Array.from({ length: 14 }, (_, second) => second * 1000).filter((ms) => fromMs <= ms && ms + 50 < toMs)
  return muted ? [] : seconds.map((ms) => ({ atSec: (startMs + (ms - fromMs) / speed) / 1000, level: TONE_LEVEL }))
})

/** FFmpeg makes the sound alone where nothing but cuts and faster clips has changed; otherwise the page mixes it. */
const ways = [
  { way: 'the filters of FFmpeg', road: 'webcodecs', isMixed: false, painter: 'webgpu' },
  { way: 'the mix of the page in its own file', road: 'webcodecs', isMixed: true },
  { way: 'the mix of the page, handed to the host', road: 'devido', isMixed: true },
]

test.each(ways)('the edited project becomes a file without a user, its sound by $way', async ({ road, isMixed, painter }) => {
  const output = join(folder, `${road}.mp4`)
  // With a file already in place, an export that failed to replace it would be noticed when the
  // frames are read.
  writeFileSync(output, 'an older file')
  // To stay with cuts and faster clips, the muted piece is left out and each slow one becomes 250
  // ms at a speed of 1.25, which takes 200 ms. Pieces without a speed compare as false and stay as
  // they are.
  const hastened = pieces.filter(({ muted }) => !muted).map((piece) => (piece.speed! < 1 ? { ...piece, toMs: piece.fromMs + 250, speed: 1.25 } : piece))
  const placed = place(isMixed ? pieces : hastened)
  // Both quiet and normalised: a sound over the muted clip, and the clip after it.
  const normalised = { volume: 0.5, normalize: true }
  // These are the muted clip and the untouched footage only when the full list is used. In the
  // other case the names do not fit, but there `muted` and `sound` go unused, and only the end of
  // `last` matters.
  const [muted, last] = placed.slice(-2)
  const sound = {
    sourceAudioTrackSettingsByClip: { [`clip-${placed.length}`]: { mixed: normalised } },
    audioRegions: [{ id: 'audio-1', startMs: muted!.startMs + 500, endMs: muted!.startMs + 800, audioPath: join(folder, 'added.wav'), ...normalised }],
  }
  // 0.6 * 0.5 * 1.35 = 0.405, which is still well above the 0.15 from which tonesIn hears a sound.
  const normalisedLevel = TONE_LEVEL * 0.5 * 1.35
  // The last clip is left out of the usual tones because its level differs. It plays the recording
  // from 12,000 to 13,500, so its tones lie at its start and one second later. The added sound is
  // the only one expected during the muted clip.
  const tones = !isMixed ? expectedTones(placed) : [
    ...expectedTones(placed.slice(0, -1)),
    ...[muted!.startMs + 500, last!.startMs, last!.startMs + 1000].map((atMs) => ({ atSec: atMs / 1000, level: normalisedLevel })),
  ]
  application = await TestApplication.launch({
    screen,
    environment: {
      ...environment(), TAVRIX_SMOKE_EXPORT: '1', TAVRIX_SMOKE_EXPORT_PROJECT: writeEdited(placed, isMixed ? sound : {}), TAVRIX_SMOKE_EXPORT_OUTPUT: output,
      TAVRIX_SMOKE_EXPORT_BACKEND: road, TAVRIX_SMOKE_EXPORT_QUALITY: 'source', TAVRIX_SMOKE_EXPORT_FPS: String(FPS),
      // Where WebGPU paints nothing, WebGL takes over.
      TAVRIX_SMOKE_EXPORT_RENDER_BACKEND: painter,
    },
  })
  expect(await application.waitForExit()).toBe(0)
  expect(application.output).toMatch(/\[smoke-export\] GPU feature status \{.*\n\[smoke-export\] GPU info \{.*\n\[smoke-export\] Starting editor smoke export for \/.*/)
  const report = JSON.parse(readFileSync(`${output}.report.json`, 'utf8')) as Record<string, unknown>
  expect(report).toMatchObject({ success: true, phase: 'saved', backendPreference: road, metrics: { encodeBackend: road === 'devido' ? 'ffmpeg' : 'webcodecs' } })

  const numbers = await frameNumbers(output)
  // The small deduction keeps a rounding error from adding a frame. The full list lasts 12,500 ms
  // and gives 375 frames; the hastened one lasts 8200 ms and gives 246.
  const expected = Array.from({ length: Math.ceil((last!.endMs / 1000) * FPS - 1e-6) }, (_, frame) => {
    const atMs = (frame * 1000) / FPS
    // A frame exactly on a cut belongs to the piece after it. Frame 6 lies at 200 ms, where the
    // first piece ends, so it is looked up in the second, which starts at 300 ms of the recording:
    // frame 9.
    const piece = placed.find(({ endMs }) => atMs < endMs - 1e-6)!
    return ((piece.fromMs + (atMs - piece.startMs) * piece.speed) * FPS) / 1000
  })
  expect(numbers.length).toBe(expected.length)
  // Between two frames of the recording, either is right.
  const wrong = expected.flatMap((number, frame) => (Math.abs(numbers[frame]! - number) < 0.51 ? [] : [`frame ${frame} shows ${numbers[frame]}, not ${number.toFixed(2)}`]))
  expect(wrong).toEqual([])

  const heard = await tonesIn(output)
  // A change of speed blurs where a tone begins.
  const isHeard = (tone: Tone, index: number) => Math.abs(heard[index]!.atSec - tone.atSec) < 0.04 && Math.abs(heard[index]!.level / tone.level - 1) < 0.15
  // The lengths are compared first, since isHeard reads `heard` at the index of each expected
  // tone. Both lists go into the message, because a bare false would not tell which tone is off.
  expect(heard.length === tones.length && tones.every(isHeard), `heard ${JSON.stringify(heard)}, expected ${JSON.stringify(tones)}`).toBe(true)
  expect(readdirSync(environment().TMPDIR).filter((name) => name.startsWith('tavrix-export'))).toEqual([])
})

test('an automated export that fails ends with a code that says so', async () => {
  const output = join(folder, 'never.mp4')
  // The input is never created. The export has to fail, yet still write its report beside the
  // output.
  const smoke = { TAVRIX_SMOKE_EXPORT: '1', TAVRIX_SMOKE_EXPORT_INPUT: join(folder, 'gone.mp4'), TAVRIX_SMOKE_EXPORT_OUTPUT: output }
  application = await TestApplication.launch({ screen, environment: { ...environment(), ...smoke } })
  expect(await application.waitForExit()).toBe(1)
  expect(JSON.parse(readFileSync(`${output}.report.json`, 'utf8'))).toMatchObject({ success: false })
})

/**
 * The whole text has to match, so "Export Video" does not also find the button in the header that
 * says "Export".
 */
const buttonNamed = (name: string) => `button:text-is("${name}")`

async function openEditor(recording = shortVideo): Promise<Page> {
  // The application goes into the shared variable so that afterEach stops it even if the test
  // fails halfway.
  application = await TestApplication.start({ screen, environment: { ...environment(), TAVRIX_DEV_OPEN_RECORDING_INPUT: recording } }, 'editor')
  return application.shownEditor()
}

/**
 * The button in the header only opens the choices; the one that names the format starts the
 * export. Nothing is clicked for a video, so that format has to be the one chosen beforehand.
 */
const startExport = async (page: Page, format: 'Video' | 'GIF' = 'Video') => {
  await application!.click(page, 'header button:has-text("Export")')
  if (format === 'GIF') await application!.click(page, 'button[role=radio]:has-text("GIF")')
  await page.locator(buttonNamed(`Export ${format}`)).waitFor()
  await application!.click(page, buttonNamed(`Export ${format}`))
}

/** FFmpegs that work on an export; others make thumbnails. */
async function encodersAtWork(): Promise<string[]> {
  // Only direct children of the application are listed. Without -ww a long command line could be
  // cut off before the path that tells an export from a thumbnail.
  const { stdout } = await run('ps', ['-ww', '-o', 'args=', '--ppid', String(application!.process.pid)])
  return stdout.split('\n').filter((command) => /ffmpeg.*tavrix-export-/.test(command))
}

const unfinishedFiles = () => readdirSync(environment().TMPDIR, { recursive: true, encoding: 'utf8' }).filter((name) => /\.(mp4|gif|h264|wav)$/.test(name))

test('a cancel at each stage ends the export, leaves nothing, and the next export starts at once', async () => {
  const page = await openEditor()
  // The sound is mixed while pictures are drawn.
  const stages = ['Preparing', 'complete', 'Muxing and saving', 'Muxing audio'].map((stage) => ({ stage, format: 'Video' as const }))
  // All rounds use the same page without a reload, so each also shows that the cancel before it
  // left the editor able to export.
  for (const { stage, format } of [...stages, { stage: 'Preparing', format: 'GIF' as const }, { stage: 'complete', format: 'GIF' as const }]) {
    // The watch is set up before the export starts and clicks inside the page, because a stage may
    // pass faster than the test could see it and move the pointer.
    await page.evaluate((text) => {
      const watch = new MutationObserver(() => {
        if (!document.querySelector('[role=progressbar]')?.parentElement?.textContent?.includes(text)) return
        // Disconnected before the click, so that the changes which the cancel makes to the page do
        // not set it off again.
        watch.disconnect()
        const cancel = [...document.querySelectorAll('button')].find((button) => button.textContent === 'Cancel')
        Object.assign(window, { cancelledAt: text })
        cancel!.click()
      })
      watch.observe(document.body, { subtree: true, childList: true, characterData: true })
    }, stage)
    await startExport(page, format)
    // The mark of the round before is still on the window. It cannot end this wait early as long
    // as no two rounds in a row have the same stage.
    await page.waitForFunction((text) => (window as unknown as { cancelledAt?: string }).cancelledAt === text, stage, { timeout: 60_000 })
    // One that went on would leave its film for the question where to save it.
    await eventually(async () => expect([...(await encodersAtWork()), ...unfinishedFiles()], stage).toEqual([]))
    expect(await page.getByText('Export issue').count()).toBe(0)
  }
})

test('a recording that is opened while a film is made of another one shows at once', async () => {
  // The long recording is exported here, and the short one is opened over it.
  const page = await openEditor(video)
  await startExport(page)
  await page.getByRole('progressbar').waitFor()
  await page.evaluate(async (path) => {
    await window.appApi!.setCurrentVideoPath(path)
    void window.appApi!.switchToEditor()
  }, shortVideo)
  await page.getByRole('button', { name: 'Rename project' }).getByText('short').waitFor()
  // As long as nobody answers, the film is not done.
  await shownDialog(screen, 'Save Exported Video')
  expect(await page.getByText('The preview pauses').count()).toBe(0)
})

test('a finished film is kept until it is saved, and names the sound that it had to go without', async () => {
  // Its system sound is broken, and only the host's FFmpeg can decode its microphone.
  const take = join(folder, 'take.mp4')
  // The video itself has no sound, so all that is heard in the film must come from the files
  // beside it.
  copyFileSync(await makeNumberedVideo('numbered-silent-3s.mp4', { seconds: 3, sound: false }), take)
  // The file is not empty, but its repeated text is no audio that could be decoded.
  writeFileSync(join(folder, 'take.system.m4a'), Buffer.alloc(50_000, 'ftyp'))
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'aevalsrc=0.5*sin(2*PI*300*t):s=48000:d=3', '-c:a', 'alac', join(folder, 'take.mic.m4a')])
  const page = await openEditor(take)
  const dialog = 'Save Exported Video'
  const saveAs = (path: string) => pickPath(application!, page, screen, dialog, path)

  await startExport(page)
  // Out of the way of the button.
  await screen.tell('xdotool', 'windowmove', String((await shownDialog(screen, dialog)).id), '0', '0')
  // The film is finished and its dialog is open at this point. A cancel in the page has to close
  // the dialog and delete the film.
  await application!.click(page, buttonNamed('Cancel'))
  await waitFor('the dialog to close', async () => (await screen.findWindows(dialog)).length === 0)
  await eventually(() => expect(unfinishedFiles()).toEqual([]))

  await startExport(page)
  await shownDialog(screen, dialog)
  // Dismissing the dialog is not a cancel: the film stays and is offered again. Return then works
  // the "Save Again" button, which has to have the focus for that.
  await screen.press('Escape')
  await dialogCloses(screen, dialog)
  await page.locator(buttonNamed('Save Again')).waitFor()
  await screen.press('Return')
  const smallDisk = join(folder, 'small disk')
  // Where no small disk can be mounted, this step is skipped. A dialog is open afterwards either
  // way: the one from before, or the one that Return brings back after the failed save.
  if (mountSmallDisk(smallDisk, '16k')) {
    await saveAs(join(smallDisk, 'film.mp4'))
    await page.locator('[data-radix-popper-content-wrapper]').getByText('The disk is full').waitFor()
    await screen.press('Return')
  }
  const target = join(folder, 'by-hand.mp4')
  await saveAs(target)
  await page.getByText('Export complete').waitFor()
  await page.locator('[data-radix-popper-content-wrapper]').getByText('missing: take.system.m4a').waitFor()
  // A file that cannot be read counts as having no frames, so the test fails on the number, 90 for
  // three seconds, instead of on FFmpeg's error.
  expect((await frameNumbers(target).catch(() => [])).length).toBe(3 * FPS)
  // The microphone's tone never pauses, so it is one entry at the start. Its height of 0.5 shows
  // that the broken system sound did not cost the film its other sound.
  expect(await tonesIn(target)).toEqual([{ atSec: expect.closeTo(0, 1), level: expect.closeTo(0.5, 1) }])
  await application!.click(page, buttonNamed('Done'))
  expect(unfinishedFiles()).toEqual([])

  const notice = page.getByText('Exported successfully')
  // The notice of the first save has to be gone, or the wait for the second one would be met by
  // it.
  await notice.waitFor({ state: 'detached' })
  await startExport(page)
  await saveAs(join(folder, 'second.mp4'))
  await notice.waitFor({ timeout: 60_000 })
  const exportButton = 'header button:has-text("Export")'
  // The same button now leads back to the finished film, not to the choices for a new one.
  await application!.click(page, exportButton)
  await page.getByText('Export complete').waitFor()
  await screen.press('Escape')
  await page.getByText('Export complete').waitFor({ state: 'detached' })
  // Of the project as it is then, there is no film.
  await application!.click(page, '[data-item-kind=clip]')
  // The key adds a zoom to the selected clip. That changes the project, so the button has to offer
  // a new export again.
  await screen.press('z')
  await page.locator('[data-item-kind=zoom]').waitFor()
  await application!.click(page, exportButton)
  await page.locator(buttonNamed('Export Video')).waitFor()
})
