import { useEffect, useState } from 'react'
import { getWallpaperThumbnail, isVideoPath } from '../render/assets/asset-sources'
import { BUILTIN_WALLPAPERS, type WallpaperEntry } from '../render/assets/wallpapers'

export interface BuiltinWallpaper {
  /** What a project stores. */
  value: string
  label: string
  preview: string
}

const plain = ({ publicPath, label }: WallpaperEntry): BuiltinWallpaper => ({ value: publicPath, label, preview: publicPath })

/** The wallpapers that this package really holds; all of the table when the folder can't be read. */
async function availableWallpapers(): Promise<readonly WallpaperEntry[]> {
  const listed = await window.appApi?.listAssetDirectory('wallpapers').catch(() => null)
  const files = new Set(listed?.success ? listed.files : [])
  const held = BUILTIN_WALLPAPERS.filter(({ relativePath }) => files.has(relativePath.replace(/^wallpapers\//, '')))
  return held.length > 0 ? held : BUILTIN_WALLPAPERS
}

export function useBuiltinWallpapers(): readonly BuiltinWallpaper[] {
  const [wallpapers, setWallpapers] = useState<readonly BuiltinWallpaper[]>([])
  useEffect(() => {
    let isCurrent = true
    const load = async () => {
      const entries = await availableWallpapers()
      const previews = await Promise.all(entries.map(({ publicPath }) => (isVideoPath(publicPath) ? publicPath : getWallpaperThumbnail(publicPath))))
      return entries.map((entry, place) => ({ ...plain(entry), preview: previews[place]! }))
    }
    load()
      .catch(() => BUILTIN_WALLPAPERS.map(plain))
      .then((loaded) => isCurrent && setWallpapers(loaded))
    return () => {
      isCurrent = false
    }
  }, [])
  return wallpapers
}
