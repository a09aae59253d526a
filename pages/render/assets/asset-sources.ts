import { DEFAULT_WALLPAPER } from '../../model/editor-state'
import { fileUrlToPath, pathToFileUrl } from '../../shell/file-url'
import { resolveLocalMediaUrl, toLocalMediaPath } from '../../media/media-address'
import { pageObjects } from '../../shell/page-objects'

const imageTypes: Record<string, string> = {
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  svg: 'image/svg+xml',
  avif: 'image/avif',
}

const VIDEO_FILE_PATTERN = /\.(avi|m4v|mkv|mov|mp4|webm)$/i

/** Only addresses have a query: a file's name may hold a question mark. */
export const isVideoPath = (value: string | null | undefined): boolean =>
  Boolean(value) && !/^(data|#|linear-|radial-)/.test(value!) && VIDEO_FILE_PATTERN.test(toLocalMediaPath(value!) ?? value!.split('?')[0]!)

/** What the packaged folder holds; any other absolute path is a file of the user's. */
export const isAppAssetPath = (value: string): boolean => value.startsWith('/wallpapers/') || value.startsWith('/app-icons/')

const isLocalFile = (value: string) => toLocalMediaPath(value) !== null

/** The address of a packaged file, such as "wallpapers/dunes.jpg". */
export async function resolveAssetUrl(assetPath: string): Promise<string> {
  const relative = assetPath.split('/').filter(Boolean).map(encodeURIComponent).join('/')
  if (location.protocol.startsWith('http') || !pageObjects.appApi?.getAssetBasePath) return `/${relative}`
  const base = await pageObjects.appApi.getAssetBasePath()
  if (!base) throw new Error(`Failed to resolve asset base path for ${assetPath}`)
  return new URL(relative, base.endsWith('/') ? base : `${base}/`).href
}

const decoded = (text: string) => {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

function builtinWallpaperFileName(value: string): string | null {
  if (!value.startsWith('/wallpapers/')) return null
  const name = value.slice('/wallpapers/'.length).split(/[?#]/)[0]!.split('/').filter(Boolean).pop()
  return name ? decoded(name) : null
}

const isDrawnAsItIs = (value: string) => !value || /^(data:|#|linear-gradient|radial-gradient)/.test(value)

const imageDataUrls = new Map<string, Promise<string>>()

/** Something that an image element can load, or the value itself when it is a colour or a gradient. */
export async function resolveImageSource(value: string): Promise<string> {
  if (isDrawnAsItIs(value)) return value
  if (isAppAssetPath(value)) return resolveAssetUrl(decoded((await isMissing(value)) ? DEFAULT_WALLPAPER : value))
  const path = toLocalMediaPath(value)
  if (!path) return value
  // A page that was served cannot load files, so their content travels through the host, once for each file.
  let known = imageDataUrls.get(path)
  if (!known) {
    known = readAsDataUrl(path)
    imageDataUrls.set(path, known)
    known.catch(() => imageDataUrls.delete(path))
  }
  return known.catch(() => {
    // Older projects name a packaged picture by its whole path, which changes when the application moves.
    const packaged = /\/wallpapers\/[^/]+$/.exec(path)
    if (packaged) return resolveImageSource(packaged[0])
    return value.startsWith('http') ? value : pathToFileUrl(path)
  })
}

let renewals = 0
/** Another number whenever pictures that were painted already may look different now. */
export const imageRenewals = () => renewals

export const renewImages = () => void (renewals += 1)

/** The files of this folder have changed, and what was read of them counts no more. */
export function forgetImagesIn(folder: string): void {
  renewImages()
  const isInside = (value: string) => toLocalMediaPath(value)?.startsWith(folder.endsWith('/') ? folder : `${folder}/`)
  for (const read of [imageDataUrls, thumbnails]) for (const value of [...read.keys()]) if (isInside(value)) read.delete(value)
}

async function isMissing(wallpaper: string): Promise<boolean> {
  const name = builtinWallpaperFileName(wallpaper)
  const listed = await pageObjects.appApi?.listAssetDirectory?.('wallpapers').catch(() => null)
  return Boolean(name && listed?.success && listed.files?.length && !listed.files.includes(name))
}

async function readAsDataUrl(path: string): Promise<string> {
  const answer = await pageObjects.appApi?.readLocalFile?.(path)
  if (!answer?.success || !answer.data) throw new Error(answer?.error ?? 'The file cannot be read')
  const extension = /\.([a-z0-9]+)$/i.exec(path)?.[1]?.toLowerCase() ?? ''
  return `data:${imageTypes[extension] ?? 'image/jpeg'};base64,${bytesToBase64(new Uint8Array(answer.data))}`
}

function bytesToBase64(bytes: Uint8Array): string {
  const pieces: string[] = []
  for (let at = 0; at < bytes.length; at += 32768) pieces.push(String.fromCharCode(...bytes.subarray(at, at + 32768)))
  return btoa(pieces.join(''))
}

/** Something that a media element can play. */
export async function resolveMediaSourceUrl(value: string): Promise<string> {
  if (!value || /^(blob|data):/.test(value)) return value
  if (isAppAssetPath(value)) return resolveAssetUrl(decoded(value))
  return isLocalFile(value) ? resolveLocalMediaUrl(value) : value
}

/** The wallpaper itself, or the default one where its file has gone. */
export async function presentWallpaper(value: string): Promise<string> {
  if (!isLocalFile(value)) return value
  const source = await (isVideoPath(value) ? resolveMediaSourceUrl(value) : resolveImageSource(value))
  return isLocalFile(source) && !/^http/i.test(source) ? DEFAULT_WALLPAPER : value
}

const thumbnails = new Map<string, string>()
const thumbnailsAtOnce = 3
let busy = 0
const waiting: (() => void)[] = []

/** A small picture of a wallpaper for the choice in the settings. */
export async function getWallpaperThumbnail(value: string): Promise<string> {
  if (isDrawnAsItIs(value) || /^http/.test(value)) return value
  const known = thumbnails.get(value)
  if (known) return known
  const path = isAppAssetPath(value) ? await packagedFilePath(value) : toLocalMediaPath(value)
  if (!path || !pageObjects.appApi?.generateWallpaperThumbnail) return resolveImageSource(value)

  if (busy >= thumbnailsAtOnce) await new Promise<void>((resolve) => waiting.push(resolve))
  else busy++
  try {
    const answer = await pageObjects.appApi.generateWallpaperThumbnail(path)
    if (!answer.success || !answer.data) return await resolveImageSource(value)
    const thumbnail = `data:image/jpeg;base64,${bytesToBase64(new Uint8Array(answer.data))}`
    thumbnails.set(value, thumbnail)
    return thumbnail
  } catch {
    return await resolveImageSource(value)
  } finally {
    // The place passes on to whoever has waited longest.
    const next = waiting.shift()
    if (next) next()
    else busy--
  }
}

/** Where the host finds what the page has from its own server. */
async function packagedFilePath(value: string): Promise<string | null> {
  const folder = await pageObjects.appApi?.getAssetBasePath?.().catch(() => null)
  return folder ? fileUrlToPath(new URL(value.slice(1), folder).href) : null
}
