/*
 * Exercises createPageObjects against an in-memory host, so that no socket is needed. Calls made
 * on the page's objects end up in the host's record or take their answer from a table of
 * functions, and events go the other way through `send`. The cases cover how frame writes settle,
 * how setting answers are read, the save before a close, and signals. Host and page objects are
 * made anew before each test, because request ids and pending writes live on inside them.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { frameWriteResultChannel } from './operation'
import { createPageObjects } from './page-objects'
import type { PageLink } from './page-link'

/** A host that keeps what it is told and answers when the test says so. */
class Host implements PageLink {
  readonly told: { channel: string; args: unknown[] }[] = []
  readonly listeners = new Map<string, Set<(...values: unknown[]) => void>>()
  /**
   * Functions instead of values, so that an answer can also throw. A channel without an entry
   * answers undefined.
   */
  answers: Record<string, () => unknown> = {}

  /**
   * Being async, this turns a throwing answer into a rejected promise, whereas `askNow` below
   * throws straight at its caller.
   */
  async ask(channel: string): Promise<unknown> {
    return this.answers[channel]?.()
  }

  tell(channel: string, args: unknown[]): void {
    this.told.push({ channel, args })
  }

  askNow(channel: string): unknown {
    return this.answers[channel]?.()
  }

  on(channel: string, listener: (...values: unknown[]) => void): () => void {
    const known = this.listeners.get(channel) ?? new Set()
    this.listeners.set(channel, known.add(listener))
    return () => { known.delete(listener) }
  }

  send(channel: string, ...values: unknown[]): void {
    // Goes through a copy, so a listener that is added or released meanwhile does not change this
    // round.
    for (const listener of [...(this.listeners.get(channel) ?? [])]) listener(...values)
  }
}

let host: Host
let page: ReturnType<typeof createPageObjects>
beforeEach(() => {
  host = new Host()
  page = createPageObjects(host)
})

test('the two objects have the operations that pages are written against', () => {
  expect(Object.keys(page.appApi).length).toBeGreaterThanOrEqual(173)
  expect(Object.keys(page.wrenlow)).toHaveLength(39)
})

describe('frame writes', () => {
  const write = (session: string) => page.appApi.nativeVideoExportWriteFrame(session, new Uint8Array(1))
  // A promise still open after 5 ms loses the race and reads as 'pending'; a settled one gives its
  // own result.
  const state = (promise: Promise<unknown>) => Promise.race([promise, new Promise((done) => setTimeout(done, 5, 'pending'))])

  test('end with their own answer, and only with a proper one', async () => {
    const first = write('a')
    const batch = page.appApi.nativeVideoExportWriteFrames('b', [new Uint8Array(2)])
    // One counter numbers the writes of all sessions, hence 1 and 2. An array of frames travels as
    // `frameDataList`, a single frame as `frameData`.
    expect(host.told.map(({ args }) => args[0])).toEqual([
      { sessionId: 'a', requestId: 1, frameData: new Uint8Array(1) },
      { sessionId: 'b', requestId: 2, frameDataList: [new Uint8Array(2)] },
    ])
    // None of these may settle a write: '1' is text although write 1 is waiting, 99 belongs to no
    // write, and undefined is no number.
    for (const requestId of ['1', 99, undefined]) host.send(frameWriteResultChannel, { requestId, success: true })
    expect(await state(first)).toBe('pending')
    // Answered in reverse order, to show that the id decides and not the sequence. The text 'true'
    // is not the value true and counts as a failure.
    host.send(frameWriteResultChannel, { requestId: 2, success: 'true', error: 'full' })
    host.send(frameWriteResultChannel, { requestId: 1, success: true })
    expect([await first, await batch]).toEqual([{ success: true }, { success: false, error: 'full' }])
  })

  test('end with their session, also when its cancelling fails, and leave other sessions alone', async () => {
    const [cancelled, finished, failed, other] = [write('a'), write('b'), write('c'), write('d')]
    host.answers = {
      'native-video-export-cancel': () => { throw new Error('gone') },
      'native-video-export-finish': () => ({ success: true }),
    }
    await expect(page.appApi.nativeVideoExportCancel('a')).rejects.toThrow('gone')
    await page.appApi.nativeVideoExportFinish('b')
    // The host looks its answer up at each call, so this holds for session 'c' only. It carries no
    // error text, which brings out the default message.
    host.answers['native-video-export-finish'] = () => ({ success: false })
    await page.appApi.nativeVideoExportFinish('c')
    expect([await cancelled, await finished, await failed, await state(other)]).toEqual([
      { success: false, error: 'Native video export session was cancelled' },
      { success: true },
      { success: false, error: 'Native video export session finished before all frame writes settled.' },
      'pending',
    ])
  })
})

// Only a `success` that is exactly true lets the value through. A stored false must come back as
// false and not as null.
test.each([
  [{ success: true, value: false }, false],
  [{ success: true }, null],
  [{ success: 'true', value: 1 }, null],
  [undefined, null],
])('a setting answered with %j reads as %j', (answer, value) => {
  host.answers['app-settings:get'] = () => answer
  expect(page.appApi.getAppSetting('key')).toBe(value)
})

test('a host that cannot be asked fails no setting\'s reader or writer', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  host.answers = { 'app-settings:get': () => { throw new Error('down') }, 'app-settings:set': () => { throw new Error('down') } }
  expect([page.appApi.getAppSetting('key'), page.appApi.setAppSetting('key', 1)]).toEqual([null, false])
})

test('saving before a close answers true only when the page has saved', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const answers = [() => true, async () => false, () => { throw new Error('disk full') }]
  for (const answer of answers) {
    const save = vi.fn(answer)
    const release = page.appApi.onRequestSaveBeforeClose(save)
    host.send('request-save-before-close', { silent: true })
    // The handler awaits the save before it tells the host. A timer runs after the waiting promise
    // steps, so the answer is there by then.
    await new Promise((done) => setTimeout(done))
    expect(save).toHaveBeenCalledWith({ silent: true })
    // Without this the earlier handlers would answer the later requests too, and `told` would hold
    // six entries instead of three.
    release()
  }
  expect(host.told).toEqual([true, false, false].map((saved) => ({ channel: 'save-before-close-done', args: [saved] })))
})

test('listeners of signals get no value, and letting go twice harms nobody else', () => {
  const [one, two] = [vi.fn(), vi.fn()]
  const release = page.appApi.onMenuSaveProject(one)
  page.appApi.onMenuSaveProject(two)
  host.send('menu-save-project', 'value')
  release()
  release()
  host.send('menu-save-project')
  // The first listener heard one signal before its release, the second heard both; 'value' reached
  // neither.
  expect([one.mock.calls, two.mock.calls]).toEqual([[[]], [[], []]])
})
