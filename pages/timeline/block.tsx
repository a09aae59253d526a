import type { ReactNode } from 'react'
import type { TimelineItemData } from '../model/timeline-items'
import { classes } from '../shell/ui/classes'
import { formatTimelineSpan } from './ruler-ticks'
import { placeStyle } from './track-surface'

const tints = {
  zoom: 'bg-violet-100 text-violet-950 inset-ring-violet-500/35 dark:bg-violet-950 dark:text-violet-100 dark:inset-ring-violet-400/40 data-[selected=true]:bg-violet-600 dark:data-[selected=true]:bg-violet-600',
  clip: 'bg-cyan-100 text-cyan-950 inset-ring-cyan-600/35 dark:bg-cyan-950 dark:text-cyan-100 dark:inset-ring-cyan-400/35 data-[selected=true]:bg-cyan-700 dark:data-[selected=true]:bg-cyan-700',
  fastClip: 'bg-amber-100 text-amber-950 inset-ring-amber-600/40 dark:bg-amber-950 dark:text-amber-100 dark:inset-ring-amber-400/40 data-[selected=true]:bg-amber-700 dark:data-[selected=true]:bg-amber-700',
  annotation: 'bg-yellow-100 text-yellow-950 inset-ring-yellow-600/45 dark:bg-yellow-400/20 dark:text-yellow-100 dark:inset-ring-yellow-400/45 data-[selected=true]:bg-yellow-700 dark:data-[selected=true]:bg-yellow-700',
  audio: 'bg-emerald-100 text-emerald-950 inset-ring-emerald-700/35 dark:bg-emerald-950 dark:text-emerald-100 dark:inset-ring-emerald-400/35 data-[selected=true]:bg-emerald-700 dark:data-[selected=true]:bg-emerald-700',
}

/** A lane as wide as the visible range places what carries `placeStyle`. What reaches out of view is cut off as in `cutToView`. */
export const placedOnLane =
  'absolute left-[max(-2%,calc((var(--at)-var(--from))*var(--ms)))] right-[max(-2%,calc((var(--to)-var(--end))*var(--ms)))] min-w-1.5'

/** What has no room beside what comes before it, if only the line's beginning, wraps out of sight. */
const line = 'flex h-4 flex-wrap items-center gap-x-1 overflow-hidden whitespace-nowrap before:-mr-1 before:h-4 before:w-px before:content-[""] *:flex *:h-4 *:items-center'

export interface BlockProps {
  /** The region that the block stands for, and moves with. */
  id: string
  span: TimelineItemData['span']
  variant: TimelineItemData['variant']
  isSelected: boolean
  /** It can be pressed, but goes where its clip goes. */
  isFixed?: boolean
  isFast?: boolean
  children: ReactNode
  /** Lies under the text. */
  picture?: ReactNode
}

/** A text that is cut where its block ends. */
export const BlockLabel = ({ icon, text }: { icon: ReactNode; text: string }) => (
  <span className="max-w-[calc(100%-0.5rem)] gap-1">{icon}<span className="min-w-0 truncate leading-4">{text}</span></span>
)

/** One block on its row. */
export function Block({ id, span, variant, isSelected, isFixed = false, isFast = false, picture, children }: BlockProps) {
  return (
    <div
      data-timeline-item
      data-item-kind={variant === 'annotation' ? 'item' : variant}
      data-region={id}
      data-kind={isFixed ? 'clip' : variant}
      data-fixed={isFixed}
      data-selected={isSelected}
      style={placeStyle(span)}
      className={classes(
        'group/block flex items-center justify-center overflow-hidden text-[11px] leading-none font-medium inset-ring',
        'data-[selected=true]:z-10 data-[selected=true]:text-white data-[selected=true]:inset-ring-2 data-[selected=true]:inset-ring-foreground',
        placedOnLane,
        tints[isFast ? 'fastClip' : variant],
        variant === 'clip' ? 'inset-y-0 rounded-[3px]' : 'inset-y-[7.5%] rounded-md',
      )}
    >
      {picture}
      <div className={`relative w-full justify-center px-1.5 ${line}`}>{children}</div>
      <div className={`absolute right-3.5 left-[calc(50%+4.5rem)] justify-end text-[10px] tabular opacity-0 group-hover/block:opacity-70 group-data-[selected=true]/block:opacity-85 ${line}`}>
        <span>{formatTimelineSpan(span)}</span>
      </div>
      {!isFixed && (['start', 'end'] as const).map((end) => (
        <span
          key={end}
          data-edge={end}
          title={end === 'start' ? 'Resize left' : 'Resize right'}
          className="absolute inset-y-0 flex w-3.5 max-w-1/4 cursor-ew-resize items-center data-[edge=end]:right-0 data-[edge=end]:justify-end data-[edge=start]:left-0"
        >
          <span className="mx-1 h-3 w-0.5 rounded-full bg-current opacity-0 transition-opacity group-hover/block:opacity-50" />
        </span>
      ))}
    </div>
  )
}
