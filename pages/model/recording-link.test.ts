import { expect, test } from 'vitest'
import { matchRecordingToEvents } from './recording-link'

test.each([
  ['/films/recording-1700000000000.mp4', 1_700_000_030_000, 'same'],
  ['C:\\films\\recording-1700000000000.MOV', 1_699_999_970_000, 'same'],
  ['/films/recording-1700000000000.mp4', 1_700_000_030_001, 'other-recording'],
  ['/films/recording-1700000000000.mp4', null, 'unknown'],
  ['/films/recording-1700000000000-webcam.mp4', 1_700_000_000_000, 'unknown'],
  ['/films/holiday.mp4', 1_700_000_000_000, 'unknown'],
  [null, 1_700_000_000_000, 'unknown'],
] as const)('steps of %s whose picture began at %s: %s', (path, startedAt, match) => {
  expect(matchRecordingToEvents(path, startedAt)).toBe(match)
})
