/*
 * Lets a running media server measure files that ffmpeg has just generated, and compares the
 * answered levels with the moments at which their tones sound. `write` makes a file and approves
 * its path, `ask` fetches its levels, and `peaksOf` turns the answer into peaks. Requests need
 * `base`, which is set once the server has started.
 */
import { userDataDir } from '../../testing/own-user-data'
import { execFile } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Desktop } from '../../desktop/desktop'
import { PeakList } from '../../workers/peak-list'
import { useDesktop } from '../running-desktop'
import { approveMediaPath } from './approved-media'
import { buildMediaServerUrl, startMediaServer, stopMediaServer } from './media-server'

const folder = join(userDataDir, 'recordings')
let base: string

beforeAll(async () => {
  await mkdir(folder, { recursive: true })
  useDesktop({ system: { isOwnConnection: async () => true } } as unknown as Desktop)
  base = await startMediaServer('http://127.0.0.1:4321')
})
afterAll(stopMediaServer)

/** Loud from 1 to 1.5 s and from 3 to 3.2 s, half as loud from 4 to 4.5 s, silent else; 5 s long. */
const tones = (channels = 'FL+FR') =>
  `aevalsrc='sin(2*PI*1000*t)*(between(t,1,1.5)+between(t,3,3.2)+0.5*between(t,4,4.5))*0.6':s=48000:d=5,aformat=channel_layouts=${channels}`

async function write(name: string, ...args: string[]): Promise<string> {
  const path = join(folder, name)
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-y', ...args, path])
  approveMediaPath(path)
  return path
}

const ask = (path: string) => fetch(buildMediaServerUrl(base, path).replace('/video?', '/sound-levels?'))

async function peaksOf(path: string) {
  const answer = await ask(path)
  expect(answer.status).toBe(200)
  // The rate may be a fraction: 44100 samples a second in slices of 16 make 2756.25 levels.
  const list = new PeakList(Number(answer.headers.get('Levels-Per-Second')))
  list.add(new Uint16Array(await answer.arrayBuffer()))
  return list.peaks()
}

/**
 * At 7 s the film outlasts even the sound that starts 1.3 s late and ends at 6.3 s, so a length
 * taken from the film would fail the test.
 */
const film = ['-f', 'lavfi', '-i', 'color=s=64x64:r=10:d=7']
const sound = ['-f', 'lavfi', '-i', tones()]

test.each<[name: string, delaySec: number, args: string[]]>([
  ['tones.wav', 0, sound],
  ['one-channel.wav', 0, ['-f', 'lavfi', '-i', tones('mono')]],
  ['surround.wav', 0, ['-f', 'lavfi', '-i', tones('5.1')]],
  ['other-rate.mp3', 0, [...sound, '-ar', '44100']],
  ['tones.webm', 0, [...film, ...sound, '-c:v', 'libvpx', '-c:a', 'libopus']],
  ['tones.mp4', 0, [...film, ...sound]],
  ['later.mp4', 1.3, [...film, '-itsoffset', '1.3', ...sound]],
  ['later.webm', 1.3, [...film, '-itsoffset', '1.3', ...sound, '-c:v', 'libvpx', '-c:a', 'libopus']],
])('%s is loud where its tones are, also when the sound starts later than the film', async (name, delaySec, args) => {
  const { peaks, durationMs } = await peaksOf(await write(name, ...args))
  expect(Math.abs(durationMs / 1000 - delaySec - 5)).toBeLessThan(0.08)
  expect(peaks.length).toBe(Math.floor(durationMs / 2))
  // In later.mp4, second 1.04 of the tones lies at 2340 ms; with 3150 peaks over 6300 ms that is
  // peak 1170.
  const levelAt = (sec: number) => peaks[Math.round(((sec + delaySec) * 1000 * peaks.length) / durationMs)]!
  // Codecs blur the edges by a few hundredths of a second.
  expect([0.9, 1.6, 2.9, 3.3, 3.9, 4.6].map(levelAt).filter((level) => level > 0.05)).toEqual([])
  // The tones are written at 0.6 of full scale, so 0.85 is within reach because peaks are relative
  // to the loudest one.
  expect([1.04, 1.46, 3.04, 3.16].map(levelAt).filter((level) => level < 0.85)).toEqual([])
  expect(levelAt(4.25)).toBeCloseTo(0.5, 1)
})

// The first file is approved but yields no samples; the second, this very source, has not been
// approved and is turned away for that.
test('a film without sound and a file that is no media are refused', async () => {
  expect((await ask(await write('silent.mp4', ...film))).status).toBe(415)
  expect((await ask(import.meta.filename)).status).toBe(403)
})
