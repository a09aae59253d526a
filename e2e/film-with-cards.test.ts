// A red intro, a blue recording and a green outro, exported by the application and played by the page engine.

import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { chromium, type Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { toHighDefinition } from '../testing/numbered-video'
import { TestApplication } from './support/application'
import { pictureAfterJump } from './support/film'
import { plainLook, writeProject } from './support/project-file'
import { TestScreen } from './support/screen'

const run = promisify(execFile)

let screen: TestScreen
let folder: string
let player: Browser

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  folder = mkdtempSync(join(tmpdir(), 'tavrix-cards-test-'))
  // The application gets this folder as its TMPDIR, so that the end of the test can list what an
  // export left behind there.
  mkdirSync(join(folder, 'temp'))
  player = await chromium.launch({ executablePath: process.env.TAVRIX_CHROMIUM ?? '/usr/bin/chromium' })
  // A second and a half of plain blue with a tone. The tone is there so that the film has a sound
  // stream to check as well.
  await run('ffmpeg', [
    '-v', 'error', '-f', 'lavfi', '-i', 'color=blue:size=320x180:rate=30:duration=1.5', '-f', 'lavfi', '-i', 'sine=d=1.5',
    '-vf', toHighDefinition,
    '-c:v', 'libx264', '-c:a', 'libmp3lame', join(folder, 'recording.mp4'),
  ])
})
afterAll(async () => {
  // The question marks matter when the setup failed half way: what was never started is passed
  // over, and the rest is still closed.
  await player?.close()
  await screen?.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * The text is a single dot in the colour of the card itself, and glow and vignette are 0, so that
 * a point of the card has the plain colour given here.
 */
const cardOf = (color: string) => ({
  enabled: true, durationMs: 1000, text: { brandName: '.', color }, background: { type: 'solid', color1: color, glow: 0, vignette: 0 }, audio: { mode: 'builtin', trackId: 'pop' },
})

/** What the page engine shows after a jump to each of these seconds. */
async function coloursAt(film: string, seconds: number[]): Promise<string[]> {
  const page = await player.newPage()
  await page.goto(pathToFileURL(film).href)
  const found: string[] = []
  for (const second of seconds) {
    const { data, width, height } = await pictureAfterJump(page, second)
    // Beside the player's own controls and the card's text.
    const at = (Math.floor(height / 4) * width + Math.floor(width / 4)) * 4
    // Encoding shifts colours a little, hence limits instead of equality. A pixel of 250, 4, 2 has
    // one channel above 225 and the others below 15, and becomes 'red'.
    const strongest = [0, 1, 2].filter((channel) => data[at + channel]! > 225)
    const isPure = [0, 1, 2].every((channel) => strongest.includes(channel) || data[at + channel]! < 15)
    // A mixture, such as 120, 10, 130, is returned as its numbers, so that a failed comparison
    // shows what was really there. Black gives an empty string, as no channel is strong.
    found.push(isPure ? strongest.map((channel) => ['red', 'green', 'blue'][channel]).join() : [...data.subarray(at, at + 3)].join())
  }
  await page.close()
  return found
}

// Both roads write the same project file again and share the temp folder, but each has an output
// of its own.
test.each(['webcodecs', 'devido'])('the cards of a project are in its film, encoded by way of %s', async (road) => {
  const output = join(folder, `${road}.mp4`)
  const project = join(folder, 'cards.tavrix')
  const introOutro = { intro: cardOf('#ff0000'), outro: cardOf('#00ff00') }
  writeProject(project, join(folder, 'recording.mp4'), { ...plainLook, zoomRegions: [], introOutro })
  const application = await TestApplication.launch({
    screen,
    environment: {
      TMPDIR: join(folder, 'temp'), TAVRIX_SMOKE_EXPORT: '1', TAVRIX_SMOKE_EXPORT_PROJECT: project, TAVRIX_SMOKE_EXPORT_OUTPUT: output,
      TAVRIX_SMOKE_EXPORT_BACKEND: road, TAVRIX_SMOKE_EXPORT_QUALITY: 'source', TAVRIX_SMOKE_EXPORT_FPS: '30',
    },
  })
  try {
    expect(await application.waitForExit()).toBe(0)
  } finally {
    // Also when the exit code is wrong or never comes, or the application would stay on the screen
    // for the next road.
    await application.stop()
  }
  const { stdout } = await run('ffprobe', ['-v', 'error', '-show_entries', 'stream=codec_name,nb_frames,r_frame_rate', '-of', 'csv=p=0', output])
  // One second of intro, 1.5 of recording and one of outro are 3.5 seconds, at 30 pictures a
  // second 105. ffprobe prints the fields in its own order, the rate before the count, whatever
  // order was asked for. The joins are therefore at 1.0 and 2.5 seconds.
  expect(stdout).toMatch(/^h264,30\/1,105\naac,/)
  // Forth and back over both joins.
  expect(await coloursAt(output, [0.5, 1.1, 0.9, 2.4, 2.6, 1.5, 3.4, 0.1])).toEqual(['red', 'blue', 'red', 'blue', 'green', 'blue', 'green', 'red'])
  // Both roads have to clear away their own working files, as the second one looks into the same
  // folder as the first.
  expect(readdirSync(join(folder, 'temp')).filter((name) => name.startsWith('tavrix-'))).toEqual([])
})
