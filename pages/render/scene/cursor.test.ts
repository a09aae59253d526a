/*
 * Checks the cursor from its recorded samples to the layer that is drawn: reading and looping
 * telemetry, then stepping the motion state through frames and comparing the result with the
 * recorded path. Small builders make samples, projects and frames. A state carries springs and the
 * last place from one frame to the next, so tests of movement reuse one state in time order, while
 * tests of a single moment start with a fresh one.
 */
import { describe, expect, it } from 'vitest'
import type { CursorTelemetrySample } from '../../model/cursor'
import { normalizeCursorTelemetry } from '../../model/cursor-interactions'
import { sampleCursorAt } from '../../model/cursor-path'
import { motionPresets } from '../../model/motion'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { sourceMs } from '../../model/time'
import { clickEffectCircles } from './click-rings'
import { buildLoopedCursorTelemetry } from './cursor-loop'
import type { CursorProject } from './cursor-motion'
import { createCursorMotionState, stepCursor } from './cursor-motion'
import { cursorTypeAt, lastClickAt, nearestSample } from './cursor-samples'

const sample = (timeMs: number, cx: number, cy = cx, over: Partial<CursorTelemetrySample> = {}): CursorTelemetrySample => ({
  timeMs: sourceMs(timeMs),
  cx,
  cy,
  interactionType: 'move',
  ...over,
})

/**
 * The whole video at the reference width, so a fraction times 1920 or 1080 gives the expected
 * pixels, and the resting cursor is 28 pixels high.
 */
const mask = { x: 0, y: 0, width: 1920, height: 1080, sourceCrop: { x: 0, y: 0, width: 1, height: 1 } }
/**
 * Sway and blur are off, so that a test has to ask for them. What is passed in `over` wins over
 * these values.
 */
const project = (cursorTelemetry: CursorTelemetrySample[], over: Partial<CursorProject> = {}): CursorProject => ({
  ...normalizeEditorState({}),
  showCursor: true,
  cursorSize: 1,
  cursorClickBounce: 1,
  cursorClickBounceDuration: 350,
  cursorSway: 0,
  cursorMotionBlur: 0,
  cursorTelemetry,
  ...over,
})
/**
 * The mask grows by the same factor as the length unit, so in reference pixels the picture is 1920
 * by 1080 at every factor.
 */
const frame = (timeMs: number, snap = false, factor = 1) => ({
  timeMs,
  snap,
  lengthFactor: factor,
  mask: { ...mask, width: mask.width * factor, height: mask.height * factor },
})

describe('recorded samples', () => {
  const samples = [sample(0, 0, 0, { cursorType: 'text' }), sample(100, 1, 1, { interactionType: 'click', cursorType: 'pointer' })]

  it('give the place between them, and the nearest one outside', () => {
    expect(sampleCursorAt(samples, 50)).toEqual({ cx: 0.5, cy: 0.5 })
    expect([sampleCursorAt(samples, -9)?.cx, sampleCursorAt(samples, 900)?.cx, sampleCursorAt([], 1)]).toEqual([0, 1, null])
    // 50 is equally near to both samples and gives the earlier one; 51 is 49 ms from the later one
    // and 51 ms from the earlier.
    expect([nearestSample(samples, 50)?.timeMs, nearestSample(samples, 51)?.timeMs]).toEqual([0, 100])
  })

  it('keep the shape through a click and know the last click', () => {
    // The click at 100 carries a pointer shape, yet the text shape before it goes on. Before the
    // first sample there is no shape to take, hence the arrow.
    expect([cursorTypeAt(samples, 200), cursorTypeAt(samples, -1), cursorTypeAt([], 0)]).toEqual(['text', 'arrow', 'arrow'])
    expect([lastClickAt(samples, 99), lastClickAt(samples, 100)?.timeMs]).toEqual([null, 100])
  })
})

describe('a looped take', () => {
  // The hand moves from 0.2 to 0.8 in the first 1500 ms and then stays still up to 3000, so the
  // looped take may spread the movement over the still part.
  const samples = Array.from({ length: 31 }, (_, index) => sample(index * 100, index <= 15 ? 0.2 + index * 0.04 : 0.8))

  it('glides back and rests where it began, its times always growing', () => {
    const looped = buildLoopedCursorTelemetry(samples, 3000)
    const times = looped.map(({ timeMs }) => timeMs)
    // Dropping duplicates and sorting changes nothing only if each time is greater than the one
    // before.
    expect(times).toEqual([...new Set(times)].sort((a, b) => a - b))
    expect(sampleCursorAt(looped, 0)!.cx).toBeCloseTo(0.2)
    // The return begins at 3000 - 670 = 2330 and the glide is over 120 ms before the end, at 2880.
    expect(sampleCursorAt(looped, 2330)!.cx).toBeCloseTo(0.8)
    expect(sampleCursorAt(looped, 2880)!.cx).toBeCloseTo(0.2)
    expect(looped.at(-1)).toMatchObject({ timeMs: 3000, cx: 0.2 })
  })

  it('is left alone when nothing of it is kept', () => {
    // An end of 0 leaves an empty stretch, and from 8000 to 9000 there are no samples. Both give
    // back the very same array, which `toBe` checks.
    expect(buildLoopedCursorTelemetry(samples, 0)).toBe(samples)
    expect(buildLoopedCursorTelemetry(samples, 9000, 8000)).toBe(samples)
    expect(buildLoopedCursorTelemetry([], 100)).toEqual([])
  })
})

describe('the drawn cursor', () => {
  // Steady movement to the right, 0.013 of the width every 33 ms, up to 1947 ms.
  const sweep = Array.from({ length: 60 }, (_, index) => sample(index * 33, 0.1 + index * 0.013, 0.5))

  it('follows its path the same way at 24, 30 and 60 frames a second', () => {
    // Every run ends at exactly 1000 ms, so the last places can be compared directly.
    const ends = [24, 30, 60].map((fps) => {
      const state = createCursorMotionState()
      for (let index = 0; index <= fps; index++) stepCursor(state, project(sweep), frame((index * 1000) / fps))
      return state.layer!.x
    })
    expect(Math.max(...ends) - Math.min(...ends)).toBeLessThan(0.1)
  })

  // The last number is how many pixels the cursor may be off during the drag; the smooth preset is
  // allowed more.
  it.each([
    ['the usual look', {}, 30],
    ['a smooth motion', motionPresets.smooth, 120],
  ])('stays on what it drags and clicks with %s', (_, look, mostInDrags) => {
    const eased = (share: number) => share * share * (3 - 2 * share)
    // A card is taken hold of at 1 s, drawn across half of the picture in 0.8 s, let go; then a checkbox is clicked as soon as the hand is there.
    const hand = Array.from({ length: 400 }, (_, index) => {
      const timeMs = index * 10
      const dragged = eased(Math.min(1, Math.max(0, (timeMs - 1000) / 800)))
      const onward = eased(Math.min(1, Math.max(0, (timeMs - 2000) / 500)))
      return sample(timeMs, 0.2 + 0.5 * dragged - 0.3 * onward, 0.5 + 0.2 * onward, timeMs === 2580 ? { interactionType: 'click' } : {})
    })
    const state = createCursorMotionState()
    // Distance in pixels between the drawn and the recorded place, for each frame of four seconds
    // at 60 frames a second.
    const off = Array.from({ length: 240 }, (_, index) => {
      const timeMs = (index * 1000) / 60
      const { x, y } = stepCursor(state, project(hand, look), frame(timeMs))!
      const { cx, cy } = sampleCursorAt(hand, timeMs)!
      return { timeMs, px: Math.hypot(x - cx * 1920, y - cy * 1080) }
    })
    const most = (fromMs: number, toMs: number) => Math.max(...off.filter(({ timeMs }) => timeMs >= fromMs && timeMs <= toMs).map(({ px }) => px))
    expect(most(1000, 1800)).toBeLessThan(mostInDrags)
    // The one frame in this range is at about 2583 ms, some 3 ms after the click, where the pull
    // towards the recorded place is almost complete.
    expect(most(2570, 2590)).toBeLessThan(5)
  })

  it('sets out for nothing that lies behind a cut', () => {
    // The recorded hand leaves 0.2 after 990 ms, inside the cut that starts at 980. The springs
    // aim ahead of the frame's time, so without the stop at the cut they could set out for 0.9 too
    // early.
    const jumps = [sample(0, 0.2, 0.5), sample(990, 0.2, 0.5), sample(1000, 0.9, 0.5)]
    const state = createCursorMotionState()
    const cut = { trimRegions: [{ id: 'trim-gap-1', startMs: sourceMs(980), endMs: sourceMs(2000) }] }
    for (const timeMs of [800, 850, 900, 950]) expect(stepCursor(state, project(jumps, cut), frame(timeMs))!.x).toBeCloseTo(0.2 * 1920)
  })

  it('jumps after a seek and stays where it was seen when playing stops', () => {
    const state = createCursorMotionState()
    stepCursor(state, project(sweep), frame(0))
    const glided = stepCursor(state, project(sweep), frame(90))!.x
    // Snapping at the time just drawn must not move the cursor to the recorded place, or it would
    // twitch when playing stops.
    expect(stepCursor(state, project(sweep), frame(90, true))!.x).toBe(glided)
    // No snap is asked for here: the leap from 90 to 1500 ms alone has to count as a seek.
    expect(stepCursor(state, project(sweep), frame(1500))!.x).toBeCloseTo(sampleCursorAt(sweep, 1500)!.cx * 1920)
  })

  it('glides on when a frame comes late or its clip runs fast, and jumps only with a cut', () => {
    const after = (times: number[], over: Partial<CursorProject> = {}) => {
      const state = createCursorMotionState()
      for (const timeMs of times) stepCursor(state, project(sweep, over), frame(timeMs))
      return state.layer!.x
    }
    // The yardstick is 60 small steps to 800 ms, against which two steps of 400 ms are measured.
    const smooth = after(Array.from({ length: 61 }, (_, index) => (index * 800) / 60))
    expect(Math.abs(after([0, 400, 800]) - smooth)).toBeLessThan(0.1)
    // The cut lies wholly between the frames at 400 and 800, so the last step crosses it and lands
    // on the recorded place.
    const cut = { trimRegions: [{ id: 'trim-gap-1', startMs: sourceMs(420), endMs: sourceMs(780) }] }
    expect(after([0, 400, 800], cut)).toBeCloseTo(sampleCursorAt(sweep, 800)!.cx * 1920)
  })

  it('dips at a click, then sends out its ring', () => {
    const clicked = [sample(0, 0.5, 0.5, { interactionType: 'click' })]
    const at = (timeMs: number, over: Partial<CursorProject> = {}) =>
      stepCursor(createCursorMotionState(), project(clicked, { cursorClickEffect: 'ripple', ...over }), frame(timeMs))!
    // The bounce is deepest at half of its 350 ms: 1 - sin(π / 2) * 0.08 = 0.92. At both ends the
    // sine is zero and the height is 28 again.
    expect([0, 175, 350].map((timeMs) => at(timeMs).height / 28)).toEqual([1, 0.92, 1].map((scale) => expect.closeTo(scale)))
    // Ten times the bounce would give 1 - 0.8 = 0.2, but the scale stops at 0.72.
    expect(at(175, { cursorClickBounce: 10 }).height / 28).toBeCloseTo(0.72)
    // The ring sets out at 350 / 2 = 175 ms and has to be gone 600 ms later, at 775.
    expect([174, 176, 774, 776].map((timeMs) => at(timeMs).click !== null)).toEqual([false, true, true, false])
    // A cut that ends at 0 does not hold the click at 0, so its ring shows; one that ends at 100
    // does, and the ring is left out.
    const cut = (endMs: number) => [{ id: 'trim-gap-1', startMs: sourceMs(-1), endMs: sourceMs(endMs) }]
    expect([0, 100].map((endMs) => at(200, { trimRegions: cut(endMs) }).click !== null)).toEqual([true, false])
  })

  it('leans into its direction and blurs along it', () => {
    const state = createCursorMotionState()
    // 1920 pixels a second is above the 1400 at which the tilt is full. Without smoothing the
    // cursor sits on the recorded place, which keeps its speed constant.
    const fast = [sample(0, 0, 0.5), sample(1000, 1, 0.5)]
    const moving = project(fast, { cursorSway: 1, cursorMotionBlur: 1, cursorSmoothing: 0 })
    let layer = stepCursor(state, moving, frame(0))!
    for (let timeMs = 16; timeMs < 900; timeMs += 16) layer = stepCursor(state, moving, frame(timeMs))!
    // Full speed straight to the right gives π / 18 * 3 = π / 6.
    expect(layer.rotation).toBeCloseTo(Math.PI / 6, 1)
    // Each 16 ms frame moves 30.72 pixels; times 1000 / 16 * 0.08 that is 153.6.
    expect(layer.blur.velocity.x).toBeCloseTo(1920 * 0.08, 0)
    expect(layer.blur).toMatchObject({ offset: -0.25 })
    // As in a film, where the blur is a smear and no row of cursors.
    expect(Math.hypot(layer.blur.velocity.x, layer.blur.velocity.y) / (layer.blur.kernelSize - 1)).toBeLessThanOrEqual(2)
  })

  it('is hidden when switched off or outside the crop', () => {
    // The crop shows the left twentieth of the video, while the sweep starts at 0.1.
    const cropped = { ...frame(0), mask: { ...mask, sourceCrop: { x: 0, y: 0, width: 0.05, height: 1 } } }
    expect(stepCursor(createCursorMotionState(), project(sweep), cropped)).toBeNull()
    expect(stepCursor(createCursorMotionState(), project(sweep, { showCursor: false }), frame(0))).toBeNull()
    expect(stepCursor(createCursorMotionState(), project([]), frame(0))).toBeNull()
  })

  it('keeps its proportions on a small canvas', () => {
    // Each call has a fresh state, so the cursor is placed directly and no spring blurs the
    // comparison.
    const on = (factor: number) => stepCursor(createCursorMotionState(), project(sweep), frame(500, false, factor))!
    expect(on(0.25).height * 4).toBeCloseTo(on(1).height)
    expect(on(0.25).x * 4).toBeCloseTo(on(1).x)
  })
})

it('a click ring grows from the point and fades', () => {
  expect(clickEffectCircles('ripple', 28, 1, 1, 1)).toEqual([{ radius: 0.5, strokeWidth: 2, alpha: 0.6 }])
  expect(clickEffectCircles('ripple', 28, 0, 1, 1)).toEqual([])
  // Progress runs down from 1 to 0 as the ring ages, so 0.9 is the early ring and 0.2 the late
  // one.
  const [early, late] = [0.9, 0.2].map((progress) => clickEffectCircles('echo', 28, progress, 1, 1)[0]!)
  expect(late!.radius).toBeGreaterThan(early!.radius)
  expect(late!.alpha).toBeLessThan(early!.alpha)
})

it('is not drawn while the hand is beside the filmed window', () => {
  // The hand is inside the window from 100 up to 300 ms.
  const recorded = [sample(0, 0, 0.5, { isOutside: true }), sample(100, 0.1), sample(200, 1, 0.5), sample(300, 1, 0.5, { isOutside: true })]
  const samples = normalizeCursorTelemetry(recorded, 1000)
  const state = createCursorMotionState()
  // Between two samples the earlier one decides: at 50 the cursor is still hidden, at 250 still
  // shown. After the last sample its mark goes on, so 900 is hidden too.
  expect([0, 50, 100, 250, 300, 900].map((timeMs) => stepCursor(state, project(samples), frame(timeMs)) !== null)).toEqual([false, false, true, true, false, false])
})
