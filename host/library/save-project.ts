// Writing the user's projects. A save says which file and which document it means: whatever the host holds for the open
// project, nothing is written over that the editor has not read or written itself. Where this run knows of no project, a page's
// word for it is not enough: extensions run in pages, too.

import { createHash, randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import type { KnownProjectFile, ProjectSaveResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { requireAnswer } from '../storage/answering-disks'
import { access, copyFile, lstat, readdir, rename, rm } from '../storage/answering-files'
import { withExtension } from '../storage/chosen-path'
import { isJsonObject, isMissingFile, parsedOrNull, replaceFile } from '../storage/json-file'
import { automaticProjectPath, basePath, isFile, PROJECT_EXTENSIONS, realPathOrNull } from '../media/recording-files'
import { resolvePath, toLocalPath } from '../storage/paths'
import { saysClosedFolder, whyNotWritten } from '../storage/plain-failure'
import { makeQueue, makeQueues } from '../storage/queue'
import { readRegularFile, readRegularText } from '../storage/regular-file'
import { getDesktop } from '../running-desktop'
import { currentRecording } from './current-recording'
import { addRecentProject, changeRecentProjects } from './recent-projects'
import { getPlaceForProjects } from './recordings-folder'
import { requireNamedVideo } from './side-files'
import { noteTakeUses } from './take-uses'

const PNG_DATA_URL = 'data:image/png;base64,'
const LONGEST_FILE_NAME = 255
const NAME_TAKEN = 'A different project already uses this name'
const NAME_TOO_LONG = 'This name is too long. Choose a shorter one.'

export const getProjectPreviewPath = (projectPath: string) => `${projectPath}.preview.png`

/** What is done to a file follows one another, so that the last one asked for is the one that stays. */
const ofFile = makeQueues()
/** A project may get a name that another one takes at the same time. None waits long for another one's disk. */
const ofAllProjects = makeQueue({ patienceMs: 500 })

/** For named projects; `path` is the project's own, before it has another one. */
export const inTurn = <Value>(path: string | undefined, work: () => Promise<Value>): Promise<Value> => ofFile(path ?? '', async () => {
  if (path) await requireAnswer(path)
  return ofAllProjects(work)
})

/** Tells whether a file still holds what was last read from it or written to it. */
export const revisionOf = (text: string) => createHash('sha1').update(text).digest('base64')

export function sanitizeProjectName(name: unknown): string | null {
  if (typeof name !== 'string') return null
  const clean = name
    .trim()
    .replace(/\.tavrix$/i, '')
    .replace(/[<>:"/\\|?*]/g, '')
    .replace(/[\u0000-\u001f]/g, '')
    .replace(/\s+/g, ' ')
    .replace(/[. ]+$/, '')
    .trim()
  return clean || null
}

/** With the name of its picture, the longest that a project needs. */
const isTooLong = (name: string) => Buffer.byteLength(getProjectPreviewPath(`${name}.tavrix`)) > LONGEST_FILE_NAME

function shortened(name: string): string {
  const signs = [...name]
  while (isTooLong(signs.join(''))) signs.pop()
  return signs.join('').trim()
}

const projectIdOf = (document: unknown) =>
  isJsonObject(document) && typeof document.projectId === 'string' && document.projectId.trim() ? document.projectId : null

/** A project keeps its first id for good; it tells it from others of the same name. */
function ensureProjectId(document: unknown): { document: unknown; projectId: string } {
  const projectId = projectIdOf(document) ?? randomUUID()
  return { document: isJsonObject(document) ? { ...document, projectId } : document, projectId }
}

/** Undefined leaves the picture as it is, an empty one removes it. */
async function writeProjectPreview(projectPath: string, preview: string | null | undefined): Promise<void> {
  if (preview === undefined) return
  const path = getProjectPreviewPath(projectPath)
  if (!preview) {
    await rm(path, { force: true }).catch(() => {})
    return
  }
  if (!preview.startsWith(PNG_DATA_URL)) throw new Error('Project thumbnail must be a PNG data URL.')
  // The project itself is safe by then.
  await replaceFile(path, Buffer.from(preview.slice(PNG_DATA_URL.length), 'base64'))
    .catch((error) => console.warn('A project has no new picture:', error))
}

/**
 * Null for a missing file. One that cannot be read now rejects, so that nothing is written over it; so does a missing folder:
 * its disk may have been pulled out, and a new folder in its place would be out of sight once that is back.
 */
export async function readText(path: string): Promise<string | null> {
  try {
    return await readRegularText(path)
  } catch (error) {
    if (!isMissingFile(error)) throw error
    const folder = dirname(path)
    await access(folder).catch((cause: unknown) => {
      throw Object.assign(new Error(`The folder ${folder} cannot be reached.`, { cause }), { code: 'ENOENT' })
    })
    return null
  }
}

/** By path. A save whose answer got lost, or that failed after all, is nobody else's change. */
const lastWritten = new Map<string, string>()

/** `file`: what is written over, where the path leads to another by a link of the user's. */
async function writeText(path: string, text: string, file = path): Promise<string> {
  await replaceFile(file, text)
  const revision = revisionOf(text)
  lastWritten.set(path, revision)
  return revision
}

/** What may become of the file at a project's place: another project is left alone, another version of this one is kept. */
async function judgeFile(path: string, projectId: string | null, revision: string | null | undefined): Promise<'own' | 'changed' | 'another'> {
  const text = await readText(path)
  if (text === null || (revision && revisionOf(text) === revision)) return 'own'
  const held = projectIdOf(parsedOrNull(text))
  if (held !== null && held !== projectId) return 'another'
  // Who does not say what it has read is known by the id alone.
  if (revision === undefined) return held === null ? 'another' : 'own'
  return revisionOf(text) === lastWritten.get(path) ? 'own' : 'changed'
}

/** For what somebody else has written meanwhile: a name under which it can be found again. */
export function nameOfOtherVersion(stem: string, extension: string): string {
  const when = new Date().toLocaleString('sv-SE').replaceAll(':', '.')
  return `${join(dirname(stem), [...basename(stem)].slice(0, 50).join(''))} (changed elsewhere ${when}).${extension}`
}

/** Writes over what somebody else has written, once that has a name of its own under which it can be opened. */
async function writeBesideOther<Result>(path: string, stem: string, write: () => Promise<Result>): Promise<Result & { keptVersion: string }> {
  const keptVersion = nameOfOtherVersion(stem, 'tavrix')
  await copyFile(path, keptVersion, constants.COPYFILE_EXCL)
  try {
    return { ...(await write()), keptVersion }
  } catch (error) {
    const [there, kept] = await Promise.all([path, keptVersion].map((each) => readRegularFile(each).catch(() => null)))
    if (there && kept?.equals(there)) await rm(keptVersion, { force: true }).catch(() => {})
    throw error
  }
}

/** The file itself, or the one to which the link at its place leads. */
export async function fileAt(path: string): Promise<string> {
  const isLink = await lstat(path).then((status) => status.isSymbolicLink(), () => false)
  return (isLink && (await realPathOrNull(path))) || path
}

/**
 * Where this run has opened or written a project, as it was spelled then, with the file that was read or written there. A place
 * stays good while its file or disk is missing.
 */
const placesOfProjects = new Map<string, string>()

/**
 * To be called with what was found to be a project, or has just become one. `file` is what `fileAt` had answered before: where
 * others may write, one of them may have put a link there in the meantime.
 */
export function allowSavingAt(path: string, file: string): void {
  placesOfProjects.set(resolvePath(path), file)
}

type NamedFile = KnownProjectFile & { path: string }

/** The file that a page calls the project's own; null where that is the page's word alone. */
const ownFile = (path: unknown, revision?: string | null): NamedFile | null =>
  typeof path === 'string' && placesOfProjects.has(resolvePath(path)) ? { path: resolvePath(path), revision } : null

interface Written {
  path: string
  revision: string
  keptVersion?: string
}

async function writeProject(path: string, document: unknown, preview: string | null | undefined, place?: string): Promise<Written> {
  const file = place ?? (await fileAt(path))
  const revision = await writeText(path, JSON.stringify(document, null, 2), file)
  allowSavingAt(path, file)
  await writeProjectPreview(path, preview)
  await addRecentProject(path).catch((error) => console.warn('The recent projects could not be noted:', error))
  void noteTakeUses(path, document)
  return { path, revision }
}

/** Writes over the project's own file. Null when another project lies there by now. */
async function writeOwnProject(
  { path, revision }: NamedFile, document: unknown, preview: string | null | undefined,
): Promise<Written | null> {
  const found = await judgeFile(path, projectIdOf(document), revision)
  if (found === 'another') return null
  // Where others may write, one of them may have put a link in the project's place since. The project then takes its place, and
  // what it leads to stays as it is.
  const file = await fileAt(path)
  const isOthersLink = file !== path && file !== placesOfProjects.get(path)
  const write = () => writeProject(path, document, preview, isOthersLink ? path : file)
  return found === 'changed' && !isOthersLink ? writeBesideOther(path, basePath(path), write) : write()
}

/** The open project goes on under another name; one that was opened meanwhile stays the open one. */
function followMove(document: unknown, from: string | null, to: string): void {
  const { videoPath, projectPath } = currentRecording
  const isShown = videoPath === null || (isJsonObject(document) && toLocalPath(document.videoPath) === videoPath)
  if (isShown && (projectPath === null ? null : resolvePath(projectPath)) === from) currentRecording.projectPath = to
}

/** Whether the text beside a recording holds edits that the editor has neither read nor written. */
function isOthersWork(path: string, text: string, revision: string | null | undefined): boolean {
  if ([revision, lastWritten.get(path)].includes(revisionOf(text))) return false
  // One in which nobody has changed anything holds nothing to keep.
  const other = parsedOrNull(text)
  return isJsonObject(other) && other.edited !== false
}

/** The project beside the recording says where its edits have gone: who opens the recording goes on with them there. */
async function noteMove(document: unknown, from: string | null, to: string, revision: string | null | undefined): Promise<void> {
  const videoPath = isJsonObject(document) ? toLocalPath(document.videoPath) : null
  if (!videoPath) return
  await requireNamedVideo(videoPath)
  const beside = automaticProjectPath(videoPath)
  const text = await readText(beside)
  const stored = text === null ? null : parsedOrNull(text)
  const movedTo = isJsonObject(stored) ? stored.movedTo : undefined
  if (from && movedTo !== from) return
  // What somebody else has done to the recording meanwhile is nowhere else: the recording goes on opening that.
  if (text !== null && !movedTo && isOthersWork(beside, text, revision)) return
  await replaceFile(beside, JSON.stringify({ ...(document as object), movedTo: to }))
}

async function moved(
  document: unknown, projectId: string, from: string | null, written: Written, revision?: string | null,
): Promise<ProjectSaveResult> {
  if (from === written.path) return saved(projectId, written)
  followMove(document, from, written.path)
  await noteMove(document, from, written.path, revision).catch((error) => console.warn('The new name could not be noted beside the recording:', error))
  return saved(projectId, written)
}

const saved = (projectId: string, written: Written): ProjectSaveResult =>
  ({ success: true, ...written, projectId, message: 'Project saved successfully' })

const failed = (error: unknown): ProjectSaveResult => {
  console.error('Failed to save project file:', error)
  return { success: false, message: 'Failed to save project file', error: whyNotWritten(error) }
}

/** Another place may cure it. */
const isOfTheDisk = (error: unknown) => typeof (error as NodeJS.ErrnoException | null)?.code === 'string'

/** Saves over the project's own file. Where that cannot be, the user is asked where to, unless the save runs by itself. */
export async function saveProjectFile(
  page: DesktopWindow, project: unknown, suggestedName?: unknown, currentPath?: unknown, preview?: string | null,
  { revision, quietly = false }: { revision?: string | null; quietly?: boolean } = {},
): Promise<ProjectSaveResult> {
  try {
    const { document, projectId } = ensureProjectId(project)
    const current = ownFile(currentPath, revision)
    if (current) {
      const written = await inTurn(current.path, () => writeOwnProject(current, document, preview)).catch((error: unknown) => {
        if (quietly || !isOfTheDisk(error)) throw error
        return null
      })
      if (written) return saved(projectId, written)
      if (quietly) return { success: false, message: `Another project lies at ${current.path} now. Give this one a new name.` }
    } else if (quietly) {
      return { success: false, message: `No project has been opened at ${String(currentPath)}. Save this one under a name.` }
    }

    const name = sanitizeProjectName(suggestedName)
    const chosen = await getDesktop().dialogs.save({
      parent: page,
      title: 'Save Tavrix Project',
      path: join(await getPlaceForProjects().catch(() => homedir()), `${name ? shortened(name) : `project-${Date.now()}`}.tavrix`),
      filters: [{ name: 'Tavrix Project', extensions: ['tavrix'] }, { name: 'JSON', extensions: ['json'] }],
    })
    if (!chosen) return { success: false, canceled: true, message: 'Save project canceled' }
    const path = await withExtension(chosen, [...PROJECT_EXTENSIONS, 'json'])
    return await inTurn(path, async () => moved(document, projectId, current?.path ?? null, await writeProject(path, document, preview), revision))
  } catch (error) {
    return failed(error)
  }
}

/** Where capitals make no difference, a file answers to other spellings of its name as well: the folder's list tells. */
async function isTaken(target: string, own: string | null): Promise<boolean> {
  if (!(await lstat(target).then(() => true, () => false))) return false
  if (!own || dirname(own) !== dirname(target)) return true
  const spelling = (path: string) => basename(path).normalize().toLowerCase()
  const names = await readdir(dirname(target))
  return spelling(own) !== spelling(target) || [own, target].every((path) => names.includes(basename(path)))
}

/** Moves the project's own file to the new name, with all that has been done to it. Null where its folder is closed. */
async function renameProject(
  current: NamedFile, name: string, document: unknown, preview: string | null | undefined,
): Promise<Written | 'taken' | null> {
  const target = join(dirname(current.path), `${name}.tavrix`)
  if (target !== current.path && (await isTaken(target, current.path))) return 'taken'
  try {
    const written = await writeOwnProject(current, document, preview)
    if (!written || target === current.path) return written
    await rename(current.path, target)
    const file = placesOfProjects.get(current.path)!
    allowSavingAt(target, file === current.path ? target : file)
    await rename(getProjectPreviewPath(current.path), getProjectPreviewPath(target)).catch(() => {})
    await changeRecentProjects((paths) => [target, ...paths.filter((path) => resolvePath(path) !== current.path)])
      .catch((error) => console.warn('The recent projects could not be noted:', error))
    void noteTakeUses(target, document)
    return { ...written, path: target }
  } catch (error) {
    if (saysClosedFolder(error)) return null
    throw error
  }
}

/**
 * Gives the project a name. Its own file moves, where it lies; a first name, and that of a project whose folder cannot be
 * written, go to the projects folder.
 */
export async function saveProjectFileNamed(
  project: unknown, typedName: unknown, preview?: string | null, currentFile?: KnownProjectFile | null,
): Promise<ProjectSaveResult> {
  const name = sanitizeProjectName(typedName)
  if (!name) return { success: false, message: 'Project name is required' }
  if (isTooLong(name)) return { success: false, message: NAME_TOO_LONG }
  try {
    const { document, projectId } = ensureProjectId(project)
    const current = ownFile(currentFile?.path, currentFile?.revision)
    return await inTurn(current?.path, async () => {
      const renamed = current && (await renameProject(current, name, document, preview))
      if (renamed === 'taken') return { success: false, message: NAME_TAKEN }
      if (renamed) return moved(document, projectId, current.path, renamed)

      const target = join(await getPlaceForProjects(), `${name}.tavrix`)
      if (await isTaken(target, null)) return { success: false, message: NAME_TAKEN }
      return moved(document, projectId, current?.path ?? null, await writeProject(target, document, preview), currentFile?.revision)
    })
  } catch (error) {
    return failed(error)
  }
}

/** Keeps the edits of a recording beside it until they get a name. */
export async function saveRecordingProject(video: unknown, project: unknown, revision?: string | null): Promise<ProjectSaveResult> {
  const videoPath = toLocalPath(video)
  if (!videoPath) return { success: false, error: 'No video path' }
  const path = automaticProjectPath(videoPath)
  const text = JSON.stringify(project)
  const write = async () => {
    const revision = await writeText(path, text)
    void noteTakeUses(path, project)
    return { success: true, revision }
  }
  try {
    return await ofFile(path, async () => {
      const found = revision === undefined ? null : await readText(path)
      // Edits beside a film that is gone would look safe, and nobody could open them.
      if (!(await isFile(videoPath))) return { success: false, error: `The recording ${videoPath} is no longer there. Put it back, or save the project under a name.` }
      if (found === null || !isOthersWork(path, found, revision)) return write()
      return writeBesideOther(path, join(await getPlaceForProjects(), basename(basePath(videoPath))), write)
    })
  } catch (error) {
    return { success: false, error: whyNotWritten(error) }
  }
}
