// Folders in the system's temporary folder that only this user may enter. None outlives its work: what an application that
// was killed has left goes when the next one starts.

import { lstat, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const PREFIX = 'tavrix-'

/** Whose folder it is: other applications of this user may be at work beside this one. */
const OWNER_FILE = 'owner'

export async function makeTempFolder(name: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), `${PREFIX}${name}-`))
  try {
    await writeFile(join(folder, OWNER_FILE), String(process.pid))
    return folder
  } catch (error) {
    // A full disk has room for a folder yet: without its owner nobody would ever remove it.
    await removeFolder(folder)
    throw error
  }
}

export const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true }).catch(() => {})

/** Hands a folder over and removes it afterwards, whatever came of it. */
export async function withTempFolder<Result>(name: string, use: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = await makeTempFolder(name)
  try {
    return await use(folder)
  } finally {
    await removeFolder(folder)
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** Null for what we have not made: everybody may put something there, also a pipe that nobody ever writes to. */
async function readOwner(folder: string): Promise<number | null> {
  const path = join(folder, OWNER_FILE)
  const { uid } = await lstat(folder)
  if (uid !== (process.getuid?.() ?? uid) || !(await lstat(path)).isFile()) return null
  return Number(await readFile(path, 'utf8'))
}

export async function removeLeftoverTempFolders(): Promise<void> {
  const names = (await readdir(tmpdir()).catch(() => [])).filter((name) => name.startsWith(PREFIX))
  await Promise.all(names.map(async (name) => {
    const folder = join(tmpdir(), name)
    const owner = await readOwner(folder).catch(() => null)
    // An application that has just made its folder writes its number next.
    if (owner && !isRunning(owner)) await removeFolder(folder)
  }))
}
