import type { ClipRegion } from './clip'
import { footageFinder } from './clip-map'
import type { CursorTelemetrySample } from './cursor'
import { isClickInteraction } from './cursor'
import type { InteractionCandidate } from './cursor-interactions'
import { cleanSamples, clickCandidates } from './cursor-interactions'
import { projectCursorIntoCrop } from './cursor-path'
import type { CropRegion } from './framing'
import type { Span } from './region'
import { spansOverlap } from './region'
import type { TimelineMs } from './time'
import type { ZoomFocus } from './zoom'

export interface ZoomSuggestion extends Span {
  readonly focus: ZoomFocus
}

export interface ZoomSuggestions {
  readonly status: 'ok' | 'no-telemetry' | 'no-interactions' | 'no-slots'
  /** In order of start. */
  readonly suggestions: readonly ZoomSuggestion[]
}

export interface ZoomSuggestionOptions {
  /** In recording time. */
  readonly cursorTelemetry: readonly CursorTelemetrySample[]
  /** The length of the timeline. */
  readonly totalMs: number
  /** Where these show the clicks on the timeline is where the zooms go. Without clips both run alike. */
  readonly clips?: readonly ClipRegion[]
  /** The shown part of the picture: zooms look at places within it. */
  readonly crop?: CropRegion
  /** Spans that no suggestion may overlap. */
  readonly reservedSpans?: readonly Span[]
}

interface ClickGroup {
  firstMs: number
  lastMs: number
  strongest: InteractionCandidate
}

/** Clicks at most this far apart share a zoom. */
const mergeGapMs = 2500
/** A zoom begins so long before its first click, and stays so long after its last. */
const padMs = 500

/** Gathers clicks that follow each other closely. */
function groupClicks(clicks: readonly { readonly atMs: number; readonly candidate: InteractionCandidate }[]) {
  const groups: ClickGroup[] = []
  for (const { atMs, candidate } of clicks.toSorted((a, b) => a.atMs - b.atMs)) {
    const group = groups.at(-1)
    if (!group || atMs - group.lastMs > mergeGapMs) {
      groups.push({ firstMs: atMs, lastMs: atMs, strongest: candidate })
      continue
    }
    group.lastMs = atMs
    if (candidate.strength > group.strongest.strength) group.strongest = candidate
  }
  return groups
}

/** Proposes zooms around the moments at which the user clicked. */
export function suggestZoomsFromTelemetry({
  cursorTelemetry,
  totalMs,
  clips = [],
  crop,
  reservedSpans = [],
}: ZoomSuggestionOptions): ZoomSuggestions {
  if (!(totalMs > 0)) return { status: 'no-slots', suggestions: [] }
  const samples = cleanSamples(cursorTelemetry, clips.length === 0 ? totalMs : Infinity)
  if (samples.length === 0 || (samples.length === 1 && !isClickInteraction(samples[0].interactionType))) {
    return { status: 'no-telemetry', suggestions: [] }
  }

  const shownAt = footageFinder(clips)
  const clicks = clickCandidates(samples).flatMap((candidate) => {
    const atMs = shownAt(candidate.centerTimeMs)
    const { cx, cy, visible } = projectCursorIntoCrop(candidate.focus, crop)
    return atMs === null || !visible ? [] : { atMs, candidate: { ...candidate, focus: { cx, cy } } }
  })
  if (clicks.length === 0) return { status: 'no-interactions', suggestions: [] }

  const suggestions: ZoomSuggestion[] = []
  for (const { firstMs, lastMs, strongest } of groupClicks(clicks)) {
    const span = { startMs: Math.max(0, firstMs - padMs) as TimelineMs, endMs: Math.min(totalMs, lastMs + padMs) as TimelineMs }
    const isFree = [...reservedSpans, ...suggestions.slice(-1)].every((taken) => !spansOverlap(span, taken))
    if (span.endMs > span.startMs && isFree) suggestions.push({ ...span, focus: strongest.focus })
  }
  return { status: suggestions.length > 0 ? 'ok' : 'no-slots', suggestions }
}
