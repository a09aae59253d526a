/*
 * Presents one recording as a card: a thumbnail or film icon, a hint on hover or keyboard focus,
 * and a strip with name, date and length. Thumbnail and duration come in as separate props that
 * may be undefined, so the card stands before either is known and fills in when they arrive.
 */
import { FilmStripIcon } from '@phosphor-icons/react'
import type { RecordingListEntry } from '../../bridge/records'
import {
  durationLabel, fileSizeLabel, isAutomaticName, recordingDateFromName, recordingTitle, relativeDateLabel, shortDateTimeLabel, timeAgoLabel,
} from './library/labels'
import { classes } from '../shell/ui/classes'
import { useMediaUrl } from '../media/use-media-url'
import { Card } from './card'

export interface RecordingCardProps {
  recording: RecordingListEntry
  thumbnailPath: string | undefined
  durationSec: number | undefined
  onOpen: () => void
  /**
   * Receives the title as the card shows it in its labels, so that whoever handles the deletion
   * can name the recording in the same words.
   */
  onDelete: (title: string) => void
}

export function RecordingCard({ recording, thumbnailPath, durationSec, onOpen, onDelete }: RecordingCardProps) {
  const picture = useMediaUrl(thumbnailPath)
  const date = recordingDateFromName(recording.name, recording.mtimeMs)
  const name = recordingTitle(recording.name)
  // An automatic name tells the user nothing beyond its date, so the date and time become the
  // title and the strip drops its name line. A name of the user's own is kept and the date moves
  // below it, dimmed.
  const ownName = !isAutomaticName(name)
  const title = ownName ? name : shortDateTimeLabel(date)
  // An empty label for an unknown length leaves the corner of the strip blank.
  const duration = durationLabel(durationSec)
  return (
    <Card
      label={`Edit or trim recording ${title}`}
      tooltip={`${shortDateTimeLabel(date)} · ${timeAgoLabel(date)} · ${fileSizeLabel(recording.sizeBytes)}`}
      deleteLabel={`Delete recording ${title}`}
      onOpen={onOpen}
      onDelete={() => onDelete(title)}
    >
      {picture
        ? <img src={picture} crossOrigin="anonymous" alt="" className="size-full object-cover" />
        : <span className="grid size-full place-items-center pb-5 text-faint-foreground"><FilmStripIcon size={28} weight="light" /></span>}
      <span className="absolute inset-0 grid place-items-center opacity-0 transition-opacity duration-150 group-hover:opacity-100 group-has-focus-visible:opacity-100">
        <span className="rounded-full bg-black/65 px-3 py-1.5 text-xs font-medium text-white backdrop-blur-sm">Edit · trim</span>
      </span>
      <span
        className={classes(
          'absolute inset-x-0 bottom-0 flex items-end justify-between gap-2 px-2.5 pt-7 pb-2 text-left text-[11px] leading-tight',
          picture ? 'bg-linear-to-t from-black/80 via-black/50 to-transparent text-white' : 'text-muted-foreground',
        )}
      >
        <span className="min-w-0">
          {ownName && <span className="block truncate text-xs font-medium">{name}</span>}
          <span className={classes('block truncate', ownName ? 'opacity-75' : 'text-xs font-medium')}>{relativeDateLabel(date)}</span>
        </span>
        {duration && <span className="shrink-0 font-medium tabular">{duration}</span>}
      </span>
    </Card>
  )
}
