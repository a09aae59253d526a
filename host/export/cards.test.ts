/*
 * Runs the export of cards from the page's side: operations are called through the handlers that
 * the host registers, with a fake desktop but real FFmpeg. Films and card pictures of plain
 * colours and tones go in, and the saved file is decoded again into runs of colours and stretches
 * of sound that can be compared. The handlers are registered once for all tests, while the answer
 * of the save dialog is set anew before each. The tests write the same film and the same saved
 * file over and over and look for leftovers in one shared temporary folder, so they have to run
 * one after the other.
 */
import { userDataDir } from '../../testing/own-user-data'
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { EncodedPacketSink, FilePathSource, Input, MP4 } from 'mediabunny'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { appApiOperations as operations } from '../../bridge/operations'
import type { Desktop, DesktopWindow, PageChannels } from '../../desktop/desktop'
import { endOfWork, noteWork } from '../../testing/work-under-way'
import { useChannels } from '../bridge'
import { mountSmallDisk } from '../../testing/small-disk'
import { approveMediaOfCurrentVideo, approveMediaPath, replaceApprovedMediaPaths } from '../media/approved-media'
import { getFfmpegPath } from '../media/ffmpeg'
import { useDesktop } from '../running-desktop'
import { removeLeftoverTempFolders } from '../storage/temp-folders'
import { placeCardSounds, type CardSoundPlace } from './card-join'
import { registerExportIpc } from './export-ipc'

/**
 * The tests of fitting depend on this 3:2 shape: a square clip becomes 64 pixels wide with bars of
 * 16 at the left and right, and a 16:9 clip 54 high with bars of 5 above and below.
 */
const WIDTH = 96
const HEIGHT = 64
const FPS = 30
const temporary = join(userDataDir, 'tmp')
const handlers = new Map<string, (page: DesktopWindow, ...args: never[]) => unknown>()
const saved = join(userDataDir, 'saved.mp4')
let dialogAnswer: string | null
/**
 * What the save dialog was last asked to suggest.
 */
let offeredPath: string | undefined

const page = { isGone: () => false, on: () => () => {}, send: () => {} } as unknown as DesktopWindow

// eslint-disable-next-line @typescript-eslint/no-explicit-any -- each operation answers something else
const ask = (operation: { channel: string }, ...args: unknown[]): Promise<any> => noteWork(Promise.resolve(handlers.get(operation.channel)!(page, ...(args as never[]))))
/**
 * Counts only names with the application's prefix, so a test can put a folder of its own beside
 * them.
 */
const temporaryFiles = () => readdirSync(temporary).filter((name) => name.startsWith('tavrix-'))
/**
 * Throws when FFmpeg fails. Raw pictures and sound come back through its standard output, which
 * would soon exceed Node's default limit of 1 MiB.
 */
const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-y', '-v', 'error', ...args], { maxBuffer: 2 ** 28 })

beforeAll(() => {
  mkdirSync(temporary)
  // Node's tmpdir() reads this variable at each call, so folders made from now on land where the
  // tests can list them.
  vi.stubEnv('TMPDIR', temporary)
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // The dialog notes the path it is offered and answers with what dialogAnswer holds at that
  // moment, so a test may change it between two exports.
  useDesktop({ windows: () => [], dialogs: { save: async ({ path }: { path: string }) => ((offeredPath = path), dialogAnswer) }, system: { keepAwake: () => () => {} } } as unknown as Desktop)
  // Handlers of all three kinds go into one map by channel, from which ask takes them. The
  // function returned is the one for unregistering, which does nothing here.
  const keep = (channel: string, handler: never) => (handlers.set(channel, handler), () => {})
  useChannels({ answer: keep, listen: keep, answerSync: keep } as unknown as PageChannels)
  registerExportIpc()
  // The user has picked these.
  for (const name of ['clip.webm', 'clip.mp4', 'clip.avi', 'clip.mov', 'long.mp4', 'noise.mp4', 'recording-1700000000000.mp4']) approveMediaPath(join(userDataDir, name))
  // Five seconds outlast the cards that use this sound, so it never ends before its card. The
  // height of 0.5 is the level that soundsIn is expected to find again.
  ffmpeg('-f', 'lavfi', '-i', 'aevalsrc=0.5*sin(600*2*PI*t):d=5:s=48000', join(userDataDir, 'card.wav'))
})
beforeEach(() => {
  dialogAnswer = saved
})
afterEach(endOfWork)
afterAll(() => void vi.restoreAllMocks())

const wav = () => `data:audio/wav;base64,${readFileSync(join(userDataDir, 'card.wav')).toString('base64')}`
/**
 * The values given replace whole entries and are not merged into them: audio: {} takes the
 * uploaded sound away altogether.
 */
const card = (durationMs: number, values: object = {}) => ({ enabled: true, durationMs, text: { brandName: 'Card' }, audio: { mode: 'upload', dataUrl: wav(), volume: 1 }, ...values })

/**
 * Sends the first half as bytes and the rest as data URLs into the same folder, so both forms and
 * the numbering across batches are covered: 15 frames go as 7 and 8.
 */
async function stage(color: string, frames: number): Promise<string> {
  const picture = ffmpeg('-f', 'lavfi', '-i', `color=${color}:size=${WIDTH}x${HEIGHT},format=rgb24`, '-frames:v', '1', '-f', 'image2pipe', '-c:v', 'png', '-')
  const half = Math.floor(frames / 2)
  const { dir } = await ask(operations.stageIntroOutroFrames, Array.from({ length: half }, () => picture))
  const dataUrl = `data:image/png;base64,${picture.toString('base64')}`
  expect(await ask(operations.stageIntroOutroFrames, Array.from({ length: frames - half }, () => dataUrl), dir)).toEqual({ success: true, dir })
  return dir
}

/** Blue for 1.5 s, with a short tone at 0.25, 0.75 and 1.25 s. */
function makeFilm(codecs: string[], { matrix = 'bt709', range = 'tv', soundSec = 1.5 }: { matrix?: string; range?: string; soundSec?: number } = {}): string {
  const film = join(userDataDir, 'film.mp4')
  // Only a bt709 film gets its colours named. With bt601 they are converted but the names are left
  // out.
  const names = matrix === 'bt709' ? `,setparams=colorspace=${matrix}:color_primaries=${matrix}:color_trc=${matrix}:range=${range}` : ''
  // The tone sounds while mod(t + 0.25, 0.5) is below 0.05, thus from 0.25 to 0.30 s and every
  // half second after. With a key picture at least every 20, the 45 pictures have keys at 0, 20
  // and 40. The given codecs stand last, so they can add to or override what comes before.
  ffmpeg('-f', 'lavfi', '-i', `color=blue:size=${WIDTH}x${HEIGHT}:rate=${FPS}:duration=1.5`,
    '-f', 'lavfi', '-i', `aevalsrc='0.5*sin(1000*2*PI*t)*lt(mod(t+0.25,0.5),0.05)':d=${soundSec}:s=48000`,
    '-vf', `scale=out_color_matrix=${matrix}:out_range=${range},format=yuv420p${names}`, '-c:v', 'libx264', '-g', '20', ...codecs, film)
  return film
}

/**
 * Brings the film to the host as a page does, in one chunk that starts at 0. The path that comes
 * back is what finalizing or discarding is called with.
 */
async function exportTemp(film: string): Promise<string> {
  const { streamId, tempPath } = await ask(operations.openExportStream)
  await ask(operations.writeExportStreamChunk, streamId, 0, readFileSync(film))
  await ask(operations.closeExportStream, streamId)
  return tempPath
}

/** How many frames of each colour follow each other, as players show them. */
function colorsOf(path: string): string {
  // Each picture is shrunk to one pixel of three bytes. Passthrough keeps FFmpeg from repeating or
  // dropping pictures to even out the rate, which would hide a wrong count.
  const picture = ffmpeg('-i', path, '-fps_mode', 'passthrough', '-vf', 'scale=1:1:flags=area,format=rgb24', '-f', 'rawvideo', '-')
  // The place in the list is the channel that has to be full: [252, 3, 0] is red, as each value is
  // less than 10 off. Any other colour comes out as its numbers, so a failed comparison shows what
  // was there.
  const nameOf = (pixel: Uint8Array) => ['red', 'lime', 'blue'].find((_name, channel) =>
    pixel.every((value, index) => Math.abs(value - (index === channel ? 255 : 0)) < 10)) ?? `rgb(${pixel.join()})`
  const runs: { name: string; frames: number }[] = []
  for (let at = 0; at < picture.length; at += 3) {
    const name = nameOf(picture.subarray(at, at + 3))
    if (runs.at(-1)?.name === name) runs.at(-1)!.frames++
    else runs.push({ name, frames: 1 })
  }
  return runs.map(({ name, frames }) => `${frames} ${name}`).join(', ')
}

/** The colour of each key picture, decoded with nothing but what the stream has for it. */
async function keyPictures(path: string): Promise<string[]> {
  const input = new Input({ source: new FilePathSource(path), formats: [MP4] })
  const alone = join(userDataDir, 'alone.h264')
  const colors: string[] = []
  // Packets come as they are stored, without being decoded, so that each key picture can be cut
  // out on its own.
  for await (const { type, data } of new EncodedPacketSink((await input.getPrimaryVideoTrack())!).packets()) {
    if (type !== 'key') continue
    // A copy, since the lengths are overwritten in place below.
    const stream = Buffer.from(data)
    // Streams without a header have a mark before each unit, in place of its length.
    for (let at = 0; at < stream.length;) {
      // Each unit begins with its length in four bytes. The mark 00 00 00 01 is just as long, so
      // nothing has to move: a unit of 10 bytes at 0 is followed by the next at 14.
      const length = stream.readUInt32BE(at)
      stream.writeUInt32BE(1, at)
      at += 4 + length
    }
    writeFileSync(alone, stream)
    // The file holds nothing but this packet, so it can be decoded only if the packet brings its
    // parameter sets along.
    colors.push(colorsOf(alone))
  }
  input.dispose()
  return colors
}

/** Where there is something to hear, in seconds, and the height of its wave before it fades. */
function soundsIn(path: string): { fromSec: number; toSec: number; level: number }[] {
  // ffprobe prints nothing when there is no sound track. The command after it would fail on such a
  // file.
  if (!execFileSync('ffprobe', ['-v', 'error', '-select_streams', 'a', '-show_streams', path]).length) return []
  // Gaps, also one before the first sample, are filled with silence, so that a sample's index
  // divided by 8000 is its time in the film. Only the first channel is kept, at two bytes a
  // sample.
  const bytes = ffmpeg('-i', path, '-vn', '-af', 'aresample=async=1:first_pts=0,pan=mono|c0=c0', '-ar', '8000', '-f', 's16le', '-')
  const heights = Array.from({ length: bytes.length / 2 }, (_, index) => bytes.readInt16LE(index * 2) / 32768)
  const found: { from: number; to: number }[] = []
  for (const [index, height] of heights.entries()) {
    if (Math.abs(height) < 0.1) continue
    const last = found.at(-1)
    // A wave passes through zero all the time, so quiet samples alone do not end a sound. It takes
    // 160 of them, which is 20 ms at 8000 a second.
    if (last && index - last.to < 160) last.to = index
    else found.push({ from: index, to: index })
  }
  return found.map(({ from, to }) => {
    // Only the first half is measured, as a card's music fades at its end. Twice the mean square,
    // under the root, gives the height of a sine: one of 0.5 has a mean square of 0.125, and the
    // root of 0.25 is 0.5 again.
    const wave = heights.slice(from, (from + to) / 2)
    return { fromSec: from / 8000, toSec: to / 8000, level: Math.sqrt((2 * wave.reduce((sum, height) => sum + height ** 2, 0)) / wave.length) }
  })
}

test.each([
  { name: 'a film without sound', parts: { introSec: 2, filmSec: 5, outroSec: 1 }, filmSound: null },
  { name: 'sound that begins before its picture and ends with it', parts: { introSec: 2.5, filmSec: 5, outroSec: 1 }, filmSound: { firstSec: -0.02, endSec: 5 } },
  { name: 'sound that ends early', parts: { introSec: 0.5, filmSec: 5, outroSec: 8 }, filmSound: { firstSec: 0, endSec: 1.234 } },
])('the sounds of cards touch that of the film and begin with their pictures: $name', ({ parts: { introSec, filmSec, outroSec }, filmSound }) => {
  const packetSec = 1024 / 48_000
  const { intro, outro } = placeCardSounds({ introSec, filmSec, outroSec }, filmSound, packetSec)
  // The intro's last packet ends exactly where the film's first begins. In the third case 0.5 s
  // need 24 packets and one more, so the 25 begin at -0.0333 s.
  expect(intro.startSec + intro.packets * packetSec).toBeCloseTo(introSec + (filmSound?.firstSec ?? 0))
  expect(outro.startSec).toBeCloseTo(introSec + (filmSound?.endSec ?? 0))
  // The outro's sound may run past its picture by part of a packet but must not stop before it.
  expect(outro.startSec + outro.packets * packetSec).toBeGreaterThanOrEqual(introSec + filmSec + outroSec)
  // A decoder gives the first packet of a file before its time.
  const beginsAt = ({ startSec, delaySec }: CardSoundPlace) => startSec + packetSec + delaySec
  expect(beginsAt(intro)).toBeCloseTo(0)
  // An outro may begin up to a packet late. In the second case the film's sound ends with its
  // picture at 7.5 s, no delay is left to take away, and the decoder's first packet moves the
  // start to 7.521 s. In the third the delay of 3.745 s makes up for the early end, and it begins
  // at 5.5 s.
  expect(Math.abs(beginsAt(outro) - introSec - filmSec)).toBeLessThan(packetSec * 1.01)
})

/**
 * Between them these take the different ways through the join: sound that can be copied, sound of
 * another kind that is encoded anew, none at all, and sound shorter or longer than the picture.
 */
const films = [
  { film: 'High with pictures out of order', codecs: ['-profile:v', 'high', '-bf', '2', '-c:a', 'aac'] },
  { film: 'Main in stereo, with its parameter sets in the stream', codecs: ['-profile:v', 'main', '-x264-params', 'repeat-headers=1', '-c:a', 'aac', '-ar', '44100', '-af', 'pan=stereo|c0=c0|c1=c0'] },
  { film: 'Constrained Baseline with copied MP3', codecs: ['-profile:v', 'baseline', '-c:a', 'libmp3lame', '-ar', '44100'] },
  { film: 'raw frames that the host has encoded', codecs: ['-preset', 'ultrafast', '-tune', 'zerolatency', '-c:a', 'alac'], matrix: 'bt601' },
  { film: 'colours of full range', codecs: ['-an'], range: 'pc' },
  { film: 'sound that ends early', codecs: ['-c:a', 'aac'], soundSec: 0.5 },
  { film: 'sound that goes on behind its last picture', codecs: ['-c:a', 'aac'], soundSec: 2.5 },
  { film: 'no sound', codecs: ['-an'] },
]

// At 30 pictures a second 1250 ms are 37.5, hence 38 frames for the intro; 500 ms are 15 for the
// outro.
test.each(films)('cards stand before and after a film with $film', async ({ codecs, matrix, range, soundSec }) => {
  const answer = await ask(operations.finalizeExportedVideo, {
    tempPath: await exportTemp(makeFilm(codecs, { matrix, range, soundSec })), fileName: 'film.mp4',
    introOutro: { intro: card(1250), outro: card(500) },
    introOutroFrameDirs: { intro: await stage('red', 38), outro: await stage('lime', 15) },
  })
  expect(answer).toEqual({ success: true, path: saved, canceled: false, message: 'Video exported successfully' })
  expect(temporaryFiles()).toEqual([])

  // Players may go by the sets of the header or by those in the stream.
  const stripped = join(userDataDir, 'stripped.mp4')
  // Types 7 and 8 are H.264's sequence and picture parameter sets. Without them in the stream, a
  // decoder has only those of the file's header.
  ffmpeg('-i', saved, '-c', 'copy', '-bsf:v', 'filter_units=remove_types=7-8', stripped)
  for (const path of [saved, stripped]) {
    // The whole file is decoded and thrown away. Anything FFmpeg has to say about it, even a mere
    // warning, fails the test.
    expect(spawnSync('ffmpeg', ['-v', 'warning', '-i', path, '-f', 'null', '-'], { encoding: 'utf8' }).stderr).toBe('')
    expect(colorsOf(path)).toBe('38 red, 45 blue, 15 lime')
  }
  // The film keeps its three key pictures because it is copied, and each card brings one of its
  // own.
  expect(await keyPictures(saved)).toEqual(['1 red', '1 blue', '1 blue', '1 blue', '1 lime'])

  // Taken from the 38 whole pictures, 1.267 s, and not from the 1.25 s asked for: the film begins
  // only when the last of them has been shown.
  const introSec = 38 / FPS
  // A card's music fades out; the last of that is too soft to count.
  const softSec = 0.05
  // Sound of 0.5 s leaves only the first tone. With 2.5 s the film has more tones behind its last
  // picture, and they are not listed because the join must cut them off before the outro.
  const tones = codecs.includes('-an') ? [] : [0.25, 0.75, 1.25].filter((second) => second < (soundSec ?? 1.5)).map((second) => [introSec + second, introSec + second + 0.05])
  const expected = [[0, introSec - softSec], ...tones, [introSec + 1.5, introSec + 2 - softSec]]
  const heard = soundsIn(saved)
  const isHeard = ([fromSec, toSec]: number[], index: number) => {
    // The film's own sound stays with its picture; that of a card begins with the next packet.
    const tolerance = index === 0 || index === expected.length - 1 ? 0.04 : 0.005
    const { fromSec: from, toSec: to, level } = heard[index]
    return Math.abs(from - fromSec) < tolerance && Math.abs(to - toSec) < tolerance && Math.abs(level - 0.5) < 0.05
  }
  // The lengths are compared first, so isHeard is never asked for a sound that was not found. The
  // message shows both lists, as the bare result would only say false.
  expect(heard.length === expected.length && expected.every(isHeard), `heard ${JSON.stringify(heard)}, expected ${JSON.stringify(expected)}`).toBe(true)
})

test('a card that cannot be made is named, and the film is saved with the other one', async () => {
  const save = async (introOutro: object, dirs: object) => {
    const { success, leftOutCards } = await ask(operations.finalizeExportedVideo, {
      tempPath: await exportTemp(makeFilm(['-an'])), fileName: 'film.mp4', introOutro, introOutroFrameDirs: dirs,
    })
    expect(temporaryFiles()).toEqual([])
    return { success, leftOutCards, colors: colorsOf(saved) }
  }
  const gone = join(userDataDir, 'gone.mp4')
  // The reason names the missing file, and the outro still stands behind the film.
  expect(await save({ intro: card(500, { mode: 'video', videoPath: gone }), outro: card(500) }, { outro: await stage('lime', 15) })).toEqual({
    success: true, colors: '45 blue, 15 lime', leftOutCards: [{ card: 'intro', reason: `The video clip cannot be found: ${gone}` }],
  })
  // Frames are read only from folders that were staged, and nothing else is deleted.
  const foreign = join(temporary, 'ioframes')
  // The name lacks the application's prefix, so temporaryFiles leaves this folder out of its
  // count.
  mkdirSync(foreign)
  writeFileSync(join(foreign, 'f00000.png'), 'mine')
  // The folder exists and holds a picture with a fitting name, yet it was never staged, so the
  // host treats the card as having none.
  expect(await save({ intro: card(500) }, { intro: foreign })).toEqual({
    success: true, colors: '45 blue', leftOutCards: [{ card: 'intro', reason: 'Its pictures are missing' }],
  })
  expect(readdirSync(foreign)).toEqual(['f00000.png'])
  const notes = { mode: 'upload', dataUrl: `data:audio/mpeg;base64,${Buffer.from('notes').toString('base64')}` }
  // The bytes are plain text that calls itself MP3. Only the sound is given up: the card's 15
  // pictures are in the film, which isOnlySound tells the page.
  expect(await save({ outro: card(500, { audio: notes }) }, { outro: await stage('lime', 15) })).toEqual({
    success: true, colors: '45 blue, 15 lime', leftOutCards: [{ card: 'outro', isOnlySound: true, reason: 'There is nothing to hear in its file. Choose another one.' }],
  })
  // A card without any text and one that is switched off are not wanted in the first place, so
  // nothing is reported as left out.
  expect(await save({ intro: card(500, { text: { brandName: '  ' } }), outro: card(500, { enabled: false }) }, {})).toEqual({ success: true, colors: '45 blue', leftOutCards: undefined })
})

test('where a disk is full, a film is saved without its cards, and one card alone is not', async ({ skip }) => {
  const clip = join(userDataDir, 'noise.mp4')
  // Noise cannot be made much smaller.
  ffmpeg('-f', 'lavfi', '-i', `nullsrc=size=${WIDTH}x${HEIGHT}:rate=${FPS}:duration=2,geq=random(1)*255:128:128,format=yuv420p`, '-c:v', 'libx264', '-qp', '1', clip)
  const film = readFileSync(clip)
  // Makes a disk that holds the film the given number of times. Where none can be mounted, the
  // test is skipped.
  const diskOf = (name: string, films: number) => {
    const disk = join(userDataDir, name)
    return mountSmallDisk(disk, String(Math.ceil(film.length * films))) ? disk : skip()
  }
  const reason = 'The disk is full. Free some space and try again.'
  // As a card the clip weighs about as much as the film itself, so a disk with room for one of
  // them cannot take both.
  const noise = card(0, { mode: 'video', videoPath: clip, audio: {} })
  const saveFilm = async (introOutro: object) => {
    const answer = await ask(operations.finalizeExportedVideo, { tempPath: await exportTemp(clip), fileName: 'film.mp4', introOutro })
    // Byte for byte the film that was sent: what is delivered after a failed join is the untouched
    // export, not a part of the joined one.
    expect(readFileSync(dialogAnswer!).equals(film)).toBe(true)
    return answer
  }

  // Room for the film and 15 percent more, which is too little for the film joined with its card.
  const target = diskOf('target', 1.15)
  dialogAnswer = join(target, 'film.mp4')
  expect(await saveFilm({ outro: noise })).toMatchObject({ success: true, leftOutCards: [{ card: 'outro', reason }] })
  // The film saved just before still fills the disk, so the card alone finds no room either. Here
  // there is nothing to fall back on, and the export fails.
  expect(await ask(operations.exportIntroOutroCard, { width: WIDTH, height: HEIGHT, fps: 0, side: noise })).toEqual({ success: false, error: `Failed to render the clip. ${reason}` })
  // Neither failed attempt leaves a partial file behind, and the film saved earlier is still
  // there.
  expect(readdirSync(target)).toEqual(['film.mp4'])

  const temp = diskOf('temp', 1.5)
  vi.stubEnv('TMPDIR', temp)
  // Put back even when the test fails, or the tests after it would work on the small disk.
  onTestFinished(() => void vi.stubEnv('TMPDIR', temporary))
  dialogAnswer = saved
  const tempPath = await exportTemp(clip)
  // Writes zeros until the disk is full and then fails. That is intended, and spawnSync does not
  // throw for it as execFileSync would.
  spawnSync('dd', ['if=/dev/zero', `of=${join(temp, 'others')}`])
  expect(await ask(operations.finalizeExportedVideo, { tempPath, fileName: 'film.mp4', introOutro: { outro: noise } })).toMatchObject({ success: true, leftOutCards: [{ card: 'outro', reason }] })
  expect(readFileSync(saved).equals(film)).toBe(true)
  expect(readdirSync(temp)).toEqual(['others'])
})

/** Green all over, and see-through at both sides. */
const hasClearSides = "format=yuva444p,geq=lum='lum(X,Y)':cb='cb(X,Y)':cr='cr(X,Y)':a='255*between(X,16,79)'"

/** As phones film, in ten bits. */
const inHighRange = (transfer: string) => [
  'scale=out_color_matrix=bt709,format=yuv444p,setparams=colorspace=bt709:color_primaries=bt709:color_trc=bt709:range=tv', 'zscale=t=linear:npl=203',
  'format=gbrpf32le', 'zscale=p=bt2020', `zscale=t=${transfer}:m=bt2020nc:r=tv:npl=203`, 'format=yuv420p10le',
].join()

/**
 * Unless an entry says otherwise, its clip is square, lasts one second and has no sound. The value
 * of plays is the number of pictures expected in the film at 30 a second, so the clip heard for 2
 * s has 60. With isWide the bars are above and below, as for 720x576 with pixels of 64:45, which
 * is shown as 1024x576.
 */
const clips = [
  { clip: 'a phone has filmed in high dynamic range', filter: inHighRange('arib-std-b67') },
  { clip: 'has the high dynamic range of cinemas', filter: inHighRange('smpte2084') },
  { clip: 'a page has recorded, without a length', file: 'clip.webm', codecs: ['-c:v', 'libvpx', '-c:a', 'libopus', '-f', 'webm', '-live', '1'], sound: ['-f', 'lavfi', '-i', 'sine=d=1'] },
  { clip: 'is called as FFmpeg calls its tracks, and begins late', file: 'clip.webm', codecs: ['-metadata', 'title=Tutorial Video: how to', '-output_ts_offset', '10'] },
  { clip: 'leaves its colours to the player', size: '1280x720', filter: 'scale=out_color_matrix=bt709,format=yuv420p,setparams=colorspace=unknown', isWide: true },
  {
    clip: 'leaves them to the player as VP9', size: '1280x720', filter: 'scale=out_color_matrix=bt601,format=yuv420p,setparams=colorspace=unknown', isWide: true,
    file: 'clip.webm', codecs: ['-c:v', 'libvpx-vp9', '-deadline', 'realtime', '-cpu-used', '8'],
  },
  { clip: 'has pixels that are not square', size: '720x576', filter: 'setsar=64/45', isWide: true, file: 'clip.avi', codecs: ['-c:v', 'mpeg4', '-q:v', '2'] },
  { clip: 'has see-through sides', size: '96x64', filter: hasClearSides, file: 'clip.webm', codecs: ['-c:v', 'libvpx-vp9', '-pix_fmt', 'yuva420p', '-auto-alt-ref', '0', '-deadline', 'realtime'] },
  { clip: 'has see-through sides, as logo animations are delivered', size: '96x64', filter: hasClearSides, file: 'clip.mov', codecs: ['-c:v', 'prores_ks', '-profile:v', '4444'] },
  { clip: 'is heard longer than seen', codecs: ['-t', '2', '-c:a', 'aac'], sound: ['-f', 'lavfi', '-i', 'sine=d=2'], plays: 60 },
]

test.each(clips)('a clip of the user that $clip is whole in the film, fitted as players show it', async ({ file = 'clip.mp4', size = '64x64', filter = 'null', codecs = [], sound = [], isWide = false, plays = 30 }) => {
  const clip = join(userDataDir, file)
  // The colour is 64, 192, 64 in RGB, which is compared below. At 12 pictures a second the clip
  // also has to be brought to the film's 30.
  ffmpeg('-f', 'lavfi', '-i', `color=0x40C040:size=${size}:rate=12:duration=1`, ...sound, '-vf', filter, ...codecs, clip)
  expect(await ask(operations.finalizeExportedVideo, {
    tempPath: await exportTemp(makeFilm(['-an'])), fileName: 'film.mp4', introOutro: { outro: card(500, { mode: 'video', videoPath: clip, audio: {} }) },
  })).toEqual({ success: true, path: saved, canceled: false, message: 'Video exported successfully' })
  // One grey byte for each picture; the film's own 45 are taken off, which leaves those of the
  // clip.
  const frames = ffmpeg('-i', saved, '-fps_mode', 'passthrough', '-vf', 'scale=1:1,format=gray', '-f', 'rawvideo', '-').length - 45
  // Where a length has to be counted, FFmpeg's versions differ by a picture of the clip.
  expect([frames >= plays, frames < plays + 4], String(frames)).toEqual([true, true])
  // Looks at the film's second 2, well inside the clip, which begins at 1.5. Each place is four
  // pixels averaged into one, and a value may be off by less than 6.
  const at = (x: number, y: number) => {
    const color = [...ffmpeg('-ss', '2', '-i', saved, '-frames:v', '1', '-vf', `crop=2:2:${x}:${y},scale=1:1:flags=accurate_rnd+full_chroma_int,format=rgb24`, '-f', 'rawvideo', '-')]
    return [{ name: 'clip', is: [64, 192, 64] }, { name: 'bar', is: [0, 0, 0] }].find(({ is }) => is.every((value, channel) => Math.abs(value - color[channel]) < 6))?.name ?? color.join()
  }
  // The middle, the left edge and the top edge. Sides that are see-through have to come out black,
  // so they count as bars like those of a square clip.
  expect([at(48, 32), at(0, 32), at(48, 0)]).toEqual(isWide ? ['clip', 'clip', 'bar'] : ['clip', 'bar', 'clip'])
})

test('a take that follows a film is heard: its voice and what the system played lie in files beside it', async () => {
  const take = join(userDataDir, 'recording-1700000000000')
  // The video has no sound track itself, so whatever is heard comes from the files beside it.
  ffmpeg('-f', 'lavfi', '-i', `color=lime:size=${WIDTH}x${HEIGHT}:rate=${FPS}:duration=2`, `${take}.mp4`)
  const tone = (track: string, lengthSec: number) => ffmpeg('-f', 'lavfi', '-i', `aevalsrc=0.5*sin(600*2*PI*t):d=${lengthSec}:s=48000`, `${take}.${track}`)
  tone('mic.wav', 0.3)
  // Says that the voice began one second after the picture.
  writeFileSync(`${take}.mic.wav.json`, JSON.stringify({ startDelayMs: 1000 }))
  tone('system.m4a', 0.5)
  await ask(operations.finalizeExportedVideo, {
    tempPath: await exportTemp(makeFilm(['-an'])), fileName: 'film.mp4', introOutro: { outro: card(0, { mode: 'video', videoPath: `${take}.mp4`, audio: {} }) },
  })
  const rounded = (value: number) => Math.round(value * 10) / 10
  // The take begins at 1.5 s behind the film. What the system played starts with it and lasts 0.5
  // s; the voice comes a second later, at 2.5, for 0.3 s.
  expect(soundsIn(saved).map(({ fromSec, toSec, level }) => [fromSec, toSec, level].map(rounded))).toEqual([[1.5, 2, 0.5], [2.5, 2.8, 0.5]])
})

test('a film keeps the clip behind it when another project is opened while the card before it is still encoded', async () => {
  const clip = join(userDataDir, 'of-the-project.mp4')
  ffmpeg('-f', 'lavfi', '-i', `color=lime:size=${WIDTH}x${HEIGHT}:rate=${FPS}:duration=0.5`, clip)
  // Approved as belonging to the project that is open, so opening another one takes the approval
  // away.
  await approveMediaOfCurrentVideo([clip])
  const programs = join(userDataDir, 'waiting-programs')
  // Two empty files serve as signals: the first tells that the encoder has been started, the
  // second lets it go on.
  const [begun, isOpen] = ['begun', 'is-open'].map((name) => join(programs, name))
  mkdirSync(programs)
  const wait = `: > "${begun}"; while [ ! -e "${isOpen}" ]; do sleep 0.01; done`
  // Takes the place of FFmpeg by standing first in PATH. Only a command that ends in intro.mp4
  // waits; all others go straight on to the real program, whose path is written in while PATH is
  // still unchanged.
  writeFileSync(join(programs, 'ffmpeg'), `#!/bin/sh\ncase "$*" in *intro.mp4) ${wait} ;; esac\nexec ${getFfmpegPath()} "$@"\n`, { mode: 0o755 })
  const { PATH } = process.env
  vi.stubEnv('PATH', `${programs}:${PATH}`)
  // The second signal is given here as well, because after a failure the script would otherwise
  // wait for it without end.
  onTestFinished(() => {
    vi.stubEnv('PATH', PATH)
    writeFileSync(isOpen, '')
  })
  const saving = ask(operations.finalizeExportedVideo, {
    tempPath: await exportTemp(makeFilm(['-an'])), fileName: 'film.mp4',
    introOutro: { intro: card(500), outro: card(500, { mode: 'video', videoPath: clip, audio: {} }) }, introOutroFrameDirs: { intro: await stage('red', 15) },
  })
  // Only when the intro is being encoded is it certain that the export is under way and has the
  // outro still before it.
  await vi.waitFor(() => expect(existsSync(begun)).toBe(true), { timeout: 40_000, interval: 5 })
  // The new project approves nothing, so from here on a fresh request for the clip would no longer
  // be covered by the project.
  await replaceApprovedMediaPaths(join(userDataDir, 'another.mp4'), [])
  writeFileSync(isOpen, '')
  expect(await saving).toEqual({ success: true, path: saved, canceled: false, message: 'Video exported successfully' })
})

/**
 * Frames are staged anew for each call, as every export deletes those it was given. At fps 0 the
 * host takes 30, so the 60 frames last the 2 s of the card.
 */
const saveCard = async (place = {}) => ask(operations.exportIntroOutroCard, {
  width: WIDTH, height: HEIGHT, fps: 0, defaultFileName: 'intro-clip.mp4', framesDir: await stage('lime', 60),
  side: card(2000, { audio: { mode: 'builtin', trackId: 'pop', volume: 1 } }), ...place,
})

test('one card is saved alone, with a sound that is made once', async () => {
  const stings = join(userDataDir, 'intro-stings')
  mkdirSync(stings)
  // What a killed run of an earlier version has left.
  writeFileSync(join(stings, 'pop.m4a'), '')
  expect(await saveCard()).toEqual({ success: true, path: saved })
  expect(colorsOf(saved)).toBe('60 lime')
  // There is a sound near the beginning, so the empty file was replaced and not used.
  expect(soundsIn(saved)[0].fromSec).toBeLessThan(0.3)
  const { mtimeMs } = statSync(join(stings, 'pop.m4a'))
  expect(await saveCard()).toMatchObject({ success: true })
  // The same time of change after a second export shows that the kept sound was read and not made
  // again.
  expect(statSync(join(stings, 'pop.m4a')).mtimeMs).toBe(mtimeMs)
  expect(readdirSync(stings)).toEqual(['pop.m4a'])
})

test('a card that is not saved after all leaves nothing, and one can go to the downloads', async () => {
  // Answers the dialog as a user who closes it without choosing.
  dialogAnswer = null
  expect(await saveCard()).toEqual({ success: false, canceled: true })
  expect(temporaryFiles()).toEqual([])

  // Both variables lead the search for the downloads folder into the tests' own folder, away from
  // that of whoever runs them.
  vi.stubEnv('HOME', userDataDir)
  vi.stubEnv('XDG_CONFIG_HOME', userDataDir)
  mkdirSync(join(userDataDir, 'Downloads'))
  const path = join(userDataDir, 'Downloads', 'intro-clip.mp4')
  expect(await saveCard({ toDownloads: true })).toEqual({ success: true, path })
  expect(colorsOf(path)).toBe('60 lime')
  expect(await saveCard()).toEqual({ success: false, canceled: true })
  // The dialog is still closed without a choice, but what it suggested counts: the download has
  // taken the plain name, so the next free one is offered.
  expect(offeredPath).toBe(join(userDataDir, 'Downloads', 'intro-clip (2).mp4'))
})

test('a cancel while the host encodes or joins ends it at once, and neither a target nor a folder stays', async () => {
  const long = join(userDataDir, 'long.mp4')
  // At 30 pictures a second, 900 s make 27,000 of them. Joining so many lasts long enough for a
  // cancel to arrive in the middle.
  ffmpeg('-f', 'lavfi', '-i', `color=red:size=32x32:rate=${FPS}:duration=900`, '-c:v', 'libx264', '-preset', 'ultrafast', long)
  // Partial files lie beside the target under names of their own. They are all given one name
  // here, so that a moment can wait for it.
  const onItsWay = () => readdirSync(userDataDir).filter((name) => name.startsWith('.tavrix-partial')).map(() => 'the film')
  const inWork = () => [...temporaryFiles().filter((name) => name.startsWith('tavrix-introoutro')).flatMap((name) => readdirSync(join(temporary, name))), ...onItsWay()]
  // Finds encoders by the temporary folder in their command line. pgrep prints nothing without a
  // match, which becomes an empty list.
  const encodersAtWork = () => spawnSync('pgrep', ['-f', `ffmpeg.*${temporary}`], { encoding: 'utf8' }).stdout.split('\n').filter(Boolean)
  // The first moment is the encoding of a card, the second the writing of the joined film. Each
  // waits for the file that shows it has begun.
  const moments = [
    { file: 'intro.mp4', film: makeFilm(['-an']), introOutro: { intro: card(500, { mode: 'video', videoPath: long }) } },
    { file: 'the film', film: long, introOutro: { outro: card(500) } },
  ]
  // An encoder that has begun its file and stands still: it never comes to its own end, however late the cancel.
  const programs = join(userDataDir, 'programs')
  mkdirSync(programs)
  // The empty loop leaves the last argument, the output path, in the variable. The script creates
  // that file, which the test waits for, and then stops itself. A stopped process does not act on
  // SIGTERM until it goes on; SIGKILL ends it all the same.
  const standStill = 'for output; do :; done; : > "$output"; kill -STOP $$'
  writeFileSync(join(programs, 'ffmpeg'), `#!/bin/sh\ncase "$*" in *intro.mp4) ${standStill} ;; esac\nexec ${getFfmpegPath()} "$@"\n`, { mode: 0o755 })
  const { PATH } = process.env
  vi.stubEnv('PATH', `${programs}:${PATH}`)
  onTestFinished(() => {
    vi.stubEnv('PATH', PATH)
    // If the test fails, encoders that stand still would stay behind for good.
    spawnSync('kill', ['-KILL', ...encodersAtWork()])
  })
  for (const { file, film, introOutro } of moments) {
    const tempPath = await exportTemp(film)
    // The file saved by a test before has to go, or its presence below would say nothing about
    // this export.
    rmSync(saved, { force: true })
    const saving = ask(operations.finalizeExportedVideo, { tempPath, fileName: 'film.mp4', introOutro, introOutroFrameDirs: { outro: await stage('lime', 15) } })
    await vi.waitFor(() => expect(inWork()).toContain(file), { timeout: 40_000, interval: 5 })
    // Discarding the film's temporary file is how a page cancels an export that is under way.
    await ask(operations.discardExportedTemp, tempPath)
    expect(await saving, file).toMatchObject({ success: false, canceled: true })
    // Frames were staged for an outro in the first round too, although that export has none; they
    // have to be gone as well.
    expect([existsSync(saved), onItsWay(), temporaryFiles(), encodersAtWork()]).toEqual([false, [], [], []])
  }
})

test('what a killed application has left goes when the next one starts', async () => {
  const names = { dead: 'tavrix-ioframes-00000000000a', living: 'tavrix-introoutro-00000000000b' }
  // spawnSync returns when the program has ended, so this is the number of a process that no
  // longer runs. The parent of the tests, used for the other folder, is alive.
  const owner = spawnSync('true').pid
  for (const [state, name] of Object.entries(names)) {
    mkdirSync(join(temporary, name))
    writeFileSync(join(temporary, name, 'owner'), String(state === 'dead' ? owner : process.ppid))
  }
  // Anybody may put something here.
  const foreign = 'tavrix-ioframes-pipe'
  mkdirSync(join(temporary, foreign))
  // Opening a named pipe for reading waits until somebody writes to it. The clean-up must get past
  // this one without hanging, and leaves its folder where it is.
  execFileSync('mkfifo', [join(temporary, foreign, 'owner')])
  await removeLeftoverTempFolders()
  expect(temporaryFiles()).toEqual([names.living, foreign].sort())
})
