// Reading files where anybody may have put something else: beside a film that somebody sent, or in a folder that several users
// share. A pipe holds whoever opens it until somebody writes to it, and with it one of the few threads that read all files.

import { closeSync, constants, fstatSync, openSync, readFileSync, type Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { whileAnswering } from './answering-disks'
import { lstat, open } from './answering-files'

/** Opens a pipe at once. Windows has no such flag, and no such pipes in its folders. */
const WITHOUT_WAITING = constants.O_RDONLY | constants.O_NONBLOCK

/** Pipes and devices count as missing. A folder does not: reading it fails, and nothing is written over it. */
function requireFile(status: Stats, path: string): void {
  if (!status.isFile() && !status.isDirectory()) throw Object.assign(new Error(`There is no file at ${path}, but a pipe or a device.`), { code: 'ENOENT' })
}

/** Whether a file itself lies there, not a link to one. What the application writes in place must be its own. */
export const isRegularFile = (path: string): Promise<boolean> => lstat(path).then((status) => status.isFile(), () => false)

/** Opens a file for reading, also behind a link. */
export async function openRegularFile(path: string): Promise<FileHandle> {
  const file = await open(path, WITHOUT_WAITING)
  try {
    requireFile(await file.stat(), path)
    return file
  } catch (error) {
    await file.close()
    throw error
  }
}

export const readRegularFile = (path: string): Promise<Buffer> => whileAnswering(path, async () => {
  const file = await openRegularFile(path)
  return file.readFile().finally(() => file.close())
})

export const readRegularText = async (path: string): Promise<string> => (await readRegularFile(path)).toString()

/** For small files that the host needs before it goes on. */
export function readRegularTextNow(path: string): string {
  const file = openSync(path, WITHOUT_WAITING)
  try {
    requireFile(fstatSync(file), path)
    return readFileSync(file, 'utf8')
  } finally {
    closeSync(file)
  }
}
