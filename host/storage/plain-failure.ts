// Why a file could not be written, in words that a user can act on.

import { errorText } from '../../bridge/error-text'
import { tempFolder } from './temp-folders'

const FULL_DISK = /^(Error: )?The disk is full|No space left on device|Disk quota exceeded|ENOSPC|EDQUOT/
const CLOSED_FOLDER = /\b(EACCES|EPERM|EROFS)\b/

/** Nothing can be written in that folder, whatever it is. */
export const saysClosedFolder = (error: unknown) => CLOSED_FOLDER.test(errorText(error))

export const saysDiskFull = (text: string) => FULL_DISK.test(text)

/** What a user can act on stands before what a program says. */
export const plainFailure = (text: string) =>
  saysDiskFull(text) ? 'The disk is full. Free some space and try again.' : text

/** The same for a film in the making: its disk is seldom the one that the user has chosen. */
export const whyNotMade = (text: string) =>
  saysDiskFull(text) ? `The disk is full: films are made in ${tempFolder()}. Free some space there, or start Tavrix with TMPDIR set to a folder that has more.` : text

/** The same for a file that the user has placed. */
export function whyNotWritten(error: unknown): string {
  const text = errorText(error)
  if (/\bENAMETOOLONG\b/.test(text)) return 'The name is too long. Choose a shorter one.'
  // FAT32, as on most sticks.
  if (/\bEFBIG\b/.test(text)) return 'This disk takes no file over 4 GB. Choose a folder on another one.'
  if (/\bENOTCONN\b/.test(text)) return 'The disk does not answer. Connect it again, or choose another folder.'
  return CLOSED_FOLDER.test(text) ? 'Nothing can be written there. Choose another folder.' : plainFailure(text)
}
