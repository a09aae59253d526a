import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** Writes a small video of a moving picture; `arguments_` are FFmpeg's for the output, sound included. */
export async function writeShortVideo(path: string, seconds = 1.5, outputArguments: string[] = []): Promise<void> {
  const picture = `testsrc=size=96x64:rate=10:duration=${seconds}`
  await run('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', picture, ...outputArguments, path])
}
