/*
 * Checks how peaks become column heights and how one worker serves several askers. The height
 * tests use made-up peaks, so each expected number can be worked out by hand. The last test stubs
 * the global Worker and plays the worker's part by calling the handlers that the generator has set
 * on it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { WaveformRequest } from '../../../workers/waveform-protocol'
import { waveformHeights } from './draw-waveform'
import { WaveformPeaksGenerator } from './waveform-peaks-generator'

afterEach(() => void vi.unstubAllGlobals())

const plain = { gain: 1, normalize: false }
/**
 * Float32 cannot hold 0.64 or 0.04 exactly, so heights are compared at three decimals.
 */
const rounded = (heights: Float32Array) => Array.from(heights, (height) => Number(height.toFixed(3)))
/** Ten seconds with a peak for each tenth: loud in the sixth and seventh second. */
const tenSec = { durationMs: 10_000, peaks: Float32Array.from({ length: 101 }, (_, index) => (index >= 50 && index < 70 ? 0.64 : 0.04)) }

test('a stretch fills all columns, whatever surrounds it, and nothing stands outside the sound', () => {
  expect(rounded(waveformHeights(tenSec, { startMs: 5000, endMs: 6900 }, 5, plain))).toEqual([0.64, 0.64, 0.64, 0.64, 0.64])
  // Eight columns of 2 s: the first ends where the sound begins and the last starts at 12 s, so
  // both are 0. The loud part touches the columns from 4 s and 6 s.
  expect(rounded(waveformHeights(tenSec, { startMs: -2000, endMs: 14_000 }, 8, plain))).toEqual([0, 0.04, 0.04, 0.64, 0.64, 0.04, 0.04, 0])
  expect(rounded(waveformHeights(tenSec, { startMs: 3000, endMs: 3000 }, 2, plain))).toEqual([0, 0])
})

test('volume lowers it and normalising lifts what is quiet', () => {
  const at = (look: { gain: number; normalize: boolean }) => rounded(waveformHeights(tenSec, { startMs: 3000, endMs: 7000 }, 2, look))
  expect(at({ gain: 0.5, normalize: false })).toEqual([0.02, 0.32])
  // The expected heights are the square roots: 0.04 becomes 0.2 and 0.64 becomes 0.8.
  expect(at({ gain: 1, normalize: true })).toEqual([0.2, 0.8])
})

test('a short sound is seen from afar at every zoom, and closely the line runs smoothly from peak to peak', () => {
  const click = { durationMs: 3_600_000, peaks: new Float32Array(200_000) }
  click.peaks[123_457] = 1
  // About 500 to 670 peaks fall on one column, so the largest must win; picking single peaks would
  // miss the click.
  for (let columns = 300; columns < 400; columns += 1) expect(Math.max(...waveformHeights(click, { startMs: 0, endMs: 3_600_000 }, columns, plain))).toBe(1)
  const slope = { durationMs: 1000, peaks: Float32Array.of(0, 1) }
  expect(rounded(waveformHeights(slope, { startMs: 0, endMs: 1000 }, 4, plain))).toEqual([0, 0.25, 0.5, 0.75])
})

test('a sound is read once for all who ask, and one whose worker died is read by a new one', async () => {
  const workers: { requests: WaveformRequest[]; onmessage: (event: object) => void; onerror: (event: object) => void }[] = []
  vi.stubGlobal('Worker', class {
    requests: WaveformRequest[] = []
    constructor() {
      workers.push(this as never)
    }
    postMessage(request: WaveformRequest) {
      this.requests.push(request)
    }
    terminate() {}
  })
  const generator = new WaveformPeaksGenerator()
  const asked = [generator.generate('/a'), generator.generate('/a'), generator.generate('/b')]
  // Read without awaiting: the requests must be posted at once, and the second '/a' must join the
  // first.
  expect(workers.map(({ requests }) => requests.map(({ url }) => url))).toEqual([['/a', '/b']])
  workers[0]!.onerror({ message: 'out of memory', preventDefault() {} })
  expect((await Promise.allSettled(asked)).map((result) => result.status === 'rejected' && result.reason.message)).toEqual(Array(3).fill('out of memory'))

  const parts: number[] = []
  const again = generator.generate('/a', ({ durationMs }) => parts.push(durationMs))
  const { requestId } = workers[1]!.requests[0]!
  const peaks = Float32Array.of(1)
  workers[1]!.onmessage({ data: { requestId, peaks, durationMs: 500, isWhole: false } })
  workers[1]!.onmessage({ data: { requestId, peaks, durationMs: 900, isWhole: true } })
  // Evaluated in order, so the count is read after the repeated request was answered without a new
  // one. The callback got only the part of 500; the whole went to the promise.
  expect([(await again).durationMs, parts, (await generator.generate('/a')).durationMs, workers[1]!.requests.length]).toEqual([900, [500], 900, 1])
})
