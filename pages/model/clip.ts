import type { ClipEffect } from './clip-look'
import { normalizeClipEffect } from './clip-look'
import type { Region } from './region'
import { normalizeRegions } from './region'
import type { SourceMs, TimelineMs } from './time'
import { booleanOr, finiteOr, roundedOr, textOr } from './values'

/** One piece of the recording placed on the timeline. No clips at all means the whole recording at speed 1. */
export interface ClipRegion extends Region {
  /** Recording time played per timeline time. Read it with `clipSpeed`: a stored one may be unusable. */
  readonly speed: number
  /** Recording time shown at the clip's start. Without one it follows from the clips before (`mapClipSegments`). */
  readonly sourceStartMs?: SourceMs
  readonly muted: boolean
  /** The clip's own sound has rows of its own on the timeline. */
  readonly showSourceAudio: boolean
  /** Shared by the two adjoining clips of a speed point, whose common boundary can be moved. */
  readonly retimeGroupId?: string
  /** The clip's look. A neutral one is not stored. */
  readonly effect?: ClipEffect
}

/** A clip with its place on both clocks worked out. */
export interface ClipSegment {
  readonly clip: ClipRegion
  readonly timelineStartMs: TimelineMs
  readonly timelineEndMs: TimelineMs
  readonly sourceStartMs: SourceMs
  readonly sourceEndMs: SourceMs
}

/** Clips placed by auto-pace take this prefix and a number. */
export const autoPaceClipIdPrefix = 'clip-autopace-'

/** The clip's speed; one that is not above 0 reads as 1. */
export const clipSpeed = ({ speed }: Pick<ClipRegion, 'speed'>) => (Number.isFinite(speed) && speed > 0 ? speed : 1)

/**
 * How much of the recording rounding may leave over between a clip and the one that goes on from it: a clip lasts whole
 * milliseconds of the timeline, and each of them shows `speed` of the recording.
 */
export const roundingRestMs = (clip: Pick<ClipRegion, 'speed'>) => Math.max(1, clipSpeed(clip))

export const normalizeClipRegions = (stored: unknown) =>
  normalizeRegions<ClipRegion>(stored, (clip) =>
    // A clip as long as a video whose length was not known; nothing tells what it showed.
    clip.endMs === null ? null : ({
      speed: finiteOr(clip.speed, 1),
      muted: booleanOr(clip.muted, false),
      showSourceAudio: booleanOr(clip.showSourceAudio, false),
      sourceStartMs: roundedOr(clip.sourceStartMs, undefined) as SourceMs | undefined,
      retimeGroupId: textOr(clip.retimeGroupId, undefined),
      effect: normalizeClipEffect(clip.effect),
    }),
  )
