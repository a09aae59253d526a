/*
 * Checks the clock of a recording with pauses, and how one recording's stretches are found in
 * another's time.
 */
import { expect, it } from 'vitest'
import { RecordedTime } from './recorded-time'

it('counts a take without its pauses, an open one included', () => {
  const time = new RecordedTime(1000)
  expect(time.at(3000)).toBe(2000)
  time.pause(3000)
  time.pause(3500)
  // The second pause changes nothing: 9000 - 1000 - 6000 paused = 2000.
  expect(time.at(9000)).toBe(2000)
  time.resume(5000)
  time.resume(6000)
  expect(time.at(6000)).toBe(3000)
})

it('finds its stretches in what a device has recorded, which begins earlier, goes on longer and delivers late', () => {
  const take = new RecordedTime(1000)
  const device = new RecordedTime(400)
  const [late, on, off] = [100, 250, 300]
  // The device pauses from 3300 to 6750, so the take's 7000 lies at 7000 + 100 - 400 - 3450 =
  // 3250.
  for (const [from, until] of [[3000, 7000], [9000, 20_000]]) {
    take.pause(from)
    device.pause(from + off)
    device.resume(until - on)
    take.resume(until)
  }
  // A pause adds what the device records of it: 300 ms at its beginning, 250 ms at its end.
  expect(take.stretchesIn(device, late)).toEqual([
    { startMs: 700, endMs: 2700 }, { startMs: 3250, endMs: 5250 }, { startMs: 5800 },
  ])
})
