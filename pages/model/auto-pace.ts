import type { AnnotationRegion } from './annotation'
import type { AudioRegion } from './audio'
import type { ClipRegion, ClipSegment } from './clip'
import { autoPaceClipIdPrefix } from './clip'
import { nextClipNumber } from './clip-edits'
import { isUneditedClipList, layOutClips, remapRegions, trimmedTailMs } from './clip-list'
import { listClipBoundaries, mapClipSegments, regionsToTimeline, sourceToTimelineMs, standsForMs, timelineEndMs } from './clip-map'
import type { ClipTransition } from './clip-transition'
import { carryCutBlurs, hiddenFootage } from './cut-blurs'
import type { Edit, EditorDocument } from './editor-document'
import { edit } from './editor-document'
import { outwards, sortByStart } from './region'
import { carrySounds } from './sound-places'
import type { SourceMs, TimelineMs } from './time'

/** One stretch of a plan that makes the video follow the voice. */
export interface AutoPaceSegment {
  readonly startMs: TimelineMs
  readonly endMs: TimelineMs
  readonly speed: number
  readonly sourceStartMs: SourceMs
}

const wholeRecording = (id: string, durationMs: number): ClipRegion => ({
  id,
  startMs: 0 as TimelineMs,
  endMs: durationMs as TimelineMs,
  speed: 1,
  muted: false,
  showSourceAudio: false,
})

/** The clip that shows most of the footage. */
function ownerOf(footage: ClipSegment, owners: readonly ClipSegment[]): ClipRegion | undefined {
  const shared = (owner: ClipSegment) =>
    Math.min(owner.sourceEndMs, footage.sourceEndMs) - Math.max(owner.sourceStartMs, footage.sourceStartMs)
  const [most] = owners.filter((owner) => shared(owner) > 0).toSorted((a, b) => shared(b) - shared(a))
  return most?.clip
}

interface Replacement {
  readonly clips: readonly ClipRegion[]
  readonly oldClips: readonly ClipRegion[]
  /** It doesn't go with the footage, which may be made to follow it. */
  readonly narrationStartMs?: TimelineMs
}

/** However short it has become, a blurred box goes on hiding its footage, also what had been trimmed off under it. */
function hideAgain(box: AnnotationRegion, oldClips: readonly ClipRegion[], clips: readonly ClipRegion[]): AnnotationRegion[] {
  const [{ startMs, endMs }] = regionsToTimeline([{ id: box.id, ...hiddenFootage(box, oldClips) }], clips, outwards)
  return endMs > startMs ? [{ ...box, startMs, endMs }] : []
}

/** Replaces the clips, taking along what lies on their footage. */
function replaceClips(document: EditorDocument, { clips, oldClips, narrationStartMs }: Replacement): Partial<EditorDocument> {
  const oldEndMs = timelineEndMs(oldClips, 0)
  const startOf = ({ startMs, isNarration }: AudioRegion) => {
    if (isNarration) return narrationStartMs ?? startMs
    // Earlier versions have left sounds behind the end of a video that was made faster: their pictures may be back there.
    return startMs < oldEndMs ? sourceToTimelineMs(standsForMs(startMs, oldClips), clips) : startMs
  }
  return carryCutBlurs(document, {
    clipRegions: clips,
    zoomRegions: remapRegions(document.zoomRegions, oldClips, clips),
    avatarRegions: remapRegions(document.avatarRegions, oldClips, clips),
    annotationRegions: document.annotationRegions.flatMap((annotation) =>
      annotation.type === 'blur' ? hideAgain(annotation, oldClips, clips) : remapRegions([annotation], oldClips, clips),
    ),
    audioRegions: carrySounds(document.audioRegions, oldClips, clips, startOf),
  })
}

/** Rounding moves the places where clips meet by less than this. */
const roundingMs = 5

/** Transitions go to the new clips that begin with the same footage. */
const carryTransitions = (transitions: readonly ClipTransition[], oldClips: readonly ClipSegment[], clips: readonly ClipSegment[]) =>
  transitions.flatMap((transition) => {
    const old = oldClips.find(({ clip }) => clip.id === transition.atClipId)
    const same = clips.find(({ sourceStartMs }) => old && Math.abs(sourceStartMs - old.sourceStartMs) <= roundingMs)
    return same ? { ...transition, atClipId: same.clip.id } : []
  })

export type AutoPaceResult = (Edit & { readonly ok: true }) | { readonly ok: false; readonly reason: 'clips-edited' | 'empty-plan' }

export const isAutoPaced = (clips: readonly ClipRegion[]) => clips.length > 0 && clips.every(({ id }) => id.startsWith(autoPaceClipIdPrefix))

/** The end that a plan may miss. */
const missedTailMs = 250

/**
 * Whether the clips still show what a plan has laid out. It numbers them one after the other, and leaves nothing out but
 * idle time in the middle of a stretch, which has one speed.
 */
function isWholePlan(clips: readonly ClipRegion[], durationMs: number): boolean {
  const segments = mapClipSegments(clips)
  const numbers = segments.map(({ clip }) => Number(clip.id.slice(autoPaceClipIdPrefix.length)))
  return isAutoPaced(clips) && segments[0].sourceStartMs === 0 && trimmedTailMs(clips, durationMs) <= missedTailMs &&
    listClipBoundaries(clips).every(({ index, isCut }) =>
      numbers[index] === numbers[index - 1] + 1 && (!isCut || segments[index].clip.speed === segments[index - 1].clip.speed))
}

/** Whether a plan may take the place of these clips: what the user has cut out must not come back with the next voice. */
export const canBePaced = (clips: readonly ClipRegion[], durationMs: number) => isWholePlan(clips, durationMs) || isUneditedClipList(clips, durationMs)

/** Replaces the clips by a plan, unless the user has cut them by hand. */
export function applyAutoPacePlan(document: EditorDocument, plan: readonly AutoPaceSegment[], durationMs: number): AutoPaceResult {
  const old = document.clipRegions
  if (!canBePaced(old, durationMs)) return { ok: false, reason: 'clips-edited' }
  const usable = sortByStart(plan.filter(({ startMs, endMs }) => Math.round(endMs) > Math.round(startMs)))
  if (usable.length === 0) return { ok: false, reason: 'empty-plan' }

  const oldClips = old.length > 0 ? old : [wholeRecording('auto', Math.round(durationMs))]
  const owners = mapClipSegments(oldClips)
  const firstNumber = nextClipNumber(document)
  const settings = { ...document.sourceAudioTrackSettingsByClip }
  const planned = usable.map((segment, index): ClipRegion => ({
    id: `${autoPaceClipIdPrefix}${firstNumber + index}`,
    startMs: Math.round(segment.startMs) as TimelineMs,
    endMs: Math.round(segment.endMs) as TimelineMs,
    sourceStartMs: Math.round(segment.sourceStartMs) as SourceMs,
    speed: segment.speed,
    muted: false,
    showSourceAudio: false,
  }))
  const clips = mapClipSegments(layOutClips(planned)).map((segment): ClipRegion => {
    const owner = ownerOf(segment, owners)
    if (owner && settings[owner.id]) settings[segment.clip.id] = settings[owner.id]
    return { ...segment.clip, muted: owner?.muted ?? false, ...(owner?.effect && { effect: owner.effect }) }
  })

  return {
    ok: true,
    document: edit(document, {
      ...replaceClips(document, { clips, oldClips }),
      clipTransitions: carryTransitions(document.clipTransitions, owners, mapClipSegments(clips)),
      sourceAudioTrackSettingsByClip: settings,
    }),
    logged: {
      action: 'auto-pace-applied',
      details: { clips: clips.length, durationMs: clips.at(-1)?.endMs ?? 0, sourceMs: Math.round(durationMs) },
    },
  }
}

/** One clip over the whole recording again, with everything back over the footage it belongs to. */
export function resetClipsToOriginal(document: EditorDocument, durationMs: number): Edit {
  const old = document.clipRegions
  const duration = Math.round(durationMs)
  if (duration <= 0 || isUneditedClipList(old, duration)) return { document }
  const clips = [wholeRecording(`clip-${nextClipNumber(document)}`, duration)]
  const narration = document.audioRegions.find(({ isNarration }) => isNarration)
  return {
    document: edit(document, replaceClips(document, { clips, oldClips: old, narrationStartMs: 0 as TimelineMs })),
    logged: {
      action: 'reset-to-original',
      details: { clips: old.length, durationMs: duration, narrationFromMs: narration?.startMs ?? null },
    },
  }
}
