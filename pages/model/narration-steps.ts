// Places the lines of a narration on the browser steps that they speak of: a script's marks come a little after them.

import type { PacingAnchor } from './pacing-plan'
import type { Span } from './region'

/** What is read of a captured browser step. */
export interface NarratedStep {
  readonly t: number
  readonly type: string
  readonly durationMs?: number
  readonly restMs?: number
  readonly client?: string
}

export interface AnchorMove {
  /** The line's own time. */
  readonly markerMs: number
  /** Null where no step is near. */
  readonly anchorMs: number | null
  /** Its type. */
  readonly step: string | null
}

export interface PlacedLines {
  readonly anchors: readonly PacingAnchor[]
  readonly moves: readonly AnchorMove[]
  /** Why the lines were left where they are. */
  readonly skipped?: 'other-recording'
}

const pageChangeEventTypes = ['scroll', 'navigate']
const stepEventTypes = ['note', 'select', 'hover', 'click', 'input', 'page', ...pageChangeEventTypes]

const stepReachMs = 2000
const latestStepAfterEndMs = 2000
const furthestBackMs = 4000
/** A page change belongs to the step that it leads up to, or that leads to it. */
const pageChangeBeforeMs = 1500
const pageChangeAfterMs = 200
/** A pause this long ends a burst of changes on the page. */
const burstPauseMs = 1500

const byTime = (a: NarratedStep, b: NarratedStep) => a.t - b.t

/** When there is something to see of a step. It is noted when it is over. */
function stepLeadTime({ t, type, durationMs = 0, restMs = Infinity }: NarratedStep): number {
  switch (type) {
    case 'hover': return t - 600
    case 'select': return t - 500
    case 'note': return t - Math.min(durationMs, restMs)
    case 'scroll': return t - 1500
    default: return t
  }
}

/** A note is about what the page has shown since it last began to change. */
function noteStepStartTime(note: NarratedStep, mutations: readonly NarratedStep[]): number {
  const start = stepLeadTime(note)
  const burst = mutations.findLast(({ t }, index) =>
    t > start && t <= note.t && (index === 0 || t - mutations[index - 1].t >= burstPauseMs))
  return burst?.t ?? start
}

function nearestStep(atMs: number, steps: readonly NarratedStep[]): NarratedStep | null {
  const distance = ({ t }: NarratedStep) => Math.abs(t - atMs)
  return steps.reduce<NarratedStep | null>((nearest, step) => {
    if (distance(step) > stepReachMs) return nearest
    const isNearer = !nearest || distance(step) < distance(nearest) || (distance(step) === distance(nearest) && step.type === 'note')
    return isNearer ? step : nearest
  }, null)
}

export function snapSegmentsToSteps(anchors: readonly PacingAnchor[], events: readonly NarratedStep[], sourceDurationMs: number): PlacedLines {
  if (events.length === 0) return { anchors, moves: [] }
  const fromElsewhere: PlacedLines = { anchors, moves: [], skipped: 'other-recording' }
  if (events.some(({ t }) => t > sourceDurationMs + latestStepAfterEndMs)) return fromElsewhere

  const steps = events.filter(({ type }) => stepEventTypes.includes(type))
  const pageChanges = events.filter(({ type }) => pageChangeEventTypes.includes(type)).sort(byTime)
  const mutations = events.filter(({ type }) => type === 'mutate').sort(byTime)

  const startOf = (step: NarratedStep) => {
    const start = step.type === 'note' ? noteStepStartTime(step, mutations) : stepLeadTime(step)
    if (pageChangeEventTypes.includes(step.type)) return start
    const change = pageChanges.findLast((pageChange) => stepLeadTime(pageChange) <= start + pageChangeAfterMs)
    const changeStart = change ? stepLeadTime(change) : -Infinity
    return changeStart >= start - pageChangeBeforeMs ? Math.min(start, changeStart) : start
  }

  const moves: AnchorMove[] = []
  let lastMs = 0
  const placed = anchors.toSorted((a, b) => a.atMs - b.atMs).map((anchor): PacingAnchor => {
    const { atMs } = anchor
    if (atMs <= 0) return anchor
    const step = nearestStep(atMs, steps)
    if (!step) {
      moves.push({ markerMs: atMs, anchorMs: null, step: null })
      lastMs = Math.max(atMs, lastMs + 1)
      return { ...anchor, atMs: lastMs }
    }
    lastMs = Math.round(Math.max(Math.min(startOf(step), atMs), atMs - furthestBackMs, lastMs + 1))
    if (lastMs !== atMs) moves.push({ markerMs: atMs, anchorMs: lastMs, step: step.type })
    return { ...anchor, atMs: lastMs }
  })
  const marked = anchors.filter(({ atMs }) => atMs > 0).length
  const missed = moves.filter(({ anchorMs }) => anchorMs === null).length
  return missed > marked / 2 ? fromElsewhere : { anchors: placed, moves }
}

/** Stretches of the recording in which nothing was done. What one browser profile calls idle may be work in another. */
export function idleStretches(events: readonly NarratedStep[]): Span<number>[] {
  return events.flatMap(({ t, type, durationMs = 0, client }) => {
    if (type !== 'idle' || durationMs <= 0) return []
    const startMs = t - durationMs
    const isWorkedIn = events.some((step) => step.client !== client && stepEventTypes.includes(step.type) && startMs < step.t && step.t < t)
    return isWorkedIn ? [] : { startMs: Math.max(0, startMs), endMs: t }
  })
}
