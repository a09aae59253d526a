/*
 * Checks the painter that works on planes, in three ways. Chosen scenes are painted by the
 * processor and by the scene library, and the worst square of their pictures must stay under a
 * limit. Films in which only one thing changes are painted twice by the processor, once as usual
 * and once with no picture taken for a repeated one, and must agree byte for byte. The remaining
 * tests drive `PlanesPainter`, `BlurredLayer` and the kernels directly, for marks left in memory,
 * even streaks and smooth movement. The device frames that some scenes name are registered before
 * any test runs.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { canvas, paintByLibrary, paintByProcessor, pointerPath, recordedFrame, worstSquare, type Recording } from '../../../testing/both-painters'
import { defaultAvatarOverlay, defaultWebcamSettings, type AvatarOverlay } from '../../model/bubble'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { extensionHost } from '../../extensions/extension-host'
import { sceneProjectOf } from '../scene/project'
import { composeScene, createSceneState, layoutScene, type SceneFrame } from '../scene/scene'
import { BlurredLayer } from './blurring'
import { completeColorSpace } from './colors'
import { startKernels } from './kernels'
import { PlanePicture } from './plane-picture'
import { PlanesPainter } from './planes-painter'
import { ScenePictures } from './scene-pictures'

/** Device frames of extensions. */
const insets = { top: 0.08, right: 0.04, bottom: 0.08, left: 0.04 }
/**
 * The rectangle lies inside the rounded one, so by the even-odd rule it is a hole through which
 * the screen shows. With the default rule both shapes would be filled and the recording covered.
 * The hole is 1 - 0.04 - 0.04 = 92% of the width and 84% of the height.
 */
function drawPhone(context: CanvasRenderingContext2D, width: number, height: number) {
  context.fillStyle = '#335'
  context.beginPath()
  context.roundRect(0, 0, width, height, 90)
  context.rect(width * insets.left, height * insets.top, width * (1 - insets.left - insets.right), height * (1 - insets.top - insets.bottom))
  context.fill('evenodd')
}

/**
 * Only the top has an inset, so the bar touches the upper edge of the screen and leaves its lower
 * corners free.
 */
const aboveOnly = { top: 0.08, right: 0, bottom: 0, left: 0 }
function drawBar(context: CanvasRenderingContext2D, width: number, height: number) {
  context.fillStyle = '#dde'
  context.fillRect(0, 0, width, height * aboveOnly.top)
}

const large = { width: 640, height: 360 }
const noCursor = { showCursor: false }
/**
 * Lasts 900 ms unless a scene sets another end. Two of them, the first ending at 400 and the
 * second starting there with another focus, make a pan.
 */
const manualZoom = (startMs: number, depth = 3) => ({ id: `zoom-${startMs}`, startMs, endMs: startMs + 900, depth, focus: { cx: 0.3, cy: 0.6 }, mode: 'manual' })
/**
 * Only the first clip gets the look. The cut at 500 ms lies in the middle of the second that is
 * compared, so pictures with and without the look are both seen.
 */
const clips = (look: object) => ({ clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 500, speed: 1, ...look }, { id: 'clip-2', startMs: 500, endMs: 3000, speed: 1 }] })
/**
 * Shared by the annotations below, which add their own `id` and `type` and replace what differs.
 */
const annotation = { startMs: 0, endMs: 2000, content: '', position: { x: 10, y: 10 }, size: { width: 40, height: 30 }, style: {}, zIndex: 1 }
const effect = { preset: 'none', brightness: 0, contrast: 0, saturation: 0, blur: 0 }
/**
 * Both clips are plain here, so what differs around the cut at 500 ms comes from the transition.
 */
const transition = (kind: string) => ({ ...clips({}), clipTransitions: [{ id: 't-1', atClipId: 'clip-2', kind, durationMs: 700 }] })

// `frames` belongs to the shared extension host. The scenes refer to these entries by their ids,
// `phone` and `window`.
beforeAll(() => {
  const frame = { extensionId: 'frames', label: '', filePath: '', thumbnailPath: '' }
  extensionHost.frames.push({ ...frame, id: 'phone', screenInsets: insets, draw: drawPhone }, { ...frame, id: 'window', screenInsets: aboveOnly, draw: drawBar })
})

/** How much a square may differ on average, of 255. Most comes from single lines of text, resampled in another way. */
const allowed = 4

/**
 * `most` replaces `allowed` for scenes in which the painters differ more for a known reason. It is
 * the fourth entry, so it can be left out.
 */
const scenes: [name: string, recording: Recording, state: object, most?: number][] = [
  ['round corners and a shadow', large, { ...noCursor, shadowIntensity: 1, borderRadius: 40 }],
  ['a cursor that leans and clicks', large, { cursorSize: 3, cursorMotionBlur: 0, cursorClickEffect: 'ripple' }],
  ['a cursor with motion blur', large, { cursorSize: 3, cursorMotionBlur: 1, cursorClickEffect: 'rings' }],
  ['a cursor with a long motion blur', large, { cursorSize: 5, cursorMotionBlur: 2, cursorSmoothing: 0 }],
  ['a zoom', large, { ...noCursor, zoomRegions: [manualZoom(0)], zoomMotionBlur: 0 }],
  ['a zoom with motion blur', large, { ...noCursor, zoomRegions: [manualZoom(0)], zoomMotionBlur: 1 }],
  ['a pan with motion blur', large, { ...noCursor, zoomRegions: [{ ...manualZoom(0), endMs: 400 }, { ...manualZoom(400), focus: { cx: 0.8, cy: 0.3 } }], zoomMotionBlur: 2 }],
  ['a crop, in the colours of BT.601, before a blurred background', { ...large, matrix: 'smpte170m' }, { ...noCursor, cropRegion: { x: 0.1, y: 0, width: 0.7, height: 0.9 }, backgroundBlur: 2 }],
  ['a recording of full range', { ...large, fullRange: true }, noCursor],
  ['a recording that is turned', { width: 360, height: 640, turned: 1 }, noCursor],
  ['a recording that hangs upside down, in pairs of colours', { ...large, turned: 2, format: 'NV12' }, noCursor],
  ['a recording in pixels', { ...large, format: 'RGBA' }, noCursor],
  ['a recording twice as large', { width: 1280, height: 720 }, noCursor],
  ['a graded clip', large, { ...noCursor, ...clips({ effect: { ...effect, preset: 'vintage', contrast: 0.3 } }) }],
  ['a blurred clip', large, { ...noCursor, ...clips({ effect: { ...effect, blur: 0.4 } }) }],
  ...['fade-black', 'fade-white', 'blur', 'slide'].map((kind) => [`the transition ${kind}`, large, { ...noCursor, ...transition(kind) }] as [string, Recording, object]),
  ['the transition blur, while the camera moves over the border', large, { ...noCursor, ...transition('blur'), zoomRegions: [{ ...manualZoom(0), endMs: 400 }, { ...manualZoom(400), focus: { cx: 0.9, cy: 0.1 } }] }],
  ['the transition slide, while the camera zooms', large, { ...noCursor, ...transition('slide'), zoomRegions: [manualZoom(350)] }],
  // The scene library makes it of noise.
  ['the transition zoom', large, { ...noCursor, ...transition('zoom') }, 8],
  ['a moving wallpaper, blurred', large, { ...noCursor, wallpaper: '/wallpapers/wispysky.mp4', backgroundBlur: 3 }],
  ['webcam and avatar', large, { ...noCursor, webcam: { ...defaultWebcamSettings, enabled: true, sourcePath: 'webcam' }, avatar: { ...defaultAvatarOverlay, enabled: true, sourcePath: 'avatar', positionPreset: 'top-left', shape: 'circle' } }],
  ['an avatar without a background', large, { ...noCursor, avatar: { ...defaultAvatarOverlay, enabled: true, sourcePath: 'avatar.webm', size: 50, shape: 'circle' } }],
  ['a webcam without a background', large, { ...noCursor, webcam: { ...defaultWebcamSettings, enabled: true, sourcePath: 'webcam.webm', size: 60, shadow: 1 } }],
  ['a device frame', large, { ...noCursor, frame: 'phone', padding: 50 }],
  ['a bar above round corners', large, { ...noCursor, frame: 'window', borderRadius: 150 }],
  // Letters on an odd pixel have their colours between the samples.
  ['text and an arrow', large, { ...noCursor, annotationRegions: [
    { ...annotation, id: 'a', type: 'text', content: 'Look here', style: { fontSize: 60, color: '#ffffff', backgroundColor: '#cc2200', borderRadius: 12 } },
    { ...annotation, id: 'b', type: 'figure', position: { x: 55, y: 50 }, figureData: { arrowDirection: 'right', color: '#2563EB', strokeWidth: 6 } },
  ] }, 7],
  ['a blurred area', large, { ...noCursor, annotationRegions: [{ ...annotation, id: 'a', type: 'blur', style: { borderRadius: 30 }, blurIntensity: 30, blurColor: 'transparent' }] }],
]

// The first entry, the name, is skipped here because only the title needs it.
test.each(scenes)('%s: as the scene library paints it', async (...[, recording, state, most = allowed]) => {
  // The avatar is handed over beside the normalized state, as an option of the project. Without it
  // the avatar scenes would have none to paint.
  const project = sceneProjectOf(normalizeEditorState(state), { cursorTelemetry: pointerPath as never, avatar: (state as { avatar?: AvatarOverlay }).avatar })
  // Sixteen pictures from 0 to 1000 ms, both ends included, about 67 ms apart. Blurs that go by
  // movement see these steps.
  const times = Array.from({ length: 16 }, (_, index) => (index * 1000) / 15)
  const [{ painted: a }, b] = [await paintByProcessor(project, recording, times), await paintByLibrary(project, recording, times)]
  const worst = a.map((picture, index) => worstSquare(picture, b[index]!))
  const worstOfAll = worst.reduce((one, other) => (one.difference > other.difference ? one : other))
  // The limit itself already fails: an average of 4 is too much where `allowed` holds. The message
  // names the worst square.
  expect(worstOfAll.difference, JSON.stringify(worstOfAll)).toBeLessThan(most)
})

/**
 * The caption starts at 300 ms and its second word at 800, so the film has pictures before it, at
 * each word and after its end at 1500.
 */
const captions = {
  autoCaptions: [{ id: 'c', startMs: 300, endMs: 1500, text: 'Look here', words: [{ text: 'Look', startMs: 300, endMs: 800 }, { text: 'here', startMs: 800, endMs: 1500, leadingSpace: true }] }],
  autoCaptionSettings: { enabled: true, animationStyle: 'pop' },
}
const webcam = { ...defaultWebcamSettings, enabled: true, sourcePath: 'webcam' }

/** What changes in three seconds, and whether some of its frames look like the one before. */
const changes: [name: string, state: object, moves: { screen?: boolean; films?: boolean }, rests: boolean][] = [
  ['a cursor and the rings of its click', { cursorSize: 3, cursorClickEffect: 'ripple' }, {}, true],
  ['the camera, with motion blur', { ...noCursor, zoomRegions: [manualZoom(1500)], zoomMotionBlur: 1 }, {}, true],
  ['the screen, five times a second', noCursor, { screen: true }, true],
  ['the screen in a graded and blurred clip', { ...noCursor, ...clips({ effect: { ...effect, preset: 'vintage', blur: 0.3 } }) }, { screen: true }, true],
  ['captions that pop up', { ...noCursor, ...captions }, {}, true],
  ['notes and a blurred area', { ...noCursor, annotationRegions: [
    { ...annotation, id: 'a', type: 'text', startMs: 300, endMs: 900, content: 'Look here', style: { fontSize: 60 } },
    { ...annotation, id: 'b', type: 'blur', startMs: 500, endMs: 1500, blurIntensity: 30 },
  ] }, {}, true],
  ...['fade-white', 'blur', 'slide', 'zoom'].map((kind) => [`the transition ${kind}`, { ...noCursor, ...transition(kind) }, {}, true] as [string, object, object, boolean]),
  ['a webcam', { ...noCursor, webcam }, { films: true }, false],
  ['an avatar that comes and goes', { ...noCursor, avatar: { ...defaultAvatarOverlay, enabled: true, sourcePath: 'avatar' }, avatarRegions: [{ id: 'full', startMs: 500, endMs: 1000 }] }, {}, true],
  ['a moving wallpaper', { ...noCursor, wallpaper: '/wallpapers/wispysky.mp4' }, { films: true }, false],
]

// A frame that equals the one before may be repeated instead of painted. This compares a film made
// that way with one in which nothing counts as equal, so a repetition that hides a change shows up
// as different bytes.
test.each(changes)('where only %s changes, no frame is taken for the one before that looks otherwise', async (...[, state, moves, rests]) => {
  // The whole state is spread into the options, so that `avatarRegions` goes along with `avatar`.
  // The pointer's path comes last and cannot be replaced by it.
  const project = sceneProjectOf(normalizeEditorState(state), { ...(state as { avatar?: AvatarOverlay }), cursorTelemetry: pointerPath as never })
  // Thirty pictures, 100 ms apart, from 0 to 2900 ms.
  const times = Array.from({ length: 30 }, (_, index) => index * 100)
  const { painted, repeated } = await paintByProcessor(project, large, times, moves)
  // Replaced on the prototype, so it holds for pictures that the processor makes itself. The first
  // film has to be painted before this, with the real comparison.
  vi.spyOn(PlanePicture.prototype, 'equals').mockReturnValue(false)
  // The real `equals` comes back even if painting fails, or later cases would never find a
  // repeated frame.
  const { painted: anew, repeated: none } = await paintByProcessor(project, large, times, moves).finally(() => vi.restoreAllMocks())
  // Looks for the first picture with a differing byte; -1 means that there is none, and any other
  // number tells which frame went wrong.
  expect(painted.findIndex((picture, index) => picture.some((value, at) => value !== anew[index]![at]))).toBe(-1)
  // Guards the check above: if nothing moved in the film, repeated frames would prove nothing.
  expect(anew.some((picture) => picture.some((value, at) => value !== anew[0]![at]))).toBe(true)
  // Films that rest must have at least one repeated frame, and those that move all the time must
  // have none. The 0 shows that the replaced `equals` did prevent repetition.
  expect([repeated > 0, none]).toEqual([rests, 0])
})

// One painter and one set of pictures serve all the frames, so whatever a frame leaves behind
// would be seen in the next.
test('of a click\'s rings and of what extensions draw, nothing is left in the next frame', async () => {
  const project = sceneProjectOf(normalizeEditorState({ cursorClickEffect: 'ripple', cursorSize: 3 }), { cursorTelemetry: pointerPath as never })
  const sizes = { canvas, video: large }
  const layout = layoutScene(project, sizes)!
  const state = createSceneState()
  // Composed in order with one shared `state`, as a film is, from 0 to 957 ms in steps of 33.
  const scenes = Array.from({ length: 30 }, (_, index) => composeScene(project, sizes, layout, state, { timeMs: index * 33, playedMs: index * 33 }))
  const clicked = scenes.find(({ layers }) => layers.some((layer) => layer.kind === 'cursor' && layer.click))!
  // The same scene without its click. Cursor, camera and time stay equal, so the rings are all
  // that can differ from `clicked`.
  const quiet = { ...clicked, layers: clicked.layers.map((layer) => (layer.kind === 'cursor' ? { ...layer, click: null } : layer)) }
  const recording = recordedFrame(large)
  const painter = await PlanesPainter.create(canvas, completeColorSpace(recording))
  const pictures = new ScenePictures()
  // Paints one scene and returns its bytes. With an `alpha` above 0 it also hands over a white
  // patch of 120 by 80 pixels, in place of what extensions draw; otherwise there is none.
  const paint = async (scene: SceneFrame, alpha = 0) => {
    // Every fourth byte is alpha, at 3, 7, 11 and so on; the others stay 255.
    const pixels = new Uint8ClampedArray(120 * 80 * 4).fill(255).map((value, at) => (at % 4 === 3 ? alpha : value))
    expect(await painter.paint(await pictures.prepare(scene), { recording }, async () => (alpha > 0 ? { x: 100, y: 60, width: 120, height: 80, pixels } : null))).toEqual([])
    const picture = painter.capture(0, 0)
    const bytes = new Uint8Array(picture.allocationSize())
    await picture.copyTo(bytes)
    // A video frame holds its memory until it is closed, so the bytes are copied first.
    picture.close()
    return bytes
  }
  const before = await paint(quiet)
  // The alpha of 3 is the faintest case: it changes a value by 3 of 255 at most, and a cleanup
  // that overlooks so little would leave it standing.
  for (const [scene, alpha] of [[clicked, 0], [quiet, 200], [quiet, 3]] as const) {
    // Proves that the rings or the patch could be seen at all. Without this, the next check would
    // also pass if nothing had been drawn.
    expect(await paint(scene, alpha)).not.toEqual(before)
    expect(await paint(quiet)).toEqual(before)
  }
  recording.close()
})

// Memory that is released keeps its old values, and a later picture may be given the same place. A
// layer that did not clear its room would blur those values into the canvas.
test('a blurred layer with nothing in it leaves no mark, whatever earlier pictures left in memory', async () => {
  const kernels = await startKernels()
  const used = new PlanePicture(kernels, { width: 1920, height: 1080 })
  // Has to happen before `destroy`, while the memory still belongs to this picture. It covers 1920
  // * 1080 * 1.5 bytes, far more than the small layers take.
  used.view.fill(200)
  used.destroy()
  const on = { picture: new PlanePicture(kernels, canvas), x: 0, y: 0 }
  on.picture.view.fill(128)
  // A copy, not a view: `view` would show the later values and the comparison could never fail.
  const before = on.picture.view.slice()
  // Movements to both sides and along both diagonals, as samples from beyond the layer's edge come
  // from another side each time.
  for (const velocity of [{ x: -80, y: -60 }, { x: 80, y: 60 }, { x: 80, y: -60 }]) {
    const layer = new BlurredLayer(kernels, { width: 128, height: 96 })
    layer.begin({ x: 100, y: 100 }, null)
    layer.layOver(on, [{ kind: 'move', velocity, kernelSize: 9, offset: 0 }, { kind: 'soft', strength: 9 }])
    layer.destroy()
    // Compares all the bytes of the picture, the colour planes included, and gives the first that
    // changed.
    expect(on.picture.view.findIndex((value, at) => value !== before[at])).toBe(-1)
  }
})

test('a long movement of something narrow is an even streak, in which nobody sees single copies', async () => {
  const kernels = await startKernels()
  const size = { width: 640, height: 64 }
  const layer = new BlurredLayer(kernels, size)
  const { picture } = layer.begin({ x: 0, y: 0 }, null)
  // Made after `begin`, whose allocations may move the memory, and used up before the next picture
  // is allocated below, for the same reason.
  const samples = new Uint8Array(kernels.memory.buffer as ArrayBuffer)
  // Fills a bar 40 pixels wide over the full height in each plane. Planes of half size get it from
  // 150 to 170 instead of 300 to 340.
  for (const { place, stride, height, unit } of picture.planes) {
    for (let row = 0; row < height; row += 1) samples.fill(255, place + row * stride + 300 / unit, place + row * stride + 340 / unit)
  }
  const on = { picture: new PlanePicture(kernels, size), x: 0, y: 0 }
  on.picture.view.fill(0)
  layer.layOver(on, [{ kind: 'move', velocity: { x: 500, y: 0 }, kernelSize: 127, offset: 0 }])
  // Row 32 of the brightness, which comes first in `view`. A width of 640 is a multiple of 32, so
  // the stride is 640 too. The 400 samples lie evenly about the bar's middle at 320 and keep clear
  // of the streak's faded ends.
  const streak = on.picture.view.slice(32 * 640 + 120, 32 * 640 + 520)
  // A bar of 40 pixels spread over 500 leaves 40 / 500 * 255 = 20.4 at each place. Values from 18
  // to 23 pass; single copies would show as peaks and gaps beyond that.
  expect([Math.min(...streak) > 17, Math.max(...streak) < 24], streak.join()).toEqual([true, true])
})

// Measures where the edges of a black area lie, finer than a pixel, and compares them with where
// the camera puts them. Wallpaper, shadow and corners are set so that nothing else in the measured
// row is dark.
test('a slow zoom moves every edge by parts of a pixel, without jerks', async () => {
  const project = sceneProjectOf(normalizeEditorState({ ...noCursor, wallpaper: '#ffffff', shadowIntensity: 0, borderRadius: 0 }), { cursorTelemetry: [] })
  const sizes = { canvas, video: large }
  const layout = layoutScene(project, sizes)!
  // Composed once; the loop below changes nothing but the camera, so each movement comes from it
  // alone.
  const scene = composeScene(project, sizes, layout, createSceneState(), { timeMs: 0, playedMs: 0 })
  // The left half is black, the right one white.
  const planes = Uint8Array.from({ length: large.width * large.height * 1.5 }, (_, at) => (at >= large.width * large.height ? 128 : at % large.width < large.width / 2 ? 16 : 235))
  // Limited range: black is 16 and white 235. The painter and the recording get the same colours,
  // so no conversion shifts the greys that are measured.
  const colorSpace = { primaries: 'bt709', transfer: 'bt709', matrix: 'bt709', fullRange: false } as const
  const recording = new VideoFrame(planes, { format: 'I420', codedWidth: large.width, codedHeight: large.height, timestamp: 0, colorSpace })
  const painter = await PlanesPainter.create(canvas, colorSpace)
  const pictures = new ScenePictures()
  const picture = new Uint8Array(canvas.width * canvas.height * 1.5)
  const errors: number[] = []
  for (let step = 0; step < 60; step += 1) {
    // The picture grows by 0.07% and shifts by 0.11 pixel a step, so an edge that snapped to whole
    // pixels would stand still and then jump.
    const camera = { scale: 1 + step * 0.0007, x: -step * 0.11, y: 0 }
    await painter.paint(await pictures.prepare({ ...scene, camera }), { recording })
    const result = painter.capture(0, 0)
    await result.copyTo(picture)
    result.close()
    let black = 0
    let moment = 0
    for (let x = 0; x < canvas.width; x += 1) {
      // How black a pixel is: 16 gives 1, 235 gives 0, and a grey at an edge gives the part that
      // is covered. The brightness rows are copied without gaps, so row 100 starts at 100 times
      // the width.
      const share = (235 - picture[100 * canvas.width + x]!) / 219
      black += share
      moment += share * (x + 0.5)
    }
    const { x, width } = layout.outline
    // The sum is the width of the black area, and the moment divided by it is its middle. Pixels
    // 10 to 13 in full black give 4 and 48, thus a middle of 12 and edges at 10 and 14.
    const seen = [moment / black - black / 2, moment / black + black / 2]
    // The recording's black half fills the left half of the outline, so its edges are the
    // outline's left side and its middle, moved by the camera.
    const wanted = [x, x + width / 2].map((edge) => edge * camera.scale + camera.x)
    errors.push(...seen.map((edge, index) => Math.abs(edge - wanted[index]!)))
  }
  recording.close()
  // Both edges of all 60 steps have to lie within a twentieth of a pixel, so one jerk is enough to
  // fail.
  expect(Math.max(...errors)).toBeLessThan(0.05)
})
