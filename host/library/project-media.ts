// Which media files a project document names. Opening approves them for the pages; the clean-up keeps their takes.

import { basename, dirname, isAbsolute, join } from 'node:path'
import { isAnsweringSoon } from '../storage/answering-disks'
import { isJsonObject, readJson, type JsonObject } from '../storage/json-file'
import { automaticProjectPath, isFile, takeOf } from '../media/recording-files'
import { toLocalPath } from '../storage/paths'
import { allRecordingsDirs, PROJECTS_DIR_NAME } from './recordings-folder'

const record = (value: unknown): JsonObject => (isJsonObject(value) ? value : {})
const records = (value: unknown): JsonObject[] => (Array.isArray(value) ? value.map(record) : [])

/** Each object that names a file, with the key under which it does. */
function mediaPlaces(document: unknown): [holder: JsonObject, key: string][] {
  const editor = record(record(document).editor)
  const { intro, outro } = record(editor.introOutro)
  return [
    [record(document), 'videoPath'],
    [editor, 'wallpaper'],
    [record(editor.webcam), 'sourcePath'],
    ...records(editor.audioTracks).map((track): [JsonObject, string] => [track, 'sourcePath']),
    ...records(editor.audioRegions).map((region): [JsonObject, string] => [region, 'audioPath']),
    [record(editor.backgroundMusic), 'audioPath'],
    ...[intro, outro].map((side): [JsonObject, string] => [record(side), 'videoPath']),
  ]
}

export const mediaFilesOfProject = (document: unknown): string[] =>
  mediaPlaces(document).map(([holder, key]) => toLocalPath(holder[key])).filter((path) => path !== null)

/** The folder with whose recordings a project lies. */
const recordingsOf = (projectPath: string) => {
  const folder = dirname(projectPath)
  return basename(folder) === PROJECTS_DIR_NAME ? dirname(folder) : folder
}

/**
 * Where a take lies now: the recordings folder may have moved, or its disk got another name. Only a recorder's names are sure
 * to mean the same file in any folder.
 */
export async function filesOfSameName(path: string, projectPath: string): Promise<string[]> {
  if (!takeOf(path)) return []
  const found: string[] = []
  for (const folder of new Set([recordingsOf(projectPath), ...(await allRecordingsDirs())])) {
    const candidate = join(folder, basename(path))
    if (candidate !== path && (await isFile(candidate))) found.push(candidate)
  }
  return found
}

/** A film of the user's is known by the edits beside it, when they have gone on in this project. */
async function isFilmOf(document: JsonObject, path: string): Promise<boolean> {
  const beside = await readJson(automaticProjectPath(path)).catch(() => null)
  const edits = beside && typeof beside === 'object' ? record(beside.value) : {}
  return typeof document.projectId === 'string' && edits.projectId === document.projectId && (await isFile(path))
}

/** Lets a document that was just read name its files where they lie now, when the noted paths lead nowhere. */
export async function followMovedFiles(document: unknown, projectPath: string): Promise<void> {
  for (const [holder, key] of mediaPlaces(document)) {
    const path = toLocalPath(holder[key])
    // Whether a file has moved shows only on a disk that answers.
    if (!path || !isAbsolute(path) || !(await isAnsweringSoon(path)) || (await isFile(path))) continue
    const film = join(recordingsOf(projectPath), basename(path))
    const [moved] = key === 'videoPath' && holder === document && (await isFilmOf(holder, film)) ? [film] : await filesOfSameName(path, projectPath)
    if (moved) holder[key] = moved
  }
}
