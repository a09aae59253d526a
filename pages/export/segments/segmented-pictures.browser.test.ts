/*
 * Exports a six-second film through `VideoExporter` and `SegmentedPictures`, then decodes it to
 * compare pixels. The first two tests do so for one worker against two, and for the worker's
 * painter against the scene library. The last one replaces the workers' `make` and looks just at
 * how segments and road wait for each other.
 */
import { ALL_FORMATS, BlobSource, EncodedPacketSink, Input, VideoSampleSink } from 'mediabunny'
import { afterEach, expect, test, vi } from 'vitest'
import { madeMedia } from '../../../testing/made-media'
import { silentFilm } from '../silent-film'
import { defaultWebcamSettings } from '../../model/bubble'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { ScenePictures } from '../../render/processor/scene-pictures'
import { sceneProjectOf } from '../../render/scene/project'
import { StreamingVideoDecoder } from '../streaming-video-decoder'
import { VideoExporter } from '../video-exporter'
import { SegmentWorker } from './segment-worker'
import { SegmentedPictures } from './segmented-pictures'

const size = { width: 480, height: 270 }
const videoUrl = madeMedia('numbered-6s.mp4')
/**
 * The cursor circles around the middle of the picture; 180 positions 33 ms apart reach from 0 to
 * 5907 ms, nearly to the end of the film.
 */
const cursorTelemetry = Array.from({ length: 180 }, (_, index) => ({
  timeMs: index * 33, cx: 0.5 + 0.3 * Math.cos(index / 15), cy: 0.5 + 0.3 * Math.sin(index / 15), interactionType: 'move', cursorType: 'arrow',
}))

interface ShownFrame {
  timeSec: number
  pixels: Uint8ClampedArray
}

async function film(state: object, workers: number): Promise<{ frames: ShownFrame[]; keySec: number[]; sceneLibraryFrames: number }> {
  const project = sceneProjectOf(normalizeEditorState(state), { cursorTelemetry: cursorTelemetry as never })
  const { blob, error, missingMedia, metrics } = await new VideoExporter({
    videoUrl, ...size, frameRate: 30, bitrate: 8_000_000, backendPreference: 'webcodecs',
    createPictures: () => new SegmentedPictures({ ...size, project, workers }),
    createAudio: () => silentFilm,
  }).export()
  // A failed export or missing media stops the test here, and the fixed count of 180 frames (6
  // seconds at 30) lets the tests compare films by index.
  expect([error, missingMedia]).toEqual([undefined, undefined])
  expect(metrics).toMatchObject({ renderBackend: 'cpu', frameCount: 180 })
  const track = (await new Input({ source: new BlobSource(blob!), formats: ALL_FORMATS }).getPrimaryVideoTrack())!
  const context = new OffscreenCanvas(size.width, size.height).getContext('2d', { willReadFrequently: true })!
  const frames: ShownFrame[] = []
  for await (const sample of new VideoSampleSink(track).samples()) {
    sample.draw(context, 0, 0)
    frames.push({ timeSec: sample.timestamp, pixels: context.getImageData(0, 0, size.width, size.height).data })
    // The pixels have been copied out by now, and an open sample would hold on to its decoded
    // picture.
    sample.close()
  }
  const keySec: number[] = []
  for await (const packet of new EncodedPacketSink(track).packets()) if (packet.type === 'key') keySec.push(packet.timestamp)
  return { frames, keySec, sceneLibraryFrames: metrics.sceneLibraryFrames }
}

/**
 * Mean difference per colour channel on the scale from 0 to 255, with alpha left out. There are
 * a.length / 4 pixels of three channels, hence the factor 4 / 3. One pixel in a hundred that is
 * off by 100 in its three channels gives 1.
 */
function difference(a: Uint8ClampedArray, b: Uint8ClampedArray): number {
  let sum = 0
  for (let at = 0; at < a.length; at += 4) sum += Math.abs(a[at]! - b[at]!) + Math.abs(a[at + 1]! - b[at + 1]!) + Math.abs(a[at + 2]! - b[at + 2]!)
  return (sum * 4) / 3 / a.length
}

// The spies sit on prototypes and would otherwise stay in place for the next test.
afterEach(() => void vi.restoreAllMocks())

test('where two segments meet, camera, cursor, webcam and time go on as in a film made in one piece', async () => {
  const webcam = { ...defaultWebcamSettings, enabled: true, sourcePath: videoUrl, timeOffsetMs: -300 }
  // The border lies at three seconds, in the middle of the way into the zoom.
  const zoomRegions = [{ id: 'zoom-1', startMs: 2700, endMs: 5500, depth: 3, focus: { cx: 0.3, cy: 0.6 }, mode: 'manual' }]
  const state = { showCursor: true, webcam, zoomRegions }
  const [{ frames: whole, keySec }, { frames: joined }, { frames: without }] = [await film(state, 1), await film(state, 2), await film({ ...state, showCursor: false }, 2)]
  // Shows that the cursor is drawn at all; if it were absent from both films, they would match
  // just as well.
  expect(difference(joined[30]!.pixels, without[30]!.pixels)).toBeGreaterThan(0.02)
  expect(joined.map(({ timeSec }) => timeSec)).toEqual(whole.map(({ timeSec }) => timeSec))
  joined.forEach(({ timeSec }, index) => expect(timeSec).toBeCloseTo(index / 30, 3))
  const differences = joined.map(({ pixels }, index) => difference(pixels, whole[index]!.pixels))
  // The camera has arrived in the zoom, to the eye and to the last pixel: what its way has left of traces goes.
  expect(keySec.filter((sec) => sec % 3 !== 0)).toEqual([expect.closeTo(3.5, 0), expect.closeTo(4.7, 1)])
  // Two encoders spend their bits a little differently; a frame's step of the camera is many times as much.
  expect(difference(whole[90]!.pixels, whole[91]!.pixels)).toBeGreaterThan(4)
  // The message lists the differences of all frames, so a failure shows whether the films part at
  // frame 90, where the second segment begins, or elsewhere.
  expect(Math.max(...differences), `${differences.map((value) => value.toFixed(1))}`).toBeLessThan(2)
})

test('frames with something that the processor cannot draw come from the scene library, and are counted', async () => {
  const annotationRegions = [{ id: 'a', type: 'text', startMs: 2000, endMs: 2200, content: 'Here', position: { x: 10, y: 10 }, size: { width: 60, height: 40 }, style: { fontSize: 200, backgroundColor: '#00aa00' } }]
  const { frames: ours, sceneLibraryFrames } = await film({ annotationRegions }, 2)
  expect(sceneLibraryFrames).toBe(0)
  // Taken before the spy replaces it, so that the mock can still call the real method.
  const { prepare } = ScenePictures.prototype
  vi.spyOn(ScenePictures.prototype, 'prepare').mockImplementation(async function (this: ScenePictures, frame) {
    const prepared = await prepare.call(this, frame)
    // Without the pictures whose key begins with 'still', the worker's painter cannot draw the
    // annotation and has to ask the page.
    return { ...prepared, fresh: prepared.fresh.filter(({ key }) => !key.startsWith('still')) }
  })
  const { frames: theirs, sceneLibraryFrames: count } = await film({ annotationRegions }, 2)
  // At 30 frames a second, frames 60 to 66 lie at 2000 to 2200 ms, both ends included, which makes
  // 7.
  expect(count).toBe(7)
  const differences = theirs.map(({ pixels }, index) => difference(pixels, ours[index]!.pixels))
  expect(Math.max(...differences), `${differences.map((value) => value.toFixed(1))}`).toBeLessThan(3)
})

test('a film of large pictures goes on although its beginning is made last, and all that follows waits for it', async () => {
  // At 1 MiB a chunk, a segment of 112 or 113 frames alone exceeds the 64 MiB that may wait. One
  // buffer serves for all chunks, as its content is not read.
  const data = new ArrayBuffer(1024 * 1024)
  vi.spyOn(SegmentWorker.prototype, 'make').mockImplementation(async ({ from, to }, onChunk) => {
    // Holds back the segment that the road needs first, so that the other worker fills the room
    // meanwhile.
    if (from === 0) await new Promise((resolve) => setTimeout(resolve, 100))
    for (let frame = from; frame < to; frame += 1) onChunk({ kind: 'chunk', chunk: { type: 'key', timestamp: 0, data } })
  })
  const recording = new StreamingVideoDecoder()
  const source = await recording.loadMetadata(videoUrl)
  const pictures = new SegmentedPictures({ ...size, project: sceneProjectOf(normalizeEditorState({}), { cursorTelemetry: [] }), workers: 2 })
  // Six seconds at a tenth of the speed last 60 seconds, and 60 * 30 = 1800.
  const totalFrames = 1800
  await pictures.prepare({
    recording, source, frameRate: 30, totalFrames, speedRegions: [{ startMs: 0, endMs: 6000, speed: 0.1 }], limits: { maxDecodeQueue: 1, maxPendingFrames: 1 },
  })
  let taken = 0
  // The 'gif' codec brings segments of about four seconds: round(60 / 4 / 2) = 8 rounds for two
  // workers make 16 segments.
  const road = { encoding: { config: { codec: 'gif', ...size }, keyFrameInterval: 1 }, take: async () => void (taken += 1) }
  pictures.draw(road as never, () => {}).catch(() => {})
  // If workers and road waited for each other, the count would stop short and the poll would run
  // out of time.
  await expect.poll(() => taken).toBe(totalFrames)
  pictures.destroy()
  recording.destroy()
})
