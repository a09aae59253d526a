// The folder that new recordings go to: the one the user chose, else the default one in the user-data folder.

import { access, constants, mkdir, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { DEFAULT_RECORDINGS_DIR } from '../folders'
import { resolvePath } from '../paths'
import { recordingsSettings } from '../settings-files'

export const PROJECTS_DIR_NAME = 'Projects'
export const DISK_FULL_MESSAGE = 'The disk is full. Free some space or choose another recordings folder.'

/** Less than this holds no recording worth starting. */
const LEAST_FREE_BYTES = 64 * 1024 * 1024

let chosenFolder: Promise<string | null> | null = null

async function readChosenFolder(): Promise<string | null> {
  const { recordingsDir } = await recordingsSettings.read()
  return typeof recordingsDir === 'string' && recordingsDir.trim() ? resolvePath(recordingsDir) : null
}

/** Created whenever it is asked for; rejects when that cannot be done, as with a drive that has been pulled out. */
export async function getRecordingsDir(): Promise<string> {
  chosenFolder ??= readChosenFolder()
  const folder = (await chosenFolder) ?? DEFAULT_RECORDINGS_DIR
  await mkdir(folder, { recursive: true })
  return folder
}

/** For a recording that is about to start: one that broke off at once would leave empty files and no take. */
export async function getRecordingsDirWithSpace(): Promise<string> {
  const folder = await getRecordingsDir()
  const { bavail, bsize } = await statfs(folder)
  if (bavail * bsize < LEAST_FREE_BYTES) throw Object.assign(new Error('ENOSPC: no space left on the disk'), { code: 'ENOSPC' })
  return folder
}

/** The recordings folder and the default one, where earlier recordings may lie. */
export async function allRecordingsDirs(): Promise<string[]> {
  return [...new Set([await getRecordingsDir().catch(() => DEFAULT_RECORDINGS_DIR), DEFAULT_RECORDINGS_DIR])]
}

/** Takes the folder for all further recordings, once it has proved writable. */
export async function setRecordingsDir(path: string): Promise<string> {
  const folder = resolvePath(path)
  await mkdir(folder, { recursive: true })
  await access(folder, constants.W_OK)
  await recordingsSettings.merge({ recordingsDir: folder })
  chosenFolder = Promise.resolve(folder)
  return folder
}

export async function getProjectsDir(): Promise<string> {
  const folder = join(await getRecordingsDir(), PROJECTS_DIR_NAME)
  await mkdir(folder, { recursive: true })
  return folder
}
