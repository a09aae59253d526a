/*
 * Asks the user for a single file through the desktop's dialog and approves what was picked, so
 * that pages may use it. Both pickers go through `pickFile`, which turns a second request for the
 * same dialog away by a map of titles and times. A closed dialog gives a canceled answer; errors
 * are logged and told by the pickers.
 */
import type { SuccessResult } from '../../bridge/records'
import type { DesktopWindow, OpenDialog } from '../../desktop/desktop'
import { errorText } from '../../bridge/error-text'
import { getDesktop } from '../running-desktop'
import { approveNamedFile } from '../media/approved-media'
import { getRecordingsDir } from './recordings-folder'

type PickedFile = SuccessResult<{ path?: string }>

export const allFiles = { name: 'All Files', extensions: ['*'] }

/** A dialog that has just been asked for may still be on its way. */
const COMING_MS = 3000
const askedAt = new Map<string | undefined, number>()

/** Lets the user pick one file, which pages may then read. A double click opens one dialog. */
export async function pickFile(dialog: Omit<OpenDialog, 'pick'>): Promise<PickedFile> {
  const now = performance.now()
  // A title without an entry counts as asked at -Infinity, so its dialog opens. Asked at 1000 and
  // again at 1400, the difference of 400 is below 3000 and the second request is canceled. Other
  // titles are not held up.
  if (now - (askedAt.get(dialog.title) ?? -Infinity) < COMING_MS) return { success: false, canceled: true }
  askedAt.set(dialog.title, now)
  // Forgotten however the dialog ends, so that someone who cancels can ask again at once.
  const paths = await getDesktop().dialogs.open({ ...dialog, pick: 'file' }).finally(() => askedAt.delete(dialog.title))
  const path = paths?.[0]
  if (!path) return { success: false, canceled: true }
  await approveNamedFile(path, 'user')
  return { success: true, path }
}

export async function openVideoFilePicker(page: DesktopWindow): Promise<PickedFile> {
  try {
    return await pickFile({
      parent: page,
      title: 'Select Video File',
      // Its disk may be missing: films lie elsewhere, too.
      folder: await getRecordingsDir().catch(() => undefined),
      filters: [{ name: 'Video Files', extensions: ['webm', 'mp4', 'mov', 'avi', 'mkv'] }, allFiles],
    })
  } catch (error) {
    console.error('Failed to open file picker:', error)
    return { success: false, message: 'Failed to open file picker', error: errorText(error) }
  }
}

export async function openAudioFilePicker(page: DesktopWindow): Promise<PickedFile> {
  try {
    return await pickFile({
      parent: page,
      title: 'Select Audio File',
      filters: [{ name: 'Audio Files', extensions: ['mp3', 'wav', 'aac', 'm4a', 'flac', 'ogg'] }, allFiles],
    })
  } catch (error) {
    console.error('Failed to open audio file picker:', error)
    return { success: false, message: 'Failed to open audio file picker', error: errorText(error) }
  }
}
