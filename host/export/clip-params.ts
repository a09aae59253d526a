// How an export is encoded, read so that the cards before and after it are encoded alike.

import { getFfprobePath, inputOf } from '../media/ffmpeg'
import { runProgram } from '../../desktop/run-program'
import type { ClipColors } from './clip-colors'

const PROBE_LIMIT_MS = 30_000

export interface ClipEncodeParams {
  width: number
  height: number
  fps: number
  /** One that x264 knows. */
  profile: string
  /** Such as "4.0"; empty leaves it to the encoder. */
  level: string
  pixFmt: string
  colors: ClipColors
  hasAudio: boolean
  /** The one kind of AAC that cards have. */
  isAacLc: boolean
  audioSampleRate: number
  audioChannels: number
}

interface ProbedStream {
  codec_type?: string
  codec_name?: string
  profile?: unknown
  level?: unknown
  pix_fmt?: unknown
  width?: number
  height?: number
  r_frame_rate?: string
  sample_rate?: string
  channels?: number
  color_space?: string
  color_primaries?: string
  color_transfer?: string
  color_range?: string
}

export async function runFfprobe(program: string, args: string[]): Promise<string> {
  const run = await runProgram(program, args, { timeLimitMs: PROBE_LIMIT_MS })
  if (run.code !== 0) throw new Error(`ffprobe exited ${run.code}: ${run.stderr}`)
  return run.stdout
}

async function probeStreams(path: string): Promise<ProbedStream[]> {
  const entries = 'codec_type,codec_name,profile,level,pix_fmt,width,height,r_frame_rate,sample_rate,channels,color_space,color_primaries,color_transfer,color_range'
  const { streams = [] } = JSON.parse(await runFfprobe(getFfprobePath(), ['-v', 'error', '-show_entries', `stream=${entries}`, '-of', 'json', ...inputOf(path)]))
  return streams as ProbedStream[]
}

/** None when the file is not there or holds nothing to hear. */
export async function countSoundChannels(path: string): Promise<number> {
  const streams = await probeStreams(path).catch(() => [])
  return streams.find(({ codec_type }) => codec_type === 'audio')?.channels ?? 0
}

/** FFprobe and x264 name profiles differently; x264 ends at a name that it doesn't know. */
function encoderProfile(profile: unknown): string {
  const name = String(profile).toLowerCase()
  if (name === 'constrained baseline') return 'baseline'
  return ['baseline', 'main', 'high'].includes(name) ? name : 'high'
}

function frameRateOf(rate = ''): number {
  const [frames, seconds = 1] = rate.split('/').map(Number)
  const fps = seconds > 0 ? frames / seconds : frames
  return fps > 0 && Number.isFinite(fps) ? fps : 30
}

const told = (value: string | undefined) => (value && value !== 'unknown' && value !== 'reserved' ? value : undefined)

export async function probeClipParams(path: string): Promise<ClipEncodeParams> {
  const streams = await probeStreams(path)
  const video = streams.find(({ codec_type }) => codec_type === 'video')
  const audio = streams.find(({ codec_type }) => codec_type === 'audio')
  if (!video) throw new Error('No video stream found in export')
  const level = Number(video.level)
  return {
    width: video.width ?? 0,
    height: video.height ?? 0,
    fps: frameRateOf(video.r_frame_rate),
    profile: encoderProfile(video.profile),
    level: level >= 10 ? (level / 10).toFixed(1) : level > 0 ? String(level) : '',
    pixFmt: typeof video.pix_fmt === 'string' ? video.pix_fmt : 'yuv420p',
    colors: {
      matrix: told(video.color_space), primaries: told(video.color_primaries), transfer: told(video.color_transfer), range: told(video.color_range),
    },
    hasAudio: audio !== undefined,
    isAacLc: audio?.codec_name === 'aac' && audio.profile === 'LC',
    // Without sound of its own a film takes that of its cards as it comes.
    audioSampleRate: Number(audio?.sample_rate) || 48_000,
    audioChannels: audio?.channels || 2,
  }
}
