import { expect, test } from 'vitest'
import { normalizeAnnotationRegions } from '../../model/annotation'
import type { AnnotationRegion } from '../../model/annotation'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import type { SourceMs } from '../../model/time'
import { annotationLayers, annotationsAt } from './annotations'
import { extentOf } from './convex-shape'
import { layerOf, type BlurLayer, type StillLayer, type TextContent } from './layers'
import { lengthFactor, type Size } from './layout'
import { sceneProjectOf } from './project'
import { composeScene, createSceneState, layoutScene } from './scene'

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
  // A fast film shows the next picture of a still screen long before it was taken.
  expect([shown(100, 505), shown(100, 1505)]).toEqual([['blur'], []])
})

test('a blurred area covers every pixel that it touches, and has no round corner at the border of the frame', () => {
  const stored = [{ id: 'a', type: 'blur', startMs: 0, endMs: 9, position: { x: 0, y: 33.33 }, size: { width: 33.33, height: 90 }, blurColor: '#000000' }]
  const [annotation] = normalizeAnnotationRegions(stored) as unknown as AnnotationRegion<SourceMs>[]
  const [hidden] = annotationLayers(annotation!, { width: 960, height: 540 }, 0.5, 16 / 9) as BlurLayer[]
  expect(hidden).toMatchObject({ kind: 'blur', blurPx: 10, color: '#000000' })
  expect(extentOf(hidden!.shape)).toEqual({ x: 0, y: 179, width: 320, height: 361 })
  const corners = [[0, 179], [0, 540], [320, 540], [320, 179]]
  expect(corners.map(([x, y]) => hidden!.shape.some((point) => Math.hypot(point.x - x!, point.y - y!) < 1e-6))).toEqual([true, true, true, false])
})

const hd = { width: 1920, height: 1080 }
const zoomRegions = [{ id: 'zoom', startMs: 0, endMs: 4000, depth: 4, focus: { cx: 0.4, cy: 0.4 }, mode: 'manual' }]
const inTransition = (kind: string) => ({
  clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 1500 }, { id: 'clip-2', startMs: 1500, endMs: 4000 }],
  clipTransitions: [{ id: 't', atClipId: 'clip-2', kind, durationMs: 1000 }],
})

test.each<[string, object, Size?]>([
  ['at rest', {}],
  ['within margins', { padding: { top: 80, bottom: 10, left: 40, right: 0, linked: false } }],
  ['in a crop', { cropRegion: { x: 0.2, y: 0.1, width: 0.5, height: 0.6 } }],
  ['in an upright film', {}, { width: 1080, height: 1920 }],
  ['in a zoom', { zoomRegions }],
  ['in a transition that slides', inTransition('slide')],
])('an area on the recording covers its place there, %s, with a blur that grows with the picture', (_, state, canvas = hd) => {
  const area = { id: 'area', type: 'blur', startMs: 0, endMs: 4000, onRecording: true, position: { x: 30, y: 30 }, size: { width: 20, height: 10 }, style: { borderRadius: 0 } }
  const project = sceneProjectOf(normalizeEditorState({ annotationRegions: [area], ...state }), { cursorTelemetry: [] })
  const sizes = { canvas, video: hd }
  const frame = composeScene(project, sizes, layoutScene(project, sizes)!, createSceneState(), { timeMs: 1100, playedMs: 1100, snap: true })
  const { picture } = layerOf(frame, 'video')!
  const { camera: { scale, x, y }, transition } = frame
  const { shape, blurPx } = frame.layers.find((layer) => layer.kind === 'blur')!
  const extent = extentOf(shape)
  expect(extent.x).toBeCloseTo((picture.x + 0.3 * picture.width) * scale + x + transition.offsetX * canvas.width - 1)
  expect(extent.y).toBeCloseTo((picture.y + 0.3 * picture.height) * scale + y - 1)
  expect([extent.width, extent.height]).toEqual([expect.closeTo(0.2 * picture.width * scale + 2), expect.closeTo(0.1 * picture.height * scale + 2)])
  expect(blurPx / (picture.width * scale)).toBeCloseTo(20 / hd.width)
})

test('an area on the recording ends where the shown part of it does, round corners and all', () => {
  const area = { id: 'area', type: 'blur', startMs: 0, endMs: 4000, onRecording: true, position: { x: 0, y: 0 }, size: { width: 100, height: 50 }, style: { borderRadius: 0 } }
  const look = { cropRegion: { x: 0.1, y: 0.2, width: 0.5, height: 0.5 }, borderRadius: 60, annotationRegions: [area] }
  const project = sceneProjectOf(normalizeEditorState(look), { cursorTelemetry: [] })
  const sizes = { canvas: hd, video: hd }
  const layout = layoutScene(project, sizes)!
  const frame = composeScene(project, sizes, layout, createSceneState(), { timeMs: 1300, playedMs: 1300 })
  const { shape } = frame.layers.find((layer) => layer.kind === 'blur')!
  const { x, y, width, height } = layout.outline
  const extent = extentOf(shape)
  expect([extent.x, extent.y, extent.width]).toEqual([x, y, width].map((side) => expect.closeTo(side, 0)))
  // The lower half of the recording is not covered, and of the upper one a part is cut off.
  expect(extent.height).toBeCloseTo(height * 0.6, -1)
  expect(shape.every((point) => Math.hypot(point.x - x, point.y - y) > 10)).toBe(true)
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
  const [layer] = annotationLayers(annotation!, canvas, factor, width / height)
  const { style, largerBy } = (layer as StillLayer<TextContent>).content
  expect(Math.round(style.fontSize * largerBy! * factor)).toBe(px)
})

test.each([[16 / 9, 1920, 1080], [21 / 9, 1920, 822]])('at a shape of %f a note has the same room for its lines in film and preview, whatever the window leaves', (shape, width, height) => {
  const [annotation] = normalizeAnnotationRegions([{ id: 'a', startMs: 0, endMs: 9, content: 'Note', size: { width: 17.3, height: 10 } }]) as unknown as AnnotationRegion<SourceMs>[]
  const roomOn = (canvas: Size) => (annotationLayers(annotation!, canvas, lengthFactor(canvas), shape)[0] as StillLayer).size
  const even = (side: number) => Math.ceil(side / 2) * 2
  const previews = Array.from({ length: 50 }, (_, index) => ({ width: even(600 + index * 7), height: even((600 + index * 7) / shape) }))
  expect(previews.map(roomOn)).toEqual(previews.map(() => roomOn({ width, height })))
})
