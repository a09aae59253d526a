// The user's projects on disk: opening, listing and deleting them.

import { basename, dirname, extname, join } from 'node:path'
import type { ProjectListEntry, ProjectOpenResult, RecordingProjectResult, SuccessResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { errorText } from '../../bridge/error-text'
import { isProjectFile, type ProjectFile } from '../../pages/model/project-file'
import { readdir, rename, rm, stat, unlink } from '../storage/answering-files'
import { brokenFileName, isJsonObject, isMissingFile, parsedOrNull, parseJsonText, readJson } from '../storage/json-file'
import { resolvePath, toLocalPath } from '../storage/paths'
import { readRegularText } from '../storage/regular-file'
import { getDesktop } from '../running-desktop'
import { approveMediaOfCurrentVideo, approveNamedFile, approveVideoForEditor } from '../media/approved-media'
import { isAnswering, isAnsweringSoon } from '../storage/answering-disks'
import { currentRecording, followChoice, noteChoice } from './current-recording'
import { markOpened } from './files-in-work'
import { allFiles } from './media-pickers'
import { followMovedFiles, mediaFilesOfProject } from './project-media'
import { addRecentProject, hasProjectExtension, readRecentProjects } from './recent-projects'
import { automaticProjectPath, isFile, isPathInside, PROJECT_EXTENSIONS } from '../media/recording-files'
import { allProjectsDirs, getProjectsDir, PROJECTS_DIR_NAME } from './recordings-folder'
import { resolveRecordingSession } from './recording-session'
import { allowSavingAt, fileAt, getProjectPreviewPath, inTurn, readText, revisionOf } from './save-project'
import { requireNamedVideo } from './side-files'
import { noteEditedTake, noteTakeUses } from './take-uses'

/** The document's video, or what keeps the project from opening. */
async function videoOfProject(document: unknown): Promise<{ videoPath: string } | { message: string }> {
  if (!isJsonObject(document)) return { message: 'Invalid project file format' }
  if (typeof document.videoPath !== 'string') return { message: 'Project file is missing a video path' }
  const videoPath = toLocalPath(document.videoPath)
  if (!videoPath) return { message: 'Project file is missing a valid video path' }
  if (!(await isFile(videoPath))) return { message: `Project video file not found: ${videoPath}` }
  return isProjectFile(document) ? { videoPath } : { message: 'Invalid project file format' }
}

async function webcamOfProject(document: unknown): Promise<string | null> {
  const editor = isJsonObject(document) && isJsonObject(document.editor) ? document.editor : {}
  const webcamPath = toLocalPath(isJsonObject(editor.webcam) ? editor.webcam.sourcePath : null)
  return webcamPath && (await isAnsweringSoon(webcamPath)) && (await isFile(webcamPath)) ? webcamPath : null
}

/** In turn with the saves: one that still runs would make its own project the open one again. */
function openProjectFile(given: string): Promise<ProjectOpenResult> {
  const path = resolvePath(given)
  if (path !== currentRecording.projectPath) noteChoice()
  const isWanted = followChoice()
  return inTurn(path, () => readAndOpenProject(path, isWanted)).catch(cannotBeRead)
}

const cannotBeRead = (error: unknown): ProjectOpenResult => ({ success: false, canceled: false, message: `Failed to read project file: ${errorText(error)}` })

/** `film`: beside which the project's edits began. It may lie anywhere, and its folder have another name since. */
async function readAndOpenProject(path: string, isWanted: () => boolean, film?: string): Promise<ProjectOpenResult> {
  let project: unknown
  let text: string
  const file = await fileAt(path)
  try {
    text = await readRegularText(file)
    project = parseJsonText(text)
  } catch (error) {
    return cannotBeRead(error)
  }
  await followMovedFiles(project, path)
  if (film) await followMovedFiles(project, automaticProjectPath(film))
  const video = await videoOfProject(project)
  if ('message' in video) return { success: false, canceled: false, message: video.message }

  const { videoPath } = video
  if (!await approveNamedFile(videoPath, 'project')) {
    return { success: false, canceled: false, message: `The project's video is not named like one: ${videoPath}. Open that file by itself first, then the project.` }
  }
  const session = { ...(await resolveRecordingSession(videoPath)), videoPath, webcamPath: await webcamOfProject(project), timeOffsetMs: 0 }
  if (!isWanted()) return { success: false, canceled: true, message: 'Something else has been opened meanwhile.' }
  allowSavingAt(path, file)
  // An editor that shows it already goes on playing what lies beside the recording.
  await approveVideoForEditor(videoPath, mediaFilesOfProject(project))
  await addRecentProject(path).catch((error) => console.warn('The recent projects could not be noted:', error))
  void noteTakeUses(path, project)
  Object.assign(currentRecording, { projectPath: path, videoPath, session })
  return { success: true, path, project, revision: revisionOf(text) }
}

async function openOrTell(failure: string, log: string, choose: () => Promise<string | ProjectOpenResult>): Promise<ProjectOpenResult> {
  try {
    const chosen = await choose()
    return typeof chosen === 'string' ? await openProjectFile(chosen) : chosen
  } catch (error) {
    console.error(log, error)
    return { success: false, message: failure, error: errorText(error) }
  }
}

export const loadProjectFile = (page: DesktopWindow) => openOrTell('Failed to load project file', 'Failed to load project file:', async () => {
  const picked = await getDesktop().dialogs.open({
    parent: page,
    title: 'Open Tavrix Project',
    folder: await getProjectsDir(),
    filters: [
      { name: 'Tavrix Project', extensions: [...PROJECT_EXTENSIONS] },
      { name: 'JSON', extensions: ['json'] },
      allFiles,
    ],
    pick: 'file',
  })
  return picked?.[0] ?? { success: false, canceled: true, message: 'Open project canceled' }
})

/** Names the project also when it cannot be opened. */
export const loadCurrentProjectFile = () => openOrTell(
  'Failed to load current project file',
  'Failed to load current project file:',
  async () => currentRecording.projectPath ?? { success: false, message: 'No active project' },
).then((answer) => answer.success || !currentRecording.projectPath ? answer : { ...answer, path: currentRecording.projectPath })

export const openProjectFileAtPath = (path: unknown) => openOrTell(
  'Failed to open project file',
  'Failed to open project file at path:',
  async () => String(path),
)

async function buildProjectListEntry(path: string, projectsDirs: readonly string[]): Promise<ProjectListEntry | null> {
  const status = (await isAnswering(dirname(path))) && (await stat(path).catch(() => null))
  if (!status || !status.isFile() || !hasProjectExtension(path)) return null
  const preview = getProjectPreviewPath(path)
  const hasPreview = await isFile(preview)
  if (hasPreview) await approveNamedFile(preview, 'project')
  return {
    path,
    name: basename(path, extname(path)),
    updatedAt: status.mtimeMs,
    thumbnailPath: hasPreview ? preview : null,
    isCurrent: currentRecording.projectPath !== null && resolvePath(currentRecording.projectPath) === path,
    isInProjectsDirectory: projectsDirs.includes(dirname(path)),
  }
}

const projectsIn = async (folder: string) =>
  (await readdir(folder).catch(() => [])).filter(hasProjectExtension).map((name) => join(folder, name))

/** Those of the present recordings folder and of the ones before it, and the recent ones, newest first. */
export async function listProjectFiles(): Promise<SuccessResult<{ projectsDir: string | null; entries: ProjectListEntry[] }>> {
  try {
    // Those that lie elsewhere are there without it.
    const projectsDir = await getProjectsDir().catch(() => null)
    const folders = await allProjectsDirs().catch(() => [])
    const inFolders = (await Promise.all(folders.map(projectsIn))).flat()
    const paths = [...new Set([...inFolders, ...(await readRecentProjects().catch(() => []))].map(resolvePath))]
    const entries = (await Promise.all(paths.map((path) => buildProjectListEntry(path, folders))))
      .filter((entry) => entry !== null)
      .sort((one, other) => other.updatedAt - one.updatedAt)
    return { success: true, projectsDir, entries }
  } catch (error) {
    return { success: false, projectsDir: null, entries: [], error: errorText(error) }
  }
}

export async function deleteProject(path: unknown): Promise<SuccessResult> {
  try {
    const resolved = typeof path === 'string' ? resolvePath(path) : ''
    if (!hasProjectExtension(resolved) || !(await allProjectsDirs()).some((folder) => isPathInside(resolved, folder))) {
      return { success: false, error: 'Not a deletable project' }
    }
    await unlink(resolved)
    await rm(getProjectPreviewPath(resolved), { force: true }).catch(() => {})
    return { success: true }
  } catch (error) {
    return { success: false, error: isMissingFile(error) ? 'File not found' : errorText(error) }
  }
}

export async function getProjectsDirectory(): Promise<SuccessResult<{ path?: string }>> {
  return getProjectsDir().then((path) => ({ success: true, path }), (error) => ({ success: false, error: errorText(error) }))
}

export async function openProjectsDirectory(): Promise<SuccessResult<{ path?: string }>> {
  try {
    const path = await getProjectsDir()
    await getDesktop().system.openPath(path)
    return { success: true, path }
  } catch (error) {
    console.error('Failed to open projects folder:', error)
    return { success: false, error: errorText(error), message: 'Failed to open projects folder.' }
  }
}

/**
 * Whether the edits have no camera although there was one. Cameras are stored later than their recordings: edits that were
 * written in between don't name it either.
 */
async function isWebcamRemoved({ editor }: ProjectFile, path: string, videoPath: string): Promise<boolean> {
  if (editor.webcam?.sourcePath !== null) return false
  const webcamPath = (await resolveRecordingSession(videoPath))?.webcamPath
  return Boolean(webcamPath) && (await stat(webcamPath!)).mtimeMs <= (await stat(path)).mtimeMs
}

/** `movedTo`: the named project in which the edits have gone on. */
type RecordingProject = ProjectFile & { movedTo?: unknown }

/** The project in which a recording's edits have gone on, if that is still there. It may have another name or folder since. */
async function openNamedProject({ movedTo, projectId }: RecordingProject, videoPath: string, isWanted: () => boolean): Promise<ProjectOpenResult | null> {
  if (typeof movedTo !== 'string' || !projectId) return null
  const folders = [...new Set([dirname(movedTo), join(dirname(videoPath), PROJECTS_DIR_NAME), ...(await allProjectsDirs())])]
  const others = (await Promise.all(folders.map(projectsIn))).flat()
  for (const path of new Set([movedTo, ...folders.map((folder) => join(folder, basename(movedTo))), ...others])) {
    const found = await readJson(path).catch(() => 'broken')
    if (typeof found !== 'object' || !isProjectFile(found.value) || found.value.projectId !== projectId) continue
    const opened = await readAndOpenProject(path, isWanted, videoPath)
    if (opened.success || opened.canceled) return opened
  }
  return null
}

/** The name of that project where its disk is missing: nobody knows then whether it still is. */
async function nameOutOfReach({ movedTo }: RecordingProject): Promise<string | null> {
  return typeof movedTo === 'string' ? readText(movedTo).then(() => null, () => basename(movedTo, extname(movedTo))) : null
}

/**
 * The project that a recording keeps by itself until it gets a name, or the named one in which its edits have gone on.
 * Only a missing file means that there are no edits. A broken one is kept under another name; one that cannot be read now
 * is a failure, and nobody may write over it.
 */
export async function loadRecordingProject(video: unknown): Promise<RecordingProjectResult> {
  const videoPath = toLocalPath(video)
  if (!videoPath) return { success: false }
  const path = automaticProjectPath(videoPath)
  const isWanted = followChoice()
  try {
    return await inTurn(path, () => readRecordingProject(videoPath, path, isWanted))
  } catch (error) {
    console.error('The edits of a recording cannot be read:', path, error)
    return { success: false, error: errorText(error) }
  }
}

async function readRecordingProject(videoPath: string, path: string, isWanted: () => boolean): Promise<RecordingProjectResult> {
  const isNamed = await requireNamedVideo(videoPath).then(() => true, () => false)
  if (isNamed) await markOpened(videoPath)
  const text = await readText(path)
  if (text === null) return { success: false }
  const project = parsedOrNull(text)
  if (!isProjectFile(project)) {
    // Nothing is moved on a page's word alone.
    if (!isNamed) return { success: false }
    const kept = brokenFileName(path)
    // Where nothing can be renamed, nothing can be written over it either.
    await rename(path, kept).catch(() => {})
    void noteEditedTake(videoPath)
    return { success: false, keptBroken: kept }
  }
  const named = await openNamedProject(project, videoPath, isWanted)
  if (named?.canceled) throw new Error(named.message)
  if (named) return named
  // The edits belong to the recording beside which they lie, whatever its folder was called.
  const own = { ...project, videoPath }
  await followMovedFiles(own, path)
  await approveMediaOfCurrentVideo(mediaFilesOfProject(own))
  void noteTakeUses(path, own)
  const [isRemoved, projectOutOfReach] = [await isWebcamRemoved(own, path, videoPath), await nameOutOfReach(project)]
  return { success: true, project: own, revision: revisionOf(text), ...(isRemoved && { isWebcamRemoved: true }), ...(projectOutOfReach && { projectOutOfReach }) }
}
