import { CircleNotchIcon, DownloadSimpleIcon } from '@phosphor-icons/react'
import { useRef, useState } from 'react'
import { errorText } from '../../../bridge/error-text'
import type { CardRun } from '../../cards/card-frames'
import { Button } from '../../shell/ui/button'
import type { CardBand } from '../../model/cards'

export interface CardDownloadAnswer {
  success: boolean
  error?: string
  canceled?: boolean
}

export interface CardDownloadRowProps {
  activeTab: CardBand
  onDownloadSide: (band: CardBand, run: CardRun) => Promise<CardDownloadAnswer>
}

/** Saves the card as a film of its own. */
export function CardDownloadRow({ activeTab, onDownloadSide }: CardDownloadRowProps) {
  /** How much of the card is drawn, from 0 to 1, until the clip is saved. */
  const [drawn, setDrawn] = useState<number | null>(null)
  const [outcome, setOutcome] = useState<{ text: string; isSaved: boolean } | null>(null)
  const run = useRef<AbortController | null>(null)
  const download = async () => {
    run.current = new AbortController()
    setDrawn(0)
    setOutcome(null)
    try {
      const { success, canceled, error } = await onDownloadSide(activeTab, { signal: run.current.signal, onProgress: setDrawn })
      if (success) setOutcome({ text: 'Saved', isSaved: true })
      else if (!canceled) setOutcome({ text: error || 'Export failed', isSaved: false })
    } catch (error) {
      setOutcome({ text: errorText(error), isSaved: false })
    }
    setDrawn(null)
  }
  const isBusy = drawn !== null
  const progress = isBusy && (drawn < 1 ? `${Math.floor(drawn * 100)}%` : 'Saving…')
  return (
    <div className="flex items-center gap-3">
      <Button variant="outline" disabled={isBusy} onClick={() => void download()}>
        {isBusy ? <CircleNotchIcon size={15} className="animate-spin" /> : <DownloadSimpleIcon size={15} />}
        {isBusy ? 'Exporting…' : 'Download clip'}
      </Button>
      <p role="status" data-saved={outcome?.isSaved} className="text-xs text-muted-foreground data-[saved=false]:text-destructive-text data-[saved=true]:text-success">
        {progress || (outcome?.text ?? 'MP4 with music & animation, at export quality')}
      </p>
      {isBusy && <Button variant="ghost" onClick={() => run.current?.abort()}>Cancel</Button>}
    </div>
  )
}
