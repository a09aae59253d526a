/*
 * Paints the same scenes twice, with PlanesPainter and with ModernFrameRenderer, and checks that
 * the pictures agree. Synthetic recordings are drawn on a canvas, turned into I420 planes and
 * handed to both as video frames. The first painter's capture is copied out as planes directly,
 * while the second's is read as pixels and converted by the same helper that made the recordings.
 * Both lists then follow the same times, so they are compared index by index, through the worst
 * square of each picture.
 */
import { expect, test } from 'vitest'
import { ModernFrameRenderer } from '../../export/modern-frame-renderer'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { loadCursorAssets } from '../assets/cursor-assets'
import { rgbToYuvMatrix } from '../paint/video-color'
import type { Size } from '../scene/layout'
import { sceneProjectOf } from '../scene/project'
import { composeScene, createSceneState, layoutScene } from '../scene/scene'
import { completeColorSpace, PlanesPainter } from './planes-painter'
import { ScenePictures } from './scene-pictures'

/**
 * Both sides must be multiples of the square: 480 / 16 = 30 and 272 / 16 = 17, so the squares tile
 * the luma plane, and at half size the colour planes too, without reading past an edge.
 */
const canvas = { width: 480, height: 272 }
const square = 16

interface Recording extends Size {
  matrix?: VideoMatrixCoefficients
  fullRange?: boolean
}

/**
 * Samples lie 34 ms apart, up to 2006 ms, which covers the second that is painted. The one click,
 * at index 20, falls at 680 ms, so the click effects have something to show.
 */
const path = Array.from({ length: 60 }, (_, index) => ({
  timeMs: index * 34, cx: 0.2 + index / 100, cy: 0.3 + index / 150, interactionType: index === 20 ? 'click' : 'move', cursorType: 'arrow',
}))

/** Brightness and colours as a video has them, each sample of a colour the mean of four pixels. */
function planesOf(pixels: Uint8ClampedArray, { width, height, matrix = 'bt709', fullRange = false }: Recording): Uint8Array<ArrayBuffer> {
  const toPlanes = rgbToYuvMatrix({ matrix, fullRange }, height)
  const luma = width * height
  // One full plane and two of a quarter make 1.5 bytes a pixel. The clamped array also rounds each
  // result and keeps it within 0 to 255, where a plain byte array would cut off fractions and
  // wrap.
  const planes = new Uint8ClampedArray(luma * 1.5)
  // The matrix is meant for colours from 0 to 1. Weights work on bytes unchanged, but the offset
  // has to be multiplied by 255: limited-range white gives 255 * 219 / 255 + 16 = 235.
  const value = (row: number, [red, green, blue]: number[]) =>
    toPlanes[row * 5]! * red! + toPlanes[row * 5 + 1]! * green! + toPlanes[row * 5 + 2]! * blue! + toPlanes[row * 5 + 4]! * 255
  // Goes in blocks of two by two pixels, so width and height must be even; an odd side would read
  // beyond the last column or row.
  for (let y = 0; y < height; y += 2) {
    for (let x = 0; x < width; x += 2) {
      const mean = [0, 0, 0]
      for (const at of [y * width + x, y * width + x + 1, (y + 1) * width + x, (y + 1) * width + x + 1]) {
        const color = [pixels[at * 4]!, pixels[at * 4 + 1]!, pixels[at * 4 + 2]!]
        planes[at] = value(0, color)
        color.forEach((part, channel) => (mean[channel]! += part / 4))
      }
      // The U plane follows the luma, and V begins a quarter of the luma size later. For 480 x
      // 272, the block at x = 2, y = 2 writes to 130560 + 240 + 1 = 130801, and to 163441 for V.
      const at = luma + (y / 2) * (width / 2) + x / 2
      planes[at] = value(1, mean)
      planes[at + luma / 4] = value(2, mean)
    }
  }
  return new Uint8Array(planes.buffer)
}

/** A window with lines of text and strong colours, as a decoder hands it out. */
function recordedFrame(recording: Recording, timeMs = 0): VideoFrame {
  const { width, height, matrix = 'bt709', fullRange = false } = recording
  const context = new OffscreenCanvas(width, height).getContext('2d')!
  context.fillStyle = '#f4f4f6'
  context.fillRect(0, 0, width, height)
  context.fillStyle = '#2b3a55'
  context.fillRect(0, 0, width, height * 0.12)
  for (const [index, color] of ['#d33', '#2a8f4e', '#3355cc', '#e8b022'].entries()) {
    context.fillStyle = color
    context.fillRect(width * (0.06 + index * 0.23), height * 0.2, width * 0.18, height * 0.22)
  }
  context.fillStyle = '#111'
  for (let line = 0; line < 6; line += 1) context.fillRect(width * 0.06, height * (0.5 + line * 0.07), width * (0.8 - (line % 3) * 0.2), height * 0.025)
  const planes = planesOf(context.getImageData(0, 0, width, height).data, recording)
  // Frame timestamps count microseconds, hence the factor of 1000.
  return new VideoFrame(planes, { format: 'I420', codedWidth: width, codedHeight: height, timestamp: timeMs * 1000, colorSpace: { primaries: 'bt709', transfer: 'bt709', matrix, fullRange } })
}

/**
 * Scene state, layout and painter are shared by all the times, so the frames are painted as one
 * running sequence. The painter is created with the first frame, because it needs that frame's
 * colour space.
 */
async function ours(project: ReturnType<typeof sceneProjectOf>, recording: Recording, timesMs: number[]) {
  const state = createSceneState()
  const sizes = { canvas, video: recording }
  const layout = layoutScene(project, sizes)!
  await loadCursorAssets()
  const pictures = new ScenePictures()
  let painter: PlanesPainter | null = null
  const painted: Uint8Array<ArrayBuffer>[] = []
  for (const timeMs of timesMs) {
    const picture = recordedFrame(recording, timeMs)
    painter ??= await PlanesPainter.create(canvas, completeColorSpace(picture))
    const prepared = await pictures.prepare(composeScene(project, sizes, layout, state, { timeMs, playedMs: timeMs, takenMs: timeMs }))
    expect(await painter.paint(prepared, { recording: picture })).toEqual([])
    picture.close()
    const result = painter.capture(0, 0)
    // The copy is read later as tightly packed I420: luma, then U, then V, at 1.5 bytes a pixel.
    // It has to finish before the captured frame is closed.
    const planes = new Uint8Array(canvas.width * canvas.height * 1.5)
    await result.copyTo(planes)
    result.close()
    painted.push(planes)
  }
  return painted
}

async function theirs(project: ReturnType<typeof sceneProjectOf>, recording: Recording, timesMs: number[]) {
  const renderer = new ModernFrameRenderer({ ...canvas, project, isPicture: true })
  const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d', { willReadFrequently: true })!
  const painted: Uint8Array<ArrayBuffer>[] = []
  try {
    await renderer.initialize(recording)
    for (const timeMs of timesMs) {
      const picture = recordedFrame(recording, timeMs)
      await renderer.renderFrame(picture, { sourceMs: timeMs, outputMs: timeMs })
      picture.close()
      const result = renderer.capture(0, 0)
      context.drawImage(result, 0, 0)
      result.close()
      // The order of the spreads matters: the recording gives matrix and range, then the canvas
      // replaces its width and height. A recording of 640 x 360 is thus compared as 480 x 272, in
      // the same kind of planes as the other painter's.
      painted.push(planesOf(context.getImageData(0, 0, canvas.width, canvas.height).data, { ...recording, ...canvas }))
    }
    return painted
  } finally {
    // Runs even if a frame fails, so that one broken scene does not leave its renderer behind for
    // the next.
    renderer.destroy()
  }
}

/**
 * The largest difference that any square of a plane has on average, and where on the canvas. Means of four by four pixels
 * are compared, as the scene library makes its zoom blur of noise.
 */
function worstSquare(one: Uint8Array, other: Uint8Array) {
  const luma = canvas.width * canvas.height
  let worst = { difference: 0, x: 0, y: 0, plane: 0 }
  // The planes start at 0, at the luma size and at 1.25 times that: 0, 130560 and 163200 here.
  for (const [plane, offset] of [0, luma, luma * 1.25].entries()) {
    const unit = plane === 0 ? 1 : 2
    const width = canvas.width / unit
    // Four canvas pixels are two samples in a colour plane, so a grain covers the same area in all
    // three planes.
    const grain = 4 / unit
    const grainAt = (x: number, y: number) => {
      let sum = 0
      for (let row = y; row < y + grain; row += 1) {
        for (let at = offset + row * width + x, end = at + grain; at < end; at += 1) sum += one[at]! - other[at]!
      }
      // Differences are summed with their signs and made positive only here. Noise of +3 and -3
      // within a grain cancels out, while a shift of the whole grain by 3 still counts as 3.
      return Math.abs(sum) / grain ** 2
    }
    const side = square / unit
    for (let top = 0; top < canvas.height / unit; top += side) {
      for (let left = 0; left < width; left += side) {
        let sum = 0
        for (let y = top; y < top + side; y += grain) for (let x = left; x < left + side; x += grain) sum += grainAt(x, y)
        // A square holds four by four grains in each plane, as side and grain shrink together;
        // their mean is what counts.
        const difference = sum / (side / grain) ** 2
        // Positions are multiplied back to canvas pixels, so a hit in a colour plane can be found
        // in the picture. Of equal squares the first is kept.
        if (difference > worst.difference) worst = { difference, x: left * unit, y: top * unit, plane }
      }
    }
  }
  return worst
}

const large = { width: 640, height: 360 }

const noCursor = { showCursor: false }
const manualZoom = (startMs: number, depth = 3) => ({ id: `zoom-${startMs}`, startMs, endMs: startMs + 900, depth, focus: { cx: 0.3, cy: 0.6 }, mode: 'manual' })
/**
 * The look applies to the first clip alone. Of the 16 painted times, those up to 467 ms show it
 * and those from 533 ms on do not, so one run also covers the change back.
 */
const clips = (look: object) => ({ clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 500, speed: 1, ...look }, { id: 'clip-2', startMs: 500, endMs: 3000, speed: 1 }] })
const effect = { preset: 'none', brightness: 0, contrast: 0, saturation: 0, blur: 0 }
/**
 * Sits at the cut at 500 ms, in the middle of the painted second.
 */
const transition = (kind: string) => ({ ...clips({}), clipTransitions: [{ id: 't-1', atClipId: 'clip-2', kind, durationMs: 700 }] })

/**
 * Mostly one feature to a scene, with the cursor hidden where it is not the subject, so that a
 * failing name points to what differs.
 */
const scenes: [name: string, recording: Recording, state: object][] = [
  ['corners without shadow', large, { ...noCursor, shadowIntensity: 0, borderRadius: 40 }],
  ['shadow', large, { ...noCursor, shadowIntensity: 1, borderRadius: 40 }],
  ['cursor', large, { cursorSize: 3, cursorMotionBlur: 0, cursorClickEffect: 'ripple' }],
  ['cursor blurred', large, { cursorSize: 3, cursorMotionBlur: 1, cursorClickEffect: 'rings' }],
  ['zoom', large, { ...noCursor, zoomRegions: [manualZoom(0)], zoomMotionBlur: 0 }],
  ['zoom blurred', large, { ...noCursor, zoomRegions: [manualZoom(0)], zoomMotionBlur: 1 }],
  ['crop 601', { ...large, matrix: 'smpte170m' }, { ...noCursor, cropRegion: { x: 0.1, y: 0, width: 0.7, height: 0.9 }, backgroundBlur: 2 }],
  ['full range', { ...large, fullRange: true }, noCursor],
  ['graded', large, { ...noCursor, ...clips({ effect: { ...effect, preset: 'vintage', contrast: 0.3 } }) }],
  ['clip blur', large, { ...noCursor, ...clips({ effect: { ...effect, blur: 0.4 } }) }],
  ...['fade-black', 'fade-white', 'blur', 'zoom', 'slide'].map((kind) => [kind, large, { ...noCursor, ...transition(kind) }] as [string, Recording, object]),
  ['still layers', large, { ...noCursor, annotationRegions: [
    { id: 'a', startMs: 0, endMs: 2000, type: 'text', content: 'Look here', position: { x: 10, y: 10 }, size: { width: 40, height: 20 }, style: { fontSize: 60, color: '#ffffff', backgroundColor: '#cc2200', borderRadius: 12 }, zIndex: 1 },
    { id: 'b', startMs: 0, endMs: 2000, type: 'figure', content: '', position: { x: 55, y: 50 }, size: { width: 30, height: 30 }, style: {}, zIndex: 2, figureData: { arrowDirection: 'right', color: '#2563EB', strokeWidth: 6 } },
  ] }],
  ['blurred area', large, { ...noCursor, annotationRegions: [
    { id: 'a', startMs: 0, endMs: 2000, type: 'blur', content: '', position: { x: 10, y: 10 }, size: { width: 40, height: 50 }, style: { borderRadius: 30 }, zIndex: 1, blurIntensity: 30, blurColor: 'transparent' },
  ] }],
  ['large source', { width: 1280, height: 720 }, noCursor],
]

test.each(scenes)('%s', async (_name, recording, state) => {
  const project = sceneProjectOf(normalizeEditorState(state), { cursorTelemetry: path as never })
  // Sixteen times from 0 to 1000 ms, both ends included, about 67 ms apart.
  const times = Array.from({ length: 16 }, (_, index) => (index * 1000) / 15)
  const [a, b] = [await ours(project, recording, times), await theirs(project, recording, times)]
  const worst = a.map((picture, index) => worstSquare(picture, b[index]!))
  expect(Math.max(...worst.map(({ difference }) => difference))).toBeLessThan(name === 'zoom' ? 8 : 4)
})
