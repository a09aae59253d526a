// What is written lies in memory at first. Until the disk has it, it is lost with the power, or with a disk that is pulled out.

import { open, type FileHandle } from 'node:fs/promises'

/** Some file systems have no such request: no reason to lose what is written there. */
const sync = (file: FileHandle) => file.sync().catch((error: NodeJS.ErrnoException) => {
  if (!['EINVAL', 'ENOSYS', 'ENOTSUP'].includes(error.code ?? '')) throw error
}).finally(() => file.close())

/** Has the disk take a file's content. The signal ends the wait at once. */
export async function syncFile(path: string, signal?: AbortSignal): Promise<void> {
  const synced = sync(await open(path, 'r+'))
  if (!signal) return synced
  let stop = () => {}
  const aborted = new Promise<never>((_, reject) => {
    stop = () => reject(signal.reason)
    signal.addEventListener('abort', stop)
  })
  if (signal.aborted) stop()
  await Promise.race([synced, aborted]).finally(() => signal.removeEventListener('abort', stop))
}

/** The same for the names in a folder. One that may not be read cannot be asked for it. */
export async function syncFolder(path: string): Promise<void> {
  const folder = await open(path).catch(() => null)
  if (folder) await sync(folder)
}
