import type { AutoPaceSegment } from './auto-pace'
import type { Span } from './region'
import type { SourceMs, TimelineMs } from './time'
import { clampRange } from './values'

/** One line of a narration: the moment of the recording that it speaks of, and when the voice says it. */
export interface PacingAnchor {
  readonly atMs: number
  readonly spokenMs: number
}

/** A moment that the film has to show when the voice gets there. */
interface PacingKnot extends PacingAnchor {
  /** Too close behind the moment before to play up to it: the film holds there and creeps on. */
  readonly isHeld?: boolean
}

const minPaceSpeed = 0.1
const maxPaceSpeed = 3
/** Below it the film plays on at its own speed, and waits at the end of the stretch. */
const slowestEvenSpeed = 0.85
const shortestStretchMs = 800
const shortestHoldMs = 250
/** How much too late or too early the film may come for the sake of an even speed. Early it could run on at 3x. */
const welcomeLateMs = 150
const welcomeEarlyMs = 50
/** What the film still shows after the voice's last word. */
const afterVoiceMs = 400
const idleEdgeMs = 500
const shortestIdleCutMs = 1000
/** Footage that begins this close to where the last clip ended goes on from it. */
const joinMs = 5

export interface PacingPlan {
  readonly clips: readonly AutoPaceSegment[]
  readonly durationMs: number
}

interface PacingPlanInput {
  readonly anchors: readonly PacingAnchor[]
  readonly sourceDurationMs: number
  readonly audioDurationMs: number
  /** Stretches of the recording in which nothing is done. Only these may be cut. */
  readonly idles: readonly Span<number>[]
}

/** Clips laid end to end. Each goes on from where the last one really ends, so that rounding never adds up. */
class PacedFilm {
  readonly clips: AutoPaceSegment[] = []

  get lengthMs(): number {
    return this.clips.at(-1)?.endMs ?? 0
  }

  /** How far the recording has been shown. */
  get shownMs(): number {
    const last = this.clips.at(-1)
    return last ? Math.round(last.sourceStartMs + (last.endMs - last.startMs) * last.speed) : 0
  }

  play({ startMs, endMs }: Span<number>, speed: number): void {
    const goesOn = Math.abs(startMs - this.shownMs) <= joinMs
    const sourceStartMs = (goesOn ? this.shownMs : startMs) as SourceMs
    if (endMs - sourceStartMs < 1) return
    const from = this.lengthMs as TimelineMs
    const to = (from + Math.max(1, Math.round((endMs - sourceStartMs) / speed))) as TimelineMs
    const last = this.clips.at(-1)
    if (last && goesOn && last.speed === speed) this.clips[this.clips.length - 1] = { ...last, endMs: to }
    else this.clips.push({ startMs: from, endMs: to, speed, sourceStartMs })
  }

  playTo(endMs: number, speed: number): void {
    this.play({ startMs: this.shownMs, endMs }, speed)
  }
}

const inHundredths = (speed: number) => Math.round(speed * 100) / 100

/** In hundredths, as speeds are shown, unless a long stretch would then miss the voice. */
function paceSpeed(lengthMs: number, availableMs: number): number {
  const exact = lengthMs / availableMs
  const rounded = inHundredths(exact)
  const isClose = Math.abs(lengthMs / rounded - availableMs) <= welcomeEarlyMs
  return clampRange(isClose ? rounded : exact, minPaceSpeed, maxPaceSpeed)
}

function pacingKnots({ anchors, sourceDurationMs, audioDurationMs }: PacingPlanInput): PacingKnot[] {
  const knots: PacingKnot[] = [{ atMs: 0, spokenMs: 0 }]
  let stretchStartMs = 0
  for (const { atMs, spokenMs } of anchors.toSorted((a, b) => a.atMs - b.atMs)) {
    const last = knots[knots.length - 1]
    const isFirst = knots.length === 1
    if (atMs >= sourceDurationMs || (isFirst && atMs < 1)) continue
    const isHeld = !isFirst && atMs - stretchStartMs < shortestStretchMs
    if (isHeld && spokenMs <= last.spokenMs) continue
    if (!isHeld) stretchStartMs = atMs
    knots.push({ atMs, spokenMs: Math.max(last.spokenMs, spokenMs), isHeld })
  }
  const { spokenMs } = knots[knots.length - 1]
  return [...knots, { atMs: sourceDurationMs, spokenMs: Math.max(spokenMs, audioDurationMs + afterVoiceMs) }]
}

/**
 * Plans the speeds at which the film shows each moment when the voice speaks of it: it waits where more is said, and
 * hurries where nothing is.
 */
export function buildAutoPacePlan(input: PacingPlanInput): PacingPlan {
  const film = new PacedFilm()
  const knots = pacingKnots(input)
  let dueMs = 0
  for (const [index, knot] of knots.entries()) {
    if (index === 0) continue
    const next = knots.slice(index).find(({ isHeld }) => !isHeld) ?? knot
    const holdUntil = (spokenMs: number, speed: number) =>
      film.playTo(Math.min(film.shownMs + Math.round((spokenMs - film.lengthMs) * speed), next.atMs - 1), speed)

    // Even at its slowest the film was there before the voice.
    if (dueMs - film.lengthMs > welcomeEarlyMs) holdUntil(dueMs, minPaceSpeed)
    const availableMs = Math.max(1, knot.spokenMs - film.lengthMs)
    if (!knot.isHeld) playStretch(film, knot.atMs, availableMs, input.idles)
    else if (availableMs < shortestHoldMs) continue
    else holdUntil(knot.spokenMs, clampRange(inHundredths((knot.atMs - film.shownMs) / availableMs), minPaceSpeed, 1))
    dueMs = knot.spokenMs
  }
  return { clips: film.clips, durationMs: film.lengthMs }
}

/** Plays on to a moment of the recording in the time that the voice leaves. */
function playStretch(film: PacedFilm, endMs: number, availableMs: number, idles: readonly Span<number>[]): void {
  const stretch = { startMs: film.shownMs, endMs }
  const excessMs = endMs - stretch.startMs - maxPaceSpeed * availableMs
  const pieces = excessMs > 0 ? cutIdleStretches(stretch, idles, excessMs) : [stretch]
  const lengthMs = pieces.reduce((sum, piece) => sum + piece.endMs - piece.startMs, 0)
  const lateMs = lengthMs - availableMs
  const speed = paceSpeed(lengthMs, availableMs)
  if (pieces.length > 1) {
    for (const piece of pieces) film.play(piece, speed)
  } else if (-welcomeEarlyMs <= lateMs && lateMs <= welcomeLateMs) {
    film.playTo(endMs, 1)
  } else {
    const waitedMs = -lateMs / (1 / minPaceSpeed - 1)
    const waitsAtEnd = speed < slowestEvenSpeed && waitedMs < lengthMs
    if (waitsAtEnd) film.playTo(Math.round(endMs - waitedMs), 1)
    film.playTo(endMs, waitsAtEnd ? minPaceSpeed : speed)
  }
}

/** Takes an amount out of the middle of the longest idle stretches. Answers what is left of the span. */
function cutIdleStretches(span: Span<number>, idles: readonly Span<number>[], amountMs: number): Span<number>[] {
  const usable = idles
    .map(({ startMs, endMs }) => ({ startMs: Math.max(startMs, span.startMs) + idleEdgeMs, endMs: Math.min(endMs, span.endMs) - idleEdgeMs }))
    .filter(({ startMs, endMs }) => endMs - startMs >= shortestIdleCutMs)
    .sort((a, b) => b.endMs - b.startMs - (a.endMs - a.startMs))
  const cuts: Span<number>[] = []
  let restMs = amountMs
  for (const { startMs, endMs } of usable) {
    if (restMs <= 0) break
    // Two browser profiles may have been idle at the same time.
    if (cuts.some((cut) => startMs < cut.endMs && cut.startMs < endMs)) continue
    const lengthMs = Math.min(endMs - startMs, restMs)
    const middleMs = (startMs + endMs) / 2
    cuts.push({ startMs: Math.round(middleMs - lengthMs / 2), endMs: Math.round(middleMs + lengthMs / 2) })
    restMs -= lengthMs
  }
  cuts.sort((a, b) => a.startMs - b.startMs)
  return [...cuts, { startMs: span.endMs, endMs: span.endMs }].map((cut, index) => ({ startMs: cuts[index - 1]?.endMs ?? span.startMs, endMs: cut.startMs }))
}
