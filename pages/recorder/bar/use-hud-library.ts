// What the bar can open instead of recording: videos, projects and earlier takes.

import { useCallback, useState } from 'react'
import type { ProjectListEntry, RecordingListEntry } from '../../../bridge/records'
import { pageObjects } from '../../shell/page-objects'
import { restWhile } from '../../shell/rest-while'

const editVideo = (path: string) => restWhile(async () => {
  const host = pageObjects.appApi!
  // The path has to be accepted before the editor opens; when it is refused, nothing is switched.
  if ((await host.setCurrentVideoPath(path)).success) await host.switchToEditor()
})

/** Opening is silent when it fails: the bar stays as it was. */
const quietly = (open: () => Promise<unknown>) => void open().catch(() => {})

/**
 * Holds the two lists and the ways to open an entry. Neither list is loaded here on its own: both
 * stay empty until refresh is called.
 */
export function useHudLibrary() {
  const [projects, setProjects] = useState<ProjectListEntry[]>([])
  const [recordings, setRecordings] = useState<RecordingListEntry[]>([])

  // Without dependencies it stays the same function from render to render, so an effect may depend
  // on it without running again.
  const refresh = useCallback(async () => {
    const host = pageObjects.appApi
    // Settled one by one, so that a failure of one list doesn't cost the other. Without a host
    // both values are undefined, and the lists stay as they were.
    const [listedProjects, listedRecordings] = await Promise.allSettled([host?.listProjectFiles(), host?.listRecordings()])
    if (listedProjects.status === 'fulfilled' && listedProjects.value?.success) setProjects(listedProjects.value.entries)
    if (listedRecordings.status === 'fulfilled' && listedRecordings.value?.success) setRecordings(listedRecordings.value.entries)
  }, [])

  return {
    projects,
    recordings,
    refresh,
    openRecording: (path: string) => quietly(() => editVideo(path)),
    openVideoFile: () => quietly(async () => {
      // Without a host this throws inside the async function, which makes it a rejection that
      // quietly swallows.
      const picked = await pageObjects.appApi!.openVideoFilePicker()
      if (picked.success && !picked.canceled && typeof picked.path === 'string') await editVideo(picked.path)
    }),
    openProject: (path: string) => quietly(() => restWhile(async () => {
      const opened = await pageObjects.appApi!.openProjectFileAtPath(path)
      if (opened.success && !opened.canceled) await pageObjects.appApi!.switchToEditor()
    })),
  }
}
