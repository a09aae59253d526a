import { expect, test } from 'vitest'
import { openDocument } from '../../model/editor-document'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { playedMs, timelineMs } from '../../model/time'
import { headerName, projectDisplayName } from '../projects/project-name'
import { rulerTicks } from '../strip/ticks'
import { roomForZoom } from '../toolbar/edit-commands'
import { skipTarget } from './transport'

test('skipping leads to the next mark that is not the playhead itself, else five seconds on', () => {
  const marks = [1000, 4000, 9000].map(playedMs)
  const to = (direction: -1 | 1, at: number, among = marks) => skipTarget(direction, playedMs(at), playedMs(10_000), among)
  expect([to(1, 0), to(1, 3960), to(1, 9000), to(-1, 4040), to(-1, 1000), to(-1, 20, []), to(1, 2000, [])]).toEqual([1000, 9000, 10_000, 1000, 0, 0, 7000])
})

test('a zoom fits where no other is, and where its clip lasts long enough', () => {
  const clip = (id: string, startMs: number, endMs: number) => ({ id, startMs, endMs, speed: 1 })
  const zoom = { id: 'zoom-1', startMs: 2000, endMs: 3000, depth: 2, focus: { cx: 0.5, cy: 0.5 } }
  const document = openDocument(normalizeEditorState({ clipRegions: [clip('clip-1', 0, 6000), clip('clip-2', 7000, 9000)], zoomRegions: [zoom] }))
  const fits = (at: number) => roomForZoom(document, timelineMs(at), 10_000) !== null
  expect([1000, 1500, 2500, 3000, 5000, 5500, 6500, 8000, 8001].map(fits)).toEqual([true, false, false, true, true, false, false, true, false])
})

test.each([
  ['/p/demo.tavrix', '/r/x.mp4', 'demo'],
  ['/p/demo.Kestova', null, 'demo'],
  ['C:\\p\\My film v1.2.tavrix', null, 'My film v1'],
  [null, '/r/recording-1700000000000.mp4', 'recording-1700000000000'],
  [null, null, ''],
])('the project %s of %s is called "%s"', (projectPath, sourcePath, name) => {
  expect(projectDisplayName(projectPath, sourcePath)).toBe(name)
})

test('an unnamed recording goes by its date', () => {
  expect(headerName('recording-1700000000000')).toMatch(/Nov/)
  expect(headerName('recording-17')).toBe('recording-17')
})

test('the ruler has round times with room for their labels, however long the video is', () => {
  expect(rulerTicks(10_000, 800)).toEqual([0, 1000, 2000, 3000, 4000, 5000, 6000, 7000, 8000, 9000, 10_000])
  expect(rulerTicks(3_600_000, 800)).toHaveLength(7)
  expect(rulerTicks(0, 800)).toEqual([])
})
