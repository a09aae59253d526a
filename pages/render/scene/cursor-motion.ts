import type { CursorShape, CursorTelemetrySample } from '../../model/cursor'
import type { CursorPoint } from '../../model/cursor-path'
import { projectCursorIntoCrop, sampleCursorAt, sampleIndexAt } from '../../model/cursor-path'
import type { CursorSettings } from '../../model/editor-state'
import type { TrimRegion } from '../../model/region'
import type { ClickCircle } from './click-rings'
import { clickEffectCircles } from './click-rings'
import type { CursorSnapshot } from './cursor-point'
import { getCursorPackScale } from './cursor-styles'
import { cursorTypeAt, lastClickAt } from './cursor-samples'
import { smoothStep } from './easing'
import type { MaskRect, Rect } from './layout'
import { playedSteps, playsThrough, upToCut } from './played-steps'
import { spanIndex } from './span-index'
import type { Point } from '../../model/rounded-rect'
import type { SpringState, SpringTuning } from './spring'
import { advanceSpring, createSpringState, getCursorSpringConfig, resetSpringState, springStepMs, stepSpring } from './spring'

/** The drawn cursor at one moment, in canvas pixels before the camera. */
export interface CursorLayer {
  x: number
  y: number
  /** Height of the cursor's picture; its width follows from the picture. */
  height: number
  shape: CursorShape
  style: string
  /** Radians. */
  rotation: number
  alpha: number
  /** Canvas pixels below the cursor. */
  shadowOffset: number
  blur: CursorBlur
  click: { x: number; y: number; color: string; circles: ClickCircle[] } | null
  /** The smoothed place as fractions of the shown part of the video. */
  snapshot: CursorSnapshot
}

export interface CursorBlur {
  velocity: Point
  kernelSize: number
  offset: number
}

const noCursorBlur: Readonly<CursorBlur> = Object.freeze({
  velocity: Object.freeze({ x: 0, y: 0 }),
  kernelSize: 5,
  offset: 0,
})

/** The cursor's height on a video as wide as the reference canvas, at a cursor size of 1. */
const defaultCursorHeight = 28
const cursorAlpha = 0.95
const smallestMaskShare = 0.55
const shadowOffset = 2
/** This long before and after a click the cursor comes to the recorded place, and leaves it. */
const clickReachMs = 300
/** A longer blur has its copies further apart; at such speeds nobody can tell. */
export const mostBlurCopies = 127
/** The cursor tilts fully from this speed on, in pixels a second at the reference canvas. */
const fullSwaySpeed = 1400

/** Position of the cursor after its spring, as fractions of the shown part of the video. */
class SmoothedCursorState {
  x = 0.5
  y = 0.5
  trail: { x: number; y: number }[] = []
  initialized = false
  lastTimeMs: number | null = null
  private readonly xSpring = createSpringState(0.5)
  private readonly ySpring = createSpringState(0.5)

  constructor(
    public smoothingFactor: number,
    public springTuning: SpringTuning = {},
    readonly trailLength = 0,
  ) {}

  /**
   * Follows a moving point to a frame's time, the same way at every frame rate. The whole path is known: the springs aim at
   * where the point will be when they arrive, so that the cursor stays on what it holds. They never look beyond a cut.
   */
  follow(pointAt: (timeMs: number) => CursorPoint, timeMs: number, removed: readonly TrimRegion[]): void {
    const last = this.lastTimeMs
    if (!this.initialized || this.smoothingFactor <= 0 || last === null || timeMs < last) {
      const { cx, cy } = pointAt(timeMs)
      this.snapTo(cx, cy, timeMs)
      return
    }
    this.lastTimeMs = timeMs
    this.remember()
    const config = getCursorSpringConfig(this.smoothingFactor, this.springTuning)
    const lateMs = (1000 * config.damping) / config.stiffness
    playedSteps([], last, timeMs, (aimMs, elapsedMs, arrives) => {
      const { cx, cy } = pointAt(upToCut(removed, aimMs, aimMs + lateMs))
      this.x = advanceSpring(this.xSpring, cx, elapsedMs, config, arrives)
      this.y = advanceSpring(this.ySpring, cy, elapsedMs, config, arrives)
    })
  }

  snapTo(x: number, y: number, timeMs: number): void {
    for (const [spring, value] of [[this.xSpring, x], [this.ySpring, y]] as const) {
      resetSpringState(spring, value)
      spring.initialized = true
    }
    this.x = x
    this.y = y
    this.trail = []
    this.initialized = true
    this.lastTimeMs = timeMs
  }

  reset(): void {
    this.initialized = false
    this.lastTimeMs = null
    this.trail = []
    resetSpringState(this.xSpring, this.x)
    resetSpringState(this.ySpring, this.y)
  }

  private remember(): void {
    if (this.trailLength > 0) this.trail = [{ x: this.x, y: this.y }, ...this.trail].slice(0, this.trailLength)
  }
}

/** What the cursor carries from frame to frame. */
export interface CursorMotionState {
  smoothed: SmoothedCursorState
  /** The last drawn place in pixels of the reference canvas. */
  lastPoint: Point | null
  lastTimeMs: number | null
  sway: SpringState
  layer: CursorLayer | null
}

export const createCursorMotionState = (): CursorMotionState => ({
  smoothed: new SmoothedCursorState(0),
  lastPoint: null,
  lastTimeMs: null,
  sway: createSpringState(0),
  layer: null,
})

export interface CursorProject extends CursorSettings {
  cursorTelemetry: readonly CursorTelemetrySample[]
  /** Left-out footage: behind a cut the cursor stands where that footage has it. */
  trimRegions: readonly TrimRegion[]
}

export interface CursorFrame {
  mask: MaskRect
  timeMs: number
  /** Canvas pixels for one pixel of the reference canvas. */
  lengthFactor: number
  /** Jumps to the recorded place: while paused and after a seek. */
  snap?: boolean
}

/** The cursor's height on the canvas while nothing is pressed. */
export const restingCursorHeight = ({ cursorSize, cursorStyle }: CursorSettings, mask: Rect, unit: number): number =>
  defaultCursorHeight * cursorSize * Math.max(smallestMaskShare, mask.width / unit / 1920) * getCursorPackScale(cursorStyle) * unit

/** Moves the cursor on to a frame's time; null while it is hidden or outside the shown part of the video. */
export function stepCursor(state: CursorMotionState, project: CursorProject, frame: CursorFrame): CursorLayer | null {
  const { timeMs, mask, lengthFactor: unit } = frame
  const samples = project.cursorTelemetry
  const target = project.showCursor && mask.width > 0 && mask.height > 0 && unit > 0 ? recordedPoint(samples, timeMs, mask) : null
  if (!target?.visible) return hideCursor(state)

  const again = state.lastTimeMs !== null && Math.abs(timeMs - state.lastTimeMs) < 1e-4
  if (again && !frame.snap && state.layer) return state.layer

  const { smoothed } = state
  smoothed.smoothingFactor = project.cursorSmoothing
  smoothed.springTuning = {
    stiffnessMultiplier: project.cursorSpringStiffnessMultiplier,
    dampingMultiplier: project.cursorSpringDampingMultiplier,
    massMultiplier: project.cursorSpringMassMultiplier,
  }
  // However late a frame comes and however fast its clip runs, the cursor glides on to it; a cut or a jump is no movement.
  const snapped = Boolean(frame.snap) || (state.lastTimeMs !== null && !playsThrough(project.trimRegions, state.lastTimeMs, timeMs))
  // The same frame drawn once more, as when playing stops, keeps the cursor where the eye last saw it.
  if (snapped && !(again && state.lastPoint)) smoothed.snapTo(target.cx, target.cy, timeMs)
  else if (!snapped) smoothed.follow((atMs) => recordedPoint(samples, atMs, mask) ?? target, timeMs, project.trimRegions)

  // From here on in pixels of the reference canvas, so that speeds and sizes mean the same on every canvas.
  const area = inReferencePixels(mask, unit)
  const exact = nearnessOfClick(samples, timeMs)
  const place = { cx: smoothed.x + (target.cx - smoothed.x) * exact, cy: smoothed.y + (target.cy - smoothed.y) * exact }
  const point = { x: area.x + place.cx * area.width, y: area.y + place.cy * area.height }
  const size = restingCursorHeight(project, mask, unit) / unit

  const clicked = lastClickAt(samples, timeMs)
  // Behind a cut nothing tells of a click that was cut out.
  const isSeen = clicked && !spanIndex(project.trimRegions).at(clicked.timeMs)
  const age = isSeen ? timeMs - clicked.timeMs : Infinity
  const bounceMs = project.cursorClickBounceDuration
  const bounce = age <= bounceMs ? 1 - age / bounceMs : 0
  const bounceScale = Math.max(0.72, 1 - Math.sin(bounce * Math.PI) * 0.08 * project.cursorClickBounce)

  const layer: CursorLayer = {
    x: point.x * unit,
    y: point.y * unit,
    height: size * bounceScale * unit,
    shape: cursorTypeAt(samples, timeMs),
    style: project.cursorStyle,
    rotation: stepSway(state, project, point, timeMs, snapped),
    alpha: cursorAlpha,
    shadowOffset: shadowOffset * unit,
    blur: cursorBlur(state, project.cursorMotionBlur, point, timeMs, snapped, unit),
    click: null,
    snapshot: { ...place, trail: smoothed.trail.map(({ x, y }) => ({ cx: x, cy: y })) },
  }

  // The ring starts when the bounce is deepest.
  const ringAge = age - bounceMs / 2
  const ringMs = project.cursorClickEffectDurationMs
  const ring = ringAge >= 0 && ringAge <= ringMs ? 1 - ringAge / ringMs : 0
  const circles = clickEffectCircles(
    project.cursorClickEffect,
    size,
    ring,
    project.cursorClickEffectScale,
    project.cursorClickEffectOpacity,
  )
  if (clicked && circles.length > 0) {
    const at = projectCursorIntoCrop(clicked, mask.sourceCrop)
    layer.click = {
      x: at.visible ? mask.x + at.cx * mask.width : layer.x,
      y: at.visible ? mask.y + at.cy * mask.height : layer.y,
      color: project.cursorClickEffectColor,
      circles: circles.map(({ radius, strokeWidth, alpha }) => ({
        radius: radius * unit,
        strokeWidth: strokeWidth === null ? null : strokeWidth * unit,
        alpha,
      })),
    }
  }

  state.lastPoint = point
  state.lastTimeMs = timeMs
  state.layer = layer
  return layer
}

export function resetCursorMotion(state: CursorMotionState): void {
  hideCursor(state)
  state.smoothed.reset()
}

function hideCursor(state: CursorMotionState): null {
  state.lastPoint = null
  state.lastTimeMs = null
  state.layer = null
  resetSpringState(state.sway, 0)
  return null
}

/** From 0 to 1 at the very moment of a click: however smooth the motion, the cursor is then on what it clicks. */
function nearnessOfClick(samples: readonly CursorTelemetrySample[], timeMs: number): number {
  let nearest = Infinity
  for (let click = lastClickAt(samples, timeMs + clickReachMs); click && click.timeMs > timeMs - clickReachMs; click = lastClickAt(samples, click.timeMs - 1)) {
    nearest = Math.min(nearest, Math.abs(click.timeMs - timeMs))
  }
  return smoothStep(Math.max(0, 1 - nearest / clickReachMs))
}

function recordedPoint(samples: readonly CursorTelemetrySample[], timeMs: number, mask: MaskRect) {
  const point = sampleCursorAt(samples, timeMs)
  if (!point) return null
  const projected = projectCursorIntoCrop(point, mask.sourceCrop)
  return samples[Math.max(0, sampleIndexAt(samples, timeMs))]!.isOutside ? { ...projected, visible: false } : projected
}

const inReferencePixels = (rect: Rect, unit: number): Rect => ({
  x: rect.x / unit,
  y: rect.y / unit,
  width: rect.width / unit,
  height: rect.height / unit,
})

/** The cursor leans into its direction and springs back when it stops. */
function stepSway(state: CursorMotionState, project: CursorSettings, point: Point, timeMs: number, snapped: boolean): number {
  const stepMs = snapped || state.lastTimeMs === null ? 1000 / 60 : Math.max(1, timeMs - state.lastTimeMs)
  const base = getCursorSpringConfig(Math.min(2, Math.max(0.15, 0.7 * project.cursorSmoothing + 0.18)), {
    stiffnessMultiplier: project.cursorSpringStiffnessMultiplier,
    dampingMultiplier: project.cursorSpringDampingMultiplier,
    massMultiplier: project.cursorSpringMassMultiplier,
  })
  const target = snapped || !state.lastPoint ? 0 : swayTarget(state.lastPoint, point, stepMs, project.cursorSway)
  const rotation = stepSpring(state.sway, target, stepMs, {
    ...base,
    damping: base.damping * 0.9,
    mass: Math.max(0.55, 0.8 * base.mass),
    restDelta: 5e-4,
    restSpeed: 0.02,
  })
  return target === 0 && Math.abs(rotation) < 1e-4 ? 0 : rotation
}

function swayTarget(from: Point, to: Point, stepMs: number, sway: number): number {
  const dx = to.x - from.x
  const dy = to.y - from.y
  const distance = Math.hypot(dx, dy)
  if (sway <= 0 || !(distance >= 0.01)) return 0
  const speed = Math.min(1, distance / (springStepMs(stepMs) / 1000) / fullSwaySpeed)
  const direction = Math.min(1, Math.max(-1, (dx + 0.65 * dy) / distance))
  return direction * speed * (Math.PI / 18) * sway * 3
}

function cursorBlur(
  state: CursorMotionState,
  amount: number,
  point: Point,
  timeMs: number,
  snapped: boolean,
  unit: number,
): CursorBlur {
  if (snapped || amount <= 0 || !state.lastPoint || state.lastTimeMs === null) return noCursorBlur
  const gain = (1000 / Math.max(1, timeMs - state.lastTimeMs)) * amount * 0.08
  const velocity = { x: (point.x - state.lastPoint.x) * gain, y: (point.y - state.lastPoint.y) * gain }
  const speed = Math.hypot(velocity.x, velocity.y)
  if (speed <= 0.05) return noCursorBlur
  return {
    velocity: { x: velocity.x * unit, y: velocity.y * unit },
    // Copies further apart than two pixels are seen one by one. The number has to be odd.
    kernelSize: Math.min(mostBlurCopies, Math.max(5, 2 * Math.ceil((speed * unit) / 4) + 1)),
    offset: speed > 0.5 ? -0.25 : 0,
  }
}

/** The sway slider shows half of what is stored. */
export const swaySliderValue = (sway: number): number => sway / 2
