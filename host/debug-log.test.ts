/*
 * Exercises the run log and the session logs on real files in one temporary folder, which the
 * tests share and which goes at the end. Each test imports the module afresh, because whether the
 * log was opened, and which session is active, is module state.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'

const folder = mkdtempSync(join(tmpdir(), 'tavrix-log-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

beforeEach(() => {
  vi.stubEnv('TAVRIX_USER_DATA_DIR', folder)
  vi.resetModules()
})

test('a run starts its log afresh, with the lines of a capture session also in a log of their own', async () => {
  writeFileSync(join(folder, 'wrenlow-debug.log'), 'the last run\n')
  const log = await import('./debug-log')
  log.appendDebugLog('rec', 'one')
  log.resetSessionLog('session')
  log.logIntoSession(() => 'session')
  log.appendDebugLog('editor', 'two')
  const lines = readFileSync(log.getDebugLogPath(), 'utf8').split('\n')
  // The heading and the first entry come from the same call and carry the same time, so one match
  // serves both.
  const time = /^\[(.*?)\]/.exec(lines[1])![1]
  expect(lines).toEqual([
    `=== Wrenlow debug log — session opened ${time} ===`, `[${time}] [rec] one`, expect.stringMatching(/^\[\S+Z\] \[editor\] two$/), '',
  ])
  // The first line was written before a session was named, so only the second is here.
  expect(readFileSync(log.getSessionLogPath('session'), 'utf8')).toBe(`${lines[2]}\n`)
  expect(log.readDebugLogTail(5)).toBe(' two\n')
  expect(log.readDebugLogTail(1e6)).toHaveLength(lines.join('\n').length)
})

test('keeps the newest session logs', async () => {
  const logs = join(folder, 'wrenlow-session-logs')
  mkdirSync(logs, { recursive: true })
  for (let age = 1; age <= 25; age += 1) {
    const path = join(logs, `old-${age}.log`)
    writeFileSync(path, '')
    // A higher age means an older file: old-1 is the newest.
    utimesSync(path, 1e9 - age, 1e9 - age)
  }
  // Left by the first test, it would be newer than these and take one of the 19 places.
  rmSync(join(logs, 'session.log'), { force: true })
  const log = await import('./debug-log')
  log.resetSessionLog('new')
  // Room is made for the new log before it is written: 19 of 25 stay, old-20 to old-25 go, and
  // new.log makes 20.
  expect(readdirSync(logs).sort()).toEqual([...Array.from({ length: 19 }, (_, index) => `old-${index + 1}.log`), 'new.log'].sort())
})

test('a folder that cannot be written loses lines, not the caller', async () => {
  vi.stubEnv('TAVRIX_USER_DATA_DIR', '/dev/null/nowhere')
  vi.resetModules()
  const log = await import('./debug-log')
  log.appendDebugLog('rec', 'lost')
  expect(log.readDebugLogTail(100)).toBe('')
})
