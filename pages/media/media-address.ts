// From a media value (a local path, a file address, an address of the media server) to something a page can load.

import { pathBaseName } from '../model/wording'
import { fileUrlToPath } from '../shell/file-url'
import { recordEditorAction } from '../shell/action-log'
import { pageObjects } from '../shell/page-objects'

export interface PlayableSource {
  src: string
  /** Lets go of what the address holds. */
  revoke(): void
}

/** None in a worker, which gets addresses that its page has resolved. */
const host = () => pageObjects.appApi

const lastSegment = (value: string) => pathBaseName(value.split(/[?#]/)[0]!)

function mediaServerPath(value: string): string | null {
  if (!/^https?:\/\//i.test(value) || !URL.canParse(value)) return null
  const url = new URL(value)
  if ((url.hostname !== '127.0.0.1' && url.hostname !== 'localhost') || url.pathname !== '/video') return null
  const path = url.searchParams.get('path')
  return path?.trim() ? path : null
}

export const isMediaServerUrl = (value: string) => mediaServerPath(value) !== null

/** The local path behind a media value, or null for addresses and for the page's own assets. */
export function toLocalMediaPath(value: string): string | null {
  const served = mediaServerPath(value)
  if (served) return served
  if (/^file:\/\//i.test(value)) return fileUrlToPath(value)
  if (value.startsWith('/wallpapers/') || value.startsWith('/app-icons/')) return null
  const absolute = value.startsWith('/') || /^[A-Za-z]:[\\/]/.test(value) || /^\\\\[^\\]+\\[^\\]+/.test(value)
  return absolute ? value : null
}

/** The address at which the page can load a local file, or one that an earlier run served; other values come back as they are. */
export async function resolveLocalMediaUrl(value: string): Promise<string> {
  const path = toLocalMediaPath(value)
  if (!path) return value
  const answer = await host()?.getLocalMediaUrl(path).catch((error) => {
    recordEditorAction('media-url-failed', { file: lastSegment(path), error: String(error) })
    return null
  })
  return answer?.success && answer.url ? answer.url : value
}

/** The address at which the host tells how loud a local file is over its length. */
export async function resolveSoundLevelsUrl(value: string): Promise<string> {
  const address = await resolveLocalMediaUrl(value)
  if (!isMediaServerUrl(address)) throw new Error(`No sound can be read at ${address}`)
  const url = new URL(address)
  url.pathname = '/sound-levels'
  return url.href
}

export async function resolvePlayableSource(value: string): Promise<PlayableSource> {
  const loadable = !value || (/^(https?|blob|data):/i.test(value) && !isMediaServerUrl(value))
  return { src: loadable ? value : await resolveLocalMediaUrl(value), revoke() {} }
}

const mimeTypes: Record<string, string> = {
  mp4: 'video/mp4', m4v: 'video/mp4', mov: 'video/quicktime', webm: 'video/webm', mkv: 'video/x-matroska', avi: 'video/x-msvideo',
  mp3: 'audio/mpeg', wav: 'audio/wav', m4a: 'audio/mp4', aac: 'audio/aac', ogg: 'audio/ogg', opus: 'audio/ogg;codecs=opus', flac: 'audio/flac',
}

function mediaMimeTypeFromName(name: string): string {
  const extension = /\.([a-z0-9]+)$/.exec(name.toLowerCase().split('?')[0]!)?.[1] ?? ''
  return mimeTypes[extension] ?? 'application/octet-stream'
}

/** The whole file in memory: the way in when its address cannot be read. */
export async function readLocalMediaFile(value: string): Promise<File> {
  const path = toLocalMediaPath(value)
  const name = lastSegment(path ?? value) || 'media'
  const type = mediaMimeTypeFromName(name)
  const readLocalFile = host()?.readLocalFile
  if (path && readLocalFile) {
    const answer = await readLocalFile(path)
    if (!answer.success || !answer.data) throw new Error(answer.error ?? 'Failed to read local media file')
    return new File([answer.data as Uint8Array<ArrayBuffer> | ArrayBuffer], name, { type })
  }
  const response = await fetch(await resolveLocalMediaUrl(value))
  if (!response.ok) throw new Error(`Failed to load media resource: ${response.status} ${response.statusText}`)
  const body = await response.blob()
  return new File([body], name, { type: body.type || type })
}
