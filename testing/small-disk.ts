import { spawnSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { onTestFinished } from 'vitest'

/** A disk that is soon full, in place of a folder and until the running test has ended. False where this user may not mount one. */
export function mountSmallDisk(folder: string, size: string): boolean {
  mkdirSync(folder, { recursive: true })
  if (spawnSync('mount', ['-t', 'tmpfs', '-o', `size=${size}`, 'tmpfs', folder]).status !== 0) return false
  // Goes also when the test has failed or run out of time, and files on it are still open.
  onTestFinished(() => void spawnSync('umount', ['-l', folder]))
  return true
}
