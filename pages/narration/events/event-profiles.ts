import type { CapturedEvent } from '../../../bridge/records'

/** What one browser profile had to do with the recording. */
export interface EventProfileSummary {
  readonly client: string
  /** The site it was at most. */
  readonly label: string
  readonly activeMs: number
  readonly firstT: number
  readonly count: number
}

const profilePalette = ['#3b82f6', '#f59e0b', '#10b981', '#ec4899', '#8b5cf6']

export const profileColor = (place: number): string => profilePalette[place % profilePalette.length]!

const parseUrl = (text: string) => (URL.canParse(text) ? new URL(text) : null)

export const urlHost = (text: string): string => parseUrl(text)?.host ?? ''

export function urlHostAndPath(text: string): string {
  const url = parseUrl(text)
  return url ? url.host + (url.pathname === '/' ? '' : url.pathname) : text
}

/** By when each first did something. None when no step says in which profile it happened. */
export function summarizeEventProfiles(events: readonly CapturedEvent[]): EventProfileSummary[] {
  const byTime = events.toSorted((a, b) => a.t - b.t)
  const profiles = new Map<string, Omit<EventProfileSummary, 'label'> & { hosts: Map<string, number> }>()
  for (const [place, { client, t, url }] of byTime.entries()) {
    if (!client) continue
    const known = profiles.get(client) ?? { client, activeMs: 0, firstT: t, count: 0, hosts: new Map<string, number>() }
    const host = urlHost(url ?? '')
    if (host) known.hosts.set(host, (known.hosts.get(host) ?? 0) + 1)
    const activeMs = known.activeMs + Math.max(0, (byTime[place + 1]?.t ?? t) - t)
    profiles.set(client, { ...known, activeMs, count: known.count + 1 })
  }
  return [...profiles.values()].map(({ hosts, ...profile }) => {
    // Sorting keeps the order of equal ones, so the site seen first goes before.
    const [mostSeen] = [...hosts].toSorted(([, a], [, b]) => b - a)
    return { ...profile, label: mostSeen?.[0] ?? profile.client.slice(0, 6) }
  })
}
