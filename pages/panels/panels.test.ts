/*
 * Checks the plain functions behind the panels, without rendering anything: slider arithmetic,
 * padding, cropping, backgrounds, webcam places and motion presets. The tests share no state, and
 * the numbers in them are chosen to hit the limits of a range as well as its inside.
 */
import { expect, test } from 'vitest'
import { defaultWebcamSettings } from '../model/bubble'
import { cropInsets, cropSide, LEAST_CROP } from '../model/crop-edits'
import { dragBox } from '../model/dragged-box'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { backgroundGradients, backgroundKindOf, isSameBackground } from './backgrounds'
import { togglePaddingLink } from './frame-section'
import { activeMotionPreset, presetSettings } from './general-section'
import { snapToStep, valueAfterKey, valueAtPointer } from './value-slider'
import { placeWebcam } from './webcam-section'

test('a slider takes the step under the pointer, within its range', () => {
  const box = { left: 10, width: 106 }
  // The box starts at 10 and is 106 wide, yet the track runs from 13 over 100 pixels, which leaves
  // 3 at either end. A share of 0.426 therefore lies at 55.6, and with steps of 0.05 it goes to
  // the nearest one, 0.45.
  const at = (share: number, range: { min: number; max: number; step: number }) => valueAtPointer(13 + share * 100, box, range)
  expect(at(0.426, { min: 0, max: 1, step: 0.05 })).toBe(0.45)
  expect(at(0.426, { min: 0, max: 1, step: 0 })).toBe(0.426)
  expect([at(-1, { min: -1, max: 1, step: 0.05 }), at(2, { min: -1, max: 1, step: 0.05 })]).toEqual([-1, 1])
  expect(at(0.7, { min: 4, max: 4, step: 1 })).toBe(4)
  // A width of 6 is used up by the 3 pixels at either end, so there is no track to measure on and
  // the answer is null, not a number.
  expect(valueAtPointer(5, { left: 0, width: 6 }, { min: 0, max: 1, step: 0.1 })).toBeNull()
  expect(snapToStep(0.62, 0.5, 0.25)).toBe(0.5)
})

// A value may already lie beyond the range, as 70 does with a maximum of 50. A step back gives 69
// and not a jump to 50, while a step outwards leaves it at 70. Infinite steps stand for a jump to
// either end.
test.each([
  ['within the range', 49, 1, 50],
  ['at its end', 50, 1, 50],
  ['back from beyond it', 70, -1, 69],
  ['and no further out', 70, 1, 70],
  ['ten steps at once', 20, -10, 10],
  ['to its beginning', 20, -Infinity, 0],
  ['to its end', 20, Infinity, 50],
])('a key moves a slider by steps: %s', (_name, value, steps, expected) =>
  expect(valueAfterKey(value, steps, { min: 0, max: 50, step: 1 })).toBe(expected))

test('padding is linked by its middle, and unlinked without moving anything', () => {
  // The sides add up to 101, a quarter of which is 25.25; the linked value is the whole number 25.
  expect(togglePaddingLink({ top: 10, bottom: 20, left: 30, right: 41, linked: false })).toEqual({ top: 25, bottom: 25, left: 25, right: 25, linked: true })
  expect(togglePaddingLink({ top: 20, bottom: 20, left: 20, right: 20, linked: true })).toEqual({ top: 20, bottom: 20, left: 20, right: 20, linked: false })
})

test('cropping one side leaves the opposite one, down to the least that may remain', () => {
  const full = { x: 0, y: 0, width: 1, height: 1 }
  // Half is gone from the top, so 50 from the bottom would leave nothing. The height stops at
  // 0.05, and the bottom inset ends at 45 instead of 50.
  const narrow = cropSide(cropSide(full, 'top', 50), 'bottom', 50)
  expect(narrow).toMatchObject({ y: 0.5, height: 0.05 })
  expect(cropInsets(narrow).bottom).toBe(45)
  const sides = cropSide(cropSide(full, 'right', 30), 'left', 10)
  expect(cropInsets(sides)).toEqual({ top: 0, bottom: 0, left: 10, right: 30 })
})

// The box spans 0.25 to 0.75 both ways. A handle names the sides that move, and movement across
// them is ignored. Pulling the top down by 1 stops at 0.7, which is 0.05 above the bottom. An
// empty handle moves the whole box, which keeps its size and stops at the edges.
test.each([
  ['a side moves alone', ['left'], { x: 0.25, y: 0.5 }, { x: 0.5, y: 0.25, width: 0.25, height: 0.5 }],
  ['two sides meet at a corner', ['right', 'bottom'], { x: 0.125, y: -0.125 }, { x: 0.25, y: 0.25, width: 0.625, height: 0.375 }],
  ['a side stops before the one across', ['top'], { x: 0, y: 1 }, { x: 0.25, y: 0.7, width: 0.5, height: 0.05 }],
  ['a side stops at the edge of the picture', ['bottom'], { x: 0, y: 1 }, { x: 0.25, y: 0.25, width: 0.5, height: 0.75 }],
  ['the whole area stays whole', [], { x: 1, y: -1 }, { x: 0.5, y: 0, width: 0.5, height: 0.5 }],
] as const)('dragging a crop: %s', (_name, handle, by, expected) => {
  const dragged = dragBox({ x: 0.25, y: 0.25, width: 0.5, height: 0.5 }, handle, by, LEAST_CROP)
  for (const key of ['x', 'y', 'width', 'height'] as const) expect(dragged[key]).toBeCloseTo(expected[key], 9)
})

// The ending counts whatever its case, and four digits after the `#` do not make a colour.
test.each([
  [backgroundGradients[0]!, 'gradient'],
  ['#00ff00', 'color'],
  ['/home/me/clouds.MOV', 'video'],
  ['/wallpapers/tahoe-light.jpg', 'image'],
  ['#abcd', 'image'],
])('the background %s is a %s', (wallpaper, kind) => expect(backgroundKindOf(wallpaper)).toBe(kind))

test.each([
  ['/wallpapers/sky.jpg', '/wallpapers/sky.jpg', true],
  ['file:///opt/tavrix/wallpapers/sky.jpg', '/wallpapers/sky.jpg', true],
  ['/wallpapers/sky.jpg', '/wallpapers/sea.jpg', false],
  ['', '/wallpapers/sky.jpg', false],
])('the background %j marks the tile of %s: %s', (selected, value, isMarked) => expect(isSameBackground(selected, value)).toBe(isMarked))

// `custom` changes the name of the place and leaves the position alone, so a drag can start from
// where the webcam lies.
test('a webcam goes to a fixed place, and from there anywhere', () => {
  const centred = placeWebcam(defaultWebcamSettings, 'center')
  expect(centred).toMatchObject({ positionX: 0.5, positionY: 0.5, corner: 'bottom-right' })
  expect(placeWebcam(centred, 'custom')).toEqual({ ...centred, positionPreset: 'custom' })
  expect(placeWebcam(centred, 'top-left')).toMatchObject({ positionX: 0, positionY: 0, corner: 'top-left' })
})

// The third state matches no preset because of its `cursorSize`, so it gets the fallback.
test('a motion preset is marked while all of its settings hold', () => {
  const fresh = normalizeEditorState({})
  const smooth = { ...fresh, ...presetSettings('smooth') }
  expect([fresh, smooth, { ...smooth, cursorSize: 3 }].map(activeMotionPreset)).toEqual(['focused', 'smooth', 'focused'])
})
