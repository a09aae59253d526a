/*
 * Checks who counts as writing a take, using real files and marks in a user-data folder for tests.
 * The tests share one film and one mark and run in order, each writing the state it needs.
 * Processes are real, while dates, intervals and pauses are faked where waiting would take too
 * long.
 */
import { eventually } from '../../testing/eventually'
import { userDataDir } from '../../testing/own-user-data'
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { filesInWork, isGivenUp, isInWork } from './files-in-work'

/**
 * `vi.mock` is moved above the imports, so the function its factory uses has to be hoisted as
 * well.
 */
const { pause } = vi.hoisted(() => ({ pause: vi.fn() }))
vi.mock('node:timers/promises', () => ({ setTimeout: pause }))

const film = join(userDataDir, 'recording-1798838631903.mp4')
const mark = `${film}.unfinished`

test('a take of another machine is in work whatever the clock says here, and is closed only once it grows no more', async () => {
  writeFileSync(film, 'film')
  writeFileSync(mark, JSON.stringify({ machine: 'another', process: 1 }))
  const day = 86_400_000
  // Only this process's `Date` is shifted, so an age reckoned from it would make the fresh mark
  // look abandoned.
  for (const offMs of [-9000 * day, day, 30 * day]) {
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + offMs })
    expect(await isInWork(film)).toBe(true)
    expect(await isGivenUp(film)).toBe(false)
    vi.useRealTimers()
  }
  expect(readdirSync(userDataDir).filter((name) => name.endsWith('.tmp'))).toEqual([])

  const long = new Date(Date.now() - day)
  let pieces = 0
  // Each pause dates both files a day back, so freshness no longer answers and only growth shows a
  // writer.
  pause.mockImplementation(async () => {
    if (pieces < 3) writeFileSync(film, 'film'.repeat(++pieces + 1))
    for (const path of [film, mark]) utimesSync(path, long, long)
  })
  // This call adds the first piece and the old dates. `isGivenUp` then pauses three times: two see
  // growth, the last sees none. That makes 3 pieces in 4 calls.
  await pause()
  expect(await isGivenUp(film)).toBe(true)
  expect([pieces, pause.mock.calls.length]).toEqual([3, 4])
  rmSync(mark)
})

test('other machines see by the mark that a paused take is still recorded', async () => {
  // Faked before `add`, which creates the interval. Other timers stay real, as `eventually` waits
  // for actual disk work.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  try {
    filesInWork.add(film)
    const text = await eventually(() => readFileSync(mark, 'utf8'))
    utimesSync(mark, 0, 0)
    vi.advanceTimersByTime(3_600_000)
    await eventually(() => expect(statSync(mark).mtimeMs).toBeGreaterThan(Date.now() - 60_000))
    // A refresh only writes the first brace over itself.
    expect(readFileSync(mark, 'utf8')).toBe(text)
    filesInWork.delete(film)
    expect(vi.getTimerCount()).toBe(0)
  } finally {
    vi.useRealTimers()
  }
})

test('a file is in work as long as the process lives that marked it, in whichever Tavrix and on whichever machine', async () => {
  writeFileSync(film, 'film')
  expect(await isInWork(film)).toBe(false)
  filesInWork.add(film)
  const own = JSON.parse(await eventually(() => readFileSync(mark, 'utf8')))
  expect(await isInWork(film)).toBe(true)
  filesInWork.delete(film)
  await eventually(() => expect(existsSync(mark)).toBe(false))

  const other = spawn('sleep', ['600'])
  try {
    const hours = (count: number) => new Date(Date.now() - count * 3_600_000)
    // Cutting after `) ` removes the number and the name, so position 19 is the 22nd field, the
    // start time.
    const started = readFileSync(`/proc/${other.pid}/stat`, 'utf8').split(') ')[1].split(' ')[19]
    const ended = spawnSync('true').pid
    // Age decides only for another machine: 1 hour is in work, 9 are not. Here a living process
    // counts after 9 hours, and a number with a different start time does not.
    for (const [who, content, changed, expected] of [
      ['another Tavrix', { ...own, process: other.pid, started }, hours(9), true],
      ['one that was killed', { ...own, process: ended }, hours(0), false],
      ['one whose number another program has now', { ...own, process: other.pid, started: '1' }, hours(0), false],
      ['an earlier run with the number of this one', { ...own, started: '1' }, hours(0), false],
      ['another machine', { ...own, machine: 'another', process: ended }, hours(1), true],
      ['another machine, given up', { ...own, machine: 'another', process: other.pid }, hours(9), false],
      ['an earlier version', null, hours(0), false],
    ] as const) {
      writeFileSync(mark, content ? JSON.stringify(content) : '')
      // Both, because the younger of the two would decide.
      for (const path of [film, mark]) utimesSync(path, changed, changed)
      expect(await isInWork(film), who).toBe(expected)
    }
  } finally {
    other.kill()
  }
})
