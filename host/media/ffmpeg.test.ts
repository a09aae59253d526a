import { userDataDir } from '../../testing/own-user-data'
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { getFfmpegPath, getFfprobePath, printedDuration } from './ffmpeg'

const shipped = join(userDataDir, 'shipped')
vi.mock('./native-programs', () => ({ getBundledBinPath: (name: string) => join(shipped, name) }))

test('a shipped program wins over the one on the path, which needs no restart to be found', () => {
  const installed = join(userDataDir, 'installed')
  for (const folder of [shipped, installed]) mkdirSync(folder)
  const install = (path: string) => {
    writeFileSync(path, '#!/bin/sh\n')
    chmodSync(path, 0o755)
    return path
  }
  vi.stubEnv('PATH', `${installed}:${process.env.PATH}`)
  expect(getFfprobePath()).toMatch(/^\/usr\/.*ffprobe$/)
  const ownProbe = install(join(installed, 'ffprobe'))
  expect(getFfprobePath()).toBe(ownProbe)
  install(join(installed, 'ffmpeg'))
  const shippedProgram = install(join(shipped, 'ffmpeg'))
  expect(getFfmpegPath()).toBe(shippedProgram)
})

test('reads the duration that FFmpeg prints', () => {
  expect(printedDuration('  Duration: 01:02:03.50, start: 0.0')).toBe(3723.5)
  expect(printedDuration('  Duration: N/A, start: 0.0')).toBe(0)
})
