// The functions of `node:fs/promises` for paths that a project, a note or a setting names. These may lead to a disk that says
// nothing: here that is an error (ENOTCONN) in place of a wait without an end.

import * as files from 'node:fs/promises'
import { dirname } from 'node:path'
import { whileAnswering } from './answering-disks'

type Work = (path: never, ...rest: never[]) => Promise<unknown>

const answered = <Kind extends Work>(work: Kind) =>
  ((path: string, ...rest: unknown[]) => whileAnswering(path, () => work(path as never, ...rest as never[]))) as unknown as Kind

export const access = answered(files.access)
export const appendFile = answered(files.appendFile)
export const lstat = answered(files.lstat)
export const mkdir = answered(files.mkdir)
export const open = answered(files.open)
export const readdir = answered(files.readdir)
export const readFile = answered(files.readFile)
export const realpath = answered(files.realpath)
export const rm = answered(files.rm)
export const stat = answered(files.stat)
export const statfs = answered(files.statfs)
export const unlink = answered(files.unlink)
export const writeFile = answered(files.writeFile)

export const rename = (from: string, to: string): Promise<void> => whileAnswering(from, () => whileAnswering(to, () => files.rename(from, to)))

/** Gigabytes take their time, and may keep a slow server from saying anything else: here it is asked only before. */
export async function copyFile(from: string, to: string, mode?: number): Promise<void> {
  await Promise.all([from, to].map((path) => access(dirname(path))))
  await files.copyFile(from, to, mode)
}
