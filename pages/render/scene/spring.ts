import { clampFinite } from '../../model/values'

/** One damped spring; its owner keeps one per moving value and steps it once per rendered moment. */
export interface SpringState {
  value: number
  /** Value units per second. */
  velocity: number
  /** False until the first step, which jumps straight to the target. */
  initialized: boolean
}

export interface SpringConfig {
  stiffness: number
  damping: number
  mass: number
  /** The spring may come to rest nearer to its target than this. */
  restDelta?: number
  /** The spring may come to rest when slower than this, in units per second. */
  restSpeed?: number
}

/** What the user turns in the motion settings; each multiplier acts within 0.25 to 3. */
export interface SpringTuning {
  stiffnessMultiplier?: number
  dampingMultiplier?: number
  massMultiplier?: number
}

const defaultStepMs = 1000 / 60
const longestStepMs = 80
const shortestStepMs = 1

export function createSpringState(value = 0): SpringState {
  return { value, velocity: 0, initialized: false }
}

export function resetSpringState(state: SpringState, value?: number): void {
  if (typeof value === 'number') state.value = value
  state.velocity = 0
  state.initialized = false
}

/** The step that a spring takes for an elapsed time: unusable times count as one frame at 60 a second. */
export function springStepMs(elapsedMs: number): number {
  if (!Number.isFinite(elapsedMs) || elapsedMs <= 0) return defaultStepMs
  return Math.min(longestStepMs, Math.max(shortestStepMs, elapsedMs))
}

/** Moves the spring towards its target by one frame and answers the new value. */
export function stepSpring(state: SpringState, target: number, stepMs: number, config: SpringConfig): number {
  if (isAtRest(state, target, config)) return settle(state, target)
  return advanceSpring(state, target, springStepMs(stepMs), config)
}

/**
 * The same for a time of any length. The motion is the closed-form solution of the damped oscillator, so it does not
 * depend on how a span of time is cut into steps, as long as the spring comes to rest only where the span ends.
 */
export function advanceSpring(state: SpringState, target: number, elapsedMs: number, config: SpringConfig, mayRest = true): number {
  if (!state.initialized || !Number.isFinite(state.value)) return settle(state, target)
  const seconds = elapsedMs / 1000
  const position = springPosition(state, target, seconds, config)
  const overdamped = config.damping >= 2 * Math.sqrt(config.stiffness * config.mass)
  const crossed = state.value <= target ? position > target : position < target
  if (overdamped && crossed) return settle(state, target)

  const velocity = (springPosition(state, target, seconds + 1e-4, config) - springPosition(state, target, seconds - 1e-4, config)) / 2e-4
  state.value = position
  state.velocity = velocity
  return mayRest && isAtRest(state, target, config) ? settle(state, target) : position
}

const isAtRest = ({ initialized, value, velocity }: SpringState, target: number, { restDelta = 5e-4, restSpeed = 0.02 }: SpringConfig) =>
  initialized && Math.abs(target - value) <= restDelta && Math.abs(velocity) <= restSpeed

function settle(state: SpringState, target: number): number {
  state.value = target
  state.velocity = 0
  state.initialized = true
  return target
}

function springPosition(state: SpringState, target: number, seconds: number, config: SpringConfig): number {
  const { stiffness, damping, mass } = config
  const frequency = Math.sqrt(stiffness / mass)
  const ratio = damping / (2 * Math.sqrt(stiffness * mass))
  const distance = target - state.value
  const approach = -state.velocity
  const decay = Math.exp(-ratio * frequency * seconds)

  if (ratio < 1) {
    const damped = frequency * Math.sqrt(1 - ratio * ratio)
    const swing = ((approach + ratio * frequency * distance) / damped) * Math.sin(damped * seconds)
    return target - decay * (swing + distance * Math.cos(damped * seconds))
  }
  if (ratio === 1) return target - decay * (distance + (approach + frequency * distance) * seconds)

  const damped = frequency * Math.sqrt(ratio * ratio - 1)
  const angle = Math.min(damped * seconds, 300)
  const pull = (approach + ratio * frequency * distance) * Math.sinh(angle)
  return target - (decay * (pull + damped * distance * Math.cosh(angle))) / damped
}

const nearInstant: SpringConfig = { stiffness: 1000, damping: 100, mass: 1, restDelta: 1e-4, restSpeed: 0.001 }

/** The camera's spring for a smoothness of 0 (at once) to 1 (slow). */
export function getCameraSpringConfig(zoomSmoothness = 0.5, tuning?: SpringTuning): SpringConfig {
  const smoothness = clampFinite(zoomSmoothness, 0, 1)
  if (smoothness === 0) return applySpringTuning(nearInstant, tuning)
  // Stiffness times mass stays constant: smoothness changes the pace, never the amount of swing.
  const pace = 2 * smoothness
  return applySpringTuning(
    { stiffness: 100 / pace, damping: 21, mass: pace, restDelta: 5e-4, restSpeed: 0.015 },
    tuning,
  )
}

/** The cursor's spring for a smoothing of 0 (none) to 2. */
export function getCursorSpringConfig(smoothing: number, tuning?: SpringTuning): SpringConfig {
  const amount = clampFinite(smoothing, 0, 2)
  if (amount === 0) return applySpringTuning(nearInstant, tuning)
  const rest = { restDelta: 2e-4, restSpeed: 0.01 }
  if (amount <= 0.5) {
    const share = amount / 0.5
    return applySpringTuning(
      { stiffness: 1.12 * (760 - 420 * share), damping: 34 + 24 * share, mass: 0.85 + 0.55 * share, ...rest },
      tuning,
    )
  }
  const share = Math.min(1, (amount - 0.5) / 1.5)
  return applySpringTuning(
    { stiffness: 1.12 * (340 - 180 * share), damping: 58 + 22 * share, mass: 1.35 + 0.45 * share, ...rest },
    tuning,
  )
}

function applySpringTuning(config: SpringConfig, tuning: SpringTuning = {}): SpringConfig {
  return {
    ...config,
    stiffness: config.stiffness * multiplier(tuning.stiffnessMultiplier),
    damping: config.damping * multiplier(tuning.dampingMultiplier),
    mass: config.mass * multiplier(tuning.massMultiplier),
  }
}

function multiplier(value: number | undefined): number {
  return value === undefined || !Number.isFinite(value) ? 1 : clampFinite(value, 0.25, 3)
}
