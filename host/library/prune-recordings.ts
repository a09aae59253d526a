// Old recordings make room for new ones, but only those that certainly nobody needs. What cannot be found out counts as
// needed: a note that cannot be read, a project on a disk that is missing.

import { basename, dirname, join, relative } from 'node:path'
import { readdir, stat } from '../storage/answering-files'
import { DEFAULT_RECORDINGS_DIR, USER_DATA_DIR } from '../storage/folders'
import { isJsonObject, isMissingFile, parseJsonText, readJson, SettingsFile } from '../storage/json-file'
import { resolvePath } from '../storage/paths'
import { timeIn } from '../storage/process-mark'
import { readRegularText } from '../storage/regular-file'
import { isAnswering } from '../storage/answering-disks'
import { currentRecording } from './current-recording'
import { knownProjects } from './known-projects'
import {
  ARRIVING_NARRATION_SUFFIX, automaticProjectPath, basePath, deleteTake, isFile, isPathInside, isRecorderFileName, isWebcamFile, narrationNotesPath, PROJECT_EXTENSIONS, realPathOrNull,
  takeOf, TAKE_USES_SUFFIX, unfinishedMarkPath, webcamFilesOf,
} from '../media/recording-files'
import { waitingNotesPath } from './recording-notes'
import { isOpenElsewhere } from './files-in-work'
import { filesOfSameName, mediaFilesOfProject } from './project-media'
import { getRecordingsDir } from './recordings-folder'
import { noteUsesOfFile, readTakeUses } from './take-uses'

const KEPT_RECORDINGS = 20
const HOUR_MS = 60 * 60 * 1000
const KEPT_MS = 14 * 24 * HOUR_MS
/** More than this between two clean-ups, and the clock may have been put on. */
const LONGEST_STEP_MS = 7 * 24 * HOUR_MS

interface Take {
  videoPath: string
  webcamPaths: string[]
  modifiedMs: number
}

/** However wrong the clock is, nobody loses what was recorded since the start. */
const takesOfThisRun = new Set<string>()

interface History {
  /** All takes that this user's Tavrix has stored, by name, oldest first, and when: others may share the folder and change stamps. */
  takes: Record<string, number>
  /** Of the last clean-up. */
  cleanedMs?: number
  /** Since when the clock has run without a jump; always, unless one was seen. */
  steadySinceMs?: number
}

const historyFile = new SettingsFile(join(USER_DATA_DIR, 'stored-takes.json'))

/** Notes a clean-up and the take that it follows. */
async function noteCleanUp(now: number, stored?: string): Promise<History> {
  let history: History = { takes: {} }
  await historyFile.change(({ takes, cleanedMs, steadySinceMs }) => {
    const known = isJsonObject(takes) ? Object.fromEntries(Object.entries(takes).filter((take): take is [string, number] => typeof take[1] === 'number')) : {}
    const take = stored && takeOf(stored)
    const hasJumped = typeof cleanedMs === 'number' && (now < cleanedMs - HOUR_MS || now > cleanedMs + LONGEST_STEP_MS)
    history = {
      takes: take ? { ...known, [take]: known[take] ?? now } : known,
      cleanedMs: now,
      steadySinceMs: hasJumped ? now : typeof steadySinceMs === 'number' ? steadySinceMs : undefined,
    }
    return { ...history }
  })
  return history
}

interface Move {
  from: string
  to: string
}

/** Folders that are gone and whose takes, as projects name them, lie in another folder now. */
async function movesOfFolders(projects: readonly string[]): Promise<Move[]> {
  const moves = new Map<string, Move>()
  for (const project of projects) {
    const document = await readJson(project).catch(() => null)
    for (const file of document && typeof document === 'object' ? mediaFilesOfProject(document.value) : []) {
      const from = dirname(file)
      if (await realPathOrNull(from)) continue
      for (const to of (await filesOfSameName(file, project)).map(dirname)) moves.set(`${from}\n${to}`, { from, to })
    }
  }
  return [...moves.values()]
}

/** A project that has moved together with its recordings is asked where it lies now. */
async function answersAtNewPlace(project: string, moves: readonly Move[]): Promise<boolean> {
  for (const { from, to } of moves) {
    const moved = join(to, relative(from, project))
    if (isPathInside(project, from) && (await isFile(moved)) && (await noteUsesOfFile(moved))) return true
  }
  return false
}

/** Earlier versions have left no notes, so the known projects are asked. One that does not answer may need any recording. */
async function allProjectsHaveNotes(folder: string): Promise<boolean> {
  const projects = await knownProjects()
  for (const project of projects) if (!(await isAnswering(dirname(project)))) return false
  let moves: Move[] | null = null
  for (const project of projects) {
    if ((await noteUsesOfFile(project)) || (await isInNotes(folder, project))) continue
    moves ??= await movesOfFolders(projects)
    if (await answersAtNewPlace(project, moves)) continue
    console.warn('[prune] No recording is deleted, because a saved project cannot be read:', project)
    return false
  }
  return true
}

async function isInNotes(folder: string, project: string): Promise<boolean> {
  const notes = (await readdir(folder)).filter((name) => name.endsWith(TAKE_USES_SUFFIX))
  const noted = await Promise.all(notes.map((name) => readTakeUses(join(folder, name))))
  return noted.some((projects) => projects?.includes(project))
}

/** This user's takes in the folder, newest first, then webcam recordings whose video is unknown, each as a take of its own. */
async function listTakes(folder: string, stored: History['takes']): Promise<{ takes: Take[]; strayWebcams: Take[] }> {
  // Earlier versions have not noted theirs: only in the application's own folder they are certainly the user's.
  const isOwn = (name: string) => folder === DEFAULT_RECORDINGS_DIR || takeOf(name)! in stored
  const paths = (await readdir(folder)).filter((name) => isRecorderFileName(name) && isOwn(name)).map((name) => join(folder, name))
  const found = await Promise.all(paths.map(async (videoPath) => {
    const status = await stat(videoPath).catch(() => null)
    const modifiedMs = Math.max(status?.mtimeMs ?? 0, stored[takeOf(videoPath)!] ?? 0)
    return status?.isFile() ? { videoPath, modifiedMs, webcamPaths: await webcamFilesOf(videoPath) } : null
  }))
  const files = found.filter((file) => file !== null)
  const takes = files.filter((file) => !isWebcamFile(file.videoPath)).sort((one, other) => other.modifiedMs - one.modifiedMs)
  const paired = new Set(takes.flatMap((take) => take.webcamPaths))
  return { takes, strayWebcams: files.filter((file) => isWebcamFile(file.videoPath) && !paired.has(file.videoPath)) }
}

/** The editor keeps a project beside each recording that was opened; most say that nobody has changed anything. */
async function hasEdits(videoPath: string): Promise<boolean> {
  try {
    const project = parseJsonText(await readRegularText(automaticProjectPath(videoPath)))
    return !isJsonObject(project) || project.edited !== false
  } catch (error) {
    return !isMissingFile(error)
  }
}

async function isOpen(paths: readonly string[]): Promise<boolean> {
  const { videoPath, session } = currentRecording
  const open = await Promise.all([videoPath, session?.webcamPath].map((path) => path && realPathOrNull(path)))
  const real = await Promise.all(paths.map(realPathOrNull))
  return real.some((path) => path !== null && open.includes(path))
}

async function isNeeded({ videoPath, webcamPaths }: Take): Promise<boolean> {
  const paths = [videoPath, ...webcamPaths]
  if (takesOfThisRun.has(videoPath) || (await isOpen(paths)) || (await isOpenElsewhere(videoPath)) || (await hasEdits(videoPath))) return true
  for (const path of paths) if ((await readTakeUses(path)) !== null) return true
  const signs = [
    narrationNotesPath(videoPath),
    waitingNotesPath(videoPath),
    ...PROJECT_EXTENSIONS.map((extension) => `${basePath(videoPath)}.${extension}`),
    // Somebody records it, or it broke off and could not be closed yet.
    ...paths.map(unfinishedMarkPath),
    basePath(videoPath) + ARRIVING_NARRATION_SUFFIX,
  ]
  return (await Promise.all(signs.map(isFile))).some(Boolean)
}

/** Deletes this user's recordings that nobody has touched, older than two weeks or beyond the newest twenty, each with all its files. */
export async function pruneRecordings(latest?: string): Promise<void> {
  if (latest) takesOfThisRun.add(resolvePath(latest))
  const folder = await getRecordingsDir()
  const now = await timeIn(folder)
  const { takes: stored, steadySinceMs = -Infinity } = await noteCleanUp(now, latest)
  const { takes, strayWebcams } = await listTakes(folder, stored)
  const isOld = (take: Take) => now - Math.max(take.modifiedMs, steadySinceMs) > KEPT_MS
  const present = new Set(takes.map((take) => takeOf(take.videoPath)))
  // Whatever their stamps say.
  const storedLast = new Set(Object.keys(stored).filter((take) => present.has(take)).slice(-KEPT_RECORDINGS))
  // One from the future only shows that the clock is wrong. A folder's own clock may be some moments behind.
  const past = takes.filter((take) => take.modifiedMs <= now + HOUR_MS)
  const superseded = past.filter((take, position) => (position >= KEPT_RECORDINGS && !storedLast.has(takeOf(take.videoPath)!)) || isOld(take))
  // A stray webcam recording only ages: its video may just be on its way.
  const unneeded: Take[] = []
  for (const take of [...superseded, ...strayWebcams.filter(isOld)]) if (!(await isNeeded(take))) unneeded.push(take)
  if (unneeded.length === 0 || !(await allProjectsHaveNotes(folder))) return
  for (const take of unneeded) {
    // By what the projects have said now.
    if (await isNeeded(take)) continue
    await deleteTake(take.videoPath).catch((error) => {
      console.warn('Failed to prune old auto recording:', basename(take.videoPath), error)
    })
  }
}
