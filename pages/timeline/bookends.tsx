import { PencilSimpleIcon, PlayIcon, PlusIcon, TrashIcon } from '@phosphor-icons/react'
import { placeStyle } from './track-surface'
import { placedOnLane } from './block'

export interface BookendSide {
  readonly label: string
  onPlay(): void
  onEdit?(): void
  onDelete?(): void
}

export interface Bookends {
  readonly leadInMs: number
  readonly tailMs: number
  readonly intro: BookendSide
  readonly outro: BookendSide
  onAddIntro(): void
  onAddOutro(): void
}

const control = 'grid size-4.5 place-items-center rounded hover:bg-accent/20'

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

/** Stands clear of the clip's end, which can be dragged. */
function AddBookendButton({ label, atMs, isAtEnd = false, onClick }: { label: string; atMs: number; isAtEnd?: boolean; onClick: () => void }) {
  return (
    <button
      type="button"
      aria-label={`Add ${label.toLowerCase()}`}
      data-at-end={isAtEnd}
      style={{ '--at': atMs } as React.CSSProperties}
      className="pointer-events-auto absolute top-8 left-[calc((var(--at)-var(--from))*var(--ms))] ml-4 flex h-5 items-center gap-1 rounded border border-dashed border-border-strong bg-surface/90 px-1.5 text-[10px] text-muted-foreground hover:text-foreground data-[at-end=true]:-ml-4 data-[at-end=true]:-translate-x-full"
      onClick={onClick}
    >
      <PlusIcon size={10} weight="bold" />
      {label}
    </button>
  )
}

/** The cards before and after the recording. */
export function TimelineBookends({ leadInMs, tailMs, endMs, intro, outro, onAddIntro, onAddOutro }: Bookends & { endMs: number }) {
  return (
    <>
      {leadInMs > 0 ? <BookendBlock kind="intro" side={intro} startMs={-leadInMs} endMs={0} /> : <AddBookendButton label="Intro" atMs={0} onClick={onAddIntro} />}
      {tailMs > 0 ? <BookendBlock kind="outro" side={outro} startMs={endMs} endMs={endMs + tailMs} /> : <AddBookendButton label="Outro" atMs={endMs} isAtEnd onClick={onAddOutro} />}
    </>
  )
}
