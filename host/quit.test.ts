/*
 * Holds an application end open for ever and checks which signal forces the process out.
 */
import { expect, test, vi } from 'vitest'
import { quit, quitOnSignals, useFarewell } from './quit'

test('an end that is under way is broken off by the second signal, not by the first', () => {
  vi.useFakeTimers()
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never)
  const listen = vi.spyOn(process, 'on').mockReturnValue(process)
  useFarewell({ closeEditor: async () => true, finishRecordings: () => new Promise(() => {}), finishUploads: async () => true, exit: async () => {} })
  quitOnSignals()
  const signal = listen.mock.lastCall![1] as () => void
  // The last window was closed.
  void quit()
  // Time spent ending before the first signal does not count; the clock starts with that signal.
  vi.advanceTimersByTime(10_000)
  signal()
  // A closing session sends several at once.
  signal()
  expect(exit).not.toHaveBeenCalled()
  // Longer than the 2000 ms of patience, so the next signal exits.
  vi.advanceTimersByTime(3000)
  signal()
  expect(exit).toHaveBeenCalledWith(1)
})
