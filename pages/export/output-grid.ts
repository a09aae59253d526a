// Which moment of the recording each output frame shows. Every part of an export counts on this one grid: the frames
// that are drawn, the totals that are announced, and the sound that is laid under them.

/** A stretch of the recording that stays in the video, in seconds of source time. */
export interface KeptSpan {
  startSec: number
  endSec: number
}

/** A kept span played at one speed. */
export interface PacedSpan extends KeptSpan {
  speed: number
}

export interface TimeRange {
  startMs: number
  endMs: number
}

export interface SpeedRange extends TimeRange {
  speed: number
}

/** One output frame: its number, and the source time that it shows. */
export interface OutputSlot {
  frame: number
  sourceSec: number
  /** How much source time one output frame covers here. */
  stepSec: number
  /** Where the footage around this moment ends: pictures that come after have been cut away or belong to the next piece. */
  pieceEndSec: number
}

/** Cuts lie on whole milliseconds. A frame that begins within the one before a cut is meant to be the first one behind it. */
const CUT_SLACK_SEC = 0.001

const firstFrameAt = (outputSec: number, fps: number) => Math.max(0, Math.ceil((outputSec - CUT_SLACK_SEC) * fps))

/** The recording without its trims. Nothing outside the recording survives, whatever the trims say. */
export function computeSegments(durationSec: number, trims: readonly TimeRange[] = []): KeptSpan[] {
  const kept: KeptSpan[] = []
  let cursor = 0
  for (const trim of [...trims].sort((a, b) => a.startMs - b.startMs)) {
    const start = Math.min(trim.startMs / 1000, durationSec)
    if (cursor < start) kept.push({ startSec: cursor, endSec: start })
    cursor = Math.max(cursor, trim.endMs / 1000)
  }
  if (cursor < durationSec) kept.push({ startSec: cursor, endSec: durationSec })
  return kept
}

/** Cuts kept spans where the speed changes. Where speed ranges overlap, the one that starts earlier wins. */
export function splitBySpeed(spans: readonly KeptSpan[], speeds: readonly SpeedRange[] = []): PacedSpan[] {
  const sorted = [...speeds].sort((a, b) => a.startMs - b.startMs)
  const paced: PacedSpan[] = []
  for (const span of spans) {
    let cursor = span.startSec
    for (const range of sorted) {
      const start = Math.max(range.startMs / 1000, cursor)
      const end = Math.min(range.endMs / 1000, span.endSec)
      if (end <= start) continue
      if (cursor < start) paced.push({ startSec: cursor, endSec: start, speed: 1 })
      paced.push({ startSec: start, endSec: end, speed: range.speed })
      cursor = end
    }
    if (cursor < span.endSec) paced.push({ startSec: cursor, endSec: span.endSec, speed: 1 })
  }
  return paced.filter((piece) => piece.endSec - piece.startSec > 0.0001)
}

/** What was only split plays on as one piece: its sound has no seam there. */
export function withoutSplits(pieces: readonly PacedSpan[]): PacedSpan[] {
  const joined: PacedSpan[] = []
  for (const piece of pieces) {
    const last = joined.at(-1)
    if (last && last.speed === piece.speed && Math.abs(piece.startSec - last.endSec) < 0.0001) joined[joined.length - 1] = { ...last, endSec: piece.endSec }
    else joined.push(piece)
  }
  return joined
}

export const outputDurationSec = (pieces: readonly PacedSpan[]) =>
  pieces.reduce((total, piece) => total + (piece.endSec - piece.startSec) / piece.speed, 0)

export const outputFrameCount = (pieces: readonly PacedSpan[], fps: number) => firstFrameAt(outputDurationSec(pieces), fps)

/**
 * All output frames in order. A piece from T1 to T2 of the output gets the frames whose times lie in it, so that many
 * cuts never add up to a picture that runs behind its sound.
 */
export function* outputSlots(pieces: readonly PacedSpan[], fps: number): Generator<OutputSlot> {
  let outputSec = 0
  for (const piece of pieces) {
    const endSec = outputSec + (piece.endSec - piece.startSec) / piece.speed
    for (let frame = firstFrameAt(outputSec, fps); frame < firstFrameAt(endSec, fps); frame += 1) {
      const sourceSec = piece.startSec + (frame / fps - outputSec) * piece.speed
      yield { frame, sourceSec: Math.max(piece.startSec, sourceSec), stepSec: piece.speed / fps, pieceEndSec: piece.endSec - CUT_SLACK_SEC * piece.speed }
    }
    outputSec = endSec
  }
}
