/*
 * Draws the intro and outro cards at the two ends of the timeline or, where a card has no length,
 * a button over the nearest clip that adds one. Times count from the start of the recording, so
 * the intro lies at negative ones. No state is kept here: lengths come in as props, and presses go
 * out through the callbacks.
 */
import { PencilSimpleIcon, PlayIcon, PlusIcon, TrashIcon } from '@phosphor-icons/react'
import { sortByStart, type Span } from '../model/region'
import { timelineMs } from '../model/time'
import { placeStyle } from './track-surface'
import { placedOnLane } from './block'

export interface BookendSide {
  readonly label: string
  onPlay(): void
  /**
   * Left out, the card shows no pencil button; onDelete does the same for the bin.
   */
  onEdit?(): void
  onDelete?(): void
}

export interface Bookends {
  /**
   * At zero there is no intro and the button to add one is shown; tailMs decides likewise for the
   * outro.
   */
  readonly leadInMs: number
  readonly tailMs: number
  readonly intro: BookendSide
  readonly outro: BookendSide
  onAddIntro(): void
  onAddOutro(): void
}

const control = 'grid size-4.5 place-items-center rounded hover:bg-accent/20'

/**
 * The buttons answer for themselves, since beginGesture leaves a press on a button alone. The card
 * carries no data-region, so it is not dragged or selected as a block.
 */
function BookendBlock({ kind, side, startMs, endMs }: { kind: 'intro' | 'outro'; side: BookendSide; startMs: number; endMs: number }) {
  return (
    <div
      data-bookend={kind}
      style={placeStyle({ startMs, endMs })}
      className={`${placedOnLane} top-8 flex h-10 items-start gap-0.5 overflow-hidden rounded-md bg-accent-soft p-0.5 text-[11px] font-semibold text-accent-text inset-ring inset-ring-accent/40 *:pointer-events-auto`}
    >
      <button type="button" title={`Play ${kind}`} aria-label={`Play ${kind}`} className={control} onClick={side.onPlay}><PlayIcon size={11} weight="fill" /></button>
      <span className="truncate leading-4.5">{side.label}</span>
      {side.onEdit && <button type="button" aria-label={`Edit ${kind}`} className={control} onClick={side.onEdit}><PencilSimpleIcon size={11} /></button>}
      {side.onDelete && <button type="button" aria-label={`Delete ${kind}`} className={control} onClick={side.onDelete}><TrashIcon size={11} /></button>}
    </div>
  )
}

/**
 * Stands on the clip that the card would come beside, clear of its ends and of the times written there. One that is not much
 * wider is pressed for itself, and the cards are reached by the export.
 */
function AddBookendButton({ label, clip, isAtEnd = false, onClick }: { label: string; clip: Span; isAtEnd?: boolean; onClick: () => void }) {
  // The box spans the clip and is the container that the button's 24rem query measures. Its edge
  // on the button's side follows the clip out of view, while the far edge stops 2% outside the
  // lane, however long the clip is.
  return (
    <div
      data-at-end={isAtEnd}
      style={placeStyle(clip)}
      className="@container pointer-events-none absolute top-8 right-[max(-2%,calc((var(--to)-var(--end))*var(--ms)))] left-[calc((var(--at)-var(--from))*var(--ms))] flex h-5 pl-4 data-[at-end=true]:right-[calc((var(--to)-var(--end))*var(--ms))] data-[at-end=true]:left-[max(-2%,calc((var(--at)-var(--from))*var(--ms)))] data-[at-end=true]:justify-end data-[at-end=true]:pr-32"
    >
      <button
        type="button"
        aria-label={`Add ${label.toLowerCase()}`}
        className="pointer-events-auto hidden shrink-0 items-center gap-1 rounded border border-dashed border-border-strong bg-surface/90 px-1.5 text-[10px] text-muted-foreground hover:text-foreground @min-[24rem]:flex"
        onClick={onClick}
      >
        <PlusIcon size={10} weight="bold" />
        {label}
      </button>
    </div>
  )
}

/** The cards before and after the recording. */
export function TimelineBookends({ leadInMs, tailMs, endMs, clips, intro, outro, onAddIntro, onAddOutro }: Bookends & { endMs: number; clips: readonly Span[] }) {
  const whole: Span = { startMs: timelineMs(0), endMs: timelineMs(endMs) }
  // Clips may come in any order. Without any, at() gives undefined and the button lies over the
  // whole recording.
  const inOrder = sortByStart(clips)
  // With a lead-in of 2000, an end at 60000 and a tail of 3000, the intro runs from -2000 to 0 and
  // the outro from 60000 to 63000.
  return (
    <>
      {leadInMs > 0 ? <BookendBlock kind="intro" side={intro} startMs={-leadInMs} endMs={0} /> : <AddBookendButton label="Intro" clip={inOrder.at(0) ?? whole} onClick={onAddIntro} />}
      {tailMs > 0 ? <BookendBlock kind="outro" side={outro} startMs={endMs} endMs={endMs + tailMs} /> : <AddBookendButton label="Outro" clip={inOrder.at(-1) ?? whole} isAtEnd onClick={onAddOutro} />}
    </>
  )
}
