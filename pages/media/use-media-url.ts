import { useEffect, useState } from 'react'
import { pageObjects } from '../shell/page-objects'
import { resolveLocalMediaUrl } from './media-address'

/**
 * The address at which the page can show a local file; null until it is known, or without a file. A page keeps a picture that it has
 * loaded: one that may be written anew needs a `version` that changes with it.
 */
export function useMediaUrl(path: string | null | undefined, version?: number): string | null {
  const [resolved, setResolved] = useState<{ path: string; url: string } | null>(null)

  useEffect(() => {
    if (!path) return
    let gone = false
    void resolveLocalMediaUrl(path).then((url) => gone || setResolved({ path, url }))
    return () => {
      gone = true
    }
  }, [path])

  if (!resolved || resolved.path !== path) return null
  return version === undefined ? resolved.url : `${resolved.url}&version=${version}`
}

/** Whether the host finds the file no more. */
export function useIsMissing(path: string | null): boolean {
  const [missing, setMissing] = useState<string | null>(null)

  useEffect(() => {
    if (!path) return
    let gone = false
    pageObjects.appApi?.getLocalMediaUrl(path).then(({ success }) => gone || setMissing(success ? null : path), () => {})
    return () => {
      gone = true
    }
  }, [path])

  return missing !== null && missing === path
}
