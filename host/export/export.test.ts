/*
 * Drives the export channels as a page would, with a fake desktop and page but real FFmpeg runs,
 * and judges the results by the files on disk. Setup lets registerExportIpc put its handlers into
 * a map; tests call them from there, while answers to frame writes come back through the page's
 * send. The tests share state and run in order: the first saves a film at the target path, and
 * many later ones read it as their picture. After each test no FFmpeg may be running on the
 * temporary folder and nothing may keep the machine awake. It needs Linux, with /proc, pgrep,
 * ffmpeg and ffprobe.
 */
import { userDataDir } from '../../testing/own-user-data'
import { execFileSync, spawnSync } from 'node:child_process'
import { constants, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { mkdir, open, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { frameWriteResultChannel } from '../../bridge/operation'
import { appApiOperations as operations } from '../../bridge/operations'
import type { Desktop, DesktopWindow, PageChannels } from '../../desktop/desktop'
import { eventually } from '../../testing/eventually'
import { mountSmallDisk } from '../../testing/small-disk'
import { approveMediaPath, approveRecordingSession, isServableMediaPath } from '../media/approved-media'
import { useChannels } from '../bridge'
import { useDesktop } from '../running-desktop'
import { removeLeftoverTempFolders } from '../storage/temp-folders'
import { buildEditedAudioGraph, buildTrimAudioGraph } from './audio-mux'
import { hasUnsavedExport, registerExportIpc } from './export-ipc'

/**
 * TMPDIR points here, so that the searches for leftover files and processes meet only what this
 * suite has made.
 */
const temporary = join(userDataDir, 'tmp')
const target = join(userDataDir, 'films', 'film.mp4')
const handlers = new Map<string, (page: DesktopWindow, ...args: never[]) => unknown>()
/**
 * Whatever the host wants done when the page closes. A test closes the page by calling these.
 */
const pageEnds: (() => void)[] = []
const answers: { requestId: number; success: boolean; error?: string }[] = []
/** The channels of what the page is told unasked. */
const told: string[] = []
/**
 * What the save dialog returns; null stands for a user who cancels it.
 */
let dialogAnswer: string | null = null
/**
 * Raised by each keepAwake and lowered by the function that it returns, so 0 means that every
 * holder has let go.
 */
let filmsKeepingAwake = 0
let picture: Buffer
const sound = join(userDataDir, 'sound.wav')

const page = {
  isGone: () => false,
  // The returned function removes nothing, so listeners whose watch has ended are still called
  // later. The host has to bear that.
  on: (_event: string, listener: () => void) => (pageEnds.push(listener), () => {}),
  // Answers to frame writes are kept whole; of any other message only the channel is noted.
  send: (channel: string, answer: never) => void (channel === frameWriteResultChannel ? answers.push(answer) : told.push(channel)),
} as unknown as DesktopWindow

// eslint-disable-next-line @typescript-eslint/no-explicit-any -- each operation answers something else
const ask = (operation: { channel: string }, ...args: unknown[]): Promise<any> => Promise.resolve(handlers.get(operation.channel)!(page, ...(args as never[])))
/**
 * Counts folders, not films: each temporary file lies in a folder of its own, and both must go.
 */
const temporaryFiles = () => readdirSync(temporary).filter((name) => name.startsWith('tavrix-export-'))
/**
 * Searches whole command lines, so an FFmpeg is found by a temporary path among its arguments. An
 * empty text means that none runs.
 */
const runningFfmpegs = () => spawnSync('pgrep', ['-f', `ffmpeg.*${temporary}`], { encoding: 'utf8' }).stdout.trim()
/**
 * The picture's 300 frames last 300 / 29.97 = 10.01 seconds at this rate. The input mode says that
 * the page sends finished H.264, which is only copied.
 */
const settings = { width: 96, height: 64, frameRate: 29.97, bitrate: 1_000_000, inputMode: 'h264-stream' }

beforeAll(() => {
  mkdirSync(temporary)
  vi.stubEnv('TMPDIR', temporary)
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  const keepAwake = () => (filmsKeepingAwake++, () => void filmsKeepingAwake--)
  // Has only the parts of a desktop that exports touch. The dialog reads its answer when it is
  // called, so a test can change it between two saves.
  useDesktop({ windows: () => [], dialogs: { save: async () => dialogAnswer }, system: { keepAwake } } as unknown as Desktop)
  // One function stands in for all three kinds of registration, so requests and frame messages end
  // up in the same map under their channel.
  const keep = (channel: string, handler: never) => (handlers.set(channel, handler), () => {})
  useChannels({ answer: keep, listen: keep, answerSync: keep } as unknown as PageChannels)
  registerExportIpc()
  // The user has opened these.
  for (const path of [sound, join(userDataDir, 'late.mkv'), join(userDataDir, 'offset.mkv'), join(userDataDir, 'never-ending.wav'), '/dev/zero']) approveMediaPath(path)
  const frames = ['-f', 'lavfi', '-i', 'testsrc=size=96x64:rate=30:duration=10']
  // 30 frames × 10 seconds = 300 frames. A bare H.264 stream has no timestamps, and without
  // B-frames its frames are stored in the order in which they are shown. The larger buffer is
  // needed because execFileSync fails above 1 MiB by default.
  picture = execFileSync('ffmpeg', ['-v', 'error', ...frames, '-c:v', 'libx264', '-bf', '0', '-g', '30', '-f', 'h264', '-'], { maxBuffer: 2 ** 26 })
  // A beep at each full second.
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', "aevalsrc='0.5*sin(1000*2*PI*t)*lt(mod(t,1),0.05)':d=10:s=48000", sound])
})
afterEach(() => {
  answers.length = 0
  // Checked after each test, so a process or a wake lock left behind fails the test that left it.
  expect([runningFfmpegs(), filmsKeepingAwake]).toEqual(['', 0])
})
afterAll(() => void vi.restoreAllMocks())

/** Sends the picture as the page does: in batches, several of them on their way. */
async function send(sessionId: string, bytes = picture): Promise<void> {
  // The last piece is shorter: 20,000 bytes make six pieces of 3000 and one of 2000.
  const pieces = Array.from({ length: Math.ceil(bytes.length / 3000) }, (_, index) => bytes.subarray(index * 3000, index * 3000 + 3000))
  for (let first = 0; first < pieces.length; first += 12) {
    // Not awaited, so that several batches are under way at once. The index of a batch's first
    // piece serves as its request id: 0, 12, 24.
    handlers.get(operations.nativeVideoExportWriteFrames.channel)!(page, { sessionId, requestId: first, frameDataList: pieces.slice(first, first + 12) } as never)
  }
  // Counts all answers since the list was last emptied, so a test that sends twice must empty it
  // in between.
  await eventually(() => expect(answers).toHaveLength(Math.ceil(pieces.length / 12)))
}

function probe(path: string) {
  // -count_frames decodes the whole film, so the number is of frames that can really be read, not
  // what the container claims. ffprobe gives it as text.
  const { streams } = JSON.parse(execFileSync('ffprobe', ['-v', 'error', '-count_frames', '-show_entries', 'stream=codec_type,nb_read_frames,duration', '-of', 'json', path], { encoding: 'utf8' }))
  // Keyed by type, which is enough for films with one picture and one sound track.
  return Object.fromEntries(streams.map((stream: { codec_type: string }) => [stream.codec_type, stream]))
}

/** When each beep of a file begins, in seconds. */
function beeps(path: string): number[] {
  // Mono, 8000 samples a second, two bytes each: sample 12,000 lies at byte 24,000 and at 1.5
  // seconds.
  const samples = execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-vn', '-ac', '1', '-ar', '8000', '-f', 's16le', '-'], { maxBuffer: 2 ** 26 })
  const found: number[] = []
  for (let index = 0; index < samples.length / 2; index++) {
    // The beeps reach about half of the 16-bit range, far above 3000. A beep lasts 0.05 seconds
    // and crosses zero many times; the distance of 0.15 from the last find makes it count once.
    // The -1 lets a beep at 0 count.
    if (Math.abs(samples.readInt16LE(index * 2)) > 3000 && index / 8000 - (found.at(-1) ?? -1) > 0.15) found.push(index / 8000)
  }
  return found
}

// Has to run before the others that read the target file, as its saved film is their picture.
test('the page sends H.264, the host answers a film with its sound, and saving puts it in place', async () => {
  const { sessionId, ...started } = await ask(operations.nativeVideoExportStart, settings)
  expect(started).toEqual({ success: true, encoderName: 'h264-stream-copy' })
  await send(sessionId)
  // All pieces are written, but the session is still open and holds the machine awake; the finish
  // has to let go.
  expect(filmsKeepingAwake).toBe(1)
  // Answers arrive in the order of the batches, though none was waited for before the next was
  // sent.
  expect(answers.map((answer) => answer.requestId)).toEqual([...answers.keys()].map((index) => index * 12))
  expect(answers.every((answer) => answer.success)).toBe(true)
  const finished = await ask(operations.nativeVideoExportFinish, sessionId, { audioMode: 'copy-source', audioSourcePath: sound, outputDurationSec: 300 / 29.97 })
  expect(finished).toMatchObject({ success: true, encoderName: 'h264-stream-copy', metrics: { ffmpegExecMs: expect.any(Number) } })
  const { video, audio } = probe(finished.tempPath)
  expect(video.nb_read_frames).toBe('300')
  // Within 0.005 seconds, so the rate of 29.97 must have reached the copied stream: at 30 the film
  // would last 10.00 seconds, not 10.01.
  expect(Number(video.duration)).toBeCloseTo(300 / 29.97, 2)
  expect(Number(audio.duration)).toBeCloseTo(10, 1)

  const request = { tempPath: finished.tempPath, fileName: 'film.mp4' }
  // A cancelled dialog must leave the temporary film alone, since the same request is made again
  // below.
  dialogAnswer = null
  expect(await ask(operations.finalizeExportedVideo, request)).toEqual({ success: false, canceled: true, message: 'Export canceled' })
  expect(told).toEqual([])
  // The name is chosen without an extension, and the film is still expected at film.mp4.
  dialogAnswer = join(dirname(target), 'film')
  expect(await ask(operations.finalizeExportedVideo, request)).toEqual({ success: true, path: target, canceled: false, message: 'Video exported successfully' })
  expect(told).toEqual([operations.onExportPlaced.channel])
  // With a umask of 022 this is 0644, the mode of any new file, and not the narrow one of a
  // temporary file.
  expect(statSync(target).mode & 0o777).toBe(0o666 & ~process.umask())
  // The page may play the film from its new place without a further approval.
  expect(await isServableMediaPath(target)).toBe(true)
  expect(temporaryFiles()).toEqual([])
  // Saving ends the host's care for the temporary path, so a second save is refused and makes no
  // second copy.
  expect(await ask(operations.finalizeExportedVideo, request)).toEqual({ success: false, error: 'Temp path is not an app-managed export temp' })
})

test('a film that the page has written itself is as open as any other file', async () => {
  // The host creates stream files with mode 0600. Were such a file just moved into place, the mode
  // checked below would show it.
  const { streamId, tempPath } = await ask(operations.openExportStream, { extension: 'gif' })
  await ask(operations.writeExportStreamChunk, streamId, 0, Buffer.from('film'))
  await ask(operations.closeExportStream, streamId)
  dialogAnswer = join(dirname(target), 'film.gif')
  expect(await ask(operations.finalizeExportedVideo, { tempPath, fileName: 'film.gif' })).toMatchObject({ success: true })
  expect(statSync(dialogAnswer).mode & 0o777).toBe(0o666 & ~process.umask())
})

test('a film that goes to the downloads without a dialog takes no other file\'s place', async () => {
  const home = join(userDataDir, 'home')
  mkdirSync(join(home, 'Downloads'), { recursive: true })
  vi.stubEnv('HOME', home)
  // Set together with HOME, so that the settings of the machine's real user don't decide where the
  // downloads go.
  vi.stubEnv('XDG_CONFIG_HOME', home)
  writeFileSync(join(home, 'Downloads', 'film.mp4'), 'the user\'s own')
  const { sessionId } = await ask(operations.nativeVideoExportStart, settings)
  await send(sessionId)
  const { tempPath } = await ask(operations.nativeVideoExportFinish, sessionId)
  // The "../" must not lead out of the folder: only film.mp4 is left of the name, and as that is
  // taken, the film becomes film (2).mp4.
  expect(await ask(operations.finalizeExportedVideo, { tempPath, fileName: '../film.mp4', toDownloads: true }))
    .toMatchObject({ success: true, path: join(home, 'Downloads', 'film (2).mp4') })
  expect(readFileSync(join(home, 'Downloads', 'film.mp4'), 'utf8')).toBe('the user\'s own')
  expect(probe(join(home, 'Downloads', 'film (2).mp4')).video.nb_read_frames).toBe('300')
})

test('raw frames of the right size are encoded, others refused', async () => {
  // Without an input mode the session expects raw frames and has to choose an encoder itself.
  const raw = { ...settings, inputMode: undefined, frameRate: 10, encodingMode: 'fast' }
  // The film's pixel format, yuv420p, stores colour at half the width and height, so 97 cannot be
  // divided.
  expect(await ask(operations.nativeVideoExportStart, { ...raw, width: 97 })).toEqual({ success: false, error: 'Error: Native export requires even output dimensions' })
  const { sessionId, encoderName } = await ask(operations.nativeVideoExportStart, raw)
  // Holds where no hardware encoder of the platform's list passes its probe, so that libx264, the
  // last candidate, is taken.
  expect(encoderName).toBe('libx264')
  const write = (requestId: number, frameData: Buffer) => handlers.get(operations.nativeVideoExportWriteFrame.channel)!(page, { sessionId, requestId, frameData } as never)
  // 96 × 64 × 4 = 24,576 bytes. The first 32 rows are black and the last 32 white; as rows come
  // lowest first, white belongs at the top of the film.
  const upsideDown = Buffer.concat([Buffer.alloc(96 * 32 * 4, 0), Buffer.alloc(96 * 32 * 4, 255)])
  // The sixth frame is one byte short. Its refusal must not disturb the four that follow.
  for (let frame = 0; frame < 10; frame++) write(frame, frame === 5 ? upsideDown.subarray(1) : upsideDown)
  // An empty batch gets no answer, which is why ten answers are expected below and not eleven.
  handlers.get(operations.nativeVideoExportWriteFrames.channel)!(page, { sessionId, requestId: 99, frameDataList: [] } as never)
  const { tempPath } = await ask(operations.nativeVideoExportFinish, sessionId)
  expect(answers.filter((answer) => !answer.success)).toEqual([
    { sessionId, requestId: 5, success: false, error: 'Native video export expected 24576 bytes per frame but received 24575' },
  ])
  expect(answers).toHaveLength(10)
  expect(probe(tempPath).video.nb_read_frames).toBe('9')
  // One grey byte for each pixel, row by row from the top, so the first byte is the top left
  // corner.
  const top = execFileSync('ffmpeg', ['-v', 'error', '-i', tempPath, '-frames:v', '1', '-f', 'rawvideo', '-pix_fmt', 'gray', '-'])[0]
  // Not exactly 255, since the encoding loses a little. Without the flip the corner would be
  // black.
  expect(top).toBeGreaterThan(200)
  await ask(operations.discardExportedTemp, tempPath)
  expect(temporaryFiles()).toEqual([])
})

test('sound keeps its place when it is cut, paced or begins late', async () => {
  // The recording's sound begins 1.5 s after its picture and has a hole from 4 to 6. Some versions of FFmpeg read long pieces, which are left out whole.
  const late = join(userDataDir, 'late.mkv')
  // Pieces of 480 samples are 10 ms long at 48,000 a second, so the selection cuts finely. The
  // kept pieces hold their times, which leaves the beeps at 2, 3, 6, 7, 8 and 9.
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=size=96x64:rate=10:duration=10', '-i', sound, '-map', '0', '-map', '1',
    '-af', "asetnsamples=480,aselect='between(t,1.5,3.9)+gte(t,6)'", '-fps_mode', 'passthrough', '-c:a', 'pcm_s16le', '-copyts', late])
  const mux = async (options: object) => {
    // The mux accepts only files of the host, so the saved film is first written into a fresh
    // temporary one.
    const { streamId, tempPath } = await ask(operations.openExportStream)
    const film = readFileSync(target)
    await ask(operations.writeExportStreamChunk, streamId, 0, film)
    await ask(operations.closeExportStream, streamId)
    const muxed = await ask(operations.muxExportedVideoAudioFromPath, tempPath, options)
    expect(muxed.error).toBeUndefined()
    const heard = beeps(muxed.tempPath)
    await ask(operations.discardExportedTemp, muxed.tempPath)
    // Rounded to twentieths of a second, which hides the small shifts that encoding and resampling
    // bring.
    return heard.map((second) => Math.round(second * 20) / 20)
  }
  // The late start and the hole must both last: if either were closed up, the later beeps would
  // move forward.
  expect(await mux({ audioMode: 'copy-source', audioSourcePath: late, audioSourceCodec: 'pcm' })).toEqual([2, 3, 6, 7, 8, 9])
  // 2.5 to 3.5, then 6.5 to 8.5: beeps at 3, 7 and 8.
  const cuts = [{ startMs: 2500, endMs: 3500 }, { startMs: 6500, endMs: 8500 }]
  // The first cut puts the beep at 3 to 0.5 and ends at 1.0. The second begins there, so 7 lands
  // at 1 + 0.5 and 8 at 1 + 1.5.
  expect(await mux({ audioMode: 'trim-source', audioSourcePath: late, trimSegments: cuts })).toEqual([0.5, 1.5, 2.5])
  // A recorder that runs on from film to film begins this one at 6 s.
  const offset = join(userDataDir, 'offset.mkv')
  // 2.9 seconds hold the beeps at 0, 1 and 2, which the offset moves to 6, 7 and 8.
  execFileSync('ffmpeg', ['-v', 'error', '-i', sound, '-t', '2.9', '-c', 'copy', '-output_ts_offset', '6', offset])
  expect(await mux({ audioMode: 'copy-source', audioSourcePath: offset, audioSourceCodec: 'pcm' })).toEqual([6, 7, 8])
  // Cuts are measured on the recording's clock, not from the sound's first sample: the beep at 6
  // lies 0.5 after the cut's start at 5.5.
  expect(await mux({ audioMode: 'trim-source', audioSourcePath: offset, trimSegments: [{ startMs: 5500, endMs: 7500 }] })).toEqual([0.5, 1.5])

  // The first cut plays at its own speed, the second twice as fast.
  const paced = cuts.map((cut, index) => ({ ...cut, speed: index ? 2 : 1 }))
  const edited = { audioMode: 'edited-track', editedTrackStrategy: 'filtergraph-fast-path', audioSourcePath: late, audioSourceSampleRate: 48000 }
  const heard = await mux({ ...edited, editedTrackSegments: paced, outputDurationSec: 5 })
  expect(heard).toHaveLength(3)
  // The beep at 3 lands at 0.5. The second cut starts at 1.0 and halves its times: 7 comes at 1 +
  // 0.5 / 2 = 1.25 and 8 at 1 + 1.5 / 2 = 1.75.
  for (const [index, second] of [0.5, 1.25, 1.75].entries()) expect(Math.abs(heard[index] - second)).toBeLessThanOrEqual(0.05)
  // Forty slow clips, each fourth with a beep at its beginning.
  const slow = Array.from({ length: 40 }, (_, index) => ({ startMs: index * 250, endMs: index * 250 + 225, speed: 0.75 }))
  // A clip of 225 ms at speed 0.75 lasts 300 ms, so four of them last 1.2 seconds and all forty
  // 12. Any small error at each clip would add up and move the last beeps.
  expect(await mux({ ...edited, audioSourcePath: sound, editedTrackSegments: slow, outputDurationSec: 12 }))
    .toEqual(Array.from({ length: 10 }, (_, index) => Math.round(index * 1.2 * 20) / 20))

  const { streamId, tempPath } = await ask(operations.openExportStream)
  await ask(operations.writeExportStreamChunk, streamId, 0, readFileSync(target))
  await ask(operations.closeExportStream, streamId)
  // A refused mux takes the page's film with it, as the check for leftover files shows.
  expect(await ask(operations.muxExportedVideoAudioFromPath, tempPath, { ...edited, editedTrackSegments: [{ startMs: 0, endMs: 900, speed: 2.5 }] }))
    .toEqual({ success: false, error: 'Error: Edited-track filtergraph inputs are incomplete for native export' })
  expect(temporaryFiles()).toEqual([])
})

// 1001.136 ms are 48,054.528 samples, so the cut falls between two of them. There the tone has run
// 440.5 cycles, while the second part starts after 880 whole ones: joined bare, its slope would
// turn round at once, which is heard as a click.
test.each([
  ['cut', buildTrimAudioGraph([{ startMs: 0, endMs: 1001.136 }, { startMs: 2000, endMs: 3000 }], 0)],
  ['paced', buildEditedAudioGraph([{ startMs: 0, endMs: 1001.136, speed: 1 }, { startMs: 1001.136, endMs: 3000, speed: 1.5 }], 48_000, 0)],
])('a tone that is %s in its middle does not click', (_, graph) => {
  const tone = ['-f', 'lavfi', '-i', 'aevalsrc=0.5*sin(440*2*PI*t):d=4:s=48000']
  const bytes = execFileSync('ffmpeg', ['-v', 'error', ...tone, '-filter_complex', graph!, '-map', '[aout]', '-f', 'f32le', '-'], { maxBuffer: 2 ** 26 })
  // Copied into an array of its own first, because a Buffer may be a window into a larger block,
  // and a Float32Array must start at a multiple of four bytes.
  const samples = new Float32Array(new Uint8Array(bytes).buffer)
  // The second difference, how sharply the curve bends at each sample. A click is a single large
  // value among small ones.
  const bends = samples.slice(1, -1).map((sample, index) => Math.abs(samples[index]! - 2 * sample + samples[index + 2]!))
  // The most that a pure tone bends: amplitude times the square of its step in radians, 0.5 ×
  // 0.0576² or about 0.0017.
  const ownBend = 0.5 * ((2 * Math.PI * 440) / 48_000) ** 2
  // The cut sound has about 96,000 samples and the paced one about 112,000. An empty output, which
  // has no bends, can't pass.
  expect(samples.length).toBeGreaterThan(90_000)
  // Reduced step by step, since spreading some hundred thousand values into Math.max could exceed
  // the limit on arguments.
  expect(bends.reduce((most, bend) => Math.max(most, bend), 0)).toBeLessThan(ownBend * 5)
})

test('AAC with a gap is encoded anew, so that players that only count its samples hear it in time', async () => {
  const [whole, gap] = ['whole.m4a', 'gap.m4a'].map((name) => join(userDataDir, name))
  execFileSync('ffmpeg', ['-v', 'error', '-i', sound, '-c:a', 'aac', whole])
  // Drops the packets between 2.5 and 4.5 seconds without moving the others, which takes away the
  // beeps at 3 and 4.
  execFileSync('ffmpeg', ['-v', 'error', '-i', whole, '-c', 'copy', '-bsf:a', 'noise=drop=gte(pts*tb\\,2.5)*lt(pts*tb\\,4.5)', gap])
  const heard = async (audioSourcePath: string) => {
    approveMediaPath(audioSourcePath)
    // Opened and closed at once, only to get a path that the host manages and the encoder may
    // write to.
    const { streamId, tempPath } = await ask(operations.openExportStream, { extension: 'm4a' })
    await ask(operations.closeExportStream, streamId)
    const { options } = await ask(operations.encodeExportSound, { audioMode: 'copy-source', audioSourcePath, audioSourceCodec: 'mp4a.40.2', outputDurationSec: 10 }, tempPath)
    // The answered options tell which file now has the sound: the newly encoded one, or the source
    // if it could stay as it was.
    const seconds = beeps(options.editedAudioTempPath ?? options.audioSourcePath).map(Math.round)
    await ask(operations.discardExportedTemp, tempPath)
    return [options.audioMode, seconds]
  }
  expect(await heard(whole)).toEqual(['copy-source', [0, 1, 2, 3, 4, 5, 6, 7, 8, 9]])
  // The gap is now filled, so the beep at 5 is still heard at 5, even by a player that only counts
  // samples.
  expect(await heard(gap)).toEqual(['edited-track', [0, 1, 2, 5, 6, 7, 8, 9]])
})

test('a film has no chapters of the recording that its sound is from', async () => {
  const [chapters, source] = ['chapters.txt', 'chapters.m4a'].map((name) => join(userDataDir, name))
  writeFileSync(chapters, ';FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/1000\nSTART=0\nEND=5000\ntitle=Source\n')
  execFileSync('ffmpeg', ['-v', 'error', '-i', sound, '-i', chapters, '-map_chapters', '1', '-c:a', 'aac', source])
  approveMediaPath(source)
  const { streamId, tempPath } = await ask(operations.openExportStream)
  await ask(operations.writeExportStreamChunk, streamId, 0, readFileSync(target))
  await ask(operations.closeExportStream, streamId)
  const muxed = await ask(operations.muxExportedVideoAudioFromPath, tempPath, { audioMode: 'copy-source', audioSourcePath: source, audioSourceCodec: 'mp4a.40.2' })
  const chaptersOf = (path: string) => JSON.parse(execFileSync('ffprobe', ['-v', 'error', '-show_chapters', '-of', 'json', path], { encoding: 'utf8' })).chapters.length
  // The source is counted as well: without its one chapter, the 0 of the film would prove nothing.
  expect([source, muxed.tempPath].map(chaptersOf)).toEqual([1, 0])
  await ask(operations.discardExportedTemp, muxed.tempPath)
})

test('the sound of a long film may take as long as the film plays', async () => {
  const { streamId, tempPath } = await ask(operations.openExportStream, { extension: 'm4a' })
  await ask(operations.closeExportStream, streamId)
  // The spy only records; the timers run as usual.
  const limits = vi.spyOn(globalThis, 'setTimeout')
  onTestFinished(() => limits.mockRestore())
  const options = { audioMode: 'trim-source', audioSourcePath: sound, trimSegments: [{ startMs: 0, endMs: 1000 }], outputDurationSec: 3 * 3600 }
  expect(await ask(operations.encodeExportSound, options, tempPath)).toMatchObject({ success: true })
  // Only one second of sound is encoded, so the limit of at least 10,800,000 ms must come from the
  // film's length of three hours.
  expect(Math.max(...limits.mock.calls.map(([, limitMs]) => limitMs ?? 0))).toBeGreaterThanOrEqual(3 * 3600_000)
  await ask(operations.discardExportedTemp, tempPath)
})

test('the mix of the page arrives through a stream and goes after the mux, whatever comes of it', async () => {
  const stream = async (extension: string, bytes: Buffer) => {
    const { streamId, tempPath } = await ask(operations.openExportStream, { extension })
    // The end is written before the beginning, as a page may write at any position.
    await ask(operations.writeExportStreamChunk, streamId, 100, bytes.subarray(100))
    await ask(operations.writeExportStreamChunk, streamId, 0, bytes.subarray(0, 100))
    // The length is the furthest end that was written. The last write ended at byte 100, which
    // would be a wrong answer.
    expect(await ask(operations.closeExportStream, streamId)).toEqual({ success: true, tempPath, bytesWritten: bytes.length })
    return tempPath as string
  }
  const options = { audioMode: 'edited-track', editedTrackStrategy: 'offline-render-fallback', outputDurationSec: 10 }
  const muxed = await ask(operations.muxExportedVideoAudio, readFileSync(target), { ...options, editedAudioTempPath: await stream('wav', readFileSync(sound)) })
  expect(beeps(muxed.tempPath).length).toBe(10)
  await ask(operations.discardExportedTemp, muxed.tempPath)
  // 500 zero bytes are no WAV file, so the mux fails in FFmpeg. The page's mix must be gone after
  // that too.
  expect(await ask(operations.muxExportedVideoAudio, readFileSync(target), { ...options, editedAudioTempPath: await stream('wav', Buffer.alloc(500)) }))
    .toMatchObject({ success: false, error: expect.stringMatching(/Invalid data/) })
  // The user's own sound may be read but is not a temporary file of the host. It is refused as a
  // mix, for a mix is deleted after the mux.
  expect(await ask(operations.muxExportedVideoAudio, readFileSync(target), { ...options, editedAudioTempPath: sound }))
    .toEqual({ success: false, error: 'Error: Edited audio data is missing for native export' })
  expect(existsSync(sound)).toBe(true)
  expect(await ask(operations.muxExportedVideoAudioFromPath, target, options)).toMatchObject({ success: false, error: 'Video path is not an app-managed export temp' })

  expect(await ask(operations.openExportStream, { extension: 'MP4' })).toEqual({ success: false, error: 'Error: Invalid export stream extension: MP4' })
  const aborted = await ask(operations.openExportStream)
  expect(await ask(operations.closeExportStream, aborted.streamId, { abort: true })).toEqual({ success: true, tempPath: null, bytesWritten: 0 })
  // The abort has already deleted the file and forgotten its path, so there is nothing left to
  // discard.
  expect(await ask(operations.discardExportedTemp, aborted.tempPath)).toEqual({ success: false, error: 'Temp path is not an app-managed export temp' })
  expect(temporaryFiles()).toEqual([])
})

/** A sound that takes long to read: the mux is still at work when the test steps in. */
const endlessMux = { audioMode: 'trim-source', audioSourcePath: '/dev/zero', trimSegments: [{ startMs: 0, endMs: 1000 }] }

test('a cancel at any moment ends FFmpeg and leaves no file, and the next export starts at once', async () => {
  const fifo = join(userDataDir, 'never-ending.wav')
  // Nobody writes into this pipe, so an FFmpeg that opens it waits until it is ended from outside.
  // That gives the test time to step in.
  execFileSync('mkfifo', [fifo])
  const waitingMux = { ...endlessMux, audioSourcePath: fifo }
  // The pipe's path is found only in the command line of the mux, so a match means that it has
  // started.
  const muxRuns = () => eventually(() => expect(spawnSync('pgrep', ['-f', fifo]).status).toBe(0))
  for (const moment of ['before the first frame', 'while frames arrive', 'while the sound is added', 'by a page that has gone']) {
    const { sessionId } = await ask(operations.nativeVideoExportStart, settings)
    const finishing = { done: Promise.resolve() as Promise<unknown> }
    if (moment !== 'before the first frame') await send(sessionId, picture.subarray(0, 20_000))
    if (moment === 'while the sound is added') {
      finishing.done = ask(operations.nativeVideoExportFinish, sessionId, waitingMux)
      await muxRuns()
    }
    // Calls the listeners of earlier tests as well; their sessions and files are gone, so they
    // find nothing to end.
    if (moment === 'by a page that has gone') pageEnds.forEach((end) => end())
    else expect(await ask(operations.nativeVideoExportCancel, sessionId)).toEqual({ success: true })
    await eventually(() => expect(temporaryFiles(), moment).toEqual([]))
    // The finish that was waiting must be answered too, with the cancel as its reason and not with
    // an error of FFmpeg.
    if (moment === 'while the sound is added') expect(await finishing.done).toEqual({ success: false, error: 'Error: Native video export session was cancelled' })
    // Emptied before sending again, because send counts every answer in the list.
    answers.length = 0
    await send(sessionId, picture.subarray(0, 10)).catch(() => {})
    // The id is unknown from the cancel on, so a late batch is still answered, with a refusal.
    expect(answers).toEqual([{ sessionId, requestId: 0, success: false, error: 'Invalid native export session' }])
    answers.length = 0
  }

  const { streamId, tempPath } = await ask(operations.openExportStream)
  await ask(operations.writeExportStreamChunk, streamId, 0, readFileSync(target))
  await ask(operations.closeExportStream, streamId)
  const muxing = ask(operations.muxExportedVideoAudioFromPath, tempPath, waitingMux)
  await muxRuns()
  // Discarding the film ends the mux that reads it; otherwise the mux would wait for the pipe
  // without end.
  expect(await ask(operations.discardExportedTemp, tempPath)).toEqual({ success: true })
  expect(await muxing).toMatchObject({ success: false })
  expect(temporaryFiles()).toEqual([])

  const finished = await ask(operations.openExportStream)
  await ask(operations.closeExportStream, finished.streamId)
  const saving = ask(operations.finalizeExportedVideo, { tempPath: finished.tempPath, fileName: 'film.mp4' })
  await ask(operations.discardExportedTemp, finished.tempPath)
  // The dialog has an answer from an earlier test, so it is the discard that cancels the save.
  expect(await saving).toMatchObject({ canceled: true })
})

/** Network places of the desktop end a file for its writer when it is opened once more, and open none for reading and writing. */
function isKindToNetworkPlaces({ fd }: { fd: number }): boolean {
  // A descriptor may be closed between the listing and this look at it, and then its link can't be
  // read any more.
  const opened = (each: string | number) => {
    try {
      return readlinkSync(`/proc/self/fd/${each}`)
    } catch {
      return null
    }
  }
  // The kernel writes these flags in octal, hence the 8 below.
  const [, flags] = /flags:\s*(\d+)/.exec(readFileSync(`/proc/self/fdinfo/${fd}`, 'utf8'))!
  // True if this process has the file open exactly once and not for both reading and writing.
  return readdirSync('/proc/self/fd').filter((each) => opened(each) === opened(fd)).length === 1 && (Number.parseInt(flags, 8) & constants.O_RDWR) === 0
}

test.each([
  ['its own disk', userDataDir],
  ['another disk', '/dev/shm'],
])('a film has its name on %s, and is told to be saved, only once that disk has it; a cancel does not wait for a slow one', async (_which, disk) => {
  const folder = mkdtempSync(join(disk, 'tavrix-slow-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  dialogAnswer = join(folder, 'film.mp4')
  // Node exports no FileHandle class. Any open file leads to its prototype, and a spy there
  // reaches the handles that the host opens.
  const anyFile = await open('/dev/null')
  const sync = vi.spyOn(Object.getPrototypeOf(anyFile) as typeof anyFile, 'sync')
  onTestFinished(() => sync.mockRestore())
  await anyFile.close()
  for (const isCancelled of [true, false]) {
    const { streamId, tempPath } = await ask(operations.openExportStream)
    let answer = () => {}
    const synced: string[] = []
    const slowDisk = new Promise<void>((resolve) => { answer = resolve })
    // A plain function, because the handle that is synced comes as this. The reset drops the
    // implementation of the round before.
    sync.mockReset().mockImplementation(async function (this: typeof anyFile) {
      const path = readlinkSync(`/proc/self/fd/${this.fd}`)
      // Not the application's own notes.
      if (!path.startsWith(folder) && path !== tempPath) return
      // Notes what is synced and in which order: the film, then the folder with its new name.
      synced.push(path === folder ? 'folder' : isKindToNetworkPlaces(this) ? 'film' : 'film, but not on a network place')
      // Nobody can close a file meanwhile, as with a real disk.
      await this.writeFile((async function* () { await slowDisk })() as never)
    })
    await ask(operations.writeExportStreamChunk, streamId, 0, Buffer.from('film'))
    await ask(operations.closeExportStream, streamId)
    const saving = ask(operations.finalizeExportedVideo, { tempPath, fileName: 'film.mp4' })
    // The save is now held in the film's sync, which ends only when the test calls answer.
    await eventually(() => expect(synced).toEqual(['film']))
    // The chosen name must not exist before the disk has the whole film, and the temporary file
    // must still be there to save from.
    expect([existsSync(dialogAnswer), readFileSync(tempPath, 'utf8')]).toEqual([false, 'film'])
    if (isCancelled) {
      await ask(operations.discardExportedTemp, tempPath)
      expect(await saving).toMatchObject({ canceled: true })
      // Checked before the disk answers: the cancel has cleared the folder without waiting for it.
      expect(readdirSync(folder)).toEqual([])
      // Lets the held sync end, so that its handle can be closed.
      answer()
    } else {
      answer()
      expect(await saving).toMatchObject({ success: true, path: dialogAnswer })
      // The folder is synced last, since a new name lasts through a power cut only once its folder
      // is on the disk.
      expect([synced.at(-1), readFileSync(dialogAnswer, 'utf8')]).toEqual(['folder', 'film'])
    }
    expect(temporaryFiles()).toEqual([])
  }
})

test('a film that nobody has saved goes with its page; one that is being saved arrives', async () => {
  // Takes the listeners out as it calls them, so that a second closing doesn't run them again.
  const closePage = () => pageEnds.splice(0).forEach((end) => end())
  const makeFilm = async (): Promise<string> => {
    const { streamId, tempPath } = await ask(operations.openExportStream)
    await ask(operations.writeExportStreamChunk, streamId, 0, readFileSync(target))
    await ask(operations.closeExportStream, streamId)
    return (await ask(operations.muxExportedVideoAudioFromPath, tempPath, { audioMode: 'copy-source', audioSourcePath: sound })).tempPath
  }
  dialogAnswer = null
  // A cancelled dialog doesn't discard the film: it still waits for another try, or for its page
  // to go.
  expect(await ask(operations.finalizeExportedVideo, { tempPath: await makeFilm(), fileName: 'film.mp4' })).toMatchObject({ canceled: true })
  await makeFilm()
  expect(hasUnsavedExport()).toBe(true)
  closePage()
  // Both films go, the one whose dialog was cancelled and the one that was never offered for
  // saving.
  await eventually(() => expect([hasUnsavedExport(), temporaryFiles()]).toEqual([false, []]))

  vi.stubEnv('HOME', join(userDataDir, 'home'))
  const saving = ask(operations.finalizeExportedVideo, { tempPath: await makeFilm(), fileName: 'late.mp4', toDownloads: true })
  // Closes the page while the save is under way. The host has to wait for the save before it
  // discards the temporary file.
  closePage()
  const { success, path } = await saving
  expect([success, existsSync(path)]).toEqual([true, true])
  await eventually(() => expect([hasUnsavedExport(), temporaryFiles()]).toEqual([false, []]))
})

test('a disk that stands still for a minute holds a film up, and does not end it', async () => {
  const { sessionId } = await ask(operations.nativeVideoExportStart, settings)
  const ffmpeg = await eventually(() => {
    const pid = Number(spawnSync('pgrep', ['-f', `ffmpeg.*${sessionId}`], { encoding: 'utf8' }).stdout)
    // pgrep prints nothing until FFmpeg has started, and Number('') is 0, so this fails and is
    // tried again.
    expect(pid).toBeGreaterThan(0)
    return pid
  })
  // A stopped FFmpeg reads nothing more, so its pipe fills up as it would with a disk that stands
  // still.
  process.kill(ffmpeg, 'SIGSTOP')
  // Only these two are faked. setImmediate stays real, as the step below needs it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // More than the host holds back.
  handlers.get(operations.nativeVideoExportWriteFrames.channel)!(page, { sessionId, requestId: 0, frameDataList: [Buffer.alloc(2 ** 25)] } as never)
  // Gives the host a turn to begin the write, so that a time limit, if it set one, would be
  // counted before the clock moves.
  await new Promise(setImmediate)
  // A limit of a minute or less would fire here and end the export.
  vi.advanceTimersByTime(60_000)
  process.kill(ffmpeg, 'SIGCONT')
  vi.useRealTimers()
  await eventually(() => expect(answers).toEqual([{ sessionId, requestId: 0, success: true }]))
  // The zeros that were sent make no film, so the session is cancelled and not finished.
  await ask(operations.nativeVideoExportCancel, sessionId)
})

test('an FFmpeg that is killed is told in plain words to every write and to the finish', async () => {
  const { sessionId } = await ask(operations.nativeVideoExportStart, settings)
  await send(sessionId, picture.subarray(0, 20_000))
  const ffmpeg = Number(spawnSync('pgrep', ['-f', `ffmpeg.*${sessionId}`], { encoding: 'utf8' }).stdout)
  process.kill(ffmpeg, 'SIGKILL')
  answers.length = 0
  // One that is ending takes pictures for another moment.
  await eventually(() => expect(() => process.kill(ffmpeg, 0)).toThrow('ESRCH'))
  // Waits until every batch is answered, so the writes to a dead FFmpeg must be answered as well
  // and may not hang.
  await send(sessionId)
  // A process ended by a signal has no exit code, hence the "unknown".
  const told = 'FFmpeg exited with code unknown (signal SIGKILL)'
  expect(answers.at(-1)).toMatchObject({ success: false, error: told })
  // The finish answers with the error as text, "Error: " included, while a write gets the message
  // alone.
  expect(await ask(operations.nativeVideoExportFinish, sessionId)).toEqual({ success: false, error: `Error: ${told}` })
  expect(temporaryFiles()).toEqual([])
})

test('a full disk leaves the old film and the new one, which can be saved again', async ({ skip }) => {
  const smallDisk = join(userDataDir, 'small disk')
  // Skipped where no such disk can be mounted.
  if (!mountSmallDisk(smallDisk, '1m')) return skip()
  const old = join(smallDisk, 'film.mp4')
  vi.stubEnv('TAVRIX_SMOKE_EXPORT_OUTPUT', old)
  writeFileSync(old, 'the old film')
  const { streamId, tempPath } = await ask(operations.openExportStream)
  // 2 MiB for a disk of 1 MiB: the film itself lies on the ordinary disk, and only saving it can
  // fail.
  await ask(operations.writeExportStreamChunk, streamId, 0, Buffer.alloc(2 ** 21))
  await ask(operations.closeExportStream, streamId)
  const failure = { success: false, canceled: false, error: 'The disk is full. Free some space and try again.' }
  expect(await ask(operations.finalizeExportedVideo, { tempPath, fileName: 'x.mp4', outputPath: old })).toEqual({ ...failure, message: 'Failed to save exported video' })
  expect(await ask(operations.writeExportedVideoToPath, Buffer.alloc(2 ** 21), old)).toEqual({ ...failure, message: 'Failed to write exported video' })
  // The half-written copy has been removed again, and the old film was not touched.
  expect(readdirSync(smallDisk)).toEqual(['film.mp4'])
  expect(readFileSync(old, 'utf8')).toBe('the old film')

  // Too little room for the film itself: FFmpeg notices only at its end, and then reports success.
  writeFileSync(join(smallDisk, 'filling'), Buffer.alloc(2 ** 20 - 2 ** 14))
  // At most 16 KiB are free now, less than the 60,000 bytes sent below. This time the film is made
  // on the small disk itself, which the message has to name.
  vi.stubEnv('TMPDIR', smallDisk)
  const { sessionId } = await ask(operations.nativeVideoExportStart, settings)
  await send(sessionId, picture.subarray(0, 60_000))
  expect(await ask(operations.nativeVideoExportFinish, sessionId, { audioMode: 'none' })).toMatchObject({ success: false, error: expect.stringContaining(`The disk is full: films are made in ${smallDisk}.`) })
  vi.stubEnv('TMPDIR', temporary)
  rmSync(join(smallDisk, 'filling'))
  expect(readdirSync(smallDisk)).toEqual(['film.mp4'])

  spawnSync('mount', ['-o', 'remount,size=9m', smallDisk])
  // The same temporary film as in the failed save, which must therefore have been left whole and
  // still be known to the host.
  expect(await ask(operations.finalizeExportedVideo, { tempPath, fileName: 'x.mp4', outputPath: old })).toMatchObject({ success: true, path: old })
  expect(statSync(old).size).toBe(2 ** 21)
  expect(readdirSync(smallDisk)).toEqual(['film.mp4'])
  expect(temporaryFiles()).toEqual([])
})

test('the film of an application that was killed goes at the next start, and no other', async () => {
  const { streamId, tempPath } = await ask(operations.openExportStream)
  await ask(operations.closeExportStream, streamId)
  await removeLeftoverTempFolders()
  // This application still runs, so the folder belongs to a living owner and must stay.
  expect(existsSync(tempPath)).toBe(true)
  // No process can have this number, as Linux's process ids end below 4,194,304. The folder now
  // looks like one whose application was killed.
  writeFileSync(join(dirname(tempPath), 'owner'), '99999999')
  await removeLeftoverTempFolders()
  expect(temporaryFiles()).toEqual([])
  // The clean-up removed the folder but not the path from the host's list. This takes it out, so
  // that no unsaved export seems to be left.
  await ask(operations.discardExportedTemp, tempPath)
})

test('a film in page memory replaces a file whole', async () => {
  await mkdir(dirname(target), { recursive: true })
  await writeFile(target, 'old')
  dialogAnswer = join(dirname(target), 'loop.gif')
  // The extension in capitals counts as a GIF like any other.
  expect(await ask(operations.saveExportedVideo, Buffer.from('gif'), 'loop.GIF')).toMatchObject({ success: true, path: dialogAnswer })
  // Sends a bare ArrayBuffer and not a view of it, as a page may send either.
  const write = () => ask(operations.writeExportedVideoToPath, new Uint8Array([1, 2]).buffer, target)
  // Without a dialog the page may not write to a path of its own choice. The variable still names
  // the film on the small disk, not this one.
  expect(await write()).toMatchObject({ success: false, message: 'Failed to write exported video' })
  expect(readFileSync(target, 'utf8')).toBe('old')
  vi.stubEnv('TAVRIX_SMOKE_EXPORT_OUTPUT', target)
  expect(await write()).toMatchObject({ success: true, path: target })
  expect(readFileSync(target)).toEqual(Buffer.of(1, 2))

  // A link that the user has chosen goes on leading to the film.
  dialogAnswer = join(dirname(target), 'link.gif')
  // The user picks a link that leads to the target, so the new film must go there and not replace
  // the link.
  symlinkSync(target, dialogAnswer)
  expect(await ask(operations.saveExportedVideo, Buffer.from('gif'), 'link.gif')).toMatchObject({ success: true })
  expect(readFileSync(target, 'utf8')).toBe('gif')
  // The next test makes the folder anew, without the link and the films of this one.
  await rm(dirname(target), { recursive: true })
})

test('no film takes the place of a file that nobody agreed to lose', async () => {
  const folder = dirname(target)
  const recording = join(folder, 'recording.mp4')
  await mkdir(folder, { recursive: true })
  for (const path of [recording, target]) writeFileSync(path, 'old')
  // A second name for the recording: refusing it means that the link is followed before the
  // comparison.
  symlinkSync(recording, join(folder, 'link.mp4'))
  // Makes the recording part of the open project, which is what protects it here.
  await approveRecordingSession(recording, null)
  const error = 'The open project is made of this file. Choose another name.'
  const answers = {
    'recording.mp4': { success: false, error },
    'link.mp4': { success: false, error },
    // The dialog saw no such file: it has asked nothing.
    film: { success: true, path: join(folder, 'film (2).mp4') },
  }
  for (const [name, answer] of Object.entries(answers)) {
    dialogAnswer = join(folder, name)
    expect(await ask(operations.saveExportedVideo, Buffer.from('new'), 'film.mp4'), name).toMatchObject(answer)
  }
  // Both old files still have their text, the project's recording and the film that the dialog
  // never asked about.
  expect([recording, target].map((path) => readFileSync(path, 'utf8'))).toEqual(['old', 'old'])
})
