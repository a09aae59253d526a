import { dirname } from 'node:path'
import { isNamedByUserOrHost } from '../media/approved-media'
import { isPathInside, realPathOrNull } from '../media/recording-files'
import { toLocalPath } from '../storage/paths'
import { allRecordingsDirs } from './recordings-folder'

/**
 * For whatever a page has stored beside a video: that must be a recording of the library or one that the user or the host
 * has named. Rejects for a video that is known by the page's word alone.
 */
export async function requireNamedVideo(video: unknown): Promise<void> {
  const videoPath = toLocalPath(video)
  if (!videoPath || isNamedByUserOrHost(videoPath)) return
  const [folder, ...library] = await Promise.all([dirname(videoPath), ...(await allRecordingsDirs())].map(realPathOrNull))
  if (!folder || !library.some((recordings) => recordings && isPathInside(folder, recordings))) {
    throw new Error(`Nothing is stored beside a video that nobody has opened: ${videoPath}`)
  }
}
