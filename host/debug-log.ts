// The plain-text log of the current run, which bug reports attach. Writing a line never fails for the caller.

import { appendFileSync, closeSync, fstatSync, mkdirSync, openSync, readdirSync, readSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { USER_DATA_DIR } from './storage/folders'

/** Host events, editor actions reported by pages, lines of a connected browser extension. */
export type DebugLogTag = 'rec' | 'editor' | 'ext'

const MAX_SESSION_LOGS = 20

let debugLogOpened = false
let findActiveSessionId: () => string | null = () => null

export const getDebugLogPath = () => join(USER_DATA_DIR, 'wrenlow-debug.log')
const sessionLogsDir = () => join(USER_DATA_DIR, 'wrenlow-session-logs')
export const getSessionLogPath = (sessionId: string) => join(sessionLogsDir(), `${sessionId}.log`)

/** While the function names a capture session, each line also goes to that session's own log. */
export function logIntoSession(findActive: () => string | null): void {
  findActiveSessionId = findActive
}

export function appendDebugLog(tag: DebugLogTag, text: string): void {
  try {
    const time = new Date().toISOString()
    const entry = `[${time}] [${tag}] ${text}\n`
    if (!debugLogOpened) {
      mkdirSync(USER_DATA_DIR, { recursive: true })
      writeFileSync(getDebugLogPath(), `=== Wrenlow debug log — session opened ${time} ===\n`)
      debugLogOpened = true
    }
    appendFileSync(getDebugLogPath(), entry)
    const sessionId = findActiveSessionId()
    if (sessionId) appendFileSync(getSessionLogPath(sessionId), entry)
  } catch {
    // A full disk only loses lines.
  }
}

/** The last bytes of the log; empty when there is none. */
export function readDebugLogTail(maxBytes: number): string {
  let file: number | null = null
  try {
    file = openSync(getDebugLogPath(), 'r')
    const size = fstatSync(file).size
    const tail = Buffer.alloc(Math.min(size, Math.max(0, maxBytes)))
    const read = readSync(file, tail, 0, tail.length, size - tail.length)
    return tail.toString('utf8', 0, read)
  } catch {
    return ''
  } finally {
    if (file !== null) closeSync(file)
  }
}

/** Gives a starting capture session an empty log and lets go of the oldest ones. */
export function resetSessionLog(sessionId: string): void {
  try {
    mkdirSync(sessionLogsDir(), { recursive: true })
    const newestFirst = readdirSync(sessionLogsDir())
      .filter((name) => name.endsWith('.log'))
      .map((name) => ({ path: join(sessionLogsDir(), name), modifiedMs: statSync(join(sessionLogsDir(), name)).mtimeMs }))
      .sort((one, other) => other.modifiedMs - one.modifiedMs)
    for (const { path } of newestFirst.slice(MAX_SESSION_LOGS - 1)) rmSync(path)
    writeFileSync(getSessionLogPath(sessionId), '')
  } catch {
    // The session goes on without a log of its own.
  }
}
