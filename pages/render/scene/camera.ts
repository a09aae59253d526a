import type { CursorTelemetrySample } from '../../model/cursor'
import { projectCursorIntoCrop, sampleCursorAt } from '../../model/cursor-path'
import type { CropRegion } from '../../model/framing'
import type { ZoomMotionSettings } from '../../model/editor-state'
import type { PlayedTimeline } from '../../model/played-timeline'
import type { TrimRegion } from '../../model/region'
import type { ZoomFocus } from '../../model/zoom'
import type { SourceZoom, ZoomTransition } from './active-zoom'
import { clampFocusForScale, resolveActiveZoom, zoomScale } from './active-zoom'
import type { CameraBlur } from './camera-blur'
import { cameraMoveBlur, noCameraBlur } from './camera-blur'
import type { CameraTransform } from './camera-transform'
import { computeZoomTransform, defaultZoomFocus, focusFromZoomTransform } from './camera-transform'
import type { CursorFollowCameraState } from './cursor-follow'
import { computeCursorFollowFocus, createCursorFollowState } from './cursor-follow'
import type { Rect, Size } from './layout'
import { cameraMs, keptSpans, playedSteps, stepMs, upToCut } from './played-steps'
import { spanIndex } from './span-index'
import type { SpringState } from './spring'
import { advanceSpring, createSpringState, getCameraSpringConfig, resetSpringState } from './spring'

/** Where the camera is meant to be and, after its springs, where it is. */
export interface ZoomAnimationState {
  scale: number
  focusX: number
  focusY: number
  progress: number
  appliedScale: number
  x: number
  y: number
}

const createZoomRestState = (): ZoomAnimationState => ({
  scale: 1,
  focusX: defaultZoomFocus.cx,
  focusY: defaultZoomFocus.cy,
  progress: 0,
  appliedScale: 1,
  x: 0,
  y: 0,
})

/** What the camera carries from frame to frame. */
export interface CameraState {
  /** Source time of the last frame. */
  timeMs: number | null
  springs: { scale: SpringState; x: SpringState; y: SpringState }
  follow: CursorFollowCameraState
  /** The fixed moment that the springs are on their way to, and what the camera is meant to show then. */
  aim: { atMs: number; target: ZoomTarget } | null
  zoom: ZoomAnimationState
  blur: Readonly<CameraBlur>
  /** The last frame moved on from the one before; only then is there a speed to blur by. */
  moving: boolean
}

export const createCameraState = (): CameraState => ({
  timeMs: null,
  springs: { scale: createSpringState(1), x: createSpringState(0), y: createSpringState(0) },
  follow: createCursorFollowState(),
  aim: null,
  zoom: createZoomRestState(),
  blur: noCameraBlur,
  moving: false,
})

type CameraSettings = Pick<
  ZoomMotionSettings,
  | 'connectZooms'
  | 'zoomInDurationMs'
  | 'zoomOutDurationMs'
  | 'zoomSmoothness'
  | 'zoomClassicMode'
  | 'cameraSpringStiffnessMultiplier'
  | 'cameraSpringDampingMultiplier'
  | 'cameraSpringMassMultiplier'
  | 'zoomMotionBlur'
  | 'zoomMotionBlurTuning'
>

export interface CameraProject extends CameraSettings {
  zoomRegions: readonly SourceZoom[]
  cursorTelemetry: readonly CursorTelemetrySample[]
  /** Left-out footage. The camera's clock stands still over it, so that it glides across a cut. */
  trimRegions: readonly TrimRegion[]
  played: PlayedTimeline
}

export interface CameraFrame {
  stageSize: Size
  mask: Rect & { sourceCrop?: CropRegion }
  timeMs: number
  /** Goes straight to where it is meant to be: while paused and after a seek. */
  snap?: boolean
}

interface ZoomTarget {
  scale: number
  focus: ZoomFocus
  progress: number
}

/**
 * Moves the camera on to a frame's time. Its path doesn't depend on which frames are drawn, and a frame that is drawn again
 * repeats its last step.
 */
export function stepCamera(state: CameraState, project: CameraProject, frame: CameraFrame): CameraTransform {
  const { timeMs, snap } = frame
  const last = state.timeMs
  const plays = !snap && last !== null && timeMs >= last
  const before = appliedTransform(state)
  if (plays && timeMs === last) return before

  let target = createZoomRestTarget()
  let applied = before
  if (plays && !project.zoomClassicMode) {
    const { springs } = state
    const config = cameraSpring(project)
    playedSteps(project.trimRegions, last, timeMs, (aimMs, elapsedMs, arrives) => {
      // Once for each moment: a camera that begins to follow the cursor would else take two steps in one.
      if (state.aim?.atMs !== aimMs) state.aim = { atMs: aimMs, target: zoomTargetAt(state.follow, project, frame, aimMs) }
      target = state.aim.target
      const aim = transformTo(target, frame)
      const movesMs = cameraMs(project.played, aimMs, elapsedMs)
      applied = {
        scale: advanceSpring(springs.scale, aim.scale, movesMs, config, arrives),
        x: advanceSpring(springs.x, aim.x, movesMs, config, arrives),
        y: advanceSpring(springs.y, aim.y, movesMs, config, arrives),
      }
    })
  } else {
    state.aim = null
    if (timeMs !== last) followUpTo(state, project, frame)
    target = zoomTargetAt(state.follow, project, frame, timeMs)
    applied = transformTo(target, frame)
    for (const axis of ['scale', 'x', 'y'] as const) {
      resetSpringState(state.springs[axis], applied[axis])
      // A spring at rest, not an unused one: the next step sets out from here instead of jumping.
      state.springs[axis].initialized = true
    }
  }

  state.blur =
    plays && state.moving && project.zoomMotionBlur > 0
      ? cameraMoveBlur({
          stageSize: frame.stageSize,
          mask: frame.mask,
          from: before,
          to: applied,
          elapsedMs: timeMs - last,
          amount: project.zoomMotionBlur,
          tuning: project.zoomMotionBlurTuning,
        })
      : noCameraBlur
  state.moving = plays
  state.timeMs = timeMs
  state.zoom = {
    scale: target.scale,
    focusX: target.focus.cx,
    focusY: target.focus.cy,
    progress: target.progress,
    appliedScale: applied.scale,
    x: applied.x,
    y: applied.y,
  }
  return applied
}

/** Where in the shown part of the recording the camera looks at a moment. */
export function cameraFocusAt(project: CameraProject & { cropRegion: CropRegion }, timeMs: number): ZoomFocus {
  const state = createCameraState()
  const whole = { width: 1, height: 1 }
  stepCamera(state, project, { stageSize: whole, mask: { x: 0, y: 0, ...whole, sourceCrop: project.cropRegion }, timeMs, snap: true })
  return { cx: state.zoom.focusX, cy: state.zoom.focusY }
}

/** Up to here before a jump's end the cursor's way is followed as closely as in playing, further back in wider steps. */
const closelyFollowedMs = 10_000
const widerSteps = 7200
/** Moments without a zoom are looked for so far apart. */
const restlessMs = 50

/** After a jump the camera looks where it would look had the video been played up to there. */
function followUpTo(state: CameraState, project: CameraProject, frame: CameraFrame): void {
  state.follow = createCursorFollowState()
  const { timeMs } = frame
  if (project.zoomClassicMode || project.cursorTelemetry.length === 0 || !resolveActiveZoom(project.zoomRegions, timeMs, project).region) return
  const closelyFromMs = timeMs - closelyFollowedMs
  const beginMs = Math.min(closelyFromMs, chainStartMs(project, timeMs))
  const widerMs = stepMs * Math.ceil((closelyFromMs - beginMs) / widerSteps / stepMs)
  for (const { startMs, endMs } of keptSpans(project.trimRegions, Math.max(0, beginMs), timeMs)) {
    let atMs = Math.ceil(startMs / stepMs) * stepMs
    while (atMs < endMs) {
      zoomTargetAt(state.follow, project, frame, atMs)
      atMs += atMs < closelyFromMs ? widerMs : stepMs
    }
  }
}

/** Since when the camera has not looked away: it forgets what it followed whenever no zoom is on. */
function chainStartMs(project: CameraProject, timeMs: number): number {
  let startMs = timeMs
  for (const zoom of spanIndex(project.zoomRegions).items.toReversed()) {
    if (zoom.startMs >= startMs) continue
    for (const kept of keptSpans(project.trimRegions, zoom.endMs, startMs).toReversed()) {
      for (let atMs = kept.endMs; atMs > kept.startMs; atMs -= restlessMs) if (!resolveActiveZoom(project.zoomRegions, atMs, project).region) return atMs
    }
    startMs = Math.min(startMs, zoom.startMs)
  }
  return startMs
}

const appliedTransform = ({ zoom }: Pick<CameraState, 'zoom'>): CameraTransform => ({
  scale: zoom.appliedScale,
  x: zoom.x,
  y: zoom.y,
})

const cameraSpring = (project: CameraProject) =>
  getCameraSpringConfig(project.zoomSmoothness, {
    stiffnessMultiplier: project.cameraSpringStiffnessMultiplier,
    dampingMultiplier: project.cameraSpringDampingMultiplier,
    massMultiplier: project.cameraSpringMassMultiplier,
  })

const createZoomRestTarget = (): ZoomTarget => ({ scale: 1, focus: defaultZoomFocus, progress: 0 })

const transformTo = ({ scale, focus, progress }: ZoomTarget, { stageSize, mask }: CameraFrame) =>
  computeZoomTransform({
    stageSize,
    baseMask: mask,
    zoomScale: scale,
    zoomProgress: progress,
    focusX: focus.cx,
    focusY: focus.cy,
  })

/** Suggested zooms begin that long before their click. */
const clickAfterMs = 500
/** The drawn cursor is this much ahead of its spring, and the camera with it. */
const lookAheadMs = 100

/**
 * The cursor's place, within the shown part of the video, that the camera is to hold. At first it goes straight to where
 * something will happen, whatever way the pointer takes there. Between connected zooms it stays with the hand.
 */
function followedCursor({ cursorTelemetry, trimRegions }: CameraProject, { mask }: CameraFrame, zoom: SourceZoom | null, timeMs: number) {
  const wantedMs = Math.max(zoom ? zoom.startMs + clickAfterMs : 0, timeMs + lookAheadMs)
  const cursor = sampleCursorAt(cursorTelemetry, upToCut(trimRegions, timeMs, wantedMs))
  return cursor && projectCursorIntoCrop(cursor, mask.sourceCrop)
}

function zoomTargetAt(
  follow: CursorFollowCameraState,
  project: CameraProject,
  frame: CameraFrame,
  timeMs: number,
): ZoomTarget {
  const active = resolveActiveZoom(project.zoomRegions, timeMs, project)
  const { region, strength, transition, isConnected } = active
  const scale = active.blendedScale ?? (region ? zoomScale(region.depth) : 1)
  // Also while no zoom is active: this is how the camera learns that the last one has ended.
  const followed = computeCursorFollowFocus(
    follow,
    region && followedCursor(project, frame, isConnected ? null : region, timeMs),
    timeMs,
    scale,
    strength,
    region?.focus ?? defaultZoomFocus,
  )
  if (!region || strength <= 0) return createZoomRestTarget()

  const follows = (zoom: SourceZoom) =>
    !project.zoomClassicMode && zoom.mode !== 'manual' && project.cursorTelemetry.length > 0
  if (!transition) return { scale, focus: follows(region) ? followed : region.focus, progress: strength }
  return transitionTarget(transition, frame, {
    startFocus: follows(transition.from) ? followed : transition.startFocus,
    endFocus: follows(transition.to) ? followed : transition.endFocus,
  })
}

/** Blends the views themselves, so that the picture moves on a straight line while its scale changes. */
function transitionTarget(
  { progress, startScale, endScale }: ZoomTransition,
  { stageSize, mask }: CameraFrame,
  { startFocus, endFocus }: Pick<ZoomTransition, 'startFocus' | 'endFocus'>,
): ZoomTarget {
  const view = (zoomScale: number, focus: ZoomFocus) => {
    const { cx, cy } = clampFocusForScale(focus, zoomScale)
    return computeZoomTransform({ stageSize, baseMask: mask, zoomScale, focusX: cx, focusY: cy })
  }
  const start = view(startScale, startFocus)
  const end = view(endScale, endFocus)
  const between = (a: number, b: number) => a + (b - a) * progress
  const scale = between(start.scale, end.scale)
  const focus = focusFromZoomTransform({
    stageSize,
    baseMask: mask,
    zoomScale: scale,
    x: between(start.x, end.x),
    y: between(start.y, end.y),
  })
  return { scale, focus, progress: 1 }
}
