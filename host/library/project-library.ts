// The user's projects on disk: saving, opening, listing and deleting them.

import { randomUUID } from 'node:crypto'
import { readdir, readFile, rm, stat, unlink } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import type { ProjectListEntry, ProjectOpenResult, ProjectSaveResult, SuccessResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { withExtension } from '../chosen-path'
import { errorText } from '../../bridge/error-text'
import { isJsonObject, isMissingFile, parseJsonText, replaceFile, writeJsonFile } from '../json-file'
import { resolvePath, toLocalPath } from '../paths'
import { whyNotWritten } from '../plain-failure'
import { getDesktop } from '../running-desktop'
import { approveMediaOfCurrentVideo, approveNamedFile, replaceApprovedMediaPaths } from '../media/approved-media'
import { currentRecording } from './current-recording'
import { mediaFilesOfProject } from './project-media'
import { addRecentProject, changeRecentProjects, hasProjectExtension, readRecentProjects } from './recent-projects'
import { automaticProjectPath, isFile, isPathInside, PROJECT_EXTENSIONS, realPathOrNull } from '../media/recording-files'
import { getProjectsDir } from './recordings-folder'
import { resolveRecordingSession } from './recording-session'

const PNG_DATA_URL = 'data:image/png;base64,'

const getProjectPreviewPath = (projectPath: string) => `${projectPath}.preview.png`

/** The named project that is open moves as a whole, whichever files that takes. */
const OPEN_PROJECT = 'open project'

/** Writes of one file follow one another, so that the last one asked for is the one that stays. */
const lastWrites = new Map<string, Promise<unknown>>()

function afterEarlierWrites<Value>(of: string, write: () => Promise<Value>): Promise<Value> {
  const turn = (lastWrites.get(of) ?? Promise.resolve()).catch(() => {}).then(write)
  lastWrites.set(of, turn)
  const forget = () => {
    if (lastWrites.get(of) === turn) lastWrites.delete(of)
  }
  turn.then(forget, forget)
  return turn
}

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
  await replaceFile(path, Buffer.from(preview.slice(PNG_DATA_URL.length), 'base64'))
}

async function writeProject(path: string, document: unknown, preview: string | null | undefined): Promise<void> {
  await writeJsonFile(path, document)
  await writeProjectPreview(path, preview)
  await addRecentProject(path).catch((error) => console.warn('The recent projects could not be noted:', error))
}

const saved = (path: string, projectId: string) => ({ success: true, path, projectId, message: 'Project saved successfully' })

const projectIdIn = (path: string) => readFile(path, 'utf8').then((text) => projectIdOf(parseJsonText(text))).catch(() => null)

/** The open project's file; or that of the one before, whose last edits come when another window has just chosen something else. */
async function ownFileOf(projectId: string, path: unknown): Promise<string | null> {
  if (typeof path !== 'string') return null
  const open = currentRecording.projectPath
  if (open && resolvePath(path) === resolvePath(open)) return open
  return (await projectIdIn(resolvePath(path))) === projectId ? resolvePath(path) : null
}

/** Saves over the project's own file, or asks where to. */
export async function saveProjectFile(
  page: DesktopWindow, project: unknown, suggestedName?: unknown, currentPath?: unknown, preview?: string | null,
): Promise<ProjectSaveResult> {
  try {
    const { document, projectId } = ensureProjectId(project)
    const save = (path: string) => writeProject(path, document, preview)
    const written = await afterEarlierWrites(OPEN_PROJECT, async () => {
      const path = await ownFileOf(projectId, currentPath)
      if (path) await save(path)
      return path
    })
    if (written) return saved(written, projectId)

    const chosen = await getDesktop().dialogs.save({
      parent: page,
      title: 'Save Tavrix Project',
      path: join(await getProjectsDir(), `${sanitizeProjectName(suggestedName) ?? `project-${Date.now()}`}.tavrix`),
      filters: [{ name: 'Tavrix Project', extensions: ['tavrix'] }, { name: 'JSON', extensions: ['json'] }],
    })
    if (!chosen) return { success: false, canceled: true, message: 'Save project canceled' }
    const path = await withExtension(chosen, [...PROJECT_EXTENSIONS, 'json'])
    await afterEarlierWrites(OPEN_PROJECT, async () => {
      await save(path)
      currentRecording.projectPath = path
    })
    return saved(path, projectId)
  } catch (error) {
    console.error('Failed to save project file:', error)
    return { success: false, message: 'Failed to save project file', error: whyNotWritten(error) }
  }
}

/** Why a name is taken, or null when the project may be written there. */
async function refuseName(target: string, document: unknown, previous: string | null): Promise<string | null> {
  const real = await realPathOrNull(target)
  if (!real) return null
  if (previous && real === (await realPathOrNull(previous))) return null
  const unsure = 'Unable to verify project identity for the chosen name'
  const another = 'A different project already uses this name'
  try {
    const existing = parseJsonText(await readFile(target, 'utf8'))
    const ids = [projectIdOf(existing), projectIdOf(document)]
    if (ids[0] && ids[1]) return ids[0] === ids[1] ? null : another
    const videos = [existing, document].map((each) => (isJsonObject(each) && typeof each.videoPath === 'string' ? each.videoPath : ''))
    return videos[0] && videos[1] && videos[0] !== videos[1] ? another : unsure
  } catch (error) {
    console.warn('Failed to verify existing named project before overwrite:', error)
    return unsure
  }
}

/** Whether a file holds another project, as when one is saved while the next is being opened. */
async function holdsAnotherProject(path: string, projectId: string): Promise<boolean> {
  const held = await projectIdIn(path)
  return held !== null && held !== projectId
}

/** The project has moved to another name: its old file goes. */
async function removePreviousProject(previous: string, projectId: string): Promise<void> {
  if (await holdsAnotherProject(previous, projectId)) return
  const real = await realPathOrNull(previous)
  await rm(previous, { force: true })
  await rm(getProjectPreviewPath(previous), { force: true }).catch(() => {})
  await changeRecentProjects(async (paths) => {
    const reals = await Promise.all(paths.map(realPathOrNull))
    return paths.filter((path, position) => resolvePath(path) !== resolvePath(previous) && (real === null || reals[position] !== real))
  })
}

/** Saves under a typed name in the projects folder. For an open project this is a rename. */
export async function saveProjectFileNamed(project: unknown, typedName: unknown, preview?: string | null): Promise<ProjectSaveResult> {
  const name = sanitizeProjectName(typedName)
  if (!name) return { success: false, message: 'Project name is required' }
  try {
    const { document, projectId } = ensureProjectId(project)
    return await afterEarlierWrites(OPEN_PROJECT, async () => {
      const target = join(await getProjectsDir(), `${name}.tavrix`)
      const previous = currentRecording.projectPath
      const refusal = await refuseName(target, document, previous)
      if (refusal) return { success: false, message: refusal }
      const previousReal = previous && (await realPathOrNull(previous))
      await writeProject(target, document, preview)
      if (previous && previousReal && previousReal !== (await realPathOrNull(target))) await removePreviousProject(previous, projectId)
      currentRecording.projectPath = target
      return saved(target, projectId)
    })
  } catch (error) {
    console.error('Failed to save named project file:', error)
    return { success: false, message: 'Failed to save project file', error: whyNotWritten(error) }
  }
}

/** The document's video, or what keeps the project from opening. */
async function videoOfProject(document: unknown): Promise<{ videoPath: string } | { message: string }> {
  if (!isJsonObject(document)) return { message: 'Invalid project file format' }
  if (typeof document.videoPath !== 'string') return { message: 'Project file is missing a video path' }
  const videoPath = toLocalPath(document.videoPath)
  if (!videoPath) return { message: 'Project file is missing a valid video path' }
  return (await isFile(videoPath)) ? { videoPath } : { message: `Project video file not found: ${videoPath}` }
}

async function webcamOfProject(document: unknown): Promise<string | null> {
  const editor = isJsonObject(document) && isJsonObject(document.editor) ? document.editor : {}
  const webcamPath = toLocalPath(isJsonObject(editor.webcam) ? editor.webcam.sourcePath : null)
  return webcamPath && (await isFile(webcamPath)) ? webcamPath : null
}

/** In turn with the saves: one that still runs would make its own project the open one again. */
const openProjectFile = (given: string) => afterEarlierWrites(OPEN_PROJECT, () => readAndOpenProject(resolvePath(given)))

async function readAndOpenProject(path: string): Promise<ProjectOpenResult> {
  let project: unknown
  try {
    project = parseJsonText(await readFile(path, 'utf8'))
  } catch (error) {
    return { success: false, canceled: false, message: `Failed to read project file: ${errorText(error)}` }
  }
  const video = await videoOfProject(project)
  if ('message' in video) return { success: false, canceled: false, message: video.message }

  const { videoPath } = video
  if (!await approveNamedFile(videoPath, 'project')) {
    return { success: false, canceled: false, message: `The project's video is not named like one: ${videoPath}. Open that file by itself first, then the project.` }
  }
  await replaceApprovedMediaPaths(videoPath, mediaFilesOfProject(project))
  await addRecentProject(path)
  const stored = await resolveRecordingSession(videoPath)
  currentRecording.projectPath = path
  currentRecording.videoPath = videoPath
  currentRecording.session = { ...stored, videoPath, webcamPath: await webcamOfProject(project), timeOffsetMs: 0 }
  return { success: true, path, project }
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
      { name: 'All Files', extensions: ['*'] },
    ],
    pick: 'file',
  })
  return picked?.[0] ?? { success: false, canceled: true, message: 'Open project canceled' }
})

export const loadCurrentProjectFile = () => openOrTell(
  'Failed to load current project file',
  'Failed to load current project file:',
  async () => currentRecording.projectPath ?? { success: false, message: 'No active project' },
)

export const openProjectFileAtPath = (path: unknown) => openOrTell(
  'Failed to open project file',
  'Failed to open project file at path:',
  async () => String(path),
)

async function buildProjectListEntry(path: string, projectsDir: string): Promise<ProjectListEntry | null> {
  const status = await stat(path).catch(() => null)
  if (!status?.isFile() || !hasProjectExtension(path)) return null
  const preview = getProjectPreviewPath(path)
  const hasPreview = await isFile(preview)
  if (hasPreview) await approveNamedFile(preview, 'project')
  return {
    path,
    name: basename(path, extname(path)),
    updatedAt: status.mtimeMs,
    thumbnailPath: hasPreview ? preview : null,
    isCurrent: currentRecording.projectPath !== null && resolvePath(currentRecording.projectPath) === path,
    isInProjectsDirectory: dirname(path) === projectsDir,
  }
}

/** The projects folder's projects and the recent ones, newest first. */
export async function listProjectFiles(): Promise<SuccessResult<{ projectsDir: string | null; entries: ProjectListEntry[] }>> {
  try {
    const projectsDir = await getProjectsDir()
    const names = await readdir(projectsDir).catch(() => [])
    const inFolder = names.filter(hasProjectExtension).map((name) => join(projectsDir, name))
    const paths = [...new Set([...inFolder, ...(await readRecentProjects().catch(() => []))].map(resolvePath))]
    const entries = (await Promise.all(paths.map((path) => buildProjectListEntry(path, projectsDir))))
      .filter((entry) => entry !== null)
      .sort((one, other) => other.updatedAt - one.updatedAt)
    await changeRecentProjects((recent) => {
      const savedMeanwhile = recent.filter((path) => !paths.includes(resolvePath(path)))
      return [...savedMeanwhile, ...entries.map((entry) => entry.path)]
    }).catch((error) => console.warn('The recent projects could not be noted:', error))
    return { success: true, projectsDir, entries }
  } catch (error) {
    return { success: false, projectsDir: null, entries: [], error: errorText(error) }
  }
}

export async function deleteProject(path: unknown): Promise<SuccessResult> {
  try {
    const folder = await getProjectsDir()
    const resolved = typeof path === 'string' ? resolvePath(path) : folder
    if (resolved === folder || !isPathInside(resolved, folder) || !hasProjectExtension(resolved)) {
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

/** The project that a recording keeps by itself until it is saved under a name. */
export async function saveRecordingProject(video: unknown, project: unknown): Promise<SuccessResult> {
  const videoPath = toLocalPath(video)
  if (!videoPath) return { success: false, error: 'No video path' }
  const path = automaticProjectPath(videoPath)
  try {
    await afterEarlierWrites(path, () => replaceFile(path, JSON.stringify(project)))
    return { success: true }
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}

export async function loadRecordingProject(video: unknown): Promise<SuccessResult<{ project?: unknown }>> {
  const videoPath = toLocalPath(video)
  if (!videoPath) return { success: false }
  try {
    const project = parseJsonText(await readFile(automaticProjectPath(videoPath), 'utf8'))
    await approveMediaOfCurrentVideo(mediaFilesOfProject(project))
    return { success: true, project }
  } catch {
    return { success: false }
  }
}
