/*
 * Checks isTakenOver for a film of the left one of two screens, each case listing the screens
 * found afterwards.
 */
import { expect, test } from 'vitest'
import { isTakenOver } from './filmed-place'

const screen = (id: string, x: number, width = 1920) => ({ id, physicalBounds: { x, y: 0, width, height: 1080 } })
const [large, laptop] = [screen('large', 0), screen('laptop', 1920)]

// Only screens known before count: in the fifth case one with a new id covers the place, yet
// nothing is taken over, as the filmed one may return.
test.each([
  [true, 'it is unplugged, and the other one comes to its place', [screen('laptop', 0)]],
  [true, 'a new one moves it', [screen('projector', 0), screen('large', 1920), screen('laptop', 3840)]],
  [false, 'the other one is unplugged', [large]],
  [false, 'it is off for a moment, and the other one stays', [laptop]],
  [false, 'all are off for a moment', [screen('screen', 0, 3840)]],
  [false, 'a new one shows the same', [large, laptop, screen('projector', 0)]],
  [false, 'the other one shows the same', [large, screen('laptop', 0)]],
])("the filmed screen's place is taken over (%s) when %s", (expected, _, now) => {
  expect(isTakenOver(large.physicalBounds, [large, laptop], now)).toBe(expected)
})
