// The names of everything that a take leaves on disk, and which of it belongs together.

import { basename, dirname, extname, join, relative, isAbsolute, sep } from 'node:path'
import { copyFile, readdir, realpath, rename, rm, stat, unlink } from '../storage/answering-files'
import { readRecord, writeWhole } from '../storage/json-file'

export const videoExtensions = ['.mp4', '.webm', '.mov'] as const

/** Separate sound files beside a video, by the platform whose recorder writes them; system sound stands first. */
export const companionAudioTable = [
  { platform: 'mac', system: '.system.m4a', microphone: '.mic.m4a' },
  { platform: 'win', system: '.system.wav', microphone: '.mic.wav' },
  { platform: 'mac', system: '.system.webm', microphone: '.mic.webm' },
] as const

export const companionSuffixes: string[] = companionAudioTable.flatMap((row) => [row.system, row.microphone])

/** Sound in a WebM file has the ending of a video. */
export const isSideTrackName = (name: string) => [...companionSuffixes, '.mic.source.webm'].some((suffix) => name.endsWith(suffix))

export const SESSION_SIDECAR_SUFFIX = '.tavrix-session.json'
/** The page's microphone recording until it is converted. */
export const ARRIVING_NARRATION_SUFFIX = '.mic.source.webm.tmp'
export const DIAGNOSTICS_SUFFIX = '.recording-diagnostics.json'
export const AUTOMATIC_PROJECT_SUFFIX = '.project.json'
export const TAKE_USES_SUFFIX = '.used-by.json'
export const PROJECT_EXTENSIONS = ['tavrix', 'kestova', 'lumenfold'] as const

/** A video's path without its extension: the stem of most files beside it. */
export const basePath = (videoPath: string) => videoPath.slice(0, videoPath.length - extname(videoPath).length)

export const cursorFilePath = (videoPath: string) => `${videoPath}.cursor.json`
export const automaticProjectPath = (videoPath: string) => videoPath + AUTOMATIC_PROJECT_SUFFIX
/** The words of its narration, and its avatar. */
export const narrationNotesPath = (videoPath: string) => `${videoPath}.narration.json`
export const thumbnailPath = (videoPath: string) => `${basePath(videoPath)}.thumb.jpg`
export const sessionSidecarPath = (videoPath: string) => basePath(videoPath) + SESSION_SIDECAR_SUFFIX
/** Where a side track's start delay and other timing is noted. */
export const trackTimingPath = (trackPath: string) => `${trackPath}.json`
/** Lies beside a file of a take until it has been closed properly. */
export const unfinishedMarkPath = (videoPath: string) => `${videoPath}.unfinished`
/** Who has had the take open in an editor, a line each. */
export const openedMarkPath = (videoPath: string) => `${videoPath}.opened-by`

/** The name that all files of a take begin with; null for files that no recorder has named. */
export const takeOf = (path: string) => /^recording-\d{13}(?!\d)/.exec(basename(path))?.[0] ?? null

/** Where it is noted that somebody needs the take that a file belongs to. */
export function takeUsesPath(path: string): string | null {
  const take = takeOf(path)
  return take && join(dirname(path), take + TAKE_USES_SUFFIX)
}

export const isWebcamFile = (path: string) => basename(path, extname(path)).endsWith('-webcam')

/** Only names that a recorder writes, with a moment in milliseconds; whatever else lies in the user's folder is the user's. */
export const isRecorderFileName = (name: string) => /^recording-\d{13}(-webcam)?\.(mp4|mov|webm)$/.test(name)

export async function isFile(path: string): Promise<boolean> {
  return stat(path).then((status) => status.isFile(), () => false)
}

export async function fileSize(path: string): Promise<number | null> {
  return stat(path).then((status) => (status.isFile() ? status.size : null), () => null)
}

/** The path behind symbolic links, or null for a missing file. */
export async function realPathOrNull(path: string): Promise<string | null> {
  return realpath(path).catch(() => null)
}

/** Whether the path is the folder or lies below it. */
export function isPathInside(path: string, folder: string): boolean {
  const way = relative(folder, path)
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way))
}

/** Moves a file, also onto another volume; the target is replaced whole or not at all. */
export async function moveFile(from: string, to: string): Promise<void> {
  if (from === to) return
  try {
    await rename(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    await writeWhole(to, (arriving) => copyFile(from, arriving), { extension: '' })
    await unlink(from).catch(() => {})
  }
}

/** The webcam recording that a session side file names, when it lies beside the video under a recorder's name. */
async function recordedWebcam(videoPath: string): Promise<string | null> {
  const { webcamFileName: name } = await readRecord(sessionSidecarPath(videoPath))
  if (typeof name !== 'string' || !isRecorderFileName(name.trim()) || !isWebcamFile(name.trim())) return null
  return join(dirname(videoPath), name.trim())
}

const presentFiles = async (paths: readonly string[]) => {
  const present = await Promise.all(paths.map(isFile))
  return paths.filter((_path, position) => present[position])
}

/** Webcam recordings of a video: those named after it, and the one that its session names unless it is another video's. */
export async function webcamFilesOf(videoPath: string): Promise<string[]> {
  if (isWebcamFile(videoPath)) return []
  const own = await presentFiles(videoExtensions.map((extension) => `${basePath(videoPath)}-webcam${extension}`))
  const named = await recordedWebcam(videoPath)
  if (!named || own.includes(named) || !(await isFile(named))) return own
  const owners = videoExtensions.map((extension) => join(dirname(named), `${takeOf(named)}${extension}`))
  return (await presentFiles(owners)).length > 0 ? own : [named, ...own]
}

function filesBeside(videoPath: string, sharesBase: boolean): string[] {
  const ofThisVideo = [cursorFilePath(videoPath), automaticProjectPath(videoPath), narrationNotesPath(videoPath), unfinishedMarkPath(videoPath), openedMarkPath(videoPath)]
  if (sharesBase) return ofThisVideo
  const uses = takeUsesPath(videoPath)
  const base = basePath(videoPath)
  const tracks = companionSuffixes.map((suffix) => base + suffix)
  return [
    ...ofThisVideo,
    thumbnailPath(videoPath),
    sessionSidecarPath(videoPath),
    base + DIAGNOSTICS_SUFFIX,
    ...tracks,
    ...tracks.map(trackTimingPath),
    `${base}.mic.source.webm`,
    base + ARRIVING_NARRATION_SUFFIX,
    unfinishedMarkPath(base + ARRIVING_NARRATION_SUFFIX),
    ...(uses ? [uses] : []),
  ]
}

/** Another video of the same name and another extension owns the files beside it as much as this one does. */
async function sharesBaseWithAnother(videoPath: string): Promise<boolean> {
  const names = await readdir(dirname(videoPath)).catch(() => [])
  const own = basename(videoPath)
  const stem = basename(videoPath, extname(videoPath))
  return names.some((name) => name !== own && videoExtensions.some((extension) => name === stem + extension))
}

/**
 * Deletes a take: the video, its webcam recording and all files that recorder and editor wrote beside them.
 * Projects that the user saved stay. Rejects only when the video itself cannot be deleted; then nothing is gone.
 */
export async function deleteTake(videoPath: string): Promise<void> {
  const webcams = await webcamFilesOf(videoPath)
  const besides: string[] = []
  for (const path of [videoPath, ...webcams]) besides.push(...filesBeside(path, await sharesBaseWithAnother(path)))
  await unlink(videoPath)
  await Promise.all([...webcams, ...besides].map((path) => rm(path, { force: true }).catch(() => {})))
}
