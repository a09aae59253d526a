import type { FocusEvent, ReactNode } from 'react'
import type { TimelineItemData } from '../model/timeline-items'
import { classes } from '../shell/ui/classes'
import type { Grip } from './moved-block'
import { formatTimelineSpan } from './ruler-ticks'
import { useTimeline } from './timeline-context'
import { placeStyle } from './track-surface'

/** One colour for each kind: light over the theme's surface, and full where it is selected. */
const tints = {
  zoom: '[--tint:var(--color-violet-600)]',
  clip: '[--tint:var(--color-cyan-700)]',
  fastClip: '[--tint:var(--color-amber-700)]',
  annotation: '[--tint:var(--color-yellow-400)] data-[selected=true]:text-black',
  audio: '[--tint:var(--color-emerald-700)]',
}

/** A lane as wide as the visible range places what carries `placeStyle`. What reaches out of view is cut off as in `cutToView`. */
export const placedOnLane =
  'absolute left-[max(-2%,calc((var(--at)-var(--from))*var(--ms)))] right-[max(-2%,calc((var(--to)-var(--until,var(--end)))*var(--ms)))] min-w-1.5'

/** What has no room beside what comes before it, if only the line's beginning, wraps out of sight. */
const line = 'h-4 flex-wrap items-center gap-x-1 overflow-hidden whitespace-nowrap before:-mr-1 before:h-4 before:w-px before:content-[""] *:flex *:h-4 *:items-center'

/** Shows that an end can be dragged; as wide as `gripAt` has it. */
const edgeCap =
  'absolute inset-y-0 hidden w-3.5 max-w-1/4 cursor-ew-resize group-hover/block:block before:absolute before:top-1/2 before:h-3 before:w-0.5 before:-translate-y-1/2 before:rounded-full before:bg-current before:opacity-50'

/** Clear of the end, and of what is cut off there. */
const endInView = 'right-[calc(14px+clamp(0px,(var(--until,var(--end))-var(--to))*99px,40px))]'

export interface BlockFrameProps {
  /** The region that the block stands for, and moves with. */
  id: string
  span: TimelineItemData['span']
  variant: TimelineItemData['variant']
  isSelected: boolean
  /** For who cannot see it, or is not to use the pointer; without one it is part of another. */
  name?: string
  /** It can be pressed, but goes where its clip goes. */
  isFixed?: boolean
  isFast?: boolean
  children?: ReactNode
}

/** Who uses the pointer goes on with the keys of the whole editor. */
const leaveToThePicture = ({ currentTarget }: FocusEvent<HTMLElement>) => currentTarget.matches(':focus-visible') || currentTarget.blur()

/** A block without what is written on it. */
export function BlockFrame({ id, span, variant, isSelected, name, isFixed = false, isFast = false, children }: BlockFrameProps) {
  const { leadInMs } = useTimeline()
  return (
    <div
      data-timeline-item
      {...(name && { role: 'button', tabIndex: 0, 'aria-label': `${name}, ${formatTimelineSpan(span, leadInMs)}`, 'aria-pressed': isSelected, onFocus: leaveToThePicture })}
      data-item-kind={variant === 'annotation' ? 'item' : variant}
      data-region={id}
      data-kind={isFixed ? 'clip' : variant}
      data-fixed={isFixed}
      data-selected={isSelected}
      style={placeStyle(span)}
      className={classes(
        'group/block flex items-center justify-center text-[11px] leading-none font-medium not-empty:overflow-hidden',
        'bg-[color-mix(in_oklab,var(--tint)_18%,var(--surface))] inset-ring inset-ring-[color-mix(in_oklab,var(--tint)_55%,var(--surface))] dark:bg-[color-mix(in_oklab,var(--tint)_32%,var(--surface))]',
        'data-[selected=true]:z-10 data-[selected=true]:bg-(--tint) data-[selected=true]:text-white data-[selected=true]:inset-ring-2 data-[selected=true]:inset-ring-foreground dark:data-[selected=true]:bg-(--tint)',
        placedOnLane,
        tints[isFast ? 'fastClip' : variant],
        // A sound that goes on behind the timeline's end can be taken hold of there.
        variant === 'audio' && !isFixed && '[--until:min(var(--end),var(--all))]',
        variant === 'clip' ? 'inset-y-0 rounded-[3px]' : 'inset-y-[7.5%] rounded-md',
      )}
    >
      {children}
    </div>
  )
}

/** Where a press takes hold of an end of a block and not of the whole: never of more than a quarter. */
const edgePx = 14
const edgeShare = 0.25

export function gripAt(block: HTMLElement, clientX: number): Grip {
  const { left, right, width } = block.getBoundingClientRect()
  const edge = Math.min(edgePx, width * edgeShare)
  return clientX < left + edge ? 'start' : clientX >= right - edge ? 'end' : 'body'
}

/** A text that is cut where its block ends. */
export const BlockLabel = ({ icon, text }: { icon: ReactNode; text: string }) => (
  <span className="max-w-[calc(100%-0.5rem)] gap-1">{icon}<span className="min-w-0 truncate leading-4">{text}</span></span>
)

const BlockTimes = ({ span }: Pick<BlockFrameProps, 'span'>) => <span>{formatTimelineSpan(span, useTimeline().leadInMs)}</span>

export interface BlockProps extends BlockFrameProps {
  /** Lies under the text. */
  picture?: ReactNode
}

/** One block on its row. */
export const Block = ({ picture, children, ...frame }: BlockProps) => (
  <BlockFrame {...frame}>
    {picture}
    <div className={`relative flex w-full justify-center px-1.5 ${line}`}>{children}</div>
    <div className={`absolute left-[calc(50%+4.5rem)] ${endInView} hidden justify-end text-[10px] tabular opacity-70 group-hover/block:flex group-data-[selected=true]/block:flex group-data-[selected=true]/block:opacity-100 group-data-hand/canvas:hidden! ${line}`}>
      <BlockTimes span={frame.span} />
    </div>
    {!frame.isFixed && (
      <>
        <span title="Resize left" className={`left-0 before:left-1 ${edgeCap}`} />
        <span title="Resize right" className={`right-0 before:right-1 ${edgeCap}`} />
      </>
    )}
  </BlockFrame>
)
