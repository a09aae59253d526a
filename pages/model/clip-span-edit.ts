import type { AnnotationRegion } from './annotation'
import type { AudioRegion } from './audio'
import type { ClipRegion, ClipSegment } from './clip'
import { clipSpeed } from './clip'
import type { FootageLists } from './clip-list'
import { changeClipSpeed, findRetimePair, followFootage, moveEdges, moveRetimeBoundary, pinSourceStarts, speedForSpanLengths } from './clip-list'
import { listClipBoundaries, mapClipSegments } from './clip-map'
import { carryCutBlurs } from './cut-blurs'
import type { Edit, EditorDocument } from './editor-document'
import { edit } from './editor-document'
import type { Span } from './region'
import { moveRegion, spansOverlap } from './region'
import { selectedId } from './selection'
import { carrySounds, heardFromMs } from './sound-places'
import type { SourceMs, TimelineMs } from './time'
import { clampRange } from './values'

/** The clip with those beside it. */
interface Place {
  readonly before?: ClipSegment
  readonly segment: ClipSegment
  readonly after?: ClipSegment
  /** Up to here the recording in front of the clip's footage is shown by other clips. */
  readonly sourceFreeFromMs: number
}

function placeOf(clips: readonly ClipRegion[], clipId: string): Place | null {
  const segments = mapClipSegments(clips)
  const index = segments.findIndex(({ clip }) => clip.id === clipId)
  if (index < 0) return null
  const segment = segments[index]
  // A clip too short to show anything starts where the next one does.
  const isInFront = (other: ClipSegment, place: number) => other.sourceStartMs < segment.sourceStartMs || (other.sourceStartMs === segment.sourceStartMs && place < index)
  const shownInFront = segments.filter(isInFront)
  const sourceFreeFromMs = shownInFront.reduce((latest, { sourceEndMs }) => Math.max(latest, Math.min(sourceEndMs, segment.sourceStartMs)), 0)
  return { before: segments[index - 1], segment, after: segments[index + 1], sourceFreeFromMs }
}

/** Source times are whole, so that neighbours may share a millisecond at a cut. */
const roundingMs = 1

/** Dragging the start of the clip behind the selected one sets the selected one's speed. */
function retimeClipBefore(document: EditorDocument, dragged: ClipRegion, startMs: number): FootageLists | null {
  const selected = document.clipRegions.find(({ id }) => id === selectedId(document, 'clip'))
  if (!selected || selected.id === dragged.id || selected.retimeGroupId || dragged.retimeGroupId) return null
  if (Math.abs(selected.endMs - dragged.startMs) > 1) return null
  const length = startMs - selected.startMs
  return length < 50 ? null : retimeToLength(document, selected, length)
}

function retimeToLength(document: EditorDocument, clip: ClipRegion, lengthMs: number) {
  const footageMs = (clip.endMs - clip.startMs) * clipSpeed(clip)
  return changeClipSpeed({ ...document, selectedClipId: clip.id, speed: speedForSpanLengths(footageMs, lengthMs) })
}

/** Moves the boundary of a speed point, when that is the edge that was dragged. */
function dragSpeedPoint(document: EditorDocument, dragged: ClipRegion, { startMs, endMs }: Span): FootageLists | null {
  const pair = dragged.retimeGroupId === undefined ? null : findRetimePair(document.clipRegions, dragged.retimeGroupId)
  const isLeftEnd = pair?.left.id === dragged.id && startMs === dragged.startMs
  const isRightStart = pair?.right.id === dragged.id && endMs === dragged.endMs
  if (!pair || !(isLeftEnd || isRightStart)) return null

  const clipRegions = moveRetimeBoundary({ clips: document.clipRegions, groupId: pair.groupId, newBoundaryMs: isLeftEnd ? endMs : startMs })
  if (!clipRegions) return document
  const start = pair.left.startMs
  const end = pair.right.endMs
  const oldBoundary = pair.left.endMs
  const boundary = clipRegions.find(({ id }) => id === pair.left.id)?.endMs ?? oldBoundary
  return followFootage(document, clipRegions, (timeMs) => {
    if (timeMs <= start || timeMs >= end) return timeMs
    return timeMs <= oldBoundary
      ? start + ((timeMs - start) * (boundary - start)) / (oldBoundary - start)
      : end - ((end - timeMs) * (end - boundary)) / (end - oldBoundary)
  })
}

/**
 * Drags the start of a clip, which uncovers or cuts off footage at its front. It never reaches into the footage of the
 * clip before. Where that one simply goes on, it takes over the footage that is given up.
 */
function resizeStart(document: EditorDocument, { before, segment, after, sourceFreeFromMs }: Place, startMs: number): FootageLists | null {
  const { clip, timelineStartMs: oldStart, timelineEndMs: end, sourceStartMs: oldSource, sourceEndMs } = segment
  const speed = clipSpeed(clip)
  const earliest = Math.max(before?.timelineEndMs ?? 0, Math.ceil(oldStart - (oldSource - sourceFreeFromMs) / speed))
  const start = clampRange(startMs, Math.min(earliest, oldStart), end - 1) as TimelineMs
  if (start === oldStart) return null

  const source = Math.round(oldSource + (start - oldStart) * speed)
  const overrun = Math.round(source + (end - start) * speed) > sourceEndMs ? 1 : 0
  // Shortened to less than a millisecond of the recording, it must not begin behind the next one.
  const latestSource = Math.max(oldSource, after?.sourceStartMs ?? Infinity)
  const newSource = clampRange(source - overrun, sourceFreeFromMs, latestSource) as SourceMs
  const clipRegions = pinSourceStarts(document.clipRegions).map((other) =>
    other.id === clip.id ? { ...other, startMs: start, endMs: end, sourceStartMs: newSource } : other,
  )
  if (start < oldStart) return { ...document, clipRegions }

  const boundary = listClipBoundaries(document.clipRegions).find(({ clipId }) => clipId === clip.id)
  if (!before || boundary?.isCut || before.timelineEndMs !== oldStart) {
    const givenUp = { startMs: oldStart, endMs: start }
    // At the film's beginning, as at its end, what reaches out of the piece stays.
    const withoutGivenUp = <R extends Span>(region: R): R[] => {
      if (!spansOverlap(region, givenUp)) return [region]
      return !before && region.endMs > start ? [{ ...region, startMs: start }] : []
    }
    return {
      clipRegions,
      zoomRegions: document.zoomRegions.flatMap(withoutGivenUp),
      avatarRegions: document.avatarRegions.flatMap(withoutGivenUp),
      // These wait in the room that is left, until their footage is back: nothing that was hidden may come back open.
      annotationRegions: document.annotationRegions.flatMap((annotation) => (annotation.type === 'blur' ? [annotation] : withoutGivenUp(annotation))),
      audioRegions: document.audioRegions,
    }
  }

  const speedBefore = clipSpeed(before.clip)
  const takenOver = Math.floor((newSource - before.sourceEndMs + roundingMs) / speedBefore)
  const endBefore = clampRange(oldStart + takenOver, oldStart, start) as TimelineMs
  const takenOverBy = clipRegions.map((other) => (other.id === before.clip.id ? { ...other, endMs: endBefore } : other))
  return followFootage(document, takenOverBy, (timeMs) =>
    timeMs <= oldStart || timeMs >= start ? timeMs : Math.min(endBefore, oldStart + ((timeMs - oldStart) * speed) / speedBefore))
}

/** Moves a clip with what lies on it, within the free room between its neighbours. */
function moveClip(document: EditorDocument, { before, segment, after }: Place, byMs: number): FootageLists | null {
  const old = { startMs: segment.timelineStartMs, endMs: segment.timelineEndMs }
  const moved = moveRegion(old, byMs)
  if (moved.startMs < (before?.timelineEndMs ?? 0) || moved.endMs > (after?.timelineStartMs ?? Infinity)) return null

  const followClip = <R extends Span>(region: R): R => {
    if (spansOverlap(region, old)) {
      return {
        ...region,
        startMs: region.startMs < old.startMs ? Math.min(region.startMs, moved.startMs) : region.startMs + byMs,
        endMs: region.endMs > old.endMs ? Math.max(region.endMs, moved.endMs) : region.endMs + byMs,
      }
    }
    // What lay in the empty room beside the clip must not end up on its footage.
    if (!spansOverlap(region, moved)) return region
    return region.endMs <= old.startMs
      ? { ...region, endMs: Math.max(region.startMs, moved.startMs) }
      : { ...region, startMs: Math.min(region.endMs, moved.endMs) }
  }
  const follow = <R extends Span>(regions: readonly R[]) => regions.map(followClip).filter(({ startMs, endMs }) => endMs > startMs)
  const clipRegions = pinSourceStarts(document.clipRegions).map((clip) => (clip.id === segment.clip.id ? { ...clip, ...moved } : clip))

  const roomFrom = before?.timelineEndMs ?? 0
  const roomTo = after?.timelineStartMs ?? Infinity
  // Room in front of the clip goes along with what waits there for its picture, as far as there is any.
  const startOf = ({ startMs }: Span) => {
    if (startMs < roomFrom || startMs >= roomTo) return startMs
    return startMs < old.endMs ? Math.max(roomFrom, startMs + byMs) : Math.max(startMs, moved.endMs)
  }
  const followWaiting = (timeMs: number) => (timeMs <= old.endMs ? Math.max(roomFrom, timeMs + byMs) : Math.max(timeMs, moved.endMs))
  const isWaiting = ({ type, startMs }: AnnotationRegion) => type === 'blur' && startMs >= roomFrom && startMs < old.startMs
  const isStillSilent = (sound: AudioRegion) => heardFromMs(moveRegion(sound, startOf(sound) - sound.startMs), clipRegions) === null
  const sounds = document.audioRegions.filter((sound) => heardFromMs(sound, document.clipRegions) !== null || isStillSilent(sound))
  return {
    clipRegions,
    zoomRegions: follow(document.zoomRegions),
    avatarRegions: follow(document.avatarRegions),
    annotationRegions: document.annotationRegions.flatMap((annotation) => (isWaiting(annotation) ? moveEdges([annotation], followWaiting) : follow([annotation]))),
    audioRegions: carrySounds(sounds, document.clipRegions, clipRegions, startOf),
  }
}

/**
 * A clip's block was dragged to another span. Its end sets the speed; its start, the boundary of a speed point and the
 * whole block do what their own functions say. What none of them allows leaves the block where it was.
 */
export function changeClipSpan(document: EditorDocument, clipId: string, span: Span): Edit {
  const place = placeOf(document.clipRegions, clipId)
  if (!place) return { document }
  const { clip } = place.segment
  const startMs = Math.round(span.startMs) as TimelineMs
  const endMs = Math.round(span.endMs) as TimelineMs
  const startBy = startMs - clip.startMs
  const endBy = endMs - clip.endMs
  if (endMs <= startMs || (startBy === 0 && endBy === 0)) return { document }

  const change = (): FootageLists | null => {
    const speedPoint = dragSpeedPoint(document, clip, { startMs, endMs })
    if (speedPoint) return speedPoint
    if (startBy === 0) return retimeToLength(document, clip, endMs - startMs)
    if (endBy === 0) {
      const resized = retimeClipBefore(document, clip, startMs) ?? resizeStart(document, place, startMs)
      return resized && carryCutBlurs(document, resized)
    }
    return startBy === endBy ? moveClip(document, place, startBy) : null
  }
  const lists = change()
  if (!lists) return { document }
  return {
    document: edit(document, lists),
    logged: {
      action: 'clip-span-change',
      details: { id: clipId, oldStartMs: clip.startMs, oldEndMs: clip.endMs, newStartMs: startMs, newEndMs: endMs },
    },
  }
}
