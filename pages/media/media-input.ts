import { ALL_FORMATS, BlobSource, Input, UrlSource, type InputAudioTrack, type InputVideoTrack } from 'mediabunny'
import { readLocalMediaFile, resolveLocalMediaUrl } from './media-address'

/** An open media file with its first picture and sound tracks. */
export interface MediaInput {
  input: Input
  video: InputVideoTrack | null
  audio: InputAudioTrack | null
}

/** A local server that does not answer will not answer later: fail soon instead of waiting for it. */
const retryDelaySec = (previousAttempts: number) => (previousAttempts < 3 ? 0.2 * previousAttempts : null)

async function open(source: UrlSource | BlobSource): Promise<MediaInput> {
  const input = new Input({ source, formats: ALL_FORMATS })
  try {
    const [video, audio] = await Promise.all([input.getPrimaryVideoTrack(), input.getPrimaryAudioTrack()])
    return { input, video, audio }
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
export async function openMediaInput(value: string, options: { fromBytes?: boolean } = {}): Promise<MediaInput> {
  if (!options.fromBytes) {
    try {
      const address = await resolveLocalMediaUrl(value)
      return await open(new UrlSource(address, { getRetryDelay: retryDelaySec }))
    } catch (error) {
      console.warn('[media] Reading by address failed, reading the whole file instead:', error)
    }
  }
  return open(new BlobSource(await readLocalMediaFile(value)))
}
