// Reading files where anybody may have put something else: beside a film that somebody sent, or in a folder that several users
// share. A pipe holds whoever opens it until somebody writes to it, and with it one of the few threads that read all files.

import { closeSync, constants, fstatSync, openSync, readSync, type Stats } from 'node:fs'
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

/**
 * Marks say in a line each who is at work. Home looks for one beside each recording: were gigabytes read that somebody has put in
 * their place, the machine would run out of memory.
 */
const MOST_MARK_BYTES = 256 * 1024

export const readMark = (path: string): Promise<string> => whileAnswering(path, async () => {
  const file = await openRegularFile(path)
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.allocUnsafe(MOST_MARK_BYTES) })
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
})

/** The same for what the host needs before it goes on. */
export function readMarkNow(path: string): string {
  const file = openSync(path, WITHOUT_WAITING)
  try {
    requireFile(fstatSync(file), path)
    const buffer = Buffer.allocUnsafe(MOST_MARK_BYTES)
    return buffer.toString('utf8', 0, readSync(file, buffer))
  } finally {
    closeSync(file)
  }
}
