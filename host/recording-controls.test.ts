/*
 * Counts the keep-awake reasons held while a recording state change is played through.
 */
import '../testing/own-user-data'
import { expect, test } from 'vitest'
import type { Desktop } from '../desktop/desktop'
import { handleRecordingStateChange } from './recording-controls'
import { useDesktop } from './running-desktop'

test('the machine neither sleeps nor locks its screen while it records, and may afterwards', () => {
  const reasons = new Set<string>()
  const keepAwake = (reason: string) => {
    reasons.add(reason)
    // The code under test keeps this function and calls it at the next change, which empties the
    // set.
    return () => { reasons.delete(reason) }
  }
  useDesktop({ system: { keepAwake } } as unknown as Desktop)
  handleRecordingStateChange(true, 'Screen 1')
  expect(reasons.size).toBe(1)
  handleRecordingStateChange(false, 'Screen 1')
  expect(reasons.size).toBe(0)
})
