/*
 * Checks how capture sessions gather, re-time, keep and drop browser steps, running the real
 * session code and reading back the file it stores. A fake socket stands in for a connected
 * extension and notes what it is told. The clock is faked, starts at 1,000,000 and moves only when
 * a test advances it, so the waits of 3000 ms after a stop and 1500 ms after a list can be met
 * exactly; these are the defaults, which the environment can override. The session module keeps
 * its state from test to test, so the setup has to clear it first.
 */
import { userDataDir } from '../../testing/own-user-data'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { WebSocket } from 'ws'
import { RecordedTime } from '../../bridge/recorded-time'
import type { Desktop } from '../../desktop/desktop'
import { useDesktop } from '../running-desktop'
import {
  addLiveEvent, finalizeCaptureSessions, getCapturedEvents, getStepsSoFar, markCaptureVideoStart, startCaptureSession, stopCapturedFilm, stopCaptureSession,
  takeUpload,
} from './capture-session'
import { addConnection, removeConnection } from './browser-extension-connections'
import { loadLastCaptureSession } from './last-capture-session'

let told: { type: string; sessionId: string }[]

beforeEach(() => {
  // Only these three are faked: storing and loading the session file is real disk work, which has
  // to go on while the clock stands still.
  vi.useFakeTimers({ now: 1_000_000, toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  useDesktop({ windows: () => [] } as unknown as Desktop)
  told = []
  const socket = { readyState: 1, send: (text: string) => told.push(JSON.parse(text)) } as unknown as WebSocket
  const connection = { socket, extensionId: null, buildId: null, profileEmail: null, tester: null }
  // Of a cancelled take nothing is left, nor of the one before it.
  stopCaptureSession(record(), { discarded: true })
  // Added only after the cancelled take, so that its start and stop don't get into `told`.
  addConnection(connection)
  // Vitest runs the returned function after the test. A connection left behind would write into
  // the next test's `told` as well.
  return async () => {
    await loadLastCaptureSession()
    removeConnection(connection)
    vi.useRealTimers()
  }
})

/** A countdown that never comes to a film. */
const callOff = () => stopCaptureSession(startCaptureSession('', ''), { discarded: true })

const upload = (sessionId: string, clientId: string, events: unknown[]) =>
  takeUpload({ type: 'events:upload', sessionId, clientId, events: events as never })
/**
 * `t` counts from the session's start, not from the film's. Without a client the step belongs to
 * 'default'.
 */
const typed = (t: number, preview: string, client?: string) => ({ t, type: 'input', preview, client })
/**
 * Reads the file, not the memory; loading first waits for the last write that was queued.
 */
const kept = async () => (await loadLastCaptureSession()).events.map(({ t, preview }) => `${t} ${preview}`)

/** Record at 0; the film from 3000 on, paused from 5000 to 8000. */
function record(): string {
  const id = startCaptureSession('', '')
  const film = new RecordedTime(1_003_000)
  markCaptureVideoStart(film)
  film.pause(1_005_000)
  film.resume(1_008_000)
  return id
}

test('the steps of all profiles become one list in the time of the film', async () => {
  const id = record()
  // A hands over its list later, which replaces its live step. B never does, so its live step is
  // recovered when the session is finalized.
  for (const event of [typed(4000, 'live of A', 'A'), typed(9000, 'live of B', 'B')]) addLiveEvent(event)
  stopCaptureSession(id)
  stopCapturedFilm()
  expect(told.map(({ type }) => type)).toEqual(['recording:start', 'recording:stop'])

  vi.advanceTimersByTime(2900)
  // Comes at 2900, before the fallback at 3000, and moves the merge to 4400. In the film, 4000
  // becomes 1000, 6500 lies in the pause and becomes 2000, and 9500 becomes 3500, as 3000 of
  // countdown and 3000 of pause go off. The null is filtered out.
  upload(id, 'A', [typed(9500, 'end'), null, typed(6500, 'pause'), typed(1000, 'countdown'), typed(4000, 'begin')])
  upload(id, 'A', [typed(1, 'again')])
  vi.advanceTimersByTime(1400)
  // Also before the last profile has answered.
  expect(await kept()).toEqual(['0 countdown', '1000 begin', '2000 pause', '3500 end'])
  expect(await loadLastCaptureSession()).toEqual({ ...await getCapturedEvents(), videoStartedAt: 1_003_000 })
  // Now it is 4400: the merge runs and adds B's step, 9000 - 6000 = 3000.
  vi.advanceTimersByTime(100)
  expect(await kept()).toEqual(['0 countdown', '1000 begin', '2000 pause', '3000 live of B', '3500 end'])
  expect(await loadLastCaptureSession()).toEqual({ ...await getCapturedEvents(), videoStartedAt: 1_003_000 })
  // C has handed over nothing before; it is refused because the session is finalized.
  upload(id, 'C', [typed(1, 'too late')])
  expect(await kept()).toHaveLength(5)
})

test.each([
  ['a countdown that is called off', callOff],
  ['a cancelled take', () => {
    const id = record()
    addLiveEvent(typed(4000, 'secret'))
    // The capture ends before the bar can say why.
    stopCapturedFilm()
    // Already written to the file here, as the session has a film. The cancel that follows must
    // empty the file again.
    upload(id, 'A', [typed(4000, 'secret')])
    stopCaptureSession(id, { discarded: true })
    upload(id, 'B', [typed(4000, 'secret')])
  }],
  ['a take that ends before its first picture', () => {
    const id = startCaptureSession('', '')
    addLiveEvent(typed(100, 'secret'))
    // No `discarded` is needed: a recording that stops without a film is dropped anyway.
    stopCaptureSession(id)
    upload(id, 'A', [typed(100, 'secret')])
  }],
])('%s ends the session, and nothing of it is kept', async (_what, act) => {
  act()
  // Longer than both waits, so a merge timer that was left running would have fired by now.
  vi.advanceTimersByTime(10_000)
  expect(told.map(({ type }) => type)).toEqual(['recording:start', 'recording:stop'])
  expect(await getCapturedEvents()).toEqual({ events: [], sessionId: null, videoStartedAt: null })
  expect(readFileSync(join(userDataDir, 'wrenlow-last-session.json'), 'utf8')).not.toContain('secret')
})

test('while one take is still being stored, the steps of the next are captured already', async () => {
  const first = record()
  stopCaptureSession(first)
  // The new session is active but has no film, so the stop below leaves it alone, and the first
  // one goes on waiting for its lists.
  const next = startCaptureSession('', '')
  stopCapturedFilm()
  expect(told.at(-1)).toMatchObject({ type: 'recording:start', sessionId: next })
  upload(first, 'A', [typed(1, 'of the first')])
  vi.advanceTimersByTime(1500)
  // The first session was finalized at 1500. Only from here on does the next one own the stored
  // steps.
  markCaptureVideoStart(new RecordedTime(1_002_000))
  addLiveEvent(typed(2100, 'of the next'))
  stopCapturedFilm()
  // The application ends at once.
  finalizeCaptureSessions()
  expect(await kept()).toEqual(['100 of the next'])
})

test('the steps of a recording are there until the next one has its first picture, and outlast a countdown that is called off', async () => {
  const first = record()
  upload(first, 'A', [typed(4000, 'mine')])
  stopCaptureSession(first)
  const next = startCaptureSession('', '')
  addLiveEvent(typed(100, 'secret'))
  // Also those that come late.
  upload(first, 'B', [typed(4500, 'too')])
  // Dropping the countdown makes the first session the active one again.
  stopCaptureSession(next, { discarded: true })
  vi.advanceTimersByTime(10_000)
  expect([await kept(), (await getCapturedEvents()).events.length]).toEqual([['1000 mine', '1500 too'], 2])

  startCaptureSession('', '')
  expect(await kept()).toHaveLength(2)
  // The first picture replaces the stored steps with an empty list at once, before any step of the
  // new take has come.
  markCaptureVideoStart(new RecordedTime(1_020_000), 'recording-1000000020000')
  upload(first, 'C', [typed(4000, 'late')])
  expect([await kept(), await getCapturedEvents()]).toEqual([[], expect.objectContaining({ events: [], takeName: 'recording-1000000020000' })])
})

test('who asks during a recording gets the steps that have come so far, in the time of the film', async () => {
  const id = startCaptureSession('', '')
  addLiveEvent(typed(1000, 'countdown', 'A'))
  expect((await getStepsSoFar()).map(({ t, preview }) => `${t} ${preview}`)).toEqual(['0 countdown'])
  markCaptureVideoStart(new RecordedTime(1_003_000))
  addLiveEvent(typed(5000, 'second', 'A'))
  addLiveEvent(typed(4000, 'first', 'B'))
  expect((await getStepsSoFar()).map(({ t, preview }) => `${t} ${preview}`)).toEqual(['0 countdown', '1000 first', '2000 second'])
  // Live steps don't count as captured until they are handed over or the session is finalized.
  expect((await getCapturedEvents()).events).toEqual([])
  stopCaptureSession(id)
  // A's list takes the place of its live steps instead of adding to them; with B's live step that
  // makes three.
  upload(id, 'A', [typed(1000, 'countdown', 'A'), typed(5000, 'second', 'A')])
  expect(await getStepsSoFar()).toHaveLength(3)
  vi.advanceTimersByTime(10_000)
  expect(await getStepsSoFar()).toEqual((await getCapturedEvents()).events)
})

test('steps for nobody are refused', () => {
  // An unknown id falls back to the active session, so the error comes only because the setup has
  // left none.
  expect(upload('unknown', 'A', [])).toEqual({ type: 'error', message: 'Unknown session — events dropped' })
})
