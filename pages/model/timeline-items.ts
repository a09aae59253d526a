import { pathBaseName } from './wording'
import type { AnnotationRegion } from './annotation'
import { setAnnotationSpan } from './annotation-edits'
import type { AudioRegion } from './audio'
import { setAudioSpan } from './audio-edits'
import { clipSpeed } from './clip'
import { retimeSpeedRegion } from './clip-edits'
import { isClipEffectActive } from './clip-look'
import { mapClipSegments } from './clip-map'
import { changeClipSpan } from './clip-span-edit'
import type { ClipTransitionKind } from './clip-transition'
import type { Edit, EditorDocument } from './editor-document'
import type { Span } from './region'
import { spansOverlap } from './region'
import { minItemDurationMs, resolveDropSpan, resolveResizeSpan, type RowSpan, type SpanRules } from './span-rules'
import type { SourceMs } from './time'
import {
  annotationRowId,
  annotationRowIndex,
  audioRowId,
  audioRowIndex,
  clipRowId,
  isAnnotationRowId,
  isAudioRowId,
  rowOfAnnotation,
  rowOfAudio,
  zoomRowId,
} from './timeline-rows'
import { setZoomSpan } from './zoom-edits'
import type { ZoomDepth } from './zoom'
import { zoomDepthScales } from './zoom'

interface TimelineBlock {
  readonly id: string
  readonly rowId: string
  readonly span: Span
}

export interface ZoomItem extends TimelineBlock {
  readonly variant: 'zoom'
  readonly zoomDepth: ZoomDepth
  readonly zoomMode: 'auto' | 'manual'
}

export interface ClipItem extends TimelineBlock {
  readonly variant: 'clip'
  /** Only where the clip is sped up or slowed down. */
  readonly speedValue?: number
  readonly retimeGroupId?: string
  readonly hasLook: boolean
  readonly transitionIn?: ClipTransitionKind
  readonly showSourceAudio: boolean
  readonly muted: boolean
  /** The part of the recording's sound that the clip plays. */
  readonly sourceSpan: Span<SourceMs>
}

export interface AnnotationItem extends TimelineBlock {
  readonly variant: 'annotation'
  readonly label: string
}

export interface AudioItem extends TimelineBlock {
  readonly variant: 'audio'
  readonly label: string
  readonly audioPath: string
  readonly audioGain: number
  readonly audioNormalize: boolean
  readonly isNarration: boolean
  readonly muted: boolean
}

export type TimelineItemData = ZoomItem | ClipItem | AnnotationItem | AudioItem

/** At a moved speed point a speed is a quotient with endless digits. */
export const speedText = (speed: number) => String(Number(speed.toFixed(2)))

/** The speed on a clip's block, nothing for plain speed. */
export const speedLabel = (speed: number) => (Number.isFinite(speed) && speed > 0 && speed !== 1 ? `${speedText(speed)}x` : undefined)

function annotationItemLabel({ type, content }: AnnotationRegion) {
  if (type === 'image') return 'Image'
  if (type !== 'text') return 'Annotation'
  // A block cuts what has no room; a letter, a syllable or a family of signs stays whole there.
  return content.trim() || 'Empty text'
}

/** What a block is, in words. */
export function itemName(item: TimelineItemData): string {
  switch (item.variant) {
    case 'clip':
      return ['Clip', item.speedValue !== undefined && speedLabel(item.speedValue), item.muted && 'muted'].filter(Boolean).join(', ')
    case 'zoom':
      return `Zoom ${zoomDepthScales[item.zoomDepth]}×, ${item.zoomMode}`
    case 'annotation':
      return `Note: ${item.label}`
    case 'audio':
      return `Sound: ${item.label}`
  }
}

function audioItemLabel({ isNarration, audioPath }: AudioRegion) {
  if (isNarration) return 'Narration'
  return pathBaseName(audioPath).replace(/\.[^.]+$/, '') || 'Audio'
}

/** The blocks of the timeline: zooms, clips, annotations, then sounds. */
export function timelineItems(document: EditorDocument, narrationSilenced: boolean): TimelineItemData[] {
  const place = ({ startMs, endMs }: Span): Span => ({ startMs, endMs })
  const segments = new Map(mapClipSegments(document.clipRegions).map((segment) => [segment.clip, segment]))
  return [
    ...document.zoomRegions.map((zoom): ZoomItem => ({
      id: zoom.id, rowId: zoomRowId, span: place(zoom), variant: 'zoom', zoomDepth: zoom.depth, zoomMode: zoom.mode ?? 'auto',
    })),
    ...document.clipRegions.map((clip): ClipItem => {
      const segment = segments.get(clip)
      const speed = clipSpeed(clip)
      return {
        id: clip.id,
        rowId: clipRowId,
        span: place(clip),
        variant: 'clip',
        speedValue: speed === 1 ? undefined : speed,
        retimeGroupId: clip.retimeGroupId,
        hasLook: isClipEffectActive(clip.effect),
        transitionIn: document.clipTransitions.find(({ atClipId }) => atClipId === clip.id)?.kind,
        showSourceAudio: clip.showSourceAudio,
        muted: clip.muted,
        sourceSpan: { startMs: segment?.sourceStartMs ?? (0 as SourceMs), endMs: segment?.sourceEndMs ?? (0 as SourceMs) },
      }
    }),
    ...document.annotationRegions.map((annotation): AnnotationItem => ({
      id: annotation.id, rowId: rowOfAnnotation(annotation), span: place(annotation), variant: 'annotation', label: annotationItemLabel(annotation),
    })),
    ...document.audioRegions.map((audio): AudioItem => ({
      id: audio.id,
      rowId: rowOfAudio(audio),
      span: place(audio),
      variant: 'audio',
      label: audioItemLabel(audio),
      audioPath: audio.audioPath,
      audioGain: audio.volume,
      audioNormalize: audio.normalize,
      isNarration: audio.isNarration === true,
      muted: audio.isNarration === true && narrationSilenced,
    })),
  ]
}

/** The blocks that the span rules keep apart. Annotations may lie over each other. */
const regionSpans = (items: readonly TimelineItemData[]): RowSpan[] =>
  items.filter(({ variant }) => variant !== 'annotation').map(({ id, rowId, span }) => ({ id, rowId, ...span }))

type Kind = 'zoom' | 'clip' | 'annotation' | 'speed' | 'audio'

function regionKindOf(document: EditorDocument, id: string): Kind | undefined {
  const lists = {
    zoom: document.zoomRegions,
    clip: document.clipRegions,
    annotation: document.annotationRegions,
    speed: document.speedRegions,
    audio: document.audioRegions,
  }
  return (Object.keys(lists) as Kind[]).find((kind) => lists[kind].some((region) => region.id === id))
}

/** The track that a changed region lies on: that of the row, when it is one of its kind, else its own. */
function resolveTrackIndex(document: EditorDocument, id: string, rowId: string | undefined) {
  const audio = document.audioRegions.find((region) => region.id === id)
  if (audio) return rowId !== undefined && isAudioRowId(rowId) ? audioRowIndex(rowId) : audio.trackIndex
  const own = document.annotationRegions.find((region) => region.id === id)?.trackIndex ?? 0
  return rowId !== undefined && isAnnotationRowId(rowId) ? annotationRowIndex(rowId) : own
}

/** Whether a block would lie on another of its kind. Clips are arranged by their own rules. */
export function hasOverlap(document: EditorDocument, span: Span, id: string, rowId?: string): boolean {
  const meets = (others: readonly (Span<number> & { readonly id: string })[]) =>
    others.some((other) => other.id !== id && spansOverlap(span, other))
  const kind = regionKindOf(document, id)
  if (kind === 'zoom') return meets(document.zoomRegions)
  if (kind === 'speed') return meets(document.speedRegions)
  if (kind !== 'audio') return false
  const track = resolveTrackIndex(document, id, rowId)
  return meets(document.audioRegions.filter(({ trackIndex }) => trackIndex === track))
}

/** The row on which a dragged block lands. Only annotations and sounds change rows, among those of their kind. */
function getResolvedDropRowId(items: readonly TimelineItemData[], id: string, overRowId: string): string {
  const item = items.find((candidate) => candidate.id === id)
  if (!item) return overRowId
  if (item.variant === 'annotation' && isAnnotationRowId(overRowId)) return annotationRowId(annotationRowIndex(overRowId))
  if (item.variant === 'audio' && isAudioRowId(overRowId)) return audioRowId(audioRowIndex(overRowId))
  return item.rowId
}

/** A sound that reaches behind the end, as after a change of speed, goes wherever its beginning is still on the timeline. */
function limitOf({ audioRegions }: EditorDocument, totalMs: number, id: string): number {
  const sound = audioRegions.find((audio) => audio.id === id)
  if (!sound || sound.endMs <= totalMs) return totalMs
  return Math.max(sound.endMs, totalMs - minItemDurationMs + sound.endMs - sound.startMs)
}

const rulesFor = (document: EditorDocument, items: readonly TimelineItemData[], totalMs: number, id: string): SpanRules => ({
  totalMs: limitOf(document, totalMs, id),
  minItemDurationMs,
  allRegionSpans: regionSpans(items),
  hasOverlap: (span, id, rowId) => hasOverlap(document, span, id, rowId),
})

/** The span that a block takes whose edge is dragged, or null when it stays as it was. */
export const resizeItem = (document: EditorDocument, totalMs: number, id: string, proposed: Span) =>
  resolveResizeSpan(id, proposed, rulesFor(document, timelineItems(document, false), totalMs, id))

/** Where a dragged block lands, or null when it goes back. */
export function dropItem(document: EditorDocument, totalMs: number, id: string, proposed: Span, overRowId: string) {
  const items = timelineItems(document, false)
  return resolveDropSpan(id, proposed, overRowId, rulesFor(document, items, totalMs, id), (dragged, over) => getResolvedDropRowId(items, dragged, over))
}

/** A block was moved or resized on the timeline. */
export function changeItemSpan(document: EditorDocument, id: string, span: Span, rowId?: string): Edit {
  switch (regionKindOf(document, id)) {
    case 'zoom':
      return setZoomSpan(document, id, span)
    case 'clip':
      return changeClipSpan(document, id, span)
    case 'speed':
      return retimeSpeedRegion(document, id, span)
    case 'annotation':
      return setAnnotationSpan(document, id, span, resolveTrackIndex(document, id, rowId))
    case 'audio':
      return setAudioSpan(document, id, span, resolveTrackIndex(document, id, rowId))
    default:
      return { document }
  }
}
