import { countWhile } from './count-while'
import type { CursorShape, CursorTelemetrySample } from './cursor'
import { isClickInteraction } from './cursor'
import { sampleIndexAt } from './cursor-path'
import type { SourceMs } from './time'
import { clampRange, isFiniteNumber } from './values'
import type { ZoomFocus } from './zoom'

export type ClickKind = 'double-click-like' | 'text-selection' | 'text-field-click' | 'dropdown-open' | 'click-like'

/** A moment at which the user did something worth looking at. Places and distances are fractions of the picture. */
export interface InteractionCandidate {
  readonly centerTimeMs: SourceMs
  readonly focus: ZoomFocus
  /** Larger is more important. */
  readonly strength: number
  readonly kind: ClickKind | 'dwell' | 'text-focus-like'
  /** A real click, or only a cursor that stayed where it was. */
  readonly source: 'explicit' | 'heuristic'
}

type Samples = readonly CursorTelemetrySample[]

const clickStrengths: Readonly<Record<ClickKind, number>> = {
  'double-click-like': 1500,
  'text-selection': 1300,
  'dropdown-open': 1200,
  'text-field-click': 1100,
  'click-like': 900,
}

/** Along a line of text: this many times wider than high. */
const mostlyHorizontal = 1.8
const stillDistance = 0.02
const shortestDwellMs = 450
const longestDwellMs = 2600

// Math.hypot is many times slower, and an hour of samples asks for this often.
const distance = (a: ZoomFocus, b: ZoomFocus) => Math.sqrt((a.cx - b.cx) ** 2 + (a.cy - b.cy) ** 2)

/** Index of the first sample at or after a time, in samples ordered by time. */
const firstAt = (samples: Samples, timeMs: number) => countWhile(samples.length, (index) => samples[index].timeMs < timeMs)

/** What a click was for, judged by where the cursor went afterwards. Samples are ordered by time. */
function classifyClick(samples: Samples, index: number): ClickKind {
  const click = samples[index]
  if (click.interactionType === 'double-click') return 'double-click-like'

  let release: CursorTelemetrySample | undefined
  let moves = 0
  let farthest = 0
  let horizontal = 0
  let vertical = 0
  let last = click
  for (let next = index + 1; next < samples.length; next++) {
    const sample = samples[next]
    const after = sample.timeMs - click.timeMs
    if (after >= 3000) break
    if (!release && sample.interactionType === 'mouseup') release = sample
    const isMove = sample.interactionType === 'move' || sample.interactionType === undefined
    if (!isMove || after <= 100 || after > 2000) continue
    moves++
    farthest = Math.max(farthest, distance(sample, click))
    horizontal += Math.abs(sample.cx - click.cx)
    vertical += Math.abs(sample.cy - click.cy)
    last = sample
  }

  if (release && release.timeMs - click.timeMs >= 200) {
    const across = Math.abs(release.cx - click.cx)
    if (across > 0.03 && across > mostlyHorizontal * Math.abs(release.cy - click.cy)) return 'text-selection'
  }
  if (moves < 3 || farthest < stillDistance) return 'text-field-click'
  if (last.cy - click.cy > 0.03 && vertical > 1.5 * horizontal) return 'dropdown-open'
  if (horizontal > 0.03 && horizontal > mostlyHorizontal * vertical) return 'text-selection'
  return 'click-like'
}

export function clickCandidates(samples: Samples): InteractionCandidate[] {
  const candidates: InteractionCandidate[] = []
  samples.forEach(({ interactionType, timeMs, cx, cy }, index) => {
    if (!isClickInteraction(interactionType)) return
    const kind = classifyClick(samples, index)
    candidates.push({
      centerTimeMs: Math.round(timeMs) as SourceMs,
      focus: { cx, cy },
      strength: clickStrengths[kind],
      kind,
      source: 'explicit',
    })
  })
  return candidates
}

/** Places where the cursor rested for a while. */
function dwellCandidates(samples: Samples): InteractionCandidate[] {
  const candidates: InteractionCandidate[] = []
  let start = 0
  samples.forEach((sample, index) => {
    const next = samples[index + 1]
    if (next && distance(next, sample) <= stillDistance) return
    const strength = sample.timeMs - samples[start].timeMs
    if (index > start && strength >= shortestDwellMs && strength <= longestDwellMs) {
      const stretch = samples.slice(start, index + 1)
      candidates.push({
        centerTimeMs: Math.round((samples[start].timeMs + sample.timeMs) / 2) as SourceMs,
        focus: {
          cx: stretch.reduce((sum, { cx }) => sum + cx, 0) / stretch.length,
          cy: stretch.reduce((sum, { cy }) => sum + cy, 0) / stretch.length,
        },
        strength,
        kind: strength >= 1100 ? 'text-focus-like' : strength <= 800 ? 'click-like' : 'dwell',
        source: 'heuristic',
      })
    }
    start = index + 1
  })
  return candidates
}

export const buildInteractionCandidates = (samples: Samples) => [...clickCandidates(samples), ...dwellCandidates(samples)]

const within = (value: number, high: number) => value >= 0 && value <= high

/** Whether the samples are in order of time and all within the recording and its picture. */
const areClean = (samples: Samples, totalMs: number) =>
  samples.every(
    ({ timeMs, cx, cy }, index) =>
      within(timeMs, totalMs) && within(cx, 1) && within(cy, 1) && (index === 0 || samples[index - 1].timeMs <= timeMs),
  )

/** The samples that can be used, in order and held in range. An hour's samples are not copied where that is not needed. */
export function cleanSamples(recorded: Samples, totalMs: number): Samples {
  if (areClean(recorded, totalMs)) return recorded
  return recorded
    .filter(({ timeMs, cx, cy }) => isFiniteNumber(timeMs) && isFiniteNumber(cx) && isFiniteNumber(cy))
    .toSorted((a, b) => a.timeMs - b.timeMs)
    .map((sample) => ({
      ...sample,
      timeMs: clampRange(sample.timeMs, 0, totalMs) as SourceMs,
      cx: clampRange(sample.cx, 0, 1),
      cy: clampRange(sample.cy, 0, 1),
    }))
}

/**
 * Cleans recorded samples, and guesses the cursor's shape where the recorder did not see it: a text cursor around clicks
 * into text and along selections, a closed hand while something is dragged.
 */
export function normalizeCursorTelemetry(recorded: Samples, totalMs: number): CursorTelemetrySample[] {
  const samples = cleanSamples(recorded, totalMs).map(({ timeMs, cx, cy, interactionType, cursorType, isOutside }) => ({
    timeMs, cx, cy, interactionType, cursorType, isOutside,
  }))
  const fillShape = (fromMs: number, toMs: number, shape: CursorShape) => {
    for (let index = firstAt(samples, fromMs); index < samples.length && samples[index].timeMs <= toMs; index++) {
      samples[index].cursorType ??= shape
    }
  }

  for (const { kind, centerTimeMs } of buildInteractionCandidates(samples)) {
    if (kind === 'text-selection') fillShape(centerTimeMs - 140, centerTimeMs + 1200, 'text')
    if (kind === 'text-field-click' || kind === 'text-focus-like') fillShape(centerTimeMs - 100, centerTimeMs + 900, 'text')
  }

  const releases = samples.filter(({ interactionType }) => interactionType === 'mouseup')
  for (const press of samples) {
    if (press.interactionType !== 'click' && press.interactionType !== 'double-click') continue
    const release = releases[sampleIndexAt(releases, press.timeMs) + 1]
    if (!release || release.timeMs - press.timeMs < 160 || distance(press, release) <= 0.015) continue
    const alongText = Math.abs(release.cx - press.cx) > mostlyHorizontal * Math.abs(release.cy - press.cy)
    fillShape(press.timeMs, release.timeMs, alongText ? 'text' : 'closed-hand')
  }
  return samples
}
