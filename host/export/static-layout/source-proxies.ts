// The compositors read H.264 in MP4 and MOV, and turn no pictures. Whatever else a recording or a webcam film is gets a copy of that kind first.

import { extname } from 'node:path'
import type { StaticLayoutExportRequest } from '../../../bridge/static-layout-records'
import { clampRange } from '../../../pages/model/values'
import { inputOf } from '../../media/ffmpeg'
import { readNativeVideoMetadata } from '../media-probe'
import { describeProcessFailure, runTrackedProcess } from '../tracked-process'
import { compactDecimal } from './compact-decimal'
import { quietly } from './ffmpeg-layout-args'

/**
 * The path is the original one, with an elapsed time of 0, when no copy was needed.
 */
export interface SourceProxy {
  inputPath: string
  elapsedMs: number
}

const SHORTEST_LIMIT_MS = 5 * 60 * 1000
const HIGHEST_BITRATE = 80_000_000
const FULL_HD_BITRATE = 24_000_000
const FULL_HD_PIXELS_PER_SECOND = 1920 * 1080 * 30

/**
 * Takes the spellings "h264", "H.264", "avc1", "avc3" and "MPEG-4 AVC". The name of an encoder
 * such as "libx264" does not match.
 */
export const isH264 = (codec: string) => /\bh\.?264\b|avc1|avc3|mpeg-4 avc/i.test(codec)
const isReadableContainer = (path: string) => ['.mp4', '.mov'].includes(extname(path).toLowerCase())
const rateOf = ({ frameRate }: StaticLayoutExportRequest) => Math.max(1, Math.round(frameRate))

/**
 * The floor grows with the square root of the pixels per second, not in step with them. A request
 * of 4 Mbit/s for 1920x1080 at 30 gives 24 Mbit/s, since 4.8 is less. At 3840x2160 the root is 2
 * and gives 48, and at 120 frames it is 4, whose 96 is cut to 80.
 */
export function proxyBitrate(request: Pick<StaticLayoutExportRequest, 'bitrate' | 'frameRate'>, width: number, height: number): number {
  const detail = Math.sqrt((width * height * Math.max(1, Math.round(request.frameRate))) / FULL_HD_PIXELS_PER_SECOND)
  return Math.min(HIGHEST_BITRATE, Math.max(Math.round(request.bitrate * 1.2), Math.round(FULL_HD_BITRATE * detail)))
}

/**
 * The peak is a factor: 24 Mbit/s with 1.25 allows 30 at most, over a buffer of two seconds'
 * worth, 48 Mbit.
 */
const atBitrate = (bitrate: number, peak: number) =>
  ['-b:v', String(bitrate), '-maxrate', String(Math.round(bitrate * peak)), '-bufsize', String(2 * bitrate)]

async function encodeProxy(ffmpegPath: string, args: string[], limitMs: number, signal: AbortSignal): Promise<number> {
  const run = await runTrackedProcess(ffmpegPath, [...quietly, ...args], Math.max(SHORTEST_LIMIT_MS, limitMs), { signal })
  // Asked before the outcome of the run, so that a cancel is thrown as the signal's own reason and
  // not as a failure of FFmpeg.
  signal.throwIfAborted()
  if (!run.success) throw new Error(describeProcessFailure(run))
  return run.elapsedMs
}

export async function prepareSourceProxy(ffmpegPath: string, request: StaticLayoutExportRequest, proxyPath: string, signal: AbortSignal): Promise<SourceProxy> {
  const { inputPath } = request
  const source = await readNativeVideoMetadata(inputPath, signal)
  // All three must hold. An H.264 film in another container is encoded anew, and so is an MP4 that
  // players turn.
  if (isH264(source.codec) && isReadableContainer(inputPath) && !source.isTurned) return { inputPath, elapsedMs: 0 }
  const rate = rateOf(request)
  const lengthSec = Math.max(0.001, source.streamDuration)
  // The copy gets a constant frame rate counted from time 0. Its sides are cut to even numbers, as
  // yuv420p halves them for colour: 401x241 becomes 400x240. A key frame comes at least every two
  // seconds. The run may take twice the film's length, which exceeds the five-minute floor only
  // beyond 150 seconds.
  const elapsedMs = await encodeProxy(ffmpegPath, [
    ...inputOf(inputPath), '-map', '0:v:0', '-an', '-t', compactDecimal(lengthSec),
    '-vf', `fps=fps=${rate}:start_time=0,scale=trunc(iw/2)*2:trunc(ih/2)*2,setsar=1,format=yuv420p,setpts=PTS-STARTPTS`,
    '-c:v', 'libx264', '-preset', 'veryfast', '-tune', 'zerolatency', '-g', String(2 * rate),
    ...atBitrate(proxyBitrate(request, source.width, source.height), 1.25), '-pix_fmt', 'yuv420p', '-movflags', '+faststart', proxyPath,
  ], lengthSec * 2000, signal)
  const proxy = await readNativeVideoMetadata(proxyPath, signal)
  const issues = proxyIssues(proxy, lengthSec)
  if (issues.length > 0) throw new Error(`Native source proxy is invalid: ${issues.join('; ')}`)
  console.log('[native-static-layout-export] Prepared H.264 source proxy ', { sourceCodec: source.codec, proxyCodec: proxy.codec, elapsedMs })
  return { inputPath: proxyPath, elapsedMs }
}

/**
 * The copy may fall short by 3% of the length, but by no less than 0.5 and no more than 2 seconds:
 * 0.5 for a film of 10 seconds, 1.2 for 40, 2 for 100. A longer copy is no issue.
 */
function proxyIssues({ codec, duration }: { codec: string; duration: number }, lengthSec: number): string[] {
  return [
    ...(isH264(codec) ? [] : [`proxy codec is not H.264/AVC: ${codec}`]),
    ...(duration + clampRange(0.03 * lengthSec, 0.5, 2) < lengthSec
      ? [`proxy duration ${duration.toFixed(3)}s shorter than expected ${lengthSec.toFixed(3)}s`] : []),
  ]
}

/** Up to where the film shows the webcam, in its own time: cuts make a film shorter than what it is taken from. */
const webcamLength = ({ durationSec, timelineSegments = [], webcamTimeOffsetMs = 0 }: StaticLayoutExportRequest) =>
  Math.max(durationSec, ...timelineSegments.map(({ sourceEndMs }) => sourceEndMs / 1000)) + Math.max(0, -webcamTimeOffsetMs) / 1000

export async function prepareWebcamProxy(ffmpegPath: string, request: StaticLayoutExportRequest, proxyPath: string, signal: AbortSignal): Promise<SourceProxy | null> {
  const { webcamInputPath, bitrate } = request
  if (!webcamInputPath) return null
  // Judged by the file's extension alone; the film is not opened here.
  if (isReadableContainer(webcamInputPath)) return { inputPath: webcamInputPath, elapsedMs: 0 }
  const lengthSec = webcamLength(request)
  // The webcam gets a third of the film's bitrate, held between 2 and 6 Mbit/s: a film of 4 Mbit/s
  // gives 2, one of 12 gives 4. The copy reaches as far as webcamLength says: with a last segment
  // ending at 2500 ms and an offset of -500 ms, that is 3 seconds.
  const elapsedMs = await encodeProxy(ffmpegPath, [
    ...inputOf(webcamInputPath), '-map', '0:v:0', '-an', '-t', compactDecimal(lengthSec),
    '-vf', `scale=trunc(iw/2)*2:trunc(ih/2)*2,setsar=1,fps=${rateOf(request)}`,
    '-c:v', 'libx264', '-preset', 'ultrafast', '-tune', 'zerolatency',
    ...atBitrate(clampRange(Math.round(bitrate / 3), 2_000_000, 6_000_000), 1.2), '-pix_fmt', 'yuv420p', '-movflags', '+faststart', proxyPath,
  ], lengthSec * 1000, signal)
  return { inputPath: proxyPath, elapsedMs }
}
