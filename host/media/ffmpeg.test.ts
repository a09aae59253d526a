import { userDataDir } from '../../testing/own-user-data'
import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { getFfmpegPath, getFfprobePath, inputOf, printedDuration, runFfmpeg } from './ffmpeg'

const shipped = join(userDataDir, 'shipped')
vi.mock('./native-programs', () => ({ getBundledBinPath: (name: string) => join(shipped, name) }))

test.each(['mp4', 'mov', 'webm', 'mkv', 'avi', 'wmv', 'flv', 'ts', 'mpg', 'wav', 'mp3', 'ogg', 'flac', 'm4a', 'aac', 'aiff', 'gif', 'png', 'jpg', 'webp', 'bmp'])(
  'films, sounds and pictures are read: %s', async (extension) => {
    const path = join(userDataDir, `media.${extension}`)
    const codec = extension === 'webm' ? ['-c:v', 'libvpx', '-c:a', 'libopus'] : []
    const isPicture = ['png', 'jpg', 'webp', 'bmp'].includes(extension)
    const length = isPicture ? ['-frames:v', '1', '-update', '1'] : ['-t', '0.2']
    execFileSync('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', 'testsrc=s=64x64:r=25', '-f', 'lavfi', '-i', 'sine=r=44100', ...codec, ...length, path])
    expect((await runFfmpeg([...inputOf(path), '-f', 'null', '-'], 20_000)).code).toBe(0)
  })

test('a playlist is not read, as it names further files', async () => {
  const named = join(userDataDir, 'private.mp3')
  execFileSync('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', 'sine=d=1', named])
  const lists = {
    'sound.bin': `#EXTM3U\n#EXT-X-TARGETDURATION:10\n#EXTINF:1.0,\nfile://${named}\n#EXT-X-ENDLIST\n`,
    'film.mp4': `ffconcat version 1.0\nfile '${named}'\n`,
  }
  for (const [name, text] of Object.entries(lists)) {
    const path = join(userDataDir, name)
    writeFileSync(path, text)
    const { code, stderr } = await runFfmpeg([...inputOf(path), '-f', 'null', '-'], 20_000)
    expect([name, code === 0, stderr.includes('Audio: mp3')]).toEqual([name, false, false])
  }
})

test('a shipped program wins over the one on the path, which needs no restart to be found and must know the screen', () => {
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
  // As Python's environments bring it along.
  writeFileSync(install(join(installed, 'ffmpeg')), `#!/bin/sh\necho "Unknown format 'x11grab'." >&2\n`)
  expect(getFfmpegPath()).toMatch(/^\/usr\/.*ffmpeg$/)
  const shippedProgram = install(join(shipped, 'ffmpeg'))
  expect(getFfmpegPath()).toBe(shippedProgram)
})

test('reads the duration that FFmpeg prints', () => {
  expect(printedDuration('  Duration: 01:02:03.50, start: 0.0')).toBe(3723.5)
  expect(printedDuration('  Duration: N/A, start: 0.0')).toBe(0)
})
