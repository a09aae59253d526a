import type { CursorPoint } from '../../model/cursor-path'
import type { ZoomFocus } from '../../model/zoom'
import { clampFocusForScale } from './active-zoom'

/** What the camera remembers while it follows the cursor through a zoom. */
export interface CursorFollowCameraState {
  initialized: boolean
  lastTimeMs: number
  focusX: number
  focusY: number
  wasZoomed: boolean
  reachedFullZoom: boolean
  /** Held while zooming out. */
  frozenFocusX: number
  frozenFocusY: number
}

/** The cursor may move this far towards the window's edge, as a share of the window, before the camera follows. */
const snapToEdgesRatio = 0.25

export function createCursorFollowState(): CursorFollowCameraState {
  return {
    initialized: false,
    lastTimeMs: 0,
    focusX: 0.5,
    focusY: 0.5,
    wasZoomed: false,
    reachedFullZoom: false,
    frozenFocusX: 0.5,
    frozenFocusY: 0.5,
  }
}

/** The point the camera looks at: the cursor, once it leaves the middle of the window. Asked again for a moment, it stays. */
export function computeCursorFollowFocus(
  state: CursorFollowCameraState,
  cursor: CursorPoint | null,
  timeMs: number,
  zoomScale: number,
  strength: number,
  regionFocus: ZoomFocus,
): ZoomFocus {
  const base = clampFocusForScale(regionFocus, zoomScale)
  if (strength < 0.01) {
    if (state.wasZoomed) state.wasZoomed = state.initialized = state.reachedFullZoom = false
    return base
  }
  if (!cursor) return state.initialized ? { cx: state.focusX, cy: state.focusY } : base

  if (strength >= 0.99) state.reachedFullZoom = true
  else if (state.reachedFullZoom) return { cx: state.frozenFocusX, cy: state.frozenFocusY }

  const startsOver = !state.initialized || !state.wasZoomed || timeMs + 0.5 < state.lastTimeMs
  const from = startsOver ? base : { cx: state.focusX, cy: state.focusY }
  const focus = followCursorWithDeadZone(from, cursor, zoomScale)
  state.lastTimeMs = timeMs
  state.initialized = state.wasZoomed = true
  state.focusX = state.frozenFocusX = focus.cx
  state.focusY = state.frozenFocusY = focus.cy
  return focus
}

function followCursorWithDeadZone(focus: ZoomFocus, cursor: ZoomFocus, zoomScale: number): ZoomFocus {
  const half = 1 / (2 * Math.max(1, zoomScale))
  const margin = 2 * half * snapToEdgesRatio
  const follow = (at: number, target: number) => (Math.abs(target - at) > half - margin ? target : at)
  return clampFocusForScale({ cx: follow(focus.cx, cursor.cx), cy: follow(focus.cy, cursor.cy) }, zoomScale)
}
