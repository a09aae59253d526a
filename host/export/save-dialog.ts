/*
 * Turns a suggested file name into the path to write: a path in the downloads folder is offered in
 * the desktop's save dialog, and the answer is given its extension. Nothing is written here.
 */
import { basename } from 'node:path'
import type { DesktopWindow } from '../../desktop/desktop'
import { freePath, getDownloadsFolder, withExtension } from '../storage/chosen-path'
import { isMediaOfCurrentVideo } from '../media/approved-media'
import { getDesktop } from '../running-desktop'

interface SaveQuestion {
  title: string
  /** The name that is suggested. */
  fileName: string
  filter: { name: string; extensions: string[] }
  signal?: AbortSignal
}

export const mp4Filter = { name: 'MP4 Video', extensions: ['mp4'] }

/** Null when the user has dismissed the dialog. */
export async function chooseSavePath(page: DesktopWindow | null, { title, fileName, filter, signal }: SaveQuestion): Promise<string | null> {
  // Folders in the suggested name are dropped; its last part alone is offered.
  const path = await freePath(await getDownloadsFolder(), basename(fileName))
  const chosen = await getDesktop().dialogs.save({ parent: page, title, path, filters: [filter], signal })
  if (!chosen) return null
  // The extension is settled first, so the check below sees the very path that is returned.
  const target = await withExtension(chosen, filter.extensions)
  if (await isMediaOfCurrentVideo(target)) throw new Error('The open project is made of this file. Choose another name.')
  return target
}
