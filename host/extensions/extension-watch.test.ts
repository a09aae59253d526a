/*
 * Checks what a watch over an extension page tells the next start of the application, and when it
 * speaks up about a page that stays stuck. Time is faked, and a fake window lets each test hold
 * the page up, free it or end it. A second watch on the same path plays the next start, and its
 * answer to `begin` shows what the first one left behind.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DesktopWindow } from '../../desktop/desktop'
import { ExtensionWatch } from './extension-watch'

let folder: string
let mark: string
const told = vi.fn(async () => {})
/**
 * Two watches made here share nothing but the path and the callback, as two runs of the
 * application would.
 */
const start = () => new ExtensionWatch(mark, told)

beforeEach(() => {
  vi.useFakeTimers()
  folder = mkdtempSync(join(tmpdir(), 'extension-watch-'))
  mark = join(folder, 'mark')
})
afterEach(() => {
  vi.useRealTimers()
  told.mockClear()
  rmSync(folder, { recursive: true })
})

/** A window whose page can be held up. */
function openPage() {
  const listeners = new Map<string, () => void>()
  let goOn: (() => void) | null = null
  let heldUp: Promise<void> | undefined
  return {
    window: {
      // While the page is held up, every call gets the same pending promise, which `letGo`
      // settles.
      whenResponsive: () => heldUp ?? Promise.resolve(),
      on: (event: string, listener: () => void) => (listeners.set(event, listener), () => listeners.delete(event)),
    } as unknown as DesktopWindow,
    // The promise runs its function at once, so `goOn` is set before this returns.
    holdUp: () => void (heldUp = new Promise((resolve) => (goOn = resolve))),
    letGo: () => {
      heldUp = undefined
      goOn?.()
    },
    // Throws when nobody listens for the event, so a watch that failed to subscribe fails the
    // test.
    end: (event: 'closed' | 'crashed') => listeners.get(event)!(),
  }
}

/**
 * The async form also lets promise callbacks run between timers, which the answers of the page
 * depend on.
 */
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

// The last value is what the next `begin` must answer. Being killed has no call of its own: the
// test simply stops advancing the clock.
test.each([
  ['closes while it answers', async ({ end }: ReturnType<typeof openPage>) => end('closed'), false],
  ['runs until the application is killed', () => pass(20), false],
  ['has only just opened when the application is killed', () => pass(2), false],
  ['is held up until the application is killed', async ({ holdUp }: ReturnType<typeof openPage>) => {
    await pass(20)
    holdUp()
    await pass(8)
  }, true],
  ['is held up and closes', async ({ holdUp, end }: ReturnType<typeof openPage>) => {
    holdUp()
    await pass(6)
    end('closed')
  }, true],
  ['was held up for a while only', async ({ holdUp, letGo }: ReturnType<typeof openPage>) => {
    await pass(20)
    holdUp()
    await pass(8)
    letGo()
    await pass(2)
  }, false],
  ['is given up, and answers again before it closes', async ({ holdUp, letGo, end }: ReturnType<typeof openPage>, watch: ExtensionWatch) => {
    holdUp()
    await pass(15)
    letGo()
    await pass(2)
    watch.giveUp()
    end('closed')
  }, true],
  ['crashes', async ({ end }: ReturnType<typeof openPage>) => end('crashed'), true],
])('after a page that %s, the next start knows', async (_, live, wasHeldUp) => {
  const page = openPage()
  const watch = start()
  expect(watch.begin(page.window)).toBe(false)
  await live(page, watch)
  expect(start().begin(openPage().window)).toBe(wasHeldUp)
})

test('a page that asks again is the one that runs; one that stays held up is told of, and later again', async () => {
  const watch = start()
  const { window, holdUp } = openPage()
  watch.begin(window)
  expect(watch.begin(window)).toBe(false)
  holdUp()
  await pass(11)
  expect(told).not.toHaveBeenCalled()
  // That makes 21 seconds held up, against 11 at the check before.
  await pass(10)
  expect(told).toHaveBeenCalledTimes(1)
  await pass(60)
  expect(told).toHaveBeenCalledTimes(2)
})
