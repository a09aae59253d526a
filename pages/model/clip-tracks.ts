// Holds clips, trims and the regions on the timeline to the recording's length.
import type { ClipRegion } from './clip'
import { nextClipNumber } from './clip-edits'
import { timelineEndMs } from './clip-map'
import { isClipEffectActive } from './clip-look'
import type { ClipTransition } from './clip-transition'
import { deepEqual } from './deep-equal'
import type { EditorDocument } from './editor-document'
import { edit } from './editor-document'
import { playedTimeline } from './played-timeline'
import type { Span, TrimRegion } from './region'
import { sortByStart, spansOverlap } from './region'
import { clampRegionSpan, minItemDurationMs } from './span-rules'
import type { SourceMs, TimelineMs } from './time'
import { patched } from './values'
import type { ZoomRegion } from './zoom'

/** The stretches from 0 to the duration that no span covers. A span too short for a millisecond covers nothing. */
function uncovered(spans: readonly Span<SourceMs>[], durationMs: number): Span<SourceMs>[] {
  const free: Span<SourceMs>[] = []
  let covered = 0
  for (const { startMs, endMs } of [...sortByStart(spans.filter((span) => span.endMs > span.startMs)), { startMs: durationMs, endMs: durationMs }]) {
    const end = Math.min(startMs, durationMs)
    if (end > covered) free.push({ startMs: covered as SourceMs, endMs: end as SourceMs })
    covered = Math.max(covered, endMs)
  }
  return free
}

/** One clip for each stretch that the trims of an older project keep. */
export const clipsFromTrims = (trims: readonly TrimRegion[], durationMs: number): ClipRegion[] =>
  uncovered(trims, Math.round(durationMs)).map(({ startMs, endMs }, index) => ({
    id: `clip-${index + 1}`,
    startMs: startMs as number as TimelineMs,
    endMs: endMs as number as TimelineMs,
    speed: 1,
    muted: false,
    showSourceAudio: false,
  }))

/** Whether any clip has a look of its own or a transition into it. */
export const hasClipLooks = (clips: readonly ClipRegion[], transitions: readonly ClipTransition[]) =>
  clips.some(({ id, effect }) => isClipEffectActive(effect) || transitions.some(({ atClipId }) => atClipId === id))

/** How far the clips of an opened document have been worked out. */
export interface ClipTracking {
  readonly initialised: boolean
  /** The one clip that was made to cover a new recording, and grows with it until it is edited. */
  readonly fullTrackClip: { readonly id: string; readonly endMs: number } | null
}

export const trackingOf = (clips: readonly ClipRegion[]): ClipTracking => ({ initialised: clips.length > 0, fullTrackClip: null })

/**
 * Holds zooms inside a timeline that has become shorter. Those inside stay as they are, however short: made longer, they
 * would run into their neighbours. One from behind the end goes when its place there is taken.
 */
function keepInsideTimeline(zooms: readonly ZoomRegion[], totalMs: number): readonly ZoomRegion[] {
  if (!zooms.some(({ endMs }) => endMs > totalMs)) return zooms
  return sortByStart(zooms).reduce<ZoomRegion[]>((held, zoom) => {
    if (zoom.endMs <= totalMs) return [...held, zoom]
    const inside = patched<Span<number>>(zoom, clampRegionSpan(zoom.startMs, zoom.endMs, totalMs, minItemDurationMs)) as ZoomRegion
    return held.some((other) => spansOverlap(other, inside)) ? held : [...held, inside]
  }, [])
}

/**
 * Fits the document to the recording's length, which the preview reports once or several times: makes the first clips,
 * lets the untouched one grow, keeps the trims equal to the gaps and every zoom on the timeline, which is longer than its
 * clips by the outro, `tailMs`. Sounds stay where they were put. To be run after every change of clips or length.
 */
export function fitToRecording(
  document: EditorDocument,
  tracking: ClipTracking,
  durationMs: number,
  tailMs = 0,
): { readonly document: EditorDocument; readonly tracking: ClipTracking } {
  const duration = Math.round(durationMs)
  if (!(duration > 0 && duration < Infinity)) return { document, tracking }
  const { clips, fullTrackClip } = clipsFor(document, tracking, duration)
  const trimRegions = clips.length > 0
    ? playedTimeline(clips, duration).trimRegions.map((trim) => ({ ...trim, endMs: Math.min(trim.endMs, duration) as SourceMs }))
    : document.trimRegions
  const isNew = !tracking.initialised && document.clipRegions.length === 0
  return {
    document: edit(document, {
      zoomRegions: keepInsideTimeline(document.zoomRegions, timelineEndMs(clips, duration) + tailMs),
      clipRegions: clips,
      trimRegions: deepEqual(trimRegions, document.trimRegions) ? document.trimRegions : trimRegions,
      // The first clips take over neither old speeds nor what earlier clips left behind under their ids.
      ...(isNew && { speedRegions: [], sourceAudioTrackSettingsByClip: {} }),
    }),
    tracking: tracking.initialised && fullTrackClip === tracking.fullTrackClip ? tracking : { initialised: true, fullTrackClip },
  }
}

function clipsFor(document: EditorDocument, { initialised, fullTrackClip }: ClipTracking, duration: number) {
  const clips = document.clipRegions
  if (initialised || clips.length > 0) {
    const [only] = clips
    const isUntouched =
      clips.length === 1 && only.id === fullTrackClip?.id && only.startMs === 0 && only.speed === 1 && only.endMs === fullTrackClip.endMs
    if (!isUntouched || duration <= only.endMs) return { clips, fullTrackClip }
    return { clips: [{ ...only, endMs: duration as TimelineMs }], fullTrackClip: { id: only.id, endMs: duration } }
  }
  if (document.trimRegions.length > 0) return { clips: clipsFromTrims(document.trimRegions, duration), fullTrackClip: null }
  const id = `clip-${nextClipNumber(document)}`
  return { clips: clipsFromTrims([], duration).map((clip) => ({ ...clip, id })), fullTrackClip: { id, endMs: duration } }
}
