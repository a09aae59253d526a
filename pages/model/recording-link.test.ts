/*
 * Checks whether recorded steps belong to a video, judged by the start time in its file name or by
 * the name of the take.
 */
import { expect, test } from 'vitest'
import { matchRecordingToEvents } from './recording-link'

// A difference of 30 000 ms either way still matches, one more does not. A suffix after the number
// makes the name say nothing.
test.each([
  ['/films/recording-1700000000000.mp4', 1_700_000_030_000, 'same'],
  ['C:\\films\\recording-1700000000000.MOV', 1_699_999_970_000, 'same'],
  ['/films/recording-1700000000000.mp4', 1_700_000_030_001, 'other-recording'],
  ['/films/recording-1700000000000.mp4', null, 'unknown'],
  ['/films/recording-1700000000000-webcam.mp4', 1_700_000_000_000, 'unknown'],
  ['/films/holiday.mp4', 1_700_000_000_000, 'unknown'],
  [null, 1_700_000_000_000, 'unknown'],
] as const)('steps of %s whose picture began at %s: %s', (path, videoStartedAt, match) => {
  expect(matchRecordingToEvents(path, { videoStartedAt })).toBe(match)
})

test.each([
  ['/films/recording-1700000000000.mp4', 'same'],
  ['/moved/recording-1700000000000.mp4', 'same'],
  // A retake, begun ten seconds later.
  ['/films/recording-1700000010000.mp4', 'other-recording'],
  ['/films/holiday.mp4', 'unknown'],
] as const)('what names its take, found beside %s: %s', (path, match) => {
  // The take's name outweighs the time: the retake is only 5 s off, yet counts as another
  // recording.
  expect(matchRecordingToEvents(path, { takeName: 'recording-1700000000000', videoStartedAt: 1_700_000_005_000 })).toBe(match)
})
