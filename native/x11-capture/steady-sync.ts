import type { FileHandle } from 'node:fs/promises'

/** What a disk that is pulled out may cost. Left to the system, all of the first half minute is in memory only. */
const INTERVAL_MS = 3000

/** Not every network drive knows of such a thing. */
export const putOnDisk = (file: FileHandle): Promise<void> => file.datasync().catch((error: NodeJS.ErrnoException) => {
  if (!['EINVAL', 'ENOSYS', 'ENOTSUP'].includes(error.code ?? '')) throw error
})

/**
 * Gives a function to be called after each write. Now and then it has what was written put on the disk, and nobody waits for that; when
 * it has failed, the next call throws.
 */
export function steadySync(file: FileHandle): () => void {
  let dueAt = performance.now() + INTERVAL_MS
  let failure: Error | null = null
  return () => {
    if (failure) throw failure
    if (performance.now() < dueAt) return
    dueAt = Infinity
    putOnDisk(file).catch((error: Error) => { failure = error }).finally(() => { dueAt = performance.now() + INTERVAL_MS })
  }
}
