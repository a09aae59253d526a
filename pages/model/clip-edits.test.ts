import fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { editorState } from './arbitraries'
import { applyAutoPacePlan, resetClipsToOriginal } from './auto-pace'
import { addSpeedPoint, carveClips, deleteClip, restoreTrimmedTail, setClipSpeed, splitClip, trimToEnd } from './clip-edits'
import { pinSourceStarts } from './clip-list'
import { mapClipSegments, timelineEndMs } from './clip-map'
import { changeClipSpan } from './clip-span-edit'
import type { EditorDocument } from './editor-document'
import { openDocument } from './editor-document'
import { frozen } from './frozen'
import { normalizeEditorState } from './normalize-editor-state'
import { sourceMs, timelineMs } from './time'

/** A frame at 30 frames a second. */
const frameMs = 1000 / 30
const roundingMs = 1

type Footage = 'kept' | 'retimed' | 'replaced'
type Operation = (document: EditorDocument, pick: number, at: number, amount: number) => [after: EditorDocument, footage: Footage]

const pickClip = ({ clipRegions }: EditorDocument, pick: number) => clipRegions[pick % Math.max(1, clipRegions.length)]
const timeIn = ({ clipRegions }: EditorDocument, share: number) => timelineMs(share * timelineEndMs(clipRegions, 0))

/** Drags one edge, or both, of a clip's block. */
const drag = (startShare: number, endShare: number, footage: Footage): Operation => (document, pick, _, amount) => {
  const clip = pickClip(document, pick)
  if (!clip) return [document, footage]
  const by = (amount - 0.5) * 1.9 * (clip.endMs - clip.startMs)
  const span = { startMs: timelineMs(clip.startMs + by * startShare), endMs: timelineMs(clip.endMs + by * endShare) }
  return [changeClipSpan(document, clip.id, span).document, footage]
}

const recordingMs = 400_000

const operations: Record<string, Operation> = {
  split: (document, _, at) => [splitClip(document, timeIn(document, at)).document, 'kept'],
  carve: (document, _, at, amount) => [carveClips(document, { startMs: timeIn(document, at), endMs: timeIn(document, amount) }).document, 'kept'],
  'speed point': (document, _, at) => [addSpeedPoint(document, timeIn(document, at)).document, 'kept'],
  'trim to end': (document, _, at) => [at > 0.7 ? trimToEnd(document, timeIn(document, at)).document : document, 'kept'],
  restore: (document) => [restoreTrimmedTail(document, recordingMs).document, 'kept'],
  speed: (document, pick, at, amount) => [setClipSpeed(document, pickClip(document, pick)?.id ?? null, 0.1 + (at > 0.5 ? 29.9 : 2) * amount).document, 'retimed'],
  delete: (document, pick) => [document.clipRegions.length > 2 ? deleteClip(document, pickClip(document, pick).id).document : document, 'kept'],
  select: (document, pick) => [{ ...document, selectedClipId: pickClip(document, pick)?.id ?? null }, 'kept'],
  'drag the end': drag(0, 1, 'retimed'),
  'drag the start': drag(1, 0, 'retimed'),
  move: drag(1, 1, 'kept'),
  reset: (document, pick) => [pick % 40 === 7 ? resetClipsToOriginal(document, recordingMs).document : document, 'replaced'],
}

/** Evenly spread, unlike generated doubles. */
const share = fc.integer({ min: 0, max: 10_000 }).map((parts) => parts / 10_000)

const step = fc.record({ name: fc.constantFrom(...Object.keys(operations)), pick: fc.nat(1000), at: share, amount: share })

const inOrder = <R extends { startMs: number; endMs: number }>(regions: readonly R[]) => regions.toSorted((a, b) => a.startMs - b.startMs)

/** Zooms never overlap; make the generated ones so. */
function withoutOverlaps(document: EditorDocument): EditorDocument {
  let end = 0
  const zoomRegions = inOrder(document.zoomRegions).filter((zoom) => zoom.startMs >= end && (end = zoom.endMs))
  return { ...document, zoomRegions }
}

function expectSound(document: EditorDocument) {
  const segments = mapClipSegments(document.clipRegions)
  const clips = inOrder(document.clipRegions)
  clips.forEach((clip, index) => {
    expect(Number.isInteger(clip.startMs) && Number.isInteger(clip.endMs)).toBe(true)
    expect(clip.endMs - clip.startMs).toBeGreaterThanOrEqual(1)
    if (index > 0) expect(clip.startMs, 'clips overlap').toBeGreaterThanOrEqual(clips[index - 1].endMs)
  })
  segments.forEach((segment, index) => {
    if (index > 0) expect(segment.sourceStartMs, 'footage shown twice').toBeGreaterThanOrEqual(segments[index - 1].sourceEndMs - roundingMs)
  })
  inOrder(document.zoomRegions).forEach((zoom, index, zooms) => {
    if (index > 0) expect(zoom.startMs, 'zooms overlap').toBeGreaterThanOrEqual(zooms[index - 1].endMs)
  })
  expect(new Set(document.clipRegions.map(({ id }) => id)).size).toBe(document.clipRegions.length)
}

/** Clips that the operation did not cut show the same footage; a retimed one nearly so. */
function expectFootageKept(before: EditorDocument, after: EditorDocument, footage: Footage) {
  if (footage === 'replaced') return
  const old = new Map(mapClipSegments(before.clipRegions).map((segment) => [segment.clip.id, segment]))
  for (const now of mapClipSegments(after.clipRegions)) {
    const then = old.get(now.clip.id)
    if (!then) continue
    const isUntouched = then.clip.speed === now.clip.speed && then.timelineEndMs - then.timelineStartMs === now.timelineEndMs - now.timelineStartMs
    if (isUntouched) expect([now.sourceStartMs, now.sourceEndMs]).toEqual([then.sourceStartMs, then.sourceEndMs])
    else if (footage === 'retimed' && then.clip.speed !== now.clip.speed) {
      expect(now.sourceStartMs).toBe(then.sourceStartMs)
      expect(Math.abs(now.sourceEndMs - then.sourceEndMs)).toBeLessThan(frameMs)
    } else {
      expect(now.sourceStartMs).toBeGreaterThanOrEqual(footage === 'kept' ? then.sourceStartMs : 0)
    }
  }
}

test('200 clip operations in any order keep clips apart, footage in its place and the documents they were given', () => {
  fc.assert(
    fc.property(editorState, fc.array(step, { minLength: 200, maxLength: 200 }), (state, steps) => {
      let document = frozen(withoutOverlaps(openDocument(state)))
      for (const { name, pick, at, amount } of steps) {
        const [after, footage] = operations[name](document, pick, at, amount)
        try {
          expectSound(after)
          expectFootageKept(document, after, footage)
        } catch (fault) {
          const clips = (of: EditorDocument) => JSON.stringify(pinSourceStarts(of.clipRegions).map(({ id, startMs, endMs, sourceStartMs, speed }) => [id, startMs, endMs, sourceStartMs, speed]))
          throw new Error(`${name} ${pick} ${at} ${amount} (selected ${document.selectedClipId})\n${clips(document)}\n${clips(after)}`, { cause: fault })
        }
        document = frozen(after)
      }
    }),
    // Shrinking series of this length takes minutes, and the message shows the failing step.
    { numRuns: 60, endOnFailure: true },
  )
})

describe.skip('x', () => { void applyAutoPacePlan; void normalizeEditorState; void sourceMs })
