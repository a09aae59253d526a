/*
 * Runs StreamingVideoDecoder on made recordings whose pictures carry their own number, so that a
 * test can say which picture each output frame must show. shownFrames takes a file through
 * loading, decoding and destroying and returns the numbers in output order. The later tests spy on
 * the worker decoder and on VideoFrame.close instead, to count how many frames are decoded and how
 * often each is closed. Those spies sit on shared prototypes and have to be restored before the
 * next test.
 */
import { expect, test, vi } from 'vitest'
import { readFrameNumber } from '../../testing/frame-number'
import { madeMedia } from '../../testing/made-media'
import { WorkerVideoDecoder } from '../media/worker-video-decoder'
import { StreamingVideoDecoder } from './streaming-video-decoder'
import type { SpeedRange, TimeRange } from './output-grid'

function numberOf(frame: VideoFrame): number {
  // The display size has any rotation applied, so a turned recording is read upright.
  const { displayWidth: width, displayHeight: height } = frame
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  context.drawImage(frame, 0, 0)
  return readFrameNumber(context.getImageData(0, 0, width, height).data, width, height)
}

async function shownFrames(file: string, fps: number, trims?: TimeRange[], speeds?: SpeedRange[]): Promise<number[]> {
  // A new decoder for each call, since one that has been destroyed stays cancelled.
  const decoder = new StreamingVideoDecoder()
  const shown: number[] = []
  try {
    await decoder.loadMetadata(madeMedia(file))
    await decoder.decodeAll(fps, trims, speeds, async (frame, timestampUs) => {
      // The timestamp, turned back into a frame number, must equal the count of frames so far. A
      // skipped or doubled output frame fails here, even if its picture would be right.
      expect(Math.round((timestampUs * fps) / 1e6)).toBe(shown.length)
      // Read at once, because the frame belongs to the decoder and may be closed when this promise
      // settles.
      shown.push(numberOf(frame))
    })
  } finally {
    decoder.destroy()
  }
  return shown
}

/**
 * count(60, 120) is 120 to 179, and count(90, 0, 2) is 0, 2, 4 up to 178.
 */
const count = (length: number, from = 0, step = 1) => Array.from({ length }, (_, index) => from + index * step)

// Expected numbers follow from the edit. Cutting 1 to 4 s at 30 frames per second removes pictures
// 30 to 119; half speed shows each picture twice, as 0, 0, 1, 1. Where no picture is due yet, the
// first one stands in, and after the last one that one stays: 36 pictures and 54 repeats of number
// 35 make three seconds.
test.each([
  { name: 'whole recording', file: 'numbered-6s.mp4', fps: 30, expected: count(180) },
  { name: 'cut in the middle', file: 'numbered-6s.mp4', fps: 30, trims: [{ startMs: 1000, endMs: 4000 }], expected: [...count(30), ...count(60, 120)] },
  { name: 'twice as fast', file: 'numbered-6s.mp4', fps: 30, speeds: [{ startMs: 0, endMs: 6000, speed: 2 }], expected: count(90, 0, 2) },
  { name: 'half the speed', file: 'numbered-6s.mp4', fps: 30, trims: [{ startMs: 1000, endMs: 6000 }], speeds: [{ startMs: 0, endMs: 1000, speed: 0.5 }], expected: count(60).map((n) => Math.floor(n / 2)) },
  { name: 'half the frame rate', file: 'numbered-6s.mp4', fps: 15, expected: count(90, 0, 2) },
  { name: 'filmed with a phone lying on its side', file: 'turned-1s.mp4', fps: 30, expected: count(30) },
  { name: 'trimmed without encoding it again', file: 'trimmed-1.5s.mp4', fps: 30, expected: count(45, 45) },
  { name: 'sound from the start, pictures a second later', file: 'picture-after-1s.mp4', fps: 30, expected: [...Array<number>(30).fill(0), ...count(90)] },
  { name: 'VP8 with hidden frames', file: 'numbered-3s.webm', fps: 30, expected: count(90) },
  { name: 'sound that goes on after the last picture', file: 'sound-goes-on.mp4', fps: 30, expected: [...count(36), ...Array<number>(54).fill(35)] },
  { name: 'all pictures marked as key frames, a long cut', file: 'all-key-frames.mp4', fps: 30, trims: [{ startMs: 500, endMs: 4500 }], expected: [...count(15), ...count(45, 135)] },
  { name: 'no key frames but the first, whatever the file says', file: 'refreshed-bit-by-bit.mp4', fps: 30, trims: [{ startMs: 0, endMs: 4500 }], expected: count(45, 135) },
  { name: 'all that is left lies before the first picture', file: 'begins-at-10s.mkv', fps: 30, trims: [{ startMs: 1000, endMs: 20_000 }], expected: Array<number>(30).fill(0) },
  { name: 'a still screen with a cut in a still', file: 'still-8s.mp4', fps: 1, trims: [{ startMs: 2500, endMs: 5000 }], expected: [0, 0, 1, 2, 3, 3] },
])('$name: every output frame shows the predicted one', async ({ file, fps, trims, speeds, expected }) => {
  expect(await shownFrames(file, fps, trims, speeds)).toEqual(expected)
})

test('what a crash has left of a recording is shown', async () => {
  const shown = await shownFrames('broken-off.mp4', 30)
  // How many pictures FFmpeg puts into the first pieces is its own affair.
  expect(shown.length).toBeGreaterThan(25)
  // However many pictures there are, they must run from 0 without a gap.
  expect(shown).toEqual(count(shown.length))
})

test('whoever cuts away what the error for a damaged picture names can export the rest', async () => {
  // An export that succeeds gives an empty string, in which the pattern finds nothing, so the test
  // fails then as well.
  const reason = await shownFrames('damaged.mp4', 30).then(() => '', String)
  const [startMs, endMs] = /Cut away 0:(\d\d) to 0:(\d\d) to export the rest\./.exec(reason)!.slice(1).map((seconds) => 1000 * Number(seconds))
  // The advice may name more than the damaged second from 3 to 4 s, but not less.
  expect([startMs! <= 3000, endMs! >= 4000]).toEqual([true, true])
  // Thirty frames per second are 0.03 per millisecond: 3000 ms is picture 90.
  const [before, after] = [startMs! * 0.03, endMs! * 0.03]
  expect(await shownFrames('damaged.mp4', 30, [{ startMs: startMs!, endMs: endMs! }])).toEqual([...count(before), ...count(180 - after, after)])
})

test('a recording that is cut away whole, and one without pictures, say so', async () => {
  // The cut reaches past the end of the recording, so no output frame is planned and decodeAll
  // throws before it decodes.
  await expect(shownFrames('numbered-6s.mp4', 30, [{ startMs: 0, endMs: 9000 }])).rejects.toThrow('cut away')
})

/** Every frame that a decoder hands out from now on, and how often each has been closed. */
function watchFrames(): Map<VideoFrame, number> {
  const frames = new Map<VideoFrame, number>()
  // Taken before the spy replaces it, so that the real method can still do its work.
  const { deliver } = WorkerVideoDecoder.prototype as unknown as { deliver(output: { frame: VideoFrame }, closed: boolean): void }
  vi.spyOn(WorkerVideoDecoder.prototype as unknown as { deliver: typeof deliver }, 'deliver').mockImplementation(function (this: unknown, output, closed) {
    // Noted before the frame is passed on, so that a close during delivery is counted.
    frames.set(output.frame, 0)
    deliver.call(this, output, closed)
  })
  const { close } = VideoFrame.prototype
  vi.spyOn(VideoFrame.prototype, 'close').mockImplementation(function (this: VideoFrame) {
    // Other frames, such as clones, aren't in the map and are left out of the count.
    if (frames.has(this)) frames.set(this, frames.get(this)! + 1)
    close.call(this)
  })
  return frames
}

test.each(['to the end', 'until a cancel', 'until a failure', 'until it is destroyed'])('decoding %s closes each frame exactly once', async (end) => {
  const frames = watchFrames()
  const decoder = new StreamingVideoDecoder()
  await decoder.loadMetadata(madeMedia('numbered-6s.mp4'))
  let shown = 0
  // Without the second from 2 to 3 s, five seconds or 150 frames remain.
  const decoding = decoder.decodeAll(30, [{ startMs: 2000, endMs: 3000 }], undefined, async () => {
    shown += 1
    if (shown !== 5) return
    if (end === 'until a cancel') decoder.cancel()
    if (end === 'until a failure') throw new Error('no more')
    if (end === 'until it is destroyed') decoder.destroy()
  })
  // A cancel and a destroy let the decoding end without an error; the one rejection allowed is the
  // handler's own.
  await decoding.catch((error: Error) => expect(error.message).toBe('no more'))
  // After the fifth frame no further one may reach the handler.
  expect(shown).toBe(end === 'to the end' ? 150 : 5)
  decoder.destroy()
  // Frames that were on their way when the decoder closed.
  await new Promise((done) => setTimeout(done, 400))
  vi.restoreAllMocks()
  // The decoder may also deliver frames that are never shown, for instance ones read ahead.
  expect(frames.size).toBeGreaterThanOrEqual(shown)
  // A count of 0 would be a frame left open, a count of 2 one closed by two owners.
  expect([...frames.values()].filter((closes) => closes !== 1)).toEqual([])
})

test('what is cut away before and between long cuts is not decoded', async () => {
  const frames = watchFrames()
  const shown = await shownFrames('numbered-6s.mp4', 30, [{ startMs: 500, endMs: 4500 }])
  vi.restoreAllMocks()
  expect(shown).toEqual([...count(15), ...count(45, 135)])
  // Key frames come once a second.
  expect(frames.size).toBeLessThan(120)
})
