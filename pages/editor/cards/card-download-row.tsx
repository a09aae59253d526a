import { CircleNotchIcon, DownloadSimpleIcon } from '@phosphor-icons/react'
import { useState } from 'react'
import { errorText } from '../../../bridge/error-text'
import { Button } from '../../shell/ui/button'
import type { CardBand } from '../transport/film-steps'

export interface CardDownloadAnswer {
  success: boolean
  error?: string
  canceled?: boolean
}

export interface CardDownloadRowProps {
  activeTab: CardBand
  onDownloadSide: (band: CardBand) => Promise<CardDownloadAnswer>
}

/** Saves the card as a film of its own. */
export function CardDownloadRow({ activeTab, onDownloadSide }: CardDownloadRowProps) {
  const [isBusy, setIsBusy] = useState(false)
  const [outcome, setOutcome] = useState<{ text: string; isSaved: boolean } | null>(null)
  const download = async () => {
    setIsBusy(true)
    setOutcome(null)
    try {
      const { success, canceled, error } = await onDownloadSide(activeTab)
      if (success) setOutcome({ text: 'Saved', isSaved: true })
      else if (!canceled) setOutcome({ text: error || 'Export failed', isSaved: false })
    } catch (error) {
      setOutcome({ text: errorText(error), isSaved: false })
    }
    setIsBusy(false)
  }
  return (
    <div className="flex items-center gap-3">
      <Button variant="outline" disabled={isBusy} onClick={() => void download()}>
        {isBusy ? <CircleNotchIcon size={15} className="animate-spin" /> : <DownloadSimpleIcon size={15} />}
        {isBusy ? 'Exporting…' : 'Download clip'}
      </Button>
      <p role="status" data-saved={outcome?.isSaved} className="text-xs text-muted-foreground data-[saved=false]:text-destructive-text data-[saved=true]:text-success">
        {outcome?.text ?? 'MP4 with music & animation, at export quality'}
      </p>
    </div>
  )
}
