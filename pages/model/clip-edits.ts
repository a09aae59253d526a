import type { ClipRegion, ClipSegment } from './clip'
import { clipSpeed } from './clip'
import { changeClipSpeed, deleteClipsRipple, findRetimePair, pinSourceStarts, roundClipSpeed, trimmedTailMs } from './clip-list'
import { mapClipSegments } from './clip-map'
import { carryCutBlurs } from './cut-blurs'
import type { Edit, EditorDocument } from './editor-document'
import { edit } from './editor-document'
import type { Span } from './region'
import { nextRegionIdNumber } from './region'
import { selectionOf } from './selection'
import type { SourceMs, TimelineMs } from './time'
import { patched } from './values'

/** A number that no clip or retime group has, nor anything that a deleted clip has left behind. */
export function nextClipNumber({ clipRegions, clipTransitions, sourceAudioTrackSettingsByClip }: EditorDocument) {
  const used = [
    ...clipRegions.flatMap(({ id, retimeGroupId = '' }) => [id, retimeGroupId]),
    ...clipTransitions.map(({ atClipId }) => atClipId),
    ...Object.keys(sourceAudioTrackSettingsByClip),
  ]
  return Math.max(...['clip', 'clip-autopace', 'retime'].map((kind) => nextRegionIdNumber(kind, used)))
}

const segmentAt = (clips: readonly ClipRegion[], timeMs: number) =>
  mapClipSegments(clips).find(({ timelineStartMs, timelineEndMs }) => timelineStartMs < timeMs && timeMs < timelineEndMs)

/** The recording time at a moment within a clip. */
const clipSourceTimeAt = ({ clip, sourceStartMs, timelineStartMs }: ClipSegment, timeMs: number) =>
  Math.round(sourceStartMs + (timeMs - timelineStartMs) * clipSpeed(clip)) as SourceMs

/**
 * Cuts a clip in two. The left piece stays the clip it was; the right one is a copy with an id of its own. Both keep the
 * clip's footage to the millisecond, so the right piece gives way where rounding would carry its end into the next clip.
 */
function cutInTwo(segment: ClipSegment, atMs: TimelineMs, rightId: string): [left: ClipRegion, right: ClipRegion] {
  const { clip, timelineStartMs, timelineEndMs, sourceStartMs, sourceEndMs } = segment
  const { retimeGroupId: _, ...alone } = clip
  const cut = clipSourceTimeAt(segment, atMs)
  const end = Math.round(cut + (timelineEndMs - atMs) * clipSpeed(clip))
  return [
    { ...alone, startMs: timelineStartMs, endMs: atMs, sourceStartMs },
    { ...alone, id: rightId, startMs: atMs, endMs: timelineEndMs, sourceStartMs: (end > sourceEndMs ? cut - 1 : cut) as SourceMs },
  ]
}

/** The track volumes of all clips, with those of one clip for a new one too. */
const withSoundOf = ({ sourceAudioTrackSettingsByClip: settings }: EditorDocument, clipId: string, newId: string) =>
  settings[clipId] ? { ...settings, [newId]: settings[clipId] } : settings

/** Cuts the clip under a time, and gives the right piece the left one's sound settings. Null where there is none to cut. */
function cutAt(document: EditorDocument, timeMs: number): { document: EditorDocument; left: ClipRegion; right: ClipRegion } | null {
  const atMs = Math.round(timeMs) as TimelineMs
  const segment = segmentAt(document.clipRegions, atMs)
  // In a slow clip some milliseconds of the timeline show less than one of the recording: no piece may be left with nothing.
  const isCuttable = segment && segment.sourceStartMs < clipSourceTimeAt(segment, atMs) && clipSourceTimeAt(segment, atMs) < segment.sourceEndMs
  if (!isCuttable) return null
  const [left, right] = cutInTwo(segment, atMs, `clip-${nextClipNumber(document)}`)
  return {
    document: {
      ...document,
      clipRegions: pinSourceStarts(document.clipRegions, left.id).flatMap((clip) => (clip.id === left.id ? [left, right] : clip)),
      sourceAudioTrackSettingsByClip: withSoundOf(document, left.id, right.id),
    },
    left,
    right,
  }
}

const setClip = (clips: readonly ClipRegion[], id: string, change: Partial<ClipRegion>) =>
  clips.map((clip) => (clip.id === id ? patched(clip, change) : clip))

export function splitClip(document: EditorDocument, timeMs: TimelineMs): Edit {
  const pieces = cutAt(document, timeMs)
  if (!pieces) return { document }
  const { left, right } = pieces
  const clipRegions = setClip(setClip(pieces.document.clipRegions, left.id, { showSourceAudio: false }), right.id, { showSourceAudio: false })
  return {
    document: edit(pieces.document, { clipRegions }),
    logged: { action: 'clip-split', details: { splitMs: left.endMs, leftId: left.id, rightId: right.id } },
  }
}

const shortestCarveMs = 100

/** Makes a span a piece of its own by splitting at both its ends, and selects it. */
export function carveClips(document: EditorDocument, { startMs, endMs }: Span): Edit {
  const start = Math.round(Math.min(startMs, endMs))
  const end = Math.round(Math.max(startMs, endMs))
  if (end - start < shortestCarveMs) return { document }
  const atStart = cutAt(document, start)?.document ?? document
  const carved = cutAt(atStart, end)?.document ?? atStart
  const first = mapClipSegments(carved.clipRegions).find(({ timelineStartMs, timelineEndMs }) => timelineStartMs >= start && timelineEndMs <= end)
  if (!first) return { document }
  const { id } = first.clip
  const isWhole = document.clipRegions.some((clip) => clip.id === id && clip.startMs === first.clip.startMs && clip.endMs === first.clip.endMs)
  return {
    document: edit(carved, {
      clipRegions: isWhole ? carved.clipRegions : setClip(carved.clipRegions, id, { showSourceAudio: false }),
      selection: selectionOf('clip', id),
    }),
    logged: { action: 'clip-carve', details: { carvedId: id, startMs: start, endMs: end } },
  }
}

/** Splits a clip so that the boundary between the pieces can be moved, which changes the speed of both. */
export function addSpeedPoint(document: EditorDocument, timeMs: TimelineMs): Edit {
  if (segmentAt(document.clipRegions, Math.round(timeMs))?.clip.retimeGroupId) return { document }
  const pieces = cutAt(document, timeMs)
  if (!pieces) return { document }
  const groupId = `retime-${nextClipNumber(pieces.document)}`
  const grouped = [pieces.left.id, pieces.right.id].reduce(
    (clips, id) => setClip(clips, id, { retimeGroupId: groupId }),
    pieces.document.clipRegions,
  )
  return {
    document: edit(pieces.document, { clipRegions: grouped }),
    logged: { action: 'clip-add-speed-point', details: { markerMs: timeMs, groupId } },
  }
}

const cutRegionsAt = <R extends Span<number>>(regions: readonly R[], endMs: number): R[] =>
  regions.filter(({ startMs }) => startMs < endMs).map((region) => (region.endMs > endMs ? { ...region, endMs } : region))

/** A document without clips plays the whole recording, cut parts included. So the last footage cannot be removed. */
const wouldBringAllBack = (clips: readonly ClipRegion[], left: readonly ClipRegion[]) => clips.length > 0 && left.length === 0

/** Removes everything behind a time. */
export function trimToEnd(document: EditorDocument, timeMs: TimelineMs): Edit {
  const endMs = Math.round(timeMs)
  const clipRegions = cutRegionsAt(document.clipRegions, endMs)
  if (endMs <= 0 || wouldBringAllBack(document.clipRegions, clipRegions)) return { document }
  return {
    document: edit(document, carryCutBlurs(document, {
      clipRegions,
      zoomRegions: cutRegionsAt(document.zoomRegions, endMs),
      avatarRegions: cutRegionsAt(document.avatarRegions, endMs),
      annotationRegions: cutRegionsAt(document.annotationRegions, endMs),
      audioRegions: cutRegionsAt(document.audioRegions, endMs),
      speedRegions: cutRegionsAt(document.speedRegions, endMs),
    })),
  }
}

/** Brings back what had been cut off at the end, as a new clip that looks and sounds like the last one. */
export function restoreTrimmedTail(document: EditorDocument, durationMs: number): Edit {
  const lengthMs = trimmedTailMs(document.clipRegions, durationMs)
  const last = mapClipSegments(document.clipRegions).at(-1)
  if (lengthMs < 1 || !last) return { document }
  const { retimeGroupId: _, ...alone } = last.clip
  const restored: ClipRegion = {
    ...alone,
    id: `clip-${nextClipNumber(document)}`,
    startMs: last.timelineEndMs,
    endMs: (last.timelineEndMs + lengthMs) as TimelineMs,
    sourceStartMs: last.sourceEndMs,
    speed: 1,
    showSourceAudio: false,
  }
  return {
    document: edit(document, carryCutBlurs(document, {
      clipRegions: [...document.clipRegions, restored],
      // What a blurred box hid where the footage was cut off may go on behind that: earlier versions didn't keep how far.
      annotationRegions: document.annotationRegions.map((annotation) =>
        annotation.type === 'blur' && annotation.endMs === restored.startMs ? { ...annotation, endMs: restored.endMs } : annotation,
      ),
      sourceAudioTrackSettingsByClip: withSoundOf(document, last.clip.id, restored.id),
    })),
  }
}

export function setClipSpeed(document: EditorDocument, clipId: string | null, speed: number): Edit {
  const lists = changeClipSpeed({ ...document, selectedClipId: clipId, speed })
  if (!lists) return { document }
  return { document: edit(document, lists), logged: { action: 'clip-speed-change', details: { id: clipId, speed } } }
}

/** Sets what a clip holds besides its place: whether it is muted, and whether its sound has rows of its own. */
export function setClipSound(document: EditorDocument, clipId: string | null, sound: Partial<Pick<ClipRegion, 'muted' | 'showSourceAudio'>>): Edit {
  const clip = document.clipRegions.find(({ id }) => id === clipId)
  return { document: clip ? edit(document, { clipRegions: setClip(document.clipRegions, clip.id, sound) }) : document }
}

/** Removes a clip, with its partner where it has a speed point, and closes the gap. */
export function deleteClip(document: EditorDocument, clipId: string): Edit {
  const clip = document.clipRegions.find(({ id }) => id === clipId)
  if (!clip) return { document }
  const pair = clip.retimeGroupId === undefined ? null : findRetimePair(document.clipRegions, clip.retimeGroupId)
  const rippled = deleteClipsRipple({ ...document, clips: pair ? [pair.left, pair.right] : [clip] })
  if (wouldBringAllBack(document.clipRegions, rippled.clipRegions)) return { document }
  const { id, startMs, endMs, speed, retimeGroupId = null } = clip
  return { document: edit(document, carryCutBlurs(document, rippled)), logged: { action: 'clip-delete', details: { id, startMs, endMs, speed, retimeGroupId } } }
}

/**
 * Drags the block of a speed span of an older project. It keeps its footage, so that its new length sets its speed, and
 * the dragged edge lands where that speed ends.
 */
export function retimeSpeedRegion(document: EditorDocument, id: string, span: Span<number>): Edit {
  const speedRegions = document.speedRegions.map((region) => {
    if (region.id !== id) return region
    const footageMs = region.sourceMs ?? (region.endMs - region.startMs) * region.speed
    const startMs = Math.round(span.startMs)
    const endMs = Math.round(span.endMs)
    const speed = roundClipSpeed(footageMs / Math.max(50, endMs - startMs))
    const lengthMs = Math.max(50, Math.round(footageMs / speed))
    const isStartDragged = Math.abs(startMs - region.startMs) > Math.abs(endMs - region.endMs)
    const start = Math.max(0, isStartDragged ? endMs - lengthMs : startMs)
    return { ...region, startMs: start as SourceMs, endMs: (start + lengthMs) as SourceMs, speed, sourceMs: footageMs }
  })
  return { document: edit(document, { speedRegions }) }
}
