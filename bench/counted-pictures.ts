// What the recording benchmarks film, and how they count it.

import { execFileSync, spawn, type ChildProcess } from 'node:child_process'
import { join } from 'node:path'
import { pause, TestScreen } from '../e2e/support/screen'

export const SIZE = { width: 1920, height: 1080 }
/**
 * The counter is a strip of 16 squares, 256 by 16 pixels, in the bottom left corner.
 * `moving-screen.ts` is started with the same numbers that `distinctPictures` crops by, so both
 * ends follow a change here.
 */
const COUNTER = { square: 16, bits: 16 }

/** A full screen that never shows the same picture twice. */
export async function openMovingScreen(): Promise<{ screen: TestScreen; close(): Promise<void> }> {
  const screen = await TestScreen.open({ ...SIZE, windowManager: false })
  const content: ChildProcess = spawn(process.execPath,
    ['--import', 'tsx', join(import.meta.dirname, 'moving-screen.ts'), ...[SIZE.width, SIZE.height, COUNTER.square, COUNTER.bits].map(String)],
    { env: screen.environment, stdio: ['ignore', 'ignore', 'inherit'] })
  // Nothing reports that the content is on the screen, so the wait is a fixed one.
  await pause(1500)
  return {
    screen,
    async close() {
      content.kill()
      await screen.close()
    },
  }
}

/** Pictures that differ, for each whole second of the video. */
export function distinctPictures(path: string): number[] {
  const { square, bits } = COUNTER
  // Packets are listed in decoding order, which differs from the order of showing where a film has
  // B-frames. Sorted, the nth time belongs to the nth picture that FFmpeg puts out.
  const times = execFileSync('ffprobe', ['-v', 'error', '-select_streams', 'v:0', '-show_entries', 'packet=pts_time', '-of', 'csv=p=0', path],
    { encoding: 'utf8', maxBuffer: 1 << 28 }).split('\n').filter(Boolean).map(parseFloat).sort((one, other) => one - other)
  // Averaging over its area turns each square into one grey byte, so a picture is 16 bytes.
  // `passthrough` neither repeats nor drops pictures, which would shift them against `times`.
  const pixels = execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-vf',
    `crop=${bits * square}:${square}:0:${SIZE.height - square},scale=${bits}:1:flags=area`,
    '-vsync', 'passthrough', '-f', 'rawvideo', '-pix_fmt', 'gray', '-'], { maxBuffer: 1 << 28 })
  const counts = new Map<number, Set<string>>()
  times.forEach((time, picture) => {
    // The small addition puts a time that was rounded down, such as 2.9999995, into second 3.
    const second = Math.floor(time + 1e-6)
    const shown = [...pixels.subarray(picture * bits, (picture + 1) * bits)].map((value) => (value > 128 ? 1 : 0)).join('')
    counts.set(second, (counts.get(second) ?? new Set()).add(shown))
  })
  // The last second is left out, as it may be cut short: a film of 3.5 seconds gives three
  // numbers. A second without a picture has no entry, so it shows up as a missing number and not
  // as a 0.
  return [...counts].sort(([one], [other]) => one - other).slice(0, -1).map(([, pictures]) => pictures.size)
}
