// The temporary files of exports, each in a folder that only this user may enter. Only files that the host made itself
// can be saved, muxed or discarded.

import { basename, dirname, sep } from 'node:path'
import type { DesktopWindow } from '../../desktop/desktop'
import { whenPageIsGone } from '../windows/page-gone'
import { resolvePath } from '../storage/paths'
import { makeTempFolder, removeFolder, tempFolders } from '../storage/temp-folders'

const appManagedExportTemps = new Set<string>()
/** Films whose place is chosen: they arrive there also without their page. */
const placed = new Set<string>()
/** Films that are being saved. Whoever saves one also answers for its end. */
const savings = new Map<string, Promise<unknown>>()
/** What reads a temporary file ends when the file is discarded. */
const readers = new Map<string, AbortController>()

export const registerExportTemp = (path: string) => void appManagedExportTemps.add(resolvePath(path))
export const unregisterExportTemp = (path: string) => void appManagedExportTemps.delete(resolvePath(path))
export const isAppManagedExportTemp = (path: string) => appManagedExportTemps.has(resolvePath(path))
export const hasExportTemps = () => appManagedExportTemps.size > 0
export const hasUnplacedExportTemps = () => [...appManagedExportTemps].some((path) => !placed.has(path))

export async function whilePlaced<Value>(path: string, deliver: () => Promise<Value>): Promise<Value> {
  const resolved = resolvePath(path)
  placed.add(resolved)
  try {
    return await deliver()
  } finally {
    placed.delete(resolved)
  }
}

export async function whileSaved<Value>(path: string, save: () => Promise<Value>): Promise<Value> {
  const resolved = resolvePath(path)
  const saving = save()
  savings.set(resolved, saving)
  try {
    return await saving
  } finally {
    if (savings.get(resolved) === saving) savings.delete(resolved)
  }
}

export const createExportFolder = () => makeTempFolder('export')

export function isInsideTempFolder(path: string): boolean {
  const resolved = resolvePath(path)
  return tempFolders().map(resolvePath).some((folder) => resolved !== folder && resolved.startsWith(folder.endsWith(sep) ? folder : folder + sep))
}

/** Deletes the file with the folder that was made for it. */
export async function deleteExportTemp(path: string): Promise<void> {
  unregisterExportTemp(path)
  const folder = dirname(resolvePath(path))
  if (basename(folder).startsWith('tavrix-export-')) await removeFolder(folder)
}

/** Runs something that reads the file; discarding the file aborts it. */
export async function readExportTemp<Value>(path: string, read: (signal: AbortSignal) => Promise<Value>): Promise<Value> {
  const resolved = resolvePath(path)
  const reader = new AbortController()
  readers.set(resolved, reader)
  try {
    return await read(reader.signal)
  } finally {
    if (readers.get(resolved) === reader) readers.delete(resolved)
  }
}

export async function discardExportTemp(path: unknown): Promise<{ success: boolean; error?: string }> {
  if (typeof path !== 'string' || !path) return { success: false, error: 'Invalid temp path' }
  if (!isInsideTempFolder(path) || !isAppManagedExportTemp(path)) {
    return { success: false, error: 'Temp path is not an app-managed export temp' }
  }
  readers.get(resolvePath(path))?.abort()
  await deleteExportTemp(path)
  return { success: true }
}

/** A file that a page is given goes with the page, which can't say any more that it goes. One that is being saved arrives first. */
export function givenTo<Answer extends { tempPath?: string | null }>(page: DesktopWindow, making: Promise<Answer>): Promise<Answer> {
  const gone = new Promise<void>((resolve) => void whenPageIsGone(page, resolve))
  void Promise.all([making, gone]).then(async ([{ tempPath }]) => {
    if (!tempPath) return
    await savings.get(resolvePath(tempPath))?.catch(() => {})
    await discardExportTemp(tempPath)
  }, () => {})
  return making
}

/** At the end of the application nothing can be saved any more. */
export async function deleteAllExportTemps(): Promise<void> {
  for (const reader of readers.values()) reader.abort()
  await Promise.all([...appManagedExportTemps].map(deleteExportTemp))
}
