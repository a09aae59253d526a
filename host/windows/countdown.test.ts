/*
 * Runs Countdown against a made-up window that each test opens, loads, breaks or closes by hand,
 * while fake timers supply the seconds. makeScreen keeps the sent numbers and whether the window
 * is open. The tests compare the answer of start with what is left afterwards: the remaining
 * seconds, the window and any late ticks.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DesktopWindow } from '../../desktop/desktop'
import { Countdown } from './countdown'

beforeEach(() => { vi.useFakeTimers() })
afterEach(() => { vi.useRealTimers() })

/** A countdown window whose opening and loading the test settles. */
function makeScreen() {
  const ticks: number[] = []
  // The entries for opening get their real functions only when open is called. start does that
  // before it returns, so a test may settle them right after it.
  const settle = { opened: () => {}, refused: () => {}, loaded: () => {}, broken: () => {}, gone: () => {} }
  let isGone = false
  let tellClosed = () => {}
  const loaded = new Promise<void>((done, fail) => {
    settle.loaded = done
    settle.broken = () => fail(new Error('The page could not be loaded'))
    // Before the page has loaded, the rejection together with isGone tells the countdown that the
    // window was closed. After that the rejection has no effect, and the 'closed' listener brings
    // the news.
    settle.gone = () => {
      isGone = true
      fail(new Error('The window has closed'))
      tellClosed()
    }
  })
  // When a run is cancelled before its window opens, nobody waits for the page, and the rejection
  // would count as unhandled.
  loaded.catch(() => {})
  const window = {
    isGone: () => isGone,
    whenLoaded: () => loaded,
    destroy: () => settle.gone(),
    on: (_event: string, listener: () => void) => { tellClosed = listener },
    send: (_channel: string, seconds: number) => ticks.push(seconds),
  } as unknown as DesktopWindow
  let isOpen = false
  const open = () => new Promise<DesktopWindow>((done, fail) => {
    settle.opened = () => {
      isOpen = true
      done(window)
    }
    settle.refused = () => fail(new Error('No window'))
  })
  // Closing calls the 'closed' listener at once, while the run is still being ended. The run is no
  // longer the current one by then, so no second answer follows.
  const countdown = new Countdown({ open, close: () => { if (isOpen) settle.gone() } })
  return { countdown, ticks, settle, isOpen: () => isOpen && !isGone }
}

/**
 * The async variant also lets promise callbacks run, so zero seconds is enough to get past an
 * opened window or a loaded page.
 */
const passSeconds = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

test('counts down, refuses a second start meanwhile, and closes its window', async () => {
  const { countdown, ticks, settle, isOpen } = makeScreen()
  const answer = countdown.start(3)
  settle.opened()
  settle.loaded()
  await passSeconds(0)
  expect(ticks).toEqual([3])
  expect(await countdown.start(5)).toEqual({ success: false, error: 'Countdown already in progress' })
  // 3 is sent at once, 2 after one second and 1 after two. The third second ends the run, and no 0
  // is sent.
  await passSeconds(2)
  expect([ticks, countdown.remainingSec]).toEqual([[3, 2, 1], 1])
  await passSeconds(1)
  expect(await answer).toEqual({ success: true })
  expect([ticks, countdown.remainingSec, isOpen()]).toEqual([[3, 2, 1], null, false])
})

test.each<[moment: string, events: (screen: ReturnType<typeof makeScreen>) => Promise<void> | void]>([
  ['before the window is there', ({ countdown, settle }) => {
    // There is no window to close yet; the countdown destroys it when it arrives and finds the run
    // over.
    countdown.cancel()
    settle.opened()
  }],
  ['while its page loads', async ({ countdown, settle }) => {
    settle.opened()
    await passSeconds(0)
    countdown.cancel()
    // The cancel has already closed the window and so rejected the loading; this late success
    // changes nothing.
    settle.loaded()
  }],
  ['while counting', async ({ countdown, settle }) => {
    settle.opened()
    settle.loaded()
    await passSeconds(1)
    countdown.cancel()
  }],
  ['by closing the window before it shows a number', async ({ settle }) => {
    settle.opened()
    await passSeconds(0)
    settle.gone()
  }],
  ['by closing the window while it counts', async ({ settle }) => {
    settle.opened()
    settle.loaded()
    await passSeconds(1)
    settle.gone()
  }],
])('cancelled %s: one answer, no window and no further tick', async (_moment, events) => {
  const screen = makeScreen()
  const answer = screen.countdown.start(3)
  await events(screen)
  expect(await answer).toEqual({ success: false, cancelled: true })
  const ticksSoFar = screen.ticks.length
  // Five seconds are more than the whole countdown, so a timer left running would show up as a
  // further tick.
  await passSeconds(5)
  expect([screen.ticks.length, screen.countdown.remainingSec, screen.isOpen()]).toEqual([ticksSoFar, null, false])
})

test.each<[failure: string, fail: (settle: ReturnType<typeof makeScreen>['settle']) => Promise<void> | void]>([
  ['open', (settle) => settle.refused()],
  ['load', async (settle) => {
    settle.opened()
    await passSeconds(0)
    settle.broken()
  }],
])('a window that cannot %s does not keep the take from beginning after its seconds', async (_failure, fail) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { countdown, settle } = makeScreen()
  const answer = countdown.start(3)
  await fail(settle)
  // The count begins once the failure is noticed, with no fake time passed: two seconds leave 1 of
  // 3, and the third gives the answer.
  await passSeconds(2)
  expect(countdown.remainingSec).toBe(1)
  await passSeconds(1)
  expect(await answer).toEqual({ success: true })
  expect(countdown.remainingSec).toBe(null)
})
