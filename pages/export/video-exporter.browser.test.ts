/*
 * Exports made recordings from end to end and then opens the finished film to see what is in it.
 * Pictures carry readable numbers and the sound beeps at full seconds, so numbersIn and beepsIn
 * can tell which moment of the source each part of the film shows. Many tests run twice, once
 * drawn on the page and once in segments, and must come out the same. The rest covers cancelling,
 * failures at chosen moments and the host's encoder, which is replaced by stubs.
 */
import { ALL_FORMATS, BlobSource, EncodedPacketSink, Input, VideoSampleSink, type InputTrack } from 'mediabunny'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { readFrameNumber } from '../../testing/frame-number'
import { bareLook, madeMedia } from '../../testing/made-media'
import { silentFilm } from './silent-film'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { sceneProjectOf } from '../render/scene/project'
import { ExportMuxer } from './export-muxer'
import type { ExportRenderer } from './export-renderer'
import type { ExportResult } from './export-run'
import { LegacyVideoExporter } from './legacy-video-exporter'
import { withoutTheirEnd } from './missing-media'
import { PagePictures } from './page-pictures'
import { SegmentedPictures } from './segments/segmented-pictures'
import { RecordingSound } from './sound/recording-sound'
import { MIX_RATE, SoundReader } from './sound/sound-reader'
import type { VideoExportConfig } from './video-exporter'
import { VideoExporter } from './video-exporter'

/** Paints the source as it is, so that a test can read the frame numbers back. */
class PlainRenderer implements ExportRenderer {
  readonly backend = '2d'
  readonly missingMedia = []
  private readonly canvas: OffscreenCanvas
  /**
   * Called before a frame is drawn; a test that throws in it makes the drawing fail at a moment of
   * its choice.
   */
  private readonly onFrame: (sourceMs: number) => void
  constructor(width: number, height: number, onFrame: (sourceMs: number) => void = () => {}) {
    this.canvas = new OffscreenCanvas(width, height)
    this.onFrame = onFrame
  }
  async initialize() {}
  async renderFrame(frame: VideoFrame, { sourceMs }: { sourceMs: number }) {
    this.onFrame(sourceMs)
    // Stretched to the size of the film, whatever the size of the source.
    this.canvas.getContext('2d')!.drawImage(frame, 0, 0, this.canvas.width, this.canvas.height)
  }
  capture(timestamp: number, duration: number) {
    // Takes the canvas as it is now, so a later drawing doesn't change the frame.
    return new VideoFrame(this.canvas, { timestamp, duration })
  }
  destroy() {}
}

const config = (overrides: Partial<VideoExportConfig> = {}): VideoExportConfig => ({
  videoUrl: madeMedia('numbered-6s.mp4'),
  width: 320, height: 180, frameRate: 30, bitrate: 2_000_000,
  // A function rather than an object, so that each export gets pictures of its own and one that
  // has ended isn't used again.
  createPictures: () => new PagePictures(new PlainRenderer(320, 180)),
  createAudio: () => silentFilm,
  ...overrides,
})

async function numbersIn(file: Blob): Promise<number[]> {
  const input = new Input({ source: new BlobSource(file), formats: ALL_FORMATS })
  const track = (await input.getPrimaryVideoTrack())!
  const context = new OffscreenCanvas(320, 180).getContext('2d', { willReadFrequently: true })!
  const numbers: number[] = []
  for await (const sample of new VideoSampleSink(track).samples()) {
    sample.draw(context, 0, 0)
    // The drawing is already on the canvas, so the sample can go before its number is read.
    // Samples left open would hold on to decoder memory.
    sample.close()
    numbers.push(readFrameNumber(context.getImageData(0, 0, 320, 180).data, 320, 180))
  }
  return numbers
}

/** When the sound begins anew after silence. */
async function beepsIn(file: Blob, seconds: number): Promise<number[]> {
  // The reader opens addresses, not blobs, hence the object URL.
  const reader = (await SoundReader.open(URL.createObjectURL(file)))!
  const [samples] = await reader.read(0, Math.round(seconds * MIX_RATE))
  reader.close()
  const beeps: number[] = []
  // A full second before the start, so that a beep at the very first sample counts as new.
  let lastLoud = -MIX_RATE
  samples.forEach((sample, frame) => {
    if (Math.abs(sample) < 0.2) return
    // A tone passes through zero many times, so only more than 20 ms of quiet ends a beep.
    if (frame - lastLoud > 0.02 * MIX_RATE) beeps.push(frame / MIX_RATE)
    lastLoud = frame
  })
  return beeps
}

/** The recording fills the frame, so that its numbers can be read. */
const bare = sceneProjectOf(
  normalizeEditorState(bareLook),
  { cursorTelemetry: [] },
)
/**
 * Functions again, for tests that export more than once. The second way divides the work between
 * two workers.
 */
const ways: [string, VideoExportConfig['createPictures']][] = [
  ['on the page', config().createPictures],
  ['in segments', () => new SegmentedPictures({ width: 320, height: 180, project: bare, workers: 2 })],
]

test.each(ways)('thirty cuts, a fast and a slow stretch: each frame of the file is the predicted one, drawn %s', async (_way, createPictures) => {
  // Cuts 100 to 150 ms, 200 to 250 ms and so on up to 3000 to 3050 ms: each takes out 50 ms, 1.5 s
  // in all.
  const trimRegions = Array.from({ length: 30 }, (_, index) => ({ startMs: 100 + index * 100, endMs: 150 + index * 100 }))
  const speedRegions = [{ startMs: 4000, endMs: 5000, speed: 2 }, { startMs: 5000, endMs: 5500, speed: 0.5 }]
  const progress: string[] = []
  const { videoUrl } = config()
  // The sound gets the same cuts and speeds as the pictures, since it reads the recording by
  // itself.
  const createAudio = () => new RecordingSound({ videoUrl, trimRegions, speedRegions })
  const result = await new VideoExporter(
    config({ createPictures, trimRegions, speedRegions, createAudio, backendPreference: 'webcodecs', onProgress: ({ phase }) => progress.push(phase) }),
  ).export()
  expect(result.error).toBeUndefined()
  const numbers = await numbersIn(result.blob!)
  // 0.1 s, 29 stretches and one of 50 ms around the cuts, then 0.95 s up to the fast second.
  const cutPart = 0.1 + 29 * 0.05 + 0.95
  // 2.5 s, then 0.5 s for the fast second, 1 s for the slow half and 0.5 s of rest: 4.5 s or 135
  // frames. The tiny subtraction keeps a rounding error in the sum from making it 136.
  expect(numbers.length).toBe(Math.ceil((cutPart + 0.5 + 1 + 0.5) * 30 - 1e-6))
  // Goes from film time back to source time.
  const sourceAt = (sec: number) => {
    if (sec < 0.1) return sec
    // Adds 50 ms for each cut already passed. At 0.16 s two are behind, which gives 0.26 s; the
    // 1e-9 keeps a time right on a border from falling into the stretch before it.
    if (sec < 0.1 + 29 * 0.05) return sec + 0.05 * (Math.floor((sec - 0.1) / 0.05 + 1e-9) + 1)
    if (sec < cutPart) return sec + 1.5
    // The fast second plays from 2.5 to 3 s of the film, the slow half second from 3 to 4 s.
    if (sec < cutPart + 0.5) return 4 + (sec - cutPart) * 2
    if (sec < cutPart + 1.5) return 5 + (sec - cutPart - 0.5) / 2
    return 5.5 + (sec - cutPart - 1.5)
  }
  numbers.forEach((number, index) => {
    const expected = sourceAt(index / 30) * 30
    // A film frame can fall between two pictures: frame 4 asks for source frame 5.5, so either
    // neighbour is right.
    expect(Math.abs(number - expected), `frame ${index} shows ${number}, expected ${expected}`).toBeLessThanOrEqual(1)
  })
  // A set keeps the order of first appearance, so this checks the order of the phases as well.
  expect([...new Set(progress)]).toEqual(['preparing', 'extracting', 'finalizing'])

  // The source beeps at each full second: in the file, the beeps begin where its picture crosses one.
  const beeps = await beepsIn(result.blob!, 4.5)
  // The beeps of seconds 1, 2 and 3 begin inside cuts, so only those at 0, 4 and 5 can be looked
  // for.
  const expectedBeeps = [4, 5].map((second) => numbers.findIndex((number) => number >= second * 30) / 30)
  for (const beep of [0, ...expectedBeeps]) {
    // The film may hold further beeps, so only the distance to the nearest one counts. The limit
    // is a little more than one frame.
    expect(Math.min(...beeps.map((at) => Math.abs(at - beep))), `a beep at ${beep} s among ${beeps}`).toBeLessThan(0.04)
  }
})

test('sound that was trimmed off a file stays out of the film, and the rest keeps its place', async () => {
  const videoUrl = madeMedia('trimmed-1.5s.mp4')
  const result = await new VideoExporter(config({ videoUrl, createAudio: () => new RecordingSound({ videoUrl }), backendPreference: 'webcodecs' })).export()
  // The source beeps at its second 2.
  const beeps = await beepsIn(result.blob!, 1.5)
  // The file's first picture is number 45, source second 1.5, so second 2 lies at 0.5 s. Comparing
  // the whole list also rules out a beep from the trimmed part.
  expect(beeps, `beeps at ${beeps}`).toEqual([expect.closeTo(0.5, 1)])
})

// In the first file, pictures 60 to 89 are gone. The beeps still come once a second, because the
// sound has to close the same gap.
test.each([
  { file: 'second-2-cut-out.mp4', frames: [...Array(60).keys(), ...Array.from({ length: 90 }, (_, index) => 90 + index)], beeps: [0, 1, 2, 3, 4] },
  { file: 'ends-at-4s.mp4', frames: [...Array(120).keys()], beeps: [0, 1, 2, 3] },
])('what another program has cut away without encoding stays out of the film: $file', async ({ file, frames, beeps }) => {
  const videoUrl = madeMedia(file)
  for (const [, createPictures] of ways) {
    const result = await new VideoExporter(config({ videoUrl, createPictures, createAudio: () => new RecordingSound({ videoUrl }), backendPreference: 'webcodecs' })).export()
    expect(await numbersIn(result.blob!)).toEqual(frames)
    // One beep for each second of film, so their number is also the length to read.
    expect(await beepsIn(result.blob!, beeps.length)).toEqual(beeps.map((at) => expect.closeTo(at, 1)))
  }
})

test.each([
  { file: 'gap-in-aac.mkv', lastBeep: 2 },
  { file: 'gap-after-first-packet.mp4', lastBeep: 2.067 },
])('sound with a gap is copied whole and in step with its pictures, also for players that only count its samples: $file', async ({ file, lastBeep }) => {
  const videoUrl = madeMedia(file)
  const result = await new VideoExporter(config({ videoUrl, createAudio: () => new RecordingSound({ videoUrl }), backendPreference: 'webcodecs' })).export()
  const beeps = await beepsIn(result.blob!, 3)
  // Only the first and the last beep are compared; what lies around the gap is left open.
  expect([beeps[0], beeps.at(-1)]).toEqual([expect.closeTo(0, 1), expect.closeTo(lastBeep, 1)])
  const input = new Input({ source: new BlobSource(result.blob!), formats: ALL_FORMATS })
  const timesSec: number[] = []
  for await (const { timestamp } of new EncodedPacketSink((await input.getPrimaryAudioTrack())!).packets()) timesSec.push(timestamp)
  // At 48 000 Hz, AAC packets of 1024 samples follow each other every 21.3 ms, so packet 100
  // belongs at 2.133 s. If a stamp strays from that, a player that only counts samples would drift
  // away from the pictures.
  expect(Math.max(...timesSec.map((atSec, index) => Math.abs(atSec - (index * 1024) / 48_000)))).toBeLessThan(0.04)
})

test('a recording that breaks off lacks its end, one whose pictures end before its sound lacks nothing', async () => {
  const missingOf = async (file: string) => {
    const videoUrl = madeMedia(file)
    const { success, missingMedia } = await new VideoExporter(config({ videoUrl, createAudio: () => new RecordingSound({ videoUrl }) })).export()
    return { success, missingMedia }
  }
  expect(await missingOf('lacks-its-end.mp4')).toEqual({ success: true, missingMedia: ['lacks-its-end.mp4 (end)'] })
  // toEqual ignores fields that are undefined, so this holds when nothing is reported as missing.
  expect(await missingOf('sound-goes-on.mp4')).toEqual({ success: true })
  const clips = ['lacks-its-end.mp4', 'sound-goes-on.mp4', 'broken-off.mp4', 'gone.mp4'].map(madeMedia)
  // Only the file that promises more than it has is named. One that can't be opened must not make
  // the call fail, nor be listed here.
  expect(await withoutTheirEnd(clips)).toEqual(['lacks-its-end.mp4 (end)'])
})

test('sound lies beside its pictures in the file, so that neither had to wait in memory for the other', async () => {
  const { videoUrl } = config()
  const result = await new VideoExporter(config({ createAudio: () => new RecordingSound({ videoUrl }), backendPreference: 'webcodecs' })).export()
  const bytes = new Uint8Array(await result.blob!.arrayBuffer())
  const input = new Input({ source: new BlobSource(result.blob!), formats: ALL_FORMATS })
  // Finds where in the file the data of the packet for a given second lies.
  const placeOf = async (track: InputTrack, sec: number) => {
    const packet = (await new EncodedPacketSink(track).getPacket(sec))!
    // This decoding makes one character of each byte, so a position in the text is a position in
    // the file.
    const text = new TextDecoder('latin1')
    return text.decode(bytes).indexOf(text.decode(packet.data))
  }
  const [picture, sound] = [(await input.getPrimaryVideoTrack())!, (await input.getPrimaryAudioTrack())!]
  // Early sound before late pictures, and below early pictures before late sound. If one track
  // were written whole before the other, one of the two checks would fail.
  expect(await placeOf(sound, 1.03)).toBeLessThan(await placeOf(picture, 5.5))
  expect(await placeOf(picture, 1)).toBeLessThan(await placeOf(sound, 5.03))
})

// Both ways of drawing with each of the three phases: six cases.
test.each(ways.flatMap(([way, createPictures]) => (['preparing', 'extracting', 'finalizing'] as const).map((phase) => ({ way, createPictures, phase }))))(
'a cancel while $phase ends soon, and the next run starts at once, drawn $way', async ({ createPictures, phase }) => {
  // The cancel comes from inside the progress callback, in the midst of the exporter's own work.
  const exporter = new VideoExporter(config({ createPictures, onProgress: (progress) => progress.phase === phase && exporter.cancel() }))
  const cancelled = await exporter.export()
  expect(cancelled).toMatchObject({ success: false, cancelled: true, error: 'Export cancelled' })
  // Started right after the cancelled one has answered, with one second left to export, so
  // anything still held by the first run would show here.
  const next = await new VideoExporter(config({ createPictures, trimRegions: [{ startMs: 1000, endMs: 6000 }] })).export()
  expect(next.success).toBe(true)
})

test('the earlier export ends with its pictures, however long a sound goes on, and tells a failure as it is', async () => {
  const { videoUrl } = config()
  // The extra sound ends at 4 s, while the cut leaves only one second of pictures.
  const sounds = [{ path: videoUrl, startSec: 0.5, endSec: 4, gain: 1 }]
  const changes = { backendPreference: 'webcodecs', trimRegions: [{ startMs: 1000, endMs: 6000 }], createAudio: () => new RecordingSound({ videoUrl, trimRegions: [{ startMs: 1000, endMs: 6000 }], sounds }) } as const
  const lengthOf = async ({ blob }: ExportResult) => new Input({ source: new BlobSource(blob!), formats: ALL_FORMATS }).computeDuration()
  // Here the film lasts as long as its sound, 4 s; the earlier export below stops with the
  // pictures at 1 s.
  expect(await lengthOf(await new VideoExporter(config(changes)).export())).toBeCloseTo(4, 1)
  expect(await lengthOf(await new LegacyVideoExporter(config(changes)).export())).toBeCloseTo(1, 1)
  expect(await new LegacyVideoExporter(config({ videoUrl: '/not-there.mp4' })).export()).toMatchObject({ success: false, error: expect.not.stringContaining('Doduzovev') })
})

test('a failure in the middle becomes an answer that names the reason', async () => {
  const createPictures = () => new PagePictures(new PlainRenderer(320, 180, (sourceMs) => {
    // The first half second is drawn, so the failure meets an export that is well under way. It
    // must come back as a result and not as a rejection.
    if (sourceMs > 500) throw new Error('The graphics card has gone')
  }))
  const result = await new VideoExporter(config({ createPictures })).export()
  expect(result.success).toBe(false)
  expect(result.error).toContain('Reason: The graphics card has gone')
})

describe('a failure between two frames', () => {
  // One second is 30 frames, so turns 1, 15 and 30 below hit the first, a middle and the last
  // chunk.
  const second = { trimRegions: [{ startMs: 1000, endMs: 6000 }] }
  // The muxer's prototype and the global object are shared, so a spy left behind would break the
  // next test.
  afterEach(() => {
    vi.restoreAllMocks()
    vi.unstubAllGlobals()
  })

  /** Does the work until its turn to fail has come. */
  const failingAt = <Work extends (...input: never[]) => unknown>(turn: number, work: Work, fail: () => ReturnType<Work>) => {
    // Counted from 1 and per wrapper. Only the chosen call fails; those after it work again, so an
    // export that ignored the failure would seem to succeed.
    let turns = 0
    return function (this: unknown, ...input: Parameters<Work>) {
      turns += 1
      // Passes this on, which a method taken from a prototype needs.
      return turns === turn ? fail() : work.apply(this, input)
    } as Work
  }

  test.each(ways.flatMap(([way, createPictures]) => [1, 15, 30].map((turn) => ({ way, createPictures, turn }))))('of the muxer at chunk $turn ends the export with its reason, drawn $way', async ({ createPictures, turn }) => {
    // Taken before the spy is set, or the wrapper would end up calling itself.
    const { addVideoChunk } = ExportMuxer.prototype
    vi.spyOn(ExportMuxer.prototype, 'addVideoChunk').mockImplementation(failingAt(turn, addVideoChunk, () => Promise.reject(new Error('No room in the film'))))
    const result = await new VideoExporter(config({ ...second, createPictures })).export()
    expect(result).toMatchObject({ success: false })
    expect(result.error).toContain('Reason: No room in the film')
  })

  test.each([1, 2, 3])("of the host's write %i ends the export, and its session", async (turn) => {
    // The host doesn't throw; it answers with success false and an error, and the exporter has to
    // turn that into a failure. The third turn is reached only if the film is written in at least
    // three calls.
    const write = failingAt(turn, async () => ({ success: true }) as object, async () => ({ success: false, error: 'FFmpeg has ended' }))
    const nativeVideoExportCancel = vi.fn(async () => ({ success: true }))
    const host = {
      nativeVideoExportStart: async () => ({ success: true, sessionId: 'session-1' }),
      nativeVideoExportWriteFrames: write,
      // Would answer with success, so the failure can come only from the write.
      nativeVideoExportFinish: async () => ({ success: true, tempPath: '/never.mp4' }),
      nativeVideoExportCancel,
    }
    vi.stubGlobal('appApi', host)
    const preferredEncoderPath = { codec: 'avc1.640033', hardwareAcceleration: 'prefer-software' } as const
    const result = await new VideoExporter(config({ ...second, backendPreference: 'devido', preferredEncoderPath })).export()
    expect(result.success, JSON.stringify(result)).toBe(false)
    expect(result.error).toContain('Reason: FFmpeg has ended')
    // The cancel must carry the session id that the start gave out, since that is how the host
    // knows which session to end.
    expect(nativeVideoExportCancel).toHaveBeenCalledWith('session-1')
  })
})

// The recording has 180 frames. "quality" sets a key frame every 75 frames, 2.5 s at this rate;
// "balanced" has the first one only.
test.each([['balanced', [0]], ['quality', [0, 75, 150]]] as const)('in the host\'s film, the encoding "%s" has key frames at %j', async (encodingMode, keys) => {
  const chunks: Uint8Array[] = []
  vi.stubGlobal('appApi', {
    nativeVideoExportStart: async () => ({ success: true, sessionId: 'session-1' }),
    // Keeps what the host would have been given, in the order of writing, so that an index in the
    // list is a frame number.
    nativeVideoExportWriteFrames: async (_session: string, batch: Uint8Array[]) => (chunks.push(...batch), { success: true }),
    nativeVideoExportFinish: async () => ({ success: true, tempPath: '/film.mp4' }),
    nativeVideoExportCancel: async () => ({ success: true }),
  })
  const preferredEncoderPath = { codec: 'avc1.640033', hardwareAcceleration: 'prefer-software' } as const
  expect(await new VideoExporter(config({ encodingMode, backendPreference: 'devido', preferredEncoderPath })).export()).toMatchObject({ success: true })
  // Looks for an H.264 start code, 0 0 1, followed by a byte whose lower five bits are 5, the type
  // of a key picture's slice. A header of 0x65 qualifies, 0x41 gives 1 and doesn't.
  const isKey = (chunk: Uint8Array) => chunk.some((byte, at) => (byte & 31) === 5 && chunk[at - 1] === 1 && chunk[at - 2] === 0 && chunk[at - 3] === 0)
  expect(chunks.flatMap((chunk, index) => (isKey(chunk) ? [index] : []))).toEqual(keys)
})
