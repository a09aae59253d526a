/*
 * Checks that editing clips leaves footage, sounds, zooms, avatar moments and annotations where
 * they belong. Two property tests come first: one runs long random series of operations and checks
 * every intermediate document, the other compares the footage under annotations before and after a
 * retiming or move. Exact examples follow, built with `documentWith`, which normalizes sparse
 * fields, opens them and freezes the result. Edits give back a document and do not change the one
 * they got, so a refused edit is recognised by `toBe` on the very same object. The short helpers
 * `spans` and `footage` reduce documents to times on the timeline and in the recording.
 */
import fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { editorState } from './arbitraries'
import type { AudioRegion } from './audio'
import { applyAutoPacePlan, resetClipsToOriginal } from './auto-pace'
import { defaultAvatarOverlay, type AvatarSpotlightRegion } from './bubble'
import { clipSpeed, roundingRestMs } from './clip'
import { addSpeedPoint, carveClips, deleteClip, restoreTrimmedTail, setClipSpeed, splitClip, trimToEnd } from './clip-edits'
import { findRetimePair, pinSourceStarts } from './clip-list'
import { mapClipSegments, regionsToSource, timelineEndMs } from './clip-map'
import { changeClipSpan } from './clip-span-edit'
import { fitToRecording, trackingOf } from './clip-tracks'
import type { EditorDocument } from './editor-document'
import { openDocument } from './editor-document'
import { frozen } from './frozen'
import { normalizeEditorState } from './normalize-editor-state'
import { selectedId } from './selection'
import { selectRegion } from './selection-edits'
import { sourceMs, timelineMs } from './time'

/** A frame at 30 frames a second. */
const frameMs = 1000 / 30
/**
 * Slack for comparing times in the recording, since clip edges on the timeline are whole
 * milliseconds.
 */
const roundingMs = 1

/**
 * What an operation may do to clips that survive it. After "kept" a clip may lose footage but not
 * begin earlier in the recording; after "retimed" a clip with a new speed may end up to a frame
 * off; "replaced" skips the comparison.
 */
type Footage = 'kept' | 'retimed' | 'replaced'
/**
 * The three numbers are drawn for every step, and an operation uses those it needs: `pick` chooses
 * a clip, while `at` and `amount` are shares from 0 to 1.
 */
type Operation = (document: EditorDocument, pick: number, at: number, amount: number) => [after: EditorDocument, footage: Footage]

/**
 * The remainder turns any number into a valid index: 7 among three clips is index 1. Without clips
 * the divisor is 1 rather than 0, and the result is undefined, which callers must expect.
 */
const pickClip = ({ clipRegions }: EditorDocument, pick: number) => clipRegions[pick % Math.max(1, clipRegions.length)]
const timeIn = ({ clipRegions }: EditorDocument, share: number) => timelineMs(share * timelineEndMs(clipRegions, 0))

/** Drags one edge, or both, of a clip's block. */
const drag = (startShare: number, endShare: number, footage: Footage): Operation => (document, pick, _, amount) => {
  const clip = pickClip(document, pick)
  if (!clip) return [document, footage]
  // The distance runs from minus to plus 0.95 of the clip's length. One edge dragged inwards thus
  // cannot reach the other: a clip of 1000 ms is left with 50 ms at the least, before rounding.
  const by = (amount - 0.5) * 1.9 * (clip.endMs - clip.startMs)
  const span = { startMs: timelineMs(clip.startMs + by * startShare), endMs: timelineMs(clip.endMs + by * endShare) }
  return [changeClipSpan(document, clip.id, span).document, footage]
}

const recordingMs = 400_000

/**
 * Operations that take much away are held back, or a series of 200 would soon have little left to
 * work on. Trimming happens only in the last 30 percent of the timeline, deleting only while there
 * are more than two clips, and a reset in about one of forty draws.
 */
const operations: Record<string, Operation> = {
  split: (document, _, at) => [splitClip(document, timeIn(document, at)).document, 'kept'],
  // `at` and `amount` are independent, so the span often arrives with its end before its start.
  carve: (document, _, at, amount) => [carveClips(document, { startMs: timeIn(document, at), endMs: timeIn(document, amount) }).document, 'kept'],
  'speed point': (document, _, at) => [addSpeedPoint(document, timeIn(document, at)).document, 'kept'],
  'trim to end': (document, _, at) => [at > 0.7 ? trimToEnd(document, timeIn(document, at)).document : document, 'kept'],
  restore: (document) => [restoreTrimmedTail(document, recordingMs).document, 'kept'],
  // Half the draws spread over 0.1 to 30, the other half over 0.1 to 2.1, so that slow and nearly
  // normal speeds come up often as well.
  speed: (document, pick, at, amount) => [setClipSpeed(document, pickClip(document, pick)?.id ?? null, 0.1 + (at > 0.5 ? 29.9 : 2) * amount).document, 'retimed'],
  delete: (document, pick) => [document.clipRegions.length > 2 ? deleteClip(document, pickClip(document, pick).id).document : document, 'kept'],
  // Changes no clip itself, but the selection decides what a later drag of a start does: with the
  // clip in front selected, that drag sets its speed.
  select: (document, pick) => [selectRegion(document, 'clip', pickClip(document, pick)?.id ?? ''), 'kept'],
  'drag the end': drag(0, 1, 'retimed'),
  'drag the start': drag(1, 0, 'retimed'),
  move: drag(1, 1, 'kept'),
  // Resetting builds the clips anew, so clips are not compared with their former selves
  // afterwards.
  reset: (document, pick) => [pick % 40 === 7 ? resetClipsToOriginal(document, recordingMs).document : document, 'replaced'],
}

/** Evenly spread, unlike generated doubles. */
const share = fc.integer({ min: 0, max: 10_000 }).map((parts) => parts / 10_000)

const step = fc.record({ name: fc.constantFrom(...Object.keys(operations)), pick: fc.nat(1000), at: share, amount: share })

/**
 * Sorts a copy, so that the regions of the document under test keep their order.
 */
const inOrder = <R extends { startMs: number; endMs: number }>(regions: readonly R[]) => regions.toSorted((a, b) => a.startMs - b.startMs)

/** Zooms never overlap, nor do sounds of one row; make the generated ones so. */
function withoutOverlaps(document: EditorDocument): EditorDocument {
  // Keeps a region only if it begins at or after the end of the last one kept. From 0–500, 300–700
  // and 600–900 the first and third remain, as the dropped one does not move the end.
  const apart = <R extends { startMs: number; endMs: number }>(regions: readonly R[]) => {
    let end = 0
    // The assignment inside the condition notes the new end, and runs only for a region that is
    // kept.
    return inOrder(regions).filter((region) => region.startMs >= end && (end = region.endMs))
  }
  // Sounds are dealt to two rows by turns before each row is cleared of overlaps; sounds of
  // different rows may still lie over each other.
  const rows = [0, 1].map((trackIndex) => document.audioRegions.flatMap((sound, index) => (index % 2 === trackIndex ? { ...sound, trackIndex } : [])))
  return { ...document, zoomRegions: apart(document.zoomRegions), audioRegions: rows.flatMap(apart) }
}

/** Where a document plays the picture with which a sound begins: the next one, when it begins in empty room. */
function beginningOf(document: EditorDocument, { startMs, endMs }: AudioRegion): { kind: 'heard'; sourceMs: number; atMs: number } | { kind: 'cut out' | 'behind the end' } {
  // Finds the first clip that ends after the sound begins; that clip holds the beginning or is the
  // next to come.
  const segments = mapClipSegments(document.clipRegions)
  const next = segments.find(({ timelineEndMs }) => timelineEndMs > startMs)
  if (!next) return { kind: 'behind the end' }
  // A sound that lies wholly in the room between two clips has no picture. Before the first clip
  // this does not apply: such a sound is tied to the picture with which the video begins.
  if (next !== segments[0] && endMs <= next.timelineStartMs) return { kind: 'cut out' }
  const atMs = Math.max(startMs, next.timelineStartMs)
  // Timeline distance times speed gives distance in the recording. A sound at 1250, on a clip that
  // starts at 1000, shows the recording from 1000 and runs at double speed, belongs to 1000 + 250
  // × 2 = 1500.
  return { kind: 'heard', atMs, sourceMs: next.sourceStartMs + (atMs - next.timelineStartMs) * clipSpeed(next.clip) }
}

/** How far a sound begins from its picture or, where that is cut out, from the next one. */
function distanceToPicture(document: EditorDocument, sound: AudioRegion, pictureMs: number): number {
  const now = beginningOf(document, sound)
  const segments = mapClipSegments(document.clipRegions)
  // More than one clip can hold the picture, since edges are compared with some slack and the same
  // footage may be shown twice. The nearest place counts in the end.
  const holding = segments.filter(({ clip, sourceStartMs, sourceEndMs }) => sourceStartMs - roundingMs <= pictureMs && pictureMs <= sourceEndMs + roundingRestMs(clip))
  // Where the picture has been cut out, the first clip with later footage stands in for it.
  const places = holding.length > 0 ? holding : segments.filter(({ sourceStartMs }) => sourceStartMs > pictureMs).slice(0, 1)
  // The picture's place is the clip's start plus its distance in the recording divided by the
  // speed. For picture 1500 on a doubled clip starting at 1000 in both times, that is 1250, so a
  // sound at 1252 is 2 ms off. With no place at all the minimum of nothing is Infinity, which
  // fails the check.
  return Math.min(...places.map(({ clip, timelineStartMs, sourceStartMs }) =>
    now.kind === 'heard' ? Math.abs(now.atMs - timelineStartMs - Math.max(0, pictureMs - sourceStartMs) / clipSpeed(clip)) : Infinity))
}

/** Where a sound begins once the clips that are gone have been deleted; null when it has gone with them. */
function startAfterDeletion(before: EditorDocument, after: EditorDocument, sound: AudioRegion): number | null {
  // Several clips can go at once, because deleting one clip of a speed point takes its partner
  // along. They are treated as one stretch from the first start to the last end.
  const gone = inOrder(before.clipRegions.filter(({ id }) => after.clipRegions.every((clip) => clip.id !== id)))
  if (gone.length === 0 || sound.startMs < gone[0].startMs) return sound.startMs
  const { endMs } = gone.at(-1)!
  // What began behind the stretch moves up by its length: with 1000 to 2000 gone, a sound at 2500
  // begins at 1500.
  if (sound.startMs >= endMs) return sound.startMs - endMs + gone[0].startMs
  // A sound that began on the deleted stretch survives only if it reaches into a later clip, and
  // then begins where the stretch did. With 1000 to 2000 gone and a clip at 2000, a sound from
  // 1500 to 2200 begins at 1000.
  return before.clipRegions.some((clip) => clip.startMs >= endMs && clip.startMs < sound.endMs) ? gone[0].startMs : null
}

/**
 * Checks first that no two sounds of a row overlap, then follows each earlier sound by its id.
 * Deleting has exact rules of its own; the other operations must keep a sound's length and its
 * picture, with the exceptions skipped below.
 */
function expectSoundsOnTheirPictures(before: EditorDocument, after: EditorDocument, name: string) {
  inOrder(after.audioRegions).forEach((sound, index, sounds) => {
    // The nearest earlier sound of the same row, which need not be the direct neighbour in the
    // sorted list.
    const before = sounds.slice(0, index).findLast(({ trackIndex }) => trackIndex === sound.trackIndex)
    if (before) expect(sound.startMs, 'sounds overlap').toBeGreaterThanOrEqual(before.endMs)
  })
  for (const sound of before.audioRegions) {
    const now = after.audioRegions.find(({ id }) => id === sound.id)
    const then = beginningOf(before, sound)
    if (name === 'delete') {
      expect(now?.startMs ?? null, `${sound.id} after a deleted piece`).toBe(startAfterDeletion(before, after, sound))
      // A sound that touches the next one in its row may have been shortened to make room, so its
      // length is checked only where nothing begins exactly at its end.
      const isEnded = now && after.audioRegions.some(({ startMs, trackIndex }) => startMs === now.endMs && trackIndex === now.trackIndex)
      if (!isEnded) expect(now && now.endMs - now.startMs).toBe(now && sound.endMs - sound.startMs)
      continue
    }
    // Trimming may shorten or remove sounds. Moving a clip onto empty room may remove a sound that
    // lay there in silence.
    if (name === 'trim to end' || (name === 'move' && then.kind === 'cut out' && !now)) continue
    // This also catches a sound that vanished: its length is then undefined and equals no number,
    // which is why the lines below can take `now` as given.
    expect(now && now.endMs - now.startMs, `the length of ${sound.id}`).toBe(sound.endMs - sound.startMs)
    // What was silent behind the end stays where it is, unless its clip is moved.
    if (now!.startMs === sound.startMs && then.kind === 'behind the end') continue
    // Trimming leaves room in which a sound waits for its footage.
    if (now!.startMs === sound.startMs && !['speed', 'drag the end', 'move'].includes(name)) continue
    // The footage that was trimmed off there is back, and the recording has no more than this.
    if (name === 'reset' && !(then.kind === 'heard' && then.atMs === sound.startMs && then.sourceMs < recordingMs)) continue
    // Dragging a start is allowed a much wider distance than the other operations. A sound that
    // was not heard before must still be silent, and for the same reason.
    if (then.kind === 'heard') expect(distanceToPicture(after, now!, then.sourceMs), `${sound.id} and its picture`).toBeLessThanOrEqual(name === 'drag the start' ? 500 : 2)
    else expect(beginningOf(after, now!).kind, `${sound.id} was silent`).toBe(then.kind)
  }
}

/**
 * What must hold for any document, whatever was done to it: whole and positive clip lengths, no
 * overlapping clips or zooms, footage that only goes forward, and unique clip ids.
 */
function expectSound(document: EditorDocument) {
  const segments = mapClipSegments(document.clipRegions)
  const clips = inOrder(document.clipRegions)
  clips.forEach((clip, index) => {
    expect(Number.isInteger(clip.startMs) && Number.isInteger(clip.endMs)).toBe(true)
    expect(clip.endMs - clip.startMs).toBeGreaterThanOrEqual(1)
    if (index > 0) expect(clip.startMs, 'clips overlap').toBeGreaterThanOrEqual(clips[index - 1].endMs)
  })
  // What is too short for a millisecond of the recording shows nothing.
  segments.filter(({ sourceStartMs, sourceEndMs }) => sourceEndMs > sourceStartMs).reduce((end, segment) => {
    // Compares each clip with the end of the footage before it, so a repeated or reordered stretch
    // of the recording fails. The first comparison is with 0, the beginning of the recording.
    expect(segment.sourceStartMs, 'footage shown twice').toBeGreaterThanOrEqual(end - roundingMs)
    return segment.sourceEndMs
  }, 0)
  inOrder(document.zoomRegions).forEach((zoom, index, zooms) => {
    if (index > 0) expect(zoom.startMs, 'zooms overlap').toBeGreaterThanOrEqual(zooms[index - 1].endMs)
  })
  // Transitions and sound settings refer to clips by id, so a repeated id would tie them to two
  // clips.
  expect(new Set(document.clipRegions.map(({ id }) => id)).size).toBe(document.clipRegions.length)
}

/** Clips that the operation did not cut show the same footage; a retimed one nearly so. */
function expectFootageKept(before: EditorDocument, after: EditorDocument, footage: Footage) {
  if (footage === 'replaced') return
  // Segments are matched by clip id. A piece that got a new id has no earlier counterpart and is
  // passed over.
  const old = new Map(mapClipSegments(before.clipRegions).map((segment) => [segment.clip.id, segment]))
  for (const now of mapClipSegments(after.clipRegions)) {
    const then = old.get(now.clip.id)
    if (!then) continue
    // Position is left out on purpose: a clip that only moved must show exactly the same footage.
    const isUntouched = then.clip.speed === now.clip.speed && then.timelineEndMs - then.timelineStartMs === now.timelineEndMs - now.timelineStartMs
    if (isUntouched) expect([now.sourceStartMs, now.sourceEndMs]).toEqual([then.sourceStartMs, then.sourceEndMs])
    else if (footage === 'retimed' && then.clip.speed !== now.clip.speed) {
      // A new speed must hold on to the first picture. Only the end may give way, by less than a
      // frame, as the clip's length is rounded to whole milliseconds.
      expect(now.sourceStartMs).toBe(then.sourceStartMs)
      expect(Math.abs(now.sourceEndMs - then.sourceEndMs)).toBeLessThan(frameMs)
    } else {
      // What remains are clips cut or resized at the same speed. Dragging a start outwards may
      // uncover earlier footage, so there only the beginning of the recording is a limit.
      expect(now.sourceStartMs).toBeGreaterThanOrEqual(footage === 'kept' ? then.sourceStartMs : 0)
    }
  }
}

test('200 clip operations in any order keep clips and sounds apart, footage in its place and the documents they were given', () => {
  fc.assert(
    fc.property(editorState, fc.array(step, { minLength: 200, maxLength: 200 }), (state, steps) => {
      // Generated states may hold overlaps that the checks would blame on the first operation, so
      // these are removed before the series starts.
      let document = frozen(withoutOverlaps(openDocument(state)))
      for (const { name, pick, at, amount } of steps) {
        const [changed, footage] = operations[name](document, pick, at, amount)
        // Fitting to the recording follows every operation before anything is checked, so the
        // checks apply to the two steps together.
        const after = fitToRecording(changed, trackingOf(changed.clipRegions), recordingMs).document
        try {
          expectSound(after)
          expectSoundsOnTheirPictures(document, after, name)
          expectFootageKept(document, after, footage)
        } catch (fault) {
          // The message holds what is needed to repeat the failing step by hand: the operation
          // with its numbers, the selection, and the clips before and after with their starts in
          // the recording written out.
          const clips = (of: EditorDocument) => JSON.stringify(pinSourceStarts(of.clipRegions).map(({ id, startMs, endMs, sourceStartMs, speed }) => [id, startMs, endMs, sourceStartMs, speed]))
          throw new Error(`${name} ${pick} ${at} ${amount} (selected ${document.selection?.id})\n${clips(document)}\n${clips(after)}`, { cause: fault })
        }
        // The checked result is the input of the next step, so faults that need several operations
        // to build up can show themselves.
        document = frozen(after)
      }
    }),
    // Shrinking series of this length takes minutes, and the message shows the failing step.
    { numRuns: 30, endOnFailure: true },
  )
})

/** Which footage of each clip lies under a region. */
const coveredFootage = (document: EditorDocument, { startMs, endMs }: { startMs: number; endMs: number }) =>
  new Map(
    mapClipSegments(document.clipRegions).map(({ clip, timelineStartMs, timelineEndMs, sourceStartMs }) => {
      // The region is clamped to the clip on both sides, and a clip it does not touch yields an
      // empty stretch at one of its edges. A region from 1200 to 1800, on a doubled clip that
      // starts at 1000 in both times, covers 1400 to 2600 of the recording.
      const speed = clipSpeed(clip)
      const from = Math.min(Math.max(startMs, timelineStartMs), timelineEndMs)
      const to = Math.max(from, Math.min(endMs, timelineEndMs))
      return [clip.id, { from: sourceStartMs + (from - timelineStartMs) * speed, to: sourceStartMs + (to - timelineStartMs) * speed, speed }]
    }),
  )

test('a blurred box covers the same footage after every retiming and move', () => {
  // Only operations that retime or move are listed; cutting and deleting change by design what a
  // box covers.
  const followed = { speed: operations.speed, 'drag the end': operations['drag the end'], move: operations.move, 'drag the start': operations['drag the start'] }
  fc.assert(
    fc.property(editorState, fc.constantFrom(...Object.entries(followed)), fc.nat(1000), share, share, (state, [name, operation], pick, at, amount) => {
      // A speed point is tried first, so that many of the generated documents contain a pair of
      // clips with a shared boundary.
      const point = addSpeedPoint(openDocument(state), timeIn(openDocument(state), at)).document
      const document = frozen(point)
      const [after] = operation(document, pick, at, amount)
      // Only at a speed point does dragging a start keep all the footage.
      const { id: dragged, retimeGroupId = '' } = pickClip(document, pick)
      // Dragging any start but that of a pair's right clip cuts off or uncovers footage, so the
      // comparison would not hold and is skipped.
      const isResized = name === 'drag the start' && findRetimePair(document.clipRegions, retimeGroupId)?.right.id !== dragged
      for (const box of after.annotationRegions) {
        const before = document.annotationRegions.find(({ id }) => id === box.id)
        if (!before || isResized) continue
        const then = coveredFootage(document, before)
        for (const [id, now] of coveredFootage(after, box)) {
          // A clip without an earlier entry is compared with itself and so passes.
          const old = then.get(id) ?? now
          // Edges lie on whole milliseconds, and one of the timeline is `speed` of them in the recording.
          const tolerance = 3 + 1.5 * Math.max(old.speed, now.speed)
          // A sliver shorter than the tolerance, before and after alike, is no more than rounding.
          // At double speed the tolerance is 3 + 1.5 × 2 = 6 ms.
          if (old.to - old.from < tolerance && now.to - now.from < tolerance) continue
          expect(Math.abs(now.from - old.from), `${name}: start on ${id}`).toBeLessThanOrEqual(tolerance)
          expect(Math.abs(now.to - old.to), `${name}: end on ${id}`).toBeLessThanOrEqual(tolerance)
        }
      }
    }),
    { numRuns: 1000 },
  )
})

/** What there is beside the clips, by kind: a zoom, an avatar's moment and an annotation over the same span, and a sound. */
const over = (startMs: number, endMs: number) => ({
  zoomRegions: [{ id: 'zoom-1', startMs, endMs }],
  avatarRegions: [{ id: 'av-1', startMs, endMs }],
  annotationRegions: [{ id: 'annotation-1', startMs, endMs, type: 'blur' }],
  audioRegions: [{ id: 'audio-1', startMs, endMs, audioPath: 'a.mp3' }],
})
/**
 * Stored fields pass through the same normalization as a project, so a test names only what it
 * needs. The avatar's moments are split off because `openDocument` takes them in its second
 * argument.
 */
const documentWith = ({ avatarRegions = [], ...fields }: Record<string, unknown>) =>
  frozen(openDocument(normalizeEditorState(fields), { avatar: defaultAvatarOverlay, avatarRegions: avatarRegions as AvatarSpotlightRegion[] }))
const spans = (regions: readonly { startMs: number; endMs: number }[]) => regions.map(({ startMs, endMs }) => [startMs, endMs])
const clip = (id: number, startMs: number, endMs: number, more: object = {}) => ({ id: `clip-${id}`, startMs, endMs, ...more })
/**
 * Three adjoining clips of a second each. No start in the recording is given, so each shows the
 * footage of its own place: the second shows 1000 to 2000.
 */
const threeClips = [clip(1, 0, 1000), clip(2, 1000, 2000), clip(3, 2000, 3000)]
const span = (startMs: number, endMs: number) => ({ startMs: timelineMs(startMs), endMs: timelineMs(endMs) })
const footage = (document: EditorDocument) => mapClipSegments(document.clipRegions).map((segment) => [segment.clip.id, segment.sourceStartMs, segment.sourceEndMs])

/** Zoom, avatar's moment and annotation end up on the same span, and the sound begins with them. */
function expectFollowing(document: EditorDocument, startMs: number, endMs: number, soundLengthMs: number) {
  expect(spans(document.zoomRegions)).toEqual([[startMs, endMs]])
  expect(spans(document.avatarRegions)).toEqual([[startMs, endMs]])
  expect(spans(document.annotationRegions)).toEqual([[startMs, endMs]])
  // A sound keeps to its own length because it is not stretched with the footage, so only its
  // start is shared with the others.
  expect(spans(document.audioRegions)).toEqual([[startMs, startMs + soundLengthMs]])
}

describe('zooms and annotations stay on their footage', () => {
  test.each([
    ['inside the clip', [1400, 1800], [1200, 1400]],
    ['into the next clip', [1800, 2500], [1400, 2000]],
    ['from the clip before', [500, 1500], [500, 1250]],
    ['behind it', [2000, 2500], [1500, 2000]],
  ] as const)('when a clip doubles its speed: %s', (_, [from, to], [start, end]) => {
    // The second clip shrinks to 1000–1500. A point inside it, such as 1400, goes to 1000 + 400 /
    // 2 = 1200, and everything behind it moves up by 500.
    const { document } = setClipSpeed(documentWith({ clipRegions: threeClips, ...over(from, to) }), 'clip-2', 2)
    expect(spans(document.clipRegions)).toEqual([[0, 1000], [1000, 1500], [1500, 2500]])
    expectFollowing(document, start, end, to - from)
  })

  test('when the boundary of a speed point moves', () => {
    const point = addSpeedPoint(documentWith({ clipRegions: [clip(1, 0, 2000)], ...over(500, 1500) }), timelineMs(1000)).document
    const { document } = changeClipSpan(point, 'clip-1', span(0, 500))
    // The pair keeps its outer edges and its footage. The left clip plays 1000 ms in 500, the
    // right one 1000 ms in 1500, so the old 1500 lands at 500 + 500 × 1.5 = 1250.
    expect(document.clipRegions.map(({ speed }) => speed)).toEqual([2, 1000 / 1500])
    expectFollowing(document, 250, 1250, 1000)
  })

  test('when a clip moves into free room, and nothing from the room ends up on it', () => {
    const clipRegions = [clip(1, 0, 1000), clip(2, 1000, 2000), clip(3, 4000, 5000)]
    const { document } = changeClipSpan(documentWith({ clipRegions, ...over(1200, 1800) }), 'clip-2', span(2500, 3500))
    // The clip moves by 1500, and what lies on it moves by as much: 1200 to 1800 becomes 2700 to
    // 3300.
    expectFollowing(document, 2700, 3300, 600)
    expect(footage(document)).toEqual([['clip-1', 0, 1000], ['clip-2', 1000, 2000], ['clip-3', 4000, 5000]])
    const intoRoom = changeClipSpan(documentWith({ clipRegions, ...over(2600, 3800) }), 'clip-2', span(2500, 3500)).document
    // Here the regions lay in the empty room. Zoom and annotation lose the part the clip now
    // covers, up to 3500, and the sound that began there is removed.
    expect([spans(intoRoom.zoomRegions), spans(intoRoom.annotationRegions), intoRoom.audioRegions]).toEqual([[[3500, 3800]], [[3500, 3800]], []])
  })
})

test.each([
  ['over the next clip', 'clip-2', [1500, 2500]],
  ['to the other side of its neighbour', 'clip-1', [3000, 4000]],
  ['to where it is, off by rounding', 'clip-2', [1000.4, 1999.6]],
  ['to another place and length', 'clip-3', [2500, 4000]],
  ['that does not exist', 'clip-9', [0, 10]],
] as const)('a clip dragged %s changes nothing', (_, id, [from, to]) => {
  const document = documentWith({ clipRegions: threeClips, ...over(900, 2100) })
  // Identity is tested, not equality: a refused drag must give back the given document itself, not
  // a copy.
  expect(changeClipSpan(document, id, span(from, to)).document).toBe(document)
})

describe('dragging the start of a clip', () => {
  test('cuts footage off its front, and the clip before takes it over where it simply went on', () => {
    const { document } = changeClipSpan(documentWith({ clipRegions: threeClips, ...over(900, 1300) }), 'clip-2', span(1200, 2000))
    // The first clip's footage ended at 1000 just where the second one's began. So it can extend
    // to 1200, no gap opens, and everything on the timeline keeps its place.
    expect(spans(document.clipRegions)).toEqual([[0, 1200], [1200, 2000], [2000, 3000]])
    expect(footage(document)).toEqual([['clip-1', 0, 1200], ['clip-2', 1200, 2000], ['clip-3', 2000, 3000]])
    expectFollowing(document, 900, 1300, 400)
  })

  test('leaves a gap behind a cut, without what lay on it, and can be taken back', () => {
    const clipRegions = [clip(1, 0, 1000), clip(2, 1000, 2000, { sourceStartMs: 5000 })]
    const { document } = changeClipSpan(documentWith({ clipRegions, ...over(1100, 1300) }), 'clip-2', span(1200, 2000))
    // The second clip shows footage from 5000, which does not continue the first. Cutting 200 ms
    // off its front therefore leaves a gap from 1000 to 1200.
    expect(footage(document)).toEqual([['clip-1', 0, 1000], ['clip-2', 5200, 6000]])
    expect(spans(document.clipRegions)).toEqual([[0, 1000], [1200, 2000]])
    // The blurred box still hides the rest of what it lay on.
    expect([document.zoomRegions, spans(document.annotationRegions), spans(document.audioRegions)]).toEqual([[], [[1100, 1300]], [[1100, 1300]]])
    // The drag asks for 500, but the clip before ends at 1000. The start stops there, with just
    // the footage that was cut off earlier.
    expect(footage(changeClipSpan(document, 'clip-2', span(500, 2000)).document)).toEqual([['clip-1', 0, 1000], ['clip-2', 5000, 6000]])
  })

  test('never uncovers footage that is not there or that the clip before shows', () => {
    const clipRegions = [clip(1, 500, 1000, { sourceStartMs: 200 }), clip(2, 2000, 3000, { sourceStartMs: 900 })]
    const document = documentWith({ clipRegions })
    // Only 200 ms of recording lie before this clip's footage, so its start gets back to picture 0
    // and no further, however far it is dragged.
    expect(footage(changeClipSpan(document, 'clip-1', span(0, 1000)).document)[0]).toEqual(['clip-1', 0, 700])
    // The first clip shows the recording from 200 to 700, so the second may uncover its footage
    // back to 700 only.
    expect(footage(changeClipSpan(document, 'clip-2', span(1000, 3000)).document)[1]).toEqual(['clip-2', 700, 1900])
  })

  test('sets the speed of the selected clip in front of it', () => {
    const document = frozen(selectRegion(documentWith({ clipRegions: threeClips }), 'clip', 'clip-1'))
    const retimed = changeClipSpan(document, 'clip-2', span(500, 2000)).document
    // With the first clip selected, its end follows the dragged edge: 1000 ms of footage in 500
    // make double speed. The dragged clip keeps speed and length and moves up.
    expect(retimed.clipRegions.map(({ speed }) => speed)).toEqual([2, 1, 1])
    expect(spans(retimed.clipRegions)).toEqual([[0, 500], [500, 1500], [1500, 2500]])
  })
})

describe('clips of older projects', () => {
  test('that lie over each other are put where they play, and keep that footage when one goes', () => {
    const older = documentWith({ clipRegions: [clip(1, 0, 1000), clip(2, 600, 1800), clip(3, 700, 900), clip(4, 1800, 2500)] })
    // Where clips overlap, the earlier one wins: the second begins only at 1000, and the third,
    // wholly covered, is gone.
    expect(spans(older.clipRegions)).toEqual([[0, 1000], [1000, 1800], [1800, 2500]])
    expect(footage(deleteClip(older, 'clip-1').document)).toEqual([['clip-2', 1000, 1800], ['clip-4', 1800, 2500]])
  })

  test('that show the same footage twice take any speed', () => {
    const older = documentWith({ clipRegions: [clip(1, 0, 4000), clip(2, 4000, 6000, { sourceStartMs: 1000 })] })
    // The second clip repeats footage from 1000 on. Retiming the first must still leave it all of
    // its 4000 ms, although they reach past the point where the second begins.
    const { document } = setClipSpeed(older, 'clip-1', 2)
    expect(document.clipRegions.map(({ speed }) => speed)).toEqual([2, 1])
    expect(footage(document)).toEqual([['clip-1', 0, 4000], ['clip-2', 1000, 3000]])
  })
})

test('dragging the end of a clip sets its speed and never trims it', () => {
  const { document } = changeClipSpan(documentWith({ clipRegions: [clip(1, 0, 10_000), clip(2, 10_000, 12_000)] }), 'clip-1', span(0, 5000))
  expect(document.clipRegions[0].speed).toBe(2)
  expect(footage(document)).toEqual([['clip-1', 0, 10_000], ['clip-2', 10_000, 12_000]])
})

describe('cutting', () => {
  const look = { muted: true, showSourceAudio: true, speed: 2, effect: { preset: 'warm' } }
  // The settings for "clip-3" belong to no clip of this document. They are there to show that a
  // new piece does not take an id under which old settings are still stored.
  const document = documentWith({
    clipRegions: [clip(1, 0, 1000), clip(2, 1000, 3000, look)],
    clipTransitions: [{ id: 't', atClipId: 'clip-2', kind: 'blur' }],
    sourceAudioTrackSettingsByClip: { 'clip-2': { mic: { volume: 0.2 } }, 'clip-3': { mic: { volume: 0.9 } } },
  })

  test('leaves the left piece its id, and gives the right one all but the sound rows', () => {
    // The second clip shows 1000 to 5000 at double speed. A cut at 1500 is 500 ms in, and so falls
    // on picture 2000.
    const split = splitClip(frozen(selectRegion(document, 'clip', 'clip-2')), timelineMs(1500))
    expect(split.logged).toEqual({ action: 'clip-split', details: { splitMs: 1500, leftId: 'clip-2', rightId: 'clip-4' } })
    expect(split.document).toMatchObject({ selection: { kind: 'clip', id: 'clip-2' }, clipTransitions: [{ atClipId: 'clip-2' }], sourceAudioTrackSettingsByClip: { 'clip-4': { mic: { volume: 0.2 } } } })
    const kept = { muted: true, showSourceAudio: false, speed: 2, effect: { preset: 'warm' } }
    expect(split.document.clipRegions.slice(1)).toMatchObject([kept, kept])
    expect(footage(split.document)).toEqual([['clip-1', 0, 1000], ['clip-2', 1000, 2000], ['clip-4', 2000, 5000]])
    // A cut on a clip's edge or behind the last clip would make an empty piece, so nothing
    // happens.
    for (const edge of [1000, 3000, 9000]) expect(splitClip(document, timelineMs(edge)).document).toBe(document)
  })

  test('out a span splits at both its ends and selects the first piece inside', () => {
    // The span is given backwards, and must work like 500 to 2000. It reaches across two clips, so
    // each of them is split once.
    const carved = carveClips(document, span(2000, 500))
    expect(spans(carved.document.clipRegions)).toEqual([[0, 500], [500, 1000], [1000, 2000], [2000, 3000]])
    expect(footage(carved.document).map(([, ...times]) => times)).toEqual([[0, 500], [500, 1000], [1000, 3000], [3000, 5000]])
    expect(carved.document.clipRegions.map(({ speed, muted }) => [speed, muted])).toEqual([[1, false], [1, false], [2, true], [2, true]])
    expect(selectedId(carved.document, 'clip')).toBe(carved.logged?.details.carvedId)
    expect(carved.document.clipRegions[1].id).toBe(selectedId(carved.document, 'clip'))
    // A span of 80 ms inside a clip is refused.
    expect(carveClips(document, span(500, 580)).document).toBe(document)
  })

  test('a clip of a speed point ends the pair, and a pair takes no second point', () => {
    const point = addSpeedPoint(document, timelineMs(500)).document
    expect(point.clipRegions[0].retimeGroupId).toBe(point.clipRegions[1].retimeGroupId)
    expect(addSpeedPoint(point, timelineMs(250)).document).toBe(point)
    // Splitting one clip of the pair clears the group from all pieces, as a shared boundary no
    // longer makes sense between three.
    expect(splitClip(point, timelineMs(250)).document.clipRegions.filter(({ retimeGroupId }) => retimeGroupId)).toEqual([])
    // Both clips of the pair go, although only one was named, and the second clip of the document
    // moves up to 0.
    expect(spans(deleteClip(point, 'clip-1').document.clipRegions)).toEqual([[0, 2000]])
  })
})

test('deleting a clip closes its gap and takes along what lies on it', () => {
  // The four spans lie on the deleted clip, reach into it, lie behind it and lie on it again.
  // Zooms and sounds share them, so the results below show how the two kinds differ.
  const regions = [[1500, 1800], [900, 1100], [2500, 3000], [1200, 1800]].map(([startMs, endMs], index) => ({ id: `${index}`, startMs, endMs, audioPath: 'a' }))
  const document = frozen({
    ...documentWith({ clipRegions: threeClips, zoomRegions: regions, audioRegions: regions, clipTransitions: [{ id: 't', atClipId: 'clip-2', kind: 'zoom' }] }),
    selection: { kind: 'zoom' as const, ids: ['0', '2'], id: '0', anchorId: '0' },
  })
  const after = deleteClip(document, 'clip-2').document
  expect(footage(after)).toEqual([['clip-1', 0, 1000], ['clip-3', 2000, 3000]])
  // The zoom from 900 would be left with 100 ms and is dropped; the sound over the same span keeps
  // its full 200 ms.
  expect(spans(after.zoomRegions)).toEqual([[1500, 2000]])
  expect(spans(after.audioRegions)).toEqual([[900, 1100], [1500, 2000]])
  // The selected zoom "0" is deleted, so "2", which was selected with it, becomes both the main
  // selection and its anchor.
  expect(after).toMatchObject({ clipTransitions: [], selection: { kind: 'zoom', ids: ['2'], id: '2', anchorId: '2' } })
  expect(deleteClip(selectRegion(document, 'clip', 'clip-2'), 'clip-2').document.selection).toBeNull()
  expect(deleteClip(document, 'clip-9').document).toBe(document)
})

// In the second case the song moves its start to 1000 and would end at 1700 with its length of
// 700. The next song has moved up to 1600, so it ends there. With nothing behind it, as in the
// third case, it stays whole.
test.each([
  ['the next song has moved up: the first ends there', 'clip-2', [[0, 2000], [2000, 3000]], [[0, 1000], [1000, 2000]]],
  ['a song lost its beginning: it begins earlier to stay whole', 'clip-2', [[1500, 2200], [2600, 3000]], [[1000, 1600], [1600, 2000]]],
  ['nothing lies behind a song that lost its beginning', 'clip-2', [[1500, 2600]], [[1000, 2100]]],
  ['a song lay on both clips of a speed point', 'clip-3', [[500, 900], [2200, 2800], [3000, 3200]], [[500, 900], [2000, 2200]]],
] as const)('sounds of one row never lie on each other when a clip is deleted: %s', (_, id, songs, expected) => {
  const audioRegions = songs.map(([startMs, endMs], index) => ({ id: `audio-${index + 1}`, startMs, endMs, audioPath: 'a' }))
  // The speed point splits the third clip into a pair, so deleting "clip-3" in the last case
  // removes all from 2000 to 3000. Both halves still run at normal speed, which leaves the other
  // cases untouched.
  const document = addSpeedPoint(documentWith({ clipRegions: [...threeClips, clip(9, 3000, 4000)], audioRegions }), timelineMs(2500)).document
  expect(spans(deleteClip(document, id).document.audioRegions)).toEqual(expected)
})

// A remainder of 100 ms is dropped for zooms and text but kept for a blur, which may still hide
// something. The 200 ms left when a region lay over the whole clip are kept for all, and what lay
// only on the clip goes in every case.
test.each([
  ['reach into it', [900, 1100], [[900, 1000]], []],
  ['reach out of it', [1900, 2100], [[1000, 1100]], []],
  ['begin with it and end after it', [1000, 2100], [[1000, 1100]], []],
  ['lie over all of it', [900, 2100], [[900, 1100]], [[900, 1100]]],
  ['lie on it', [1200, 1800], [], []],
] as const)('deleting a clip, from zooms and notes that %s, takes what was cut, and uncovers nothing blurred', (_, [startMs, endMs], blurs, others) => {
  const place = { startMs, endMs }
  const { document } = deleteClip(documentWith({
    clipRegions: threeClips,
    zoomRegions: [{ id: 'zoom-1', ...place }],
    annotationRegions: [{ id: 'annotation-1', type: 'blur', ...place }, { id: 'annotation-2', type: 'text', ...place }],
  }), 'clip-2')
  expect(spans(document.zoomRegions)).toEqual(others)
  expect(spans(document.annotationRegions)).toEqual([...blurs, ...others])
})

test.each<[string, (document: EditorDocument) => EditorDocument, number]>([
  ['drawn in', (document) => changeClipSpan(document, 'clip-1', span(1000, 3000)).document, 1000],
  ['cut off', (document) => deleteClip(splitClip(document, timelineMs(1000)).document, 'clip-1').document, 0],
])('the beginning, %s, takes only what lies on it; a title and a zoom that reach out of it become shorter', (_, shorten, startMs) => {
  // The first region lies wholly in the removed second and goes. The other one loses its 50 ms
  // there and keeps 600.
  const regions = [[0, 900], [950, 1600]].map(([from, to], index) => ({ id: `${index}`, startMs: from, endMs: to }))
  const after = shorten(documentWith({ clipRegions: [clip(1, 0, 3000)], zoomRegions: regions, annotationRegions: regions }))
  expect([spans(after.zoomRegions), spans(after.annotationRegions)]).toEqual([[[startMs, startMs + 600]], [[startMs, startMs + 600]]])
})

/**
 * Each speed is set on the result of the one before, so rounding of several lengths in a row can
 * add up.
 */
const speeds = (...times: readonly number[]) => (document: EditorDocument) =>
  times.reduce((current, speed) => setClipSpeed(current, 'clip-1', speed).document, document)
const dragged = (...places: readonly (readonly [number, number])[]) => (document: EditorDocument) =>
  places.reduce((current, [from, to]) => changeClipSpan(current, 'clip-1', span(from, to)).document, document)
/**
 * Plans the whole recording of 6000 ms as one part: at speed 3 it fills 0 to 2000.
 */
const paced = (speed: number) => (document: EditorDocument) => {
  const result = applyAutoPacePlan(document, [{ ...span(0, Math.round(6000 / speed)), speed, sourceStartMs: sourceMs(0) }], 6000)
  if (!result.ok) throw new Error(result.reason)
  return result.document
}

test.each<[string, (document: EditorDocument) => EditorDocument]>([
  ['at twice the speed', speeds(2)],
  ['at twice the speed and back', speeds(2, 1)],
  ['after every speed that somebody tries', speeds(1.35, 30, 7, 0.7, 3, 1)],
  ['paced by a voice', paced(3)],
  ['once the beginning is drawn in and out again', dragged([5000, 6000], [0, 6000])],
  ['once the beginning is back with all of the recording', (document) => resetClipsToOriginal(dragged([5000, 6000])(document), 6000).document],
  ['also when the clip has become faster meanwhile', (document) => dragged([2500, 5500])(speeds(2)(dragged([5000, 6000])(document)))],
  ['also when the clip has been moved meanwhile', dragged([5000, 6000], [5500, 6500], [0, 6500])],
  ['once the end is cut off and brought back', (document) => restoreTrimmedTail(trimToEnd(document, timelineMs(3000)).document, 6000).document],
])('a blurred box hides all that it did, %s', (_, change) => {
  const annotationRegions = [{ id: 'annotation-1', type: 'blur', startMs: 2033, endMs: 4011 }]
  const { annotationRegions: boxes, clipRegions } = change(documentWith({ clipRegions: [clip(1, 0, 6000)], annotationRegions }))
  // The box is mapped back to the recording, where its edges can be compared whatever speed or
  // place the clip has now.
  const [hidden] = regionsToSource(boxes, clipRegions)
  expect(hidden!.startMs).toBeLessThanOrEqual(2033)
  // Without this bound a box that grows with every edit would pass. The start may give way by some
  // milliseconds of rounding, but not by a tenth of a second.
  expect(hidden!.startMs).toBeGreaterThan(1950)
  expect(hidden!.endMs).toBeGreaterThanOrEqual(4011)
})

test('a blurred box hides all that it did at each speed, however the length of its clip is rounded', () => {
  const document = documentWith({ clipRegions: [clip(1, 0, 24_000)], annotationRegions: [{ id: 'annotation-1', type: 'blur', startMs: 6833, endMs: 14_400 }] })
  // Tries 599 speeds from 0.1 to 30 in steps of 0.05, each on the untouched document. The failing
  // ones are collected, so that a fault shows every speed concerned and not only the first.
  const late = Array.from({ length: 599 }, (_, step) => (step + 2) / 20).filter((speed) => {
    const { annotationRegions, clipRegions } = speeds(speed)(document)
    const [{ startMs, endMs }] = regionsToSource(annotationRegions, clipRegions)
    return startMs > 6833 || endMs < 14_400
  })
  expect(late).toEqual([])
})

test('the last footage stays: without any clip the whole recording would play again', () => {
  const trimmed = documentWith({ clipRegions: [clip(1, 500, 1000)] })
  expect(deleteClip(trimmed, 'clip-1').document).toBe(trimmed)
  // The cut lies before the only clip begins, so nothing would be left of it.
  expect(trimToEnd(trimmed, timelineMs(300)).document).toBe(trimmed)
  const pair = addSpeedPoint(trimmed, timelineMs(700)).document
  // Deleting one clip of the pair takes both, and here these two are all the footage.
  expect(deleteClip(pair, 'clip-1').document).toBe(pair)
})

test('what is trimmed from the end can be brought back as a new clip that looks and sounds like the last one', () => {
  const look = { muted: true, effect: { preset: 'warm' } }
  const sourceAudioTrackSettingsByClip = { 'clip-2': { mic: { volume: 0.2, normalize: false } } }
  const clipRegions = threeClips.map((each) => ({ ...each, ...look }))
  const trimmed = trimToEnd(documentWith({ clipRegions, sourceAudioTrackSettingsByClip, ...over(1000, 2000) }), timelineMs(1500)).document
  expect(spans(trimmed.clipRegions)).toEqual([[0, 1000], [1000, 1500]])
  // Trimming cuts the sound off at the new end too, whereas retiming and moving keep its length.
  expectFollowing(trimmed, 1000, 1500, 500)
  const restored = restoreTrimmedTail(trimmed, 3000).document
  // The id "clip-3" has become free with the trimmed clip and is given out again, now for all the
  // footage from 1500 to the end.
  expect(footage(restored).at(-1)).toEqual(['clip-3', 1500, 3000])
  expect(restored.clipRegions.at(-1)).toMatchObject(look)
  expect(restored.sourceAudioTrackSettingsByClip['clip-3']).toEqual(sourceAudioTrackSettingsByClip['clip-2'])
  // Once the recording is shown to its end, there is nothing to bring back.
  expect(restoreTrimmedTail(restored, 3000).document).toBe(restored)
})

describe('auto-pace', () => {
  // The first part shows 0 to 1000 of the recording in twice the time, the second 1000 to 2000 in
  // half of it.
  const plan = [
    { ...span(0, 2000), speed: 0.5, sourceStartMs: sourceMs(0) },
    { ...span(2000, 2500), speed: 2, sourceStartMs: sourceMs(1000) },
  ]
  const narration = { id: 'audio-2', startMs: 300, endMs: 900, audioPath: 'n', isNarration: true }
  const one = documentWith({
    clipRegions: [clip(1, 0, 2000, { muted: true, effect: { preset: 'cool' } })],
    ...over(500, 1500),
    audioRegions: [{ id: 'audio-1', startMs: 500, endMs: 1500 }, narration],
    sourceAudioTrackSettingsByClip: { 'clip-1': { mic: { volume: 0.2 } } },
  })

  test('keeps sound and look of the footage, moves what lies on it, and leaves the narration', () => {
    const paced = applyAutoPacePlan(one, plan, 2000)
    // Narrows the result to its successful form, and shows the reason when the plan was refused.
    if (!paced.ok) throw new Error(paced.reason)
    const { document } = paced
    expect(document.clipRegions).toMatchObject([1, 2].map(() => ({ muted: true, effect: { preset: 'cool' } })))
    expect(document.sourceAudioTrackSettingsByClip[document.clipRegions[1].id]).toEqual({ mic: { volume: 0.2 } })
    // Picture 500 is at 500 / 0.5 = 1000, and picture 1500 at 2000 + 500 / 2 = 2250. The sound
    // begins with its picture and keeps its length, while the narration stays at 300 to 900.
    expect([spans(document.zoomRegions), spans(document.annotationRegions), spans(document.audioRegions)]).toEqual([[[1000, 2250]], [[1000, 2250]], [[1000, 2000], [300, 900]]])
    // The voice is made again, and says the first part a little slower.
    const looked = { ...document, clipTransitions: [{ id: 't', atClipId: document.clipRegions[1].id, kind: 'blur' as const, durationMs: 600 }] }
    const later = applyAutoPacePlan(looked, [{ ...plan[0], endMs: timelineMs(2100), speed: 0.476 }, { ...plan[1], ...span(2100, 2600) }], 2000)
    if (!later.ok) throw new Error(later.reason)
    // The new plan makes new clips, so the transition has to be carried over to the clip that now
    // begins with the same footage.
    expect(later.document.clipTransitions).toEqual([{ ...looked.clipTransitions[0], atClipId: later.document.clipRegions[1].id }])

    const reset = resetClipsToOriginal(document, 2000).document
    expect(reset.clipRegions).toHaveLength(1)
    // Back at normal speed the zoom returns to its old span. The narration moves this time, to the
    // beginning, and keeps its 600 ms.
    expect([spans(reset.zoomRegions), spans(reset.audioRegions)]).toEqual([[[500, 1500]], [[500, 1500], [0, 600]]])
    expect(resetClipsToOriginal(reset, 2000).document).toBe(reset)
  })

  test('drops what becomes too short to see, but not what hides something', () => {
    const paced = applyAutoPacePlan(documentWith({ clipRegions: [clip(1, 0, 2000)], ...over(1200, 1300) }), plan, 2000)
    if (!paced.ok) throw new Error(paced.reason)
    // The span shrinks to 2100–2150. A zoom of 50 ms is dropped, but the blurred box stays, since
    // what it covers is still shown.
    expect([paced.document.zoomRegions, spans(paced.document.annotationRegions)]).toEqual([[], [[2100, 2150]]])
  })

  test('refuses clips that were cut by hand, and an empty plan', () => {
    // A plan replaces all clips and would undo cuts made by hand, so it is refused with a reason
    // instead of an exception.
    expect(applyAutoPacePlan(documentWith({ clipRegions: threeClips }), plan, 3000)).toEqual({ ok: false, reason: 'clips-edited' })
    expect(applyAutoPacePlan(one, [], 2000)).toEqual({ ok: false, reason: 'empty-plan' })
  })

  test.each<[string, (paced: EditorDocument) => EditorDocument]>([
    ['its end', (paced) => trimToEnd(paced, timelineMs(2500)).document],
    ['its beginning', (paced) => deleteClip(paced, paced.clipRegions[0].id).document],
    ['a clip between two of one speed', (paced) => deleteClip(paced, paced.clipRegions[1].id).document],
    ['the last part of a clip', (paced) => {
      // Leaves the first clip with only its first half, so the cut shows in a length and not in a
      // clip that is missing altogether.
      const split = splitClip(paced, timelineMs(500)).document
      return deleteClip(split, split.clipRegions[1].id).document
    }],
  ])('what the user has cut out of a paced video does not come back with the next voice: %s', (_, cut) => {
    // Each part fills a second: the middle one, at half speed, uses only 500 ms of footage, which
    // makes 1000 + 500 + 1000 = 2500 in all.
    const three = [[0, 1], [1000, 0.5], [1500, 1]].map(([from, speed], index) => ({ ...span(index * 1000, index * 1000 + 1000), speed, sourceStartMs: sourceMs(from) }))
    const paced = applyAutoPacePlan(documentWith({}), three, 2500)
    if (!paced.ok) throw new Error(paced.reason)
    // The same plan must be accepted as long as nothing was cut; otherwise the refusal below would
    // prove nothing about the cut.
    expect(applyAutoPacePlan(paced.document, three, 2500).ok).toBe(true)
    expect(applyAutoPacePlan(cut(paced.document), three, 2500)).toEqual({ ok: false, reason: 'clips-edited' })
  })
})
