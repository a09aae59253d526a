// What is written lies in memory at first. Until the disk has it, it is lost with the power, or with a disk that is pulled out.

import type { FileHandle } from 'node:fs/promises'
import { open } from './answering-files'

/** Some file systems have no such request, or refuse it to readers: no reason to lose what is written there. */
const sync = (file: FileHandle) => file.sync().catch((error: NodeJS.ErrnoException) => {
  if (!['EACCES', 'EINVAL', 'ENOSYS', 'ENOTSUP'].includes(error.code ?? '')) throw error
})

/** The signal ends the wait at once. */
async function whenSynced(synced: Promise<void>, signal?: AbortSignal): Promise<void> {
  if (!signal) return synced
  let stop = () => {}
  const aborted = new Promise<never>((_, reject) => {
    stop = () => reject(signal.reason)
    signal.addEventListener('abort', stop)
  })
  if (signal.aborted) stop()
  await Promise.race([synced, aborted]).finally(() => signal.removeEventListener('abort', stop))
}

/** Has the disk take what has been written into an open file. */
export const syncOpenFile = (file: FileHandle, signal?: AbortSignal): Promise<void> => whenSynced(sync(file), signal)

/** The same for a finished file. Opened for reading, as network places of the desktop refuse to open one for both. */
export async function syncFile(path: string, signal?: AbortSignal): Promise<void> {
  const file = await open(path)
  await whenSynced(sync(file).finally(() => file.close()), signal)
}

/** The same for the names in a folder. One that may not be read cannot be asked for it. */
export async function syncFolder(path: string): Promise<void> {
  const folder = await open(path).catch(() => null)
  if (folder) await sync(folder).finally(() => folder.close())
}
