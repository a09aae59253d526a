/*
 * Tests narration from the script to the sound file: through a companion service started for the
 * test, through the page channel that keeps a take, and through a local program; at the end, how
 * the length of a WAV is reckoned. The sign-in is replaced by two variables that tests set to
 * choose who is asking. Tests build on each other: a later one lists the narrations folder that
 * earlier takes have made, and the tts folder must not exist until the refusal without it has been
 * seen.
 */
import { userDataDir } from '../../testing/own-user-data'
import { EventEmitter } from 'node:events'
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { appApiOperations } from '../../bridge/operations'
import type { DesktopWindow, PageChannels } from '../../desktop/desktop'
import { startCompanionService, type CompanionService } from '../../testing/companion-service/service'
import { getDebugLogPath } from '../debug-log'
import { wavDuration } from './wav-duration'

let reporter: { sessionId: string } | null = { sessionId: 'tester-session' }
let isSignedIn = false
// Vitest lifts this call above the imports, so the variables may be read only inside the
// functions, which run later and see whatever a test has set by then.
vi.mock('../service/sign-in', () => ({
  askAsReporter: async (ask: (session: unknown) => unknown) => reporter && ask(reporter), isOwnerOutOfReach: async () => isSignedIn,
}))

let service: CompanionService
let generate: typeof import('./generate-narration').generateNarration
const tell = vi.fn()

const applicationDir = join(userDataDir, 'application')

beforeAll(async () => {
  service = await startCompanionService()
  vi.stubEnv('WRENLOW_API_URL', service.url)
  vi.stubEnv('APP_ROOT', applicationDir)
  // Loaded only now, so that the modules behind it find the stubbed environment even if they read
  // it while loading.
  generate = (await import('./generate-narration')).generateNarration
})
afterAll(() => service.close())

test('the service speaks a script as it stands, and its places in the sound come along', async () => {
  const script = '[@0:02] First this.\n[@0:07.5] Then that.'
  const answer = await generate(script, { lang: 'en', speaker: 'ritu', pace: 1.2 }, tell)
  expect(answer).toEqual({
    ok: true, path: expect.stringMatching(/narrations\/narration-\d+\.wav$/), durationSec: expect.closeTo(1.55, 2),
    segments: [{ atSec: 2, spokenSec: 0 }, { atSec: 7.5, spokenSec: expect.any(Number) }],
  })
  // The service gets the timing marks along with the text, unlike a local program, and `speaker`
  // arrives as `voice`.
  expect(service.to('POST /api/v1/tavrix/narrate')[0]).toMatchObject({
    headers: { authorization: 'Bearer tester-session' }, body: { text: script, lang: 'en', voice: 'ritu', pace: 1.2 },
  })
  expect(tell.mock.calls).toEqual([['Generating…']])
  expect(readFileSync(getDebugLogPath(), 'utf8').match(/narration: spoken at 2→0 7\.5→/g)).toHaveLength(1)
})

test('a take whose page has closed meanwhile is kept with its recording', async () => {
  const recording = join(userDataDir, 'recordings', 'recording-1.mp4')
  mkdirSync(join(userDataDir, 'recordings'), { recursive: true })
  const handlers = new Map<string, (page: DesktopWindow, ...args: unknown[]) => unknown>()
  ;(await import('../bridge')).useChannels({ answer: (channel, handler) => { handlers.set(channel, handler); return () => {} } } as PageChannels)
  ;(await import('./narration-ipc')).registerNarrationIpc()
  const { loadRecordingNotes } = await import('../library/recording-notes')
  const generateFor = async (closes: boolean) => {
    const events = new EventEmitter()
    const page = { isGone: () => false, send() {}, on: (name: string, listener: () => void) => { events.on(name, listener); return () => events.off(name, listener) } }
    const options = { lang: 'en', voice: 'ritu', recordingPath: recording }
    const answer = handlers.get(appApiOperations.generateNarration.channel)!(page as unknown as DesktopWindow, '[@0:02] Hello.', options)
    // Comes after the call and before its answer, so the page goes while the script is being
    // spoken.
    if (closes) events.emit('closed')
    return await answer as { path: string }
  }
  await generateFor(false)
  expect(await loadRecordingNotes(recording)).toEqual({ success: true, notes: {} })
  const { path } = await generateFor(true)
  expect(await loadRecordingNotes(recording)).toEqual({ success: true, notes: {
    newTake: { audioPath: path, takeVoice: 'ritu', timing: { durationSec: expect.any(Number), segments: [{ atSec: 2, spokenSec: 0 }] } },
  } })
  // It must not come back over a later one.
  await generateFor(false)
  // Accepts a missing note as well as a null one, since `keepTake` clears by saving null.
  expect((await loadRecordingNotes(recording)).notes?.newTake ?? null).toBeNull()
})

test('what cannot be spoken leaves no file behind', async () => {
  const before = readdirSync(join(userDataDir, 'narrations'))
  tell.mockClear()
  expect(await generate(' \n', {}, tell)).toEqual({ ok: false, error: 'Empty script' })
  reporter = null
  expect(await generate('Hello', {}, tell)).toEqual({ ok: false, error: 'Connect Wrenlow to generate narration.' })
  // A sign-in cannot help who is signed in and has no connection.
  isSignedIn = true
  expect(await generate('Hello', {}, tell)).toEqual({ ok: false, error: 'Wrenlow cannot be reached. Check your connection, then try again.' })
  // Checked before the next request, which has a session again and does report progress.
  expect(tell).not.toHaveBeenCalled()
  reporter = { sessionId: 'nobody' }
  expect(await generate('Hello', {}, tell)).toEqual({ ok: false, error: 'Sign in to have scripts spoken.' })
  // The application's folder has no tts yet; the next test makes it.
  expect(await generate('Hello', { engine: 'local' }, tell)).toEqual({ ok: false, error: 'narrate.py not found — run the tts/ setup first' })
  expect(readdirSync(join(userDataDir, 'narrations'))).toEqual(before)
})

test('a local program gets the bare text, whatever it and the settings hold, and says how far it is', async () => {
  const voicesDir = join(applicationDir, 'tts')
  mkdirSync(join(voicesDir, '.venv', 'bin'), { recursive: true })
  // Node runs under the name of the Python that `speakLocally` looks for first, and narrate.py is
  // a script for Node.
  symlinkSync(process.execPath, join(voicesDir, '.venv', 'bin', 'python'))
  copyFileSync(resolve('testing/stand-in-narrator.mjs'), join(voicesDir, 'narrate.py'))
  tell.mockClear()
  const stray = join(userDataDir, 'stray')
  // The voice is a shell command that would create `stray` if a shell read it. Of the three marks
  // two go with their blanks; 99 is no second, so the last one stays.
  const answer = await generate('[@0:05] One [@12:30.5]  two [@1:99] three', { engine: 'local', voice: `$(touch ${stray})` }, tell)
  if (!answer.ok) throw new Error(answer.error)
  expect(JSON.parse(readFileSync(answer.path, 'utf8'))).toEqual({
    text: 'One two [@1:99] three', agreed: '1',
    given: {
      '--engine': 'local', '--lang': 'hi', '--voice': `$(touch ${stray})`, '--speaker': `$(touch ${stray})`, '--pace': '1',
      '--text-file': answer.path.replace('narration-', 'script-').replace('.wav', '.txt'), '--out': answer.path,
    },
  })
  expect(existsSync(stray)).toBe(false)
  expect(tell.mock.calls.flat()).toEqual(['Starting…', 'Loading model…', 'Synthesizing 1/2', 'Synthesizing 2/2'])
  expect(await generate('fail', { engine: 'local' }, tell)).toEqual({ ok: false, error: 'x'.repeat(600) })
})

/**
 * `size` is what the header claims and `body` what follows, so the two can disagree; a number as
 * `body` makes that many zero bytes.
 */
const chunk = (id: string, size: number, body: number[] | number) => {
  const head = Buffer.alloc(8)
  head.write(id)
  head.writeUInt32LE(size, 4)
  return Buffer.concat([head, typeof body === 'number' ? Buffer.alloc(body) : Buffer.from(body)])
}
const format = chunk('fmt ', 16, [1, 0, 1, 0, 0x40, 0x1f, 0, 0, 100, 0, 0, 0, 2, 0, 16, 0])

// The expected lengths count 100 bytes as a second. A claimed size of 0 or beyond the end gives
// way to the 200 bytes present: 2 s. A chunk of odd size is padded, so LIST claims 3 bytes and
// takes 4; without that step the data chunk would be missed. Files that lack a part give 0 rather
// than an error.
test.each([
  ['as its header says', [format, chunk('data', 150, 200)], 1.5],
  ['written while it was spoken', [format, chunk('data', 0, 200)], 2],
  ['longer in its header than in the file', [format, chunk('data', 0xffffffff, 200)], 2],
  ['after an odd chunk', [format, chunk('LIST', 3, 4), chunk('data', 100, 100)], 1],
  ['without a format', [chunk('data', 100, 100)], 0],
  ['without sound', [format], 0],
  ['cut off', [format.subarray(0, 12)], 0],
])('a WAV %s', (_, chunks, seconds) => {
  expect(wavDuration(Buffer.concat([Buffer.from('RIFF....WAVE'), ...chunks]))).toBe(seconds)
})
