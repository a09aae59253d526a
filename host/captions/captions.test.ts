import { userDataDir } from '../../testing/own-user-data'
import { execFileSync, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, dirname, join, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CaptionsResult } from '../../bridge/caption-records'
import { appApiOperations as operations } from '../../bridge/operations'
import type { DesktopWindow, PageChannels } from '../../desktop/desktop'
import { eventually } from '../../testing/eventually'
import { writeShortVideo } from '../../testing/short-video'
import { mountDiskToPullOut } from '../../testing/small-disk'
import { speakingModel } from '../../testing/speaking-model'
import { useChannels } from '../bridge'
import { currentRecording } from '../library/current-recording'
import { loadRecordingNotes } from '../library/recording-notes'
import { generateCaptionCues } from './auto-captions'
import { registerCaptionsIpc } from './captions-ipc'
import { joinTalks } from './join-talks'
import { parseSrtCues, parseWhisperJson, parseWhisperTokens } from './whisper-cues'
import { downloadSmallModel, WHISPER_SMALL_MODEL_PATH } from './whisper-model'
import { findWhisperRuntime, pickedProgram } from './whisper-runtime'

/**
 * Files stay in this folder from one test to the next, so the tests use different names for their
 * recordings.
 */
const at = (name: string) => join(userDataDir, name)
const standIn = resolve(import.meta.dirname, '../../testing/stand-in-whisper.mjs')
const model = at('model.bin')
const temporary = at('tmp')

beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // Module state that outlives a test: the webcam session set in one would otherwise offer its
  // sound to the next.
  Object.assign(currentRecording, { videoPath: null, session: null, projectPath: null })
  await mkdir(temporary, { recursive: true })
  // Sends temporary folders to a place of the tests' own, where they can look at what is there and
  // what is left.
  vi.stubEnv('TMPDIR', temporary)
  await writeFile(model, 'a model')
  await pickedProgram.merge({ path: standIn })
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

/** Tones at these seconds, 0.2 s each. */
const tones = (...starts: number[]) => {
  // tones(0.2, 0.6) gives between(t,0.2,0.4)+between(t,0.6,0.8), which is 1 during a tone and 0
  // elsewhere, so the sine is silent in between.
  const expression = starts.map((start) => `between(t,${start},${start + 0.2})`).join('+')
  // The sound lasts two seconds, so a tone that starts later is never heard.
  return ['-f', 'lavfi', '-i', `aevalsrc='0.5*sin(2*PI*600*t)*(${expression})':d=2:s=48000`]
}
const writeSound = (path: string, ...starts: number[]) => void execFileSync('ffmpeg', ['-v', 'error', '-y', ...tones(...starts), path])

/**
 * The request is spread last, so a test can replace the model or the program. Without a signal of
 * its own, a call is not canceled.
 */
const caption = (videoPath: string, request = {}, signal = new AbortController().signal) =>
  generateCaptionCues({ videoPath, whisperExecutablePath: standIn, whisperModelPath: model, ...request }, { signal, onProgress: () => {} })

/**
 * Cues from an older speech program have no words and add nothing here.
 */
const wordsOf = ({ cues }: Awaited<ReturnType<typeof caption>>) => cues.flatMap(({ words = [] }) => words)

test('the voice is looked for where it was recorded, and its words stand in the time of the recording', async () => {
  const video = at('take.mp4')
  const webcam = at('camera.mp4')
  await writeShortVideo(video, 2, [...tones(1), '-c:a', 'aac'])
  await writeShortVideo(webcam, 2, [...tones(0.4, 0.8), '-c:a', 'aac'])
  // These tones start at 100, 500, 900 and 1400 ms. The delay of 300 ms in the file beside it
  // moves them to 400, 800, 1200 and 1700 in the recording.
  writeSound(at('take.mic.wav'), 0.1, 0.5, 0.9, 1.4)
  await writeFile(at('take.mic.wav.json'), JSON.stringify({ startDelayMs: 300 }))

  const spoken = await caption(video)
  expect(spoken.sourceLabel).toBe('microphone recording')
  expect(spoken.cues.map(({ text }) => text)).toEqual(['one two three', 'four'])
  wordsOf(spoken).forEach(({ startMs, endMs }, index) => {
    // Sound is cut into frames and samples on its way, so a start may be off by less than 20 ms.
    expect(Math.abs(startMs - [400, 800, 1200, 1700][index])).toBeLessThan(20)
    expect(Math.abs(endMs - startMs - 200)).toBeLessThan(30)
  })

  // A microphone that nobody spoke into, and a recording without one.
  writeSound(at('take.mic.wav'), 9)
  // The tone at 9 s lies past the end of the file, so the microphone is silent and the video's own
  // sound is next.
  expect(await caption(video)).toMatchObject({ sourceLabel: 'system sound', cues: [{ text: 'one' }] })
  await rm(at('take.mic.wav'))
  // The same sound has no label now: without a microphone file it is simply the recording that was
  // listened to.
  expect(await caption(video)).toMatchObject({ sourceLabel: null, cues: [{ text: 'one' }] })

  // Written again without a sound track, so nothing is left to listen to.
  await writeShortVideo(video, 2)
  await expect(caption(video)).rejects.toThrow(/^No audio was found to transcribe/)
  // A recorded call: there is only what the system played.
  writeSound(at('take.system.wav'), 0.2)
  expect(await caption(video)).toMatchObject({ sourceLabel: 'system sound', cues: [{ text: 'one' }] })
  await rm(at('take.system.wav'))
  // The camera's tones at 400 and 800 ms move to -100 and 300. The first still sounds when the
  // recording begins, so it is kept and starts at 0; in tenths of a second that gives 0 and 3.
  currentRecording.session = { videoPath: video, webcamPath: webcam, timeOffsetMs: -500 }
  const filmed = await caption(video)
  expect(filmed.sourceLabel).toBe('linked webcam recording')
  // What was said before the recording began is not in it.
  expect(wordsOf(filmed).map(({ startMs }) => Math.round(startMs / 100))).toEqual([0, 3])
  // Nothing stays behind, neither after captions nor after the failure above.
  expect(readdirSync(temporary)).toEqual([])
})

test('a call has both voices: where two speak at once the microphone has the word, and the other goes on behind it', async () => {
  const video = at('call.mp4')
  await writeShortVideo(video, 2, [...tones(0.2, 0.6, 1.6), '-c:a', 'aac'])
  // The microphone's one tone falls between those of the system sound, so neither voice covers the
  // other.
  writeSound(at('call.mic.wav'), 1.2)
  const { cues, sourceLabel } = await caption(video)
  // The cues are sorted by time over both tracks and numbered anew. The words show the source:
  // "one" at 1.2 s is the microphone's first, "three" at 1.6 s the system's third.
  expect(cues.map(({ id, text, startMs }) => [id, text, Math.round(startMs / 100)])).toEqual([['caption-1', 'one two', 2], ['caption-2', 'one', 12], ['caption-3', 'three', 16]])
  expect(sourceLabel).toBe('microphone recording and the system sound')

  const said = { id: 'caption-1', startMs: 1000, endMs: 2000, text: 'Hello.' }
  // What a model writes for sounds that are no speech: remarks in brackets and signs for music.
  const noises = ['[Music]', ' (keyboard clicking) ♪'].map((text, index) => ({ id: 'caption-1', startMs: 3000 * (index + 1), endMs: 3000 * (index + 1) + 500, text }))
  // "Mostly at once." shares 1000 of its 1500 ms with "Hello." and is dropped. "Later." shares 100
  // of 2100 ms and stays.
  expect(joinTalks([said], [...noises, { ...said, text: 'Mostly at once.', endMs: 2500 }, { ...said, startMs: 1900, endMs: 4000, text: 'Later.' }]).map(({ text }) => text)).toEqual(['Hello.', 'Later.'])
})

test('captions go on when their window closes: who opens the recording meanwhile gets them, else they wait for it', async () => {
  // Takes the place of the real channels: handlers are kept by channel name, and the pages below
  // call them directly.
  const handlers = new Map<string, (page: DesktopWindow, ...args: unknown[]) => unknown>()
  useChannels({ answer: (channel, handler) => (handlers.set(channel, handler), () => {}) } as PageChannels)
  registerCaptionsIpc()
  const openPage = () => {
    const events = new EventEmitter()
    // Only what the handlers use of a window. It never counts as gone by itself, so closing is
    // told by the event alone.
    const page = { isGone: () => false, send() {}, on: (name: string, listener: () => void) => (events.on(name, listener), () => events.off(name, listener)) } as unknown as DesktopWindow
    const ask = async ({ channel }: { channel: string }, ...args: unknown[]) => await handlers.get(channel)!(page, ...args) as CaptionsResult | null
    return { ask, close: () => void events.emit('closed') }
  }
  await mkdir(at('recordings'), { recursive: true })
  const video = at('recordings/lecture.mp4')
  await writeShortVideo(video, 2, [...tones(0.2), '-c:a', 'aac'])
  const request = { videoPath: video, whisperExecutablePath: standIn, whisperModelPath: model }
  // Reads the notes from the disk each time, to see what is kept with the recording at that
  // moment.
  const notes = async () => (await loadRecordingNotes(video)).notes ?? {}

  // Opened again comes first: it has to leave no captions behind, whereas the second round leaves
  // them in the notes.
  for (const isOpenedAgain of [true, false]) {
    const first = openPage()
    const asked = first.ask(operations.generateAutoCaptions, request)
    // The job is registered as soon as the request is made, so the window closes before any speech
    // has been heard.
    first.close()
    // A new page, not the closed one, asks for the running job and gets the full result.
    if (isOpenedAgain) expect(await openPage().ask(operations.resumeAutoCaptions, video)).toMatchObject({ success: true, cues: [{ text: 'one' }] })
    await asked
    // A page that took the captions leaves none in the notes. With no page there, they must have
    // been stored by the time the request is answered.
    expect((await notes()).newCaptions).toEqual(isOpenedAgain ? undefined : expect.objectContaining({ success: true, cues: [expect.objectContaining({ text: 'one' })] }))
  }
  // A finished job is out of the map, so there is nothing to resume.
  expect(await openPage().ask(operations.resumeAutoCaptions, video)).toBeNull()

  // Another window's wish waits for its turn, and only its own is called off.
  await writeFile(model, 'slow')
  const [one, other] = [openPage(), openPage()]
  const slow = one.ask(operations.generateAutoCaptions, request)
  // This recording need not exist: its job is canceled before its turn comes.
  const waiting = other.ask(operations.generateAutoCaptions, { ...request, videoPath: at('other.mp4') })
  await other.ask(operations.cancelAutoCaptions)
  // Awaited while the slow job still holds the queue, which shows that a cancel is answered
  // without waiting for the turn.
  expect(await waiting).toMatchObject({ canceled: true })
  await one.ask(operations.cancelAutoCaptions)
  // The first job was not touched by the other window's cancel, and ends as canceled only after
  // its own.
  expect(await slow).toMatchObject({ canceled: true })
})

test('an older speech program gives sentences without words; a missing model and a cancel are told', async () => {
  const video = at('talk.mp4')
  await writeShortVideo(video, 2, [...tones(0.2, 0.6), '-c:a', 'aac'])
  await writeFile(at('old.bin'), 'no words')
  const { cues } = await caption(video, { whisperModelPath: at('old.bin') })
  // One cue holds both words as its text, and has no list of words.
  expect(cues).toEqual([{ id: 'caption-1', startMs: expect.any(Number), endMs: expect.any(Number), text: 'one two' }])
  await expect(caption(video, { whisperModelPath: at('gone.bin') })).rejects.toThrow(/model is not there any more/)
  const cancelling = new AbortController()
  await writeFile(at('slow.bin'), 'slow')
  // After 30 ms the work may be extracting or recognising. Either way the abort must come out as
  // the reason.
  setTimeout(() => cancelling.abort(), 30)
  await expect(caption(video, { whisperModelPath: at('slow.bin') }, cancelling.signal)).rejects.toThrow(/abort/i)
})

test('a disk that is full is no recording without sound', async () => {
  const [video, programs] = [at('long.mp4'), at('programs')]
  // Made while the real ffmpeg is still the one that is found; the replacement below could not
  // write it.
  await writeShortVideo(video, 2, [...tones(0.2), '-c:a', 'aac'])
  await mkdir(programs)
  // Complains of a full disk and yet exits with 0, so the failure can be known only from what it
  // writes.
  await writeFile(join(programs, 'ffmpeg'), '#!/bin/sh\necho "av_interleaved_write_frame(): No space left on device" >&2\n', { mode: 0o755 })
  // Put in front, the folder wins over the real ffmpeg. The hook after each test takes the change
  // back.
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  await expect(caption(video)).rejects.toThrow(/^The disk is full/)
})

test('a page has no program run but the one that the user has picked', async () => {
  // Blanks around the path do not make it another program than the picked one.
  expect(await findWhisperRuntime(` ${standIn} `)).toMatchObject({ program: standIn })
  // Both are real programs on the machine, so they are turned down for not being picked and not
  // for being absent.
  for (const named of [process.execPath, '/bin/sh']) {
    const found = await findWhisperRuntime(named).catch(() => null)
    // Either a refusal or another program will do. The named one may appear only with arguments of
    // its own, as an interpreter does when it runs a script.
    expect(found?.args.length === 0 && found.program).not.toBe(named)
  }
})

test('nobody else can listen to what is captioned', async () => {
  const video = at('private.mp4')
  await writeShortVideo(video, 2, [...tones(0.2), '-c:a', 'aac'])
  await writeFile(model, 'slow')
  const cancelling = new AbortController()
  // Starts as null, so the last check fails if no progress ever came and nothing was looked at.
  let openToOthers: string[] | null = null
  const listening = generateCaptionCues({ videoPath: video, whisperExecutablePath: standIn, whisperModelPath: model }, {
    signal: cancelling.signal,
    onProgress: () => {
      // Looks while the work is under way, as the folder is gone afterwards. The mask keeps the
      // rights of group and others: 0o700 leaves 0, 0o755 leaves 0o055 and would be listed.
      openToOthers = readdirSync(temporary).filter((name) => statSync(join(temporary, name)).mode & 0o077)
      cancelling.abort()
    },
  })
  await expect(listening).rejects.toThrow(/abort/i)
  expect(openToOthers).toEqual([])
})

/**
 * Without a second time the token has no length, and without any it has no offsets at all.
 */
const token = (text: string, from?: number, to = from) => ({ text, ...(from !== undefined && { offsets: { from, to } }) })

test('pieces of words become words, and the signs of the model do not', () => {
  // A leading blank begins a new word, so " Hel" and "lo" become one from 0 to 300. The full stop
  // joins "you" and moves its end to 500.
  expect(parseWhisperTokens([token('[_BEG_]', 0), token(' Hel', 0, 200), token('lo', 200, 300), token(' you', 400), token('.', 500), token('[_TT_50]', 500)])).toEqual([
    { text: 'Hello', startMs: 0, endMs: 300 },
    { text: 'you.', startMs: 400, endMs: 500, leadingSpace: true },
  ])
  // Where no blanks are written, words would never end, and no line could hold them.
  expect(parseWhisperTokens([token('今天', 0, 200), token('我们', 200, 400), token('。', 400, 500), token(' OK', 500, 600)])).toEqual([
    { text: '今天', startMs: 0, endMs: 200 },
    { text: '我们。', startMs: 200, endMs: 500 },
    { text: 'OK', startMs: 500, endMs: 600, leadingSpace: true },
  ])
  const segment = (text: string, from: number, to: number, tokens: unknown[]) => ({ text, offsets: { from, to }, tokens })
  // In order: a sentence without length, a good one whose token has no times, an entry that is
  // null, and one of blanks alone.
  const json = { transcription: [segment(' Hi', 5, 5, []), segment(' Hi there ', 0, 900, [token(' Hi')]), null, segment('  ', 0, 10, [])] }
  // Ids follow the place in the program's list, not in the result: the second entry is caption-2
  // although the first was dropped. With no token times there are no words.
  expect(parseWhisperJson(Buffer.from(JSON.stringify(json)))).toEqual([{ id: 'caption-2', startMs: 0, endMs: 900, text: 'Hi there' }])
  // Output that was cut off gives no cues instead of an error, which leaves room for the SRT file.
  expect(parseWhisperJson(Buffer.from('{'))).toEqual([])
  // Two tokens share a letter of three bytes. Where one is lost for good, the sentence says what was heard.
  const halves = (text: string, cut: number) => [text.slice(0, cut), text.slice(cut)]
  // Six bytes, three for each letter, with one character standing for each byte, so that a cut can
  // fall inside a letter.
  const bytes = Buffer.from('कल').toString('latin1')
  // Encoding the whole as latin1 puts the raw bytes back, which gives tokens that are not valid
  // UTF-8 by themselves.
  const written = (tokens: string[], heard = 'कल') =>
    parseWhisperJson(Buffer.from(JSON.stringify({ transcription: [segment(Buffer.from(heard).toString('latin1'), 0, 900, tokens.map((each, index) => token(each, index * 100, index * 100 + 100)))] }), 'latin1'))
  // The first token ends after two bytes of the first letter. Put together again, both make one
  // word that lasts from 0 to 200.
  expect(written(halves(bytes, 2))).toMatchObject([{ text: 'कल', words: [{ text: 'कल', startMs: 0, endMs: 200 }] }])
  // The third byte of the first letter never comes, so the words are given up and the sentence
  // keeps its own text.
  expect(written([bytes.slice(0, 2), ' ', bytes])).toEqual([{ id: 'caption-1', startMs: 0, endMs: 900, text: 'कल' }])
  // Windows line ends and blanks around lines are accepted, and 00:01:02,000 becomes 62,000 ms.
  // The block whose start is written 00:00:01.5 and the one without times give no cue.
  expect(parseSrtCues('1\r\n00:00:01,500 --> 00:01:02,000\r\n Two \r\n lines\r\n\r\n2\n00:00:01.5 --> 00:00:02,000\nno\n\nno times\n')).toEqual([
    { id: 'caption-1', startMs: 1500, endMs: 62_000, text: 'Two\nlines' },
  ])
})

const abilities = readFileSync('/proc/cpuinfo', 'utf8')

// Needs an x64 processor with AVX2 and is left out elsewhere. It runs the real program, so its
// options and files are held to what the parsers expect.
test.skipIf(!/\bavx2\b/.test(abilities) || process.arch !== 'x64')('the own speech program answers as whisper.cpp does', async () => {
  // The speaker pauses for a second, and clicks his mouse meanwhile.
  const speech = "aevalsrc='0.5*sin(2*PI*500*t)*(lt(t,0.6)+between(t,1.1,1.13)+between(t,1.6,2.2))':d=3.1:s=16000"
  execFileSync('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', speech, '-c:a', 'pcm_s16le', at('speech16.wav')])
  const eAcute = Buffer.from('é')
  // The numbers are seconds: the first sentence lasts from 0 to 0.6, the second from 1.6 to 2.2.
  // The two bytes of é come as separate tokens.
  await writeFile(at('speaking.bin'), speakingModel([0, ' Hel', 'lo', ' caf', eAcute.subarray(0, 1), eAcute.subarray(1), '.', 0.6, 1.6, ' Good', ' bye', 2.2]))
  const run = async (...args: string[]) => {
    // Runs the source through tsx in a process of its own, as exit code and error text are part of
    // what is checked.
    const program = spawn(process.execPath, ['--import', 'tsx', resolve(import.meta.dirname, '../../native/speech/main.ts'), ...args])
    let errors = ''
    program.stderr.on('data', (chunk) => (errors += chunk))
    // Close comes after the output streams have ended, so the error text is complete; exit could
    // come before that.
    const [code] = await once(program, 'close')
    return { code, errors }
  }
  const { code, errors } = await run('-m', at('speaking.bin'), '-f', at('speech16.wav'), '-osrt', '-of', at('said'), '-l', 'auto', '-t', '1', '-np', '-pp', '-ojf')
  expect({ code, errors }).toEqual({ code: 0, errors: expect.stringContaining('progress = 100%') })
  const cues = parseWhisperJson(readFileSync(at('said.json')))
  expect(cues.map(({ text, words }) => [text, words?.length])).toEqual([['Hello café.', 2], ['Good bye', 2]])
  // A precision of -2 allows a difference of less than 50 ms. The click at 1.1 s must not draw
  // either sentence into the pause.
  expect(cues.map(({ startMs, endMs }) => [startMs, endMs])).toEqual([[0, 600], [1600, 2200]].map((times) => times.map((ms) => expect.closeTo(ms, -2))))
  expect(parseSrtCues(readFileSync(at('said.srt'), 'utf8')).map(({ text }) => text)).toEqual(['Hello café.', 'Good bye'])

  // Scripts without blanks have their pauses, too: no word begins in one.
  await writeFile(at('speaking.bin'), speakingModel([0, '你好', '再见', 2.2]))
  await run('-m', at('speaking.bin'), '-f', at('speech16.wav'), '-of', at('said'), '-l', 'zh', '-t', '1', '-np', '-ojf')
  const words = parseWhisperJson(readFileSync(at('said.json'))).flatMap((cue) => cue.words!)
  expect(words.map(({ text }) => text)).toEqual(['你好', '再见'])
  // The model gives no time between the two words, so the pause from 0.6 to 1.6 s has to be found
  // in the sound itself.
  expect(words[1].startMs).toBeGreaterThanOrEqual(1600)

  // A guest speaks softly for two seconds, and the host says a word meanwhile.
  const interview = "aevalsrc='0.3*sin(2*PI*300*t)*(lt(t,1)+between(t,2.4,2.6))+0.03*sin(2*PI*200*t)*between(t,1.5,3.5)+0.04*(random(0)-0.5)':d=3.7:s=16000"
  execFileSync('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', interview, '-c:a', 'pcm_s16le', at('interview.wav')])
  // The answer is said to last from 1.4 to 3.5 s, while the guest is heard from 1.5 to 3.5 at a
  // tenth of the host's loudness.
  await writeFile(at('speaking.bin'), speakingModel([0, ' When', ' was', ' it?', 1, 1.4, ' Nine', ' years', ' ago', ' in', ' this', ' room.', 3.5]))
  await run('-m', at('speaking.bin'), '-f', at('interview.wav'), '-of', at('said'), '-l', 'en', '-t', '1', '-np', '-ojf')
  const [, answer] = parseWhisperJson(readFileSync(at('said.json')))
  // Were only the host's loud word at 2.4 s taken for speech, the answer would shrink to about 200
  // ms.
  expect(answer.endMs - answer.startMs).toBeGreaterThan(1900)

  const broken = await run('-m', model, '-f', at('speech16.wav'))
  // The "error:" in front is what the captions code strips before it shows the last line to the
  // user.
  expect(broken).toEqual({ code: 1, errors: expect.stringContaining('error: The chosen file is no Whisper model') })
})

test('only the model itself is kept of a download, and outlives a power cut', async () => {
  const folder = dirname(WHISPER_SMALL_MODEL_PATH)
  // Gives nothing where such a disk cannot be had; the check of the power cut is then left out and
  // the rest still runs.
  const pullOut = mountDiskToPullOut(folder)
  const content = Buffer.from('the true model')
  // Set by the slow answer below once it has been asked for, so the test decides when the second
  // half is sent.
  let sendRest = () => {}
  const answers: Record<string, RequestListener> = {
    '/model': (_request, response) => void response.setHeader('content-length', content.length).end(content),
    '/portal': (_request, response) => void response.end('<html>Please sign in'),
    '/again': (_request, response) => void response.writeHead(302, { location: '/again' }).end(),
    '/moved': (_request, response) => void response.writeHead(302, { location: '/model' }).end(),
    '/gone': (_request, response) => void response.writeHead(404).end(),
    '/slow': (_request, response) => {
      // Sends 7 of 14 bytes and waits, which is told as 50 percent.
      response.setHeader('content-length', content.length).write(content.subarray(0, 7))
      sendRest = () => void response.end(content.subarray(7))
    },
    '/broken': (_request, response) => {
      // Promises 100 bytes and breaks the connection after four.
      response.setHeader('content-length', 100)
      response.write('half', () => response.destroy())
    },
  }
  // A kept connection could run out just before the next request.
  const server = createServer((request, response) => answers[request.url!](request, response.setHeader('connection', 'close'))).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const told: number[] = []
  // Replaces the address and the checksum, so the small content above passes for the model.
  const load = (path: string) =>
    downloadSmallModel((percent) => told.push(percent), {
      url: `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`,
      sha1: createHash('sha1').update(content).digest('hex'),
    })
  try {
    // The sign-in page comes with status 200, so its content has to give it away. For the broken
    // connection any message will do.
    for (const [path, reason] of [['/portal', /not the Whisper model/], ['/again', /Too many redirects/], ['/gone', /status 404/], ['/broken', /./]] as const) {
      await expect(load(path), path).rejects.toThrow(reason)
      // No part of a failed download may stay. The folder lost+found belongs to the mounted disk
      // itself.
      expect(readdirSync(folder).filter((name) => name !== 'lost+found')).toEqual([])
    }
    // The failed attempts have told percents too, and the last one below must come from this
    // download.
    told.length = 0
    await load('/moved')
    expect(readFileSync(WHISPER_SMALL_MODEL_PATH)).toEqual(content)
    expect(told.at(-1)).toBe(100)
    if (pullOut) {
      // Takes all names to the disk, and of the content only its own.
      writeFileSync(join(folder, 'other'), '', { flush: true })
      pullOut(at('left'))
      // The name alone would not do: the content must have reached the disk before the file got
      // its final name.
      expect(readFileSync(join(at('left'), basename(WHISPER_SMALL_MODEL_PATH)))).toEqual(content)
    }

    // Who asks while it comes hears how far it is, too.
    const first = load('/slow')
    // The second call has to come while the first is half done, or there would be nothing to join.
    await eventually(() => expect(told.at(-1)).toBe(50))
    const toldLater: number[] = []
    // Names no address, since it joins the download that is already running.
    const second = downloadSmallModel((percent) => toldLater.push(percent))
    sendRest()
    await Promise.all([first, second])
    // The 50 was told before it joined, so it hears only the end.
    expect(toldLater).toEqual([100])
  } finally {
    // After a failed check the slow answer may still be open, and it would keep the server from
    // closing.
    server.closeAllConnections()
    server.close()
  }
})
