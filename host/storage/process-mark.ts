// Who is at work on a file. Several Tavrix, also on several machines, may write to the same folder.

import { randomUUID } from 'node:crypto'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { rm, stat, writeFile } from './answering-files'
import { readMarkNow } from './regular-file'

/** Nobody can see from here whether a process of another machine still lives. */
export const ABANDONED_AFTER_MS = 6 * 60 * 60 * 1000

export function readOrNothing(path: string): string {
  try {
    return readMarkNow(path)
  } catch {
    return ''
  }
}

/**
 * The time by the clock that stamps the folder's files. This machine's own, or that of a drive in the network, may be days off.
 */
export async function timeIn(folder: string): Promise<number> {
  // Named as a file on its way, so that it goes as one should this process end here.
  const probe = join(folder, `.${randomUUID()}.tmp`)
  try {
    await writeFile(probe, '', { flag: 'wx' })
    return (await stat(probe)).mtimeMs
  } catch {
    return Date.now()
  } finally {
    await rm(probe, { force: true }).catch(() => {})
  }
}

/** Machines in one network may have the same name. */
const machine = `${hostname()} ${readOrNothing('/etc/machine-id')}`.trim()

/** Process numbers come round again. Where the system doesn't tell when one began, the number has to do. */
const startOf = (pid: number) => readOrNothing(`/proc/${pid}/stat`).split(') ').at(-1)!.split(' ')[19] ?? ''

export const ownMark = () => ({ machine, process: process.pid, started: startOf(process.pid) })

/** Whether the process that left the mark still lives; null where that cannot be seen from here. */
export function isAlive(mark: { machine?: unknown; process: number; started?: unknown }): boolean | null {
  if (mark.machine !== machine) return null
  try {
    process.kill(mark.process, 0)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ESRCH') return false
  }
  const found = startOf(mark.process)
  return !found || !mark.started || found === mark.started
}
