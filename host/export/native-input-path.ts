// Which files of a page's request FFmpeg and the compositors may open.

import { approveMediaFile, isReadableMediaPath } from '../media/approved-media'
import { realpath, stat } from '../storage/answering-files'
import { resolvePath } from '../storage/paths'

/** The real path of a file that may be read for a page. `label` names it in refusals. */
export async function approveNativeInputPath(path: unknown, label: string, { isMedia } = { isMedia: true }): Promise<string> {
  if (typeof path !== 'string' || !path.trim()) throw new Error(`${label} requires a file path`)
  if (isMedia) {
    const approved = await approveMediaFile(path)
    if (!approved) throw new Error(`${label} is not an approved readable media file`)
    return approved
  }
  const resolved = resolvePath(path)
  // The check looks behind links, too.
  if (!(await isReadableMediaPath(resolved))) throw new Error(`${label} is not approved for local reads`)
  const real = await realpath(resolved).catch(() => {
    throw new Error(`${label} does not exist`)
  })
  if (!(await stat(real)).isFile()) throw new Error(`${label} is not a readable file`)
  return real
}
