// Whether voice and camera stand where they were, from a take's beginning to its end and over its pauses. Microphone and
// system sound hear the same beeps, and the system's sound is laid by the picture's own moments; a made camera lights up
// with each even second of the clock in the picture, on a busy machine now and then a little late. Needs a build.
//   npx tsx bench/tracks-in-step.ts [takes, default 2] [seconds between pauses, default 10] [pauses, default 3] [wayland]

import { execFileSync, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { TestApplication } from '../e2e/support/application'
import { ClockWindow, readClock } from '../e2e/support/clock-window'
import { lengthSecOf } from '../e2e/support/film'
import { GnomeSession } from '../e2e/support/gnome-session'
import { pause, TestScreen, waitFor } from '../e2e/support/screen'
import { SoundServer } from '../e2e/support/sound-server'

/**
 * The slice stops before the fourth argument, so that word isn't read as a number. Wayland can
 * therefore be asked for only with all three numbers given.
 */
const [takes = 2, seconds = 10, pauses = 3] = process.argv.slice(2, 5).map(Number)
const isWayland = process.argv[5] === 'wayland'
const MOST_MS = 50
const FLASH_EVERY_MS = 2000

const screen = isWayland ? await GnomeSession.open() : await TestScreen.open({ width: 1280, height: 800 })
const { DISPLAY: display = '', XAUTHORITY } = screen.environment
// The clock window is given the display alone, and xwininfo inherits this process's environment,
// so the key to the display has to stand there too.
if (XAUTHORITY) process.env.XAUTHORITY = XAUTHORITY
const clock = await ClockWindow.open({ display }, { title: 'Clock', x: 40, y: 40, width: 640, height: 400 })
const sound = await SoundServer.start()
// Makes a microphone of what the sink `first` plays, so that voice and system sound come from one
// source and any distance between them arises in the recording.
await sound.tell('load-module', 'module-remap-source', 'master=first.monitor', 'source_name=voice')
await sound.tell('set-default-source', 'voice')
/**
 * A tone of 3000 Hz for 0.1 s in every 1.7 s, played in real time. Neighbours are so far apart
 * that the nearest beep is the right partner up to 850 ms.
 */
const beeps = spawn('ffmpeg', ['-v', 'error', '-re', '-f', 'lavfi', '-i', "aevalsrc='0.7*sin(2*PI*3000*t)*lt(mod(t,1.7),0.1)':s=48000", '-f', 'pulse', 'Beeps'],
  { env: { ...process.env, ...sound.environment }, stdio: 'ignore' })
const { PULSE_SERVER } = sound.environment
const application = await TestApplication.start({ screen, environment: isWayland ? { PULSE_SERVER } : sound.environment })

/** A camera that lights up with each even second. */
async function makeCamera(page: Page): Promise<void> {
  // Functions that are sent to a page call it.
  await page.evaluate('globalThis.__name = (named) => named')
  await page.evaluate((everyMs) => {
    const { mediaDevices } = navigator
    // Kept before they are replaced, and bound, since the browser refuses these methods without
    // their object.
    const [list, open] = [mediaDevices.enumerateDevices.bind(mediaDevices), mediaDevices.getUserMedia.bind(mediaDevices)]
    const camera = { kind: 'videoinput', deviceId: 'made', groupId: 'made', label: 'Made camera', toJSON: () => ({}) } as const
    Object.assign(mediaDevices, {
      enumerateDevices: async () => [...(await list()).filter(({ kind }) => kind !== 'videoinput'), camera],
      getUserMedia: async (wanted?: MediaStreamConstraints) => {
        // A request for sound alone still goes to the real devices, or the voice would be missing.
        if (!wanted?.video) return open(wanted)
        const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 360 })
        const brush = canvas.getContext('2d')!
        setInterval(() => {
          // White for the first 300 ms of each even second by the same system clock that the
          // window shows. It is painted about every 33 ms, so a flash may begin that much late.
          brush.fillStyle = Date.now() % everyMs < 300 ? 'white' : 'black'
          brush.fillRect(0, 0, 640, 360)
        }, 33)
        return canvas.captureStream(30)
      },
    })
  }, FLASH_EVERY_MS)
  // Only after the replacement above, so that the camera the application lists and opens is the
  // made one.
  await application.click(page, 'button[aria-label="Enable webcam overlay"]')
  await application.click(page, '[data-slot="popover-content"] [aria-pressed]')
  await page.waitForSelector('[data-hud-piece] video')
  await screen.press('Escape')
}

/** By how much the camera is late at each of its flashes. */
async function lateFlashes(film: string, camera: string, offsetMs: number): Promise<number[]> {
  // The clock is read out of the film's pictures, for which its place on the screen is needed.
  const place = execFileSync('xwininfo', ['-id', String(clock.id)], { env: { ...process.env, DISPLAY: display }, encoding: 'utf8' })
  const [x, y] = [/Absolute upper-left X: +(\d+)/, /Absolute upper-left Y: +(\d+)/].map((what) => Number(what.exec(place)![1]))
  const near = Date.now()
  // A picture that was taken while the clock was drawn shows any time.
  const pictures = (await readClock(film, near, { x, y })).filter((picture) => Math.abs(picture.clock - near) < 3_600_000)
  // Each picture shrinks to a single grey byte, at 100 a second, so a byte's index times 10 is its
  // time in milliseconds.
  const light = execFileSync('ffmpeg', ['-v', 'error', '-i', camera, '-vf', 'fps=100,scale=1:1:flags=area,format=gray', '-f', 'rawvideo', '-'], { maxBuffer: 1 << 26 })
  // A flash is where the light rises past 128. One that is already lit in the first picture has no
  // visible beginning and is left out. The offset turns camera time into film time.
  const flashes = [...light].flatMap((value, frame) => (frame > 0 && value > 128 && light[frame - 1] <= 128 ? [frame * 10 + offsetMs] : []))
  return flashes.map((at) => {
    // Each picture within 400 ms tells what the clock showed at the flash: one taken 20 ms before
    // it adds 20 to its own reading. The middle of these readings outweighs single wrong ones.
    const shown = pictures.filter(({ timeMs }) => Math.abs(timeMs - at) < 400).map(({ clock: time, timeMs }) => time + at - timeMs).sort((one, other) => one - other)
    // The remainder is the distance from an even second, and its upper half means too early: 40
    // stays 40, while 1980 becomes -20.
    const late = shown[shown.length >> 1] % FLASH_EVERY_MS
    return Math.round(late > FLASH_EVERY_MS / 2 ? late - FLASH_EVERY_MS : late)
  })
}

function beepsIn(path: string): number[] {
  // The filters keep the beeps and weaken what is lower. At 16,000 samples a second, 16 of them
  // make a millisecond.
  const heard = execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-af', 'highpass=f=2500:p=2,highpass=f=2500:p=2', '-ac', '1', '-ar', '16000', '-f', 's16le', '-'], { maxBuffer: 1 << 30 })
  const samples = new Int16Array(heard.buffer, heard.byteOffset, heard.length / 2)
  // The threshold follows the loudest sample, so tracks of different volume are measured alike. A
  // reduce also avoids spreading millions of samples into one call.
  const loudest = samples.reduce((most, value) => Math.max(most, Math.abs(value)), 0)
  const found: number[] = []
  samples.forEach((value, place) => {
    // Only a beep's beginning counts: the 400 ms after it are passed over, longer than the beep
    // and shorter than the silence. Sample 27,200 stands at 1700 ms.
    if (Math.abs(value) > loudest / 3 && place / 16 - (found.at(-1) ?? -Infinity) > 400) found.push(place / 16)
  })
  return found
}

let most = 0
try {
  const home = await application.page('home')
  await home.evaluate(async () => {
    await window.appApi!.setRecordingPreferences({ microphoneEnabled: true, systemAudioEnabled: true })
    await window.appApi!.setCountdownDelay(0)
  })
  for (let take = 1; take <= takes; take++) {
    // From the second take on, the way to the recorder leads from the editor in which the last one
    // ended.
    const from = take === 1 ? home : await application.page('editor')
    await from.evaluate(() => {
      window.appApi!.setHasUnsavedChanges(false)
      void window.appApi!.openRecorder()
    })
    const bar = await application.shownBar()
    // The replacement lives in the bar's page, so it is made anew for each take and before
    // recording starts.
    await makeCamera(bar)
    await application.click(bar, 'button:text-is("Record")')
    if (screen instanceof GnomeSession) await screen.answerScreenShare('Share')
    await bar.waitForSelector('button[aria-label="Pause"]')
    for (let part = 0; part < pauses; part++) {
      await pause(seconds * 1000)
      await application.click(bar, 'button[aria-label="Pause"]')
      // Not a multiple of either rhythm: a track that kept such a pause would be off by about 600
      // ms in the beeps and 300 in the flashes, and not seem in step.
      await pause(2300)
      await application.click(bar, 'button[aria-label="Resume"]')
      await bar.waitForSelector('button[aria-label="Pause"]')
    }
    // The part after the last pause, so three pauses give four parts.
    await pause(seconds * 1000)
    await application.click(bar, 'button[aria-label="Stop"]')
    const editor = await application.page('editor')
    const path = (await editor.evaluate(() => window.appApi!.getCurrentVideoPath())).path!
    const track = (ending: string) => path.replace('.mp4', ending)
    // Cleaning it takes a tenth of its length, and longer on a busy machine.
    await waitFor('the voice', () => existsSync(track('.mic.wav.json')), { timeoutMs: 600_000 })
    const [voice, system] = [beepsIn(track('.mic.wav')), beepsIn(track('.system.m4a'))]
    // For each beep in the system's sound, the distance to the nearest one in the voice; positive
    // means that the voice is late. Without any voice it stays Infinity, which the filter below
    // drops.
    const late = system.map((at) => Math.round(voice.map((other) => other - at).reduce((best, next) => Math.abs(next) < Math.abs(best) ? next : best, Infinity)))
    // One that a pause has cut in the middle is heard at another time by each.
    const whole = late.filter((ms) => Math.abs(ms) < 800)
    most = Math.max(most, ...whole.map(Math.abs))
    console.log(`take ${take}: ${system.length} beeps, ${whole.length} heard by both; the voice is late by (ms) ${late.join(' ')}`)
    // The path alone isn't enough: the film can be read once its `.unfinished` neighbour is gone.
    const camera = await waitFor('the camera', async () => {
      const { session } = await editor.evaluate(() => window.appApi!.getCurrentRecordingSession())
      return session?.webcamPath && !existsSync(`${session.webcamPath}.unfinished`) ? session : null
    }, { timeoutMs: 120_000 })
    const flashes = await lateFlashes(path, camera.webcamPath!, camera.timeOffsetMs ?? 0)
    // Flashes without a readable clock nearby are NaN and fail this comparison, so they don't
    // spoil the maximum.
    most = Math.max(most, ...flashes.filter((ms) => Math.abs(ms) < 800).map(Math.abs))
    console.log(`  the camera, which began after ${Math.round(camera.timeOffsetMs ?? 0)} ms, by ${flashes.join(' ')}`)
    const lengths = await Promise.all([path, track('.mic.wav'), track('.system.m4a'), camera.webcamPath!].map(lengthSecOf))
    console.log(`  film, voice, system sound and camera last ${lengths.map((length) => length.toFixed(2)).join(', ')} s`)
  }
} catch (error) {
  console.log(application.output)
  throw error
} finally {
  // What uses the sound server and the screen ends before they do.
  beeps.kill()
  await application.stop()
  await sound.stop()
  clock.close()
  await screen.close()
}
console.log(`At most ${most} ms; ${MOST_MS} are allowed`)
// Exactly 50 ms still passes.
process.exitCode = most > MOST_MS ? 1 : 0
