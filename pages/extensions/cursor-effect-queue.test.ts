/*
 * Checks how long the queue keeps a click and in which order effects receive it. `register` puts
 * an effect into the shared host, `queueAt` adds an interaction, and `frame` runs the effects once
 * and returns what they noted in `drawn`. Effects must be registered before clicks are queued.
 */
import { beforeEach, expect, test } from 'vitest'
import { CursorEffectQueue } from './cursor-effect-queue'
import { extensionHost } from './extension-host'
import type { CursorEffectContext } from './render-hook'

const context = { save() {}, restore() {} } as unknown as CanvasRenderingContext2D
let queue: CursorEffectQueue
/** Click and age, as the effects were told. */
let drawn: string[]

const frame = (timeMs: number) => {
  drawn = []
  queue.runCursorEffects(context, timeMs, 320, 180, {})
  return drawn
}
const register = (goesOn: (context: CursorEffectContext) => unknown) =>
  extensionHost.cursorEffects.push({ extensionId: 'test', effect: (at) => (drawn.push(`${at.interactionType} ${at.elapsedMs}`), goesOn(at)) })
const queueAt = (timeMs: number, type = 'click') => queue.queueCursorEffectInteraction(timeMs, 0.5, 0.5, type)

beforeEach(() => {
  queue = new CursorEffectQueue()
  // Empties the shared list in place, or effects of the previous test would draw too.
  extensionHost.cursorEffects.splice(0)
})

test('an effect draws a click for two seconds at most, the newest click first', () => {
  register(() => true)
  for (const type of ['click', 'move', 'middle-click']) queueAt(1000, type)
  queueAt(1500, 'mouseup')
  expect(frame(1600)).toEqual(['mouseup 100', 'click 600'])
  expect(frame(3000)).toEqual(['mouseup 1500', 'click 2000'])
  // The click's age is now 3001 - 1000 = 2001, just past the limit.
  expect(frame(3001)).toEqual(['mouseup 1501'])
})

test('a click stays while one of the effects goes on, and goes when time runs back before it', () => {
  register(({ elapsedMs }) => elapsedMs < 100)
  register(({ elapsedMs }) => {
    if (elapsedMs < 300) return true
    throw new Error('Has nothing more to draw')
  })
  queueAt(1000)
  // At age 300 both effects are still called, but one returns false and the other throws, so the
  // click is gone by 1310.
  expect([frame(1200).length, frame(1300).length, frame(1310).length]).toEqual([2, 2, 0])
  queueAt(5000)
  expect([frame(4000).length, frame(5000).length]).toEqual([0, 0])
})

test('without an effect nothing is kept for one that comes later', () => {
  queueAt(1000)
  register(() => true)
  expect(frame(1010)).toEqual([])
})
