// All captured steps as plain text, for the clipboard and for issues.

import type { CapturedEvent } from '../../../bridge/records'
import { recordOrEmpty } from '../../model/values'
import { formatDurationShort } from '../wording'
import { summarizeEventProfiles } from './event-profiles'

/**
 * Each line ends with a break, the ruler too, so the steps can be appended directly. The page is
 * the first non-empty url in the order given. Profiles are listed only when there are at least
 * two, numbered from P1.
 */
export function formatEventLogHeader(events: readonly CapturedEvent[]): string {
  const profiles = summarizeEventProfiles(events)
  const lines = [
    'Wrenlow event log',
    `page: ${events.find(({ url }) => url)?.url ?? 'unknown'}`,
    `events: ${events.length}`,
    ...(profiles.length > 1
      ? [`profiles: ${profiles.map(({ label, activeMs }, place) => `P${place + 1} ${label} ${formatDurationShort(activeMs)}`).join(' · ')}`]
      : []),
    '='.repeat(50),
  ]
  return lines.map((line) => `${line}\n`).join('')
}

/** One text for each step, some of several lines. */
export const formatEventLogLines = (events: readonly CapturedEvent[]): string[] => events.map((event, place) => {
  const { t, type, label, preview, durationMs, url, meta } = event
  // The preview goes before the label and is set in quotes; with neither, the type stands alone.
  const what = preview ? `: "${preview}"` : label ? `: ${label}` : ''
  // A duration of 0 is still printed, since only undefined leaves it out.
  return [
    `${String(place + 1).padStart(2, '0')}. [${formatDurationShort(t)}] ${type.toUpperCase()}${what}`,
    ...(durationMs !== undefined ? [`duration: ${Math.round(durationMs / 1000)}s`] : []),
    ...(url ? [`url: ${url}`] : []),
    ...Object.entries(recordOrEmpty(meta)).filter(([, value]) => value).map(([name, value]) => `${name}: ${value as string}`),
  ].join('\n      ')
})
