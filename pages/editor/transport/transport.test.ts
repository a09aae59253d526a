/*
 * Checks where a skip lands among the marks, and how a project gets its name from its path, or
 * else from its recording's, and how that name reads in a header.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { playedMs } from '../../model/time'
import { headerName, projectDisplayName } from '../projects/project-name'
import { skipTarget } from './transport'

test('skipping leads to the next mark that is not the playhead itself, else five seconds on', () => {
  const marks = [1000, 4000, 9000].map(playedMs)
  const to = (direction: -1 | 1, at: number, among = marks) => skipTarget(direction, playedMs(at), playedMs(10_000), among)
  // From 3960 the mark at 4000 is only 40 ms away, within the 50 that count as the same place, so
  // the skip goes on to 9000.
  expect([to(1, 0), to(1, 3960), to(1, 9000), to(-1, 4040), to(-1, 1000), to(-1, 20, []), to(1, 2000, [])]).toEqual([1000, 9000, 10_000, 1000, 0, 0, 7000])
})

test.each([
  ['/p/demo.tavrix', '/r/x.mp4', 'demo'],
  ['/p/demo.Kestova', null, 'demo'],
  ['/p/demo.lumenfold', null, 'demo'],
  ['C:\\p\\My film v1.2.tavrix', null, 'My film v1.2'],
  [null, '/r/recording-1700000000000.mp4', 'recording-1700000000000'],
  [null, null, ''],
])('the project %s of %s is called "%s"', (projectPath, sourcePath, name) => {
  expect(projectDisplayName(projectPath, sourcePath)).toBe(name)
})

test('an unnamed recording goes by its date', () => {
  // The month's name depends on the language, so it is fixed here and given back afterwards.
  vi.stubGlobal('navigator', { language: 'en-US' })
  onTestFinished(() => void vi.unstubAllGlobals())
  expect(headerName('recording-1700000000000')).toMatch(/Nov/)
  expect(headerName('recording-17')).toBe('recording-17')
})
