/*
 * Pins down the placement rules and the editor's query with worked numbers. These functions take
 * their work areas and environment as arguments, so no window, display or page server is needed.
 */
import { expect, test } from 'vitest'
import { buildEditorQuery } from './page-address'
import { barPlace, firstBarAnchor, homeSize, toastPlace } from './window-place'

const screen = { x: 0, y: 0, width: 1920, height: 1080 }

// The three rows cover the upper limits, the plain shares and the lower limits: 1920 * 0.7 = 1344
// is cut to 1040, 1280 * 0.7 = 896 stands, and 800 * 0.7 = 560 is raised to 720.
test.each([
  [{ width: 1920, height: 1080 }, { width: 1040, height: 720 }],
  [{ width: 1280, height: 800 }, { width: 896, height: 624 }],
  [{ width: 800, height: 600 }, { width: 720, height: 480 }],
])('Home on a work area of %o is %o', (workArea, size) => {
  expect(homeSize(workArea)).toEqual(size)
})

test('the recording bar keeps its anchor while its content grows, and what is seen of it stays on the screen', () => {
  const anchor = firstBarAnchor(screen)
  const small = barPlace({ width: 600, height: 80, anchor: { x: 300, y: 72 }, outline: [] }, anchor, screen)
  const large = barPlace({ width: 700, height: 500, anchor: { x: 350, y: 492 }, outline: [] }, anchor, screen)
  // The anchor is (960, 1060), so x = 960 - 300 and y = 1060 - 72.
  expect(small).toEqual({ x: 660, y: 988, width: 600, height: 80 })
  expect([large.x + 350, large.y + 492]).toEqual([small.x + 300, small.y + 72])

  // A bar of 60 at the bottom of its window, dragged to the top left corner.
  const bar = { x: 0, y: 440, width: 600, height: 60, radius: 20 }
  const popover = { x: 100, y: 100, width: 200, height: 330, radius: 12 }
  const shape = { width: 600, height: 500, anchor: { x: 300, y: 500 } }
  // Unclamped, the window would stand at (-20, -430). The bar is then seen at y = 10, so only x
  // has to move.
  expect(barPlace({ ...shape, outline: [bar] }, { x: 280, y: 70 }, screen)).toMatchObject({ x: 0, y: -430 })
  // The popover raises the seen top to 100, which would lie at -330; moving that to 0 leaves the
  // window at -100.
  expect(barPlace({ ...shape, outline: [bar, popover] }, { x: 280, y: 70 }, screen)).toMatchObject({ x: 0, y: -100 })
})

test.each([
  ['without a bar, at the top of the screen', null, { x: 732, y: 16 }],
  ['above the bar', { x: 660, y: 900, width: 600, height: 80 }, { x: 732, y: 630 }],
  ['a bar near the top', { x: 660, y: 100, width: 600, height: 80 }, { x: 732, y: 16 }],
])('the update notice stands %s', (_name, bar, place) => {
  // Above the bar, y = 900 - 252 - 18 = 630; for the bar at 100 that gives -170, so the top margin
  // of 16 wins.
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
  // USE_NATIVE is not '1' and FPS is empty, so neither key appears.
  expect(Object.fromEntries(buildEditorQuery({ ...variables, TAVRIX_SMOKE_EXPORT: '1' }))).toEqual({
    windowType: 'editor', devOpenInput: '/tmp/a b.mp4', smokeExport: '1', smokeOutput: '/tmp/out.mp4', smokeQuality: 'good',
  })
})
