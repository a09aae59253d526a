import { useCallback, useRef, useState } from 'react'
import { pageObjects } from '../../shell/page-objects'
import { normalizeCaptureSource, type SelectorSource } from './capture-source'

/** Listing draws a picture of every window, so a list this young is used again. */
const freshMs = 750

const smallThumbnail = { width: 160, height: 90 }

/** The screens and windows that can be recorded, null until the first listing; one listing at a time. */
export function useCaptureSources(thumbnailSize = smallThumbnail) {
  const [sources, setSources] = useState<SelectorSource[] | null>(null)
  const [loading, setLoading] = useState(false)
  const state = useRef({ running: false, finishedAt: -Infinity })

  const refresh = useCallback(async ({ evenIfFresh = false } = {}) => {
    const host = pageObjects.appApi
    const { running, finishedAt } = state.current
    if (!host || running || (!evenIfFresh && performance.now() - finishedAt < freshMs)) return
    state.current.running = true
    setLoading(true)
    try {
      const listed = await host.getSources({ types: ['screen', 'window'], thumbnailSize, fetchWindowIcons: true })
      setSources(listed.map(normalizeCaptureSource))
      state.current.finishedAt = performance.now()
    } catch {
      setSources((listed) => listed ?? [])
    } finally {
      state.current.running = false
      setLoading(false)
    }
  }, [thumbnailSize])

  return { sources, loading, refresh }
}
