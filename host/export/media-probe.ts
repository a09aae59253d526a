// What a media file holds, read by one run of FFprobe for everybody who plans with it: clips, proxies, the editor's bands.

import type { SuccessResult } from '../../bridge/records'
import type { NativeVideoMetadata } from '../../bridge/export-records'
import { runProgram } from '../../desktop/run-program'
import { errorText } from '../../bridge/error-text'
import { getFfprobePath, inputOf, measureLengthSec } from '../media/ffmpeg'
import type { ClipColors } from './clip-colors'
import { approveNativeInputPath } from './native-input-path'

const PROBE_LIMIT_MS = 30_000
const FALLBACK_FRAME_RATE = 60

export interface ProbedStream {
  codec_type?: string
  codec_name?: string
  profile?: unknown
  level?: unknown
  pix_fmt?: unknown
  width?: number
  height?: number
  r_frame_rate?: string
  avg_frame_rate?: string
  start_time?: string
  duration?: string
  sample_rate?: string
  channels?: number
  color_space?: string
  color_primaries?: string
  color_transfer?: string
  color_range?: string
  disposition?: { attached_pic?: number }
  side_data_list?: { rotation?: number }[]
  tags?: { alpha_mode?: string }
}

export interface ProbedMedia {
  /** Up to the end of the longest track; 0 when the file doesn't tell. */
  statedSec: number
  startSec: number
  /** The first one that is no picture of a cover. */
  video?: ProbedStream
  audio?: ProbedStream
}

const entries = [
  'format=duration,start_time',
  'stream=codec_type,codec_name,profile,level,pix_fmt,width,height,r_frame_rate,avg_frame_rate,start_time,duration,sample_rate,channels,color_space,color_primaries,color_transfer,color_range',
  'stream_disposition=attached_pic',
  'stream_side_data=rotation',
  'stream_tags=alpha_mode',
].join(':')

const secondsIn = (text: string | undefined) => Number(text) || 0

/** How long a file plays from its first moment on, which may be any time; 0 when it doesn't tell. Some formats state only their end. */
function statedLength(streams: ProbedStream[], startSec: number, endSec: number): number {
  const ends = streams.filter(({ duration }) => secondsIn(duration) > 0).map(({ start_time, duration }) => secondsIn(start_time) + secondsIn(duration))
  const lastSec = ends.length > 0 ? Math.max(...ends) : endSec
  return lastSec > 0 ? lastSec - startSec : 0
}

export async function probeMedia(path: string, signal?: AbortSignal): Promise<ProbedMedia> {
  const run = await runProgram(getFfprobePath(), ['-v', 'error', '-show_entries', entries, '-of', 'json', ...inputOf(path)], { timeLimitMs: PROBE_LIMIT_MS, signal })
  if (run.code !== 0) throw new Error(`ffprobe exited ${run.code}: ${run.stderr}`)
  const { streams = [], format = {} } = JSON.parse(run.stdout) as { streams?: ProbedStream[]; format?: { duration?: string; start_time?: string } }
  const startSec = secondsIn(format.start_time)
  return {
    statedSec: statedLength(streams, startSec, secondsIn(format.duration)),
    startSec,
    video: streams.find(({ codec_type, disposition }) => codec_type === 'video' && !disposition?.attached_pic),
    audio: streams.find(({ codec_type }) => codec_type === 'audio'),
  }
}

/** None when the file is not there or holds nothing to hear. */
export async function countSoundChannels(path: string): Promise<number> {
  const media = await probeMedia(path).catch(() => null)
  return media?.audio?.channels ?? 0
}

/** What a packet of sound holds, in samples. */
const packetSamples = (codec: string, rate: number) => ({ aac: 1024, alac: 4096, mp3: rate < 32_000 ? 576 : 1152 })[codec] ?? NaN

const UNNOTICED_SEC = 0.03

/**
 * Whether the sound of a file is where the count of its samples puts it. Many players go by that count alone, and play what
 * follows a gap too early.
 */
export async function isSoundInStep(path: string, signal?: AbortSignal): Promise<boolean> {
  const wanted = ['-select_streams', 'a:0', '-show_entries', 'packet=pts_time:stream=codec_name,sample_rate', '-of', 'csv']
  // Every packet of the file is read, and makes a line.
  const { stdout } = await runProgram(getFfprobePath(), ['-v', 'error', ...wanted, ...inputOf(path)], { maxOutputBytes: 2 ** 28, signal })
  const lines = stdout.trim().split('\n').map((line) => line.split(','))
  const [, codec = '', rate = ''] = lines.find(([kind]) => kind === 'stream') ?? []
  const timesSec = lines.flatMap(([kind, time]) => (kind === 'packet' ? [Number(time)] : []))
  const lengthSec = packetSamples(codec, Number(rate)) / Number(rate)
  // A packet of HE-AAC gives twice as many.
  const stepSec = timesSec[1] - timesSec[0] > 1.5 * lengthSec ? 2 * lengthSec : lengthSec
  return !timesSec.some((atSec, index) => Math.abs(atSec - timesSec[0] - index * stepSec) > UNNOTICED_SEC)
}

/** Undefined where the rate is not told: "0/0". */
export function frameRateIn(rate = ''): number | undefined {
  const [frames, seconds = 1] = rate.split('/').map(Number)
  const fps = frames / seconds
  return fps > 0 && Number.isFinite(fps) ? fps : undefined
}

const frameRateOf = ({ avg_frame_rate, r_frame_rate }: ProbedStream) => frameRateIn(avg_frame_rate) ?? frameRateIn(r_frame_rate) ?? FALLBACK_FRAME_RATE

const told = (value: string | undefined) => (value && value !== 'unknown' && value !== 'reserved' ? value : undefined)

export const colorsIn = ({ color_space, color_primaries, color_transfer, color_range }: ProbedStream): ClipColors =>
  ({ matrix: told(color_space), primaries: told(color_primaries), transfer: told(color_transfer), range: told(color_range) })

/** Fails for a file without pictures. */
export async function probeVideo(path: string, signal?: AbortSignal) {
  const { statedSec, video, ...media } = await probeMedia(path, signal)
  if (!video?.width || !video.height) throw new Error('There is no picture in this file')
  // What was streamed or piped states no length. Its last picture begins where the counting ends.
  const lengthSec = statedSec || (await measureLengthSec(path)) + 1 / frameRateOf(video)
  return { ...media, video: { ...video, width: video.width, height: video.height }, lengthSec }
}

export async function readNativeVideoMetadata(path: string, signal?: AbortSignal): Promise<NativeVideoMetadata> {
  const { lengthSec: duration, startSec, video, audio } = await probeVideo(path, signal)
  return {
    width: video.width,
    height: video.height,
    duration,
    mediaStartTime: startSec,
    streamStartTime: secondsIn(video.start_time ?? String(startSec)),
    streamDuration: duration,
    frameRate: frameRateOf(video),
    codec: video.codec_name ?? 'unknown',
    ...(video.side_data_list?.some(({ rotation }) => rotation) && { isTurned: true }),
    hasAudio: audio !== undefined,
    ...(audio && { audioCodec: audio.codec_name ?? 'unknown', audioSampleRate: Number(audio.sample_rate) || undefined }),
  }
}

export async function probeNativeVideoMetadata(filePath: unknown): Promise<SuccessResult<{ metadata?: NativeVideoMetadata }>> {
  try {
    const path = await approveNativeInputPath(filePath, 'Native metadata probe')
    return { success: true, metadata: await readNativeVideoMetadata(path) }
  } catch (error) {
    console.warn('[probe-native-video-metadata] Failed:', error)
    return { success: false, error: errorText(error) }
  }
}
