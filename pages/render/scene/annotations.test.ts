import { expect, test } from 'vitest'
import { normalizeAnnotationRegions } from '../../model/annotation'
import type { AnnotationRegion } from '../../model/annotation'
import type { SourceMs } from '../../model/time'
import { annotationLayers, annotationsAt } from './annotations'
import type { StillLayer, TextContent } from './layers'
import { lengthFactor, textScale } from './layout'

test('annotations show from their first moment to their last, stacked by level and then as in the list', () => {
  const list = [
    { id: 'top', startMs: 0, endMs: 900, zIndex: 5 },
    { id: 'late', startMs: 500, endMs: 1000, zIndex: 1 },
    { id: 'early', startMs: 0, endMs: 1000, zIndex: 1 },
  ]
  const annotations = normalizeAnnotationRegions(list) as unknown as AnnotationRegion<SourceMs>[]
  const shown = (timeMs: number) => annotationsAt(annotations, timeMs).map(({ id }) => id)
  expect([shown(499), shown(500), shown(900), shown(1000), shown(1001)]).toEqual([
    ['early', 'top'], ['late', 'early', 'top'], ['late', 'early', 'top'], ['late', 'early'], [],
  ])
  // Whoever changes one sees it at any moment, and in its place.
  expect(annotationsAt(annotations, 499, 499, 'late').map(({ id }) => id)).toEqual(['late', 'early', 'top'])
})

test('a blurred area also covers the picture taken within its span that stands in for a moment beside it', () => {
  const span = { startMs: 500, endMs: 1000 }
  const annotations = normalizeAnnotationRegions([{ id: 'blur', type: 'blur', ...span }, { id: 'text', ...span }]) as unknown as AnnotationRegion<SourceMs>[]
  const shown = (timeMs: number, takenMs: number) => annotationsAt(annotations, timeMs, takenMs).map(({ id }) => id)
  expect([shown(490, 505), shown(1015, 999), shown(490, 480), shown(1500, 999)]).toEqual([['blur'], ['blur'], [], []])
})

test('a blurred area covers every pixel that it touches, and has no round corner at the border of the frame', () => {
  const stored = [{ id: 'a', type: 'blur', startMs: 0, endMs: 9, position: { x: 0, y: 33.33 }, size: { width: 33.33, height: 90 }, blurColor: '#000000' }]
  const [annotation] = normalizeAnnotationRegions(stored) as unknown as AnnotationRegion<SourceMs>[]
  const [blur, cover] = annotationLayers(annotation!, { width: 960, height: 540 }, 0.5)
  expect(blur).toMatchObject({ kind: 'blur', blurPx: 10, outline: { x: -4, y: 179, width: 324, height: 365, radius: 4 } })
  expect(cover).toMatchObject({ kind: 'still', place: { x: -4, y: 179, width: 324, height: 365 }, content: { type: 'cover', color: '#000000', radius: 8 } })
})

test.each([
  ['wide', 1920, 1080, 32],
  ['wide and low', 2560, 1080, 32],
  ['upright', 1080, 1920, 37],
  ['square', 1080, 1080, 25],
])('in a film that is %s a note can be read', (_, width, height, px) => {
  const [annotation] = normalizeAnnotationRegions([{ id: 'a', startMs: 0, endMs: 9, content: 'Note', style: { fontSize: 32 } }]) as unknown as AnnotationRegion<SourceMs>[]
  const canvas = { width, height }
  const factor = lengthFactor(canvas)
  const [layer] = annotationLayers(annotation!, canvas, factor, textScale(width / height))
  const { style, largerBy } = (layer as StillLayer<TextContent>).content
  expect(Math.round(style.fontSize * largerBy! * factor)).toBe(px)
})
