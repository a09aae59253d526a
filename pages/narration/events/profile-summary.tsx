/*
 * Renders a foldable box that shows how long each browser profile was active. The button in its
 * head toggles local state; when open, the list gives the profiles, then the intro if it is long
 * enough, then the total. Dots and the numbers P1, P2 follow the place in the given list, so both
 * change if the order does.
 */
import { CaretRightIcon } from '@phosphor-icons/react'
import { useState, type ReactNode } from 'react'
import { classes } from '../../shell/ui/classes'
import { useTexts } from '../panel-context'
import { formatDurationShort } from '../wording'
import { ProfileDot } from './event-list'
import type { EventProfileSummary } from './event-profiles'

/**
 * In milliseconds. An intro of exactly this length still gets no line.
 */
const INTRO_MS = 2000

export interface ProfileSummaryProps {
  /**
   * The earliest profile has to come first, since its firstT is taken as the length of the intro.
   */
  profiles: readonly EventProfileSummary[]
  totalMs: number
}

/** How the recording's time is shared among the browser profiles that took part in it. */
export function ProfileSummary({ profiles, totalMs }: ProfileSummaryProps) {
  const t = useTexts()
  const [isOpen, setIsOpen] = useState(false)
  // With a single profile there is nothing to share out. The return stands below the hooks because
  // React needs them called in the same order at each render.
  if (profiles.length < 2) return null
  const introMs = profiles[0]!.firstT
  return (
    <div className="shrink-0 rounded-xl border px-3 py-2 text-xs">
      <button type="button" aria-expanded={isOpen} className="flex w-full items-center gap-2 rounded-md text-left font-medium" onClick={() => setIsOpen(!isOpen)}>
        <CaretRightIcon size={12} className={classes('text-faint-foreground transition-transform', isOpen && 'rotate-90')} />
        <span className="flex-1">{t('steps.profiles', { count: profiles.length })}</span>
        {profiles.map(({ client }, place) => <ProfileDot key={client} place={place} />)}
      </button>
      {isOpen && (
        <dl className="mt-2 grid gap-1.5">
          {profiles.map(({ client, label, activeMs }, place) => (
            <Line key={client} ms={activeMs}>
              <ProfileDot place={place} />
              P{place + 1}
              <span className="truncate" title={label}>{label}</span>
            </Line>
          ))}
          {introMs > INTRO_MS && <Line ms={introMs}>{t('steps.intro')}</Line>}
          <Line ms={totalMs}>{t('steps.total')}</Line>
        </dl>
      )}
    </div>
  )
}

const Line = ({ ms, children }: { ms: number; children: ReactNode }) => (
  <div className="flex items-center justify-between gap-3">
    <dt className="flex min-w-0 items-center gap-2">{children}</dt>
    <dd className="text-muted-foreground tabular">{formatDurationShort(ms)}</dd>
  </div>
)
