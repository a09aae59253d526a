// Folders in the system's temporary folder in which cards become clips. None outlives its work: what an application that
// was killed has left goes when the next one starts.

import { randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const prefixes = ['tavrix-ioframes', 'tavrix-introoutro', 'tavrix-cardexport'] as const

/** Whose folder it is: other applications of this user may be at work beside this one. */
const OWNER_FILE = 'owner'

export async function makeTempWorkDir(prefix: (typeof prefixes)[number]): Promise<string> {
  const folder = join(tmpdir(), `${prefix}-${randomBytes(6).toString('hex')}`)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await writeFile(join(folder, OWNER_FILE), String(process.pid))
  return folder
}

export const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true }).catch(() => {})

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

export async function removeLeftoverCardFolders(): Promise<void> {
  const names = (await readdir(tmpdir()).catch(() => [])).filter((name) => prefixes.some((prefix) => name.startsWith(`${prefix}-`)))
  await Promise.all(names.map(async (name) => {
    const folder = join(tmpdir(), name)
    const owner = Number(await readFile(join(folder, OWNER_FILE), 'utf8').catch(() => ''))
    // An application that has just made its folder writes its number next.
    if (owner > 0 && !isRunning(owner)) await removeFolder(folder)
  }))
}
