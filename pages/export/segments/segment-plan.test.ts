/*
 * Compares the borders that `planSegments` sets with expected ones for several film lengths and
 * worker counts.
 */
import { expect, test } from 'vitest'
import { planSegments } from './segment-plan'

const film = { drawnFrames: 1800, totalFrames: 1800, frameRate: 30, keyFrameInterval: 300 }

// In the first row, 6 key frame intervals and round(60 / 20 / 2) = 2 rounds give 4 segments; their
// borders at 1.5, 3 and 4.5 intervals round to 2, 3 and 5.
test.each([
  ['a minute for two workers, of which each gets half', {}, [0, 600, 900, 1500, 1800]],
  ['ten minutes', { drawnFrames: 18_000, totalFrames: 18_000 }, Array.from({ length: 31 }, (_, index) => index * 600)],
  ['one worker makes it in one piece', { workers: 1 }, [0, 1800]],
  ['shorter than two key frames', { drawnFrames: 200, totalFrames: 200 }, [0, 200]],
  ['sound that goes on at the end', { totalFrames: 2500 }, [0, 600, 900, 1500, 2500]],
])('%s', (_name, changes, borders) => {
  const { workers, ...changed } = { workers: 2, ...changes }
  const segments = planSegments({ ...film, ...changed }, { workers, segmentSec: 20 })
  expect([0, ...segments.map(({ to }) => to)]).toEqual(borders)
  expect(segments.map(({ from }) => from)).toEqual(borders.slice(0, -1))
})
