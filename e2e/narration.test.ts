// A recording of a running clock, narrated by an agent: the film shows each step while the voice speaks of it.

import { execFile } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startCompanionService, type CompanionService } from '../testing/companion-service/service'
import { speak } from '../testing/companion-service/voice'
import { readFrameNumber } from '../testing/frame-number'
import { makeNumberedVideo } from '../testing/numbered-video'
import { freePort } from '../testing/free-port'
import { Agent } from './support/agent'
import { makeUserDataDir, TestApplication } from './support/application'
import { picturesOf } from './support/film'
import { plainLook, writeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'

const run = promisify(execFile)
/**
 * Used for the clock video as well as for reading the film, so a frame number divided by it is a
 * second of the recording.
 */
const FPS = 30
const RATE = 8000
const STARTED_AT = 1_700_000_000_000

let folder: string
let screen: TestScreen
let service: CompanionService
let application: TestApplication
let agent: Agent

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrix-narration-'))
  mkdirSync(join(folder, 'downloads'))
  // The test folder is later given as XDG_CONFIG_HOME, where this file is looked up. It leads the
  // export into a download folder that holds nothing else.
  writeFileSync(join(folder, 'user-dirs.dirs'), `XDG_DOWNLOAD_DIR="${join(folder, 'downloads')}"\n`)
  ;[screen, service] = await Promise.all([TestScreen.open({ width: 1440, height: 900 }), startCompanionService()])
})
afterAll(async () => {
  await agent?.close()
  await application?.stop()
  await service?.close()
  await screen?.close()
  for (const each of [folder, application?.userDataDir]) if (each) await rm(each, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/** When each step was taken, when the script's mark says so, and what is said of it. The film has to wait and to hurry. */
const steps = [
  { atSec: 3, mark: '0:03.8', line: 'Here are all of the orders of today, in the order in which they came in.' },
  { atSec: 6, mark: '0:06.4', line: 'The oldest one is at the top.' },
  { atSec: 10, mark: '0:11', line: 'It opens at once.' },
  { atSec: 12.5, mark: '0:13', line: 'And that is all.' },
]
const script = `[@0:00] Welcome to the shop.\n${steps.map(({ mark, line }) => `[@${mark}] ${line}`).join('\n')}`

/** The moments of the recording that a film shows, frame by frame, in seconds. */
async function shownMoments(film: string): Promise<number[]> {
  const [width, height] = [160, 90]
  // The fps filter makes the distance between pictures even, so the index of a picture divided by
  // FPS is its time in the film.
  const pictures = await picturesOf(film, { width, height }, ['-vf', `fps=${FPS},scale=${width}:${height}`])
  return pictures.map((picture) => readFrameNumber(picture, width, height) / FPS)
}

/** When something is heard after a silence, in seconds. */
async function soundStarts(file: string): Promise<number[]> {
  // One channel of 32-bit numbers at 8000 a second makes 32000 bytes a second. The usual limit of
  // 1 MiB would be full after some 33 seconds; 1 << 26 is enough for about 35 minutes.
  const { stdout } = await run('ffmpeg', ['-v', 'error', '-i', file, '-ac', '1', '-ar', String(RATE), '-f', 'f32le', '-'], { encoding: 'buffer', maxBuffer: 1 << 26 })
  // A Float32Array has to begin at a multiple of four bytes, while a Buffer may begin anywhere in
  // its memory. The slice copies the bytes to a start at 0.
  const samples = new Float32Array(stdout.buffer.slice(stdout.byteOffset, stdout.byteOffset + stdout.length))
  // A hundredth of a second, 80 samples, so an index divided by 100 is a time in seconds.
  const part = RATE / 100
  const isLoud = Array.from({ length: Math.floor(samples.length / part) }, (_, index) =>
    samples.subarray(index * part, (index + 1) * part).some((sample) => Math.abs(sample) > 0.05))
  // A start is a loud part with none among the ten before it, a tenth of a second. With loud parts
  // 50 to 80, 85 and 120, the starts are 0.5 and 1.2 seconds; 85 follows too closely.
  return isLoud.flatMap((loud, index) => (loud && !isLoud.slice(Math.max(0, index - 10), index).includes(true) ? [index / 100] : []))
}

/**
 * The tools answer with JSON as text. A refusal is such an answer too, with ok false, and can be
 * compared like the others.
 */
const ask = async (tool: string, input?: Record<string, unknown>) => JSON.parse(await agent.do(tool, input))

test('an agent has a recording narrated, and the film waits and hurries with the voice', async () => {
  const userDataDir = makeUserDataDir()
  const recording = join(userDataDir, 'recordings', `recording-${STARTED_AT}.mp4`)
  mkdirSync(join(userDataDir, 'recordings'), { recursive: true })
  copyFileSync(await makeNumberedVideo('clock-15s.mp4', { seconds: 15, fps: FPS, sound: false }), recording)
  writeProject(`${recording}.project.json`, recording, plainLook)
  writeFileSync(join(userDataDir, 'wrenlow-last-session.json'), JSON.stringify({
    events: steps.map(({ atSec }) => ({ t: atSec * 1000, type: 'click', label: 'Order' })), sessionId: 'steps', videoStartedAt: STARTED_AT + 400,
  }))

  const port = await freePort()
  application = await TestApplication.start({
    screen, userDataDir, environment: { WRENLOW_API_URL: service.url, TAVRIX_MCP_PORT: String(port), XDG_CONFIG_HOME: folder },
  })
  agent = await Agent.connect(port)
  const link = await TestApplication.launch({ screen, userDataDir, args: ['tavrix://tester-auth?sessionId=tester-session'] })
  await link.waitForExit()
  await application.answerQuestion('Sign in as Tom Quist')
  // The question is answered before the sign-in is complete, and the tools below need the service.
  await waitFor('the sign-in', () => application.debugLog().includes('tester signed in'))

  // The refusals are asked for in the order in which things are missing: first the recording, then
  // the script, then the audio.
  expect(await ask('get_narration_state')).toEqual({ ok: false, error: 'No recording is open in the editor. Stop a recording first.' })
  await application.openRecording(recording)
  await agent.do('click', { text: 'Scene' })
  expect(await ask('generate_audio')).toEqual({ ok: false, error: 'Empty script' })
  expect(await ask('set_script', { text: ' ' })).toEqual({ ok: false, error: 'Empty script' })
  expect(await ask('add_audio_to_video')).toEqual({ ok: false, error: 'Generate the audio first.' })
  const written = await ask('generate_script', { lang: 'hinglish' })
  expect(written).toEqual({ ok: true, script: expect.stringContaining('Order') })
  expect(await ask('get_narration_state')).toMatchObject({ script: written.script, lang: 'hinglish', audioPath: null, audioAddedToVideo: false })
  // The generated script is replaced by the one whose marks are known. The language chosen with
  // the generated one stays, as the state below shows.
  expect(await ask('set_script', { text: script })).toEqual({ ok: true, chars: script.length })

  const take = await ask('generate_audio')
  const spoken = speak(script).segments.map(({ spokenSec }) => spokenSec)
  expect(take).toEqual({ ok: true, audioPath: expect.stringContaining('narration-'), audioDurationSec: expect.closeTo(speak(script).wav.length / 32_000, 1) })
  const state = { ok: true, script, lang: 'hinglish', capturedSteps: 4, videoDurationSec: 15, audioPath: take.audioPath, audioDurationSec: take.audioDurationSec }
  // Nobody has called add_audio_to_video since: generating puts the audio into the video by
  // itself. Taking that back changes just this flag, and the script and the audio file stay.
  expect(await ask('get_narration_state')).toEqual({ ...state, audioAddedToVideo: true })
  // One step to take back, and to do again.
  await agent.do('press_key', { key: 'z', modifiers: ['control'] })
  expect(await ask('get_narration_state')).toEqual({ ...state, audioAddedToVideo: false })
  await agent.do('press_key', { key: 'z', modifiers: ['control', 'shift'] })
  expect(await ask('get_narration_state')).toEqual({ ...state, audioAddedToVideo: true })

  await agent.do('click', { text: 'Export' })
  await agent.do('click', { text: 'Export Video' })
  await agent.do('wait_for_text', { value: 'Exported successfully', timeoutMs: 90_000 })
  const film = join(folder, 'downloads', readdirSync(join(folder, 'downloads'))[0])
  const shown = await shownMoments(film)
  const heard = await soundStarts(film)
  // Within 0.05 seconds each, and equally many: a line that is missing or broken up by a silence
  // fails too.
  expect(heard).toEqual(spoken.map((second) => expect.closeTo(second, 1)))
  // From the time in the film to the time in the recording: a line heard at 4.2 seconds is looked
  // up in picture 126, whose number tells the recorded second.
  const seen = heard.map((second) => shown[Math.round(second * FPS)])
  // The step is compared, not its mark. The marks are at least 0.4 seconds off, so a film that
  // followed them would miss the limit of 0.2.
  for (const [index, { atSec }] of steps.entries()) expect(Math.abs(seen[index + 1] - atSec), `the film at "${steps[index].line}"`).toBeLessThan(0.2)
  // The recorded time may stand still or leap ahead, but it must not run back.
  expect(shown).toEqual(shown.toSorted((one, other) => one - other))
})
