import { expect, it } from 'vitest'
import { wallpaperStep, wallpaperTime, webcamElementTime, webcamStep } from './companion-media'
import { clampPlaybackRate } from './playback-controller'

const playing = { current: 10, target: 10, moved: 0.03, speed: 1, playing: true }

it.each([
  ['in step', {}, { rate: 1, seekTo: null }],
  ['a little behind', { target: 10.06 }, { rate: 1.04, seekTo: null }],
  ['further behind', { target: 10.3 }, { rate: 1.12, seekTo: null }],
  ['too far behind', { target: 10.5 }, { rate: 1.12, seekTo: 10.5 }],
  ['after a jump of the recording', { moved: -4 }, { rate: 1, seekTo: 10 }],
  ['at the start', { moved: null }, { rate: 1, seekTo: 10 }],
  ['a hair off while paused', { target: 10.02, playing: false }, { rate: 1, seekTo: 10.02 }],
])('a moving wallpaper %s', (_, over, expected) => {
  const step = wallpaperStep({ ...playing, ...over })
  expect(step.rate).toBeCloseTo(expected.rate, 1)
  expect(step.seekTo).toBe(expected.seekTo)
})

it('a wallpaper starts over under a longer recording', () => {
  expect([wallpaperTime(25, 10), wallpaperTime(25, NaN), wallpaperTime(-1, 10)]).toEqual([5, 25, 0])
})

it('the webcam keeps to the recording at every speed', () => {
  expect(webcamStep({ ...playing, speed: 2, target: 10.3 })).toEqual({ rate: 2, seekTo: null })
  expect(webcamStep({ ...playing, speed: 20, target: 10.4 })).toEqual({ rate: 16, seekTo: 10.4 })
  expect([webcamElementTime(0, 8), webcamElementTime(0.5, 8)]).toEqual([1 / 60, 0.5])
})

it('speeds that cannot be played count as normal', () => {
  expect([0, -2, NaN, Infinity, 0.25, 30].map(clampPlaybackRate)).toEqual([1, 1, 1, 1, 0.25, 16])
})
