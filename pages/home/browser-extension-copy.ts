// The copy of the companion extension that testers run from their Downloads folder, for everything on Home that shows it.

import { useEffect, useState } from 'react'
import { createStore, useStore } from 'zustand'
import type { BrowserExtensionState, ExtensionDownload, TesterSetupInfo } from '../../bridge/records'
import { pageObjects } from '../shell/page-objects'
import { describeError } from '../shell/describe-error'

interface ExtensionCopy {
  /** Null until the host has told. */
  state: BrowserExtensionState | null
  downloading: boolean
  /** The last download lies elsewhere than the copy before it. */
  moved: boolean
}

const copy = createStore<ExtensionCopy>(() => ({ state: null, downloading: false, moved: false }))

async function refresh(): Promise<void> {
  const state = await pageObjects.appApi?.testerExtensionState().catch(() => null)
  if (state) copy.setState({ state })
}

export function useExtensionCopy(): ExtensionCopy {
  useEffect(() => void refresh(), [])
  return useStore(copy)
}

export async function downloadExtensionCopy(): Promise<ExtensionDownload> {
  copy.setState({ downloading: true })
  try {
    const answer = await pageObjects.appApi!.testerDownloadExtension()
    if (answer.ok) {
      copy.setState({ moved: answer.movedFromLegacy })
      await refresh()
    }
    return answer
  } catch (error) {
    return { ok: false, error: describeError(error) }
  } finally {
    copy.setState({ downloading: false })
  }
}

export function useTesterSetupInfo(): TesterSetupInfo | null {
  const [info, setInfo] = useState<TesterSetupInfo | null>(null)
  useEffect(() => void pageObjects.appApi?.testerSetupInfo().then(setInfo, () => {}), [])
  return info
}
