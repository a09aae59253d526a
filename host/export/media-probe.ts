// What FFmpeg prints about a video, read for the planning of an export.

import type { SuccessResult } from '../../bridge/records'
import type { NativeVideoMetadata } from '../../bridge/export-records'
import { runProgram } from '../../desktop/run-program'
import { errorText } from '../../bridge/error-text'
import { getFfmpegPath, inputOf, printedDuration } from '../media/ffmpeg'
import { approveNativeInputPath } from './native-input-path'

const FALLBACK_FRAME_RATE = 60

const numberIn = (text: string, pattern: RegExp) => {
  const found = pattern.exec(text)?.[1]
  return found === undefined ? undefined : Number(found)
}

/** Null when the text tells no length or no picture. */
export function parseNativeVideoMetadata(text: string): NativeVideoMetadata | null {
  const duration = printedDuration(text)
  const start = numberIn(text, /Duration:\s*[\d:.]+,\s*start:\s*(-?\d+(?:\.\d+)?)/i)
  const lines = text.split(/\r?\n/)
  const videoLine = lines.find((line) => /\bVideo:/i.test(line))
  const size = videoLine && /,\s+(\d{2,5})x(\d{2,5})(?=[,\s]|$)/.exec(videoLine)
  if (!(duration > 0) || start === undefined || !videoLine || !size || !Number(size[1]) || !Number(size[2])) return null

  const audioLine = lines.find((line) => /\bAudio:/i.test(line))
  const codecIn = (line: string, kind: RegExp) => kind.exec(line)?.[1].trim() || 'unknown'
  const frameRate = numberIn(videoLine, /,\s*(\d+(?:\.\d+)?)\s*fps\b/i) ?? numberIn(videoLine, /,\s*(\d+(?:\.\d+)?)\s*tbr\b/i)
  return {
    width: Number(size[1]),
    height: Number(size[2]),
    duration,
    mediaStartTime: start,
    streamStartTime: numberIn(videoLine, /\bstart:?\s*(-?\d+(?:\.\d+)?)/i) ?? start,
    streamDuration: duration,
    frameRate: frameRate || FALLBACK_FRAME_RATE,
    codec: codecIn(videoLine, /\bVideo:([^,]*)/i),
    ...(/displaymatrix: rotation of -?(?!0+\.0+ )\d/i.test(text) && { isTurned: true }),
    hasAudio: audioLine !== undefined,
    ...(audioLine !== undefined && {
      audioCodec: codecIn(audioLine, /\bAudio:([^,]*)/i),
      audioSampleRate: numberIn(audioLine, /,\s*(\d+)\s*Hz/i),
    }),
  }
}

export async function readNativeVideoMetadata(ffmpegPath: string, filePath: string, signal?: AbortSignal): Promise<NativeVideoMetadata> {
  // Without an output FFmpeg prints what it found and ends with an error.
  const run = await runProgram(ffmpegPath, ['-hide_banner', ...inputOf(filePath)], { timeLimitMs: 30_000, maxOutputBytes: 4 * 1024 * 1024, signal })
  const metadata = parseNativeVideoMetadata(`${run.stdout}\n${run.stderr}`)
  if (!metadata) throw new Error('Unable to parse native video metadata from FFmpeg output')
  return metadata
}

export async function probeNativeVideoMetadata(filePath: unknown): Promise<SuccessResult<{ metadata?: NativeVideoMetadata }>> {
  try {
    const path = await approveNativeInputPath(filePath, 'Native metadata probe')
    return { success: true, metadata: await readNativeVideoMetadata(getFfmpegPath(), path) }
  } catch (error) {
    console.warn('[probe-native-video-metadata] Failed:', error)
    return { success: false, error: errorText(error) }
  }
}
