import { pathToFileUrl } from './file-url'
import { pageObjects } from './page-objects'

/** The address at which the page can play a local file. Never fails: without the host's answer it is the file's own. */
export async function resolveMediaUrl(path: string): Promise<string> {
  try {
    const answer = await pageObjects.appApi?.getLocalMediaUrl(path)
    if (answer?.success && answer.url) return answer.url
  } catch {
    // As without an answer.
  }
  return pathToFileUrl(path)
}
