/*
 * Checks with worked times that ActiveClock leaves pauses out, keeps the first of two pause calls
 * and stops at zero.
 */
import { expect, it } from 'vitest'
import { ActiveClock } from './active-clock'

it('counts a take without its pauses, an open one included', () => {
  const clock = new ActiveClock(1000)
  expect(clock.activeMs(3000)).toBe(2000)
  clock.pause(3000)
  clock.pause(3500)
  expect(clock.activeMs(9000)).toBe(2000)
  clock.resume(5000)
  clock.resume(6000)
  // 6000 - 1000 - 2000 paused = 3000; the second resume adds nothing.
  expect(clock.activeMs(6000)).toBe(3000)
  expect(clock.activeMs(500)).toBe(0)
})
