// Which local files the host may read or serve on a page's behalf.

import { basename, extname, join, sep } from 'node:path'
import { isAnsweringSoon } from '../storage/answering-disks'
import { stat } from '../storage/answering-files'
import { DEFAULT_RECORDINGS_DIR, PUBLIC_DIR, USER_DATA_DIR } from '../storage/folders'
import { resolvePath, toLocalPath } from '../storage/paths'
import { tempFolders } from '../storage/temp-folders'
import { isFile, isPathInside, realPathOrNull } from './recording-files'

/** All that a user may pick and FFmpeg reads: once the application has started anew, projects can name only these. */
export const MEDIA_MIME_TYPES: Readonly<Record<string, string>> = {
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.f4v': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
  '.qt': 'video/quicktime',
  '.mkv': 'video/x-matroska',
  '.mka': 'audio/x-matroska',
  '.avi': 'video/x-msvideo',
  '.flv': 'video/x-flv',
  '.3gp': 'video/3gpp',
  '.3g2': 'video/3gpp2',
  '.ogv': 'video/ogg',
  '.mpg': 'video/mpeg',
  '.mpeg': 'video/mpeg',
  '.vob': 'video/mpeg',
  '.ts': 'video/mp2t',
  '.mts': 'video/mp2t',
  '.m2ts': 'video/mp2t',
  '.wmv': 'video/x-ms-wmv',
  '.asf': 'video/x-ms-asf',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.oga': 'audio/ogg',
  '.weba': 'audio/webm',
  '.m4a': 'audio/mp4',
  '.m4b': 'audio/mp4',
  '.m4r': 'audio/mp4',
  '.aac': 'audio/aac',
  '.flac': 'audio/flac',
  '.opus': 'audio/ogg',
  '.aif': 'audio/aiff',
  '.aiff': 'audio/aiff',
  '.caf': 'audio/x-caf',
  '.amr': 'audio/amr',
  '.wma': 'audio/x-ms-wma',
  '.ac3': 'audio/ac3',
  '.gif': 'image/gif',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
}

export const getMediaMimeType = (path: string) => MEDIA_MIME_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'
const hasMediaExtension = (path: string) => extname(path).toLowerCase() in MEDIA_MIME_TYPES

/** Named by the user in a dialog or by the host in a list: good for the whole run. */
const namedByUserOrHost = new Set<string>()
/** Media of the video in the editor: good until another video takes its place. */
let ofCurrentVideo = new Set<string>()
let currentVideo: string | null = null

const isApproved = (path: string) => namedByUserOrHost.has(path) || ofCurrentVideo.has(path)

async function withRealPath(path: string): Promise<string[]> {
  const resolved = resolvePath(path)
  return [resolved, (await realPathOrNull(resolved)) ?? resolved]
}

/** Not approved on a page's word alone. */
export const isNamedByUserOrHost = (path: string) => namedByUserOrHost.has(resolvePath(path))

/** Approves a file that the host itself has written. */
export function approveMediaPath(path: string): void {
  namedByUserOrHost.add(resolvePath(path))
}

/**
 * Approves a file for the whole run, also behind a symbolic link. What the user picked may be called anything and lie anywhere;
 * a project's word, which may be a stranger's, is enough only for media. False for a file that stays unapproved.
 */
export async function approveNamedFile(path: string | null | undefined, onWordOf: 'user' | 'project'): Promise<boolean> {
  const local = toLocalPath(path)
  if (!local) return false
  const approved = onWordOf === 'user' ? await withRealPath(local) : await mediaFileOnOthersWord(local)
  for (const each of approved) namedByUserOrHost.add(each)
  return isNamedByUserOrHost(local)
}

/** The word of a page or a project is enough only for regular files that are media by their name. */
async function mediaFileOnOthersWord(path: string): Promise<string[]> {
  const [resolved, real] = await withRealPath(path)
  const isMedia = hasMediaExtension(real) && (await stat(real).then((status) => status.isFile(), () => false))
  return isMedia ? [resolved, real] : []
}

async function mediaFiles(paths: readonly unknown[]): Promise<string[]> {
  const local = paths.map(toLocalPath).filter((path) => path !== null)
  return (await Promise.all(local.map(async (path) => {
    if (await isAnsweringSoon(path)) return mediaFileOnOthersWord(path)
    // Its disk may wake up yet. Only the name is approved, and not what a link of that name leads to.
    return hasMediaExtension(path) ? [resolvePath(path)] : []
  }))).flat()
}

/** Adds media of the video in the editor; what is no media file stays out. */
export async function approveMediaOfCurrentVideo(paths: readonly unknown[]): Promise<void> {
  for (const path of await mediaFiles(paths)) ofCurrentVideo.add(path)
}

/** A film is read from the recording's files until it is made, whatever is opened meanwhile. */
let isExporting = () => false
export const keepMediaWhile = (exports: () => boolean) => void (isExporting = exports)

/** The media of a video that comes into the editor take the place of the earlier one's. */
export async function replaceApprovedMediaPaths(videoPath: string, paths: readonly unknown[]): Promise<void> {
  currentVideo = resolvePath(videoPath)
  const media = await mediaFiles([videoPath, ...paths])
  ofCurrentVideo = new Set([...(isExporting() ? ofCurrentVideo : []), ...media])
}

/** A take that has just been recorded or linked to its webcam: whatever is still in use stays approved. */
export async function approveRecordingSession(videoPath: string, webcamPath: string | null): Promise<void> {
  currentVideo = resolvePath(videoPath)
  await approveMediaOfCurrentVideo([videoPath, webcamPath])
}

/** Whether the open project is made of this file, under whatever name. */
export const isMediaOfCurrentVideo = async (path: string) => (await withRealPath(path)).some((each) => ofCurrentVideo.has(each))

/** As `replaceApprovedMediaPaths` for another video. For the same one the media of its project, music and voices, stay approved. */
export async function approveVideoForEditor(videoPath: string, paths: readonly unknown[]): Promise<void> {
  if (currentVideo === resolvePath(videoPath)) await approveMediaOfCurrentVideo([videoPath, ...paths])
  else await replaceApprovedMediaPaths(videoPath, paths)
}

/** What is not there yet stands for itself. */
const realPathOf = async (path: string) => (await realPathOrNull(path)) ?? path

/** A folder by its own path and, as home and temporary folders are often links, by its real one. */
async function isInsideOneOf(path: string, folders: string[]): Promise<boolean> {
  for (const folder of folders.map(resolvePath)) {
    if (isPathInside(path, folder) || isPathInside(path, await realPathOf(folder))) return true
  }
  return false
}

/** Where generated avatar clips and narrations are written. */
const generatedMediaRoots = ['avatars', 'narrations'].map((name) => join(USER_DATA_DIR, name))

/** What pages show of the user-data folder. Beside it lie sign-ins, keys, logs and the page engine's profile. */
const shownFolders = [DEFAULT_RECORDINGS_DIR, join(USER_DATA_DIR, 'extensions'), ...generatedMediaRoots]

/** Projects name what lies there by whole paths. */
const ownFolders = [...generatedMediaRoots, join(USER_DATA_DIR, 'extensions'), join(PUBLIC_DIR, 'builtin-extensions')]

/** Where the file lies now: these folders move with the application or its user, also to another machine. */
export async function presentPath(path: string): Promise<string> {
  const resolved = resolvePath(path)
  if (await isFile(resolved)) return resolved
  for (const folder of ownFolders) {
    const [, ...inside] = resolved.split(`${sep}${basename(folder)}${sep}`)
    const moved = join(folder, inside.at(-1) ?? '')
    if (await isFile(moved)) return moved
  }
  return resolved
}

async function isReadable(path: string): Promise<boolean> {
  if (isApproved(path) || (await isInsideOneOf(path, [...shownFolders, PUBLIC_DIR]))) return true
  return (await isInsideOneOf(path, tempFolders())) && !(await isInsideOneOf(path, [USER_DATA_DIR]))
}

/** Whether the host may read the file for a page: in a folder whose files pages show, or approved. Links count by both their ends. */
export async function isReadableMediaPath(path: string): Promise<boolean> {
  const resolved = resolvePath(path)
  return (await isReadable(resolved)) && isReadable(await realPathOf(resolved))
}

/** The real path of a media file that a page may have, now approved for the media server. Null for all else. */
export async function approveMediaFile(named: string): Promise<string | null> {
  const path = await presentPath(named)
  const isPicked = isNamedByUserOrHost(path) && (await isFile(path))
  const [approved, real] = isPicked ? await withRealPath(path) : await mediaFileOnOthersWord(path)
  if (!approved || !(await isReadableMediaPath(approved))) return null
  ofCurrentVideo.add(approved).add(real)
  return real
}

/** The media server's rule; it gets real paths only. */
export async function isServableMediaPath(realPath: string): Promise<boolean> {
  return isApproved(realPath) || isInsideOneOf(realPath, generatedMediaRoots)
}
