// The same scenes painted by both painters, the processor's and the scene library's, and how far the pictures differ.

import { expect } from 'vitest'
import { ModernFrameRenderer } from '../pages/export/modern-frame-renderer'
import { extensionHost } from '../pages/extensions/extension-host'
import { loadCursorAssets } from '../pages/render/assets/cursor-assets'
import { loadDeviceFrame } from '../pages/render/assets/device-frame'
import { rgbToYuvMatrix } from '../pages/render/paint/video-color'
import { completeColorSpace } from '../pages/render/processor/colors'
import { PlanesPainter } from '../pages/render/processor/planes-painter'
import { ScenePictures } from '../pages/render/processor/scene-pictures'
import type { Size } from '../pages/render/scene/layout'
import type { sceneProjectOf } from '../pages/render/scene/project'
import { composeScene, createSceneState, layoutScene } from '../pages/render/scene/scene'

/**
 * Both sides are multiples of 16, so whole squares cover the canvas: 30 by 17.
 */
export const canvas = { width: 480, height: 272 }
/**
 * The side of a compared square in canvas pixels; in the colour planes it is half as many samples.
 */
const square = 16

/**
 * Width and height are those of the stored picture, before any turn. Both must be even, as one
 * colour sample covers two by two pixels.
 */
export interface Recording extends Size {
  matrix?: VideoMatrixCoefficients
  fullRange?: boolean
  /** Quarters by which players turn it. */
  turned?: number
  format?: 'NV12' | 'RGBA'
}

/** Strolls, clicks, strolls on, and crosses half the screen in a tenth of a second. */
export const pointerPath = Array.from({ length: 60 }, (_, index) => {
  // Zero up to index 24, then 1, 2 and 3, and 3 from there on. The three steps take 3 × 34 = 102
  // ms and add 0.3 to `cx`, which the later points keep.
  const hurriedSteps = Math.min(3, Math.max(0, index - 24))
  return { timeMs: index * 34, cx: 0.2 + index / 100 + hurriedSteps / 10, cy: 0.3 + index / 150 + hurriedSteps / 12, interactionType: index === 20 ? 'click' : 'move', cursorType: 'arrow' }
})

/** Brightness and colours as a video has them, each sample of a colour the mean of four pixels. */
function planesOf(pixels: Uint8ClampedArray, { width, height, matrix = 'bt709', fullRange = false }: Recording): Uint8Array<ArrayBuffer> {
  // Each row of the matrix has five numbers: the shares of red, green and blue, one that is not
  // used here, and a constant that is scaled by 255.
  const toPlanes = rgbToYuvMatrix({ matrix, fullRange }, height)
  const luma = width * height
  // Full-size brightness, then two colour planes of a quarter each. The clamped array rounds and
  // limits the values; a plain one would cut them and wrap around.
  const planes = new Uint8ClampedArray(luma * 1.5)
  const value = (row: number, [red, green, blue]: number[]) =>
    toPlanes[row * 5]! * red! + toPlanes[row * 5 + 1]! * green! + toPlanes[row * 5 + 2]! * blue! + toPlanes[row * 5 + 4]! * 255
  for (let y = 0; y < height; y += 2) {
    for (let x = 0; x < width; x += 2) {
      const mean = [0, 0, 0]
      // The four pixels of one block: each gets a brightness of its own, and together they give
      // one mean colour.
      for (const at of [y * width + x, y * width + x + 1, (y + 1) * width + x, (y + 1) * width + x + 1]) {
        const color = [pixels[at * 4]!, pixels[at * 4 + 1]!, pixels[at * 4 + 2]!]
        planes[at] = value(0, color)
        color.forEach((part, channel) => (mean[channel]! += part / 4))
      }
      // The place in the first colour plane; the second lies a quarter of `luma` further. For 480
      // by 272, brightness takes 130,560 bytes and the second colour plane starts at 163,200.
      const at = luma + (y / 2) * (width / 2) + x / 2
      planes[at] = value(1, mean)
      planes[at + luma / 4] = value(2, mean)
    }
  }
  return new Uint8Array(planes.buffer)
}

/** A window with lines of text and strong colours, as a decoder hands it out. Something in it may have moved so far. */
export function recordedFrame(recording: Recording, timeMs = 0, movedPx = 0): VideoFrame {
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
  // At 0 there is no mark at all, so frames of the same recording differ only in their time.
  if (movedPx > 0) context.fillRect(movedPx, 0, 8, 8)
  const pixels = context.getImageData(0, 0, width, height).data
  const planes = planesOf(pixels, recording)
  // Timestamps are in microseconds. The coded size stays unturned; the rotation only tells how to
  // show it.
  const size = { codedWidth: width, codedHeight: height, timestamp: timeMs * 1000, rotation: 90 * (recording.turned ?? 0) }
  if (recording.format === 'RGBA') return new VideoFrame(pixels, { format: 'RGBA', ...size })
  const colorSpace = { primaries: 'bt709', transfer: 'bt709', matrix, fullRange } as const
  if (recording.format !== 'NV12') return new VideoFrame(planes, { format: 'I420', ...size, colorSpace })
  const luma = width * height
  // NV12 keeps brightness as it is but stores the two colours in turns, sample by sample. Writing
  // into a copy keeps the source planes intact while they are read.
  const paired = planes.slice()
  for (let at = 0; at < luma / 4; at += 1) {
    paired[luma + 2 * at] = planes[luma + at]!
    paired[luma + 2 * at + 1] = planes[luma * 1.25 + at]!
  }
  return new VideoFrame(paired, { format: 'NV12', ...size, colorSpace })
}

/**
 * One or three quarter turns swap the sides; two leave them.
 */
const seenSize = ({ width, height, turned = 0 }: Recording): Size => (turned % 2 ? { width: height, height: width } : { width, height })

/** What the webcam, the avatar and a moving wallpaper show. */
const film: Recording = { width: 320, height: 180, matrix: 'smpte170m' }

const isCutOut = (path: string | null | undefined) => path?.endsWith('.webm') === true

/** What webcam and avatar show: where there is nothing behind the person, only the middle. */
async function personFrame(path: string | null | undefined, movedPx = 0): Promise<VideoFrame> {
  const frame = recordedFrame(film, 0, movedPx)
  if (!isCutOut(path)) return frame
  const { width, height } = film
  // I420A is I420, 1.5 bytes a pixel, followed by one byte of opacity for each pixel. `copyTo`
  // fills the first part, the loop below the rest.
  const planes = new Uint8Array(width * height * 2.5)
  await frame.copyTo(planes)
  frame.close()
  // Opacity falls with the distance from the middle column: full up to 52 pixels, half at 56, none
  // from 60 on. This gives the person a soft edge 8 pixels wide.
  for (let at = 0; at < width * height; at += 1) planes[width * height * 1.5 + at] = 255 * Math.min(1, Math.max(0, (60 - Math.abs((at % width) - width / 2)) / 8))
  return new VideoFrame(planes, { format: 'I420A', codedWidth: width, codedHeight: height, timestamp: 0, colorSpace: { primaries: 'bt709', transfer: 'bt709', matrix: film.matrix, fullRange: false } })
}

export async function paintByProcessor(project: ReturnType<typeof sceneProjectOf>, recording: Recording, timesMs: number[], moves: { screen?: boolean; films?: boolean } = {}) {
  // One state serves all times, so what a frame shows may depend on those before it; the times are
  // painted in the order given.
  const state = createSceneState()
  // The layout needs the size as seen, after the turn, not the coded one.
  const sizes = { canvas, video: seenSize(recording), frameInsets: extensionHost.frames.find(({ id }) => id === project.frame)?.screenInsets, films: { webcam: film, avatar: film } }
  const layout = layoutScene(project, sizes)!
  await loadCursorAssets()
  const pictures = new ScenePictures(project.frame ? (await loadDeviceFrame(project.frame))!.picture : null)
  // The avatar stands still, so one frame serves all times and is closed only after the loop.
  const avatar = await personFrame(project.avatar?.sourcePath)
  let painter: PlanesPainter | null = null
  let repeated = 0
  const painted: Uint8Array<ArrayBuffer>[] = []
  for (const timeMs of timesMs) {
    // The mark moves one pixel every 200 ms: none up to 199 ms, at 1 from 200 and at 2 from 400.
    // Times within one such step get the same picture.
    const picture = recordedFrame(recording, timeMs, moves.screen ? Math.floor(timeMs / 200) : 0)
    const shown = await personFrame(project.webcam?.sourcePath, moves.films ? timeMs / 20 : 0)
    // A moving wallpaper borrows the webcam's frame, so it must not be closed a second time.
    const wallpaper = project.wallpaper.endsWith('.mp4') ? shown : undefined
    // Created with the first picture, because the painter needs its colour space, and then kept
    // for all others.
    painter ??= await PlanesPainter.create(canvas, completeColorSpace(picture))
    const prepared = await pictures.prepare(composeScene(project, sizes, layout, state, { timeMs, playedMs: timeMs, takenMs: timeMs }))
    // `paint` must answer with an empty list for each frame, or the test that called this fails
    // here.
    expect(await painter.paint(prepared, { recording: picture, films: { webcam: shown, avatar, wallpaper } })).toEqual([])
    // Closed only after painting has been awaited, as the painter still reads from it until then.
    // Open frames hold on to memory that is not freed soon by itself.
    picture.close()
    shown.close()
    if (painter.isRepeated) repeated += 1
    const result = painter.capture(0, 0)
    const planes = new Uint8Array(canvas.width * canvas.height * 1.5)
    await result.copyTo(planes)
    result.close()
    painted.push(planes)
  }
  avatar.close()
  return { painted, repeated }
}

/**
 * Paints one picture for each time, as `paintByProcessor` does, and answers planes of the same
 * layout, so that `worstSquare` can compare them. Its films never move.
 */
export async function paintByLibrary(project: ReturnType<typeof sceneProjectOf>, recording: Recording, timesMs: number[]) {
  const renderer = new ModernFrameRenderer({
    ...canvas, project, isPicture: true,
    openFilm: async (_id, path) => ({ size: film, isSeeThrough: isCutOut(path), pictureAt: () => personFrame(path), destroy() {} }),
  })
  // The pixels are read back for every frame, which this option makes cheaper.
  const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d', { willReadFrequently: true })!
  const painted: Uint8Array<ArrayBuffer>[] = []
  try {
    await renderer.initialize(seenSize(recording))
    for (const timeMs of timesMs) {
      const picture = recordedFrame(recording, timeMs)
      await renderer.renderFrame(picture, { sourceMs: timeMs, outputMs: timeMs })
      picture.close()
      const result = renderer.capture(0, 0)
      context.drawImage(result, 0, 0)
      result.close()
      // The library's picture comes back as RGB, so it is converted with the recording's matrix
      // and range, but at the canvas's size.
      painted.push(planesOf(context.getImageData(0, 0, canvas.width, canvas.height).data, { ...recording, ...canvas }))
    }
    return painted
  } finally {
    // Also runs when a frame fails, so the renderer does not outlive the call.
    renderer.destroy()
  }
}

/**
 * The largest difference that any square of a plane has on average, and where on the canvas. Means of four by four pixels
 * are compared, as the scene library makes its zoom blur of noise.
 */
export function worstSquare(one: Uint8Array, other: Uint8Array) {
  const luma = canvas.width * canvas.height
  let worst = { difference: 0, x: 0, y: 0, plane: 0 }
  // Brightness first, then the two colour planes at half the width and height. `unit` scales
  // squares and grains so that they cover the same part of the canvas in each plane.
  for (const [plane, offset] of [0, luma, luma * 1.25].entries()) {
    const unit = plane === 0 ? 1 : 2
    const width = canvas.width / unit
    const grain = 4 / unit
    // Differences are summed with their signs and made positive only at the end, so noise cancels
    // out: +3 on one pixel and -3 on its neighbour give 0, while a shift of the whole grain
    // remains.
    const grainAt = (x: number, y: number) => {
      let sum = 0
      for (let row = y; row < y + grain; row += 1) {
        for (let at = offset + row * width + x, end = at + grain; at < end; at += 1) sum += one[at]! - other[at]!
      }
      return Math.abs(sum) / grain ** 2
    }
    const side = square / unit
    for (let top = 0; top < canvas.height / unit; top += side) {
      for (let left = 0; left < width; left += side) {
        let sum = 0
        for (let y = top; y < top + side; y += grain) for (let x = left; x < left + side; x += grain) sum += grainAt(x, y)
        // A square has four by four grains in every plane, so this is the mean of 16.
        const difference = sum / (side / grain) ** 2
        // The first of equal squares is kept, and equal pictures leave the difference at 0. The
        // place is scaled back to canvas pixels: 8 in a colour plane becomes 16.
        if (difference > worst.difference) worst = { difference, x: left * unit, y: top * unit, plane }
      }
    }
  }
  return worst
}

