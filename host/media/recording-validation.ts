/*
 * Decides whether a recording can be played: the file's kind and size are checked first because
 * that costs next to nothing, then FFmpeg decodes one frame, and the text it prints yields the
 * stream check and the length.
 */
import { stat } from '../storage/answering-files'
import { inputOf, printedDuration, runFfmpeg } from './ffmpeg'

const SMALLEST_PLAYABLE_BYTES = 1024

export interface ValidRecording {
  fileSizeBytes: number
  durationSeconds: number
}

/** Makes sure that a recording can be opened and shows a picture; rejects with what is wrong with it. */
export async function validateRecording(path: string): Promise<ValidRecording> {
  const status = await stat(path)
  if (!status.isFile()) throw new Error(`Recorded output is not a file: ${path}`)
  if (status.size === 0) throw new Error(`Recorded output is empty: ${path}`)
  if (status.size < SMALLEST_PLAYABLE_BYTES) {
    throw new Error(`Recorded output is too small to contain playable video (${status.size} bytes): ${path}`)
  }

  // The null output writes no file, and one frame spares decoding the rest. A recording without a
  // picture already fails here, because `0:v:0` must match a stream.
  const oneFrame = ['-hide_banner', ...inputOf(path), '-map', '0:v:0', '-frames:v', '1', '-f', 'null', '-']
  const run = await runFfmpeg(oneFrame, 20_000)
  if (run.code !== 0) throw new Error(run.stderr.trim() || `Recorded output could not be decoded: ${path}`)
  if (!/Stream #.*Video:/i.test(run.stderr)) {
    throw new Error(`Recorded output does not contain a readable video stream: ${path}`)
  }
  const durationSeconds = printedDuration(run.stderr)
  // Put as a negation so that NaN is refused along with zero.
  if (!(durationSeconds > 0)) throw new Error(`Recorded output has an invalid duration: ${path}`)
  return { fileSizeBytes: status.size, durationSeconds }
}
