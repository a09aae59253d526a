/*
 * Runs a CloseGuard through the decisions it can reach and checks both the verdict and the order
 * of the questions and saves it took. A test starts a decision, keeps its promise pending, then
 * feeds answers one at a time. The later tests overlap several calls, since the guard keeps a
 * pending decision and an earlier consent between them.
 */
import { describe, expect, test } from 'vitest'
import { CloseGuard, type CloseChoice } from './close-guard'

/** An editor whose question and saves are answered by the test, and which notes what it was asked. */
function makeEditor() {
  const asked: string[] = []
  // Resolvers wait in the order of the calls, so an answer goes to the oldest open one. The
  // `never` parameter lets resolvers for choices and for booleans share the array.
  const waiting: ((answer: never) => void)[] = []
  const wait = <Answer>(what: string) => new Promise<Answer>((answer) => {
    asked.push(what)
    waiting.push(answer as (answer: never) => void)
  })
  const guard = new CloseGuard({
    ask: () => wait<CloseChoice>('question'),
    save: ({ silent }) => wait<boolean>(silent ? 'silent save' : 'save'),
  })
  guard.hasUnsavedChanges = true
  const answer = async (value: CloseChoice | boolean) => {
    waiting.shift()!(value as never)
    // A timer fires only after the pending promise callbacks. For 'save', true the guard has thus
    // called save before the second answer looks for a resolver; without the pause the queue would
    // be empty and the call would throw.
    await new Promise((settled) => setTimeout(settled))
  }
  return { guard, asked, answer }
}

describe('closing an editor with unsaved changes', () => {
  test.each<[name: string, quietly: boolean, answers: (CloseChoice | boolean)[], asked: string[], closes: boolean]>([
    ['cancel', false, ['cancel'], ['question'], false],
    ['discard', false, ['discard'], ['question'], true],
    ['a done save', false, ['save', true], ['question', 'save'], true],
    ['a refused save', false, ['save', false], ['question', 'save'], false],
    ['a quiet save', true, [true], ['silent save'], true],
    ['a failed quiet save, then cancel', true, [false, 'cancel'], ['silent save', 'question'], false],
    ['a failed quiet save, then discard', true, [false, 'discard'], ['silent save', 'question'], true],
  ])('%s', async (_name, quietly, answers, expectedAsked, closes) => {
    const { guard, asked, answer } = makeEditor()
    const decision = quietly ? guard.mayCloseQuietly() : guard.mayClose()
    for (const value of answers) await answer(value)
    expect(await decision).toBe(closes)
    expect(asked).toEqual(expectedAsked)
  })

  test('whoever asks meanwhile shares the question and its answer', async () => {
    const { guard, asked, answer } = makeEditor()
    // The first call stores its decision before it returns, so the quiet one joins it and starts
    // no silent save.
    const decisions = [guard.mayClose(), guard.mayCloseQuietly(), guard.mayClose()]
    await answer('cancel')
    expect(await Promise.all(decisions)).toEqual([false, false, false])
    expect(asked).toEqual(['question'])

    // A cancel clears the decision without consent, and the changes are still unsaved, so this
    // asks anew.
    const again = guard.mayClose()
    await answer('discard')
    expect(await again).toBe(true)
    expect(asked).toHaveLength(2)
  })

  test('an answer that lets it go holds for whoever asks before it has gone', async () => {
    const { guard, asked, answer } = makeEditor()
    const first = guard.mayClose()
    await answer('discard')
    expect(await first).toBe(true)
    // The changes still count as unsaved here. A guard that forgot its consent would ask again and
    // wait forever, so the timer turns that into a failed comparison after 50 ms.
    expect(await Promise.race([Promise.all([guard.mayClose(), guard.mayCloseQuietly()]), new Promise((done) => setTimeout(done, 50))])).toEqual([true, true])
    expect(asked).toEqual(['question'])
  })

  test('a save under way is waited for, also when the page has nothing unsaved any more', async () => {
    const { guard, asked, answer } = makeEditor()
    const first = guard.mayCloseQuietly()
    // With no changes left, only the pending decision keeps the next call from answering true at
    // once.
    guard.hasUnsavedChanges = false
    let settled = false
    const second = guard.mayClose().finally(() => { settled = true })
    await new Promise((done) => setTimeout(done))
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
