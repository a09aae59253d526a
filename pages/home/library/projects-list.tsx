// Saved projects and earlier takes, to be opened in the editor.

import { FilmSlateIcon, PlayIcon } from '@phosphor-icons/react'
import type { ProjectListEntry, RecordingListEntry } from '../../../bridge/records'
import { fileSizeLabel, recordingDateFromName, recordingTitle, relativeDateLabel } from './labels'
import { useMediaUrl } from '../../media/use-media-url'

/**
 * Both lists are cut from the front, so the order in which the caller passes the entries decides
 * which ones are left out: of 40 projects the first 24 are drawn.
 */
const shownProjects = 24
const shownRecordings = 30

/**
 * The recordings are optional as a pair with their callback. Without onOpenRecording they are not
 * shown even when passed, since a row would have nothing to do.
 */
export interface ProjectsListProps {
  entries: ProjectListEntry[]
  /**
   * Gets the path of the entry, which is also its key in the list and so has to be unique there.
   */
  onOpenProject: (path: string) => void
  recordings?: RecordingListEntry[]
  onOpenRecording?: (path: string) => void
}

/**
 * Draws the projects as tiles and, below a line, the recordings as rows. It keeps no state and
 * opens nothing itself: a press hands the path to the caller.
 */
export function ProjectsList({ entries, onOpenProject, recordings = [], onOpenRecording }: ProjectsListProps) {
  // The two parts do not depend on each other. With no projects a note takes the place of the
  // grid, and the recordings still follow. With no recordings their heading and the line above it
  // go as well.
  return (
    <>
      {entries.length ? (
        <div className="grid grid-cols-2 gap-1">
          {entries.slice(0, shownProjects).map((entry) => (
            <ProjectTile key={entry.path} entry={entry} onOpen={() => onOpenProject(entry.path)} />
          ))}
        </div>
      ) : (
        <div className="mx-2 grid min-h-[140px] place-items-center rounded-xl border border-dashed border-border-strong text-muted-foreground">
          No saved projects yet
        </div>
      )}
      {onOpenRecording && recordings.length > 0 && (
        <>
          <div role="separator" className="mx-2.5 my-2 h-px bg-border" />
          <h3 className="px-2.5 pt-1 pb-1.5 text-[11px] font-semibold tracking-[0.06em] text-faint-foreground uppercase">Recent Recordings</h3>
          {recordings.slice(0, shownRecordings).map((recording) => (
            <RecordingRow key={recording.path} recording={recording} onOpen={() => onOpenRecording(recording.path)} />
          ))}
        </>
      )}
    </>
  )
}

/**
 * The whole tile is one button, so the picture has an empty alt and the name below it is what gets
 * read out. The title shows the full name where the tile cuts it off.
 */
function ProjectTile({ entry, onOpen }: { entry: ProjectListEntry; onOpen: () => void }) {
  // The time of the last change goes along with the path, so that a picture written anew to the
  // same path can be told from the old one. As long as there is no address, the tile shows an icon
  // and "No preview yet".
  const preview = useMediaUrl(entry.thumbnailPath, entry.updatedAt)
  return (
    <button type="button" onClick={onOpen} title={entry.name} className="group rounded-xl p-1.5 text-left outline-offset-[-2px] transition-colors duration-100 hover:bg-muted">
      <span className="relative grid aspect-[16/10] place-items-center overflow-hidden rounded-lg bg-muted text-[11px] text-faint-foreground ring-1 ring-border group-hover:bg-surface">
        {preview ? <img src={preview} crossOrigin="anonymous" alt="" className="size-full object-cover" /> : <><FilmSlateIcon size={18} className="mt-3" /><span className="-mt-3">No preview yet</span></>}
        {entry.isCurrent && (
          <span className="absolute top-1.5 right-1.5 rounded-full bg-accent px-1.5 py-px text-[10px] font-medium text-accent-foreground">Current</span>
        )}
      </span>
      <span className="mt-1.5 block truncate px-0.5 font-medium">{entry.name}</span>
    </button>
  )
}

/**
 * Title and date both come from the file's name. "recording-1767225600000.mp4" is titled
 * "1767225600000" and dated by that number, while "recording-demo.mp4" is titled "demo" and dated
 * by its mtimeMs. The word "open" at the end appears under the pointer or with keyboard focus, but
 * keeps its room at other times, so the row does not shift.
 */
function RecordingRow({ recording, onOpen }: { recording: RecordingListEntry; onOpen: () => void }) {
  return (
    <button type="button" onClick={onOpen} className="group flex w-full items-center gap-2.5 rounded-[10px] px-2.5 py-1.5 text-left outline-offset-[-2px] transition-colors duration-100 hover:bg-muted">
      <span className="grid h-7 w-9 shrink-0 place-items-center rounded-md bg-muted text-muted-foreground group-hover:bg-surface">
        <PlayIcon size={12} weight="fill" />
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{recordingTitle(recording.name)}</span>
        <span className="block text-[11px] text-muted-foreground tabular">
          {fileSizeLabel(recording.sizeBytes)} · {relativeDateLabel(recordingDateFromName(recording.name, recording.mtimeMs))}
        </span>
      </span>
      <span className="text-[11px] text-accent-text opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100">open →</span>
    </button>
  )
}
