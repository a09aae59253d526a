/*
 * Checks how many frames may queue, which pacing profile a machine gets, how finishing progress is
 * latched and when a hanging step is given up. The profile cases replace `navigator` to pretend a
 * processor count, and the timeout case replaces the clock, so minutes pass at once. Both are put
 * back after each test, or they would leak into the next.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { encodeQueueLimit, exportStepTimeoutMs, latchFinalizationProgress, raceFinalizationTimeout, resolveBackpressureProfile } from './pacing'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test.each([
  [8, 1920, 1080, 30, 'ffmpeg', 'devido-balanced-plus'],
  [8, 1920, 1080, 60, 'ffmpeg', 'devido-balanced'],
  [16, 3840, 2160, 30, 'webcodecs', 'webcodecs-conservative'],
  [4, 640, 360, 30, 'ffmpeg', 'devido-conservative'],
  [6, 1280, 720, 30, 'webcodecs', 'webcodecs-balanced'],
  [8, 0, 0, 30, 'webcodecs', 'webcodecs-balanced-plus'],
] as const)('%i processors, %i x %i at %i for %s: %s', (hardwareConcurrency, width, height, frameRate, encodeBackend, name) => {
  // The count and the load decide together: 1920x1080 at 30 is 1.125 times the reference load and
  // gets the plus profile on 8 processors, while at 60 it is 2.25 times and drops to balanced.
  vi.stubGlobal('navigator', { hardwareConcurrency })
  expect(resolveBackpressureProfile({ width, height, frameRate, encodeBackend }).name).toBe(name)
})

test('the encoder may hold between one and a few seconds of frames', () => {
  // At 24 frames a second 1.25 seconds are 30 frames, lifted to the least of 36.
  expect([24, 30, 60].map((fps) => encodeQueueLimit(fps, 'fast'))).toEqual([36, 38, 75])
  expect([24, 30, 60].map((fps) => encodeQueueLimit(fps))).toEqual([72, 72, 120])
  expect([24, 30, 60].map((fps) => encodeQueueLimit(fps, 'quality'))).toEqual([96, 96, 144])
})

test('finishing progress never runs backwards, and only a rise counts as progress', () => {
  let state = { lastRenderProgress: -1, lastAudioProgress: -1 }
  const seen = [{ renderProgress: 40 }, { renderProgress: 30 }, { renderProgress: 150 }, { audioProgress: 0.5 }, { audioProgress: 0.5 }, { audioProgress: NaN }].map(
    (report) => {
      // Each latched state feeds the next report. 150 is cut to 100, and NaN counts as -1, which
      // cannot beat an earlier value.
      const { progressed, ...next } = latchFinalizationProgress({ ...report, state })
      state = next
      return [state.lastRenderProgress, state.lastAudioProgress, progressed]
    },
  )
  expect(seen).toEqual([[40, -1, true], [40, -1, false], [100, -1, true], [100, 0.5, true], [100, 0.5, false], [100, 0.5, false]])
})

test('a step is given up at its limit, or when it shows no progress', async () => {
  vi.useFakeTimers()
  expect([NaN, 0, 60, 3600, 9000].map((effectiveDurationSec) => exportStepTimeoutMs({ effectiveDurationSec, workload: 'audio' })))
    .toEqual([600_000, 600_000, 630_000, 2_400_000, 2_700_000])

  const hung = raceFinalizationTimeout({ promise: new Promise(() => {}), stage: 'encoder flush' })
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const hungOutcome = expect(hung).rejects.toThrow('Export timed out during encoder flush after 10 minutes')
  await vi.advanceTimersByTimeAsync(600_000)
  await hungOutcome

  let refresh = () => {}
  const watched: boolean[] = []
  const quiet = raceFinalizationTimeout({
    promise: new Promise(() => {}), stage: 'audio processing', workload: 'audio', effectiveDurationSec: 60, progressAware: true,
    // Called while the race is being set up, so `refresh` is usable as soon as the call returns.
    onWatchdogChanged: (watchdog) => {
      watched.push(watchdog !== null)
      if (watchdog) refresh = watchdog.refreshProgress
    },
  })
  const quietOutcome = expect(quiet).rejects.toThrow('after 158 seconds without observable progress')
  // The quiet limit is a quarter of 630 seconds, 157.5. Two refreshes at 150 seconds keep the step
  // alive, and the total of 457.5 stays below the hard limit, so only silence can end it.
  await vi.advanceTimersByTimeAsync(150_000)
  refresh()
  await vi.advanceTimersByTimeAsync(150_000)
  refresh()
  await vi.advanceTimersByTimeAsync(157_500)
  await quietOutcome
  expect(watched).toEqual([true, false])
  // The hard timer was still pending at the rejection and must have been cleared too.
  expect(vi.getTimerCount()).toBe(0)
})
