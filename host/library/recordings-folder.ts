// The folder that new recordings go to: the one the user chose, else the default one in the user-data folder.

import { constants } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { access, mkdir, readdir, statfs } from '../storage/answering-files'
import { DEFAULT_RECORDINGS_DIR } from '../storage/folders'
import { isJsonObject, readJson } from '../storage/json-file'
import { resolvePath } from '../storage/paths'
import { recordingsSettings } from '../storage/settings-files'
import { isRecorderFileName, realPathOrNull } from '../media/recording-files'
import { isAnswering } from '../storage/answering-disks'

export const PROJECTS_DIR_NAME = 'Projects'
export const DISK_FULL_MESSAGE = 'The disk is full. Free some space or choose another recordings folder.'

/** Less than this holds no recording worth starting. */
const LEAST_FREE_BYTES = 64 * 1024 * 1024

interface ChosenFolders {
  current: string
  /** Chosen before, newest first. Their recordings are listed too. */
  earlier: string[]
}

let chosenFolders: Promise<ChosenFolders> | null = null

const isPath = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

async function readChosenFolders(): Promise<ChosenFolders> {
  const stored = await readJson(recordingsSettings.path)
  const { recordingsDir, earlierRecordingsDirs } = typeof stored === 'object' && isJsonObject(stored.value) ? stored.value : {}
  return {
    current: isPath(recordingsDir) ? resolvePath(recordingsDir) : DEFAULT_RECORDINGS_DIR,
    earlier: Array.isArray(earlierRecordingsDirs) ? earlierRecordingsDirs.filter(isPath).map(resolvePath) : [],
  }
}

/** A setting that cannot be read now is no other choice: it is read again the next time. */
const folders = () => (chosenFolders ??= readChosenFolders().catch((error) => {
  chosenFolders = null
  throw error
}))

/** Where recordings should go, whether that can be reached or not. */
export const chosenRecordingsDir = async () => (await folders()).current

/** Rejects when a chosen one is missing, as with a drive that has been pulled out. */
export async function getRecordingsDir(): Promise<string> {
  const folder = await chosenRecordingsDir()
  if (!(await isAnswering(folder))) throw Object.assign(new Error(`ENOTCONN: ${folder} does not answer`), { code: 'ENOTCONN' })
  // A chosen one was there. Made anew in a missing drive's mount point, it would hide its recordings from the user later.
  await (folder === DEFAULT_RECORDINGS_DIR ? mkdir(folder, { recursive: true }) : access(folder))
  return folder
}

/** For a recording that is about to start: one that broke off at once would leave empty files and no take. */
export async function getRecordingsDirWithSpace(): Promise<string> {
  const folder = await getRecordingsDir()
  const { bavail, bsize } = await statfs(folder)
  if (bavail * bsize < LEAST_FREE_BYTES) throw Object.assign(new Error('ENOSPC: no space left on the disk'), { code: 'ENOSPC' })
  return folder
}

/** All folders where recordings may lie and that can be reached: the present one first, those before it, the default one. */
export async function allRecordingsDirs(): Promise<string[]> {
  await getRecordingsDir().catch(() => {})
  const { current, earlier } = await folders()
  const found = new Map<string, string>()
  // Several silent ones are waited for together.
  await Promise.all(earlier.map(isAnswering))
  for (const folder of [current, ...earlier, DEFAULT_RECORDINGS_DIR]) {
    const real = (await isAnswering(folder)) && (await realPathOrNull(folder))
    if (real && !found.has(real)) found.set(real, folder)
  }
  return [...found.values()]
}

/** The folder of the named projects in each of them. */
export const allProjectsDirs = async (): Promise<string[]> => (await allRecordingsDirs()).map((folder) => join(folder, PROJECTS_DIR_NAME))

/**
 * Dialogs complete a typed recordings folder to the only one that lies in it, which is Tavrix's own for projects. The one that holds
 * both the projects and the takes was meant.
 */
async function meantFolder(folder: string): Promise<string> {
  if (basename(folder) !== PROJECTS_DIR_NAME) return folder
  const [inside, beside] = await Promise.all([folder, dirname(folder)].map((each) => readdir(each).catch(() => [])))
  return inside.some((name) => name.endsWith('.tavrix')) && beside.some(isRecorderFileName) ? dirname(folder) : folder
}

/** Takes the folder for all further recordings, once it has proved writable. */
export async function setRecordingsDir(path: string): Promise<string> {
  const folder = await meantFolder(resolvePath(path))
  await mkdir(folder, { recursive: true })
  await access(folder, constants.W_OK)
  const { current, earlier } = await folders()
  const earlierRecordingsDirs = [...new Set([current, ...earlier])].filter((each) => each !== folder && each !== DEFAULT_RECORDINGS_DIR)
  await recordingsSettings.merge({ recordingsDir: folder, earlierRecordingsDirs: earlierRecordingsDirs.length > 0 ? earlierRecordingsDirs : undefined })
  chosenFolders = Promise.resolve({ current: folder, earlier: earlierRecordingsDirs })
  return folder
}

export async function getProjectsDir(): Promise<string> {
  const folder = join(await getRecordingsDir(), PROJECTS_DIR_NAME)
  await mkdir(folder, { recursive: true })
  return folder
}

/** Where a project without a place of its own goes. While the disk of the chosen folder is missing, an earlier one has room for it. */
export async function getPlaceForProjects(): Promise<string> {
  const [folder = join(DEFAULT_RECORDINGS_DIR, PROJECTS_DIR_NAME)] = await allProjectsDirs()
  await mkdir(folder, { recursive: true })
  return folder
}
