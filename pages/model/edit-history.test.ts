/*
 * Runs real editing operations on a default document and feeds each before and after pair to the
 * undo history. History and document are separate values, so the tests carry both forward together
 * after every undo or redo.
 */
import { expect, test } from 'vitest'
import { emptyEditHistory, extendEdit, recordEdit, redoEdit, undoEdit } from './edit-history'
import { openDocument } from './editor-document'
import { frozen } from './frozen'
import { normalizeEditorState } from './normalize-editor-state'
import { clearSelection, selectRegion } from './selection-edits'
import { timelineMs } from './time'
import { addZoom, setZoomSpan } from './zoom-edits'

/**
 * Ten milliseconds long, so starts that are 20 apart, as in the loop below, never overlap.
 */
const span = (startMs: number) => ({ startMs: timelineMs(startMs), endMs: timelineMs(startMs + 10) })

test('undo and redo walk through regions and selection, and leave the settings alone', () => {
  const first = frozen(openDocument(normalizeEditorState({})))
  const second = frozen(addZoom(first, span(0)).document)
  // Differs from `second` in the selection alone, which still counts as a step to undo.
  const third = frozen(clearSelection(second))
  let history = recordEdit(recordEdit(emptyEditHistory, first, second), second, third)
  // The zoom gets the span it already has and `cursorSize` is no history key, so the very same
  // history comes back.
  expect(recordEdit(history, third, { ...setZoomSpan(third, 'zoom-1', span(0)).document, cursorSize: 9 })).toBe(history)

  let document = { ...third, cursorSize: 9 }
  ;({ history, document } = undoEdit(history, document))
  expect(document).toMatchObject({ selection: { id: 'zoom-1' }, zoomRegions: second.zoomRegions, cursorSize: 9 })
  ;({ history, document } = undoEdit(history, document))
  expect(document.zoomRegions).toEqual([])
  expect(undoEdit(history, document).document).toBe(document)
  ;({ history, document } = redoEdit(history, document))
  expect(document.selection?.id).toBe('zoom-1')
  expect(recordEdit(history, document, addZoom(document, span(50)).document).future).toEqual([])
})

test('a hundred steps can be undone', () => {
  let document = openDocument(normalizeEditorState({}))
  let history = emptyEditHistory
  // Runs 101 times, one more than the history keeps. The entry without zooms drops out, so undoing
  // everything ends at one zoom.
  for (let step = 0; step <= 100; step++) {
    const after = addZoom(document, span(step * 20)).document
    history = recordEdit(history, document, after)
    document = after
  }
  while (history.past.length > 0) ({ history, document } = undoEdit(history, document))
  expect(document.zoomRegions).toHaveLength(1)
})

test('who selects something else can still redo; who edits cannot, also within one drag', () => {
  const first = openDocument(normalizeEditorState({}))
  const second = addZoom(first, span(0)).document
  const { history, document } = undoEdit(recordEdit(emptyEditHistory, first, second), first)
  // Puts the zoom back without recording it, so the undone step is still waiting in `future`.
  const zoomed = { ...document, zoomRegions: second.zoomRegions }
  const selected = recordEdit(history, zoomed, selectRegion(zoomed, 'zoom', 'zoom-1'))
  expect(selected).toMatchObject({ past: [{}], future: [{}] })
  expect(extendEdit(selected, zoomed, clearSelection(zoomed)).future).toHaveLength(1)
  // Moving the zoom changes content: `future` empties, while `past` keeps its single entry.
  expect(extendEdit(selected, zoomed, setZoomSpan(zoomed, 'zoom-1', span(90)).document)).toMatchObject({ past: [{}], future: [] })
})
