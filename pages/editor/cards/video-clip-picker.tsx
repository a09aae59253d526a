/*
 * Shows the user's clip in a player, or one large button to choose a clip while the path is empty.
 * The path picked in the host's dialog goes to the parent through `onChange` and comes back as a
 * prop, from which the media URL is made. When the player can't show the clip, a notice takes the
 * place of its controls.
 */
import { FilmStripIcon } from '@phosphor-icons/react'
import { useState } from 'react'
import { useMediaUrl } from '../../media/use-media-url'
import type { IntroOutroSide } from '../../model/cards'
import { pathBaseName } from '../../model/wording'
import { pageObjects } from '../../shell/page-objects'
import { Button } from '../../shell/ui/button'
import { useEditor } from '../editor'
import { showsNoPicture, unseenClipText } from './intro-outro-overlay'

export interface VideoClipPickerProps {
  side: IntroOutroSide
  onChange: (videoPath: string) => void
}

/** A film of the user's in place of the card. */
export function VideoClipPicker({ side: { videoPath }, onChange }: VideoClipPickerProps) {
  const { session } = useEditor()
  const url = useMediaUrl(videoPath)
  // Kept with the path it is about, so a notice disappears by itself once another clip is chosen.
  const [notice, setNotice] = useState({ path: '', text: '' })
  // The host reads more kinds of films than the page.
  const explainFailure = async () => {
    // A host that can read the film means that only the page can't show it. A failed probe, or no
    // host at all, counts as a clip that can't be played.
    const answer = await pageObjects.appApi?.probeNativeVideoMetadata(videoPath).catch(() => null)
    setNotice({ path: videoPath, text: answer?.success ? unseenClipText : "This clip can't be played. If it was moved or deleted, choose it again." })
  }
  // A pick that fails or brings no path leaves the present clip as it is.
  const choose = () =>
    session.ifStillOpen(async () => pageObjects.appApi?.openVideoFilePicker().catch(() => null), (picked) => {
      if (picked?.success && picked.path) onChange(picked.path)
    })
  if (!videoPath) {
    return (
      <button
        type="button"
        className="grid aspect-video w-full place-content-center justify-items-center gap-2 rounded-xl border border-dashed border-border-strong bg-muted/50 font-medium text-muted-foreground transition-colors hover:bg-muted hover:text-foreground"
        onClick={() => void choose()}
      >
        <FilmStripIcon size={26} />
        Upload a video clip
      </button>
    )
  }
  // The URL as key gives each clip a player element of its own, without the last one's error or
  // position.
  return (
    <div className="grid gap-2">
      <video
        key={url}
        src={url ?? undefined}
        crossOrigin="anonymous"
        controls={notice.path !== videoPath}
        className="aspect-video w-full rounded-xl bg-black"
        onLoadedMetadata={({ currentTarget }) => showsNoPicture(currentTarget) && setNotice({ path: videoPath, text: unseenClipText })}
        onError={() => void explainFailure()}
      />
      {notice.path === videoPath && <p role="status" className="text-xs text-warning">{notice.text}</p>}
      <div className="flex items-center justify-between gap-2">
        <span className="truncate text-xs text-muted-foreground" title={videoPath}>{pathBaseName(videoPath)}</span>
        <Button variant="outline" size="sm" onClick={() => void choose()}>Replace</Button>
      </div>
    </div>
  )
}
