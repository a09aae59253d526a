import { resolveLocalMediaUrl } from './media-address'

/** In seconds; null for a file that cannot be read as media, or does not tell. */
export async function soundLengthSec(path: string): Promise<number | null> {
  const audio = new Audio()
  audio.preload = 'metadata'
  // The media server is another origin, whose files the engine gives only to who asks in its own name.
  audio.crossOrigin = 'anonymous'
  audio.src = await resolveLocalMediaUrl(path)
  const seconds = await new Promise<number>((known) => {
    audio.onloadedmetadata = () => known(audio.duration)
    audio.onerror = () => known(0)
  })
  // Lets go of the file.
  audio.removeAttribute('src')
  audio.load()
  return Number.isFinite(seconds) && seconds > 0 ? seconds : null
}
