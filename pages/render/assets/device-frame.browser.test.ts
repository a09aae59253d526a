/*
 * Checks that a frame drawn by its extension gets a canvas with the proportions of the place that
 * the layout gives it.
 */
import { expect, test } from 'vitest'
import { extensionHost } from '../../extensions/extension-host'
import { defaultCropRegion } from '../../model/framing'
import { computeRenderLayout } from '../scene/layout'
import { loadDeviceFrame } from './device-frame'

test.each([
  ['a wide screen', { width: 1920, height: 1080 }, defaultCropRegion],
  ['a narrow window', { width: 840, height: 1080 }, defaultCropRegion],
  ['the upper half of a screen', { width: 1920, height: 1080 }, { x: 0, y: 0, width: 1, height: 0.5 }],
])('a frame that draws itself keeps its proportions around %s', async (_name, video, cropRegion) => {
  const screenInsets = { top: 0.1, right: 0.05, bottom: 0, left: 0.05 }
  extensionHost.frames.push({ id: 'proportions', extensionId: 'test', label: '', filePath: '', thumbnailPath: '', screenInsets, draw() {} })
  const frame = await loadDeviceFrame('proportions', (video.width * cropRegion.width) / (video.height * cropRegion.height))
  // The host is shared between tests, so the frame is taken out as soon as it is loaded.
  extensionHost.frames.pop()
  const { deviceFrame } = computeRenderLayout({ canvas: { width: 1280, height: 720 }, video, cropRegion, padding: 20, borderRadius: 0, frameInsets: screenInsets })!
  const { width, height } = frame!.picture
  // Compares the stretch across with the stretch down; 1 means no distortion. Two digits leave
  // room for sizes rounded to whole pixels.
  expect(width / deviceFrame!.width / (height / deviceFrame!.height)).toBeCloseTo(1, 2)
})
