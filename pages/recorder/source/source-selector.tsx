// The list of sources in a window of its own: opened when what was being recorded has gone.

import { MonitorIcon } from '@phosphor-icons/react'
import { useEffect, useState } from 'react'
import type { SelectorSource } from './capture-source'
import { SourceList } from './source-list'
import { useCaptureSources } from './use-capture-sources'

export function SourceSelector() {
  const { sources, loading, refresh } = useCaptureSources()
  const [selectedSource, setSelectedSource] = useState('Screen')

  useEffect(() => void refresh(), [refresh])

  const select = async (source: SelectorSource) => {
    const stored = await window.appApi?.selectSource(source).catch(() => null)
    if (stored) setSelectedSource(source.name)
  }
  return (
    <main className="flex h-full flex-col bg-popover p-1.5">
      <h1 className="flex items-center gap-2 px-2.5 pt-2 pb-1 text-[15px] font-semibold tracking-tight">
        <MonitorIcon size={18} className="text-accent-text" />
        What do you want to record?
      </h1>
      <SourceList sources={sources} loading={loading} selectedSource={selectedSource} onSourceSelect={select} />
    </main>
  )
}
