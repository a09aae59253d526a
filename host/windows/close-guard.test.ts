/*
 * Drives CloseGuard with saves and questions that stay open until the test answers them.
 * makeEditor notes each request by name and queues its resolver, so a test can check what mayClose
 * decides and also how often the editor was asked. Answers go to the oldest open request and must
 * therefore come in the order in which the guard asks.
 */
import { describe, expect, test } from 'vitest'
import { CloseGuard, type CloseChoice } from './close-guard'

/** An editor whose question and saves are answered by the test, and which notes what it was asked. */
function makeEditor() {
  const asked: string[] = []
  const waiting: ((answer: never) => void)[] = []
  const wait = <Answer>(what: string) => new Promise<Answer>((answer) => {
    asked.push(what)
    waiting.push(answer as (answer: never) => void)
  })
  const guard = new CloseGuard({
    ask: () => wait<CloseChoice>('question'),
    save: ({ silent }) => wait<boolean>(silent ? 'silent save' : 'save'),
  })
  // Otherwise mayClose would agree at once and request nothing.
  guard.hasUnsavedChanges = true
  const answer = async (value: CloseChoice | boolean) => {
    // The guard must have asked already: on an empty queue this throws and the test fails.
    waiting.shift()!(value as never)
    // A timer fires after the pending promise callbacks, so by now the guard has made its next
    // request, if there is one for the next answer to meet.
    await new Promise((settled) => setTimeout(settled))
  }
  return { guard, asked, answer }
}

describe('closing an editor with unsaved changes', () => {
  // The first answer is for the silent save. With [false, 'save', true] that save fails, the user
  // chooses to save, the second save succeeds and mayClose gives true.
  test.each<[name: string, answers: (CloseChoice | boolean)[], asked: string[], closes: boolean]>([
    ['what can be stored needs no question', [true], ['silent save'], true],
    ['cancel', [false, 'cancel'], ['silent save', 'question'], false],
    ['discard', [false, 'discard'], ['silent save', 'question'], true],
    ['a done save', [false, 'save', true], ['silent save', 'question', 'save'], true],
    ['a refused save', [false, 'save', false], ['silent save', 'question', 'save'], false],
  ])('%s', async (_name, answers, expectedAsked, closes) => {
    const { guard, asked, answer } = makeEditor()
    const decision = guard.mayClose()
    for (const value of answers) await answer(value)
    expect(await decision).toBe(closes)
    expect(asked).toEqual(expectedAsked)
  })

  test('whoever asks meanwhile shares the question and its answer', async () => {
    const { guard, asked, answer } = makeEditor()
    // The first call sets the shared decision before it waits, so the second already finds it.
    const decisions = [guard.mayClose(), guard.mayClose()]
    await answer(false)
    decisions.push(guard.mayClose())
    await answer('cancel')
    expect(await Promise.all(decisions)).toEqual([false, false, false])
    expect(asked).toEqual(['silent save', 'question'])

    // A cancel clears the decision and agrees to nothing, so this starts a new round: one more
    // silent save, three requests in all.
    const again = guard.mayClose()
    await answer(true)
    expect(await again).toBe(true)
    expect(asked).toHaveLength(3)
  })

  test('an answer that lets it go holds for whoever asks before it has gone', async () => {
    const { guard, asked, answer } = makeEditor()
    const first = guard.mayClose()
    await answer(false)
    await answer('discard')
    expect(await first).toBe(true)
    // The changes still count as unsaved here. A guard that forgot its agreement would start a
    // save nobody answers, and the race would end with undefined after 50 ms instead of hanging.
    expect(await Promise.race([guard.mayClose(), new Promise((done) => setTimeout(done, 50))])).toBe(true)
    expect(asked).toEqual(['silent save', 'question'])
  })

  test('a save under way is waited for, also when the page has nothing unsaved any more', async () => {
    const { guard, asked, answer } = makeEditor()
    const first = guard.mayClose()
    guard.hasUnsavedChanges = false
    let settled = false
    const second = guard.mayClose().finally(() => { settled = true })
    await new Promise((done) => setTimeout(done))
    // The cleared flag alone would let the second caller go; the decision still pending holds it
    // back.
    expect(settled).toBe(false)
    await answer(true)
    expect(await Promise.all([first, second])).toEqual([true, true])
    expect(asked).toEqual(['silent save'])
  })
})

test('an editor without changes closes without a question', async () => {
  const { guard, asked } = makeEditor()
  guard.hasUnsavedChanges = false
  expect(await guard.mayClose()).toBe(true)
  expect(asked).toEqual([])
})
