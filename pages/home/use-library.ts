// The saved projects and the recordings in the recordings folder, as Home shows them.

import { useCallback, useEffect, useState } from 'react'
import type { ProjectListEntry, RecordingListEntry } from '../../bridge/records'
import { recordingDateFromName } from './library/labels'
import { pageObjects } from '../shell/page-objects'

export interface Library {
  projects: ProjectListEntry[]
  /** Newest first. */
  recordings: RecordingListEntry[]
  /** The recordings folder, while it cannot be reached. */
  missingFolder: string | null
}

const recordedAt = (entry: RecordingListEntry) => recordingDateFromName(entry.name, entry.mtimeMs).getTime()

/** Without a list that could not be read. */
async function loadLibrary(): Promise<Partial<Library>> {
  const [projects, recordings] = await Promise.all([pageObjects.appApi?.listProjectFiles(), pageObjects.appApi?.listRecordings()])
  return {
    ...(projects?.success && { projects: projects.entries }),
    ...(recordings?.success && {
      recordings: recordings.entries.toSorted((one, other) => recordedAt(other) - recordedAt(one)),
      missingFolder: recordings.isUnreachable ? recordings.recordingsDir : null,
    }),
  }
}

export function useLibrary() {
  const [library, setLibrary] = useState<Library | null>(null)
  const [refreshing, setRefreshing] = useState(false)

  const refresh = useCallback(async () => {
    setRefreshing(true)
    const loaded = await loadLibrary().catch(() => null)
    // A failed load leaves what is shown.
    setLibrary((shown) => ({ projects: [], recordings: [], missingFolder: null, ...shown, ...loaded }))
    setRefreshing(false)
  }, [])

  useEffect(() => {
    void refresh()
    // A recording made meanwhile, or a file deleted elsewhere.
    window.addEventListener('focus', refresh)
    return () => window.removeEventListener('focus', refresh)
  }, [refresh])

  const forget = (path: string) =>
    setLibrary((shown) => shown && {
      ...shown,
      projects: shown.projects.filter((project) => project.path !== path),
      recordings: shown.recordings.filter((recording) => recording.path !== path),
    })

  return { library, refreshing, refresh, forget }
}
