/*
 * Checks host rules that turn plain values into plain values: sizes and places of windows, the
 * query of the editor's address, and local paths. No window is opened and no file is read.
 */
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { buildEditorQuery } from './page-address'
import { toLocalPath } from './paths'
import { barPlace, firstBarAnchor, homeSize, toastPlace } from './window-place'

const screen = { x: 0, y: 0, width: 1920, height: 1080 }

// The middle row is 70 % of the width and 78 % of the height. Those shares would make the first
// 1344 wide and the last 560, so the outer rows show the limits.
test.each([
  [{ width: 1920, height: 1080 }, { width: 1040, height: 720 }],
  [{ width: 1280, height: 800 }, { width: 896, height: 624 }],
  [{ width: 800, height: 600 }, { width: 720, height: 480 }],
])('Home on a work area of %o is %o', (workArea, size) => {
  expect(homeSize(workArea)).toEqual(size)
})

test('the recording bar keeps its anchor while its content grows, and stays on the screen', () => {
  const anchor = firstBarAnchor(screen)
  // Both bars put their anchor at 960, 1060: 660 + 300 and 988 + 72.
  const small = barPlace({ width: 600, height: 80, anchor: { x: 300, y: 72 } }, anchor, screen)
  const large = barPlace({ width: 700, height: 500, anchor: { x: 350, y: 492 } }, anchor, screen)
  expect(small).toEqual({ x: 660, y: 988, width: 600, height: 80 })
  expect([large.x + 350, large.y + 492]).toEqual([small.x + 300, small.y + 72])
  // Unbounded, this would start at 40 - 300 = -260 and 100 - 492 = -392.
  expect(barPlace({ width: 600, height: 500, anchor: { x: 300, y: 492 } }, { x: 40, y: 100 }, screen)).toMatchObject({ x: 0, y: 0 })
})

// 630 + 252 ends 18 above the bar. Below a bar at 100 that would give -170, hence 16.
test.each([
  ['without a bar, at the top of the screen', null, { x: 732, y: 16 }],
  ['above the bar', { x: 660, y: 900, width: 600, height: 80 }, { x: 732, y: 630 }],
  ['a bar near the top', { x: 660, y: 100, width: 600, height: 80 }, { x: 732, y: 16 }],
])('the update notice stands %s', (_name, bar, place) => {
  expect(toastPlace(bar, screen)).toEqual({ ...place, width: 456, height: 252 })
})

test('the editor is told about an automated export only in that mode', () => {
  const variables = {
    TAVRIX_DEV_OPEN_RECORDING_INPUT: '/tmp/a b.mp4',
    TAVRIX_SMOKE_EXPORT_OUTPUT: '/tmp/out.mp4',
    TAVRIX_SMOKE_EXPORT_USE_NATIVE: 'yes',
    TAVRIX_SMOKE_EXPORT_FPS: '',
    TAVRIX_SMOKE_EXPORT_QUALITY: 'good',
  }
  expect(Object.fromEntries(buildEditorQuery(variables))).toEqual({ windowType: 'editor', devOpenInput: '/tmp/a b.mp4' })
  // The empty rate and the `yes` leave no key behind.
  expect(Object.fromEntries(buildEditorQuery({ ...variables, TAVRIX_SMOKE_EXPORT: '1' }))).toEqual({
    windowType: 'editor', devOpenInput: '/tmp/a b.mp4', smokeExport: '1', smokeOutput: '/tmp/out.mp4', smokeQuality: 'good',
  })
})

test.each([
  [pathToFileURL('/tmp/ä b#1.mp4').href, '/tmp/ä b#1.mp4'],
  [' FILE:///tmp/a.mp4 ', '/tmp/a.mp4'],
  ['file://host/share/a.mp4', 'file://host/share/a.mp4'],
  [' /tmp/a.mp4', '/tmp/a.mp4'],
  ['  ', null],
  [7, null],
])('the local path of %o is %o', (value, path) => {
  expect(toLocalPath(value)).toBe(path)
})
