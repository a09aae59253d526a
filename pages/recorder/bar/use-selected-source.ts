import { useEffect, useState } from 'react'
import type { CaptureSource } from '../../../bridge/records'
import { pageObjects } from '../../shell/page-objects'

/** The name of what will be recorded, as the host has it; null before anything is chosen. */
export function useSelectedSource(): [name: string | null, select: (source: CaptureSource) => Promise<void>] {
  const [name, setName] = useState<string | null>(null)

  useEffect(() => {
    const host = pageObjects.appApi
    const follow = (source: CaptureSource | null) => setName(source?.name || null)
    host?.getSelectedSource().then(follow, () => {})
    return host?.onSelectedSourceChanged(follow)
  }, [])

  const select = async (source: CaptureSource) => {
    await pageObjects.appApi?.selectSource(source)
    setName(source.name)
  }
  return [name, select]
}
