import { expect, test } from 'vitest'
import { CameraRest } from './camera-rest'

test('a key frame is due when the camera comes to rest, at most one a second', () => {
  const rest = new CameraRest()
  const moves = (sec: number) => (sec > 1 && sec < 2) || (sec > 2.5 && sec < 2.6)
  let x = 0
  const due = Array.from({ length: 50 }, (_, index) => index / 10).filter((sec) => {
    if (moves(sec)) x += 5
    return rest.begins({ scale: 1, x, y: 0 }, sec)
  })
  // The short move in between is made up for once its second is over.
  expect(due).toEqual([2])
  expect(rest.begins({ scale: 2, x, y: 0 }, 5)).toBe(false)
  expect(rest.begins({ scale: 2, x, y: 0 }, 5.1)).toBe(true)
})
