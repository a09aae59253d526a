import { useCallback, useLayoutEffect, useRef, useState } from 'react'
import { toast } from 'sonner'
import { errorText } from '../../../bridge/error-text'
import type { CardRun } from '../../cards/card-frames'
import type { CardBand } from '../../model/cards'

export interface CardDownloadAnswer {
  success: boolean
  error?: string
  canceled?: boolean
  /** Where nobody was asked for a place. */
  foundAt?: string
}

export type DownloadSide = (band: CardBand, run: CardRun) => Promise<CardDownloadAnswer>

export interface CardDownload {
  band: CardBand
  /** How much of the card is drawn, from 0 to 1. */
  drawn: number
  /** Null until the clip is saved, or can't be. */
  outcome: { text: string; isSaved: boolean } | null
}

/**
 * Saves one card at a time as a film of its own. It goes on while the other card is designed and after the studio has closed,
 * and then says in a notice how it ended.
 */
export function useCardDownload(onDownloadSide: DownloadSide | undefined, isStudioOpen: boolean) {
  const [download, setDownload] = useState<CardDownload | null>(null)
  const run = useRef<AbortController | null>(null)
  const isSeen = useRef(isStudioOpen)
  useLayoutEffect(() => {
    isSeen.current = isStudioOpen
  }, [isStudioOpen])

  const start = async (band: CardBand) => {
    run.current = new AbortController()
    const onProgress = (drawn: number) => setDownload({ band, drawn, outcome: null })
    onProgress(0)
    const { success, canceled, error, foundAt }: CardDownloadAnswer = await onDownloadSide!(band, { signal: run.current.signal, onProgress })
      .catch((failure: unknown) => ({ success: false, error: errorText(failure) }))
    if (canceled) return setDownload(null)
    const text = success ? (foundAt ? `Saved to ${foundAt}` : 'Saved') : error || 'Export failed'
    if (isSeen.current) return setDownload({ band, drawn: 1, outcome: { text, isSaved: success } })
    setDownload(null)
    if (success) toast.success(`The ${band} clip is saved`, { description: foundAt })
    else toast.error(`The ${band} clip wasn't saved`, { description: text })
  }
  return {
    download,
    start: (band: CardBand) => void start(band),
    cancel: () => run.current?.abort(),
    forgetOutcome: useCallback(() => setDownload((known) => (known?.outcome ? null : known)), []),
  }
}
