import { toLocalMediaPath } from '../media/media-address'
import { breaksOffAtSec, mediaLengthSec, openMediaInput } from '../media/media-input'
import { pathBaseName } from '../model/wording'

/** What a user calls a file, however it was given. */
export const mediaFileName = (media: string) => pathBaseName(toLocalMediaPath(media) ?? media)

/** A film may lack so much of an end without anything being missed. */
export const UNNOTICED_SEC = 0.1

export const missingEndOf = (media: string) => `${mediaFileName(media)} (end)`

/** Those whose last picture stands still for what their files lack. One that cannot be read is named elsewhere. */
export async function withoutTheirEnd(videos: readonly string[]): Promise<string[]> {
  const lacksEnd = async (path: string) => {
    const media = await openMediaInput(path)
    try {
      const endSec = await breaksOffAtSec(media)
      return endSec !== undefined && (await mediaLengthSec(media)) > endSec + UNNOTICED_SEC
    } finally {
      media.input.dispose()
    }
  }
  const lacking = await Promise.all(videos.map((path) => lacksEnd(path).catch(() => false)))
  return videos.filter((_, index) => lacking[index]).map(missingEndOf)
}

/** An export goes on without what cannot be loaded, and names it at the end. */
export class MissingMedia {
  readonly names: string[] = []

  async orMissing<Loaded>(loading: Promise<Loaded>, path: string): Promise<Loaded | null> {
    try {
      return await loading
    } catch (error) {
      const name = pathBaseName(path).slice(0, 80)
      console.warn(`[export] ${name} is missing:`, error)
      this.names.push(name)
      return null
    }
  }
}
