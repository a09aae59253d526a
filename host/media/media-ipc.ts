// The channels by which pages get packaged pictures and local media.

import { appApiOperations as operations } from '../../bridge/operations'
import { handle } from '../bridge'
import { approveMediaFile } from './approved-media'
import { generateWallpaperThumbnail, getAssetBasePath, listAssetDirectory, readLocalFile } from './asset-files'
import { buildMediaServerUrl, getMediaServerUrl } from './media-server'

export function registerMediaIpc(): void {
  handle(operations.generateWallpaperThumbnail, (_page, imagePath) => generateWallpaperThumbnail(imagePath))
  handle(operations.getAssetBasePath, getAssetBasePath)
  handle(operations.listAssetDirectory, (_page, folder) => listAssetDirectory(folder))
  handle(operations.readLocalFile, (_page, path) => readLocalFile(path))
  handle(operations.getLocalMediaUrl, async (_page, path) => {
    if (!path) return { success: false }
    const real = await approveMediaFile(path)
    const base = real && getMediaServerUrl(real)
    if (base) return { success: true, url: buildMediaServerUrl(base, real) }
    console.warn('[get-local-media-url] Blocked disallowed path:', path)
    return { success: false }
  })
}
