/*
 * Feeds made-up levels through PeakList in pieces and checks how many peaks come out, the
 * duration, where a loud one lands and how the rest scale to it.
 */
import { expect, test } from 'vitest'
import { PeakList } from './peak-list'

const peaksOf = (levels: Uint16Array, perSec = 3000) => {
  const list = new PeakList(perSec)
  // In pieces, as they come.
  for (let at = 0; at < levels.length; at += 100_003) list.add(levels.subarray(at, at + 100_003))
  return list.peaks()
}

// 7200 s are 21.6 million levels, more than the list holds, so that case also goes through its
// halving.
test.each([[0, 0], [0.01, 2048], [2, 2048], [60, 30_000], [600, 200_000], [7200, 200_000]])('a sound of %f s has %i peaks, the loud one at its place', (seconds, count) => {
  const levels = new Uint16Array(seconds * 3000)
  levels[Math.floor(levels.length * 0.7)] = 5000
  const { peaks, durationMs } = peaksOf(levels)
  expect([peaks.length, Math.abs(durationMs - seconds * 1000) < 3]).toEqual([count, true])
  if (count > 0) expect(Math.abs(peaks.indexOf(1) / count - 0.7)).toBeLessThan(0.03)
})

test.each<[string, levels: [count: number, level: number][], expected: number[]]>([
  ['a few loud ones are cut off', [[9960, 200], [40, 900]], [1, 1]],
  ['many loud ones make the rest quiet', [[9900, 200], [100, 900]], [200 / 900, 1]],
  ['silence stays silence', [[10_000, 0]], [0, 0]],
])('%s', (_name, runs, expected) => {
  // At 500 levels a second these 10,000 give one peak each. The reference is the sorted one at
  // 9950: 200 with 40 loud ones, 900 with 100.
  const levels = Uint16Array.from(runs.flatMap(([count, level]) => Array<number>(count).fill(level)))
  const { peaks } = peaksOf(levels, 500)
  expect([peaks[0], peaks.at(-1)]).toEqual(expected.map((value) => expect.closeTo(value, 5)))
})
