/*
 * Draws the head of one row: an arrow to fold it, its name, which selects everything on it, and a
 * mute button. It keeps no state of its own. The track's flags decide which controls exist or
 * work, the booleans from the parent decide how they look, and each press only reports the row's
 * id upwards.
 */
import { CaretDownIcon, SpeakerHighIcon, SpeakerSlashIcon } from '@phosphor-icons/react'
import type { TrackHeaderInfo } from './track-rows'

export interface TrackHeaderProps {
  track: TrackHeaderInfo
  /**
   * Besides dimming the name, this keeps the mute button visible without hovering, so a silenced
   * row can be recognised at rest.
   */
  isMuted: boolean
  isCollapsed: boolean
  isAllSelected: boolean
  /**
   * The callbacks take the row's id, so the parent can give the same functions to all rows.
   */
  onSelectAll: (rowId: string) => void
  onToggleMute: (rowId: string) => void
  onToggleCollapse: (rowId: string) => void
}

/**
 * The width equals that of the slot around the folding arrow. The slot is there even for tracks
 * that cannot fold, which keeps the names aligned.
 */
const button = 'grid h-5 w-4.5 shrink-0 place-items-center rounded hover:bg-muted hover:text-foreground'

export function TrackHeader({ track, isMuted, isCollapsed, isAllSelected, onSelectAll, onToggleMute, onToggleCollapse }: TrackHeaderProps) {
  const { rowId, label, count } = track
  // Both texts name what the next press will do, not the present state, and serve as tooltip and
  // as accessible name of buttons that show only an icon.
  const collapse = isCollapsed ? 'Expand this track' : 'Collapse this track'
  const mute = isMuted ? `Unmute the ${label} track` : `Mute the ${label} track`
  return (
    <div data-track-header={rowId} className="group/header flex w-29 shrink-0 items-center gap-0.5 px-1 text-muted-foreground">
      <span className="flex w-4.5 shrink-0">
        {track.canCollapse && (
          <button type="button" title={collapse} aria-label={collapse} className={button} onClick={() => onToggleCollapse(rowId)}>
            <CaretDownIcon size={10} weight="bold" className={isCollapsed ? '-rotate-90' : undefined} />
          </button>
        )}
      </span>
      <button
        type="button"
        title={track.canSelectAll ? `Select all ${count} items on this track` : `${label} track`}
        disabled={!track.canSelectAll}
        data-all={isAllSelected}
        data-muted={isMuted}
        className="flex h-5 min-w-0 flex-1 items-center gap-1 rounded px-1 text-left text-[10px] font-semibold tracking-wide uppercase enabled:hover:bg-muted data-[all=true]:bg-accent-soft data-[all=true]:text-accent-text data-[muted=true]:opacity-55"
        onClick={() => onSelectAll(rowId)}
      >
        {/* Tracks of one kind differ in their last word. Accents stand above so low a line. */}
        <span className={isCollapsed ? 'truncate' : '-mt-1 line-clamp-2 pt-1 leading-[10px]'}>{label}</span>
        {count > 0 && !isCollapsed && <span className="font-medium text-faint-foreground tabular">{count}</span>}
      </button>
      {track.canMute && (
        <button
          type="button"
          title={mute}
          aria-label={mute}
          data-muted={isMuted}
          className={`${button} opacity-0 group-hover/header:opacity-100 focus-visible:opacity-100 data-[muted=true]:text-warning data-[muted=true]:opacity-100`}
          onClick={() => onToggleMute(rowId)}
        >
          {isMuted ? <SpeakerSlashIcon size={13} weight="fill" /> : <SpeakerHighIcon size={13} />}
        </button>
      )}
    </div>
  )
}
