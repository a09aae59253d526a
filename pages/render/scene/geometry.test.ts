/*
 * Checks where the parts of a frame land on the canvas: the video and its device frame, rounded
 * outlines, cursor points, and the webcam and avatar bubbles. Most tests call one layout function
 * with round sizes and compare the result with numbers that can be worked out by hand. The corner
 * test instead goes the whole way from editor settings through the normalized state and the scene
 * project to the laid out scene. The tests share constants but no changing state, so they can run
 * in any order.
 */
import { describe, expect, it } from 'vitest'
import { defaultAvatarOverlay, defaultWebcamSettings } from '../../model/bubble'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import type { PlayedMs } from '../../model/time'
import { cropRegionToSourceRect } from './crop'
import { projectCursorIntoCrop } from '../../model/cursor-path'
import { mapMaskPointToCanvas } from './cursor-point'
import { computeRenderLayout, computeVideoLayout } from './layout'
import { sceneProjectOf } from './project'
import { layoutScene } from './scene'
import { computeAvatarOverlayRect, computeWebcamOverlayPosition, computeWebcamOverlaySize, getWebcamSourceTime } from './overlay-geometry'
import { roundedRectPathData, roundedRectPoints } from '../../model/rounded-rect'
import { avatarLayer, avatarSpotlightStrength, webcamLayer } from './bubbles'

describe('the video in its frame', () => {
  // Padding of 100 takes a fifth of the canvas on its side. In the first case 600 of 1000 pixels
  // are left, the video is scaled by 600 / 1920 to a height of 337.5, and it starts at 200 + (600
  // - 337.5) / 2 = 331.25. In the last only the left side gives way, by 320 of 1600, so the video
  // is centred in what remains and not on the canvas.
  it.each([
    ['full padding leaves the central 60 percent', { width: 1000, height: 1000, padding: 100 }, { x: 200, y: 331.25, width: 600, height: 337.5 }],
    ['a wide video in a square spans its width', { width: 900, height: 900, padding: 0 }, { x: 0, y: 196.875, width: 900, height: 506.25 }],
    ['uneven padding moves the centre', { width: 1600, height: 900, padding: { top: 0, bottom: 0, left: 100, right: 0 } }, { x: 320, y: 90, width: 1280, height: 720 }],
  ])('%s', (_, canvas, expected) => {
    const fit = computeVideoLayout({ ...canvas, videoWidth: 1920, videoHeight: 1080 })
    expect(fit.centerOffsetX).toBeCloseTo(expected.x)
    expect(fit.centerOffsetY).toBeCloseTo(expected.y)
    expect(fit.croppedDisplayWidth).toBeCloseTo(expected.width)
    expect(fit.croppedDisplayHeight).toBeCloseTo(expected.height)
  })

  // The crop is 960 by 540 source pixels and fills the canvas at scale 1. The whole picture
  // therefore starts a quarter of 1920 to the left of the mask and half of 1080 above it. The
  // radius halves because the canvas is half the reference size.
  it('places the whole picture so that its crop shows in the mask', () => {
    const cropRegion = { x: 0.25, y: 0.5, width: 0.5, height: 0.5 }
    const layout = computeRenderLayout({
      canvas: { width: 960, height: 540 },
      video: { width: 1920, height: 1080 },
      padding: 0,
      cropRegion,
      borderRadius: 24,
    })!
    expect(layout.outline).toEqual({ x: 0, y: 0, width: 960, height: 540, radius: 12 })
    expect(layout.baseScale).toBe(1)
    expect(layout.baseOffset).toEqual({ x: -480, y: -540 })
    expect(layout.deviceFrame).toBeNull()
  })

  // Whole pixels rarely give exactly 16:9. At 301 by 170 a fitted video would be about 169.3 high
  // and leave a strip above and below, so the layout has to take the covering scale.
  it('covers the canvas when nothing is left of the background, whatever whole pixels the canvas has', () => {
    for (let width = 301; width < 1200; width++) {
      for (const height of [Math.floor((width * 9) / 16), Math.round((width * 9) / 16), Math.ceil((width * 9) / 16)]) {
        const { outline } = computeRenderLayout({ canvas: { width, height }, video: { width: 1920, height: 1080 }, padding: 0, borderRadius: 0 })!
        // The largest gap at the four sides. A side that reaches beyond the canvas counts as
        // negative and passes.
        expect(Math.max(outline.x, outline.y, width - outline.x - outline.width, height - outline.y - outline.height)).toBeLessThan(1e-9)
      }
    }
  })

  it('has square corners once the background is removed, and the chosen ones over a background or in a device frame', () => {
    // Leaving out `frameInsets` means no device frame, while `null` means a frame that covers just
    // the video, so the two must not be merged into one default. The canvas has the reference
    // size, which leaves a radius of 60 as it is.
    const radiusWith = (changes: object, frameInsets?: null) => {
      const project = sceneProjectOf(normalizeEditorState({ aspectRatio: 'native', padding: 0, borderRadius: 60, ...changes }), { cursorTelemetry: [] })
      return layoutScene(project, { canvas: { width: 1920, height: 1080 }, video: { width: 1920, height: 1080 }, frameInsets })!.outline.radius
    }
    expect([radiusWith({}), radiusWith({ aspectRatio: '16:9' }), radiusWith({ padding: 1 }), radiusWith({}, null)]).toEqual([0, 60, 60, 60])
  })

  // The insets are shares of the frame's box, not of the video: 800 / (1 - 0.2) = 1000 wide and
  // 600 / (1 - 0.25) = 800 high. The screen then starts at 0.1 * 1000 and 0.125 * 800, both 100.
  it('fits a device frame around the video, its screen on the mask', () => {
    const layout = computeRenderLayout({
      canvas: { width: 1000, height: 800 },
      video: { width: 800, height: 600 },
      padding: 0,
      borderRadius: 0,
      frameInsets: { top: 0.125, right: 0.1, bottom: 0.125, left: 0.1 },
    })!
    expect(layout.deviceFrame).toEqual({ x: 0, y: 0, width: 1000, height: 800 })
    expect(layout.maskRect).toMatchObject({ x: 100, y: 100, width: 800, height: 600 })
  })

  it.each([
    ['a bar above it', { top: 0.1, right: 0, bottom: 0, left: 0 }, true],
    ['a frame all round', { top: 0.1, right: 0.1, bottom: 0.1, left: 0.1 }, false],
    ['a frame that lies on it', null, false],
    ['no frame', undefined, false],
  ])('has the video meet %s without a gap', (_name, frameInsets, isSquareAbove) => {
    const size = { width: 1920, height: 1080 }
    // The outline keeps its radius of 40 even under a bar. Only the flag tells a painter to leave
    // the upper corners square.
    expect(computeRenderLayout({ canvas: size, video: size, padding: 10, borderRadius: 40, frameInsets })).toMatchObject({ isSquareAbove, outline: { radius: 40 } })
  })

  it('gives a crop in source pixels', () => {
    expect(cropRegionToSourceRect(undefined, 800, 600)).toEqual({ sx: 0, sy: 0, sw: 800, sh: 600 })
    expect(cropRegionToSourceRect({ x: 0.5, y: 0, width: 0.5, height: 1 }, 800, 600)).toEqual({ sx: 400, sy: 0, sw: 400, sh: 600 })
  })
})

describe('rounded outlines', () => {
  it('turn square for half a pixel and less, and vanish without area', () => {
    expect(roundedRectPathData({ x: 1, y: 2, width: 3, height: 4, radius: 0.5 })).toBe('M 1 2 L 4 2 L 4 6 L 1 6 Z')
    expect(roundedRectPathData({ x: 0, y: 0, width: 0, height: 9, radius: 3 })).toBe('')
  })

  it('stay inside the rectangle, touch its sides and never cross, whatever the radius', () => {
    for (const radius of [4, 40, 4000]) {
      const points = roundedRectPoints({ x: 10, y: 20, width: 100, height: 60, radius })
      expect(points).toHaveLength(41)
      // The radius is capped at half the shorter side, 30 here, so 40 and 4000 give the same
      // outline. The first point lies on the top side, just past the upper left corner.
      expect(points[0]).toEqual({ x: 10 + Math.min(radius, 30), y: 20 })
      const xs = points.map(({ x }) => x)
      const ys = points.map(({ y }) => y)
      expect([Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)].map((value) => Math.round(value * 1e6) / 1e6)).toEqual([10, 110, 20, 80])
    }
  })
})

it('a square that is round all over is a circle', () => {
  const distances = roundedRectPoints({ x: 0, y: 0, width: 100, height: 100, radius: 50 }).map(({ x, y }) => Math.hypot(x - 50, y - 50))
  expect([Math.min(...distances), Math.max(...distances)].map((distance) => distance.toFixed(3))).toEqual(['50.000', '50.000'])
})

describe('cursor points', () => {
  it('count as visible up to the very edge of the crop', () => {
    const crop = { x: 0.5, y: 0, width: 0.5, height: 1 }
    // The far edge belongs to the crop: (1 - 0.5) / 0.5 is exactly 1 and still visible.
    expect(projectCursorIntoCrop({ cx: 1, cy: 1 }, crop)).toEqual({ cx: 1, cy: 1, visible: true })
    expect(projectCursorIntoCrop({ cx: 0.49, cy: 0.5 }, crop).visible).toBe(false)
  })

  it('land on the canvas with everything else they carry', () => {
    const maskRect = { x: 100, y: 50, width: 200, height: 100 }
    const point = { cx: 0.5, cy: 2, interactionType: 'click' }
    // A point below the mask is held at its lower edge: cy 2 counts as 1, which gives (50 + 100) /
    // 200 = 0.75.
    expect(mapMaskPointToCanvas(point, { maskRect, canvasWidth: 400, canvasHeight: 200 })).toEqual({
      cx: 0.5,
      cy: 0.75,
      interactionType: 'click',
    })
  })
})

describe('the webcam bubble', () => {
  const container = { containerWidth: 1920, containerHeight: 1080, margin: 24 }
  const place = (size: number, positionPreset: 'bottom-right' | 'custom' | 'top-center', positionX = 1, positionY = 1) =>
    computeWebcamOverlayPosition({ ...container, size, positionPreset, positionX, positionY })

  it('has a size of its own that shrinks while zoomed in, never below what shows a face', () => {
    expect(computeWebcamOverlaySize({ ...container, sizePercent: 40 })).toBe(432)
    expect(computeWebcamOverlaySize({ ...container, sizePercent: 40, reactToZoom: true, zoomScale: 2 })).toBe(216)
    // 5 percent of 1080 would be 54, and 40 percent of 100 in the next case would be 40. Both are
    // raised to a lower limit, which differs with the container.
    expect(computeWebcamOverlaySize({ ...container, sizePercent: 5 })).toBe(108)
    expect(computeWebcamOverlaySize({ containerWidth: 100, containerHeight: 100, margin: 24, sizePercent: 40 })).toBe(56)
  })

  it('keeps its margin at every place', () => {
    expect(place(432, 'bottom-right')).toEqual({ x: 1464, y: 624 })
    expect(place(216, 'top-center')).toEqual({ x: 852, y: 24 })
    // Custom positions are held between 0 and 1 and span the room between the margins, so 1.5 ends
    // at the right margin and -1 at the top one.
    expect(place(432, 'custom', 1.5, -1)).toEqual({ x: 1464, y: 24 })
  })

  it('looks the same on every canvas', () => {
    // A small size is chosen on purpose: 10 percent of the quarter canvas is just 27 pixels, where
    // a lower limit in fixed pixels would make the two bubbles differ.
    const webcam = { ...defaultWebcamSettings, enabled: true, sourcePath: '/webcam.webm', size: 10 }
    const on = (factor: number) =>
      webcamLayer(webcam, { width: 1, height: 1 }, { width: 1920 * factor, height: 1080 * factor }, factor, 2, 0)!.outline
    const large = on(1)
    const small = on(1 / 4)
    for (const key of ['x', 'y', 'width', 'radius'] as const) expect(small[key] * 4).toBeCloseTo(large[key])
  })

  it('shows the moment of its own recording', () => {
    // Times are in seconds but the offset is in milliseconds. 0.2 - 0.5 is held at the start of
    // the recording and 60 - 0.5 at its end.
    const at = (currentTime: number) => getWebcamSourceTime({ currentTime, webcamDuration: 12, timeOffsetMs: 500 })
    expect([at(10), at(0.2), at(60)]).toEqual([9.5, 0, 12])
  })

  it('shares its rules with the avatar', () => {
    const settings = { size: 50, margin: 0, positionPreset: 'bottom-right', positionX: 1, positionY: 1 } as const
    const square = { containerWidth: 600, containerHeight: 600 }
    expect(computeAvatarOverlayRect({ ...square, settings: { ...settings, shape: 'box' } })).toEqual({ x: 300, y: 300, width: 300, height: 300, radius: 36 })
    expect(computeAvatarOverlayRect({ ...square, settings: { ...settings, shape: 'circle' } })?.radius).toBe(150)
    expect(computeAvatarOverlayRect({ containerWidth: 0, containerHeight: 5, settings: { ...settings, shape: 'box' } })).toBeNull()
  })
})

describe('the avatar', () => {
  const canvas = { width: 1920, height: 1080 }
  const layerAt = (playedMs: number) =>
    avatarLayer(
      { avatar: { ...defaultAvatarOverlay, enabled: true }, avatarStartMs: 500 as PlayedMs, avatarRegions: [{ startMs: 1000 as PlayedMs, endMs: 4000 as PlayedMs }] },
      { width: 640, height: 640, durationSec: 3 }, canvas, 1, playedMs,
    )!

  it('grows from its bubble to the whole frame and back, and speaks from the narration on', () => {
    // The spotlight rises and falls within its region, 450 ms each way, so it is half way at 1225
    // and at 3775.
    expect([0, 1000, 1225, 1450, 3550, 3775, 4000].map((timeMs) => avatarSpotlightStrength([{ startMs: 1000, endMs: 4000 }], timeMs))).toEqual([0, 0, 0.5, 1, 1, 0.5, 0])
    // Where regions overlap the stronger one counts. At 300 the second is only 200 ms into its
    // rise, but the first, too short for two full ramps, is at its peak.
    expect(avatarSpotlightStrength([{ startMs: 0, endMs: 600 }, { startMs: 100, endMs: 9000 }], 300)).toBe(1)
    expect(layerAt(2000)).toMatchObject({ outline: { x: 0, y: 0, ...canvas, radius: 0 }, shadow: { alpha: 0 } })
    const [bubble, half] = [layerAt(0).outline, layerAt(1225).outline]
    expect(half.width).toBeCloseTo((bubble.width + canvas.width) / 2)
    // The film's clock starts at 500 ms of played time. It waits on its first moment before that
    // and stays at its last, 3 seconds, once the narration is over.
    expect([0, 2000, 9000].map((playedMs) => layerAt(playedMs).timeSec)).toEqual([0, 1.5, 3])
  })
})
