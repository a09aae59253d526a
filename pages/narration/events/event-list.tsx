/*
 * Lists the captured steps and folds each burst of page openings into one row that opens on a
 * click. The rows are grouped from the events; the first hundred are drawn at once and the rest in
 * a deferred render. When that has caught up, an effect scrolls to the end if steps were added.
 * Open bursts are remembered by their first event, so they stay open when their place in the list
 * changes.
 */
import { CaretRightIcon } from '@phosphor-icons/react'
import { memo, useDeferredValue, useEffect, useMemo, useRef, useState } from 'react'
import type { CapturedEvent } from '../../../bridge/records'
import { classes } from '../../shell/ui/classes'
import { useTexts } from '../panel-context'
import { formatDurationShort } from '../wording'
import { profileColor, type EventProfileSummary } from './event-profiles'
import { groupNavigationBursts } from './event-rows'
import { eventLabel, eventTooltip } from './event-texts'
import { EventTypeIcon } from './event-type-icon'

export interface EventListProps {
  events: readonly CapturedEvent[]
  profiles: readonly EventProfileSummary[]
}

/** More than a panel shows at once. An hour has thousands of steps, and the panel does not wait for the rest. */
const FIRST_ROWS = 100

const rowLook = 'flex min-h-7 w-full items-center gap-2 rounded-md px-1.5 py-1 text-left text-xs'

/** The captured steps, one under the other. New ones come into sight. */
export const EventList = memo(function EventList({ events, profiles }: EventListProps) {
  const t = useTexts()
  const [opened, setOpened] = useState<ReadonlySet<CapturedEvent>>(new Set())
  // Has to stay the same array while the events do: the deferred value and the effect compare rows
  // by reference, and a new array in each render would count as a change each time.
  const rows = useMemo(() => groupNavigationBursts(events), [events])
  const shown = useDeferredValue(rows, rows.slice(0, FIRST_ROWS))
  const end = useRef<HTMLLIElement>(null)
  // Starts with the number at mounting, so a list that opens with 500 steps stays where it is, and
  // the 501st is the first to scroll.
  const seen = useRef(events.length)
  useEffect(() => {
    // Until the deferred render is done, the end of the list isn't the end of the steps. The old
    // count is kept meanwhile, so the growth is still noticed afterwards.
    if (shown !== rows) return
    if (events.length > seen.current) end.current?.scrollIntoView({ behavior: 'smooth', block: 'nearest' })
    seen.current = events.length
  }, [shown, rows, events.length])

  const toggle = (first: CapturedEvent) => setOpened((before) => {
    // A new set, because React ignores an update that returns the same one. delete tells whether
    // the event was in it: if so the row is now closed, if not it is opened.
    const after = new Set(before)
    if (!after.delete(first)) after.add(first)
    return after
  })
  return (
    <ol className="-mx-1.5">
      {shown.map((row, place) => {
        if (!row.burst) return <li key={place}><EventLine event={row.event} profiles={profiles} /></li>
        const [first] = row.burst
        const isOpen = opened.has(first!)
        return (
          <li key={place}>
            <button type="button" aria-expanded={isOpen} className={classes(rowLook, 'transition-colors hover:bg-surface-hover')} onClick={() => toggle(first!)}>
              <CaretRightIcon size={12} className={classes('shrink-0 text-faint-foreground transition-transform', isOpen && 'rotate-90')} />
              <span className="min-w-0 flex-1 truncate">{t('steps.openedPages', { count: row.burst.length })}</span>
              <Time ms={first!.t} />
            </button>
            {isOpen && <div className="pl-5">{row.burst.map((event, at) => <EventLine key={at} event={event} profiles={profiles} />)}</div>}
          </li>
        )
      })}
      <li ref={end} aria-hidden />
    </ol>
  )
})

function EventLine({ event, profiles }: { event: CapturedEvent; profiles: readonly EventProfileSummary[] }) {
  const t = useTexts()
  // The place gives both colour and number, so the first profile is 1. A step that matches no
  // profile gets -1, which shows as '?' with a neutral dot.
  const profile = profiles.findIndex(({ client }) => client === event.client)
  const isQuiet = event.type === 'mutate' || event.type === 'idle'
  return (
    <div className={rowLook} title={eventTooltip(event)}>
      {profiles.length > 1 && (
        <ProfileDot place={profile} title={t('steps.profile', { number: profile < 0 ? '?' : profile + 1 })} />
      )}
      <EventTypeIcon type={event.type} />
      <span className={classes('min-w-0 flex-1 truncate', isQuiet && 'text-faint-foreground')}>{eventLabel(event)}</span>
      <Time ms={event.t} />
    </div>
  )
}

export const ProfileDot = ({ place, title }: { place: number; title?: string }) => (
  <span title={title} className="size-2 shrink-0 rounded-full bg-border-strong" style={place < 0 ? undefined : { backgroundColor: profileColor(place) }} />
)

const Time = ({ ms }: { ms: number }) => <time className="shrink-0 text-[11px] text-faint-foreground tabular">{formatDurationShort(ms)}</time>
