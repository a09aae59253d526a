/*
 * Checks that what extensions draw comes out alike in the preview, in GIFs and in films, whichever
 * painter makes them. Two test extensions draw a magenta square that moves with time and a green
 * one after each click; every picture is scaled to one small canvas, where the middle of each
 * colour is measured. The places are held against the formula that drew them and against a film
 * drawn by the processor. Further tests check that a film keeps the extensions and settings it
 * began with, and that hooks can read colours. The extension host is shared by all tests, so its
 * lists are filled before and emptied after each one.
 */
import { ALL_FORMATS, BlobSource, Input, VideoSampleSink } from 'mediabunny'
import { createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { madeMedia } from '../../testing/made-media'
import { extensionHost } from '../extensions/extension-host'
import type { CursorEffectContext, PixelColor, RenderHookContext, RenderHookPhase } from '../extensions/render-hook'
import type { CursorTelemetrySample } from '../model/cursor'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { ScenePictures } from '../render/processor/scene-pictures'
import '../shell/theme.css'
import { VideoPlayback, type VideoPlaybackHandle } from '../render/preview/video-playback'
import { sceneProjectOf } from '../render/scene/project'
import type { SceneProject } from '../render/scene/scene'
import { ExtensionLayer } from './extension-layer'
import type { FilmPictures } from './film-pictures'
import { GifExporter } from './gif-exporter'
import { ModernFrameRenderer } from './modern-frame-renderer'
import { PagePictures } from './page-pictures'
import { SegmentedPictures } from './segments/segmented-pictures'
import { silentFilm } from './silent-film'
import { VideoExporter } from './video-exporter'

const size = { width: 480, height: 270 }
const videoUrl = madeMedia('numbered-6s.mp4')
const lengthMs = 1600

/**
 * The clicks at 700 and 720 lie closer together than a ripple lasts, so a second one starts while
 * the first is still shown.
 */
const clicks = [250, 700, 720, 1200]
/**
 * The moves reach from 1 to 1618 ms and so cover the whole 1600 ms. The clicks are appended and
 * then sorted in, which keeps the samples in order of time.
 */
const cursorTelemetry = Array.from({ length: 50 }, (_, index) => index * 33 + 1)
  .map((timeMs): Partial<CursorTelemetrySample> => ({ timeMs: timeMs as never, cx: 0.2 + timeMs / 3000, cy: 0.6, interactionType: 'move' }))
  .concat(clicks.map((timeMs) => ({ timeMs: timeMs as never, cx: 0.2 + timeMs / 3000, cy: 0.6, interactionType: 'click' })))
  .sort((one, other) => one.timeMs! - other.timeMs!) as CursorTelemetrySample[]

/** An area is blurred after a while, and then the camera moves with motion blur. */
const project = sceneProjectOf(normalizeEditorState({
  showCursor: true, cursorMotionBlur: 1, zoomMotionBlur: 1,
  annotationRegions: [{ id: 'hidden', type: 'blur', startMs: 500, endMs: lengthMs, position: { x: 0, y: 0 }, size: { width: 100, height: 100 }, blurIntensity: 10 }],
  zoomRegions: [{ id: 'zoom', startMs: 1000, endMs: 5000, depth: 2, focus: { cx: 0.6, cy: 0.6 }, mode: 'manual' }],
}), { cursorTelemetry })

const magenta = [255, 0, 255]
const green = [0, 255, 0]

/** A square that walks over the picture as its time goes on. */
const markerAt = (timeMs: number) => ({ x: 20 + (timeMs / lengthMs) * 400, y: 30 })
/**
 * Scales by the canvas width, since a hook may be given a canvas of another size than the film's.
 * At 800 ms the middle stands at x 220 of 480.
 */
function drawMarker({ ctx, timeMs, width }: RenderHookContext): void {
  const unit = width / size.width
  const { x, y } = markerAt(timeMs)
  ctx.fillStyle = '#f0f'
  ctx.fillRect((x - 10) * unit, (y - 10) * unit, 20 * unit, 20 * unit)
}

const shownMs = 300
/**
 * Returning false ends the effect. A ripple of exactly 300 ms is still drawn; at a width of 480 it
 * is a square of 16 pixels.
 */
function drawRipple({ ctx, cx, cy, width, height, elapsedMs }: CursorEffectContext): boolean {
  if (elapsedMs > shownMs) return false
  ctx.fillStyle = '#0f0'
  ctx.fillRect(cx * width - width / 60, cy * height - width / 60, width / 30, width / 30)
  return true
}

const register = (phase: RenderHookPhase, hook: (context: RenderHookContext) => void) => extensionHost.renderHooks.push({ extensionId: 'test', phase, hook })

interface ShownFrame {
  timeMs: number
  marker: { x: number; y: number } | null
  ripple: { x: number; y: number } | null
}

/**
 * One canvas serves all measurements, so each picture is measured at the same size, and shownIn
 * has to clear it first.
 */
const reader = new OffscreenCanvas(size.width, size.height).getContext('2d', { willReadFrequently: true })!

function shownIn(picture: CanvasImageSource, timeMs: number): ShownFrame {
  reader.clearRect(0, 0, size.width, size.height)
  reader.drawImage(picture, 0, 0, size.width, size.height)
  const { data } = reader.getImageData(0, 0, size.width, size.height)
  // Finds the middle of all pixels that are near a colour, or null when there are hardly any.
  const middleOf = (color: number[]) => {
    const places: number[] = []
    // Each channel may be off by less than 70, as video and GIF compression change colours.
    // Dividing by 4 turns the byte offset into a pixel number.
    for (let at = 0; at < data.length; at += 4) if (color.every((value, channel) => Math.abs(data[at + channel]! - value) < 70)) places.push(at / 4)
    // The half moves from a pixel's index to its middle: columns 10 to 29 have a mean of 19.5,
    // which gives 20. With no pixels this is NaN, but the count below then answers null.
    const mean = (of: (place: number) => number) => places.reduce((sum, place) => sum + of(place), 0) / places.length + 0.5
    return places.length > 20 ? { x: mean((place) => place % size.width), y: mean((place) => Math.floor(place / size.width)) } : null
  }
  return { timeMs, marker: middleOf(magenta), ripple: middleOf(green) }
}

/**
 * Cutting away everything from 1600 ms on leaves the film's beginning, so output time equals
 * source time.
 */
const cut = { videoUrl, ...size, trimRegions: [{ startMs: lengthMs, endMs: 6000 }] }

/**
 * A shorter untilMs only moves the start of the cut. The sound is replaced by a silent one, so
 * just the pictures are put to the test.
 */
const film = (createPictures: () => FilmPictures, untilMs = lengthMs) =>
  new VideoExporter({
    ...cut, trimRegions: [{ startMs: untilMs, endMs: 6000 }],
    frameRate: 30, bitrate: 8_000_000, backendPreference: 'webcodecs', createPictures, createAudio: () => silentFilm,
  }).export()

async function framesOfMp4(createPictures: () => FilmPictures, { leftToLibrary = 0 } = {}): Promise<ShownFrame[]> {
  const { blob, error, metrics } = await film(createPictures)
  // Compared as a pair, so that a failed export shows its error text along with the number of
  // frames left to the library.
  expect([error, metrics.sceneLibraryFrames]).toEqual([undefined, leftToLibrary])
  const track = (await new Input({ source: new BlobSource(blob!), formats: ALL_FORMATS }).getPrimaryVideoTrack())!
  const frames: ShownFrame[] = []
  for await (const sample of new VideoSampleSink(track).samples()) {
    const picture = sample.toVideoFrame()
    frames.push(shownIn(picture, sample.timestamp * 1000))
    // Decoded pictures hold memory outside the garbage collector's reach, so both are closed
    // before the next one is taken.
    picture.close()
    sample.close()
  }
  return frames
}

async function framesOfGif(): Promise<ShownFrame[]> {
  const { blob, error } = await new GifExporter({ ...cut, frameRate: 15, loop: true, createPictures: inSegments }).export()
  expect(error).toBeUndefined()
  const decoder = new ImageDecoder({ data: await blob!.arrayBuffer(), type: 'image/gif' })
  // The number of frames is final only when the whole file has been read.
  await Promise.all([decoder.completed, decoder.tracks.ready])
  const frames: ShownFrame[] = []
  for (let frameIndex = 0; frameIndex < decoder.tracks.selectedTrack!.frameCount; frameIndex += 1) {
    const { image } = await decoder.decode({ frameIndex })
    // The moment is worked out from the index at 15 frames a second: frame 6 stands for 400 ms.
    frames.push(shownIn(image, (frameIndex * 1000) / 15))
    image.close()
  }
  decoder.close()
  return frames
}

/**
 * Plays the real component on the page and measures what its canvas shows at each reported moment,
 * starting over until a run has given enough frames.
 */
async function framesOfPreview(): Promise<ShownFrame[]> {
  const place = document.body.appendChild(Object.assign(document.createElement('div'), { style: `width: ${size.width}px` }))
  const root = createRoot(place)
  const frames: ShownFrame[] = []
  try {
    await new Promise<void>((resolve, reject) => {
      let preview: VideoPlaybackHandle | null = null
      // A slow machine shows few pictures, and may jump over a click, which is no fault: only what plays from the start, and closely, counts.
      let hasBegun = false
      let lastMs = NaN
      root.render(createElement(VideoPlayback, {
        ref: (handle: VideoPlaybackHandle | null) => void (preview = handle),
        videoPath: videoUrl, project, aspectRatio: '16:9',
        onPreviewReadyChange: (isReady: boolean) => isReady && void preview!.play().catch(reject),
        onFrame: ({ timeMs }) => {
          // NaN means that the run doesn't count. It fails every comparison, so it stays until the
          // next start, and the first run, which begins with it, collects nothing. After a start
          // the first frame has to come before the click at 250 ms, and each later one within a
          // second of the last.
          lastMs = (hasBegun ? timeMs < clicks[0]! : timeMs - lastMs < 1000) ? timeMs : NaN
          hasBegun = false
          if (lastMs <= lengthMs) frames.push(shownIn(place.querySelector('canvas.pointer-events-none')!, timeMs))
          if (timeMs < lengthMs - 100) return
          if (frames.length > 5) return resolve()
          // Too few frames counted, so the preview goes back to the beginning. Those already
          // collected are kept and added to.
          preview!.seek(0)
          // It may have come to its end meanwhile.
          void preview!.play().catch(() => {})
          hasBegun = true
        },
        onError: (message: string) => reject(new Error(message)),
      }))
    })
  } finally {
    root.unmount()
    place.remove()
  }
  return frames
}

/**
 * These are functions because a film takes over the registered extensions when it begins; made any
 * earlier, before the hooks are registered, ExtensionLayer.of would give null.
 */
const inSegments = () => new SegmentedPictures({ ...size, project })
const onPage = () => new PagePictures(new ModernFrameRenderer({ ...size, project, extensions: ExtensionLayer.of(project) }))

beforeEach(() => {
  register('final', drawMarker)
  extensionHost.cursorEffects.push({ extensionId: 'test', effect: drawRipple })
})

afterEach(() => {
  vi.restoreAllMocks()
  // Emptied in place, as the host's own arrays are the ones that are read.
  extensionHost.renderHooks.splice(0)
  extensionHost.cursorEffects.splice(0)
})

/** The same film is what all others are compared with. */
let drawnByProcessor: Promise<ShownFrame[]> | null = null

/** The processor's painter leaves frames to the scene library when it lacks a picture. */
function leaveSomeToLibrary(): void {
  // Taken before the spy replaces it, or the replacement would call itself.
  const { prepare } = ScenePictures.prototype
  vi.spyOn(ScenePictures.prototype, 'prepare').mockImplementation(async function (this: ScenePictures, frame) {
    const prepared = await prepare.call(this, frame)
    // At 30 frames a second, frames 18 to 27 fall on 600 to 900 ms, which makes the 10 that the
    // test expects.
    if (frame.timeMs < 600 || frame.timeMs > 900) return prepared
    const { layers } = prepared.frame
    // The extra layer joins after the preparation, so no picture was prepared for it. A copy is
    // returned and the prepared frame stays as it was.
    return { ...prepared, frame: { ...prepared.frame, layers: [...layers, { kind: 'device-frame', place: { x: 0, y: 0, width: 1, height: 1 } }] } }
  })
}

test.each([
  ['the playing preview', framesOfPreview],
  ['a GIF', framesOfGif],
  ['a film drawn on the page', () => framesOfMp4(onPage)],
  ['a film of which the scene library draws some frames', () => {
    leaveSomeToLibrary()
    return framesOfMp4(inSegments, { leftToLibrary: 10 })
  }],
])('markers and ripples stand at the same places and moments in %s as in any film', async (_, make) => {
  // The promise is kept, so the film is made once for all cases. It is awaited before make runs,
  // so the spy on the preparation cannot touch it.
  const film = await (drawnByProcessor ??= framesOfMp4(inSegments))
  // 1600 ms at 30 frames a second.
  expect(film.length).toBe(48)
  const frames = await make()
  expect(frames.length).toBeGreaterThan(5)
  for (const { timeMs, marker, ripple } of [...film, ...frames]) {
    const moment = `at ${Math.round(timeMs)}`
    const expected = markerAt(timeMs)
    expect(Math.hypot(marker!.x - expected.x, marker!.y - expected.y), moment).toBeLessThan(3)
    // The age of the latest click. Before the first click the list is empty and the result
    // Infinity, so no ripple may be seen.
    const ageMs = Math.min(...clicks.map((clickMs) => timeMs - clickMs).filter((sinceMs) => sinceMs >= 0))
    // Moments on the very edge are left out, as rounding decides them: frame 45 stands at 1500 ms,
    // exactly 300 after the click at 1200.
    if (Math.abs(ageMs - shownMs) > 2) expect(ripple !== null, `${moment}, ${ageMs} after a click`).toBe(ageMs <= shownMs)
    // The preview's moments needn't match a film's frames, so the nearest one is taken. Sorting a
    // copy leaves the film in order.
    const same = film.toSorted((one, other) => Math.abs(one.timeMs - timeMs) - Math.abs(other.timeMs - timeMs))[0]!
    if (ripple && same.ripple) expect(Math.hypot(ripple.x - same.ripple.x, ripple.y - same.ripple.y), moment).toBeLessThan(8)
  }
})

test.each([['in segments', inSegments], ['on the page', onPage]])('a film drawn %s goes on with the extensions and the settings with which it began', async (_, picturesOf) => {
  const seen: unknown[] = []
  register('post-video', () => {
    seen.push(extensionHost.getExtensionSetting('test', 'size'))
    extensionHost.setExtensionSetting('test', 'size', seen.length)
    // Removes the marker's hook as well, in the middle of the first frame. The film has to go on
    // with both.
    extensionHost.renderHooks.splice(0)
  })
  // Read before the film begins, since the hook changes the setting while the first frame is
  // drawn.
  const before = extensionHost.getExtensionSetting('test', 'size')
  const frames = await framesOfMp4(picturesOf)
  // One entry for each frame shows that the removed hook kept running, and the same value in each
  // that the change didn't reach the film.
  expect(seen).toEqual(frames.map(() => before))
  expect(frames.filter(({ marker }) => !marker)).toEqual([])
})

test.each([
  ['on the processor', (blue: SceneProject) => new SegmentedPictures({ ...size, project: blue })],
  ['on the page', (blue: SceneProject) => new PagePictures(new ModernFrameRenderer({ ...size, project: blue, extensions: ExtensionLayer.of(blue) }))],
  ['as on a graphics card', (blue: SceneProject) => new PagePictures(new ModernFrameRenderer({ ...size, project: blue, extensions: ExtensionLayer.of(blue), isPicture: true }))],
])('extensions see the colours of a film that is drawn %s, and what was drawn before them', async (_, picturesOf) => {
  const seen: PixelColor[] = []
  // The colour is read before push is called, so a look that ExtensionLayer.drawAhead breaks off
  // by throwing adds nothing to the list.
  register('post-video', ({ getPixelColor }) => seen.push(getPixelColor(4, 4)))
  // The marker's middle at the first frame. Its hook was registered earlier for the same phase, so
  // its square is there already.
  register('final', ({ getPixelColor }) => seen.push(getPixelColor(20, 30)))
  const blue = { ...project, wallpaper: '#2060a0' }
  expect(await film(() => picturesOf(blue), 100)).toMatchObject({ success: true })
  // 100 ms make three frames, with two looks each. Only the first frame's are compared, as the
  // marker then moves on.
  expect(seen.length).toBe(6)
  const [background, marker] = seen as [PixelColor, PixelColor]
  expect(Math.hypot(background.r - 0x20, background.g - 0x60, background.b - 0xa0)).toBeLessThan(8)
  expect(marker).toEqual({ r: 255, g: 0, b: 255, a: 255 })
})
