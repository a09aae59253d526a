/*
 * Folds quick runs of page openings into single rows and keeps the order of the steps.
 */
import type { CapturedEvent } from '../../../bridge/records'

const BURST_MS = 1000
const SHORTEST_BURST = 3

export type EventRow = { readonly event: CapturedEvent; readonly burst?: undefined } | { readonly burst: readonly CapturedEvent[] }

/** Pages that open together, as a browser does with its last tabs, make one row. */
export function groupNavigationBursts(events: readonly CapturedEvent[]): EventRow[] {
  const rows: EventRow[] = []
  for (let at = 0; at < events.length;) {
    const first = events[at]!
    let end = at + 1
    // Measured from the first of the group: with openings at 0, 600 and 1100 ms the third stays
    // out, and two are too few to fold.
    while (first.type === 'navigate' && events[end]?.type === 'navigate' && events[end]!.t - first.t <= BURST_MS) end++
    const group = events.slice(at, end)
    if (group.length >= SHORTEST_BURST) rows.push({ burst: group })
    else rows.push(...group.map((event) => ({ event })))
    at = end
  }
  return rows
}
