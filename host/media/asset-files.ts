// Packaged pictures and local files that pages draw: small wallpaper pictures, names of a folder, bytes of a file.

import { createHash } from 'node:crypto'
import { basename, dirname, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { SuccessResult } from '../../bridge/records'
import { readdir, readFile, stat } from '../storage/answering-files'
import { PUBLIC_DIR, USER_DATA_DIR } from '../storage/folders'
import { errorText } from '../../bridge/error-text'
import { writeWhole } from '../storage/json-file'
import { toLocalPath } from '../storage/paths'
import { makeQueue } from '../storage/queue'
import { isReadableMediaPath, presentPath } from './approved-media'
import { inputOf, runFfmpeg } from './ffmpeg'
import { isFile, isPathInside, realPathOrNull } from './recording-files'

type FileBytes = SuccessResult<{ data?: Uint8Array }>

/** The shorter side, in pixels. */
const WALLPAPER_THUMB_SIZE = 96
const thumbnailFolder = join(USER_DATA_DIR, 'wallpaper-thumbs')

/** One name for each version of a picture. File systems take 255 bytes. */
function thumbnailFile(image: string, mtimeMs: number): string {
  const version = `${image}:${mtimeMs}`
  const name = Buffer.from(version).toString('base64url')
  return join(thumbnailFolder, `${name.length <= 250 ? name : createHash('sha256').update(version).digest('hex')}.jpg`)
}

/** The real path of a regular file that pages may read. */
async function resolveReadableFilePath(path: unknown): Promise<string> {
  const resolved = await presentPath(toLocalPath(path) ?? '')
  const real = await realPathOrNull(resolved)
  if (!real) throw new Error(`This file is missing: ${resolved}. Put it back and try again.`)
  if (!(await stat(real)).isFile()) throw new Error('Path is not a readable file')
  if (!(await isReadableMediaPath(real))) throw new Error(`Pages may not read this file: ${real}`)
  return real
}

async function drawThumbnail(imagePath: string, thumbnail: string): Promise<void> {
  const sides = [`if(gt(iw,ih),-1,${WALLPAPER_THUMB_SIZE})`, `if(gt(iw,ih),${WALLPAPER_THUMB_SIZE},-1)`]
  const scaled = `scale=w='${sides[0]}':h='${sides[1]}':flags=lanczos`
  await writeWhole(thumbnail, async (arriving) => {
    const run = await runFfmpeg(['-y', ...inputOf(imagePath), '-frames:v', '1', '-vf', scaled, '-q:v', '4', '-update', '1', arriving], 20_000)
    if (run.code !== 0 || !(await isFile(arriving))) throw new Error('Failed to load image')
  })
}

/** Packaged wallpapers bring theirs along, so that the choice of them is there at once. */
async function readPackagedThumbnail(image: string): Promise<Buffer | null> {
  const folder = await realPathOrNull(join(PUBLIC_DIR, 'wallpapers'))
  return folder === dirname(image) ? readFile(join(folder, 'thumbnails', basename(image))).catch(() => null) : null
}

/** Large pictures are decoded one at a time, in the order in which they were asked for. */
const drawInTurn = makeQueue()

/** A small JPEG of a picture, made once for each version of the file. */
export async function generateWallpaperThumbnail(path: unknown): Promise<FileBytes> {
  try {
    const image = await resolveReadableFilePath(path)
    const packaged = await readPackagedThumbnail(image)
    if (packaged) return { success: true, data: packaged }
    const { mtimeMs } = await stat(image)
    const thumbnail = thumbnailFile(image, mtimeMs)
    if (!(await isFile(thumbnail))) await drawInTurn(() => drawThumbnail(image, thumbnail))
    return { success: true, data: await readFile(thumbnail) }
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}

export function getAssetBasePath(): string | null {
  try {
    return pathToFileURL(join(PUBLIC_DIR, '/')).href
  } catch (error) {
    console.error('Failed to resolve asset base path:', error)
    return null
  }
}

/** The files of a folder of packaged pictures, "2" before "10". */
export async function listAssetDirectory(folder: unknown): Promise<SuccessResult<{ files?: string[] }>> {
  const root = resolve(PUBLIC_DIR)
  const path = resolve(root, String(folder ?? '').replaceAll('\\', '/').replace(/^\/+/, ''))
  if (!isPathInside(path, root)) return { success: false, error: 'Invalid asset directory' }
  try {
    const entries = await readdir(path, { withFileTypes: true })
    const natural = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
    return { success: true, files: entries.filter((entry) => entry.isFile()).map((entry) => entry.name).sort(natural.compare) }
  } catch (error) {
    console.error('Failed to list asset directory:', error)
    return { success: false, error: errorText(error) }
  }
}

export async function readLocalFile(path: unknown): Promise<FileBytes> {
  try {
    const file = await resolveReadableFilePath(path)
    return { success: true, data: await readFile(file) }
  } catch (error) {
    console.error('Failed to read local file:', error)
    return { success: false, error: errorText(error) }
  }
}
