/*
 * Holds the edits of clips to one promise: footage that was blurred is not shown open, whatever is
 * cut, sped up, moved or brought back. The first test plays random series of edits on a fixed
 * document and, after each edit, measures in recording time what the blurred areas leave
 * uncovered. The second plays short series with a known outcome and compares the exact places on
 * the timeline. Both pass a document from one change to the next, so each edit works on what the
 * earlier ones left.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { addAnnotation, deleteAnnotation } from './annotation-edits'
import { applyAutoPacePlan, resetClipsToOriginal } from './auto-pace'
import { clipSpeed } from './clip'
import { addSpeedPoint, carveClips, deleteClip, restoreTrimmedTail, setClipSpeed, splitClip, trimToEnd } from './clip-edits'
import { mapClipSegments, regionsToSource, timelineEndMs } from './clip-map'
import { changeClipSpan } from './clip-span-edit'
import type { EditorDocument } from './editor-document'
import { openDocument } from './editor-document'
import { frozen } from './frozen'
import { normalizeEditorState } from './normalize-editor-state'
import { sourceMs, timelineMs } from './time'

const recordingMs = 60_000
type Change = (document: EditorDocument) => EditorDocument

/** Passwords at these places of the recording, each blurred at a place of its own. */
const passwords = [[4000, 9000], [22_000, 25_000], [24_000, 31_000], [40_000, 43_000], [50_000, 60_000]] as const

/**
 * Each blur has the index of its password as `position.x`. That mark still tells them apart where
 * two passwords overlap (24000 to 25000) or where a piece comes back under a new id.
 */
const hidden = frozen(openDocument(normalizeEditorState({
  clipRegions: [{ id: 'clip-1', startMs: 0, endMs: recordingMs }],
  annotationRegions: passwords.map(([startMs, endMs], x) => ({ id: `annotation-${x + 1}`, type: 'blur', startMs, endMs, position: { x, y: 0 } })),
})))

const pictureMs = 1000 / 60

/** Where passwords are shown uncovered for longer than a picture, and than whole milliseconds of a fast clip may leave them. */
function openFootage({ annotationRegions, clipRegions }: EditorDocument) {
  return passwords.flatMap(([startMs, endMs], x) => {
    // The sweep below goes through the covers once, so it needs them ordered by start.
    const covers = regionsToSource(annotationRegions.filter(({ type, position }) => type === 'blur' && position.x === x), clipRegions).toSorted((a, b) => a.startMs - b.startMs)
    return mapClipSegments(clipRegions).flatMap(({ clip, sourceStartMs, sourceEndMs }) => {
      // At speed 1 this allows about 18.7 ms, at speed 4 about 24.7 ms.
      const roundingMs = pictureMs + 2 * clipSpeed(clip)
      let at = Math.max(startMs, sourceStartMs)
      const end = Math.min(endMs, sourceEndMs)
      // `at` is how far the password is covered without a gap. For 4000 to 9000 with covers 4000
      // to 6000 and 6010 to 9000 it reaches 9000; were the second to start at 6100, it would stay
      // at 6000 and the rest be reported.
      for (const cover of covers) if (cover.startMs <= at + roundingMs) at = Math.max(at, cover.endMs)
      // Where the clip shows nothing of the password, `end` lies before `at` and nothing is
      // reported.
      return end - at > roundingMs ? [[x, at, end]] : []
    })
  })
}

const share = fc.integer({ min: 0, max: 10_000 }).map((parts) => parts / 10_000)
const timeIn = ({ clipRegions }: EditorDocument, at: number) => timelineMs(at * timelineEndMs(clipRegions, 0))
/**
 * The remainder makes any number fit the clips there are; there must be at least one.
 */
const pickClip = ({ clipRegions }: EditorDocument, pick: number) => clipRegions[pick % clipRegions.length]
/**
 * Moves the chosen edges by up to 95% of the clip's length either way: for a clip of 10000 ms, an
 * amount of 1 gives 9500, 0.5 gives 0 and 0 gives -9500.
 */
const drag = (document: EditorDocument, pick: number, amount: number, edges: readonly [number, number]) => {
  const { id, startMs, endMs } = pickClip(document, pick)
  const by = (amount - 0.5) * 1.9 * (endMs - startMs)
  return changeClipSpan(document, id, { startMs: timelineMs(startMs + by * edges[0]), endMs: timelineMs(endMs + by * edges[1]) }).document
}
const edits: Record<string, (document: EditorDocument, pick: number, at: number, amount: number) => EditorDocument> = {
  split: (document, _, at) => splitClip(document, timeIn(document, at)).document,
  carve: (document, _, at, amount) => carveClips(document, { startMs: timeIn(document, at), endMs: timeIn(document, amount) }).document,
  'speed point': (document, _, at) => addSpeedPoint(document, timeIn(document, at)).document,
  'trim to end': (document, _, at) => trimToEnd(document, timeIn(document, at)).document,
  'delete a clip': (document, pick) => deleteClip(document, pickClip(document, pick).id).document,
  'delete the last clip': (document) => deleteClip(document, mapClipSegments(document.clipRegions).at(-1)!.clip.id).document,
  restore: (document) => restoreTrimmedTail(document, recordingMs).document,
  pace: (document) => {
    // The second piece shows 30000 to 45000 at speed 1.5, so the plan leaves out 10000 to 30000
    // and all from 45000 on, with passwords in both.
    const plan = [[0, 10_000, 0], [10_000, 20_000, 30_000]].map(([startMs, endMs, from]) => ({ startMs: timelineMs(startMs), endMs: timelineMs(endMs), speed: from ? 1.5 : 1, sourceStartMs: sourceMs(from) }))
    const paced = applyAutoPacePlan(document, plan, recordingMs)
    return paced.ok ? paced.document : document
  },
  // Only a multiple of 4 resets; otherwise the step changes nothing, and long series keep more of
  // their earlier edits.
  reset: (document, pick) => pick % 4 ? document : resetClipsToOriginal(document, recordingMs).document,
  speed: (document, pick, _, amount) => setClipSpeed(document, pickClip(document, pick).id, 0.25 + 4 * amount).document,
  'drag a start': (document, pick, _, amount) => drag(document, pick, amount, [1, 0]),
  move: (document, pick, _, amount) => drag(document, pick, amount, [1, 1]),
  'save and open': (document) => openDocument(normalizeEditorState(JSON.parse(JSON.stringify(document)))),
}
const step = fc.record({ name: fc.constantFrom(...Object.keys(edits)), pick: fc.nat(1000), at: share, amount: share })

test('no series of edits shows a password that was blurred', () => {
  fc.assert(
    fc.property(fc.array(step, { minLength: 1, maxLength: 30, size: 'max' }), (steps) => {
      let document = hidden
      for (const { name, pick, at, amount } of steps) {
        document = frozen(edits[name](document, pick, at, amount))
        // Checked after each edit, as a later one could cover again what was open in between.
        expect(openFootage(document), name).toEqual([])
      }
    }),
    { numRuns: 300, seed: 1 },
  )
})

const trim = (atMs: number): Change => (document) => trimToEnd(document, timelineMs(atMs)).document
const split = (atMs: number): Change => (document) => splitClip(document, timelineMs(atMs)).document
const speed = (id: string, times: number): Change => (document) => setClipSpeed(document, id, times).document
const remove = (id: string): Change => (document) => deleteClip(document, id).document
const restore: Change = (document) => restoreTrimmedTail(document, 10_000).document
const reset: Change = (document) => resetClipsToOriginal(document, 10_000).document
/**
 * Areas that are cut out at this moment have to survive the stored form too, or a later restore
 * has nothing to bring back.
 */
const reopen: Change = (document) => openDocument(normalizeEditorState(JSON.parse(JSON.stringify(document))))
const addText: Change = (document) => addAnnotation(document, { startMs: timelineMs(0), endMs: timelineMs(1000) }).document

// Expected places are timeline times. After the save, 2000 ms at speed 2 show the first 4000 of
// the recording and the rest returns at speed 1, so 6000 lies at 2000 + 2000 = 4000.
test.each<[string, readonly Change[], readonly (readonly [number, number])[]]>([
  ['behind "Trim to End"', [trim(5000), restore], [[6000, 8000]]],
  ['on a last piece that is deleted', [split(5000), remove('clip-2'), restore], [[6000, 8000]]],
  ['on a faster piece', [split(5000), speed('clip-2', 2), trim(5000), restore], [[6000, 8000]]],
  ['cut off in two steps', [trim(7000), trim(5000), restore], [[6000, 8000]]],
  ['after a save and other edits', [trim(5000), reopen, speed('clip-1', 2), trim(2000), reopen, restore], [[4000, 6000]]],
  ['in the middle, with all of the recording', [split(5000), split(9000), remove('clip-2'), reset], [[6000, 8000]]],
  ['while another annotation was added', [trim(5000), addText, restore], [[0, 1000], [6000, 8000]]],
  ['but not what its user has deleted', [trim(7000), (document) => deleteAnnotation(document, 'annotation-1').document, restore], []],
])('a blurred area is back with its footage: %s', (_, changes, expected) => {
  const document = frozen(openDocument(normalizeEditorState({
    clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 10_000 }],
    annotationRegions: [{ id: 'annotation-1', type: 'blur', startMs: 6000, endMs: 8000 }],
  })))
  const { annotationRegions, cutBlurs } = changes.reduce((current, change) => frozen(change(current)), document)
  expect(annotationRegions.map(({ startMs, endMs }) => [startMs, endMs])).toEqual(expected)
  // Two areas under one id would count once here, such as a text added while the blur was cut out
  // and had its id free to take.
  expect(new Set(annotationRegions.map(({ id }) => id)).size).toBe(expected.length)
  // Each series ends with the whole recording shown again, so no area may still be waiting.
  expect(cutBlurs).toEqual([])
})
