/*
 * Checks where a new zoom, annotation or sound of a given length may go, mostly at the exact edges
 * where an answer changes. Spans that only touch do not overlap.
 */
import { expect, test } from 'vitest'
import { normalizeEditorState } from './normalize-editor-state'
import { roomForAnnotation, roomForSound, roomForZoom } from './placement'
import { timelineMs } from './time'

test('a zoom fits where no other is, and where its clip lasts long enough', () => {
  const clip = (id: string, startMs: number, endMs: number) => ({ id, startMs, endMs, speed: 1 })
  const zoom = { id: 'zoom-1', startMs: 2000, endMs: 3000 }
  const state = normalizeEditorState({ clipRegions: [clip('clip-1', 0, 6000), clip('clip-2', 7000, 9000)], zoomRegions: [zoom] })
  const fits = (at: number) => roomForZoom(state, timelineMs(at), 10_000) !== null
  // A new zoom lasts 1000 ms. From 1000 it only touches the other at 2000, and from 5000 it ends
  // exactly with its clip. 6500 lies between the clips, and 8001 would end 1 ms too late.
  expect([1000, 1500, 2500, 3000, 5000, 5500, 6500, 8000, 8001].map(fits)).toEqual([true, false, false, true, true, false, false, true, false])
  expect(roomForZoom(normalizeEditorState({}), timelineMs(0), 600)).toEqual({ startMs: 0, endMs: 600 })
  expect(roomForZoom(normalizeEditorState({}), timelineMs(0), 0)).toBeNull()
})

test('an annotation at the end moves back to keep its length', () => {
  expect([0, 9500, 10_000].map((at) => roomForAnnotation(timelineMs(at), 10_000)?.startMs)).toEqual([0, 9000, 9000])
  expect(roomForAnnotation(timelineMs(0), 0)).toBeNull()
})

test('a sound takes the first track that is free for all of it, and ends with the timeline', () => {
  const { audioRegions } = normalizeEditorState({
    audioRegions: [{ id: 'audio-1', startMs: 0, endMs: 5000, trackIndex: 0 }, { id: 'audio-2', startMs: 3000, endMs: 8000, trackIndex: 1 }],
  })
  const at = (startMs: number, lengthMs: number, track?: number) => roomForSound(audioRegions, timelineMs(startMs), lengthMs, 10_000, track)
  // Until 5000 the first track is taken and until 8000 the second, so a third is opened.
  expect(at(4000, 2000)).toEqual({ span: { startMs: 4000, endMs: 6000 }, trackIndex: 2 })
  expect(at(5000, 60_000)).toEqual({ span: { startMs: 5000, endMs: 10_000 }, trackIndex: 0 })
  // The sound on track 1 begins at 3000: 4000 ms run into it, 3000 ms just reach it.
  expect([at(0, 4000, 1), at(0, 3000, 1)]).toMatchObject(['taken', { trackIndex: 1 }])
  expect(at(10_000, 1000)).toBe('at-end')
})
