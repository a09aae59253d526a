// How loud a file is over its length, for the waveforms that pages draw. FFmpeg reads only the sound of a film, piece by piece;
// an hour of it makes 700 MB of samples, which are too many to send on.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { getFfmpegPath, inputOf } from './ffmpeg'

/** A third of a millisecond: far shorter than what any waveform shows apart. */
const FRAMES_PER_LEVEL = 16
const LEVELS_PER_PIECE = 32_768

/**
 * The first sound track as a plain WAV that begins with the file: where the track starts later or has holes, it is silent.
 * Titles stay out: one with the word "data" in it would pass for the sound's beginning. The "fifo" lets FFmpeg decode on while the host is busy with something else.
 */
const soundArguments = (path: string) => [
  '-v', 'error', '-copyts', ...inputOf(path), '-map', '0:a:0', '-map_metadata', '-1', '-af', 'aresample=async=1:first_pts=0,asetnsamples=n=32768:p=0',
  '-c:a', 'pcm_s16le', '-f', 'fifo', '-fifo_format', 'wav', '-queue_size', '200', 'pipe:1',
]

/**
 * Answers with 16-bit levels, each the loudest sample of all channels in an equal slice of time. The header tells how many a
 * second has. A file without sound is refused. FFmpeg ends with the answer.
 */
export async function answerSoundLevels(response: ServerResponse, path: string): Promise<void> {
  const ffmpeg = spawn(getFfmpegPath(), soundArguments(path), { stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true })
  response.on('close', () => ffmpeg.kill('SIGKILL'))
  await once(ffmpeg, 'spawn')
  await once(ffmpeg.stdout, 'readable')
  const start = ffmpeg.stdout.read() as Buffer | null
  if (!start) {
    response.writeHead(415).end()
    return
  }
  const channels = start.readUInt16LE(22)
  response.writeHead(200, {
    'Content-Type': 'application/octet-stream',
    'Cache-Control': 'no-cache',
    'Levels-Per-Second': start.readUInt32LE(24) / FRAMES_PER_LEVEL,
  })
  ffmpeg.stdout.unshift(start.subarray(start.indexOf('data') + 8))
  await pipeline(ffmpeg.stdout, (sound: AsyncIterable<Buffer>) => levelsOf(sound, channels * FRAMES_PER_LEVEL), response)
}

async function* levelsOf(sound: AsyncIterable<Buffer>, samplesPerLevel: number): AsyncGenerator<Uint8Array> {
  let levels = new Uint16Array(LEVELS_PER_PIECE)
  let count = 0
  let loudest = 0
  let missing = samplesPerLevel
  let rest: Buffer = Buffer.alloc(0)
  for await (const piece of sound) {
    // A piece may end within a sample.
    const bytes = rest.length > 0 || piece.byteOffset % 2 ? Buffer.concat([rest, piece]) : piece
    const samples = new Int16Array(bytes.buffer, bytes.byteOffset, bytes.length >> 1)
    rest = bytes.subarray(samples.length * 2)
    for (let at = 0; at < samples.length; ) {
      const end = Math.min(samples.length, at + missing)
      missing -= end - at
      for (; at < end; at += 1) {
        const level = Math.abs(samples[at]!)
        if (level > loudest) loudest = level
      }
      if (missing > 0) break
      levels[count] = loudest
      count += 1
      loudest = 0
      missing = samplesPerLevel
      if (count < LEVELS_PER_PIECE) continue
      yield new Uint8Array(levels.buffer)
      levels = new Uint16Array(LEVELS_PER_PIECE)
      count = 0
    }
  }
  if (missing < samplesPerLevel) levels[count++] = loudest
  yield new Uint8Array(levels.buffer, 0, count * 2)
}
