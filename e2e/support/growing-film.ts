// What lies on the disk of a film, or of a sound track, that is still being recorded.

import { execFile } from 'node:child_process'
import { basename } from 'node:path'
import { promisify } from 'node:util'
import { waitFor } from './screen'

const run = promisify(execFile)

async function writtenSecOf(path: string): Promise<number> {
  const { stdout } = await run('ffprobe', ['-v', 'error', '-show_entries', 'packet=pts_time', '-of', 'csv=p=0', path], { maxBuffer: 1 << 26 })
  return Math.max(0, ...stdout.split('\n').map(parseFloat).filter(Number.isFinite))
}

/** Waits until more than so many seconds of each are there, whenever its recorder began and however late it writes. */
export async function whenWritten(seconds: number, ...paths: string[]): Promise<void> {
  for (const path of paths) {
    await waitFor(`${seconds} s of ${basename(path)}`, async () => await writtenSecOf(path) > seconds, { everyMs: 300 })
  }
}
