import { expect, test } from 'vitest'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { sceneProjectOf } from '../scene/project'
import { composeScene, createSceneState, layoutScene } from '../scene/scene'
import { hiddenInPicture } from './hidden-in-picture'

const size = { width: 1920, height: 1080 }
const annotation = (id: string, type: string, x: number, zIndex: number) => ({ id, type, startMs: 0, endMs: 1000, content: 'Note', zIndex, position: { x, y: 40 }, size: { width: 20, height: 20 } })

test.each([
  ['by itself is drawn with the picture', [annotation('a', 'blur', 10, 1)], ['blur a']],
  ['beside a note and beneath another is, too', [annotation('a', 'text', 60, 1), annotation('b', 'blur', 10, 2), annotation('c', 'text', 15, 3)], ['blur b']],
  ['over a note stays with the page, and so does one that lies over it', [annotation('a', 'text', 10, 1), annotation('b', 'blur', 25, 2), annotation('c', 'blur', 40, 3)], []],
])('a blurred area %s', (_name, annotationRegions, expected) => {
  const project = sceneProjectOf(normalizeEditorState({ annotationRegions }), { cursorTelemetry: [] })
  const sizes = { canvas: size, video: size }
  const frame = composeScene(project, sizes, layoutScene(project, sizes)!, createSceneState(), { timeMs: 500, playedMs: 500 })
  expect([...hiddenInPicture(frame)]).toEqual(expected)
})
