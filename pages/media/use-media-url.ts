import { useEffect, useState } from 'react'
import { resolveLocalMediaUrl } from './media-address'

/** The address at which the page can show a local file; null until it is known, or without a file. */
export function useMediaUrl(path: string | null | undefined): string | null {
  const [resolved, setResolved] = useState<{ path: string; url: string } | null>(null)

  useEffect(() => {
    if (!path) return
    let gone = false
    void resolveLocalMediaUrl(path).then((url) => gone || setResolved({ path, url }))
    return () => {
      gone = true
    }
  }, [path])

  return resolved && resolved.path === path ? resolved.url : null
}
