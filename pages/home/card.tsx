import { TrashIcon } from '@phosphor-icons/react'
import type { ReactNode } from 'react'

export interface CardProps {
  label: string
  tooltip?: string
  deleteLabel: string
  onOpen: () => void
  /** Without it nothing can be deleted here. */
  onDelete?: () => void
  children: ReactNode
  below?: ReactNode
}

/** A picture that opens something, with its own way to delete it. */
export function Card({ label, tooltip, deleteLabel, onOpen, onDelete, children, below }: CardProps) {
  return (
    <div className="group relative">
      <button
        type="button"
        data-card
        aria-label={label}
        title={tooltip}
        onClick={onOpen}
        onKeyDown={(event) => event.key === 'Delete' && onDelete?.()}
        className="relative block aspect-[16/10] w-full overflow-hidden rounded-xl bg-muted shadow-low ring-1 ring-border transition duration-200 ease-settle group-hover:shadow-high group-hover:ring-border-strong"
      >
        {children}
      </button>
      {/* The whole card rises under the pointer. Keys reach the picture alone. */}
      {below && <div className="cursor-pointer" onClick={onOpen}>{below}</div>}
      {onDelete && (
        <button
          type="button"
          aria-label={deleteLabel}
          title={deleteLabel}
          onClick={onDelete}
          className="absolute top-2 right-2 grid size-7 place-items-center rounded-lg bg-black/55 text-white opacity-0 backdrop-blur-sm transition duration-100 group-hover:opacity-100 hover:bg-destructive focus-visible:opacity-100"
        >
          <TrashIcon size={15} />
        </button>
      )}
    </div>
  )
}
