/*
 * Puts stepSpring through single steps and long runs, and looks at the configs that the camera and
 * the cursor pass to it. Each case builds its own state object, so nothing carries over between
 * cases. States made by hand set `initialized`, because an uninitialized spring would jump to its
 * target instead of moving.
 */
import { describe, expect, it } from 'vitest'
import { createSpringState, getCameraSpringConfig, getCursorSpringConfig, stepSpring } from './spring'

/**
 * Answers where a spring from 0 towards 100 stands after `totalMs`. The margin of 1e-6 keeps a
 * rounding error in `at` from adding a step.
 */
const move = (totalMs: number, stepMs: number, config = getCameraSpringConfig(0.5)) => {
  const spring = createSpringState(0)
  spring.initialized = true
  for (let at = 0; at < totalMs - 1e-6; at += stepMs) stepSpring(spring, 100, stepMs, config)
  return spring.value
}

describe('the spring', () => {
  it('jumps to its target on the first step and when its value is unusable', () => {
    const spring = createSpringState(3)
    expect(stepSpring(spring, 7, 16, getCameraSpringConfig())).toBe(7)
    spring.value = NaN
    expect(stepSpring(spring, 9, 16, getCameraSpringConfig())).toBe(9)
  })

  it('arrives at the same place however its time is cut into steps', () => {
    // Three steps of 80 ms against 24 of 10 ms.
    expect(move(240, 80)).toBeCloseTo(move(240, 10), 1)
    expect(move(240, 40)).toBeCloseTo(move(240, 5), 1)
  })

  it.each([
    ['an unusable time counts as one frame', NaN, 1000 / 60],
    ['so does none', 0, 1000 / 60],
    ['a long pause counts as 80 ms', 500, 80],
  ])('%s', (_, given, meant) => {
    const steps = [given, meant].map((stepMs) => {
      const spring = { value: 0, velocity: 0, initialized: true }
      return stepSpring(spring, 1, stepMs, getCameraSpringConfig())
    })
    // Exact equality holds because both times become the same number before any motion is
    // computed.
    expect(steps[0]).toBe(steps[1])
  })

  it('never overshoots when critically damped or more, and settles exactly', () => {
    // Damping against the critical value: 21 to 20, 58 to about 46, 80 to about 36.
    for (const config of [getCameraSpringConfig(1), getCursorSpringConfig(0.5), getCursorSpringConfig(2)]) {
      // At this speed the first config would pass 1, so the step that crosses it has to settle
      // there.
      const spring = { value: 0, velocity: 40, initialized: true }
      let before = 0
      for (let step = 0; step < 2000; step++) {
        const value = stepSpring(spring, 1, 16, config)
        expect(value).toBeLessThanOrEqual(1)
        expect(value).toBeGreaterThanOrEqual(before)
        before = value
      }
      // Decay alone only comes near the target; exact values show that the spring was set to rest.
      expect(spring).toMatchObject({ value: 1, velocity: 0 })
    }
  })

  it('reads multipliers within their range', () => {
    const plain = getCursorSpringConfig(0.5)
    // 10 is cut to 3, 0 is raised to 0.25, and NaN leaves the mass as it is.
    const tuned = getCursorSpringConfig(0.5, { stiffnessMultiplier: 10, dampingMultiplier: 0, massMultiplier: NaN })
    expect(tuned).toMatchObject({ stiffness: plain.stiffness * 3, damping: plain.damping * 0.25, mass: plain.mass })
  })
})
