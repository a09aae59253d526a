/*
 * Checks the action log, the short forms of times and lists, and the address of a media file. The
 * host is a stub on `window` that each test sets up anew, working, failing or absent.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { EditorActionLog, recordEditorAction } from './action-log'
import { resolveMediaUrl } from './media-url'
import { formatReportSpan, formatTimecodeTenths, summarizeList } from './report-text'

afterEach(() => vi.unstubAllGlobals())

test('the log keeps the last 50 actions, also when the host takes none', () => {
  // Throws at each call, so the entries below are kept in spite of the host.
  const logEditorAction = vi.fn(() => { throw new Error('gone') })
  vi.stubGlobal('window', { wrenlow: { logEditorAction } })
  // This records 51 actions, one more than fits, so `action-0` has to go.
  for (let index = 0; index <= 50; index++) recordEditorAction(`action-${index}`, { index })
  expect(EditorActionLog).toHaveLength(50)
  expect(EditorActionLog[0]).toMatchObject({ action: 'action-1', details: { index: 1 } })
  expect(logEditorAction).toHaveBeenLastCalledWith('action-50', { index: 50 })
  vi.stubGlobal('window', {})
  recordEditorAction('export-start')
  // The field is left out, not set to undefined.
  expect(EditorActionLog.at(-1)).not.toHaveProperty('details')
})

test('times and lists are written short', () => {
  // 59,960 ms rounds to 60.0 seconds, which must carry into the minute.
  expect([61_250, 60_000, -5, 59_960].map(formatTimecodeTenths)).toEqual(['1:01.3', '1:00', '0:00', '1:00'])
  expect(formatReportSpan(0, 1500)).toBe('0:00–0:01.5')
  expect(summarizeList([1, 2, 3, 4, 5, 6, 7, 8, 9, 10], String)).toBe('1, 2, 3, 4, 5, 6, 7, 8, +2 more')
})

test('a media file without an address from the host has its own', async () => {
  // The host refuses, fails, or lacks the function.
  for (const getLocalMediaUrl of [async () => ({ success: false }), async () => { throw new Error() }, undefined]) {
    vi.stubGlobal('window', { appApi: { getLocalMediaUrl } })
    expect(await resolveMediaUrl('/a b.mp4')).toBe('file:///a%20b.mp4')
  }
  vi.stubGlobal('window', { appApi: { getLocalMediaUrl: async () => ({ success: true, url: 'http://x/v' }) } })
  expect(await resolveMediaUrl('/a b.mp4')).toBe('http://x/v')
})
