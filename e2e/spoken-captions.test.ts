// A speaker who pauses gets captions that stand where the words are said, also in a film whose pauses are cut out. A model of the
// test's own says the sentences, and tones stand for the voice.

import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { speakingModel } from '../testing/speaking-model'
import { makeUserDataDir, TestApplication } from './support/application'
import { picturesOfExport } from './support/film'
import { plainLook, writeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'

const run = promisify(execFile)
const size = { width: 640, height: 360 }

/** Each with the seconds from which to which it is said, after pauses from half a second to three. */
const sentences = [
  { text: 'Open the list.', from: 0.4, to: 1.6 },
  { text: 'Then press the search field.', from: 2.2, to: 3.8 },
  { text: 'Type the name.', from: 5.3, to: 6.3 },
  { text: 'Here they all are.', from: 9.3, to: 10.5 },
]
/** Nobody speaks in what is cut out. */
const cut = { from: 6.5, to: 9.1 }

let screen: TestScreen
let userDataDir: string
let application: TestApplication

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

const canListen = process.arch === 'x64' && /\bavx2\b/.test(readFileSync('/proc/cpuinfo', 'utf8'))

test.skipIf(!canListen)('each sentence stands there when its first word is said, and a pause that is cut out takes no word along', async () => {
  const recordings = join(userDataDir, 'recordings')
  mkdirSync(recordings)
  const [video, model] = [join(recordings, 'take.mp4'), join(userDataDir, 'model.bin')]
  const project = `${video}.project.json`
  const voice = sentences.map(({ from, to }) => `between(t,${from},${to})`).join('+')
  await run('ffmpeg', [
    '-v', 'error', '-f', 'lavfi', '-i', `color=black:s=${size.width}x${size.height}:r=30:d=11`,
    '-f', 'lavfi', '-i', `aevalsrc='0.3*sin(2*PI*300*t)*(${voice})+0.01*(random(0)-0.5)':d=11:s=48000`, '-pix_fmt', 'yuv420p', video,
  ])
  // A real model is off by tenths of a second as well.
  writeFileSync(model, speakingModel(sentences.flatMap(({ text, from, to }) => [from, ...text.split(' ').map((word) => ` ${word}`), to - 0.2])))
  writeFileSync(join(userDataDir, 'app-settings.json'), JSON.stringify({ 'tavrix.editor.preferences': { whisperModelPath: model } }))
  writeProject(project, video, {
    ...plainLook, wallpaper: '#000000',
    clipRegions: [
      { id: 'clip-1', startMs: 0, endMs: 1000 * cut.from, sourceStartMs: 0 },
      { id: 'clip-2', startMs: 1000 * cut.from, endMs: 1000 * (11 - cut.to + cut.from), sourceStartMs: 1000 * cut.to },
    ],
    autoCaptionSettings: { fontSize: 40, maxWidth: 95, animationStyle: 'none', backgroundOpacity: 1, textColor: '#FFFFFF', inactiveTextColor: '#FF00FF' },
  })
  application = await TestApplication.start({ screen, userDataDir })
  const page = await application.openRecording(video)
  await application.click(page, '[data-testid=rail-section-captions]')
  await application.click(page, 'button:text-is("Generate Captions")')
  await waitFor('the captions in the file', () => readFileSync(project, 'utf8').includes('"are."'))

  const captions = captionsIn(await picturesOfExport(screen, project, size))
  const playedSec = (second: number) => (second > cut.to ? second - cut.to + cut.from : second)
  expect(captions).toEqual(sentences.map(({ text, from }) => ({ words: text.split(' ').length, atSec: expect.toSatisfy((atSec: number) => Math.abs(atSec - playedSec(from)) < 0.15) })))
})

/** What a viewer reads: when each caption appears, and how many of its words light up. */
function captionsIn(frames: readonly Uint8Array[]): { atSec: number; words: number }[] {
  const captions: { atSec: number; words: number }[] = []
  let unsaidBefore = 0
  frames.forEach((pixels, frame) => {
    let unsaid = 0
    for (let at = 0; at < pixels.length; at += 4) if (pixels[at]! > 120 && pixels[at + 1]! < 90 && pixels[at + 2]! > 120) unsaid++
    if (unsaid > unsaidBefore + 50) captions.push({ atSec: frame / 30, words: 1 })
    else if (unsaid < unsaidBefore - 50) captions.at(-1)!.words++
    unsaidBefore = unsaid
  })
  return captions
}
