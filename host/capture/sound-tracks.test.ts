/*
 * Checks with real files and a real FFmpeg what becomes of the sound of a take: a narration is
 * cleaned, fitted to the film's time, kept raw when cleaning fails, rescued after a crash and
 * found again beside its video. Every test begins with an emptied recordings folder holding one
 * silent film, so the names of all tracks follow from that film's name. Narrations come in whole
 * through `storeMicrophoneSidecar`, or in pieces that are opened, appended and then finished,
 * discarded or broken off; the second way needs a running capture, which is shared state and is
 * set back in `finally`. Tracks are mostly judged by decoding them and measuring length, loudness
 * or the times of beeps.
 */
import { userDataDir } from '../../testing/own-user-data'
import { execFileSync, spawnSync } from 'node:child_process'
import { chmod, copyFile, mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../testing/eventually'
import { writeShortVideo } from '../../testing/short-video'
import { mountDiskToPullOut } from '../../testing/small-disk'
import type { MicrophoneSidecarMeta } from '../../bridge/records'
import type { Desktop, DesktopWindow } from '../../desktop/desktop'
import { useDesktop } from '../running-desktop'
import { isServableMediaPath } from '../media/approved-media'
import { getVideoAudioFallbackPaths } from '../library/companion-audio'
import { getFfmpegPath } from '../media/ffmpeg'
import { buildMicrophoneTiming } from './microphone-timing'
import {
  finishMicrophoneRecording, microphoneFilters, noteMicrophoneRecording, openMicrophoneRecording, rescueNarrations, storeMicrophoneSidecar,
} from './microphone-side-track'
import { lastNativeCaptureDiagnostics } from './native-diagnostics'
import { appendPageRecording, discardPageRecording } from './page-recordings'
import { appendRecordingDiagnostics } from './recording-diagnostics'
import { listRecordings } from '../library/recording-library'
import { setRunningCapture } from './running-capture'
import { muxNativeWindowsRecording, setPendingWindowsRecording } from './windows-mux'

// Vitest lifts this above the imports, so the modules under test get it as well. It offers this
// one function; a module that used another export of the real one would fail.
vi.mock('./cursor-telemetry', () => ({ persistPendingCursorTelemetry: async () => {} }))

const folder = join(userDataDir, 'recordings')
const at = (name: string) => join(folder, name)
const video = at('recording-1000000000001.mp4')
/**
 * This film and the silent one lie outside `folder`, which is emptied before each test, so making
 * them once is enough.
 */
const withSound = join(userDataDir, 'with-sound.mp4')
const silent = join(userDataDir, 'silent.mp4')
/**
 * Taken while the PATH is still untouched: the limited FFmpeg further down hands its work over to
 * this one.
 */
const ffmpeg = getFfmpegPath()
/**
 * Three seconds of a steady tone. It is filled in `beforeAll`, so the tables of `test.each`, which
 * are built earlier, cannot use it.
 */
let narration: Buffer
const readJson = async (path: string) => JSON.parse(await readFile(path, 'utf8'))

beforeAll(async () => {
  await writeShortVideo(silent, 1)
  await writeShortVideo(withSound, 1, ['-f', 'lavfi', '-i', 'sine=duration=1', '-map', '0', '-map', '1'])
  // `-live 1` writes WebM as a stream, without a length in its header, much as a browser's
  // recorder delivers it.
  narration = execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'sine=300:duration=3', '-c:a', 'libopus', '-f', 'webm', '-live', '1', '-'])
})
beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // The stub knows `windows` and nothing else; the cast hides that from the compiler, so code that
  // asks more of the desktop fails when it runs.
  useDesktop({ windows: () => [] } as unknown as Desktop)
  await rm(folder, { recursive: true, force: true })
  await mkdir(folder, { recursive: true })
  await copyFile(silent, video)
})
afterEach(() => {
  // The spies and the changed environment, the PATH among it, would otherwise reach into the next
  // test.
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

/**
 * ffprobe prints rate and duration as strings but channels as a number, which is why the tests
 * compare '48000' with quotes and put `Number` around durations.
 */
const probeSound = (path: string) => JSON.parse(execFileSync('ffprobe', [
  '-v', 'error', '-show_entries', 'stream=codec_name,sample_rate,channels,duration', '-of', 'json', path,
], { encoding: 'utf8' })).streams[0]

test('a microphone recording becomes a clean side track with its timing beside it', async () => {
  const meta: MicrophoneSidecarMeta = { startDelayMs: 120.4, browserMicrophoneProfile: 'processed' }
  // The video may be named by a file URL; the answer is a plain path. The delay of 120.4 ms is
  // stored rounded, as 120.
  expect(await storeMicrophoneSidecar(narration, `file://${video}`, meta)).toEqual({ success: true, path: at('recording-1000000000001.mic.wav') })
  expect(probeSound(at('recording-1000000000001.mic.wav'))).toMatchObject({ codec_name: 'pcm_s16le', sample_rate: '48000', channels: 1, duration: expect.stringMatching(/^3\.0/) })
  expect(await readFile(at('recording-1000000000001.mic.wav.json'), 'utf8')).toBe('{"startDelayMs":120,"browserMicrophoneProfile":"processed"}')
  const { latest } = await readJson(at('recording-1000000000001.recording-diagnostics.json'))
  expect(latest).toMatchObject({
    backend: 'browser-store', phase: 'mic-sidecar', details: { sourceBytes: narration.length, sourceWebmPath: null },
    media: { video: { exists: true, containerDurationSeconds: 1, stream: { frameCount: 10, frameRate: 10 } }, systemAudio: null, microphone: { startDelayMs: 120 } },
  })
  // Nothing else may stay behind: neither the WebM that came in nor a temporary file.
  expect((await readdir(folder)).sort()).toEqual(['mp4', 'mic.wav', 'mic.wav.json', 'recording-diagnostics.json'].map((end) => `recording-1000000000001.${end}`).sort())

  // Blanks around the word and its capital letter do not matter. From here to the end of the test
  // the source is kept beside the cleaned track.
  vi.stubEnv('TAVRIX_KEEP_RECORDING_AUDIO_SIDECARS', ' Yes ')
  await storeMicrophoneSidecar(narration, video, {})
  expect(await readFile(at('recording-1000000000001.mic.source.webm'))).toEqual(narration)
  // What was heard before the first picture is cut off.
  await storeMicrophoneSidecar(narration, video, { leadMs: 500 })
  // 3 s less a lead of 500 ms leaves 2.5 s; the 1 allows a difference of 0.05 s.
  expect(Number(probeSound(at('recording-1000000000001.mic.wav')).duration)).toBeCloseTo(2.5, 1)
  // A microphone that was exchanged leaves a gap; what comes after it stays at its time.
  const withGap = execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'sine=300:duration=3', '-af', "aselect='not(between(t,1,2))'", '-c:a', 'libopus', '-f', 'webm', '-live', '1', '-'])
  // The filter drops the samples between 1 s and 2 s but leaves the later ones their times. Joined
  // end to end they would last 2 s, so a length of 3 s shows that the gap was filled.
  await storeMicrophoneSidecar(withGap, video, {})
  expect(Number(probeSound(at('recording-1000000000001.mic.wav')).duration)).toBeCloseTo(3, 1)
})

test('a quiet voice without gain control is lifted from its first word on, and no other', () => {
  // Nothing is heard between the words, as behind a headset with a gate.
  const words = "aevalsrc='0.05*sin(2*PI*300*t)*lt(mod(t,1),0.5)':s=48000:d=8"
  // `volumedetect` reports in FFmpeg's ordinary log on stderr, so the log must not be turned down
  // here. If the filters fail there is no such line, and reading the match throws.
  const loudnessOf = (profile: string, fromSec: number) => {
    const { stderr } = spawnSync(ffmpeg, ['-hide_banner', '-f', 'lavfi', '-i', words, '-af', `${microphoneFilters(profile)},atrim=start=${fromSec}:duration=0.5,volumedetect`, '-f', 'null', '-'], { encoding: 'utf8' })
    return Number(/mean_volume: (-?[\d.]+)/.exec(stderr)![1])
  }
  // Each word fills the first half of its second, so the pieces from 0 s and from 7 s, half a
  // second long, both hold nothing but tone. A gain that had to rise slowly would make the first
  // one quieter than the last by more than 1 dB.
  const [first, last] = [0, 7].map((fromSec) => loudnessOf('no-agc', fromSec))
  expect(Math.abs(first - last)).toBeLessThan(1)
  // The other two profiles leave the same word more than 15 dB quieter, which is less than a fifth
  // of the amplitude.
  for (const profile of ['raw', 'processed']) expect(last - loudnessOf(profile, 7)).toBeGreaterThan(15)
})

/** A recorder's file with a beep at each of these times. `stamp`: when a packet really came, in terms of FFmpeg's "setts". */
function recordBeeps(atMs: number[], lengthMs: number, stamp = 'TS'): Buffer {
  // Each `between` is 1 during its 200 ms and 0 elsewhere, so the sum switches the tone on and
  // off: 700 becomes `between(t,0.7,0.9)`.
  const loud = atMs.map((start) => `between(t,${start / 1000},${start / 1000 + 0.2})`).join('+')
  const beeps = execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `aevalsrc='0.4*sin(2*PI*500*t)*(${loud})':s=48000:d=${lengthMs / 1000}`,
    '-c:a', 'libopus', '-f', 'webm', '-'], { maxBuffer: 1 << 26 })
  // Only on a copy does every FFmpeg count the stamps in milliseconds.
  return execFileSync('ffmpeg', ['-v', 'error', '-i', '-', '-c', 'copy', '-bsf:a', `setts=ts='${stamp}'`, '-f', 'webm', '-live', '1', '-'], { input: beeps, maxBuffer: 1 << 26 })
}

function beepsIn(path: string): number[] {
  // At 8000 samples of two bytes a second, a recording of 81 s takes about 1.3 million bytes, more
  // than Node's usual limit of 1 MiB for a program's output.
  const sound = execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-ac', '1', '-ar', '8000', '-f', 's16le', '-'], { maxBuffer: 1 << 26 })
  const found: number[] = []
  for (let sample = 0; sample < sound.length / 2; sample++) {
    // Dividing by 8 turns a sample's number into milliseconds. A beep peaks near 13,000, far above
    // 3000. Loud samples within 500 ms of the last noted start belong to the same beep, so beeps
    // must begin further apart than that; `-Infinity` lets the first one through.
    if (Math.abs(sound.readInt16LE(sample * 2)) > 3000 && sample / 8 - (found.at(-1) ?? -Infinity) > 500) found.push(sample / 8)
  }
  return found
}

/** All of it came in one piece, so long after the recorder's start. */
const cameAfter = (recordedElapsedMs: number, recorded: Buffer) => ({
  chunkEvents: [{ index: 0, size: recorded.length, elapsedMs: recordedElapsedMs, recordedElapsedMs, deltaMs: null }],
})
/**
 * Kept by name because the rows below need the bytes and their length. The first has beeps at 700
 * and 1700 ms: its 4000 ms of sound were all there after 5280 ms, so 1280 are missing at the front
 * and 700 belongs near 2000. The second has 1700 and 2700: 4000 ms came within 3480, 520 too many,
 * and with the film starting at 300 the first beep belongs near 900.
 */
const twoBeeps = [700, 1700].map((first) => recordBeeps([first, first + 1000], 4000))

/**
 * Eighty beeps are needed for a clock that is slightly off: 0.2 % makes 2 ms after the first
 * second but 160 ms after the last, far beyond the tolerance.
 */
const seconds = Array.from({ length: 80 }, (_, second) => (second + 1) * 1000)

// A row holds its title, the recording, what the page tells of it and where the beeps must be, in
// milliseconds of the film. Stretches are the parts of the recording that were filmed, joined
// without their gaps. In the first row 2000 lies 1000 into the first stretch; 4000 comes after its
// 2000 ms and 500 of the second, giving 2500; 7000 comes after 2000 and 1500 and 1500 more, giving
// 5000. A jump in the stamps of later packets must survive as silence, as with the 70 ms that turn
// 3000 into 3070.
test.each([
  ['what the recorder added before the film and at its pauses is gone', recordBeeps([2000, 4000, 7000], 8000),
    { stretches: [{ startMs: 1000, endMs: 3000 }, { startMs: 3500, endMs: 5000 }, { startMs: 5500 }], browserMicrophoneProfile: 'no-agc' as const }, [1000, 2500, 5000]],
  ['the first sound came 1.3 s after the start', twoBeeps[0], { stretches: [{ startMs: 0 }], ...cameAfter(5280, twoBeeps[0]) }, [2000, 3000]],
  ['at first more sound came than time had passed', twoBeeps[1], { stretches: [{ startMs: 300 }], ...cameAfter(3480, twoBeeps[1]) }, [900, 1900]],
  ['more sound came only at first', twoBeeps[1], { stretches: [{ startMs: 300 }], chunkEvents: [
    { index: 0, size: 2000, elapsedMs: 0, deltaMs: null }, { index: 1, size: twoBeeps[1].length - 2000, elapsedMs: 3480, deltaMs: 3480 },
  ] }, [900, 1900]],
  ["the microphone's clock is 0.2 % off", recordBeeps(seconds, 81_000, 'TS*1.002'), { stretches: [{ startMs: 0 }] }, seconds.map((ms) => ms * 1.002)],
  ['a busy machine lost 70 ms of it', recordBeeps([1000, 3000, 4000], 5000, 'TS+gte(N,100)*70'), { stretches: [{ startMs: 0 }] }, [1000, 3070, 4070]],
  ['a microphone that has just been opened is stamped too early at first', recordBeeps([100, 900, 1700, 3000], 4000, 'TS+20*clip(N-30,0,20)'),
    { stretches: [{ startMs: 0 }] }, [500, 1300, 2100, 3400]],
  ['it gave nothing for a while soon after that', recordBeeps([100, 1000, 3000], 4000, 'TS+gte(N,40)*400'), { stretches: [{ startMs: 0 }] }, [100, 1400, 3400]],
])('each word stands where it was said: %s', async (_what, recorded, meta, expected) => {
  const { path } = await storeMicrophoneSidecar(recorded, video, meta)
  const heard = beepsIn(path!)
  // The number is checked first, because a lost or doubled beep would set each later one against
  // the wrong time.
  expect(heard).toHaveLength(expected.length)
  // The worst beep decides. 25 ms is little more than one Opus packet of 20 ms.
  expect(Math.max(...heard.map((ms, index) => Math.abs(ms - expected[index])))).toBeLessThan(25)
})

/** An FFmpeg that lacks something, in front of the real one. */
async function useLimitedFfmpeg(refusedArgument: string): Promise<void> {
  // The script joins all its arguments and gives up when the refused word is anywhere among them;
  // other calls go on to the real program. A second call overwrites the script, so the last
  // refusal alone holds.
  const programs = join(userDataDir, 'programs')
  await mkdir(programs, { recursive: true })
  await writeFile(join(programs, 'ffmpeg'), `#!/bin/sh\ncase "$*" in *${refusedArgument}*) echo "No such filter" >&2; exit 1;; esac\nexec ${ffmpeg} "$@"\n`)
  // A newly written file is not executable, and the search along the PATH would pass it by.
  await chmod(join(programs, 'ffmpeg'), 0o755)
  // This reaches just those calls that look `ffmpeg` up on the PATH from now on, the tests' own
  // included.
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
}

test('the only copy of a narration survives filters that fail and sound that cannot be converted', async () => {
  // Without this filter the cleaning as planned fails, yet a WAV of full length must still come
  // out.
  await useLimitedFfmpeg('adeclick')
  expect(await storeMicrophoneSidecar(narration, video, { startDelayMs: 5 })).toEqual({ success: true, path: at('recording-1000000000001.mic.wav') })
  expect(Number(probeSound(at('recording-1000000000001.mic.wav')).duration)).toBeCloseTo(3, 1)

  // Now no WAV can be written at all, so the recording itself becomes the track, byte for byte.
  await useLimitedFfmpeg('pcm_s16le')
  expect(await storeMicrophoneSidecar(narration, video, { startDelayMs: 5 })).toEqual({ success: true, path: at('recording-1000000000001.mic.webm') })
  expect(await readFile(at('recording-1000000000001.mic.webm'))).toEqual(narration)
  // The WAV of the first half of this test must be gone, or the older sound would lie beside the
  // newer.
  expect(await stat(at('recording-1000000000001.mic.wav')).catch(() => null)).toBeNull()
  expect(await getVideoAudioFallbackPaths(video)).toEqual({
    success: true, paths: [at('recording-1000000000001.mic.webm')], startDelayMsByPath: { [at('recording-1000000000001.mic.webm')]: 5 },
  })
})

test.each([
  ['cleaned', '', 'mic.wav'],
  ['that cannot be cleaned', 'pcm_s16le', 'mic.webm'],
])('a narration %s is on its disk before the recording of it goes', async (_which, refusedArgument, track) => {
  const disk = join(userDataDir, `disk of ${track}`)
  const pullOut = mountDiskToPullOut(disk)
  // Where no such disk can be mounted the test ends here and passes without having checked
  // anything.
  if (!pullOut) return
  if (refusedArgument) await useLimitedFfmpeg(refusedArgument)
  const film = join(disk, 'recording-1000000000001.mp4')
  await copyFile(silent, film)
  // Puts the film on the disk for good, so that what is tested is whether the narration was
  // written through as well.
  spawnSync('sync', ['-f', film])
  expect(await storeMicrophoneSidecar(narration, film, { leadMs: 500 })).toMatchObject({ success: true })
  const left = join(userDataDir, `left of ${track}`)
  pullOut(left)
  // The reading may go through the limited FFmpeg too; it asks for `s16le`, which does not contain
  // the refused `pcm_s16le`.
  const heard = execFileSync('ffmpeg', ['-v', 'quiet', '-i', join(left, `recording-1000000000001.${track}`), '-f', 's16le', '-ac', '1', '-ar', '8000', '-'])
  // One second is 8000 samples of two bytes, 16,000 in all. About 2.5 s should be left after the
  // lead of 500 ms.
  expect(heard.length / 16_000).toBeGreaterThan(2)
})

test('a narration whose conversion was cut off with the application is back after the next start', async () => {
  // What a kill in the middle leaves.
  await writeFile(at('recording-1000000000001.mic.source.webm.tmp'), narration)
  // The timing already has the name that belongs to the rescued track, so the delay of 120 ms is
  // found without moving it. The WAV beside it is four bytes of a conversion that had just begun.
  await writeFile(at('recording-1000000000001.mic.webm.json'), '{"startDelayMs":120}')
  await writeFile(at('recording-1000000000001.mic.wav'), 'RIFF')
  await rescueNarrations()
  const track = at('recording-1000000000001.mic.webm')
  // The begun WAV must not be offered: the rescued WebM is the sole track.
  expect(await getVideoAudioFallbackPaths(video)).toEqual({ success: true, paths: [track], startDelayMsByPath: { [track]: 120 } })
  expect(await readFile(track)).toEqual(narration)
})

test('a rescued narration begins with the film, without what was heard before it', async () => {
  // Silence until the film began, then a tone; the kill came in the middle of a piece.
  const early = execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', "aevalsrc='0.5*sin(2*PI*400*t)*gte(t,1.5)':s=48000:d=4", '-c:a', 'libopus', '-f', 'webm', '-live', '1', '-'])
  // Leaving off the last 100 bytes ends the file within a piece, and what came before must still
  // be readable.
  await writeFile(at('recording-1000000000001.mic.source.webm.tmp'), early.subarray(0, early.length - 100))
  // The lead of 1500 ms is known to the rescue from this file alone; the silence before the tone
  // is just as long.
  await writeFile(at('recording-1000000000001.mic.webm.json'), JSON.stringify(buildMicrophoneTiming({ startDelayMs: 0, leadMs: 1500 })))
  await rescueNarrations()
  const heard = execFileSync('ffmpeg', ['-v', 'quiet', '-i', at('recording-1000000000001.mic.webm'), '-f', 's16le', '-ac', '1', '-ar', '8000', '-'])
  const loudFrom = Array.from({ length: heard.length / 2 }, (_, index) => Math.abs(heard.readInt16LE(index * 2))).findIndex((value) => value > 3000)
  expect(loudFrom / 8000).toBeLessThan(0.05)
  // 4 s less the lead would be 2.5 s; the margin is for the piece that was cut short.
  expect(heard.length / 16_000).toBeGreaterThan(2.2)
})

test('a narration that broke off after a pause is rescued in step with the film', async () => {
  // Its first sound came 1.3 s after the start; the second beep fell into the pause.
  const recorded = recordBeeps([700, 1700, 2700], 4000)
  let crash = () => {}
  // The stub keeps the listener it was given last, whatever its event, so that calling `crash`
  // plays the end of the page.
  const page = { isGone: () => false, on: (_name: string, listener: () => void) => ((crash = listener), () => {}) } as unknown as DesktopWindow
  // Not awaited, since the capture is set before that function first waits; opening a narration
  // needs it for the video's place.
  setRunningCapture({ videoPath: video, startedAtMs: 0, windowPicture: null })
  try {
    const { recordingId } = await openMicrophoneRecording(page, { leadMs: 1000 })
    await appendPageRecording(recordingId!, recorded)
    const stretches = [{ startMs: 1000, endMs: 2500 }, { startMs: 3500 }]
    await noteMicrophoneRecording(recordingId!, { leadMs: 1000, stretches, ...cameAfter(5280, recorded) })
  } finally {
    setRunningCapture(null)
  }
  crash()
  // The rescue goes on in the background after the crash. The temporary file's disappearance is
  // the sign that it is done.
  await eventually(async () => expect(await readdir(folder)).not.toContain('recording-1000000000001.mic.source.webm.tmp'))
  const beeps = beepsIn(at('recording-1000000000001.mic.webm'))
  expect(beeps).toHaveLength(2)
  for (const [index, ms] of [1000, 2000].entries()) expect(Math.abs(beeps[index] - ms)).toBeLessThan(25)
})

test('a narration is on disk while it is recorded, whatever ends its page or the host', async () => {
  const track = at('recording-1000000000001.mic.webm')
  const arriving = at('recording-1000000000001.mic.source.webm.tmp')
  const narrationFiles = async () => (await readdir(folder)).filter((name) => name.includes('.mic.')).sort()
  // Listeners are kept by the name of their event, so that the test can let the page crash by
  // calling one.
  const events: Record<string, () => void> = {}
  const page = { isGone: () => false, on: (name: string, listener: () => void) => ((events[name] = listener), () => {}) } as unknown as DesktopWindow
  // Without a running capture there is no video to lay the narration beside, so opening is
  // refused.
  expect(await openMicrophoneRecording(page, {})).toMatchObject({ success: false })
  setRunningCapture({ videoPath: video, startedAtMs: 0, windowPicture: null })
  const record = async (bytes: Buffer) => {
    const { recordingId } = await openMicrophoneRecording(page, { startDelayMs: 120 })
    // The pieces are appended one after the other, as their order is the order of the file; the
    // last may be shorter than 4000 bytes.
    for (let start = 0; start < bytes.length; start += 4000) await appendPageRecording(recordingId!, bytes.subarray(start, start + 4000))
    return recordingId!
  }
  try {
    const stopped = await record(narration)
    // All of it is on disk before anything was finished. The rescue that follows must leave this
    // file alone, as it is still being recorded.
    expect(await readFile(arriving)).toEqual(narration)
    // The start-up may still be tidying.
    await rescueNarrations()
    expect(await finishMicrophoneRecording(stopped, video, { startDelayMs: 130 })).toEqual({ success: true, path: at('recording-1000000000001.mic.wav') })
    expect(Number(probeSound(at('recording-1000000000001.mic.wav')).duration)).toBeCloseTo(3, 1)
    // The delay told at the end, 130, wins over the 120 given when the recording was opened.
    expect((await readJson(at('recording-1000000000001.mic.wav.json'))).startDelayMs).toBe(130)
    expect(await narrationFiles()).toEqual(['recording-1000000000001.mic.wav', 'recording-1000000000001.mic.wav.json'])
    for (const name of await narrationFiles()) await rm(at(name))

    await discardPageRecording(await record(narration))
    // A discarded narration takes its timing file with it.
    expect(await narrationFiles()).toEqual([])

    // Four fifths of 3 s are 2.4 s, cut wherever the byte falls, so more than 2 s must still be
    // heard after the rescue.
    const most = narration.subarray(0, Math.floor(narration.length * 0.8))
    await record(most)
    events.crashed()
    await eventually(async () => expect(await narrationFiles()).toEqual(['recording-1000000000001.mic.webm', 'recording-1000000000001.mic.webm.json']))
    expect(await getVideoAudioFallbackPaths(video)).toEqual({ success: true, paths: [track], startDelayMsByPath: { [track]: 120 } })
    const heard = execFileSync('ffmpeg', ['-v', 'quiet', '-i', track, '-f', 's16le', '-ac', '1', '-ar', '8000', '-'])
    expect(heard.length / 16_000).toBeGreaterThan(2)
    // Until the capture has ended its video is marked as a file in work. Then the film is listed
    // and its narration is no entry of its own.
    setRunningCapture(null)
    expect((await listRecordings()).entries.map(({ path }) => path)).toEqual([video])
  } finally {
    setRunningCapture(null)
  }
})

test('the timing file keeps what is valid and says whether sound may be missing', () => {
  // `deltaMs` is the wait for a piece by the clock, `recordedDeltaMs` the one without pauses;
  // unless told otherwise both are the same.
  const chunk = (index: number, deltaMs: number | null, recordedDeltaMs = deltaMs) => ({ index, size: 10, elapsedMs: index * 250, deltaMs, recordedDeltaMs })
  const timing = (meta: object) => buildMicrophoneTiming(meta).chunkTiming as Record<string, unknown>
  // The last piece came after 900 ms by the clock but after 250 of recording. That makes one gap
  // of the first kind and none of the second, and the pause of 650 ms explains the difference.
  const events = [chunk(0, null), chunk(1, 250), chunk(2, 900, 250)]
  const pause = { startElapsedMs: 300, endElapsedMs: 950, durationMs: 650 }
  expect(timing({ chunkEvents: events, pauseIntervals: [pause] })).toMatchObject({
    status: 'pause-accounted', thresholdMs: 625, eventCount: 3, pausedDurationMs: 650, maxWallClockDeltaMs: 900, wallClockGapCount: 1, recordedGapCount: 0,
    wallClockGaps: [{ index: 2, deltaMs: 900, elapsedMs: 500 }],
  })
  // Here the recorded wait is 900 ms as well, so a pause does not excuse it.
  expect(timing({ chunkEvents: [chunk(0, 900)], pauseIntervals: [pause] }).status).toBe('needs-review')
  expect(timing({ chunkEvents: events, mediaRecorder: { timesliceMs: 100 } })).toMatchObject({ status: 'ok', thresholdMs: 600 })
  // Many pieces must be counted too: spreading so many values into the arguments of one call, as
  // with `Math.max`, can overflow the stack.
  expect(timing({ chunkEvents: Array.from({ length: 200_000 }, (_, index) => chunk(index, 700)) })).toMatchObject({ recordedGapCount: 200_000 })
  // Each bad value is left out by itself and the good ones beside it stay: a negative delay, a
  // profile that is a number, a nested setting, a text as timeslice. A device without an id is
  // dropped, one without a label gets an empty one.
  expect(buildMicrophoneTiming({
    startDelayMs: -1, browserMicrophoneProfile: 7, mediaTrackSettings: { sampleRate: 48000, nested: {} }, audioInputDevices: [{ label: 'x' }, { deviceId: 'a' }],
    mediaRecorder: { mimeType: 'audio/webm', timesliceMs: 'often' }, chunkEvents: [{ index: 0 }, null], pauseIntervals: 'none',
  })).toEqual({ mediaTrackSettings: { sampleRate: 48000 }, audioInputDevices: [{ deviceId: 'a', label: '' }], mediaRecorder: { mimeType: 'audio/webm' } })
  expect(buildMicrophoneTiming(null)).toEqual({})
})

test('finds the sound tracks that a video needs beside its own', async () => {
  for (const track of ['system.wav', 'mic.wav', 'mic.m4a']) await writeFile(at(`recording-1000000000001.${track}`), 'sound')
  // A file without content is no track, so the WAV is chosen for the system's sound.
  await writeFile(at('recording-1000000000001.system.m4a'), '')
  // The mark before the brace is a byte order mark, which `JSON.parse` alone refuses; the reader
  // has to take it off. 33.4 is rounded to 33.
  await writeFile(at('recording-1000000000001.mic.wav.json'), '\ufeff{"startDelayMs":33.4}')
  const tracks = (...names: string[]) => names.map((name) => at(`recording-1000000000001.${name}`))
  expect(await getVideoAudioFallbackPaths(video)).toEqual({
    success: true, paths: tracks('mic.m4a', 'system.wav', 'mic.wav'), startDelayMsByPath: { [at('recording-1000000000001.mic.wav')]: 33 },
  })
  for (const path of tracks('mp4', 'mic.m4a', 'system.wav')) expect(await isServableMediaPath(path)).toBe(true)

  await copyFile(withSound, video)
  // Now the film has a sound of its own: it is listed first and takes the place of the system's
  // track, while both microphone tracks stay.
  expect((await getVideoAudioFallbackPaths(video)).paths).toEqual(tracks('mp4', 'mic.m4a', 'mic.wav'))
  for (const track of ['mic.wav', 'mic.m4a']) await rm(at(`recording-1000000000001.${track}`))
  // With no microphone left the film's own sound is enough, and nothing has to be played beside
  // it.
  expect((await getVideoAudioFallbackPaths(video)).paths).toEqual([])
  expect(await getVideoAudioFallbackPaths('')).toEqual({ success: true, paths: [], startDelayMsByPath: {} })
})

test('the last step of a Windows recording places its sound tracks once and never loses a valid video', async () => {
  const elsewhere = join(userDataDir, 'temporary')
  await mkdir(elsewhere, { recursive: true })
  await writeFile(join(elsewhere, 'system.wav'), 'sound')
  await writeFile(join(elsewhere, 'orphan.wav'), 'sound')
  // One track is there, one is missing and one is left over; the missing one must not make the
  // step fail.
  setPendingWindowsRecording({
    videoPath: video, systemAudioPath: join(elsewhere, 'system.wav'), microphonePath: join(elsewhere, 'missing.wav'), orphanedMicrophonePath: join(elsewhere, 'orphan.wav'),
  })
  expect(await muxNativeWindowsRecording(1000)).toMatchObject({ success: true, path: video })
  expect(await readFile(at('recording-1000000000001.system.wav'), 'utf8')).toBe('sound')
  // The system's sound was moved beside the video, and the left-over one does not stay here
  // either.
  expect(await readdir(elsewhere)).toEqual([])
  const { events } = await readJson(at('recording-1000000000001.recording-diagnostics.json'))
  expect(events.map((event: { phase: string }) => event.phase)).toEqual(['mux-start', 'mux-complete'])
  // The missing microphone is not among the inputs, and 5 is the length of the word 'sound'.
  expect(events[1]).toMatchObject({ backend: 'windows-wgc', details: { mux: { muxed: false, audioInputs: ['system'], audio: { system: { sizeBytes: 5 } } } } })
  expect(lastNativeCaptureDiagnostics()).toMatchObject({ phase: 'mux', outputPath: video })
  // The first call used up the pending recording, so a second one finds nothing and places nothing
  // twice.
  expect(await muxNativeWindowsRecording(1000)).toEqual({ success: false, message: 'No native Windows video pending for mux' })

  // These nine bytes are the 9 that the diagnostics report below: the file is refused as too small
  // and is still there to be measured.
  await writeFile(video, 'too short')
  setPendingWindowsRecording({ videoPath: video, systemAudioPath: null, microphonePath: null, orphanedMicrophonePath: null })
  expect(await muxNativeWindowsRecording()).toEqual({
    success: false, message: 'Failed to mux native Windows recording', error: expect.stringMatching(/too small/),
  })
  expect(lastNativeCaptureDiagnostics()).toMatchObject({ fileSizeBytes: 9, error: expect.stringMatching(/too small/) })
})

test('the record of a take starts anew when it cannot be read, and keeps the end of long output', async () => {
  const path = at('recording-1000000000001.recording-diagnostics.json')
  // The first cannot be parsed; the second can, but has another version and an event that is no
  // object. Both are replaced, not added to.
  for (const broken of ['{', '{"version":2,"events":[1]}']) {
    await writeFile(path, broken)
    // Of 17,000 characters the last 12,000 are kept, exactly the run of b, so a cut that is one
    // off would show. The video named here does not exist, and the entry is written all the same.
    await appendRecordingDiagnostics(video, { phase: 'stop', outputPath: at('gone.mp4'), processOutput: `${'a'.repeat(5000)}${'b'.repeat(12_000)}` })
    const record = await readJson(path)
    expect(record.events).toHaveLength(1)
    expect(record.latest.processOutput).toBe(`${'b'.repeat(12_000)}\n[tavrix: truncated to last 12000 chars]`)
  }
  await appendRecordingDiagnostics(video, { phase: 'stop', microphonePath: at('gone.wav') })
  // A record that can be read is continued: the entry left by the loop stays first, and a missing
  // microphone file is noted as such.
  expect(await readJson(path)).toMatchObject({ version: 1, videoPath: video, events: [{}, { media: { microphone: { exists: false } } }] })
})
