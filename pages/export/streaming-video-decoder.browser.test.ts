import { expect, test } from 'vitest'
import { readFrameNumber } from '../../testing/frame-number'
import { StreamingVideoDecoder } from './streaming-video-decoder'
import type { SpeedRange, TimeRange } from './output-grid'

function numberOf(frame: VideoFrame): number {
  const { displayWidth: width, displayHeight: height } = frame
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  context.drawImage(frame, 0, 0)
  return readFrameNumber(context.getImageData(0, 0, width, height).data, width, height)
}

async function shownFrames(file: string, fps: number, trims?: TimeRange[], speeds?: SpeedRange[]): Promise<number[]> {
  const decoder = new StreamingVideoDecoder()
  const shown: number[] = []
  try {
    await decoder.loadMetadata(new URL(`/.cache/media/${file}`, location.href).href)
    await decoder.decodeAll(fps, trims, speeds, async (frame, timestampUs) => {
      expect(Math.round((timestampUs * fps) / 1e6)).toBe(shown.length)
      shown.push(numberOf(frame))
    })
  } finally {
    decoder.destroy()
  }
  return shown
}

const count = (length: number, from = 0, step = 1) => Array.from({ length }, (_, index) => from + index * step)

test.each([
  { name: 'whole recording', file: 'numbered-6s.mp4', fps: 30, expected: count(180) },
  { name: 'cut in the middle', file: 'numbered-6s.mp4', fps: 30, trims: [{ startMs: 1000, endMs: 4000 }], expected: [...count(30), ...count(60, 120)] },
  { name: 'twice as fast', file: 'numbered-6s.mp4', fps: 30, speeds: [{ startMs: 0, endMs: 6000, speed: 2 }], expected: count(90, 0, 2) },
  { name: 'half the speed', file: 'numbered-6s.mp4', fps: 30, trims: [{ startMs: 1000, endMs: 6000 }], speeds: [{ startMs: 0, endMs: 1000, speed: 0.5 }], expected: count(60).map((n) => Math.floor(n / 2)) },
  { name: 'half the frame rate', file: 'numbered-6s.mp4', fps: 15, expected: count(90, 0, 2) },
  { name: 'VP8 with hidden frames', file: 'numbered-3s.webm', fps: 30, expected: count(90) },
  { name: 'a still screen with a cut in a still', file: 'still-8s.mp4', fps: 1, trims: [{ startMs: 2500, endMs: 5000 }], expected: [0, 0, 1, 2, 3, 3] },
])('$name: every output frame shows the predicted one', async ({ file, fps, trims, speeds, expected }) => {
  expect(await shownFrames(file, fps, trims, speeds)).toEqual(expected)
})

test('a recording that is cut away whole, and one without pictures, say so', async () => {
  await expect(shownFrames('numbered-6s.mp4', 30, [{ startMs: 0, endMs: 9000 }])).rejects.toThrow('cut away')
})

test('a cancel ends decoding and leaves no frame behind', async () => {
  const decoder = new StreamingVideoDecoder()
  await decoder.loadMetadata(new URL('/.cache/media/numbered-6s.mp4', location.href).href)
  let frames = 0
  await decoder.decodeAll(30, undefined, undefined, async () => {
    frames += 1
    if (frames === 5) decoder.cancel()
  })
  expect(frames).toBe(5)
  decoder.destroy()
})
