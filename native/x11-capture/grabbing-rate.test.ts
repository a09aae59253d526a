/*
 * Runs GrabbingRate against a simulated grabber and clock, so minutes of film take no real
 * waiting. Each change of rate begins a new run, as a real grabber would.
 */
import { expect, test } from 'vitest'
import { GrabbingRate } from './grabbing-rate'

/** Films for some seconds with a grabber that delivers at most `most` pictures a second; gives each rate and when it began. */
function film(periods: { seconds: number; most: number }[]): [second: number, fps: number][] {
  const rate = new GrabbingRate(60)
  const changes: [number, number][] = []
  let now = 0
  rate.begin(now)
  for (const { seconds, most } of periods) {
    // The slower of machine and asked rate sets the step: 40 a second against 60 gives 25 ms,
    // against 30 it keeps up.
    for (const end = now + seconds * 1000; now < end; now += 1000 / Math.min(most, rate.fps)) {
      if (!rate.count(now)) continue
      changes.push([Math.round(now / 1000), rate.fps])
      rate.begin(now)
    }
  }
  return changes
}

test('a machine that is busy for a while gives half the pictures for that while', () => {
  expect(film([{ seconds: 60, most: 60 }])).toEqual([])
  // Everything is slow at the start.
  expect(film([{ seconds: 1, most: 10 }, { seconds: 30, most: 60 }])).toEqual([])
  const [[fell, low], [rose, full], ...others] = film([{ seconds: 20, most: 60 }, { seconds: 8, most: 40 }, { seconds: 60, most: 60 }])
  expect([low, full, others]).toEqual([30, 60, []])
  expect(fell).toBeLessThanOrEqual(26)
  expect(rose).toBeLessThanOrEqual(40)
})

test('one that never keeps up is tried less and less often', () => {
  const tried = film([{ seconds: 600, most: 40 }]).filter(([, fps]) => fps === 60).map(([second]) => second)
  expect(tried.length).toBeGreaterThan(4)
  expect(tried.length).toBeLessThan(15)
  // The wait before another try doubles from 6 seconds up to 60, so late tries lie much further
  // apart than the first two.
  expect(tried.at(-1)! - tried.at(-2)!).toBeGreaterThan(2 * (tried[1] - tried[0]))
})
