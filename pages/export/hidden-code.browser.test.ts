/*
 * Checks that a code covered by a blur area on the recording cannot be made out in any painted
 * frame, whatever the camera, crop or transition does. A made recording is grey except for a black
 * and white checkerboard, and everything around it is the same grey, so any other shade in the
 * result comes from the code. Each film runs through two painters with one interface, and
 * seenOfCode returns the strongest deviation with its time and place. A last test without the area
 * shows that the measure does find the code.
 */
import { expect, test } from 'vitest'
import { bareLook } from '../../testing/made-media'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { loadCursorAssets } from '../render/assets/cursor-assets'
import { PlanesPainter } from '../render/processor/planes-painter'
import { ScenePictures } from '../render/processor/scene-pictures'
import { sceneProjectOf } from '../render/scene/project'
import { composeScene, createSceneState, layoutScene, type SceneFrame, type SceneProject } from '../render/scene/scene'
import { ModernFrameRenderer } from './modern-frame-renderer'

const video = { width: 480, height: 270 }
const colorSpace = { primaries: 'bt709', transfer: 'bt709', matrix: 'bt709', fullRange: false } as const
const fps = 30
const lengthMs = 2200
/**
 * Luma in limited range: (126 − 16) × 255 / 219 is about 128, the same grey as the wallpaper
 * #808080 and the 128 that seenOfCode compares with. Changing one means changing all three.
 */
const grey = 126
/** In per cent of the recording. */
const code = { position: { x: 20, y: 20 }, size: { width: 25, height: 20 } }
/**
 * Side of a square of the code, in pixels of the recording.
 */
const cell = 3

/** All grey but for one place, which holds a code in black and white. */
function recordedFrame(timeMs: number): VideoFrame {
  // I420 holds a full plane of luma and two quarter planes of chroma, hence 1.5 bytes a pixel.
  // Chroma of 128 means no colour.
  const luma = video.width * video.height
  const bytes = new Uint8Array(luma * 1.5).fill(grey, 0, luma).fill(128, luma)
  // Gives left 96 and top 54; the code is 120 by 54 pixels. These must stay whole numbers, as they
  // are used as byte positions.
  const [left, top] = [(video.width * code.position.x) / 100, (video.height * code.position.y) / 100]
  for (let y = 0; y < (video.height * code.size.height) / 100; y += 1) {
    for (let x = 0; x < (video.width * code.size.width) / 100; x += 1) {
      bytes[(top + y) * video.width + left + x] = (Math.floor(x / cell) + Math.floor(y / cell)) % 2 ? 236 : 16
    }
  }
  return new VideoFrame(bytes, { format: 'I420', codedWidth: video.width, codedHeight: video.height, timestamp: timeMs * 1000, colorSpace })
}

interface Painter {
  paint(frame: SceneFrame, recording: VideoFrame): Promise<VideoFrame>
  destroy(): void
}

/**
 * Both ways of painting get the same composed frames, so a leak in either one fails the test under
 * its name.
 */
const painters: { [name: string]: (project: SceneProject, canvas: typeof video) => Promise<Painter> } = {
  async processor(_project, canvas) {
    await loadCursorAssets()
    const pictures = new ScenePictures()
    const painter = await PlanesPainter.create(canvas, colorSpace)
    return {
      async paint(frame, recording) {
        // The painter must report an empty list for each frame, or the test stops here.
        expect(await painter.paint(await pictures.prepare(frame), { recording })).toEqual([])
        return painter.capture(0, 0)
      },
      destroy() {},
    }
  },
  async 'scene library'(project, canvas) {
    const renderer = new ModernFrameRenderer({ ...canvas, project, isPicture: true })
    await renderer.initialize(video)
    return {
      async paint(frame, recording) {
        await renderer.renderScene(frame, recording)
        return renderer.capture(0, 0)
      },
      destroy: () => renderer.destroy(),
    }
  },
}

/** How much any pixel of the film differs from the grey that everything else has, and where it differs most. */
async function seenOfCode(startPainter: (typeof painters)[string], state: object, canvas = video) {
  const project = sceneProjectOf(normalizeEditorState({ ...bareLook, wallpaper: '#808080', ...state }), { cursorTelemetry: [] })
  const sizes = { canvas, video }
  const layout = layoutScene(project, sizes)!
  const scene = createSceneState()
  const painter = await startPainter(project, canvas)
  const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d', { willReadFrequently: true })!
  let most = { difference: 0, timeMs: 0, x: 0, y: 0 }
  // Covers about 66 frames, enough for both fast zooms and for a transition of one second around
  // the cut at 1000 ms.
  for (let timeMs = 0; timeMs < lengthMs; timeMs += 1000 / fps) {
    const recording = recordedFrame(timeMs)
    const painted = await painter.paint(composeScene(project, sizes, layout, scene, { timeMs, playedMs: timeMs, takenMs: timeMs }), recording)
    recording.close()
    context.drawImage(painted, 0, 0)
    painted.close()
    const { data } = context.getImageData(0, 0, canvas.width, canvas.height)
    for (let at = 0; at < data.length; at += 4) {
      // Green alone is enough, since all that is painted is grey. Uncovered white or black would
      // differ by up to about 128.
      const difference = Math.abs(data[at + 1]! - 128)
      // A byte position becomes a pixel: at a width of 480, position 1,924 is pixel 481, so x is 1
      // and y is 1.
      if (difference > most.difference) most = { difference, timeMs, x: (at / 4) % canvas.width, y: Math.floor(at / 4 / canvas.width) }
    }
  }
  painter.destroy()
  return most
}

/**
 * Takes position and size from the code itself, so it covers exactly that and leaves no margin to
 * hide an error at the edge.
 */
const area = { id: 'area', type: 'blur', startMs: 0, endMs: 5000, onRecording: true, ...code }
const clips = [{ id: 'clip-1', startMs: 0, endMs: 1000, speed: 1 }, { id: 'clip-2', startMs: 1000, endMs: 5000, speed: 1 }]
const transition = (kind: string) => ({ clipRegions: clips, clipTransitions: [{ id: 't', atClipId: 'clip-2', kind, durationMs: 1000 }] })
const zoom = (startMs: number, endMs: number, cx: number, cy: number, depth = 3) => ({ id: `zoom-${startMs}`, startMs, endMs, depth, focus: { cx, cy }, mode: 'manual' })
/**
 * Only 50 ms lie between the zooms, so the camera must rush from inside the code to a far point.
 */
const fastZooms = { zoomRegions: [zoom(0, 900, 0.25, 0.25), zoom(950, 1500, 0.8, 0.6)], zoomMotionBlur: 2 }

/**
 * The crop starts at 30% of the width and so cuts through the code, which reaches from 20% to 45%.
 * A film's own annotationRegions replace the usual area, as its state is spread last.
 */
const films: [name: string, state: object, canvas?: typeof video][] = [
  ['at rest', {}],
  ['under a colour, in the deepest zoom', { zoomRegions: [zoom(0, 900, 0.25, 0.25, 6)], annotationRegions: [{ ...area, blurColor: '#808080' }] }],
  ['while the camera moves so fast that it smears the picture', fastZooms],
  ['in a crop that leaves a part of it in a round corner', { cropRegion: { x: 0.3, y: 0.1, width: 0.5, height: 0.6 }, padding: { top: 40, linked: true }, borderRadius: 100 }],
  ['beside margins of many widths', { padding: { top: 90, bottom: 10, left: 70, right: 0, linked: false }, ...fastZooms }],
  ['in an upright film', fastZooms, { width: 270, height: 480 }],
  ['in a transition that slides, and a zoom', { ...transition('slide'), ...fastZooms }],
  ['in a transition that zooms', transition('zoom')],
  ['in a transition that zooms, and a zoom', { ...transition('zoom'), ...fastZooms }],
]

test.each(films)('what is hidden on the recording is in no frame to be read, %s', async (_name, state, canvas) => {
  for (const [name, start] of Object.entries(painters)) {
    const seen = await seenOfCode(start, { annotationRegions: [area], ...state }, canvas)
    expect(seen.difference, `${name}: ${JSON.stringify(seen)}`).toBeLessThan(25)
  }
})

test('without the area it could be read', async () => {
  // Both painters must show the code clearly here; the gap between 25 and 100 keeps small rounding
  // apart from a readable code.
  for (const start of Object.values(painters)) expect((await seenOfCode(start, {})).difference).toBeGreaterThan(100)
})
