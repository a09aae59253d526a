/*
 * Checks how clips and their cuts change the picture, and how CSS gradients and shadow settings
 * become numbers to paint with. Small builders make clips, transitions and effects, from which a
 * resolver is created that answers for a moment on the timeline or in the source recording. The
 * expected moments sit right at the borders, since it matters which side owns the shared instant.
 * Gradients are planned for one fixed size of 200 by 100, so their lines and radii can be worked
 * out by hand.
 */
import { describe, expect, it } from 'vitest'
import type { ClipRegion } from '../../model/clip'
import type { ClipEffect } from '../../model/clip-look'
import { neutralClipEffect } from '../../model/clip-look'
import type { ClipTransition } from '../../model/clip-transition'
import { sourceMs, timelineMs } from '../../model/time'
import { buildClipEffectMatrix, clipEffectBlurPx, clipTransitionLook, createClipLookResolver } from './clip-look-state'
import type { ColorMatrix } from './color-matrix'
import { planCssGradient } from './css-gradient'
import { videoShadowLayers } from '../../model/shadow'

/**
 * A clip's stretch of source follows from its length and speed: 1000 ms at speed 2 from source
 * 5000 reach up to 7000.
 */
const clip = (id: string, startMs: number, endMs: number, source: number, over: Partial<ClipRegion> = {}): ClipRegion => ({
  id,
  startMs: timelineMs(startMs),
  endMs: timelineMs(endMs),
  sourceStartMs: sourceMs(source),
  speed: 1,
  muted: false,
  showSourceAudio: false,
  ...over,
})
/**
 * A transition is tied to the clip after the cut. The duration is part of the id so that two into
 * the same clip stay distinct.
 */
const into = (atClipId: string, durationMs: number, kind: ClipTransition['kind'] = 'fade-black'): ClipTransition => ({
  id: `into-${atClipId}-${durationMs}`,
  atClipId,
  durationMs,
  kind,
})
const effect = (over: Partial<ClipEffect>): ClipEffect => ({ ...neutralClipEffect, ...over })
/**
 * Rows hold five numbers: three colour factors, one for alpha and a constant. The sum starts with
 * the last two, which takes alpha as 1, and the row for alpha itself is not worked out.
 */
const apply = (matrix: ColorMatrix, rgb: number[]) =>
  [0, 5, 10].map((row) => rgb.reduce((sum, value, index) => sum + matrix[row + index]! * value, matrix[row + 3]! + matrix[row + 4]!))

describe('clip looks', () => {
  it('turn colours as their names say', () => {
    const grey = apply(buildClipEffectMatrix(effect({ preset: 'bw' }))!, [1, 0.2, 0.1])
    expect(grey[0]).toBeCloseTo(grey[2]!)
    const warm = apply(buildClipEffectMatrix(effect({ preset: 'warm' }))!, [0.5, 0.5, 0.5])
    expect(warm[0]).toBeGreaterThan(warm[2]! + 0.1)
    expect(apply(buildClipEffectMatrix(effect({ brightness: 1 }))!, [0.1, 0.1, 0.1])[0]).toBeCloseTo(0.35)
  })

  it('need no matrix for a blur alone', () => {
    // Null rather than a matrix that changes nothing, so that the colour step can be left out.
    expect(buildClipEffectMatrix(effect({ blur: 0.5 }))).toBeNull()
    expect(clipEffectBlurPx(effect({ blur: 0.5 }))).toBe(8)
  })

  it('belong to their clip, on both clocks', () => {
    const looks = createClipLookResolver([
      clip('a', 0, 1000, 0),
      clip('b', 1000, 2000, 5000, { speed: 2, effect: effect({ preset: 'sepia' }) }),
    ])
    // A clip owns its first instant but not its end, and past the last clip its look stays.
    expect([500, 1000, 1999, 9000].map((timeMs) => looks.atTimelineMs(timeMs).effect?.preset)).toEqual([undefined, 'sepia', 'sepia', 'sepia'])
    expect([999, 5000, 6999, 8000].map((timeMs) => looks.atSourceMs(timeMs).effect?.preset)).toEqual([undefined, 'sepia', 'sepia', 'sepia'])
    // A transition into a clip that does not exist is dropped, and a clip without an effect adds
    // nothing.
    expect(createClipLookResolver([clip('a', 0, 1000, 0)], [into('gone', 600)]).isEmpty).toBe(true)
  })
})

describe('transitions', () => {
  // The middle clip lasts only 600 ms, so a transition can reach at most 300 ms into it from
  // either cut.
  const clips = [clip('a', 0, 10_000, 0), clip('b', 10_000, 10_600, 20_000), clip('c', 10_600, 20_000, 30_000)]

  it('straddle their cut and reach no further than the middle of a clip', () => {
    // With two for the same cut, the one of 2000 ms counts here. It starts its full half of 1000
    // ms before the cut, at 9000, but ends 300 ms after it, at 10300, where the intensity has just
    // come down to 0.
    const { atTimelineMs } = createClipLookResolver(clips, [into('b', 300), into('b', 2000)])
    expect(atTimelineMs(8999).transition).toBeNull()
    expect(atTimelineMs(9500).transition).toMatchObject({ side: 'out', sideProgress: 0.5, intensity: 0.5 })
    expect(atTimelineMs(10_000).transition).toMatchObject({ side: 'in', sideProgress: 0, intensity: 1 })
    expect(atTimelineMs(10_300).transition).toMatchObject({ intensity: 0 })
    expect(atTimelineMs(10_301).transition).toBeNull()
  })

  it('begin in the clip before, also when there is room between the two on the timeline', () => {
    const { atSourceMs } = createClipLookResolver([clip('a', 0, 1000, 0), clip('b', 3000, 4000, 5000)], [into('b', 600)])
    // Half of the 600 ms lies at the end of the first clip, from source 700 on, and the other half
    // starts with the second clip at source 5000. The gap on the timeline takes none of it.
    expect([699, 850, 999, 5000].map((timeMs) => atSourceMs(timeMs).transition)).toEqual([
      null, expect.objectContaining({ side: 'out', sideProgress: 0.5 }), expect.objectContaining({ side: 'out' }), expect.objectContaining({ side: 'in', intensity: 1 }),
    ])
  })

  it('follow one another, the earlier one keeping the instant that they share', () => {
    const { atTimelineMs } = createClipLookResolver(clips, [into('b', 2000, 'blur'), into('c', 2000, 'slide')])
    // Blur ends at 10300, the very instant at which slide begins, 300 ms before its cut at 10600.
    expect([10_300, 10_301, 10_600].map((timeMs) => atTimelineMs(timeMs).transition?.kind)).toEqual(['blur', 'slide', 'slide'])
  })

  it('slide the old view out to the left and the new one in from the right', () => {
    const slide = (side: 'out' | 'in', sideProgress: number) => clipTransitionLook({ kind: 'slide', intensity: 1, side, sideProgress }).offsetX
    // Adding 0 turns a negative zero into a plain one, which `toEqual` would otherwise tell apart.
    expect([slide('out', 0), slide('out', 1), slide('in', 0), slide('in', 1)].map((value) => value + 0)).toEqual([0, -1, 1, 0])
  })
})

describe('gradients', () => {
  const size = { width: 200, height: 100 }
  const plan = (value: string) => planCssGradient(value, size)

  // An angled line is as long as the corners need: at 45 degrees it runs 75 pixels each way from
  // the centre (100, 50), and so beyond the box.
  it.each([
    ['linear-gradient(to right, #4facfe 0%, #00f2fe 100%)', { x0: 0, y0: 50, x1: 200, y1: 50 }],
    ['linear-gradient(#000, #fff)', { x0: 100, y0: 0, x1: 100, y1: 100 }],
    ['linear-gradient(to top, red, blue)', { x0: 100, y0: 100, x1: 100, y1: 0 }],
    ['linear-gradient(45deg, red, blue)', { x0: 25, y0: 125, x1: 175, y1: -25 }],
    ['linear-gradient( 0.25turn, red, blue)', { x0: 0, y0: 50, x1: 200, y1: 50 }],
  ])('%s runs as a page would draw it', (value, line) => {
    const drawn = plan(value) as unknown as Record<string, number>
    for (const [key, expected] of Object.entries(line)) expect(drawn[key]).toBeCloseTo(expected)
  })

  it('keep colours whole and stops in place', () => {
    // Commas inside brackets do not part stops. The middle one has no place of its own and gets
    // the mean of its neighbours, (9.4 + 86.3) / 2 = 47.85 percent.
    expect(plan('linear-gradient( 90deg,  rgba(1,2,3,0.5) 9.4%, rgba(253, 129, 82, 1), hsl(0 50% 50%) 86.3% )')?.stops).toEqual([
      { color: 'rgba(1,2,3,0.5)', offset: 0.094 },
      { color: 'rgba(253, 129, 82, 1)', offset: expect.closeTo(0.4785) },
      { color: 'hsl(0 50% 50%)', offset: expect.closeTo(0.863) },
    ])
  })

  it('run from a corner and past their own end', () => {
    const radial = plan('radial-gradient( circle farthest-corner at 10% 20%, rgba(2,37,78,1) 0%, rgba(85,245,221,1) 125% )')
    // The corner farthest from (20, 20) is 180 across and 80 down. A canvas gradient takes no
    // offset above 1, so the radius grows by 1.25 and the stop at 125 percent becomes 1.
    const radius = Math.hypot(180, 80) * 1.25
    expect(radial).toMatchObject({ kind: 'radial', x: 20, y: 20, radiusX: expect.closeTo(radius), radiusY: expect.closeTo(radius) })
    expect(radial?.stops.at(-1)?.offset).toBe(1)
    // Without a shape it is an ellipse through the corners: half of each side times the square
    // root of 2.
    expect(plan('radial-gradient(red, blue)')).toMatchObject({ x: 100, y: 50, radiusX: expect.closeTo(141.42), radiusY: expect.closeTo(70.71) })
  })

  it('are nothing without colours, nor when reading them would hold up the page', () => {
    expect([plan('linear-gradient()'), plan('#fff'), plan('linear-gradient(to right)')]).toEqual([null, null, null])
    // A long run of near matches, on which a backtracking pattern would take far too long. The
    // answer has to be null, and soon.
    expect(plan(`linear-gradient(90deg, red${'\t.px'.repeat(2000)}-, blue)`)).toBeNull()
  })
})

it('shadows weaken and shrink together, and with the canvas', () => {
  // No strength gives no layers at all, not invisible ones.
  expect(videoShadowLayers(0, 1)).toEqual([])
  expect(videoShadowLayers(0.5, 0.5)[0]).toEqual({ offsetY: 3, blur: 12, alpha: 0.35 })
})
