// Written just before an update takes the place of the running version; the next start tells from it how that went. A new
// version leaves it there until it has shown a window: should it fail before, the old one tells.

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { LastInstall } from '../../bridge/update-records'
import { USER_DATA_DIR } from '../storage/folders'
import { readRecord, replaceFile } from '../storage/json-file'
import { appVersion } from '../release'
import { logUpdate } from './updater-log'

export interface PendingUpdateFile {
  from: string
  to: string
  /** ISO time. */
  at: string
}

const path = join(USER_DATA_DIR, 'pending-update.json')

export const writePendingUpdate = (to: string) =>
  replaceFile(path, JSON.stringify({ from: appVersion, to, at: new Date().toISOString() } satisfies PendingUpdateFile))

export const removePendingUpdate = () => rm(path, { force: true }).catch((error) => logUpdate('The pending update could not be forgotten.', error))

export async function readLastInstall(): Promise<LastInstall | null> {
  const { from, to } = await readRecord(path)
  if (typeof from !== 'string' || typeof to !== 'string') return null
  const ok = appVersion === to
  logUpdate(ok ? `Relaunched on ${to} (updated from ${from}).` : `Install of ${to} did not land; still on ${appVersion}. See the Swap lines above.`)
  return { from, to, ok }
}
