import type { VisualContextFrame } from '../../../bridge/script-records'
import type { CapturedEvent } from '../../../bridge/records'

/** A moment of the recording in whose neighbourhood nothing was captured: only a picture tells what was to be seen. */
export type SilentMoment = Omit<VisualContextFrame, 'dataUrl'>

const EDGE_MS = 6000
const GAP_MS = 10_000
const MOST = 8

/** The longest silent stretches, each by its middle, in the order of time. */
export function pickSilentMoments(events: readonly Pick<CapturedEvent, 't'>[], sourceMs: number): SilentMoment[] {
  const times = events.map(({ t }) => t).toSorted((a, b) => a - b)
  if (times.length === 0) return []
  const [first, last] = [times[0]!, times.at(-1)!]
  const stretches = [
    { kind: 'lead-in' as const, from: 0, to: first, isSilent: first > EDGE_MS },
    { kind: 'trailing' as const, from: last, to: sourceMs, isSilent: sourceMs - last > EDGE_MS },
    ...times.slice(1).map((to, place) => ({ kind: 'idle' as const, from: times[place]!, to, isSilent: to - times[place]! > GAP_MS })),
  ]
  return stretches
    .filter(({ isSilent }) => isSilent)
    .toSorted((a, b) => Number(a.kind === 'idle') - Number(b.kind === 'idle') || (b.to - b.from) - (a.to - a.from))
    .slice(0, MOST)
    .map(({ kind, from, to }) => ({ tMs: Math.round((from + to) / 2), kind }))
    .toSorted((a, b) => a.tMs - b.tMs)
}
