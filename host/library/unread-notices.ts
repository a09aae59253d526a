// What is to be said of a recording when it is opened next, because nobody could read it before the application ended. Kept with
// the settings: the recording's own disk may be what has failed.

import { basename, join } from 'node:path'
import { USER_DATA_DIR } from '../storage/folders'
import { SettingsFile } from '../storage/json-file'

const notices = new SettingsFile(join(USER_DATA_DIR, 'unread-notices.json'))

export const keepNotice = (videoPath: string, notice: string): Promise<void> =>
  notices.merge({ [basename(videoPath)]: notice }).catch((error) => console.warn('A notice could not be kept:', notice, error))

/** Whoever gets it shows it. */
export async function takeNotice(videoPath: string): Promise<string | undefined> {
  const name = basename(videoPath)
  const { [name]: notice } = await notices.read()
  if (notice !== undefined) await notices.merge({ [name]: undefined }).catch(() => {})
  return typeof notice === 'string' ? notice : undefined
}
