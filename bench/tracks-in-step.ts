// Whether the voice stands where it was said, from a take's beginning to its end and over its pauses. Microphone and
// system sound hear the same beeps, and the system's sound is laid by the picture's own moments. Needs a build.
//   npx tsx bench/tracks-in-step.ts [takes, default 2] [seconds between pauses, default 10] [pauses, default 3]

import { execFileSync, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { TestApplication } from '../e2e/support/application'
import { ClockWindow } from '../e2e/support/clock-window'
import { pause, TestScreen, waitFor } from '../e2e/support/screen'
import { SoundServer } from '../e2e/support/sound-server'

const [takes = 2, seconds = 10, pauses = 3] = process.argv.slice(2).map(Number)
const MOST_MS = 50

const screen = await TestScreen.open({ width: 1280, height: 800 })
const clock = await ClockWindow.open(screen, { title: 'Clock', x: 40, y: 40, width: 640, height: 400 })
const sound = await SoundServer.start()
await sound.tell('load-module', 'module-remap-source', 'master=first.monitor', 'source_name=voice')
await sound.tell('set-default-source', 'voice')
const beeps = spawn('ffmpeg', ['-v', 'error', '-re', '-f', 'lavfi', '-i', "aevalsrc='0.7*sin(2*PI*3000*t)*lt(mod(t,1.7),0.1)':s=48000", '-f', 'pulse', 'Beeps'],
  { env: { ...process.env, ...sound.environment }, stdio: 'ignore' })
const application = await TestApplication.start({ screen, environment: sound.environment })

function beepsIn(path: string): number[] {
  const heard = execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-af', 'highpass=f=2500:p=2,highpass=f=2500:p=2', '-ac', '1', '-ar', '16000', '-f', 's16le', '-'], { maxBuffer: 1 << 30 })
  const samples = new Int16Array(heard.buffer, heard.byteOffset, heard.length / 2)
  const loudest = samples.reduce((most, value) => Math.max(most, Math.abs(value)), 0)
  const found: number[] = []
  samples.forEach((value, place) => {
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
    const from = take === 1 ? home : await application.page('editor')
    await from.evaluate(() => {
      window.appApi!.setHasUnsavedChanges(false)
      void window.appApi!.openRecorder()
    })
    const bar = await application.shownBar()
    const [main] = await bar.evaluate(() => window.appApi!.getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 }, fetchWindowIcons: false }))
    await bar.evaluate((source) => window.appApi!.selectSource(source), main)
    await application.click(bar, 'button:text-is("Record")')
    await bar.waitForSelector('button[aria-label="Pause"]')
    for (let part = 0; part < pauses; part++) {
      await pause(seconds * 1000)
      await application.click(bar, 'button[aria-label="Pause"]')
      await pause(2300)
      await application.click(bar, 'button[aria-label="Resume"]')
      await bar.waitForSelector('button[aria-label="Pause"]')
    }
    await pause(seconds * 1000)
    await application.click(bar, 'button[aria-label="Stop"]')
    const editor = await application.page('editor')
    const path = (await editor.evaluate(() => window.appApi!.getCurrentVideoPath())).path!
    const track = (ending: string) => path.replace('.mp4', ending)
    await waitFor('the voice', () => existsSync(track('.mic.wav.json')), { timeoutMs: 120_000 })
    const [voice, system] = [beepsIn(track('.mic.wav')), beepsIn(track('.system.m4a'))]
    const late = system.map((at) => Math.round(voice.map((other) => other - at).reduce((best, next) => Math.abs(next) < Math.abs(best) ? next : best, Infinity)))
    // One that a pause has cut in the middle is heard at another time by each.
    const whole = late.filter((ms) => Math.abs(ms) < 800)
    most = Math.max(most, ...whole.map(Math.abs))
    console.log(`take ${take}: ${system.length} beeps, ${whole.length} heard by both; the voice is late by (ms) ${late.join(' ')}`)
  }
} finally {
  beeps.kill()
  await application.stop()
  await sound.stop()
  clock.close()
  await screen.close()
}
console.log(`At most ${most} ms; ${MOST_MS} are allowed`)
process.exitCode = most > MOST_MS ? 1 : 0
