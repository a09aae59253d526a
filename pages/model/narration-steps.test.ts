/*
 * Pins down where snapSegmentsToSteps puts the lines of a narration, and which idle stretches
 * idleStretches keeps. Two small helpers build events and marks, and the table compares only the
 * resulting times, so each case shows one rule of reach, lead time or order. The later tests look
 * at the reported moves, the refusal of steps that do not fit, and idle time across browser
 * profiles.
 */
import { expect, test } from 'vitest'
import { idleStretches, snapSegmentsToSteps, type NarratedStep } from './narration-steps'

const step = (t: number, type: string, more: Partial<NarratedStep> = {}): NarratedStep => ({ t, type, ...more })
const lines = (...times: number[]) => times.map((atMs, index) => ({ atMs, spokenMs: index * 1000 }))

// In the case with page changes, the note at 4800 lasting 3000 would begin at 1800. The change at
// 4400 comes 1900 ms after the one at 2500, longer than the 1500 that end a burst, and 4600 only
// continues it, so the line goes to 4400.
test.each<[string, NarratedStep[], marks: number[], placed: number[]]>([
  ['a click before the mark', [step(4300, 'click')], [5000], [4300]],
  ['a click after the mark leaves the line where it is', [step(5400, 'click')], [5000], [5000]],
  ['the nearest of two', [step(3500, 'click'), step(4800, 'click')], [5000], [4800]],
  ['a note before anything as near', [step(5500, 'click'), step(4500, 'note', { durationMs: 800 })], [5000], [3700]],
  ['a hover begins before it is noted', [step(4900, 'hover')], [5000], [4300]],
  ['a note with rest', [step(4800, 'note', { durationMs: 3000, restMs: 1000 })], [5000], [3800]],
  ['a note goes back to where the page began to change', [step(4800, 'note', { durationMs: 3000 }), ...[2000, 2500, 4400, 4600].map((t) => step(t, 'mutate'))], [5000], [4400]],
  ['a click shows with the page that it is on', [step(3900, 'navigate'), step(4800, 'click')], [5000], [3900]],
  ['but not with one from long before', [step(3200, 'navigate'), step(4800, 'click')], [5000], [4800]],
  ['never far back', [step(4900, 'note', { durationMs: 9000 })], [5000], [1000]],
  ['two lines on one step keep their order', [step(4000, 'click')], [4500, 5000], [4000, 4001]],
  ['the opening line stays', [step(100, 'click'), step(3000, 'click')], [0, 3500], [0, 3000]],
  ['half of them without a step', [step(4000, 'click')], [4500, 30_000], [4000, 30_000]],
])('%s', (_, events, marks, placed) => {
  const result = snapSegmentsToSteps(lines(...marks), events, 40_000)
  expect(result.skipped).toBeUndefined()
  expect(result.anchors.map(({ atMs }) => atMs)).toEqual(placed)
})

test('tells what it has moved, and leaves all lines where they are when the steps cannot be theirs', () => {
  const events = [step(4300, 'click'), step(9000, 'input')]
  // The line at 9000 already sits on its step and so reports no move.
  expect(snapSegmentsToSteps(lines(5000, 9000, 20_000), events, 40_000).moves).toEqual([
    { markerMs: 5000, anchorMs: 4300, step: 'click' }, { markerMs: 20_000, anchorMs: null, step: null },
  ])
  const elsewhere = lines(5000, 20_000, 30_000)
  // With 40,000, two of three lines find no step, which is more than half. With 6999, the input at
  // 9000 lies past 6999 + 2000 = 8999, so the length alone refuses.
  for (const lengthMs of [40_000, 6999]) {
    expect(snapSegmentsToSteps(elsewhere, events, lengthMs)).toEqual({ anchors: elsewhere, moves: [], skipped: 'other-recording' })
  }
  expect(snapSegmentsToSteps(elsewhere, [], 40_000)).toEqual({ anchors: elsewhere, moves: [] })
})

test('nothing is idle in which another browser profile worked', () => {
  const idle = (client: string) => step(10_000, 'idle', { durationMs: 8000, client })
  const click = step(5000, 'click', { client: 'work' })
  expect(idleStretches([idle('home'), click])).toEqual([])
  // A mutate is not among the step types, so the other profile's change does not count as work.
  expect(idleStretches([idle('work'), step(5000, 'mutate', { client: 'home' })])).toEqual([{ startMs: 2000, endMs: 10_000 }])
})
