/*
 * Checks which silent stretches pickSilentMoments reports and where their middles lie, using bare
 * timestamps. The table covers empty input, steps out of order and lengths exactly at the limits;
 * the second test covers the cut to eight.
 */
import { expect, test } from 'vitest'
import { pickSilentMoments } from './silent-moments'

const at = (...times: number[]) => times.map((t) => ({ t }))

test.each([
  ['nothing captured tells nothing', at(), 40_000, []],
  ['steps at the beginning alone', at(2000, 9000), 40_000, [{ tMs: 24_500, kind: 'trailing' }]],
  ['a late first step and a pause', at(30_000, 8001), 31_000, [{ tMs: 4001, kind: 'lead-in' }, { tMs: 19_001, kind: 'idle' }]],
  ['just short of silence', at(6000, 16_000), 22_000, []],
])('%s', (_, events, lengthMs, moments) => {
  expect(pickSilentMoments(events, lengthMs)).toEqual(moments)
})

test('of many pauses the longest are seen, those at the ends in any case, in the order of time', () => {
  const times = [7000]
  // Twelve pauses of 10,100 to 11,200 ms are all silent; with the two ends of 7000 ms they make
  // fourteen stretches for eight places.
  for (let gap = 1; gap <= 12; gap++) times.push(times.at(-1)! + 10_000 + gap * 100)
  const moments = pickSilentMoments(at(...times), times.at(-1)! + 7000)
  expect(moments.map(({ kind }) => kind)).toEqual(['lead-in', ...Array(6).fill('idle'), 'trailing'])
  // The last six pauses are the longest.
  expect(moments[1]!.tMs).toBe(Math.round((times[6]! + times[7]!) / 2))
  expect(moments).toEqual(moments.toSorted((a, b) => a.tMs - b.tMs))
})
