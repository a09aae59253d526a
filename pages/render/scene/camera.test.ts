/*
 * Checks how the scene's camera moves through zooms, cuts, clip speeds and cursor movement. Small
 * scenes are built from editor defaults and stepped frame by frame with one camera state, since
 * each step depends on those before it. The resulting transforms are then compared in canvas
 * pixels with a reference: another frame rate, a rounded clock, or a fresh state that snaps
 * straight to the same moment. Snapping stands for a paused or sought preview, so many tests
 * demand that it agrees with playing. The scale limits near 1.8 and 2.2 belong to zooms of depth 3
 * and 4.
 */
import fc from 'fast-check'
import { describe, expect, it } from 'vitest'
import type { CursorTelemetrySample } from '../../model/cursor'
import { sampleCursorAt } from '../../model/cursor-path'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { playedTimeline } from '../../model/played-timeline'
import { sourceMs, timelineMs } from '../../model/time'
import type { ZoomDepth } from '../../model/zoom'
import { zoomDepthScales } from '../../model/zoom'
import type { SourceZoom } from './active-zoom'
import { clampFocusForScale, resolveActiveZoom, zoomArrivalMs, zoomEnvelopeStrength } from './active-zoom'
import type { CameraProject } from './camera'
import { cameraFocusAt, createCameraState, stepCamera } from './camera'
import type { CameraTransform } from './camera-transform'
import { computeZoomTransform, focusFromZoomTransform } from './camera-transform'
import { computeCursorFollowFocus, createCursorFollowState } from './cursor-follow'

const stageSize = { width: 1920, height: 1080 }
/**
 * Centred on the stage: 77 + 1766 + 77 = 1920 and 43 + 994 + 43 = 1080.
 */
const mask = { x: 77, y: 43, width: 1766, height: 994 }

/**
 * The id comes from the start time, so two zooms in one scene must not start at the same moment.
 */
const zoom = (startMs: number, endMs: number, over: Partial<SourceZoom> = {}): SourceZoom => ({
  id: `zoom-${startMs}`,
  startMs: sourceMs(startMs),
  endMs: sourceMs(endMs),
  depth: 3,
  focus: { cx: 0.5, cy: 0.5 },
  mode: 'manual',
  ...over,
})

/**
 * Nearly 20 s of a cursor that never rests. It circles between 0.1 and 0.9, and a lap takes 2π ·
 * 25 ≈ 157 samples, or about 5.2 s.
 */
const circling: CursorTelemetrySample[] = Array.from({ length: 600 }, (_, index) => ({
  timeMs: sourceMs(index * 33),
  cx: 0.5 + 0.4 * Math.cos(index / 25),
  cy: 0.5 + 0.4 * Math.sin(index / 25),
}))

/**
 * `over` is spread last, so a test can replace any default, the empty trims and the endless
 * timeline included.
 */
const project = (zoomRegions: SourceZoom[], over: Partial<CameraProject> = {}): CameraProject => ({
  ...normalizeEditorState({}),
  zoomRegions,
  cursorTelemetry: [],
  trimRegions: [],
  played: playedTimeline([], Infinity),
  ...over,
})

/** A recording that plays at one speed up to a moment. */
const playedUntil = (endMs: number, speed = 1) =>
  playedTimeline([{ id: 'clip-1', startMs: timelineMs(0), endMs: timelineMs(endMs / speed), speed, muted: false, showSourceAudio: false }], Infinity)

/** Every frame's camera from 0 to `endMs`. */
function run(scene: CameraProject, fps: number, endMs: number, stamp = (timeMs: number) => timeMs) {
  // One state serves the whole run, as in playback; a new one for each frame would lose the motion
  // carried from frame to frame.
  const state = createCameraState()
  const frames: (CameraTransform & { timeMs: number })[] = []
  // Times are computed from the frame number rather than summed up, so rounding errors do not pile
  // up. A frame exactly at `endMs` is included.
  for (let frame = 0; (frame * 1000) / fps <= endMs; frame++) {
    const timeMs = stamp((frame * 1000) / fps)
    frames.push({ timeMs, ...stepCamera(state, scene, { stageSize, mask, timeMs }) })
  }
  return frames
}

/** The largest distance, in canvas pixels, that any corner of the canvas' picture lies apart in two views. */
const apart = (a: CameraTransform, b: CameraTransform) =>
  Math.max(
    ...[[0, 0], [1920, 0], [0, 1080], [1920, 1080]].map(([x, y]) =>
      Math.hypot(a.x + x! * a.scale - b.x - x! * b.scale, a.y + y! * a.scale - b.y - y! * b.scale),
    ),
  )

describe('one zoom', () => {
  const region = zoom(0, 5000)

  it('rises, holds until shortly before its end and falls', () => {
    // The fall begins about 300 ms before the region's end at 5000 and is over by 5716, so a zoom
    // outlasts its region.
    expect(zoomEnvelopeStrength(region, 4699)).toBe(1)
    expect(zoomEnvelopeStrength(region, 4701)).toBeLessThan(1)
    expect(zoomEnvelopeStrength(region, 4700 + 1016)).toBe(0)
    const rise = [0, 200, 400, 800].map((timeMs) => zoomEnvelopeStrength(region, timeMs))
    // Equality with its own sorted copy means that the rise never goes back.
    expect(rise).toEqual([...rise].sort((a, b) => a - b))
  })

  it('gives way to a stronger one, and at equal strength to the later one', () => {
    const early = zoom(0, 9000, { depth: 2 })
    // Both regions end at 9000 and are passed with the later one first, so neither the end nor the
    // place in the array can settle the tie at 7000.
    const late = zoom(4000, 9000, { depth: 5 })
    expect(resolveActiveZoom([late, early], 3500).region?.depth).toBe(2)
    expect(resolveActiveZoom([late, early], 7000).region?.depth).toBe(5)
  })

  it('puts the focus at the centre of the canvas and can be read back', () => {
    const view = { stageSize, baseMask: mask, zoomScale: 2, focusX: 0.3, focusY: 0.6 }
    const { scale, x, y } = computeZoomTransform(view)
    // The focus lies at 77 + 0.3 · 1766 = 606.8 in the scene. Doubled to 1213.6 and moved by x =
    // -253.6, it lands on 960, half the canvas width.
    expect(x + (mask.x + 0.3 * mask.width) * scale).toBeCloseTo(960)
    expect(focusFromZoomTransform({ stageSize, baseMask: mask, zoomScale: scale, x, y }).cy).toBeCloseTo(0.6)
    expect(apart(computeZoomTransform({ ...view, zoomProgress: 0 }), { scale: 1, x: 0, y: 0 })).toBe(0)
  })

  it('never shows what lies outside the video', () => {
    // At scale 2 the window shows half of the video, so its centre has to stay between 0.25 and
    // 0.75 on both axes.
    expect(clampFocusForScale({ cx: 0.95, cy: 0 }, 2)).toEqual({ cx: 0.75, cy: 0.25 })
  })
})

describe('connected zooms', () => {
  const pair = [zoom(1000, 5000, { focus: { cx: 0.3, cy: 0.4 } }), zoom(6000, 9000, { focus: { cx: 0.7, cy: 0.6 } })]

  it('stay zoomed in from the first to the second', () => {
    // The window starts after the first rise and stops before the second zoom begins to fall, at
    // about 8700, so a dip can only come from the gap.
    const inside = run(project(pair), 60, 9500).filter(({ timeMs }) => timeMs > 3500 && timeMs < 8600)
    expect(Math.min(...inside.map(({ scale }) => scale))).toBeGreaterThan(1.8 - 0.005)
  })

  it('are not connected across a longer gap', () => {
    const between = (gapMs: number) =>
      Math.min(
        ...run(project([zoom(0, 4000), zoom(4000 + gapMs, 9000)]), 60, 8000)
          .filter(({ timeMs }) => timeMs > 3000)
          .map(({ scale }) => scale),
      )
    // The longest gap that still connects lies somewhere from 1350 up to 1500 ms. The frames up to
    // 3000 are left out because the first rise would otherwise supply the minimum.
    expect(between(1350)).toBeGreaterThan(1.79)
    expect(between(1500)).toBeLessThan(1.5)
  })

  it('stay zoomed in where a cut has brought them together, and look after a jump as in playing', () => {
    // The source gap of 14.5 s shrinks to 500 ms before the cut and 500 ms after it, short enough
    // to connect the zooms. The cursor's move from 0.9 to 0.7 falls inside the cut and is never
    // played.
    const trimRegions = [{ id: 'trim-gap-1', startMs: sourceMs(4500), endMs: sourceMs(18_000) }]
    const cursorTelemetry = [[0, 0.9], [9000, 0.9], [9001, 0.7]].map(([timeMs, at]) => ({ timeMs: sourceMs(timeMs!), cx: at!, cy: at! }))
    const auto = { mode: 'auto' } as const
    const scene = project([zoom(1000, 4000, auto), zoom(18_500, 22_000, auto)], { cursorTelemetry, trimRegions })
    // `run` also steps through the source times that are cut out, so those frames are filtered
    // away before measuring.
    const inside = run(scene, 60, 20_000).filter(({ timeMs }) => timeMs > 3500 && (timeMs < 4500 || timeMs >= 18_000))
    expect(Math.min(...inside.map(({ scale }) => scale))).toBeGreaterThan(1.8 - 0.005)
    expect(apart(inside.at(-1)!, stepCamera(createCameraState(), scene, { stageSize, mask, timeMs: 20_000, snap: true }))).toBeLessThan(1)
  })

  it('never make the target jump, however they lie', () => {
    // The gaps stay within 1350 ms, a length that the test above shows to be connected, so the
    // blending from one depth to another is what gets exercised.
    const part = fc.record({
      gap: fc.integer({ min: 0, max: 1350 }),
      length: fc.integer({ min: 300, max: 4000 }),
      depth: fc.constantFrom<ZoomDepth[]>(1, 2, 3, 4, 5, 6),
    })
    const options = { connectZooms: true, zoomInDurationMs: 400, zoomOutDurationMs: 400 }
    const targetScale = (zooms: SourceZoom[], timeMs: number) => {
      const { region, strength, blendedScale } = resolveActiveZoom(zooms, timeMs, options)
      // While one zoom passes into the next, the blended scale replaces that of the region's
      // depth. Without a region the target is the resting scale 1.
      return region ? 1 + ((blendedScale ?? zoomDepthScales[region.depth]) - 1) * strength : 1
    }
    fc.assert(
      fc.property(fc.array(part, { minLength: 2, maxLength: 6 }), (parts) => {
        let end = 2000
        // Arguments are evaluated from left to right: the start uses the old `end`, and the second
        // argument then advances it. With `end` 2000, a gap of 100 and a length of 500, the zoom
        // runs from 2100 to 2600.
        const zooms = parts.map(({ gap, length, depth }) => zoom(end + gap, (end += gap + length), { depth }))
        let jump = 0
        let before = targetScale(zooms, 1000)
        // Every millisecond is looked at, and 3 s beyond the last end, so that the final fall is
        // covered too.
        for (let timeMs = 1001; timeMs < end + 3000; timeMs++) {
          const scale = targetScale(zooms, timeMs)
          jump = Math.max(jump, Math.abs(scale - before))
          before = scale
        }
        // The steepest part of a zoom from 5 to 1 within 400 ms.
        expect(jump).toBeLessThan(0.08)
      }),
      { numRuns: 40 },
    )
  })
})

it.each([
  ['by itself', {}, 0],
  ['for a slow camera', { zoomInDurationMs: 1400 }, 0],
  ['from the zoom before', { connectZooms: true }, 1],
])('a zoom is fully in when the camera has arrived: %s', (_name, over, place) => {
  const scene = project([zoom(2000, 6000), zoom(6500, 9000, { depth: 5 })], over)
  // `place` picks the zoom under test: 0 is entered from rest, 1 is entered from the zoom before
  // it.
  const region = scene.zoomRegions[place]!
  const atMs = zoomArrivalMs(scene.zoomRegions, region, scene)
  const { strength, blendedScale } = resolveActiveZoom(scene.zoomRegions, atMs, scene)
  // Full strength alone is not enough: while zooms blend, the strength can be 1 with the scale
  // still between two depths.
  expect([strength, blendedScale ?? zoomDepthScales[region.depth]]).toEqual([1, zoomDepthScales[region.depth]])
  expect(atMs).toBeGreaterThanOrEqual(region.startMs)
  expect(atMs).toBeLessThan(region.endMs)
})

describe('following the cursor', () => {
  it('moves only when the cursor leaves the middle of the window', () => {
    const state = createCursorFollowState()
    const at = (cx: number, timeMs: number) =>
      computeCursorFollowFocus(state, { cx, cy: 0.5 }, timeMs, 2, 1, { cx: 0.5, cy: 0.5 }).cx
    // At scale 2, 0.6 is still within the middle and moves nothing. 0.7 is outside it and pulls
    // the focus along, and 1 is held at 0.75, where the window meets the video's edge.
    expect([at(0.5, 0), at(0.6, 16), at(0.7, 32), at(1, 48)]).toEqual([0.5, 0.5, 0.7, 0.75])
  })

  it('holds its place while zooming out, although the cursor moves on', () => {
    const state = createCursorFollowState()
    const region = zoom(1000, 8000, { mode: 'auto' })
    const focuses = new Set<string>()
    for (let timeMs = 0; timeMs < 9000; timeMs += 16) {
      const { strength } = resolveActiveZoom([region], timeMs)
      const focus = computeCursorFollowFocus(state, sampleCursorAt(circling, timeMs), timeMs, 1.8, strength, region.focus)
      // Only frames well inside the fall are collected, as strings, so that equal focuses merge in
      // the set.
      if (timeMs > 7800 && strength > 0.01 && strength < 0.99) focuses.add(JSON.stringify(focus))
    }
    // Exactly one also rules out an empty set, which would mean that no frame of the fall was
    // seen.
    expect(focuses.size).toBe(1)
  })
})

describe('an automatic zoom', () => {
  /** The pointer comes up from the recording bar, clicks at the top left, and rests there. */
  const fromTheBar: CursorTelemetrySample[] = Array.from({ length: 300 }, (_, index) => {
    // The pointer waits until 2000 and arrives at 2900, so the zoom that starts at 2500 begins
    // while it is still moving.
    const way = Math.min(1, Math.max(0, (index * 33 - 2000) / 900))
    return { timeMs: sourceMs(index * 33), cx: 0.5 - 0.2 * way, cy: 0.97 - 0.67 * way }
  })
  const click = zoom(2500, 6000, { mode: 'auto', depth: 4, focus: { cx: 0.3, cy: 0.3 } })

  it('goes straight to where the click will be, while the pointer is still on its way', () => {
    const scene = project([click], { cursorTelemetry: fromTheBar })
    const frames = run(scene, 60, 5000)
    // A canvas y of 0 corresponds to -y / scale in the scene, so this is the height at which the
    // view's upper edge cuts the picture.
    const tops = frames.map(({ y, scale }) => -y / scale)
    // The picture's upper edge is not left behind for the bar's sake, to come back later.
    expect(Math.max(...tops) - tops.at(-1)!).toBeLessThan(1)
    for (const { timeMs, y, scale } of frames) {
      const pointer = y + (mask.y + sampleCursorAt(fromTheBar, timeMs)!.cy * mask.height) * scale
      // Going straight to the click must not push the pointer, still low in the picture, below the
      // canvas.
      expect(pointer).toBeLessThan(1080)
    }
  })

  it('does not leave the hand for the next zoom that it is connected to', () => {
    const goesRight: CursorTelemetrySample[] = Array.from({ length: 300 }, (_, index) => {
      // The hand crosses from 0.15 to 0.85 between 5400 and 5900, around the start of the second
      // zoom at 5500. A camera that set off early for that zoom would lose it.
      const way = Math.min(1, Math.max(0, (index * 33 - 5400) / 500))
      return { timeMs: sourceMs(index * 33), cx: 0.15 + 0.7 * way, cy: 0.5 }
    })
    const auto = { mode: 'auto', depth: 3 } as const
    const scene = project([zoom(1000, 4200, auto), zoom(5500, 8000, auto)], { cursorTelemetry: goesRight, connectZooms: true })
    const outside = run(scene, 60, 8000).filter(({ timeMs, x, scale }) => {
      const pointer = x + (mask.x + sampleCursorAt(goesRight, timeMs)!.cx * mask.width) * scale
      return pointer < 0 || pointer > 1920
    })
    // The hand itself is quicker than any calm camera.
    expect(outside.length).toBeLessThan(20)
  })

  it('holds the pointer in the middle of a cropped recording too', () => {
    const crop = { x: 0, y: 0, width: 0.5, height: 0.5 }
    const still = [{ timeMs: sourceMs(0), cx: 0.4, cy: 0.4 }]
    const at = (sourceCrop: typeof crop | undefined, cx: number) => {
      const state = createCameraState()
      stepCamera(state, project([zoom(0, 9000, { mode: 'auto' })], { cursorTelemetry: still.map((sample) => ({ ...sample, cx, cy: cx })) }), { stageSize, mask: { ...mask, sourceCrop }, timeMs: 4000, snap: true })
      return [state.zoom.focusX, state.zoom.focusY]
    }
    // The crop keeps the first half of each axis, so 0.4 of the recording is 0.4 / 0.5 = 0.8 of
    // what is shown.
    expect(at(crop, 0.4)).toEqual(at(undefined, 0.8))
    // Two cameras that both ignored the cursor would agree as well, at 0.5; this rules that out.
    expect(at(crop, 0.4)[0]).toBeGreaterThan(0.7)
  })

  it('looks at the same place in a film that begins within it as in the resting preview, however often that is drawn', () => {
    const scene = project([zoom(0, 6000, { mode: 'auto' })], { cursorTelemetry: [{ timeMs: sourceMs(0), cx: 0.9, cy: 0.2 }] })
    const frame = (timeMs: number, snap = false) => ({ stageSize, mask, timeMs, snap })
    const resting = createCameraState()
    // One state is snapped three times to the same moment, as a preview that is redrawn while
    // paused; it must not creep closer each time.
    const drawn = [1, 2, 3].map(() => stepCamera(resting, scene, frame(400, true)))
    const film = createCameraState()
    // The film's first frame comes without `snap`, so a new state has to start at the right place
    // by itself.
    expect(drawn).toEqual([1, 2, 3].map(() => stepCamera(film, scene, frame(400))))
    expect(apart(drawn[0]!, drawn[2]!)).toBe(0)
    expect(film.zoom.focusX).toBeGreaterThan(0.7)
    expect(cameraFocusAt({ ...scene, cropRegion: { x: 0, y: 0, width: 1, height: 1 } }, 400).cx).toBeCloseTo(film.zoom.focusX, 9)
  })
})

it.each([
  ['at the usual speed', 1, {}],
  ['with long ways in and out', 1, { zoomInDurationMs: 1500, zoomOutDurationMs: 1000 }],
  ['without connected zooms', 1, { connectZooms: false }],
  ['in a fast clip', 8, {}],
])('a film ends at rest, wherever between its zooms it is cut off: %s', (_name, speed, over) => {
  for (let endMs = 1600; endMs < 9000; endMs += 200) {
    const zooms = [
      zoom(1600, 5000, { focus: { cx: 0.3, cy: 0.3 } }), zoom(5800, 6900, { focus: { cx: 0.8, cy: 0.8 } }), zoom(7000, 8500, { depth: 4, focus: { cx: 0.3, cy: 0.6 } }),
    ]
    // Zooms that would start at or after the cut-off are dropped and the rest are shortened to it.
    // For the first cut-off, 1600, none is left.
    const shown = zooms.filter(({ startMs }) => startMs < endMs).map((region) => ({ ...region, endMs: sourceMs(Math.min(endMs, region.endMs)) }))
    const scene = project(shown, { ...over, played: playedUntil(endMs, speed) })
    // Dividing the rate by the speed keeps the frames 1/30 s apart as played: at speed 8 each one
    // advances the source by about 267 ms.
    const [before, last] = run(scene, 30 / speed, endMs - 1).slice(-2)
    const paused = stepCamera(createCameraState(), scene, { stageSize, mask, timeMs: endMs, snap: true })
    // The last step must be under 8 px, so the camera has nearly stopped, and the paused view at
    // the end must lie within 20 px of the last frame.
    expect([apart(before!, last!) < 8, apart(last!, paused) < 20], `cut off at ${endMs} ms`).toEqual([true, true])
  }
})

it('the camera glides into a zoom however fast the clip plays', () => {
  const largestStep = (speed: number) => {
    const frames = run(project([zoom(8000, 60_000)], { played: playedUntil(90_000, speed) }), 30 / speed, 50_000)
    // Without this, a camera that never zoomed in would pass with a largest step of 0.
    expect(frames.at(-1)!.scale).toBeCloseTo(1.8, 1)
    return Math.max(...frames.slice(1).map(({ scale }, index) => scale - frames[index]!.scale))
  }
  // The whole rise is 0.8, so at least three frames must share it, even at speed 30, where one
  // frame spans a second of source.
  expect(Math.max(...[3, 8, 30].map(largestStep))).toBeLessThan(0.3)
})

describe('the path of the camera', () => {
  // The first two zooms are 800 ms apart and connect; the third follows after 3 s, so the camera
  // comes out in between. Together with the circling cursor this covers passing over, following
  // and resting.
  const busy = project(
    [zoom(1000, 4000, { mode: 'auto', depth: 4 }), zoom(4800, 8000, { mode: 'auto', depth: 2 }), zoom(11000, 14000)],
    { cursorTelemetry: circling },
  )

  it('is the same at 24, 30 and 60 frames a second, within a hundredth of a pixel at 1920 by 1080', () => {
    const reference = run(busy, 120, 15000)
    for (const fps of [24, 30, 60]) {
      // The reference has 120 frames a second, so each compared time falls on one of its frames:
      // every fifth at 24, every fourth at 30, every second at 60.
      const distances = run(busy, fps, 15000).map((frame) => apart(frame, reference[Math.round((frame.timeMs * 120) / 1000)]!))
      expect(Math.max(...distances)).toBeLessThan(0.01)
    }
  })

  it('is the same where the media counts in whole microseconds or milliseconds, and where frames are left out', () => {
    // At 1000 frames a second the index of a frame equals its time in milliseconds, so a rounded
    // stamp can be used as the index.
    const everyMs = run(busy, 1000, 15000)
    const inMs = [Math.round, Math.floor].map((stamp) => Math.max(...run(busy, 60, 15000, stamp).map((frame) => apart(frame, everyMs[frame.timeMs]!))))
    expect(Math.max(...inMs)).toBeLessThan(0.05)
    const exact = run(busy, 60, 15000)
    const inUs = run(busy, 60, 15000, (timeMs) => Math.round(timeMs * 1000) / 1000)
    // A pixel where a spring comes to rest: it takes the last two thousandths of a zoom at once.
    expect(Math.max(...inUs.map((frame, index) => apart(frame, exact[index]!)))).toBeLessThan(1.2)
    const state = createCameraState()
    // Three frames are kept and four dropped in turn, so the state must also bridge steps of about
    // 83 ms.
    const late = exact.filter((_, index) => index % 7 < 3)
    expect(Math.max(...late.map((frame) => apart(stepCamera(state, busy, { stageSize, mask, timeMs: frame.timeMs }), frame)))).toBeLessThan(0.01)
  })

  it('has no jumps: its speed changes by little from frame to frame', () => {
    const frames = run(busy, 60, 15000)
    const steps = frames.slice(1).map((frame, index) => apart(frame, frames[index]!))
    // A jerk is the difference between neighbouring steps: the camera may move fast, but not
    // change its speed abruptly.
    const jerks = steps.slice(1).map((step, index) => Math.abs(step - steps[index]!))
    expect(Math.max(...steps)).toBeLessThan(150)
    expect(Math.max(...jerks)).toBeLessThan(40)
  })

  it('repeats the last step for a frame that is drawn again', () => {
    const state = createCameraState()
    const frame = (timeMs: number) => stepCamera(state, busy, { stageSize, mask, timeMs })
    frame(800)
    frame(833)
    const moved = frame(866)
    const { blur } = state
    expect(frame(866)).toEqual(moved)
    // `toBe` asks for the same object: drawing a frame again must not compute a new blur from a
    // step of no length.
    expect(state.blur).toBe(blur)
    // Shows that the camera was moving, so the repeated frame kept a real blur and not an empty
    // one.
    expect(Math.abs(blur.zoomStrength) + Math.hypot(blur.velocity.x, blur.velocity.y)).toBeGreaterThan(0)
  })

  it('glides across a cut instead of jumping with the footage', () => {
    const trim = { id: 'trim-gap-1', startMs: sourceMs(3000), endMs: sourceMs(9000) }
    const scene = project([zoom(1000, 5000)], { trimRegions: [trim] })
    const state = createCameraState()
    // 90 frames lead up to the cut at 3000, and 60 more cover the 2 s after it resumes at 9000.
    const scales = [...Array.from({ length: 90 }, (_, index) => (index * 1000) / 30), ...Array.from({ length: 60 }, (_, index) => 9000 + (index * 1000) / 30)].map(
      (timeMs) => stepCamera(state, scene, { stageSize, mask, timeMs }).scale,
    )
    expect(scales[89]).toBeGreaterThan(1.75)
    // In source time the zoom ended 4 s before this frame, yet the camera may only begin to leave
    // it here.
    expect(scales[90]).toBeGreaterThan(1.7)
    expect(scales.at(-1)).toBe(1)
  })

  it('looks after a jump where playing up to there would have led it', () => {
    const played = createCameraState()
    const focuses = new Map<number, number[]>()
    // Two decimals leave room for the small difference between a played and a sought focus.
    const focusOf = ({ zoom: { focusX, focusY } }: typeof played) => [focusX, focusY].map((value) => Number(value.toFixed(2)))
    for (let frame = 0; frame <= 9 * 60; frame++) {
      stepCamera(played, busy, { stageSize, mask, timeMs: (frame * 1000) / 60 })
      if (frame % 60 === 0) focuses.set(frame / 60, focusOf(played))
    }
    const sought = createCameraState()
    // The seconds go back and forth on one state, so a snap must not depend on where the camera
    // stood before.
    for (const second of [7, 3, 6, 2, 4]) {
      stepCamera(sought, busy, { stageSize, mask, timeMs: second * 1000, snap: true })
      expect(focusOf(sought)).toEqual(focuses.get(second))
    }
  })

  it('looks after a jump into minutes of connected zooms where playing would have led it', () => {
    const wanders: CursorTelemetrySample[] = Array.from({ length: 7500 }, (_, index) => ({
      timeMs: sourceMs(index * 33),
      // A corner is visited in the first minute; afterwards the cursor stays within the middle of what the camera shows.
      cx: index > 900 && index < 1200 ? 0.9 : 0.72,
      cy: index > 900 && index < 1200 ? 0.85 : 0.7,
    }))
    // Pauses of 1 s connect all 24 zooms into one chain. The corner visit, from about 30 to 40 s,
    // lies far back when 200 s is sought, and its effect must have faded as it does in playing.
    const chain = Array.from({ length: 24 }, (_, index) => zoom(index * 10_000, index * 10_000 + 9000, { mode: 'auto' }))
    const scene = project(chain, { cursorTelemetry: wanders, connectZooms: true })
    const played = run(scene, 30, 200_000).at(-1)!
    const sought = stepCamera(createCameraState(), scene, { stageSize, mask, timeMs: played.timeMs, snap: true })
    expect(apart(played, sought)).toBeLessThan(1)
  })

  it('looks after a jump where a short move long ago has led it, however many zooms lie before that one', () => {
    // Pauses of 4 s are too long to connect, so the earlier zooms should have no bearing on the
    // last one.
    const zooms = Array.from({ length: 50 }, (_, index) => zoom(index * 24_000, index * 24_000 + 20_000, { mode: 'auto' }))
    const beginMs = zooms.at(-1)!.startMs
    // The cursor darts to 0.95 and is back at 0.6 within 200 ms, nearly 13 s before the moment
    // sought. A seek that looked back only briefly would miss it.
    const visits = [[0, 0.5], [beginMs + 3000, 0.5], [beginMs + 3100, 0.95], [beginMs + 3200, 0.6]].map(([timeMs, cx]) => ({ timeMs: sourceMs(timeMs!), cx: cx!, cy: 0.5 }))
    const scene = project(zooms, { cursorTelemetry: visits })
    const state = createCameraState()
    // Playing begins 2 s before the last zoom, which covers its rise and spares stepping through
    // the 49 earlier ones.
    for (let timeMs = beginMs - 2000; timeMs <= beginMs + 16_000; timeMs += 20) stepCamera(state, scene, { stageSize, mask, timeMs })
    const sought = createCameraState()
    stepCamera(sought, scene, { stageSize, mask, timeMs: beginMs + 16_000, snap: true })
    expect(sought.zoom.focusX).toBeCloseTo(state.zoom.focusX, 2)
    // A focus still at 0.5 would mean that the short move had left no trace.
    expect(sought.zoom.focusX).toBeGreaterThan(0.55)
  })

  it('stands where it is meant to be while paused, without blur', () => {
    const state = createCameraState()
    // These frames fall in the rise of the first zoom, so the state carries speed and blur when
    // the pause comes.
    for (const timeMs of [1200, 1233, 1266]) stepCamera(state, busy, { stageSize, mask, timeMs })
    const rested = stepCamera(state, busy, { stageSize, mask, timeMs: 2600, snap: true })
    expect(rested.scale).toBeCloseTo(2.2, 1)
    // The leap from 1266 to 2600 is a seek and not a movement, so it must not leave a smear on the
    // still picture.
    expect(state.blur).toMatchObject({ zoomStrength: 0, velocity: { x: 0, y: 0 } })
  })
})
