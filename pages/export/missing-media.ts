import { toLocalMediaPath } from '../media/media-address'
import { pathBaseName } from '../model/wording'

/** What a user calls a file, however it was given. */
export const mediaFileName = (media: string) => pathBaseName(toLocalMediaPath(media) ?? media)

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
