// A copy of a recording that is small enough to be sent along with every report.

import { join, parse } from 'node:path'
import { errorText } from '../../bridge/error-text'
import { runProgram } from '../../desktop/run-program'
import { inputOf } from '../media/ffmpeg'
import { saysDiskFull } from '../storage/plain-failure'
import { withTempFolder } from '../storage/temp-folders'

/** FFmpeg tells twice a second how far it is. A copy may take as long as its recording needs, but not stand still. */
const STANDSTILL_MS = 60_000
const LONGEST_ERROR = 160

/** At most 720 lines, at the recording's own pace. */
const replayArgs = (inputPath: string, outputPath: string) => [
  '-y', ...inputOf(inputPath), '-map', '0:v:0', '-map', '0:a?', '-vf', "scale=-2:'trunc(min(720,ih)/2)*2'", '-fps_mode', 'passthrough',
  '-c:v', 'libx264', '-preset', 'veryfast', '-crf', '30', '-pix_fmt', 'yuv420p', '-c:a', 'aac', '-b:a', '64k', '-movflags', '+faststart', outputPath,
]

/** Hands the copy to `use` and takes it away afterwards. Rejects with why there is none. */
export function withReplayCopy<Result>(ffmpegPath: string, inputPath: string, use: (copyPath: string) => Promise<Result>): Promise<Result> {
  return withTempFolder('replay', async (folder) => {
    const copyPath = join(folder, `${parse(inputPath).name}.replay.mp4`)
    await makeReplayCopy(ffmpegPath, inputPath, copyPath)
    return use(copyPath)
  })
}

async function makeReplayCopy(ffmpegPath: string, inputPath: string, copyPath: string): Promise<void> {
  const standstill = new AbortController()
  const limit = setTimeout(() => standstill.abort(), STANDSTILL_MS)
  try {
    const run = await runProgram(ffmpegPath, replayArgs(inputPath, copyPath), { signal: standstill.signal, onErrorText: () => limit.refresh() })
    // It reports success also when the disk has no room for the end of the file.
    if (saysDiskFull(run.stderr)) throw new Error('the disk is full')
    if (run.code !== 0) throw new Error(run.stderr.trim().split(/[\r\n]+/).pop())
  } catch (error) {
    const reason = standstill.signal.aborted ? 'it stood still' : errorText(error)
    throw new Error(`replay copy failed: ${reason.slice(0, LONGEST_ERROR)}`, { cause: error })
  } finally {
    clearTimeout(limit)
  }
}
