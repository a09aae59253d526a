import { WorkerVideoEncoder } from '../media/worker-video-encoder'

/** A way to encode H.264 that this machine has. */
export interface EncoderPath {
  codec: string
  hardwareAcceleration: 'prefer-hardware' | 'prefer-software'
}

export const defaultH264Codec = 'avc1.640033'

/** H.264 halves its colour planes, so both sides must be even. */
export const evenFloorSize = (size: number) => Math.max(2, Math.floor(size / 2) * 2)

const known = new Map<string, Promise<EncoderPath | null>>()

/** Whether H.264 can be encoded at this size, hardware first. The answer holds for the page's life. */
export function probeEncoderPath(wanted: {
  width: number
  height: number
  frameRate: number
  bitrate: number
  codec?: string
}): Promise<EncoderPath | null> {
  const { frameRate, bitrate, codec = defaultH264Codec } = wanted
  const [width, height] = [evenFloorSize(wanted.width), evenFloorSize(wanted.height)]
  const key = [codec, width, height, frameRate, bitrate].join(':')
  const answer = known.get(key) ?? findPath({ codec, width, height, bitrate, framerate: frameRate, latencyMode: 'quality', bitrateMode: 'variable' })
  known.set(key, answer)
  return answer
}

async function findPath(config: VideoEncoderConfig): Promise<EncoderPath | null> {
  for (const hardwareAcceleration of ['prefer-hardware', 'prefer-software'] as const) {
    const { supported } = await WorkerVideoEncoder.isConfigSupported({ ...config, hardwareAcceleration })
    if (supported) return { codec: config.codec, hardwareAcceleration }
  }
  return null
}
