/*
 * Plays an export through on a simulated clock and checks that the remaining time falls by one
 * each second.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ProgressReporter } from './export-progress'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('the time left ends when the file is finished, not when its last picture is drawn', () => {
  let left = NaN
  const progress = new ProgressReporter(({ estimatedTimeRemaining }) => (left = Math.round(estimatedTimeRemaining)), () => ({}))
  progress.writingSec = 4
  progress.restart()
  progress.reportSound(0.1)
  const told = []
  for (let second = 1; second <= 20; second += 1) {
    vi.advanceTimersByTime(1000)
    // Pictures take 10 s, sound 18 s, and the file 4 s after that.
    if (second <= 18) progress.reportSound(0.1 + 0.05 * second)
    if (second <= 10) progress.report(second * 30, 300)
    else progress.reportFinalizing(98)
    told.push(left)
  }
  // After 2 s the sound needs 16 s more and the file 4 s, which makes 20. After 20 s two of the
  // file's seconds have passed, so 2 remain.
  expect(told.slice(1)).toEqual(Array.from({ length: 19 }, (_, index) => 20 - index))
})
