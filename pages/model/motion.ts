/*
 * Defines how the zoom camera and the cursor move: the easing names, the tuning of the motion blur
 * and two ready-made presets. The "focused" preset also supplies defaults to the number table of
 * the editor state, so changing it changes what an empty state starts with. The normalisers accept
 * unknown stored values and return a known easing or a complete tuning.
 */
import { frozen } from './frozen'
import { clampOrDefault, oneOfOrDefault, recordOrEmpty } from './values'

/**
 * Stored easings are checked against this list, and the type is derived from it. The older name
 * "kestova" is absent and is translated before the check.
 */
const zoomEasings = frozen(['tavrix', 'glide', 'smooth', 'snappy', 'linear'])
export type ZoomEasing = (typeof zoomEasings)[number]

/** Thresholds and limits of the blur while the camera moves. Never written to project files or preferences. */
export interface ZoomMotionBlurTuning {
  /** Stage pixels per second. */
  readonly panVelocityThreshold: number
  readonly zoomVelocityThreshold: number
  readonly maxDirectionalBlurPx: number
  readonly maxRadialBlurStrength: number
  /**
   * Both response rates have a lower bound of 1, so they cannot be normalised to zero; the other
   * tuning values can.
   */
  readonly panResponsePerSecond: number
  readonly zoomResponsePerSecond: number
  readonly zoomSafeZoneRadiusPx: number
}

/**
 * Each value also replaces a missing stored one, so it should lie within its range in the table
 * below.
 */
export const defaultZoomMotionBlurTuning: ZoomMotionBlurTuning = frozen({
  panVelocityThreshold: 0,
  zoomVelocityThreshold: 0,
  maxDirectionalBlurPx: 41.8,
  maxRadialBlurStrength: 1,
  panResponsePerSecond: 11,
  zoomResponsePerSecond: 9,
  zoomSafeZoneRadiusPx: 6,
})

/**
 * Needs the same keys as `ZoomMotionBlurTuning`, because the normaliser looks up range and default
 * by one key.
 */
const zoomMotionBlurTuningRanges = frozen({
  panVelocityThreshold: { min: 0, max: 240 },
  zoomVelocityThreshold: { min: 0, max: 0.4 },
  maxDirectionalBlurPx: { min: 0, max: 96 },
  maxRadialBlurStrength: { min: 0, max: 1.5 },
  panResponsePerSecond: { min: 1, max: 30 },
  zoomResponsePerSecond: { min: 1, max: 30 },
  zoomSafeZoneRadiusPx: { min: 0, max: 80 },
})

/**
 * This and the zoom-out duration lie within the 60 to 4000 that the number table of the state
 * allows.
 */
export const smoothZoomInDurationMs = 1522.575
export const smoothZoomOutDurationMs = 1015.05
const defaultClickBounceDurationMs = 350

/**
 * The two presets differ only in name, zoom durations and the stiffness and damping of the cursor
 * spring; the remaining numbers are equal.
 */
export interface MotionPreset {
  readonly id: 'focused' | 'smooth'
  readonly label: string
  readonly zoomSmoothness: number
  readonly zoomInDurationMs: number
  readonly zoomOutDurationMs: number
  readonly cursorSize: number
  readonly cursorSmoothing: number
  readonly cursorSpringStiffnessMultiplier: number
  readonly cursorSpringDampingMultiplier: number
  readonly cursorSpringMassMultiplier: number
  readonly cursorMotionBlur: number
  readonly cursorClickBounce: number
  readonly cursorClickBounceDuration: number
}

/** "focused" is what a new project starts with. */
export const motionPresets: Readonly<Record<MotionPreset['id'], MotionPreset>> = frozen({
  focused: {
    id: 'focused',
    label: 'Focused',
    zoomSmoothness: 0.5,
    zoomInDurationMs: 200,
    zoomOutDurationMs: 200,
    cursorSize: 2.5,
    cursorSmoothing: 0.67,
    cursorSpringStiffnessMultiplier: 1.35,
    cursorSpringDampingMultiplier: 0.79,
    cursorSpringMassMultiplier: 1.29,
    cursorMotionBlur: 0.4,
    cursorClickBounce: 3.5,
    cursorClickBounceDuration: defaultClickBounceDurationMs,
  },
  smooth: {
    id: 'smooth',
    label: 'Smooth',
    zoomSmoothness: 0.5,
    zoomInDurationMs: smoothZoomInDurationMs,
    zoomOutDurationMs: smoothZoomOutDurationMs,
    cursorSize: 2.5,
    cursorSmoothing: 0.67,
    cursorSpringStiffnessMultiplier: 0.92,
    cursorSpringDampingMultiplier: 1.36,
    cursorSpringMassMultiplier: 1.29,
    cursorMotionBlur: 0.4,
    cursorClickBounce: 3.5,
    cursorClickBounceDuration: defaultClickBounceDurationMs,
  },
})

/** "kestova" is how earlier versions named "tavrix". */
export const normalizeZoomEasing = (value: unknown, fallback: ZoomEasing): ZoomEasing =>
  value === 'kestova' ? 'tavrix' : oneOfOrDefault(value, zoomEasings, fallback)

/**
 * Anything but a record counts as an empty one and yields the defaults.
 */
export function normalizeZoomMotionBlurTuning(value: unknown): ZoomMotionBlurTuning {
  const stored = recordOrEmpty(value)
  // Each key is settled on its own: a stored `maxDirectionalBlurPx` of 200 is cut to 96, a missing
  // one becomes 41.8.
  const read = (key: keyof ZoomMotionBlurTuning) =>
    clampOrDefault(stored[key], zoomMotionBlurTuningRanges[key], defaultZoomMotionBlurTuning[key])
  // Naming the fields instead of spreading `stored` keeps unknown keys out.
  return {
    panVelocityThreshold: read('panVelocityThreshold'),
    zoomVelocityThreshold: read('zoomVelocityThreshold'),
    maxDirectionalBlurPx: read('maxDirectionalBlurPx'),
    maxRadialBlurStrength: read('maxRadialBlurStrength'),
    panResponsePerSecond: read('panResponsePerSecond'),
    zoomResponsePerSecond: read('zoomResponsePerSecond'),
    zoomSafeZoneRadiusPx: read('zoomSafeZoneRadiusPx'),
  }
}
