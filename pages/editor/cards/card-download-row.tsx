/*
 * Offers the active tab's card as a download and tells beside the button how it goes. All state
 * comes from `downloads`: an outcome of null means that the download still runs, which disables
 * the button for both tabs and brings up Cancel.
 */
import { CircleNotchIcon, DownloadSimpleIcon } from '@phosphor-icons/react'
import { useEffect } from 'react'
import type { CardBand } from '../../model/cards'
import { Button } from '../../shell/ui/button'
import type { CardDownload, useCardDownload } from './use-card-download'

export interface CardDownloadRowProps {
  activeTab: CardBand
  downloads: ReturnType<typeof useCardDownload>
}

/**
 * Rounded down, so 0.999 reads 99%. From 1 on it says that it is saving, until the outcome brings
 * its own text.
 */
const describe = ({ drawn, outcome }: CardDownload) => outcome?.text ?? (drawn < 1 ? `${Math.floor(drawn * 100)}%` : 'Saving…')

/** Saves the card as a film of its own, and shows how far that is for either card. */
export function CardDownloadRow({ activeTab, downloads: { download, start, cancel, forgetOutcome } }: CardDownloadRowProps) {
  // Returned as the cleanup, so it is called when the row goes away and not when it appears.
  useEffect(() => forgetOutcome, [forgetOutcome])
  // Without a download this is undefined, which does not count as busy.
  const isBusy = download?.outcome === null
  return (
    <div className="flex items-center gap-3">
      <Button variant="outline" disabled={isBusy} onClick={() => start(activeTab)}>
        {isBusy ? <CircleNotchIcon size={15} className="animate-spin" /> : <DownloadSimpleIcon size={15} />}
        {isBusy ? 'Exporting…' : 'Download clip'}
      </Button>
      <p role="status" data-saved={download?.outcome?.isSaved} className="text-xs text-muted-foreground data-[saved=false]:text-destructive-text data-[saved=true]:text-success">
        {download ? (
          <>
            {download.band !== activeTab && <span className="capitalize">{download.band}: </span>}
            {describe(download)}
          </>
        ) : (
          'MP4 with music & animation, at export quality'
        )}
      </p>
      {isBusy && <Button variant="ghost" onClick={cancel}>Cancel</Button>}
    </div>
  )
}
