// How an export is encoded, read so that the cards before and after it are encoded alike.

import type { ClipColors } from './clip-colors'
import { colorsIn, frameRateIn, probeMedia } from './media-probe'

const FALLBACK_FRAME_RATE = 30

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

/** FFprobe and x264 name profiles differently; x264 ends at a name that it doesn't know. */
function encoderProfile(profile: unknown): string {
  const name = String(profile).toLowerCase()
  if (name === 'constrained baseline') return 'baseline'
  return ['baseline', 'main', 'high'].includes(name) ? name : 'high'
}

export async function probeClipParams(path: string): Promise<ClipEncodeParams> {
  const { video, audio } = await probeMedia(path)
  if (!video) throw new Error('No video stream found in export')
  const level = Number(video.level)
  return {
    width: video.width ?? 0,
    height: video.height ?? 0,
    fps: frameRateIn(video.r_frame_rate) ?? FALLBACK_FRAME_RATE,
    profile: encoderProfile(video.profile),
    level: level >= 10 ? (level / 10).toFixed(1) : level > 0 ? String(level) : '',
    pixFmt: typeof video.pix_fmt === 'string' ? video.pix_fmt : 'yuv420p',
    colors: colorsIn(video),
    hasAudio: audio !== undefined,
    isAacLc: audio?.codec_name === 'aac' && audio.profile === 'LC',
    // Without sound of its own a film takes that of its cards as it comes.
    audioSampleRate: Number(audio?.sample_rate) || 48_000,
    audioChannels: audio?.channels || 2,
  }
}
