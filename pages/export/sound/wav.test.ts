import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { wavHeader } from './wav'

test('the sound of a film of seven hours is read to its end', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrix-wav-'))
  const path = join(folder, 'long.wav')
  try {
    const rate = 48_000
    const seconds = 7 * 3600
    writeFileSync(path, wavHeader(rate, rate * seconds))
    // Nothing of it takes any room on the disk.
    truncateSync(path, 44 + rate * seconds * 4)
    // With a wrong size FFmpeg looks for more within the sound, and hardly ever comes to an end.
    const length = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', path], { encoding: 'utf8', timeout: 60_000 })
    expect(Number(length)).toBe(seconds)
  } finally {
    rmSync(folder, { recursive: true })
  }
})
