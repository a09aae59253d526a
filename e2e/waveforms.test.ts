// What the timeline's waveforms show, compared with where the sounds are loud.

import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeUserDataDir, TestApplication } from './support/application'
import { writeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'

/**
 * Set once by beforeAll and shared by all that follows: the page shows the project, the
 * application runs on the screen, and the data folder holds the sounds that the waveforms are
 * drawn from.
 */
let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page

/** Loud in the given seconds, silent else. */
const tones = (lengthSec: number, ...loud: [from: number, to: number][]) =>
  ['-f', 'lavfi', '-i', `aevalsrc='0.8*sin(2*PI*500*t)*(${loud.map(([from, to]) => `between(t,${from},${to})`).join('+')})':s=48000:d=${lengthSec}`]

// Sounds and project are written before the application starts. The expected seconds below follow
// from the tones, the late starts and the two clips: from 8 s on the film runs at double speed, so
// source second s stands at 8 + (s - 8) / 2 on the timeline.
beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
  const projects = join(userDataDir, 'recordings', 'Projects')
  mkdirSync(projects, { recursive: true })
  const [video, microphone, added] = ['film.mp4', 'film.mic.wav', 'added.mp3'].map((name) => join(userDataDir, 'recordings', name)) as [string, string, string]
  const write = (...args: string[]) => execFileSync('ffmpeg', ['-v', 'error', ...args])
  // The film's own sound begins a second late, the microphone's file half a second.
  write('-f', 'lavfi', '-i', 'testsrc=s=96x64:r=10:d=20', '-itsoffset', '1', ...tones(19, [1, 2], [9, 11]), '-pix_fmt', 'yuv420p', video)
  // With its delay of half a second this is loud at 4-5 and 15-17 of the film. The second stretch
  // lies in the fast clip and so stands at 11.5-12.5.
  write(...tones(19, [3.5, 4.5], [14.5, 16.5]), microphone)
  writeFileSync(`${microphone}.json`, JSON.stringify({ startDelayMs: 500 }))
  // In the region that starts at 5 s the first tone stands at 6-7. The second would come at 9-10,
  // behind the region's end at 8 s.
  write(...tones(6, [1, 2], [4, 5]), added)
  const clip = { showSourceAudio: true }
  const project = join(projects, 'Sounds.tavrix')
  writeProject(project, video, {
    clipRegions: [
      { ...clip, id: 'clip-1', startMs: 0, endMs: 8000, speed: 1, sourceStartMs: 0 },
      { ...clip, id: 'clip-2', startMs: 8000, endMs: 14_000, speed: 2, sourceStartMs: 8000 },
    ],
    audioRegions: [
      { id: 'audio-1', startMs: 5000, endMs: 8000, audioPath: added, volume: 0.5, normalize: false, trackIndex: 0 },
      // A narration is heard to its end, also behind the film's.
      { id: 'audio-2', startMs: 10_500, endMs: 16_500, audioPath: added, volume: 1, normalize: false, trackIndex: 1, isNarration: true },
    ],
  })
  application = await TestApplication.start({ screen, userDataDir })
  page = await application.openProject(project)
})
// Each step allows for a beforeAll that failed halfway. The folder goes last, once the application
// that uses it has stopped.
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/** Where a row's waveforms stand higher than a share of the block: "2-3", in seconds of the timeline and to the half of one. */
const loudIn = (row: string, share = 0.5) => page.evaluate(({ row, share }) => {
  const lane = document.querySelector('[data-lane]')!.getBoundingClientRect()
  const { style } = document.querySelector<HTMLElement>('[data-canvas]')!
  // The canvas element carries the visible stretch of the timeline in milliseconds, as two style
  // properties.
  const [from, to] = ['--from', '--to'].map((name) => Number(style.getPropertyValue(name)) / 1000) as [number, number]
  const loud: string[] = []
  for (const canvas of document.querySelectorAll<HTMLCanvasElement>(`[data-row="${row}"] canvas`)) {
    const { left, width } = canvas.getBoundingClientRect()
    const line = canvas.getContext('2d')!.getImageData(0, Math.floor((canvas.height / 2) * (1 - share)), canvas.width, 1).data
    // Goes from the canvas's own pixels to those of the page, then to a share of the lane, then to
    // time. In a lane that shows 0 to 20 s over 1000 pixels, 148 pixels from its left are 2.96 s,
    // which becomes 3.
    const secondAt = (column: number) => Math.round((from + ((left + (column / canvas.width) * width - lane.left) / lane.width) * (to - from)) * 2) / 2
    let start: number | null = null
    // Goes one column past the last, which counts as silent, so that a stretch reaching the right
    // edge is closed too.
    for (let column = 0; column <= canvas.width; column += 1) {
      const isLoud = column < canvas.width && line[column * 4 + 3]! > 0
      if (isLoud) start ??= column
      else if (start !== null) {
        loud.push(`${secondAt(start)}-${secondAt(column)}`)
        start = null
      }
    }
  }
  return loud.join(' ')
}, { row, share })

/**
 * Waveforms are drawn some time after the page opens, so this asks until they fit. If they never
 * do, the error says what was read last and keeps the first error as its cause.
 */
const waitForSounds = (row: string, expected: string, share?: number) =>
  waitFor(`loud at ${expected} on ${row}`, async () => (await loudIn(row, share)) === expected)
    .catch(async (error) => { throw new Error(`${row} is loud at ${await loudIn(row, share)} instead of ${expected}`, { cause: error }) })

test('sounds stand where they are heard, through cuts, speeds, late starts and volumes', async () => {
  await waitForSounds('row-source-audio-system', '2-3 9-10')
  await waitForSounds('row-source-audio-mic', '4-5 11.5-12.5')
  // The tone's peak of 0.8 at half volume is 0.4: above a share of 0.3, below one of 0.5.
  await waitForSounds('row-audio-0', '6-7', 0.3)
  // Asked once and without waiting, as the line before has shown that the row is drawn.
  expect(await loudIn('row-audio-0', 0.5)).toBe('')
  // Also behind the end of a film that has become shorter than what is in view.
  await application.click(page, '[data-region=clip-1]')
  // Without the first 8 seconds the narration's tone moves from 11.5-12.5 to 3.5-4.5.
  await screen.press('Delete')
  await waitForSounds('row-audio-1', '3.5-4.5')
})
