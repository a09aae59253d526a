import { useEffect, useRef, useState } from 'react'
import type { RecordingListEntry } from '../../bridge/records'
import { resolveLocalMediaUrl } from '../media/media-address'
import { pageObjects } from '../shell/page-objects'

const patienceMs = 5000

/** A recording's length in seconds; not a number when its file does not tell. */
async function probeDuration(path: string): Promise<number> {
  const video = document.createElement('video')
  video.preload = 'metadata'
  video.muted = true
  // The media server is another origin, whose files the engine gives only to who asks in its own name.
  video.crossOrigin = 'anonymous'
  try {
    video.src = await resolveLocalMediaUrl(path)
    return await new Promise<number>((resolve) => {
      video.onloadedmetadata = () => resolve(video.duration)
      video.onerror = () => resolve(NaN)
      setTimeout(resolve, patienceMs, NaN)
    })
  } finally {
    video.removeAttribute('src')
    video.load()
  }
}

async function findThumbnail(path: string): Promise<string | undefined> {
  const answer = await pageObjects.appApi?.getRecordingThumbnail(path)
  return answer?.success ? answer.thumbnailPath : undefined
}

/** Asks for one detail of each recording in turn, so that a long list never starts many jobs at once. */
function useDetails<Detail>(recordings: RecordingListEntry[] | undefined, find: (path: string) => Promise<Detail | undefined>): ReadonlyMap<string, Detail> {
  const [details, setDetails] = useState<ReadonlyMap<string, Detail>>(new Map())
  const known = useRef(new Set<string>())

  useEffect(() => {
    let gone = false
    const walk = async () => {
      for (const { path } of recordings ?? []) {
        if (known.current.has(path)) continue
        const detail = await find(path).catch(() => undefined)
        if (gone) return
        if (detail === undefined) continue
        known.current.add(path)
        setDetails((found) => new Map(found).set(path, detail))
      }
    }
    void walk()
    return () => {
      gone = true
    }
  }, [recordings, find])

  return details
}

export const useThumbnails = (recordings: RecordingListEntry[] | undefined) => useDetails(recordings, findThumbnail)
export const useDurations = (recordings: RecordingListEntry[] | undefined) => useDetails(recordings, probeDuration)
