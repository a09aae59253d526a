import { ALL_FORMATS, BlobSource, EncodedPacketSink, Input, UrlSource, type InputAudioTrack, type InputVideoTrack } from 'mediabunny'
import { readLocalMediaFile, resolveLocalMediaUrl } from './media-address'

/** An open media file with its first picture and sound tracks. */
export interface MediaInput {
  /** What it was opened from, for a worker that opens it again. */
  from: string | Blob
  input: Input
  video: InputVideoTrack | null
  audio: InputAudioTrack | null
}

/** A local server that does not answer will not answer later: fail soon instead of waiting for it. */
const retryDelaySec = (previousAttempts: number) => (previousAttempts < 3 ? 0.2 * previousAttempts : null)

/** Several readers may be open at once, and each reads on from where it is. */
const MOST_CACHED_BYTES = 16 * 1024 * 1024

async function open(from: string | Blob): Promise<MediaInput> {
  const source = typeof from === 'string' ? new UrlSource(from, { getRetryDelay: retryDelaySec, maxCacheSize: MOST_CACHED_BYTES }) : new BlobSource(from)
  const input = new Input({ source, formats: ALL_FORMATS })
  try {
    const [video, audio] = await Promise.all([input.getPrimaryVideoTrack(), input.getPrimaryAudioTrack()])
    return { from, input, video, audio }
  } catch (error) {
    input.dispose()
    throw error
  }
}

export async function hasSoundTrack(value: string): Promise<boolean> {
  const { input, audio } = await openMediaInput(value)
  input.dispose()
  return audio !== null
}

/** Opens a media value by its address; when that fails, or when asked to, from its bytes. */
export async function openMediaInput(value: string | Blob, options: { fromBytes?: boolean } = {}): Promise<MediaInput> {
  if (typeof value !== 'string') return open(value)
  if (!options.fromBytes) {
    try {
      return await open(await resolveLocalMediaUrl(value))
    } catch (error) {
      console.warn('[media] Reading by address failed, reading the whole file instead:', error)
    }
  }
  return open(await readLocalMediaFile(value))
}

/** How far before a moment decoding has to begin to show it. */
export async function preRollSec({ video }: MediaInput, atSec: number): Promise<number> {
  const key = await new EncodedPacketSink(video!).getKeyPacket(atSec, { metadataOnly: true })
  return key ? Math.max(0, atSec - key.timestamp) : 0
}
