// Where temporary files lie, and folders there that only this user may enter. None outlives its work: what an application that
// was killed has left goes when the next one starts.

import { accessSync, constants, statfsSync } from 'node:fs'
import { lstat, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isAlive, ownMark } from './process-mark'

const PREFIX = 'tavrix-'

/** On a disk also where the system keeps its temporary folder in memory, as many do by now. */
const ON_DISK = '/var/tmp'
const isNamedByUser = () => process.platform !== 'linux' || ['TMPDIR', 'TMP', 'TEMP'].some((name) => process.env[name])

function roomiestTempFolder(): string {
  const roomIn = (folder: string) => {
    const { bavail, bsize } = statfsSync(folder)
    return bavail * bsize
  }
  try {
    accessSync(ON_DISK, constants.W_OK | constants.X_OK)
    // On one disk the two differ by what others write meanwhile.
    return roomIn(ON_DISK) > 1.1 * roomIn(tmpdir()) ? ON_DISK : tmpdir()
  } catch {
    return tmpdir()
  }
}

let roomiest: string | null = null

/** Long films need many gigabytes here. It stays the same for the whole run, as the room changes while a film is written. */
export const tempFolder = (): string => (isNamedByUser() ? tmpdir() : (roomiest ??= roomiestTempFolder()))

/** Every one that this or an earlier run may have written to. */
export const tempFolders = (): string[] => (isNamedByUser() ? [tmpdir()] : [tmpdir(), ON_DISK])

/** Whose folder it is: other applications of this user may be at work beside this one. */
const OWNER_FILE = 'owner'

export async function makeTempFolder(name: string): Promise<string> {
  const folder = await mkdtemp(join(tempFolder(), `${PREFIX}${name}-`))
  try {
    await writeFile(join(folder, OWNER_FILE), JSON.stringify(ownMark()))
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

/** False for what we have not made: everybody may put something there, also a pipe that nobody ever writes to. */
async function hasLostItsOwner(folder: string): Promise<boolean> {
  const path = join(folder, OWNER_FILE)
  const { uid } = await lstat(folder)
  if (uid !== (process.getuid?.() ?? uid) || !(await lstat(path)).isFile()) return false
  const owner = JSON.parse(await readFile(path, 'utf8'))
  // Earlier versions wrote the number alone. The folder is this machine's, whatever the machine was called then.
  const mark = typeof owner === 'number' ? { process: owner } : owner
  return isAlive({ ...mark, machine: ownMark().machine }) === false
}

export async function removeLeftoverTempFolders(): Promise<void> {
  const lists = tempFolders().map(async (folder) => (await readdir(folder).catch(() => [])).filter((name) => name.startsWith(PREFIX)).map((name) => join(folder, name)))
  await Promise.all((await Promise.all(lists)).flat().map(async (folder) => {
    // A folder that has just been made has no owner yet: its application writes the mark next.
    if (await hasLostItsOwner(folder).catch(() => false)) await removeFolder(folder)
  }))
}
