/*
 * Plays a numbered test video through ModernFrameRenderer in a browser and compares the result
 * with what PreviewStage draws for the same project. Both helpers walk the frames from 0 at 30 a
 * second and keep only those at the wanted times, so whatever builds up from frame to frame does
 * so on both sides. The remaining tests use the export side alone: one reads the number in the
 * webcam's picture, the other takes the graphics context away midway.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { readFrameNumber } from '../../testing/frame-number'
import { madeMedia } from '../../testing/made-media'
import { ForwardFrameSource } from '../media/forward-frame-source'
import { defaultWebcamSettings } from '../model/bubble'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { loadBackground, paintBackground, type BackgroundPicture } from '../render/paint/background'
import { PreviewStage } from '../render/preview/preview-stage'
import { layerOf } from '../render/scene/layers'
import { sceneProjectOf } from '../render/scene/project'
import { ModernFrameRenderer } from './modern-frame-renderer'

const canvas = { width: 480, height: 270 }
const FPS = 30
const file = madeMedia('numbered-6s.mp4')
/**
 * Dividing by 59 puts the last of the 60 samples exactly on toMs. From 0 to 2000 the one click,
 * index 30, falls at about 1017 ms.
 */
const path = (fromMs: number, toMs: number) =>
  Array.from({ length: 60 }, (_, index) => ({ timeMs: fromMs + ((toMs - fromMs) * index) / 59, cx: 0.2 + index / 100, cy: 0.3 + index / 150, interactionType: index === 30 ? 'click' : 'move', cursorType: 'arrow' }))

const projectOf = (state: object) => sceneProjectOf(normalizeEditorState(state), { cursorTelemetry: path(0, 2000) as never })

/** RGBA of a frame as a player shows it. */
function pixelsOf(picture: CanvasImageSource): Uint8ClampedArray {
  const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d', { willReadFrequently: true })!
  context.drawImage(picture, 0, 0)
  return context.getImageData(0, 0, canvas.width, canvas.height).data
}

/** Draws every frame up to the last time, and hands out those at the given times. */
async function exported(project: ReturnType<typeof projectOf>, timesMs: number[], video = file): Promise<Uint8ClampedArray[]> {
  const renderer = new ModernFrameRenderer({ ...canvas, project })
  const frames = new ForwardFrameSource()
  const pictures: Uint8ClampedArray[] = []
  try {
    await renderer.initialize(await frames.initialize(video))
    // Every frame is rendered, wanted or not, because the renderer carries scene state from one to
    // the next. The times have to rise, as pictures.length points at the next one wanted.
    for (let frame = 0; pictures.length < timesMs.length; frame += 1) {
      const sourceMs = (frame * 1000) / FPS
      const picture = (await frames.getFrameAtTime(sourceMs / 1000))!
      await renderer.renderFrame(picture, { sourceMs, outputMs: sourceMs })
      picture.close()
      // The millisecond of slack absorbs rounding: 933 is met by frame 28 at 933.33 ms, while
      // frame 27 at 900 is passed over.
      if (sourceMs < timesMs[pictures.length]! - 1) continue
      const result = renderer.capture(0, 0)
      pictures.push(pixelsOf(result))
      result.close()
    }
    // The renderer only notes media that fail to load, so without this check a picture that lacks
    // some could pass.
    expect(renderer.missingMedia).toEqual([])
    return pictures
  } finally {
    renderer.destroy()
    await frames.destroy()
  }
}

/** The same frames as the preview draws them while it plays. */
async function previewed(project: ReturnType<typeof projectOf>, timesMs: number[]): Promise<Uint8ClampedArray[]> {
  const frames = new ForwardFrameSource()
  await frames.initialize(file)
  const stage = await PreviewStage.start(document.body)
  const wallpaper = (await loadBackground(project.wallpaper)) as BackgroundPicture
  const page = new OffscreenCanvas(canvas.width, canvas.height)
  const pictures: Uint8ClampedArray[] = []
  try {
    stage.resize(canvas, canvas.width / canvas.height)
    stage.setProject(project)
    stage.setMode({ playing: true, holdCamera: false, suspended: false })
    for (let frame = 0; pictures.length < timesMs.length; frame += 1) {
      const timeMs = (frame * 1000) / FPS
      const picture = (await frames.getFrameAtTime(timeMs / 1000))!
      await new Promise<void>((resolve) => {
        stage.onFrame = (drawn) => {
          if (drawn.timeMs !== timeMs) return
          // Resolving before the picture is pushed loses nothing: the loop goes on only after this
          // handler has returned.
          resolve()
          if (timeMs < timesMs[pictures.length]! - 1) return
          const context = page.getContext('2d')!
          // Such a view gets the wallpaper painted beneath it here, blurred as the drawn frame
          // says, while the export has it in its own picture.
          if (stage.view instanceof HTMLCanvasElement) paintBackground(context, canvas, wallpaper, layerOf(drawn, 'background')!.blurPx)
          context.drawImage(stage.view, 0, 0)
          const { dip } = drawn.transition
          context.globalAlpha = dip?.amount ?? 0
          context.fillStyle = dip?.color ?? 'black'
          context.fillRect(0, 0, canvas.width, canvas.height)
          // The next picture uses the same context, and its wallpaper would otherwise be painted
          // with the dip's alpha.
          context.globalAlpha = 1
          pictures.push(pixelsOf(page))
        }
        stage.showPicture(picture, timeMs)
      })
    }
    return pictures
  } finally {
    stage.destroy()
    await frames.destroy()
  }
}

const brightness = (pixels: Uint8ClampedArray, at: number) => 0.2126 * pixels[at]! + 0.7152 * pixels[at + 1]! + 0.0722 * pixels[at + 2]!

/**
 * Share of pixels, 0 to 1, whose brightness is more than 10 of 255 apart. Times 4 because a pixel
 * has four bytes: of 129,600 pixels, 1,296 differing ones give 0.01. Both pictures must have the
 * same size.
 */
function shareThatDiffers(a: Uint8ClampedArray, b: Uint8ClampedArray): number {
  let differing = 0
  for (let at = 0; at < a.length; at += 4) if (Math.abs(brightness(a, at) - brightness(b, at)) > 10) differing += 1
  return (differing * 4) / a.length
}

const zoom = { id: 'zoom-1', startMs: 300, endMs: 1700, depth: 3, focus: { cx: 0.4, cy: 0.5 }, mode: 'manual' }

test.each([
  ['the look that a new recording gets, zooming in', { zoomRegions: [zoom] }],
  ['a blurred gradient, a crop, a graded clip and a fade', {
    wallpaper: 'linear-gradient(120deg, #ff5f6d, #ffc371 40%, #2b5876)', backgroundBlur: 2, cropRegion: { x: 0.1, y: 0, width: 0.7, height: 0.9 },
    clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 1000, speed: 1, effect: { preset: 'none', brightness: 0.2, contrast: 0, saturation: -0.4, blur: 0 } }, { id: 'clip-2', startMs: 1000, endMs: 3000, speed: 1 }],
    clipTransitions: [{ id: 't-1', atClipId: 'clip-2', kind: 'fade-black', durationMs: 400 }],
  }],
])('%s: fewer than one pixel in 100 differs from the preview', async (_name, state) => {
  const times = [100, 500, 933, 1300]
  const project = projectOf(state)
  const [ours, theirs] = [await exported(project, times), await previewed(project, times)]
  const shares = ours.map((picture, index) => shareThatDiffers(picture, theirs[index]!))
  expect(Math.max(...shares), `shares ${shares}`).toBeLessThan(0.01)
})

test('the webcam shows its own moment in its bubble, mirrored where the user wants it', async () => {
  const webcam = { ...defaultWebcamSettings, enabled: true, sourcePath: file, timeOffsetMs: -500, size: 60, cornerRadius: 0, positionPreset: 'center', margin: 0, mirror: false, reactToZoom: false }
  const [picture] = await exported(projectOf({ webcam }), [1000])
  // A square out of the middle of a 16:9 picture: the number's squares 4 to 11 are whole.
  const side = 0.6 * canvas.height
  const width = (side * 16) / 9
  // Where the uncropped 16:9 picture would lie: 162 high and 288 wide, from 96, 54. Only its
  // middle 162 columns are in the bubble.
  const area = { x: (canvas.width - width) / 2, y: (canvas.height - side) / 2, width, height: side }
  const shown = readFrameNumber(picture!, canvas.width, canvas.height, area)
  // An offset of -500 at 1000 ms must show 1500 ms, frame 45, whose four bits read 2. The main
  // video's frame 30 would read 1, and frame 15, from an offset taken the wrong way, 0.
  expect((shown >> 4) & 0b1111).toBe((45 >> 4) & 0b1111)
  const [mirrored] = await exported(projectOf({ webcam: { ...webcam, mirror: true } }), [1000])
  expect(shareThatDiffers(picture!, mirrored!)).toBeGreaterThan(0.01)
})

// The spies sit on shared prototypes and would otherwise stay in place for later tests.
afterEach(() => void vi.restoreAllMocks())

test('a graphics driver that stops in the middle ends the export in place of drawing black pictures', async () => {
  const contexts: WebGL2RenderingContext[] = []
  const { getContext } = HTMLCanvasElement.prototype
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockImplementation(function (this: HTMLCanvasElement, ...input: unknown[]) {
    const context = getContext.apply(this, input as never)
    if (context instanceof WebGL2RenderingContext) contexts.push(context)
    return context as never
  })
  const { capture } = ModernFrameRenderer.prototype
  let captured = 0
  vi.spyOn(ModernFrameRenderer.prototype, 'capture').mockImplementation(function (this: ModernFrameRenderer, ...at) {
    const picture = capture.apply(this, at)
    // The contexts are lost after the second picture has been taken, so that one is still handed
    // out and the export fails on its way to the third.
    if (++captured === 2) contexts.forEach((context) => context.getExtension('WEBGL_lose_context')?.loseContext())
    return picture
  })
  await expect(exported(projectOf({}), [0, 100, 200, 300])).rejects.toThrow('graphics driver')
  // A capture is counted only once the real one has returned, so a third that throws leaves the
  // count at 2.
  expect(captured).toBe(2)
})
