/*
 * Renders moving stripes through the export's frame renderer and measures how much of them still
 * shows inside and beside a blurred area. The contrasts function does the work for all tests: it
 * draws one film frame by frame, reads the pixels back and returns two contrasts per frame. High
 * contrast means the stripes can be seen, low contrast that they are hidden. The tests vary only
 * the project state, the isPicture flag or the painting underneath.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { bareLook } from '../../testing/made-media'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { sceneProjectOf } from '../render/scene/project'
import { ModernFrameRenderer } from './modern-frame-renderer'
import { PaintedPicture } from './painted-picture'

const canvas = { width: 480, height: 270 }
const fps = 30
/** On this canvas a blur of strength 32 deviates by 8 px. */
const strength = 32
/**
 * Width of one stripe in pixels. A light and a dark one make 8 px, no more than the blur's
 * deviation, so a working blur flattens them to nearly one grey.
 */
const stripe = 4

/** Upright stripes that move on by a pixel a frame. */
function striped(frame: number): VideoFrame {
  const luma = canvas.width * canvas.height
  // I420 holds a full plane of brightness and two quarter-size colour planes, hence 1.5 bytes a
  // pixel. Colour bytes of 128 are neutral, so the stripes are grey.
  const bytes = new Uint8Array(luma * 1.5).fill(128, luma)
  // 235 and 16 are white and black in limited range, matching fullRange below. In frame 0 the
  // columns 0 to 3 are light and 4 to 7 dark; in frame 1 column 3 has turned dark.
  for (let at = 0; at < luma; at += 1) bytes[at] = (((at % canvas.width) + frame) / stripe) % 2 < 1 ? 235 : 16
  const colorSpace = { primaries: 'bt709', transfer: 'bt709', matrix: 'bt709', fullRange: false } as const
  return new VideoFrame(bytes, { format: 'I420', codedWidth: canvas.width, codedHeight: canvas.height, timestamp: (frame * 1e6) / fps, colorSpace })
}

/**
 * Position and size are percentages of the frame: 40% of 480 puts the right edge at 192, 60% of
 * 270 the top at 162.
 */
const blur = { id: 'blur', type: 'blur', startMs: 200, endMs: 1200, zIndex: 2, position: { x: 0, y: 60 }, size: { width: 40, height: 40 }, blurIntensity: strength }
/** The blurred box, which ends at the frame's corner. */
const box = { right: 192, top: 162 }

/** How much neighbouring stripes differ at most, in each frame. */
async function contrasts(state: object, isPicture = false): Promise<{ timeMs: number; hidden: number; beside: number }[]> {
  const project = sceneProjectOf(normalizeEditorState({ ...bareLook, ...state }), { cursorTelemetry: [] })
  const renderer = new ModernFrameRenderer({ ...canvas, project, isPicture })
  const page = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d', { willReadFrequently: true })!
  const frames = []
  try {
    await renderer.initialize(canvas)
    // Runs from frame 0 to 39, thus to 1300 ms, so that there are frames before and after the
    // blur's span.
    for (let frame = 0; frame <= 1.3 * fps; frame += 1) {
      const sourceMs = (frame * 1000) / fps
      const picture = striped(frame)
      await renderer.renderFrame(picture, { sourceMs, outputMs: sourceMs })
      // A VideoFrame holds its memory until it is closed, so each is let go once it has been
      // drawn.
      picture.close()
      const drawn = renderer.capture(0, 0)
      page.drawImage(drawn, 0, 0)
      drawn.close()
      const { data } = page.getImageData(0, 0, canvas.width, canvas.height)
      // Compares each pixel with the one a stripe's width to its right, which has the other shade
      // wherever the stripes are untouched.
      const contrast = (left: number, right: number, top: number, bottom: number) => {
        let most = 0
        for (let y = top; y < bottom; y += 1) {
          for (let x = left; x + stripe < right; x += 1) {
            // Four bytes make a pixel; the 1 picks green, which stands for brightness in a grey
            // picture.
            const at = 4 * (y * canvas.width + x) + 1
            most = Math.max(most, Math.abs(data[at]! - data[at + 4 * stripe]!))
          }
        }
        return most
      }
      // Its free corner is round.
      frames.push({ timeMs: sourceMs, hidden: contrast(0, box.right, box.top + 2, canvas.height), beside: contrast(box.right + 8, canvas.width, 0, 100) })
    }
    return frames
  } finally {
    // Runs after a failed frame as well, and the error still reaches the caller, which the last
    // test counts on.
    renderer.destroy()
  }
}

/**
 * The cut at 700 ms lies inside the blur's span, so the transitions happen while the area has to
 * be hidden.
 */
const clips = [{ id: 'clip-1', startMs: 0, endMs: 700, speed: 1 }, { id: 'clip-2', startMs: 700, endMs: 3000, speed: 1 }]
const transition = (kind: string) => ({ clipRegions: clips, clipTransitions: [{ id: 't', atClipId: 'clip-2', kind, durationMs: 400 }] })

// The last test replaces a method on a shared prototype, which would otherwise stay replaced.
afterEach(() => void vi.restoreAllMocks())

test.each([
  ['while the picture rests', {}],
  ['while the camera moves into the strongest zoom and out again', { zoomRegions: [{ id: 'zoom-1', startMs: 300, endMs: 1000, depth: 6, focus: { cx: 0.2, cy: 0.9 }, mode: 'manual' }] }],
  ['in a transition that zooms', transition('zoom')],
  ['in a transition that slides', transition('slide')],
  ['in a fade', transition('fade-white')],
  ['between other annotations', {
    annotationRegions: [
      { ...blur, id: 'beneath', type: 'text', zIndex: 1, content: 'IIIIIIIIIIIIIIII', style: { fontSize: 64, color: '#ff0000' }, blurIntensity: 1 },
      blur,
    ],
  }],
])('a blurred area hides its stripes on every frame of its span, %s', async (_name, state) => {
  // The row is spread last, so one with its own annotationRegions replaces the single blur.
  for (const { timeMs, hidden, beside } of await contrasts({ annotationRegions: [blur], ...state })) {
    // Both ends count: frame 6 at 200 ms and frame 36 at 1200 ms are hidden, frame 5 at 167 ms is
    // not.
    const isInSpan = Math.round(timeMs) >= blur.startMs && Math.round(timeMs) <= blur.endMs
    if (isInSpan) expect(hidden, `at ${timeMs} ms`).toBeLessThan(25)
    else expect(hidden, `at ${timeMs} ms`).toBeGreaterThan(150)
    // Zooms and transitions alter the stripes beside the area too, so these are checked only where
    // the picture rests.
    if (!('clipRegions' in state) && !('zoomRegions' in state)) expect(beside, `beside it at ${timeMs} ms`).toBeGreaterThan(150)
  }
})

test('the picture of a project hides them, too', async () => {
  const film = await contrasts({ annotationRegions: [blur] })
  const pictures = await contrasts({ annotationRegions: [blur] }, true)
  // Both runs draw the same frames, so equal indexes mean equal times.
  pictures.forEach(({ hidden }, index) => expect(Math.abs(hidden - film[index]!.hidden)).toBeLessThan(12))
})

test('a blur that cannot be drawn fails the export instead of showing what it hides', async () => {
  // Stands in for all painting but fails only for calls with isOver. The error must then carry
  // both the renderer's own message and the cause.
  vi.spyOn(PaintedPicture.prototype, 'paint').mockImplementation(function (this: PaintedPicture, _scene, options) {
    if (options?.isOver) throw new Error('out of memory')
  })
  await expect(contrasts({ annotationRegions: [blur] })).rejects.toThrow(/A blurred area could not be drawn.+out of memory/)
})
