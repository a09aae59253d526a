// Old recordings make room for new ones, unless something still needs them.

import { readdir, readFile, stat } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { isMissingFile, parseJsonText } from '../json-file'
import { resolvePath } from '../paths'
import { currentRecording } from './current-recording'
import { mediaFilesOfProject } from './project-media'
import { hasProjectExtension, readRecentProjects } from './recent-projects'
import {
  basePath, companionSuffixes, deleteTake, isFile, isRecorderFileName, isWebcamFile, PROJECT_EXTENSIONS, realPathOrNull, unfinishedMarkPath, webcamFilesOf,
} from '../media/recording-files'
import { allRecordingsDirs, getRecordingsDir, PROJECTS_DIR_NAME } from './recordings-folder'

const KEPT_RECORDINGS = 20
const KEPT_MS = 14 * 24 * 60 * 60 * 1000

interface Take {
  videoPath: string
  webcamPaths: string[]
  modifiedMs: number
}

async function savedProjects(): Promise<string[]> {
  const found = new Set(await readRecentProjects())
  for (const folder of await allRecordingsDirs()) {
    const projects = join(folder, PROJECTS_DIR_NAME)
    const names = await readdir(projects).catch((error) => {
      if (isMissingFile(error)) return []
      throw error
    })
    for (const name of names) {
      if (hasProjectExtension(name) || extname(name).toLowerCase() === '.json') found.add(join(projects, name))
    }
  }
  return [...found]
}

/** Rejects when a project is there but cannot be read: it may need any of the recordings. */
async function filesOfSavedProjects(): Promise<string[]> {
  const files: string[] = []
  for (const project of await savedProjects()) {
    try {
      files.push(...mediaFilesOfProject(parseJsonText(await readFile(project, 'utf8'))))
    } catch (error) {
      if (isMissingFile(error)) continue
      console.warn('[prune] Aborting recording prune because a saved project is unreadable', project, error)
      throw error
    }
  }
  return files
}

async function withRealPaths(paths: readonly (string | null | undefined)[]): Promise<Set<string>> {
  const resolved = paths.filter((path) => typeof path === 'string').map(resolvePath)
  const real = await Promise.all(resolved.map(realPathOrNull))
  return new Set([...resolved, ...real.filter((path) => path !== null)])
}

/** The takes in the folder, newest first, then webcam recordings whose video is unknown, each as a take of its own. */
async function listTakes(folder: string): Promise<{ takes: Take[]; strayWebcams: Take[] }> {
  const paths = (await readdir(folder)).filter(isRecorderFileName).map((name) => join(folder, name))
  const found = await Promise.all(paths.map(async (videoPath) => {
    const status = await stat(videoPath).catch(() => null)
    return status?.isFile() ? { videoPath, modifiedMs: status.mtimeMs, webcamPaths: await webcamFilesOf(videoPath) } : null
  }))
  const files = found.filter((file) => file !== null)
  const takes = files.filter((file) => !isWebcamFile(file.videoPath)).sort((one, other) => other.modifiedMs - one.modifiedMs)
  const paired = new Set(takes.flatMap((take) => take.webcamPaths))
  return { takes, strayWebcams: files.filter((file) => isWebcamFile(file.videoPath) && !paired.has(file.videoPath)) }
}

const hasProjectBeside = async (videoPath: string) =>
  (await Promise.all(PROJECT_EXTENSIONS.map((extension) => isFile(`${basePath(videoPath)}.${extension}`)))).some(Boolean)

/** Deletes recordings older than two weeks or beyond the newest twenty, each with all its files. */
export async function pruneRecordings(keep: readonly string[]): Promise<void> {
  const folder = await getRecordingsDir()
  const { videoPath, session } = currentRecording
  const needed = await withRealPaths([...keep, videoPath, session?.webcamPath, ...(await filesOfSavedProjects())])

  const isOld = (take: Take) => Date.now() - take.modifiedMs > KEPT_MS
  const { takes, strayWebcams } = await listTakes(folder)
  const superseded = takes.filter((take, position) => position >= KEPT_RECORDINGS || isOld(take))
  // A stray webcam recording only ages: its video may just be on its way.
  for (const take of [...superseded, ...strayWebcams.filter(isOld)]) {
    // Another video's project may play the narration of this one.
    const tracks = companionSuffixes.map((suffix) => basePath(take.videoPath) + suffix)
    const files = await withRealPaths([take.videoPath, ...take.webcamPaths, ...tracks])
    if ([...files].some((file) => needed.has(file)) || (await hasProjectBeside(take.videoPath))) continue
    if (await isFile(unfinishedMarkPath(take.videoPath))) continue
    await deleteTake(take.videoPath).catch((error) => {
      console.warn('Failed to prune old auto recording:', basename(take.videoPath), error)
    })
  }
}
