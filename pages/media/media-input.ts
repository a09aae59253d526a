import { ALL_FORMATS, BlobSource, EncodedPacketSink, Input, UrlSource, type Source, type InputAudioTrack, type InputVideoTrack } from 'mediabunny'
import { isMediaServerUrl, readLocalMediaFile, resolveLocalMediaUrl } from './media-address'
import { retryDelaySec, servedFileSource } from './served-file'

/** An open media file with its first picture and sound tracks. */
export interface MediaInput {
  /** What it was opened from, for a worker that opens it again. */
  from: string | Blob
  input: Input
  video: InputVideoTrack | null
  audio: InputAudioTrack | null
}

/** Several readers may be open at once, and each reads on from where it is. */
const MOST_CACHED_BYTES = 16 * 1024 * 1024

function sourceOf(from: string | Blob): Source {
  if (typeof from !== 'string') return new BlobSource(from)
  return isMediaServerUrl(from) ? servedFileSource(from) : new UrlSource(from, { getRetryDelay: retryDelaySec, maxCacheSize: MOST_CACHED_BYTES })
}

async function open(from: string | Blob): Promise<MediaInput> {
  const input = new Input({ source: sourceOf(from), formats: ALL_FORMATS })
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
