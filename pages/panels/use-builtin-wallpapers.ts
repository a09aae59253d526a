import { useEffect, useState } from 'react'
import { BUILTIN_WALLPAPERS } from '../render/assets/wallpapers'
import { pageObjects } from '../shell/page-objects'

export interface BuiltinWallpaper {
  /** What a project stores. */
  value: string
  label: string
}

const all: readonly BuiltinWallpaper[] = BUILTIN_WALLPAPERS.map(({ publicPath, label }) => ({ value: publicPath, label }))

/** The wallpapers that this package really holds; all of the table when the folder can't be read. */
export function useBuiltinWallpapers(): readonly BuiltinWallpaper[] {
  const [wallpapers, setWallpapers] = useState(all)
  useEffect(() => {
    let isCurrent = true
    const look = async () => {
      const listed = await pageObjects.appApi?.listAssetDirectory('wallpapers')
      const held = all.filter(({ value }) => listed?.files?.includes(decodeURIComponent(value.replace(/^\/wallpapers\//, ''))))
      if (isCurrent && held.length > 0) setWallpapers(held)
    }
    look().catch(() => {})
    return () => {
      isCurrent = false
    }
  }, [])
  return wallpapers
}
