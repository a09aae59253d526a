/*
 * Checks edits to zooms, annotations, audio and clip looks, each taken as a step from one document
 * to the next. A case builds a document from loosely stored fields, applies an edit and passes the
 * `document` it returns to the following one, so later expectations often rest on earlier steps.
 * Many edits act on the selection that the document carries, which is why cases select first.
 * Where documents are compared with `toBe`, an edit that changes nothing has to hand back the very
 * object it was given.
 */
import { describe, expect, test } from 'vitest'
import { addAnnotation, deleteAnnotation, setAnnotationBox, setAnnotationContent, setAnnotationType } from './annotation-edits'
import { addAudio, addNarrationRegion, setAudioSound, setNarrationVolume } from './audio-edits'
import { buildClipLookModel, setClipTransition, setEffectOfWholeVideo, setTransitionAtAllCuts, setTransitionOfWholeVideo } from './clip-look-edits'
import { neutralClipEffect } from './clip-look'
import { openDocument } from './editor-document'
import { frozen } from './frozen'
import { normalizeEditorState } from './normalize-editor-state'
import { newTrackIndex } from './region'
import { selectedId } from './selection'
import { clearSelection, deleteSelected, selectAllZooms, selectRegion, selectZoom } from './selection-edits'
import { sourceMs, timelineMs } from './time'
import { addSuggestedZooms, addZoom, deleteZooms, setZoomDepth, setZoomFocus, setZoomMode } from './zoom-edits'

/**
 * Fields go through normalization as a stored project's do, so cases may leave out what has a
 * default: the zooms below come out with depth 3.
 */
const documentWith = (fields: object) => frozen(openDocument(normalizeEditorState(fields)))
const span = (startMs: number, endMs: number) => ({ startMs: timelineMs(startMs), endMs: timelineMs(endMs) })

describe('zooms', () => {
  // Stored in the order 3, 1, 2, 4 but starting in the order of their numbers, so an edit that
  // mistakes place in the list for place in time is noticed.
  const zooms = documentWith({ zoomRegions: [3, 1, 2, 4].map((n) => ({ id: `zoom-${n}`, startMs: n * 1000, endMs: n * 1000 + 500 })) })

  test('are selected one by one, as a range, or one more and one less', () => {
    const select = (...presses: [id: string, modifiers?: { shift?: boolean; meta?: boolean }][]) =>
      presses.reduce((document, [id, modifiers]) => selectZoom(document, id, modifiers), zooms).selection
    // The range is a slice of the ids in order of time: the anchor is at index 2, the press at 0,
    // so zoom-1 to zoom-3. The anchor stays, and a further shift press would measure from zoom-3
    // again.
    expect(select(['zoom-3'], ['zoom-1', { shift: true }])).toEqual({ kind: 'zoom', ids: ['zoom-1', 'zoom-2', 'zoom-3'], id: 'zoom-1', anchorId: 'zoom-3' })
    // With no zoom selected there is no anchor, and shift counts as a plain press.
    expect(select(['zoom-2', { shift: true }])).toMatchObject({ ids: ['zoom-2'], anchorId: 'zoom-2' })
    // The ids are listed by time, not by press, while the anchor moves to the zoom just added.
    expect(select(['zoom-4'], ['zoom-1', { meta: true }])).toMatchObject({ ids: ['zoom-1', 'zoom-4'], anchorId: 'zoom-1' })
    // When the zoom whose settings are shown is taken away, the last one left becomes both `id`
    // and anchor.
    expect(select(['zoom-4'], ['zoom-1', { meta: true }], ['zoom-1', { meta: true }])).toMatchObject({ ids: ['zoom-4'], id: 'zoom-4', anchorId: 'zoom-4' })
    // `ids` is never empty, so taking away the only zoom gives null.
    expect(select(['zoom-4'], ['zoom-4', { meta: true }])).toBeNull()
    expect(selectAllZooms(zooms).selection).toMatchObject({ id: 'zoom-1', ids: ['zoom-1', 'zoom-2', 'zoom-3', 'zoom-4'] })
  })

  test('that are selected together go together, and a new one is selected alone', () => {
    const three = selectZoom(selectZoom(zooms, 'zoom-2'), 'zoom-4', { shift: true })
    // The range took zoom-3 along. `toMatchObject` still wants arrays of equal length, so this
    // also proves that just one zoom is left.
    expect(deleteSelected(three).document).toMatchObject({ zoomRegions: [{ id: 'zoom-1' }], selection: null })
    expect(addZoom(three, span(9000, 9500)).document.selection?.ids).toEqual(['zoom-5'])
  })

  test('take a depth together when several are selected, else the selected one alone', () => {
    const two = selectZoom(selectZoom(zooms, 'zoom-1'), 'zoom-2', { shift: true })
    // Depths come in stored order, so the two middle values below belong to zoom-1 and zoom-2.
    const depths = (document: typeof zooms) => document.zoomRegions.map(({ depth }) => depth)
    expect(depths(setZoomDepth(two, 5).document)).toEqual([3, 5, 5, 3])
    expect(depths(setZoomDepth(selectZoom(zooms, 'zoom-4'), 5).document)).toEqual([3, 3, 3, 5])
    // Both have depth 3 already, so the same object must come back.
    expect(setZoomDepth(two, 3).document).toBe(two)
  })

  test('are added selected, placed on the timeline and looked at within the picture', () => {
    const added = addZoom(clearSelection(zooms), span(-500.4, 800.6)).document
    // The start of -500.4 is held at 0 and the end of 800.6 becomes 801: the zoom gets shorter and
    // does not move. Its number is one above the largest in use, 4.
    expect(added.zoomRegions.at(-1)).toEqual({ id: 'zoom-5', startMs: 0, endMs: 801, depth: 2, focus: { cx: 0.5, cy: 0.5 }, mode: 'auto' })
    expect(selectedId(added, 'zoom')).toBe('zoom-5')
    // A coordinate that is no number comes out as 0.5, and 7 is brought back to the edge at 1.
    expect(setZoomFocus(added, 'zoom-5', { cx: NaN, cy: 7 }).document.zoomRegions.at(-1)?.focus).toEqual({ cx: 0.5, cy: 1 })
    expect(deleteZooms(added, ['zoom-5']).document).toMatchObject({ selection: null, zoomRegions: zooms.zoomRegions })
  })

  test('keep the place that they have shown by themselves, unless they have one of their own', () => {
    const [placeless, placed] = [{ cx: 0.5, cy: 0.5 }, { cx: 0.5, cy: 0.1 }]
    // A focus in the exact centre counts as no place of its own. The three are an automatic zoom
    // without a place, an automatic one with a place, and a manual one in the centre.
    const modes = documentWith({ zoomRegions: [[placeless, 'auto'], [placed, 'auto'], [placeless, 'manual']].map(([focus, mode], n) => ({ id: `zoom-${n}`, startMs: n, endMs: n + 1, focus, mode })) })
    const shown = { cx: 0.8, cy: 0.3 }
    const manual = setZoomMode(selectAllZooms(modes), 'manual', () => shown).document
    // Only the first takes what the callback gives. The third keeps its centre because it was
    // manual before.
    expect(manual.zoomRegions.map(({ mode, focus }) => [mode, focus])).toEqual([shown, placed, placeless].map((focus) => ['manual', focus]))
    // Going back to automatic does not ask the callback for a place, so the one taken over
    // remains.
    expect(setZoomMode(manual, 'auto', () => placeless).document.zoomRegions[0]?.focus).toEqual(shown)
  })

  test('are suggested in one step, clear of those that are there', () => {
    const clicks = [2000, 10_000, 20_000].map((timeMs) => ({ timeMs: sourceMs(timeMs), cx: 0.2, cy: 0.3, interactionType: 'click' as const }))
    const { document, status } = addSuggestedZooms(zooms, clicks, 60_000)
    expect(status).toBe('ok')
    // The click at 2000 falls into zoom-2, which lasts from 2000 to 2500, and gives nothing. The
    // one at 10 000 gets half a second on either side.
    expect(document.zoomRegions.slice(4)).toMatchObject([{ id: 'zoom-5', startMs: 9500, endMs: 10_500, depth: 1, focus: { cx: 0.2, cy: 0.3 } }, { id: 'zoom-6', startMs: 19_500 }])
    expect(document.selection).toBeNull()
  })
})

/** Zoomed in twice on the upper left quarter of a recording of which the left half is shown. */
const seen = { whole: { x: 0, y: 0, width: 4, height: 2 }, shown: { x: 0, y: 0, width: 2, height: 2 }, blurOnFrame: 1.5 }

test('a blurred area lies on the recording, and on its way there and back it stays where it is seen', () => {
  const note = { id: 'a', type: 'text', startMs: 0, endMs: 10, content: 'Note', position: { x: 50, y: 50 }, size: { width: 25, height: 25 } }
  const before = documentWith({ annotationRegions: [note] })
  const area = setAnnotationType(before, 'a', 'blur', seen).document
  // Positions are percentages, first of the frame and then of the whole recording, which is 4
  // frames wide and 2 high: 50 / 4 = 12.5 across and 50 / 2 = 25 down. The size is divided
  // likewise.
  expect(area.annotationRegions[0]).toMatchObject({ onRecording: true, position: { x: 12.5, y: 25 }, size: { width: 6.25, height: 12.5 }, blurIntensity: 20 })
  // The way back multiplies again and gives the old position and size. `toEqual` passes over
  // undefined fields, so `onRecording` may be there as undefined but not as true.
  expect(setAnnotationType(area, 'a', 'image', seen).document.annotationRegions[0]).toEqual({ ...before.annotationRegions[0], type: 'image', content: '' })
  // The box is given in shares of the frame: 0.75 / 4 is 18.75 % and 0.25 / 2 is 12.5 %.
  const moved = setAnnotationBox(area, 'a', { x: 0.75, y: 0.25, width: 0.25, height: 0.25 }, seen).document
  expect(moved.annotationRegions[0]).toMatchObject({ position: { x: 18.75, y: 12.5 }, size: { width: 6.25, height: 12.5 }, blurIntensity: 20 })
})

test('one of an earlier version stays on the frame until it is moved, and then hides as much as before', () => {
  const stored = { id: 'a', type: 'blur', startMs: 0, endMs: 10, position: { x: 40, y: 40 }, size: { width: 20, height: 20 }, blurIntensity: 30 }
  const before = documentWith({ annotationRegions: [stored] })
  // Opening must not convert the area, as the place of the recording on the frame is not known
  // there.
  expect(before.annotationRegions[0]!.onRecording).toBeUndefined()
  const { annotationRegions: [moved] } = setAnnotationBox(before, 'a', { x: 0.5, y: 0.5, width: 0.25, height: 0.25 }, seen).document
  // The move carries the strength over to the recording as well: 30 × 1.5 = 45. The area above lay
  // there already and kept its 20.
  expect(moved).toMatchObject({ onRecording: true, position: { x: 12.5, y: 25 }, blurIntensity: 45 })
})

test('an annotation turned into something else and back has its text and picture again', () => {
  let document = addAnnotation(documentWith({ annotationRegions: [{ id: 'annotation-7', startMs: 0, endMs: 10, zIndex: 9, trackIndex: 2 }] }), span(0, 1000)).document
  const id = selectedId(document, 'annotation') ?? ''
  // Reads the variable anew at each call, since `document` is reassigned after every step.
  const content = () => document.annotationRegions[1].content
  expect(document.annotationRegions[1]).toMatchObject({ id: 'annotation-8', type: 'text', content: 'Enter text...', zIndex: 10, trackIndex: 0 })
  expect(newTrackIndex(document.annotationRegions)).toBe(3)
  document = setAnnotationContent(document, id, 'Hello').document
  document = setAnnotationContent(setAnnotationType(document, id, 'image').document, id, 'data:image/png;base64,AA').document
  document = setAnnotationType(document, id, 'figure').document
  // A figure has no content of its own, yet the text and the picture must be kept somewhere for
  // the way back.
  expect([content(), document.annotationRegions[1].figureData?.arrowDirection]).toEqual(['', 'right'])
  document = setAnnotationType(document, id, 'text').document
  expect(content()).toBe('Hello')
  document = setAnnotationType(document, id, 'image').document
  expect(content()).toBe('data:image/png;base64,AA')
  expect(deleteAnnotation(document, id).document.selection).toBeNull()
})

test('a second narration takes the place and the settings of the first', () => {
  const music = addAudio(documentWith({}), span(0, 500), 'music.mp3', 0).document
  const first = setNarrationVolume(addNarrationRegion(music, 'one.mp3', 1.5, 2).document, 0.3).document
  const second = addNarrationRegion(selectRegion(first, 'audio', 'audio-2'), 'two.mp3', -1, 3).document
  // Times are given in seconds. The start of -1 is held at 0 and the length of 3 is kept, so the
  // end is 3000 and not 2000. The volume of 0.3 comes from the first narration.
  expect(second.audioRegions).toMatchObject([{ audioPath: 'music.mp3', volume: 1 }, { audioPath: 'two.mp3', startMs: 0, endMs: 3000, volume: 0.3, isNarration: true }])
  // The selected narration was replaced, and its selection goes with it.
  expect(second.selection).toBeNull()
  expect(setAudioSound(second, 'audio-1', { volume: NaN }).document).toBe(second)
})

test('a sound of the user stays one when the project is opened again, and when a voice comes, whatever its file is called', () => {
  const added = addAudio(documentWith({}), span(0, 500), '/home/me/narration-2.mp3', 0).document
  // JSON drops undefined fields, so what tells a user's sound from a narration has to survive in
  // the stored form.
  const reopened = documentWith(JSON.parse(JSON.stringify(added)) as object)
  expect(addNarrationRegion(reopened, 'voice.wav', 0, 1).document.audioRegions.map(({ audioPath }) => audioPath)).toEqual(['/home/me/narration-2.mp3', 'voice.wav'])
})

describe('looks and transitions', () => {
  // The footage runs on from a to b, while c jumps to 9000. So there is one real cut, at c, where
  // the old transition sits.
  const clips = documentWith({
    clipRegions: [{ id: 'a', startMs: 0, endMs: 1000 }, { id: 'b', startMs: 1000, endMs: 2000 }, { id: 'c', startMs: 2000, endMs: 65_000, sourceStartMs: 9000 }],
    clipTransitions: [{ id: 'old', atClipId: 'c', kind: 'zoom' }],
  })
  let made = 0
  // The counter is shared by the tests of this group, so no expectation may name an id made here.
  const newId = () => `new-${++made}`

  test('go to cuts only, and a replaced transition hands on its id', () => {
    const atCuts = setTransitionAtAllCuts(clips, { kind: 'blur', durationMs: 400 }, newId)
    expect([atCuts.applied, atCuts.document.clipTransitions]).toEqual([1, [{ id: 'old', atClipId: 'c', kind: 'blur', durationMs: 400 }]])
    const everywhere = setTransitionOfWholeVideo(clips, { kind: 'slide', durationMs: 400 }, newId).document
    // The opening of the first clip gets a transition as well as the cut. At b the footage runs
    // through, so it gets none.
    expect(everywhere.clipTransitions.map(({ atClipId }) => atClipId)).toEqual(['a', 'c'])
    expect(buildClipLookModel(everywhere)).toMatchObject({ scope: 'video', transition: { kind: 'slide', durationMs: 400 }, transitionMixed: false, cutCount: 1 })
    expect(setTransitionOfWholeVideo(everywhere, null, newId).document.clipTransitions).toEqual([])
    expect(setClipTransition(clips, 'x', { kind: 'blur', durationMs: 1 }, newId).document).toBe(clips)
  })

  test('are shown for the selected clip, or for the whole video when its clips agree', () => {
    // The cut has a transition and the opening has none, which counts as mixed. No clip has an
    // effect, and that is agreement.
    expect(buildClipLookModel(clips)).toMatchObject({ transitionMixed: true, effect: null, effectMixed: false })
    const warm = setEffectOfWholeVideo(clips, { ...neutralClipEffect, preset: 'warm' }).document
    expect(buildClipLookModel(warm)).toMatchObject({ effect: { preset: 'warm' }, effectMixed: false })
    expect(buildClipLookModel(selectRegion(warm, 'clip', 'c'))).toMatchObject({ scope: 'clip', transition: { kind: 'zoom', durationMs: 600 }, isFirstClip: false, boundaryIsCut: true, selectedClipLabel: '0:02–1:05' })
    expect(buildClipLookModel(documentWith({}))).toBeNull()
  })
})
