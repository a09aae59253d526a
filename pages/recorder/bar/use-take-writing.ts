import { useEffect, useState } from 'react'
import { pageObjects } from '../../shell/page-objects'

/** After so long without a byte the disk has probably gone. */
const standstillMs = 5000

export interface TakeWriting {
  restBytes: number
  standsStill: boolean
}

/** What a slow disk has yet to take of the recording that has ended; null while nobody waits for it. */
export function useTakeWriting(): TakeWriting | null {
  const [writing, setWriting] = useState<TakeWriting & { since: number } | null>(null)
  useEffect(() => pageObjects.appApi?.onTakeWriting(({ restBytes }) => setWriting((before) => {
    const since = before?.restBytes === restBytes ? before.since : performance.now()
    return { restBytes, since, standsStill: performance.now() - since >= standstillMs }
  })), [])
  return writing
}
